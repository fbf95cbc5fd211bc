#include "capture/testing/x_server.h"

#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "base/process.h"
#include "capture/xcb.h"

namespace {

std::string MakeDirectory() {
  char name[] = "/tmp/x_server.XXXXXX";
  if (!mkdtemp(name)) throw std::runtime_error("mkdtemp failed");
  return name;
}

/// A value of 0 to 255 scaled into the bits of a mask.
uint32_t Channel(uint32_t value, uint32_t mask) {
  const int shift = __builtin_ctz(mask);
  return static_cast<uint32_t>(uint64_t{value} * (mask >> shift) / 255) << shift;
}

}  // namespace

std::unique_ptr<XServer> XServer::Virtual(int width, int height, int depth) {
  const std::string directory = MakeDirectory();
  std::ostringstream arguments;
  arguments << "-screen 0 " << width << "x" << height << "x" << depth << " -fbdir " << directory;
  std::unique_ptr<XServer> server(new XServer("/usr/bin/Xvfb", arguments.str()));
  server->directory_ = directory;
  return server;
}

std::unique_ptr<XServer> XServer::Dummy(int monitors, int depth) {
  const std::string directory = MakeDirectory();
  const std::string config = directory + "/xorg.conf";
  std::ofstream file(config);
  file << "Section \"Device\"\n Identifier \"D\"\n Driver \"dummy\"\n VideoRam 256000\n"
          " Option \"Monitor-DUMMY0\" \"M0\"\n Option \"Monitor-DUMMY1\" \"M1\"\nEndSection\n";
  for (int i = 0; i < 2; ++i) {
    file << "Section \"Monitor\"\n Identifier \"M" << i
         << "\"\n HorizSync 5-1000\n VertRefresh 5-200\n Option \"PreferredMode\" \"1920x1080\"\n"
         << " Option \"Enable\" \"" << (i < monitors ? "true" : "false") << "\"\n";
    if (i == 1) file << " Option \"RightOf\" \"M0\"\n";
    file << "EndSection\n";
  }
  file << "Section \"Screen\"\n Identifier \"S\"\n Device \"D\"\n Monitor \"M0\"\n DefaultDepth "
       << depth << "\n SubSection \"Display\"\n  Depth " << depth
       << "\n  Virtual 3840 2160\n EndSubSection\nEndSection\n";
  file.close();
  std::unique_ptr<XServer> server(
      new XServer("/usr/lib/xorg/Xorg",
                  "-novtswitch -sharevts -config " + config + " -logfile " + directory + "/log"));
  server->directory_ = directory;
  return server;
}

XServer::XServer(std::string program, std::string arguments) {
  signal(SIGPIPE, SIG_IGN);  // as in the service: servers end before their clients here
  int ready[2];
  if (pipe(ready) != 0) throw std::runtime_error("pipe failed");
  std::istringstream words("-displayfd " + std::to_string(ready[1]) + " -noreset -nolisten tcp " +
                           arguments);
  std::vector<std::string> texts = {program};
  for (std::string word; words >> word;) texts.push_back(word);
  std::vector<char*> argv;
  for (std::string& text : texts) argv.push_back(text.data());
  argv.push_back(nullptr);

  pid_ = fork();
  if (pid_ == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    close(ready[0]);
    if (!getenv("X_SERVER_OUTPUT")) {
      if (!freopen("/dev/null", "w", stdout) || !freopen("/dev/null", "w", stderr)) _exit(1);
    }
    execv(program.c_str(), argv.data());
    _exit(127);
  }
  close(ready[1]);
  for (char digit; read(ready[0], &digit, 1) == 1 && digit != '\n';) display_ += digit;
  close(ready[0]);
  if (display_.empty()) throw std::runtime_error(program + " did not start");
  display_ = ":" + display_;
  SetProcessEnv("DISPLAY", display_);
  UnsetProcessEnv("XAUTHORITY");
}

XServer::~XServer() {
  if (pid_ > 0) {
    // The next server may get this number, and what still runs here must not reach for it.
    if (GetProcessEnv("DISPLAY") == display_) UnsetProcessEnv("DISPLAY");
    kill(pid_, SIGTERM);
    kill(pid_, SIGCONT);
    waitpid(pid_, nullptr, 0);
  }
  if (!directory_.empty()) std::filesystem::remove_all(directory_);
}

void XServer::Kill() {
  kill(pid_, SIGKILL);
  waitpid(pid_, nullptr, 0);
  pid_ = -1;
  // What the server could not remove itself.
  std::filesystem::remove("/tmp/.X" + display_.substr(1) + "-lock");
  std::filesystem::remove("/tmp/.X11-unix/X" + display_.substr(1));
}

void XServer::PaintUntold(uint8_t grey) {
  constexpr size_t kBeforePixels = 160 + 256 * 12;  // a header and the colours of a palette
  const std::string path = directory_ + "/Xvfb_screen0";
  const std::string pixels(std::filesystem::file_size(path) - kBeforePixels,
                           static_cast<char>(grey));
  std::fstream(path, std::ios::in | std::ios::out).seekp(kBeforePixels) << pixels;
}

void XServer::Freeze() { kill(pid_, SIGSTOP); }

void XServer::Paint(int x, int y, int width, int height, uint32_t colour) {
  Xcb xcb;
  auto connection = xcb.connect(display_.c_str());
  if (!connection) throw std::runtime_error("no X server");
  const uint32_t red = xcb.get_root_red_mask();
  const int bits = __builtin_popcount(red);
  const uint32_t low = (1u << bits) - 1;
  const uint32_t green = low << bits;
  const uint32_t blue = red == low ? low << 2 * bits : low;
  const uint32_t values[] = {Channel(colour >> 16 & 255, red) | Channel(colour >> 8 & 255, green) |
                                 Channel(colour & 255, blue),
                             XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS};
  const xcb_gcontext_t context = xcb_generate_id(connection.get());
  xcb_create_gc(connection.get(), context, xcb.get_root_window(),
                XCB_GC_FOREGROUND | XCB_GC_SUBWINDOW_MODE, values);
  const xcb_rectangle_t area = {static_cast<int16_t>(x), static_cast<int16_t>(y),
                                static_cast<uint16_t>(width), static_cast<uint16_t>(height)};
  xcb_poly_fill_rectangle(connection.get(), xcb.get_root_window(), context, 1, &area);
  xcb.sync();
}
