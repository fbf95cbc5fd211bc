#pragma once

#include <functional>
#include <memory>

#include "base/boost_asio.h"
#include "base/timer.h"

/// Removes the RMM session password from the settings once it has not been used for its
/// lifetime, "rmm_session_pwd_ttl" seconds (0: it stays). Any thread may call.
class RmmPassword : public std::enable_shared_from_this<RmmPassword> {
 public:
  /// `in_use`: whether a session runs that was admitted by the password.
  RmmPassword(std::shared_ptr<BoostAsio> pool, std::function<bool()> in_use)
      : pool_(std::move(pool)), in_use_(std::move(in_use)), timer_(*pool_) {}

  /// The lifetime begins anew: the password was set, or used.
  void UpdateRmmSessionPwdTtl();

 private:
  void CheckRmmSessionPasswordTtl();

  const std::shared_ptr<BoostAsio> pool_;
  const std::function<bool()> in_use_;
  Timer timer_;
};
