#include "session/qms_info.h"

#include "base/json.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/registry.h"
#include "base/text.h"
#include "media/media_factory.h"

namespace {

constexpr char kTag[] = "QMSInfo";

std::string EncoderName(const CEnvData& env, int encoder) {
  switch (encoder) {
    case ENCODER_VIDEO_X264:
      return env.multi_video_type_ && env.pp_config_ & 1 ? "Software-2" : "Software";
    case ENCODER_VIDEO_NVENC:
      return "NVENC";
    case ENCODER_VIDEO_VAAPI:
      break;
    default:
      return "--";
  }
  const std::string gpu = LowerCase(env.gpu_name());
  const auto has = [&gpu](const char* name) { return gpu.find(name) != std::string::npos; };
  if (has("amd") || has("radeon")) return "VAAPI-AMD";
  if (has("intel") || has("ihd")) return "VAAPI-INTEL";
  return "VAAPI";
}

}  // namespace

std::string QmsInfoJson(const CEnvData& env, const MediaStatus& media) {
  Registry& registry = Registry::Instance();
  // The compositor doesn't heed the ramps that darken the screens of an X server.
  const bool wayland = media.captor_type == CAPTOR_VIDEO_WAYLAND;
  Json info = {{"BlankScreen", wayland ? 0 : registry.ReadInt("BlankScreen")},
               {"CanEnableBlankScreen", wayland ? 0 : 1},
               {"Fps", env.GetVideoCfg(0).fps},
               {"ShowCursor", media.show_cursor},
               {"captor", wayland ? "Wayland" : "X11"},
               {"encoderProfile", env.encoder_profile_.load()},
               {"hwAcceleration", EncoderName(env, media.encoder_type)},
               {"qmsOl", media.fps_class}};
  if (!IsKivEdition()) info["LockInput"] = registry.ReadInt("LockKBMS");
  return info.dump();
}

void WriteQmsInfoFile(const CEnvData& env, const ItemChannel& channel, const MediaStatus& media) {
  const std::string json = QmsInfoJson(env, media);
  LogDebug(LOG_QMF, "[{}] [{}] {}", kTag, env.session_index_.load(), json);
  const std::string path = WriteItemFile("QMS.DAT", ITEM_SESSION_INFO, env.file_transfer_2_, json);
  if (path.empty()) return LogError(LOG_QMF, "[{}] Failed to create tmp file", kTag);
  channel.push(path, nullptr);
}
