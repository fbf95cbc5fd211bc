#include "media/pulse_audio.h"

#include <fcntl.h>
#include <fmt/ranges.h>
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <chrono>
#include <filesystem>
#include <string_view>
#include <vector>

#include "base/logger.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/user_rights.h"
#include "base/within.h"
#include "desktop/active_session_monitor.h"

namespace {

constexpr char kTag[] = "PulseAudio";
constexpr char kSinkName[] = "Quillmere-Streamer";
constexpr char kSinkKey[] = "PulseAudioSinkIdx";
constexpr size_t kLongestName = 256;  // that goes from the user's server into our settings
constexpr char kSourceName[] = "Quillmere-Vitrual-Audio-Device";  // viewers' users know it so

// The user's sound server may hang, and so may the disk with his files. When he has left the
// desktop, the next user waits meanwhile.
constexpr char kLimit[] = "10", kLimitWhenLeft[] = "2";  // seconds
constexpr std::chrono::seconds kFileLimit{2}, kListLimit{5};

std::atomic<uid_t> g_user = 0;  // whose server this process speaks to

/// Whether the service works for whoever is at the desktop, and not for its own user alone.
bool FollowsUsers() { return !IsKivEdition() && geteuid() == 0; }

const char* Outcome(bool done) { return done ? "succeeded" : "failed"; }

/// Runs pactl in English, without a shell. False when it fails.
bool Pactl(std::vector<std::string> arguments, std::vector<std::string>* output = nullptr) {
  arguments.insert(arguments.begin(), {"LC_ALL=C", "pactl"});
  const std::string command = fmt::format("{}", fmt::join(arguments, " "));
  if (const std::string server = PulseAudio::Instance().Server(); !server.empty())
    arguments.insert(arguments.begin(), "PULSE_SERVER=" + server);
  const bool left =
      FollowsUsers() && g_user != Systemd::ActiveSessionMonitor::Instance().ActiveUid();
  arguments.insert(arguments.begin(), {left ? kLimitWhenLeft : kLimit, "env"});
  const int status = SystemFull("timeout", arguments, "", output);
  LogInfo(LOG_OBJ, "[{}] \"{}\" => {}", kTag, command, status);
  return status == 0;
}

/// The number at the beginning of a text, 0 without one.
uint64_t Number(std::string_view text) {
  uint64_t number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

uint64_t LoadModule(std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), "load-module");
  std::vector<std::string> output;
  return Pactl(std::move(arguments), &output) && !output.empty() ? Number(output.front()) : 0;
}

bool UnloadModule(uint64_t module) { return Pactl({"unload-module", std::to_string(module)}); }

struct Device {
  std::string name;
  uint64_t module = 0;
};

/// The entries of "pactl list sinks" or "sources" that have a module and a name beginning with
/// `name`. Each is a heading and indented lines "Key: value", the name before the module.
std::vector<Device> ListDevices(const char* list, std::string_view name) {
  constexpr std::string_view kName = "\tName: ", kModule = "\tOwner Module: ";
  std::vector<std::string> output;
  std::vector<Device> devices;
  if (!Pactl({"list", list}, &output)) return devices;
  std::string current;
  for (const std::string& line : output) {
    if (line.starts_with(kName)) {
      current = line.substr(kName.size());
    } else if (line.starts_with(kModule) && current.starts_with(name)) {
      if (const uint64_t module = Number(std::string_view(line).substr(kModule.size())))
        devices.push_back({current, module});
    }
  }
  return devices;
}

/// A place where nobody answers.
UniqueFd OpenNothing() { return UniqueFd(open("/dev/null", O_PATH | O_CLOEXEC)); }

/// Opens the socket as a place to connect to, if it is the user's own: he has named it, and other
/// servers would take what he sends them through us for root's words.
UniqueFd OpenSocket(const std::string& path, uid_t uid) {
  return Within(kFileLimit, uid, "sound socket", [path, user = UserAccount::Find(uid)] {
    if (!user) return UniqueFd();
    const UserRights rights(*user);
    if (!rights) return UniqueFd();
    UniqueFd socket = OpenNamed(path, O_PATH);
    struct stat status{};
    if (socket && (fstat(socket.get(), &status) != 0 || status.st_uid != user->uid)) socket.reset();
    return socket;
  });
}

/// Where the user's key to his sound server is, as a copy of our own: libpulse follows links, and
/// writes into a file that is too short. Without a key the place is empty, and libpulse makes one
/// up.
std::string CopyCookie(const Systemd::Session& session) {
  constexpr uint64_t kLargest = 4096;
  const std::string cookie = GetRuntimePath() + "/pulse_cookie", fresh = cookie + ".new";
  std::error_code ignored;
  std::filesystem::remove(fresh, ignored);
  if (Within(kFileLimit, session.uid, "sound cookie", [=, user = UserAccount::Find(session.uid)] {
        const UniqueFd copy(open(fresh.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        if (!copy || !user) return false;
        const UserRights rights(*user);  // root may read nothing in a home on NFS
        return rights && AppendPlainFile(session.home + "/.config/pulse/cookie", copy.get(),
                                         session.uid, kLargest);
      }))
    std::filesystem::rename(fresh, cookie, ignored);
  else
    std::filesystem::remove(cookie, ignored);
  return cookie;
}

}  // namespace

/// What differs between sinks and sources.
struct PulseAudio::Kind {
  const char* list;
  const char* ours;          // the name of our device
  const char* default_line;  // of "pactl info"
  const char* set_default;
  const char* user_key;  // keeps the user's own default while ours is
};

constexpr PulseAudio::Kind PulseAudio::kSinks = {"sinks", kSinkName, "Default Sink",
                                                 "set-default-sink", "PulseAudioUserSink"};
constexpr PulseAudio::Kind PulseAudio::kSources = {"sources", kSourceName, "Default Source",
                                                   "set-default-source", "PulseAudioUserSource"};

PulseAudio& PulseAudio::Instance() {
  static PulseAudio* const instance = new PulseAudio;  // threads may use it until the very end
  return *instance;
}

PulseAudio::PulseAudio() : socket_(OpenNothing()) {}

std::string PulseAudio::Server() const {
  return FollowsUsers() ? fmt::format("unix:/proc/{}/fd/{}", getpid(), socket_.get()) : "";
}

bool PulseAudio::SetEnvironmentVariables() {
  std::lock_guard lock(environment_mutex_);
  if (FollowsUsers() && !FollowUser()) return false;
  // Of a run that was killed while this user was here.
  const std::string server = GetProcessEnv("PULSE_SERVER").value_or("");
  if (std::exchange(searched_server_, server) != server) RemoveDevices();
  return true;
}

bool PulseAudio::FollowUser() {
  const auto session = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  const bool known = !session.xdg_runtime_dir.empty() && !session.home.empty();
  const std::string socket = session.xdg_runtime_dir + "/pulse/native";
  const std::string server = "unix:" + socket;
  const auto old = GetProcessEnv("PULSE_SERVER");
  if (old && (!known || *old != server)) {
    RemoveDevices();
    searched_server_.reset();  // it may not have answered, and its user come back
  }
  UniqueFd found = known ? OpenSocket(socket, session.uid) : UniqueFd();
  const bool exists{found};
  if (!exists) found = OpenNothing();
  dup3(found.get(), socket_.get(), O_CLOEXEC);
  g_user = session.uid;
  if (!known) {
    UnsetProcessEnv("PULSE_SERVER");
    UnsetProcessEnv("PULSE_COOKIE");
    return false;
  }
  const std::string cookie = CopyCookie(session);
  SetProcessEnv("PULSE_SERVER", server);
  SetProcessEnv("PULSE_COOKIE", cookie);
  std::error_code ignored;
  if (exists || old != server) {  // else it is still not there
    LogInfo(LOG_OBJ, "[{}] PULSE_SERVER = {}, exists = {}", kTag, server, exists);
    LogInfo(LOG_OBJ, "[{}] PULSE_COOKIE = {}, exists = {}", kTag, cookie,
            std::filesystem::exists(cookie, ignored));
  }
  if (!exists) return false;
  auto info = GetServerInfo();
  if (info.empty()) return false;
  if (info["Server Name"].find("PipeWire") != std::string::npos) is_pipewire_ = true;
  return true;
}

void PulseAudio::RemoveDevices() {
  DeleteNullSinks();
  DeleteVirtualSources();
}

std::map<std::string, std::string> PulseAudio::GetServerInfo() {
  std::map<std::string, std::string> info;
  std::vector<std::string> output;
  if (!Pactl({"info"}, &output)) return info;
  for (const std::string& line : output) {
    const size_t colon = line.find(": ");
    if (colon != std::string::npos) info[line.substr(0, colon)] = line.substr(colon + 2);
  }
  for (const auto& [key, value] : info) LogInfo(LOG_OBJ, "[{}] \"{}\" = \"{}\"", kTag, key, value);
  return info;
}

bool PulseAudio::Mute() {
  std::lock_guard lock(mute_mutex_);
  ++muting_;
  Registry& registry = Registry::Instance();
  // Another captor may have made it; the server may have lost it since.
  std::string name = FindSink(registry.ReadUint64(kSinkKey));
  if (name.empty()) {
    const uint64_t module = LoadSink();
    if (module == 0) {
      LogError(LOG_OBJ, "[{}] Failed to create null sink", kTag);
      return false;
    }
    if (!registry.WriteUint64(kSinkKey, module)) {
      LogError(LOG_OBJ, "[{}] Failed to write PulseAudioNullSinkIdx", kTag);
      UnloadModule(module);
      return false;
    }
    name = FindSink(module);
  }
  if (!SetDefaultSink(name)) {
    LogError(LOG_OBJ, "[{}] Failed to set null sink as default", kTag);
    return false;
  }
  MoveSinkInputs();
  return true;
}

void PulseAudio::Unmute() {
  std::lock_guard lock(mute_mutex_);
  if (--muting_ > 0) return;
  DeleteSink();
  Registry::Instance().RemoveKey(kSinkKey);
}

uint64_t PulseAudio::LoadSink() {
  const uint64_t module = LoadModule(
      {is_pipewire_ ? "module-pipe-sink" : "module-null-sink", "format=s16le", "rate=44100",
       "channels=2", "channel_map=front-left,front-right", fmt::format("sink_name={}", kSinkName),
       fmt::format("sink_properties=device.description={}", kSinkName)});
  LogInfo(LOG_OBJ, "[{}] Create sink \"{}\" (idx = {}) {}", kTag, kSinkName, module,
          Outcome(module != 0));
  return module;
}

std::string PulseAudio::FindSink(uint64_t module) {
  if (module == 0) return "";
  for (const Device& device : ListDevices("sinks", kSinkName))
    if (device.module == module) return device.name;
  LogInfo(LOG_OBJ, "[{}] Failed to find sink with idx {}", kTag, module);
  return "";
}

bool PulseAudio::DeleteSink() {
  const uint64_t module = Registry::Instance().ReadUint64(kSinkKey);
  if (FindSink(module).empty()) return false;  // another server may use the number otherwise
  GiveBackDefault(kSinks);
  const bool done = UnloadModule(module);
  LogInfo(LOG_OBJ, "[{}] Delete sink \"{}\" (idx = {}) {}", kTag, kSinkName, module, Outcome(done));
  return done;
}

bool PulseAudio::UnloadAll(const Kind& kind, const char* label) {
  const std::vector<Device> devices = ListDevices(kind.list, kind.ours);
  if (!devices.empty()) GiveBackDefault(kind);
  bool any = false;
  const auto deadline = std::chrono::steady_clock::now() + kListLimit;
  for (const Device& device : devices) {
    if (std::chrono::steady_clock::now() > deadline) break;
    const bool done = UnloadModule(device.module);
    any |= done;
    LogInfo(LOG_OBJ, "[{}] Delete {} \"{}\" (owner_module = {}) {}", kTag, label, device.name,
            device.module, Outcome(done));
  }
  return any;
}

void PulseAudio::DeleteNullSinks() { UnloadAll(kSinks, "null sink"); }

bool PulseAudio::SetDefaultSink(const std::string& name) { return TakeDefault(kSinks, name); }

bool PulseAudio::TakeDefault(const Kind& kind, const std::string& name) {
  if (name.empty()) return false;
  // A monitor is only what the server takes while the computer has no microphone.
  const std::string users = GetServerInfo()[kind.default_line];
  if (!users.empty() && users.size() <= kLongestName && !users.starts_with(kind.ours) &&
      !users.ends_with(".monitor"))
    Registry::Instance().WriteString(kind.user_key, users);
  return Pactl({kind.set_default, name});
}

void PulseAudio::GiveBackDefault(const Kind& kind) {
  Registry& registry = Registry::Instance();
  const std::string users = registry.ReadString(kind.user_key);
  if (users.empty()) return;
  registry.RemoveKey(kind.user_key);
  // The user may have chosen another one since.
  if (GetServerInfo()[kind.default_line].starts_with(kind.ours)) Pactl({kind.set_default, users});
}

void PulseAudio::MoveSinkInputs() {
  constexpr std::string_view kHeading = "Sink Input #";
  std::vector<std::string> output;
  if (!Pactl({"list", "sink-inputs"}, &output)) return;
  const auto deadline = std::chrono::steady_clock::now() + kListLimit;
  for (const std::string& line : output)
    if (line.starts_with(kHeading) && std::chrono::steady_clock::now() < deadline)
      Pactl({"move-sink-input", line.substr(kHeading.size()), "@DEFAULT_SINK@"});
}

uint64_t PulseAudio::LoadVirtualSource(const std::string& path) {
  const uint64_t module =
      LoadModule({"module-pipe-source", fmt::format("source_name=\"{}\"", kSourceName),
                  fmt::format("source_properties=device.description=\"{}\"", kSourceName),
                  fmt::format("file=\"{}\"", path), "format=s16le", "rate=48000", "channels=1",
                  "channel_map=mono"});
  LogInfo(LOG_OBJ, "[{}] Create source \"{}\", file: {}, (idx = {}) {}", kTag, kSourceName, path,
          module, Outcome(module != 0));
  return module;
}

bool PulseAudio::ListSources() { return !ListDevices("sources", kSourceName).empty(); }

bool PulseAudio::SetDefaultSource(const std::string& name) { return TakeDefault(kSources, name); }

void PulseAudio::DeleteVirtualSources() {
  if (UnloadAll(kSources, "source")) SetSourceCreater(0);
}

void PulseAudio::SetSourceCreater(int64_t session_id) {
  source_creater_ = session_id;
  source_creater_changed_(session_id);
}
