#include "session/capabilities.h"

#include <cerrno>
#include <cstdlib>

#include "base/identity.h"
#include "base/json.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/registry.h"
#include "base/text.h"
#include "capture/screen_mgr.h"
#include "session/admission_ack.h"

namespace {

constexpr char kTag[] = "Control";

// Where a request's fields lie, from its type field on
constexpr size_t kSize = 24;
constexpr size_t kFeatures = 36;
constexpr size_t kName = 48;
constexpr size_t kJson = 84;
constexpr size_t kUser = 341;
constexpr size_t kPassword = 598;
constexpr size_t kPasswordEnd = 855;

constexpr int64_t kFullColourOption = 0x1000;
constexpr int64_t kUsbOption = 0x4000;
constexpr int64_t kPerformanceVersion = 0x3050200;
constexpr uint32_t kUsbOp = 2;

std::string TextAt(const ZEPA_MSG& message, size_t begin, size_t end) {
  const auto bytes = ReadAt(message, begin).Bytes(end - begin);
  return ByteReader(bytes.data(), bytes.size()).Text();
}

void ReadFeatureOptions(const std::string& text, int64_t* options) {
  char* end = nullptr;
  errno = 0;
  const long long value = std::strtoll(text.c_str(), &end, 16);
  if (end != text.c_str() && errno == 0) *options = value;
}

void ReadUsb(const Json& info, ViewerInfo* viewer) {
  if (IsKivEdition()) return;
  viewer->remote_usb = JsonToBool(JsonMember(info, "remoteUSB"));
  viewer->usb_op = JsonToUInt(JsonMember(info, "usbOp"));
  if (!viewer->remote_usb || viewer->usb_op == kUsbOp) return;
  LogError(LOG_QMF, "[{}] Unsupported usbOp ({:#02x}), disable remote USB", kTag, viewer->usb_op);
  viewer->remote_usb = false;
  viewer->usb_op = 0;
}

void ReadVideoWishes(const Json& info, ViewerInfo* viewer) {
  viewer->multi_video_stream = JsonToBool(JsonMember(info, "multiVideoStream"));
  viewer->multi_video_type = JsonToBool(JsonMember(info, "multiVideoType"));
  if (!viewer->multi_video_type) return;
  viewer->pp_config = JsonToUInt(JsonMember(info, "ppConfig")) & 1;
  viewer->encoder_profile = JsonToUInt(JsonMember(info, "encoderProfile"));
  if (viewer->encoder_profile > 2 && viewer->pp_config == 0) viewer->encoder_profile = 0;
  if (viewer->feature_version != kPerformanceVersion) viewer->pp_config = 0;
}

void LogViewer(const ViewerInfo& viewer) {
  LogInfo(LOG_QMF, "[{}] Client info (REMOTE):", kTag);
  const auto text = [](const char* name, const std::string& value) {
    if (!value.empty()) LogInfo(LOG_QMF, "[{}]   {} = {}", kTag, name, value);
  };
  text("DisplayName", viewer.display_name);
  text("QLID", viewer.qlid);
  text("UUID", viewer.uuid);
  text("Version", viewer.version);
  LogInfo(LOG_QMF, "[{}]   Feature Version = 0x{:x}", kTag, viewer.feature_version);
  LogInfo(LOG_QMF, "[{}]   Feature Options = {:#x}, YUV444 = {}, hidden files = {}", kTag,
          viewer.feature_options, (viewer.feature_options & kFullColourOption) != 0,
          (viewer.feature_options & kHiddenFilesOption) != 0);

  LogInfo(LOG_QMF, "[{}] Client capability:", kTag);
  const auto mark = [](bool set) { return set ? "*" : " "; };
  const std::pair<const char*, bool> flags[] = {
      {"AckWithJson", viewer.ack_with_json},
      {"MultiSession", viewer.multi_session},
      {"File64", viewer.file64},
      {"FileCP", viewer.file_cp},
      {"FileDrag", viewer.file_drag},
      {"MultiVideoStream", viewer.multi_video_stream},
      {"MultiVideoType", viewer.multi_video_type},
      {"PermissionToken", !viewer.permission_token.empty()}};
  for (const auto& [name, set] : flags) {
    LogInfo(LOG_QMF, "[{}]   [{}] {}", kTag, mark(set), name);
  }
  if (viewer.multi_video_type) {
    LogInfo(LOG_QMF, "[{}]       PerformanceConfig = {:#02x}", kTag, viewer.pp_config);
    LogInfo(LOG_QMF, "[{}]       EncoderProfile = {:#02x}", kTag, viewer.encoder_profile);
  }
  LogInfo(LOG_QMF, "[{}]   [{}] RemoteUsb, UsbOp = {:#02x}", kTag, mark(viewer.remote_usb),
          viewer.usb_op);
}

void ReadViewerJson(const std::string& text, ViewerInfo* viewer) {
  const auto info = ParseJson(text);
  if (!info || !info->is_object()) {
    // It may hold a password.
    return LogError(LOG_QMF, "[{}] Failed to parse client info of {} bytes", kTag, text.size());
  }
  const auto read = [&info](const char* key) { return JsonToString(JsonMember(*info, key)); };
  const auto flag = [&info](const char* key) { return JsonToBool(JsonMember(*info, key)); };
  viewer->display_name = read("dispName");
  viewer->qlid = read("qlid");
  viewer->uuid = LowerCase(read("uuid"));  // as CClientInfo stores it later
  viewer->version = read("Version");
  viewer->feature_version = JsonToInt64(JsonMember(*info, "featureVersion"));
  ReadFeatureOptions(read("featureOp"), &viewer->feature_options);
  viewer->account = {read("osAcct"), read("osPwd"), read("osDomain")};
  viewer->ack_with_json = flag("ackWithJson");
  viewer->multi_session = flag("multiSession");
  viewer->file64 = flag("file64");
  viewer->file_cp = flag("fileCP");
  viewer->file_drag = flag("fileDrag");
  viewer->permission_token = read("permissionToken");
  viewer->hide_bubble = flag("hideBubble");
  ReadVideoWishes(*info, viewer);
  ReadUsb(*info, viewer);

  LogViewer(*viewer);
}

bool OffersUsb(const ViewerInfo& viewer) {
  return !IsKivEdition() && !IsArmArch() && viewer.remote_usb && viewer.usb_op == kUsbOp;
}

int64_t AnswerFeatureOptions(const ViewerInfo& viewer) {
  int64_t options = viewer.feature_options & kHiddenFilesOption;
  if (OffersUsb(viewer)) options |= kUsbOption;
  if (Registry::Instance().ReadInt("EnableHardwareAcceleration") == 0) {
    options |= viewer.feature_options & kFullColourOption;
  }
  return options;
}

}  // namespace

RemoteRequest::RemoteRequest(const ZEPA_MSG& message)
    : type(static_cast<int>(message.type())), proof(ProofIn(message)) {
  ByteReader sizes = ReadAt(message, kSize);
  size.width = sizes.U16Be();
  size.height = sizes.U16Be();
  ByteReader words = ReadAt(message, kFeatures);
  viewer.optional_features = words.U32Be();
  viewer.accepted_features = viewer.optional_features & kHostFeatures;
  required_features = words.U32Be();
  viewer.type = words.U16Be();
  keep_resolution = words.U8() != 0;
  exact_mode = words.U8() & 1;
  const bool has_json = type == ZEPA_REMOTE_SESSION_3;
  viewer.computer_name = TextAt(message, kName, has_json ? kJson : kUser);
  if (has_json) ReadViewerJson(ReadAt(message, kJson).Text(), &viewer);
  if (!viewer.ack_with_json) {
    viewer.account = {TextAt(message, kUser, kPassword), TextAt(message, kPassword, kPasswordEnd),
                      ""};
  }
}

std::string CapabilityJson(const Session& session) {
  const ViewerInfo viewer = session.viewer();
  Json answer = {{"featureOp", fmt::format("{:#08x}", AnswerFeatureOptions(viewer))},
                 {"file64", viewer.file64},
                 {"fileCP", viewer.file_cp},
                 {"fileDrag", viewer.file_drag},
                 {"fileSessionID", std::to_string(session.id())},
                 {"multiVideoStream", viewer.multi_video_stream},
                 {"multiVideoType", viewer.multi_video_type},
                 {"ppConfig", viewer.pp_config},
                 {"sessionKey", session.key()}};
  if (auto screen = viewer.multi_video_stream ? ScreenMgr::Instance() : nullptr) {
    answer["activeDisplayID"] = screen->GetActiveMonitorId();
    answer["displayCount"] = screen->GetMonitorCount(true);
  }
  if (!viewer.permission_token.empty()) answer["permissionToken"] = viewer.permission_token;
  if (OffersUsb(viewer)) {
    answer["remoteUSB"] = true;
    answer["usbOp"] = fmt::format("0x{:08x}", viewer.usb_op);
  }
  return answer.dump(-1, ' ', false, Json::error_handler_t::replace);
}

VideoSize ChooseResolution(VideoSize size, bool keep, bool exact) {
  auto screen = ScreenMgr::Instance();
  MonitorInfo monitor;
  if (!screen || !screen->GetActiveMonitorInfo(&monitor)) return size;
  const VideoSize current = {static_cast<int>(monitor.width), static_cast<int>(monitor.height)};
  if (size.width == current.width && size.height == current.height) return size;
  if (keep || size.width == 0 || size.height == 0) return current;

  uint32_t width = size.width, height = size.height;
  if (screen->FindOutputMode(&width, &height, !exact) == 0) {
    LogError(LOG_QMF, "[{}] Monitor \"{}\" does not support {}x{}", kTag, monitor.name, size.width,
             size.height);
    return current;
  }
  screen->SaveActiveMonitor();
  const VideoSize found = {static_cast<int>(width), static_cast<int>(height)};
  if (found.width == size.width && found.height == size.height) {
    LogDebug(LOG_QMF, "[{}] Monitor \"{}\" supports requested {}x{}", kTag, monitor.name, width,
             height);
  } else {
    LogDebug(LOG_QMF, "[{}] Monitor \"{}\" supports {}x{}, best fit for requested {}x{}", kTag,
             monitor.name, width, height, size.width, size.height);
  }
  return found;
}

void StoreHideBubble(const char* setting, bool hide) {
  Registry& registry = Registry::Instance();
  if (registry.ReadBool(setting) != hide) registry.WriteBool(setting, hide);
}

bool CanRedirectDevices(uint32_t usb_op, const std::function<bool()>& start) {
  if (IsKivEdition() || IsArmArch()) {
    LogError(LOG_QMF, "[{}] {} does not support device redirection!", kTag,
             IsKivEdition() ? "AQMS" : "ARM");
    return false;
  }
  if (usb_op & kUsbOp) return start && start();
  LogError(LOG_QMF, "[{}] Only Remote USBv2 is supported", kTag);
  return false;
}
