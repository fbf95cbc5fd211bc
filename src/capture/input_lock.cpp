#include "capture/input_lock.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <bitset>
#include <cerrno>
#include <chrono>
#include <memory>

#include "base/base_thread.h"
#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/text.h"

namespace {

constexpr char kTag[] = "ScreenMgr";
constexpr int kLedCount = 16;
/// A keyboard loses lights that are set right after its release.
constexpr std::chrono::milliseconds kLedDelay(300);

template <size_t size>
bool HasBit(const std::array<uint8_t, size>& bits, int code) {
  return bits[static_cast<size_t>(code) / 8] >> (code % 8) & 1;
}

/// The bits that EVIOCGBIT gives for one event type.
class CapabilityBits {
 public:
  CapabilityBits(const InputDeviceCalls& calls, int fd, int type) {
    calls.ioctl(fd, EVIOCGBIT(type, sizeof bits_), bits_.data());
  }
  bool Has(int code) const { return HasBit(bits_, code); }
  template <typename... Codes>
  bool HasAll(Codes... codes) const {
    return (Has(codes) && ...);
  }

 private:
  std::array<uint8_t, KEY_MAX / 8 + 1> bits_{};
};

ssize_t WriteEvent(const InputDeviceCalls& calls, int fd, uint16_t type, int code, int32_t value) {
  input_event event{};
  event.type = type;
  event.code = static_cast<uint16_t>(code);
  event.value = value;
  return calls.write(fd, &event, sizeof event);
}

bool IsLockableBus(unsigned bus) {
  switch (bus) {
    case BUS_USB:
    case BUS_BLUETOOTH:
    case BUS_VIRTUAL:
    case BUS_I8042:
    case BUS_I2C:
      return true;
    default:
      return false;
  }
}

bool Contains(const std::string& text, const char* part) {
  return text.find(part) != std::string::npos;
}

}  // namespace

InputDeviceCalls InputDeviceCalls::System() {
  return {
      .open = [](const char* path) { return ::open(path, O_RDWR | O_CLOEXEC | O_NONBLOCK); },
      .ioctl = [](int fd, unsigned long request,
                  void* argument) { return ::ioctl(fd, request, argument); },
      .write = [](int fd, const void* data, size_t size) { return ::write(fd, data, size); },
  };
}

InputLock::InputLock(std::string directory, InputDeviceCalls calls)
    : directory_(std::move(directory)), calls_(std::move(calls)) {}

InputLock::~InputLock() {
  Close();
  if (restore_leds_thread_.joinable()) restore_leds_thread_.join();
}

void InputLock::Close() {
  closed_ = true;  // a Grab sees this, or has ended before Release can begin
  Release();
  std::lock_guard lock(watch_mutex_);
  watch_.reset();
}

void InputLock::Release() {
  std::lock_guard one_release(release_mutex_);
  if (restore_leds_thread_.joinable()) restore_leds_thread_.join();
  std::lock_guard lock(devices_mutex_);
  if (devices_.empty()) return;
  for (GrabbedDevice& device : devices_) {
    LogTrace(LOG_QMF, "[{}] Release device: {}", kTag, device.name);
    calls_.ioctl(device.fd.get(), EVIOCGRAB, nullptr);
    device.fd.reset();
  }
  restoring_ = true;
  restore_leds_thread_ = std::thread(&InputLock::RestoreLeds, this);
}

void InputLock::RestoreLeds() {
  SetThreadName("RestoreLeds");
  std::this_thread::sleep_for(kLedDelay);
  std::lock_guard lock(devices_mutex_);
  for (const GrabbedDevice& device : devices_)
    if (device.leds_on != 0) WriteLeds(device);
  devices_.clear();
  restoring_ = false;
  devices_free_.notify_all();
}

void InputLock::WriteLeds(const GrabbedDevice& device) {
  const UniqueFd fd(calls_.open(device.path.c_str()));
  if (!fd) return;
  auto write = [&](uint16_t type, int code, int32_t value, const char* name) {
    if (const ssize_t written = WriteEvent(calls_, fd.get(), type, code, value); written <= 0)
      LogError(LOG_QMF, "[{}] Write device: {} with {} failed, written: {}", kTag, device.name,
               name, written);
  };
  for (int code = 0; code < kLedCount; ++code)
    if (device.leds_on >> code & 1) write(EV_LED, code, 1, "EV_LED");
  write(EV_SYN, SYN_REPORT, 0, "EV_SYN");
}

void InputLock::Grab(const std::function<bool()>& wanted) {
  std::unique_lock lock(devices_mutex_);
  devices_free_.wait(lock, [this] { return !restoring_; });
  // Tested under the mutex: a closed lock has released what it held, and must stay empty.
  if (closed_ || !devices_.empty() || (wanted && !wanted())) return;
  const std::unique_ptr<DIR, int (*)(DIR*)> directory(opendir(directory_.c_str()), closedir);
  while (const dirent* entry = directory ? readdir(directory.get()) : nullptr)
    if (std::string name = entry->d_name; name.starts_with("event")) GrabDevice(name);
}

bool InputLock::GrabDevice(const std::string& entry) {
  GrabbedDevice device;
  device.path = directory_ + "/" + entry;
  device.fd.reset(calls_.open(device.path.c_str()));
  const int fd = device.fd.get();
  if (fd < 0) return false;
  input_id id{};
  if (calls_.ioctl(fd, EVIOCGID, &id) < 0) {
    LogError(LOG_QMF, "[{}] Failed to get device input id struct, event name: {}", kTag, entry);
    return false;
  }
  if (!IsLockableBus(id.bustype)) return false;
  std::array<char, 256> name{};
  if (calls_.ioctl(fd, EVIOCGNAME(name.size() - 1), name.data()) < 0) {
    LogError(LOG_QMF, "[{}] Failed to get device name, event name: {}", kTag, entry);
    return false;
  }
  device.name = name.data();
  if (!IsCandidate(fd, device.name)) return false;
  ReleaseKeys(fd);
  if (calls_.ioctl(fd, EVIOCGRAB, reinterpret_cast<void*>(1)) < 0) {
    LogError(LOG_QMF, "[{}] Failed to grab device: {}", kTag, device.name);
    return false;
  }
  LogTrace(LOG_QMF, "[{}] Grab device: {}", kTag, device.name);
  device.leds_on = ReadLeds(fd);
  devices_.push_back(std::move(device));
  return true;
}

void InputLock::ReleaseKeys(int fd) {
  std::array<uint8_t, KEY_CNT / 8> down{};
  if (calls_.ioctl(fd, EVIOCGKEY(down.size()), down.data()) < 0) return;
  for (int code = 0; code < KEY_CNT; ++code) {
    if (!HasBit(down, code)) continue;
    WriteEvent(calls_, fd, EV_KEY, code, 0);
    WriteEvent(calls_, fd, EV_SYN, SYN_REPORT, 0);
  }
}

bool InputLock::IsCandidate(int fd, const std::string& name) const {
  // The viewer's own input comes through these.
  if (Contains(name, "Quillmere") || Contains(name, "XTEST")) return false;
  if (Contains(name, "Keyboard") || Contains(name, "Mouse") || Contains(name, "Touch")) return true;
  const CapabilityBits types(calls_, fd, 0);
  const CapabilityBits keys(calls_, fd, EV_KEY);
  const CapabilityBits axes(calls_, fd, EV_REL);
  const bool keyboard = types.HasAll(EV_KEY, EV_REP) && keys.HasAll(KEY_ESC, KEY_ENTER);
  const bool mouse =
      types.HasAll(EV_KEY, EV_REL) && keys.HasAll(BTN_LEFT, BTN_RIGHT) && axes.HasAll(REL_X, REL_Y);
  const bool touch_screen = types.HasAll(EV_KEY, EV_ABS) && keys.Has(BTN_TOUCH);
  return keyboard || mouse || touch_screen;
}

uint16_t InputLock::ReadLeds(int fd) const {
  if (!CapabilityBits(calls_, fd, 0).Has(EV_LED)) return 0;
  const CapabilityBits supported(calls_, fd, EV_LED);
  std::array<uint8_t, 8> lit{};
  if (calls_.ioctl(fd, EVIOCGLED(lit.size()), lit.data()) < 0) return 0;
  uint16_t leds = 0;
  for (int code = 0; code < kLedCount; ++code)
    if (supported.Has(code) && HasBit(lit, code)) leds |= static_cast<uint16_t>(1u << code);
  return leds;
}

void InputLock::Watch() {
  std::lock_guard lock(watch_mutex_);
  if (closed_) return;
  watch_.reset(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
  if (!watch_) {
    LogError(LOG_QMF, "[{}] inotify_init1() failed: {}", kTag, ErrnoToString(errno));
    return;
  }
  if (inotify_add_watch(watch_.get(), directory_.c_str(), IN_CREATE | IN_DELETE) < 0)
    LogError(LOG_QMF, "[{}] /dev/input inotify_add_watch() failed: {}", kTag, ErrnoToString(errno));
}

bool InputLock::DevicesChanged() {
  std::lock_guard lock(watch_mutex_);
  if (!watch_) return false;
  std::array<char, 4096> buffer;
  const ssize_t size = read(watch_.get(), buffer.data(), buffer.size());
  if (size < 0) {
    if (errno != EAGAIN && errno != EINTR) watch_.reset();
    return false;
  }
  ByteReader reader(buffer.data(), static_cast<size_t>(size));
  bool changed = false;
  while (reader.left() > 0 && reader.ok()) {
    reader.Skip(4);  // the watch
    const uint32_t mask = reader.U32Le();
    reader.Skip(4);  // the cookie
    const auto padded = reader.Bytes(reader.U32Le());
    const std::string name = ByteReader(padded).Text();
    if (mask & IN_CREATE) LogDebug(LOG_QMF, "[{}] Dev input device create: {}", kTag, name);
    if (mask & IN_DELETE) LogDebug(LOG_QMF, "[{}] Dev input device delete: {}", kTag, name);
    changed |= name.starts_with("event");
  }
  return changed;
}
