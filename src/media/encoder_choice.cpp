#include "media/encoder_choice.h"

#include <mutex>

#include "base/logger.h"
#include "base/registry.h"
#include "media/drm_nodes.h"

namespace {

constexpr char kEnabled[] = "EnableHardwareAcceleration";
constexpr char kRunState[] = "HardwareAccelerationRunState";

std::mutex g_run_state_mutex;  // a change reads the setting first

}  // namespace

EncoderChoice::EncoderChoice(bool viewer_accepts) {
  Registry& registry = Registry::Instance();
  std::lock_guard lock(g_run_state_mutex);
  const int running = registry.ReadInt(kRunState);
  if (viewer_accepts) {
    const bool enabled = registry.ReadInt(kEnabled) != 0;
    registry.WriteBool(kEnabled, enabled);
    if (!enabled) {
      registry.WriteInt(kRunState, 0);
    } else if (running >= 0) {
      registry.WriteInt(kRunState, running + 1);
      const bool nvidia =
          registry.ReadInt("ForceHwNVENC") > 0 ||
          (registry.ReadInt("ForceHwVAAPI") <= 0 && DrmNodes::Instance().IsNvidiaCardPresent());
      kind_ = nvidia ? ENCODER_VIDEO_NVENC : ENCODER_VIDEO_VAAPI;
    }
  }
  LogInfo(LOG_OBJ, "[Media] We take the following video encoder type as the first selection: {}",
          static_cast<int>(kind_.load()));
}

EncoderChoice::~EncoderChoice() { UseSoftware(); }

void EncoderChoice::UseSoftware() {
  if (kind_.exchange(ENCODER_VIDEO_X264) == ENCODER_VIDEO_X264) return;
  std::lock_guard lock(g_run_state_mutex);
  const int running = Registry::Instance().ReadInt(kRunState);
  if (running > 0) Registry::Instance().WriteInt(kRunState, running - 1);
}

void EncoderChoice::FallBack() {
  if (kind_.exchange(ENCODER_VIDEO_X264) == ENCODER_VIDEO_X264) return;
  LogWarning(
      LOG_OBJ,
      "[Media] Hw video encoder init failed. Falling back to sw encoder, and set state to -1");
  std::lock_guard lock(g_run_state_mutex);
  Registry::Instance().WriteInt(kRunState, -1);
}
