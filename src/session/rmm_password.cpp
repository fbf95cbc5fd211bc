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
  std::lock_guard lock(mutex_);
  timer_.cancel();
  if (ttl == 0) return;
  timer_.expires_after(std::chrono::seconds(std::min(ttl, kLongestLifetime)));
  timer_.async_wait([weak = weak_from_this()](const boost::system::error_code& error) {
    if (error) return;
    if (auto live = weak.lock()) live->CheckRmmSessionPasswordTtl();
  });
}

void RmmPassword::CheckRmmSessionPasswordTtl() {
  if (in_use_()) return UpdateRmmSessionPwdTtl();
  std::lock_guard lock(mutex_);
  // Set anew while this call was on its way: the new lifetime counts.
  if (timer_.expiry() > std::chrono::steady_clock::now()) return;
  LogInfo(LOG_QMF, "[{}] Clear RMM session password", kTag);
  Registry::Instance().RemoveKeys({"rmm_session_pwd", "rmm_session_pwd_ttl"}, "RMM");
}
