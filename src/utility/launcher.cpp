#include "utility/launcher.h"

#include <sys/wait.h>

#include <cerrno>
#include <cstdio>
#include <string>
#include <vector>

#include "base/logger.h"
#include "base/paths.h"
#include "base/process.h"
#include "dbus/bus_thread.h"
#include "utility/start_up.h"

namespace {

constexpr char kBusName[] = "com.quillmere.streamer.KIV";
// What desktops have or can install under one name; script/stage-kiv brings the rest.
constexpr char kDebianPackages[] =
    "apt update;apt install -y bash-completion curl lshw util-linux uuid x11-xserver-utils "
    "libatomic1 libfuse2 libgtk-3-0 libxcb1 libxcb-util1 libxcb-xfixes0 libxcb-xkb1 libxcb-randr0 "
    "libxcb-keysyms1 libxcb-xtest0 libxcb-shm0 libxcb-screensaver0 libxcb-damage0 libxcb-xinput0 "
    "libxkbcommon-x11-0 libpulse0 libopus0 pulseaudio-utils";
constexpr char kOtherPackages[] =
    "yum -y install NetworkManager bash-completion curl gtk3 lshw uuid util-linux xcb-util "
    "xcb-util-keysyms xorg-x11-server-utils libatomic libxcb libxkbcommon-x11 pulseaudio-libs opus "
    "pulseaudio-utils --skip-broken";

/// Runs a program on this terminal. Its exit status, or -1.
int RunHere(const std::string& program, const std::vector<std::string>& arguments) {
  std::string line = program;
  for (const std::string& argument : arguments) line += " " + argument;
  LogInfo(LOG_OBJ, "[{}] {}", kTag, line);
  const pid_t pid = Spawn(program, arguments, {});
  int status = -1;
  if (pid > 0)
    while (waitpid(pid, &status, 0) < 0 && errno == EINTR) {
    }
  return pid > 0 && WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

int Dialogue(const std::string& kind, const std::string& text) {
  if (System("command -v zenity >/dev/null") == 0)
    return RunHere("zenity", {kind, "--title=Quillmere KIV", "--width=360", "--text=" + text});
  // KDE and Xfce bring none, and nobody sees what is printed after a double click.
  return RunHere("xmessage", {"-center", "-title", "Quillmere KIV", "-buttons",
                              kind == "--question" ? "Yes:0,No:1" : "OK:0", text});
}

/// ldd's lines on the libraries that the program lacks.
std::vector<std::string> MissingLibraries(const std::string& library_path,
                                          const std::string& program) {
  std::vector<std::string> output;
  SystemFull("env", {"LANG=C", library_path, "ldd", program}, "", &output);
  std::erase_if(
      output, [](const std::string& line) { return line.find("not found") == std::string::npos; });
  return output;
}

/// False when the user doesn't want it, or it failed.
bool InstallLibraries(const std::string& program, const std::vector<std::string>& missing) {
  LogInfo(LOG_OBJ, "[{}] {} missing dependencies:", kTag, program);
  fprintf(stderr, "%s missing dependencies:\n", program.c_str());
  for (const std::string& line : missing) {
    LogInfo(LOG_OBJ, "[{}] {}", kTag, line);
    fprintf(stderr, "%s\n", line.c_str());
  }
  const bool debian = System("grep -q -i -E \"(ubuntu|debian)\" /etc/os-release") == 0;
  const char* installation = debian ? kDebianPackages : kOtherPackages;
  if (Dialogue("--question", "Would you like to install dependencies to launch?") != 0) {
    fprintf(stderr, "As root this installs them: %s\n", installation);
    return false;
  }
  if (RunHere("pkexec", {"bash", "-c", installation}) == 0) return true;
  Dialogue("--error",
           std::string("The dependencies could not be installed. As root this does it:\n") +
               installation);
  return false;
}

/// What keeps the service from running in this session; empty when nothing does.
std::string Obstacle() {
  const auto bus = DBus::ConnectBus(G_BUS_TYPE_SESSION);
  if (!bus)
    return "Quillmere KIV needs the message bus of a desktop session, and finds none.\n"
           "Please start it from your desktop.";
  const GLibPtr<GVariant> answer(g_dbus_connection_call_sync(
      bus.get(), "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
      "NameHasOwner", g_variant_new("(s)", kBusName), G_VARIANT_TYPE("(b)"), G_DBUS_CALL_FLAGS_NONE,
      -1, nullptr, nullptr));
  gboolean owned = FALSE;
  if (answer) g_variant_get(answer.get(), "(b)", &owned);
  return owned ? "Quillmere KIV is already running." : "";
}

}  // namespace

void LaunchKIV() {
  const std::string files = GetExeDir() + "/files";
  const std::string library_path = "LD_LIBRARY_PATH=" + files;
  for (const char* name : {"QMFeatureKIV", "QMStreamerKIV", "QMChatKIV"}) {
    const std::string program = files + "/" + name;
    const auto missing = MissingLibraries(library_path, program);
    if (missing.empty()) continue;
    if (!InstallLibraries(program, missing)) return;
    break;
  }

  if (GetProcessEnv("XDG_SESSION_TYPE") == "wayland") {
    constexpr char kNotice[] = "Quillmere KIV in Wayland session is not supported";
    fprintf(stderr, "%s\n", kNotice);
    Dialogue("--notification", kNotice);
    return;
  }
  if (const std::string obstacle = Obstacle(); !obstacle.empty()) {
    fprintf(stderr, "%s\n", obstacle.c_str());
    Dialogue("--error", obstacle);
    return;
  }
  RunHere("env", {library_path, files + "/QMFeatureKIV"});
}
