#include "session/rmm_password.h"

#include <algorithm>

#include "base/logger.h"
#include "base/registry.h"

namespace {
constexpr char kTag[] = "Control";
constexpr uint64_t kLongestLifetime = 10ULL * 365 * 24 * 3600;
}  // namespace

void RmmPassword::UpdateRmmSessionPwdTtl() {
  const uint64_t ttl = Registry::Instance().ReadUint64("rmm_session_pwd_ttl", 0, "RMM");
  LogDebug(LOG_QMF, "[{}] UpdateRmmSessionPwdTtl({})", kTag, ttl);
  if (ttl == 0) return timer_.Cancel();
  timer_.Arm(std::chrono::seconds(std::min(ttl, kLongestLifetime)), [weak = weak_from_this()] {
    if (auto live = weak.lock()) live->CheckRmmSessionPasswordTtl();
  });
}

void RmmPassword::CheckRmmSessionPasswordTtl() {
  if (in_use_()) return UpdateRmmSessionPwdTtl();
  if (timer_.armed()) return;  // set anew meanwhile: the new lifetime counts
  LogInfo(LOG_QMF, "[{}] Clear RMM session password", kTag);
  Registry::Instance().RemoveKeys({"rmm_session_pwd", "rmm_session_pwd_ttl"}, "RMM");
}
