#include "input/uinput.h"

#include <fcntl.h>
#include <linux/uinput.h>
#include <unistd.h>

#include <cerrno>

#include "base/logger.h"
#include "base/text.h"

namespace {

constexpr char kTag[] = "UInput";
constexpr char kPath[] = "/dev/uinput";
constexpr char kAbsoluteName[] = "Quillmere virtual mouse (absolute)";
constexpr char kRelativeName[] = "Quillmere virtual mouse (relative)";
constexpr uint16_t kVendor = 0x1054;

}  // namespace

UInput& UInput::Instance() {
  static auto* instance = new UInput;  // threads may send until the very end
  return *instance;
}

InputDeviceCalls UInput::DeviceCalls() {
  InputDeviceCalls calls = InputDeviceCalls::System();
  calls.open = [](const char* path) { return ::open(path, O_WRONLY | O_NONBLOCK | O_CLOEXEC); };
  return calls;
}

UInput::UInput(InputDeviceCalls calls) : calls_(std::move(calls)) {}

void UInput::Create(int width, int height) {
  std::lock_guard lock(mutex_);
  Remove(absolute_);
  Remove(relative_);
  if (geteuid() != 0) return;
  if (!Setup(absolute_, true, width, height))
    LogError(LOG_QMF, "[{}] Failed to create mouse emitting absolute events", kTag);
  if (!Setup(relative_, false, 0, 0))
    LogError(LOG_QMF, "[{}] Failed to create mouse emitting relative events", kTag);
}

void UInput::Destroy() {
  std::lock_guard lock(mutex_);
  Remove(absolute_);
  Remove(relative_);
}

bool UInput::ResizeAbsoluteMouse(int width, int height) {
  if (width <= 0 || height <= 0) return false;
  std::lock_guard lock(mutex_);
  Remove(absolute_);
  return geteuid() == 0 && Setup(absolute_, true, width, height);
}

bool UInput::IsReady() {
  std::lock_guard lock(mutex_);
  return absolute_ && relative_;
}

bool UInput::Setup(UniqueFd& device, bool absolute, int width, int height) {
  UniqueFd fd(calls_.open(kPath));
  if (!fd) {
    LogError(LOG_QMF, "[{}] Failed to open {}: {}", kTag, kPath, ErrnoToString(errno));
    return false;
  }
  auto control = [&](unsigned long request, uintptr_t value = 0) {
    return calls_.ioctl(fd.get(), request, reinterpret_cast<void*>(value));
  };
  control(UI_SET_EVBIT, EV_SYN);
  control(UI_SET_EVBIT, EV_KEY);
  for (unsigned key = 0; key <= 255; ++key) control(UI_SET_KEYBIT, key);
  for (unsigned button = BTN_LEFT; button <= BTN_BACK; ++button) control(UI_SET_KEYBIT, button);
  control(UI_SET_KEYBIT, BTN_GEAR_DOWN);
  if (absolute) {
    control(UI_SET_EVBIT, EV_ABS);
    control(UI_SET_ABSBIT, ABS_X);
    control(UI_SET_ABSBIT, ABS_Y);
  }
  control(UI_SET_EVBIT, EV_REL);
  if (!absolute) {
    control(UI_SET_RELBIT, REL_X);
    control(UI_SET_RELBIT, REL_Y);
  }
  control(UI_SET_RELBIT, REL_WHEEL);
  control(UI_SET_RELBIT, REL_HWHEEL);

  uinput_user_dev record{};
  const char* name = absolute ? kAbsoluteName : kRelativeName;
  StrLCopy(record.name, name, sizeof record.name);
  record.id = {.bustype = BUS_VIRTUAL,
               .vendor = kVendor,
               .product = static_cast<uint16_t>(absolute ? 2 : 1),
               .version = 1};
  if (absolute) {
    record.absmax[ABS_X] = 3 * width - 1;  // thirds of a pixel, see MoveAbsolute
    record.absmax[ABS_Y] = 3 * height - 1;
  }
  if (calls_.write(fd.get(), &record, sizeof record) == -1) {
    LogError(LOG_QMF, "[{}] Failed to setup {}: {}", kTag, name, ErrnoToString(errno));
    return false;
  }
  if (control(UI_DEV_CREATE) == -1) {
    LogError(LOG_QMF, "[{}] Failed to create {}: {}", kTag, name, ErrnoToString(errno));
    return false;
  }
  device = std::move(fd);
  return true;
}

void UInput::Remove(UniqueFd& device) {
  if (!device) return;
  calls_.ioctl(device.get(), UI_DEV_DESTROY, nullptr);
  device.reset();
}

void UInput::Emit(const UniqueFd& device, int type, int code, int value) {
  if (!device) return;
  input_event event{};
  event.type = static_cast<uint16_t>(type);
  event.code = static_cast<uint16_t>(code);
  event.value = value;
  if (calls_.write(device.get(), &event, sizeof event) != -1) return;
  // Keys may spell a password.
  const bool secret = type == EV_KEY && code < BTN_MISC;
  LogError(LOG_QMF, "[{}] Input failed, type = {}, code = {}, val = {}", kTag, type,
           secret ? 0 : code, value);
}

void UInput::SendKey(int code, int value) {
  std::lock_guard lock(mutex_);
  Emit(relative_, EV_KEY, code, value);
  Emit(relative_, EV_SYN, SYN_REPORT, 0);
}

void UInput::SendButton(int code, int value) {
  std::lock_guard lock(mutex_);
  Emit(absolute_, EV_KEY, code, value);
  Emit(absolute_, EV_SYN, SYN_REPORT, 0);
}

void UInput::MoveAbsolute(int x, int y) {
  std::lock_guard lock(mutex_);
  // A third into the pixel: some display servers round down what they scale, others to the nearest.
  Emit(absolute_, EV_ABS, ABS_X, 3 * x + 1);
  Emit(absolute_, EV_ABS, ABS_Y, 3 * y + 1);
  Emit(absolute_, EV_SYN, SYN_REPORT, 0);
}

void UInput::MoveRelative(int dx, int dy) {
  std::lock_guard lock(mutex_);
  Emit(relative_, EV_REL, REL_X, dx);
  Emit(relative_, EV_REL, REL_Y, dy);
  Emit(relative_, EV_SYN, SYN_REPORT, 0);
}

void UInput::EmitAbsolute(int type, int code, int value) {
  std::lock_guard lock(mutex_);
  Emit(absolute_, type, code, value);
}
