#include "session/socket_manager.h"

#include <utility>

#include "base/logger.h"

namespace {
constexpr char kTag[] = "Network";
}

int CSocketManager::Attach(const std::shared_ptr<CEnvData>& env,
                           std::shared_ptr<socket_stream_virtual> auth) {
  if (!env) return 0;
  if (!auth) {
    LogError(LOG_OBJ, "[{}] Reuse auth relay socket fail", kTag);
    return -1;
  }
  LogInfo(LOG_OBJ, "[{}] Reuse auth relay socket from control manager", kTag);
  const auto channel = [&auth](TLV_TAG tag) {
    return std::make_shared<socket_stream_virtual>(tag, auth, false);
  };
  env->control_stream_ = channel(TLV_CONTROL);
  env->video_stream_ = channel(TLV_VIDEO1);
  if (env->command_channel_) env->cmd_s2c_stream_ = channel(TLV_CMD_S2C);
  if (env->data_channel_) {
    env->data_s2c_stream_ = channel(TLV_DATA_S2C);
    env->data_c2s_stream_ = channel(TLV_DATA_C2S);
  }
  env->audio_stream_ = channel(TLV_AUDIO);
  env->mic_stream_ = channel(TLV_MIC);
  std::lock_guard lock(mutex_);
  auth_ = std::move(auth);
  return 0;
}

void CSocketManager::Close() {
  LogInfo(LOG_OBJ, "[{}] socket closing...", kTag);
  std::unique_lock lock(mutex_);
  auto auth = auth_;
  lock.unlock();
  if (auth) auth->close();
}

void CSocketManager::CloseAuthSocket() {
  std::unique_lock lock(mutex_);
  auto auth = std::exchange(auth_, nullptr);
  lock.unlock();
  if (auth) auth->close();
}
