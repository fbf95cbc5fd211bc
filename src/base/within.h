#pragma once

#include <sys/types.h>

#include <chrono>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <utility>

/// Marks one call of Within that nobody waits for any more, for as long as that call goes on.
class GivenUpCall {
 public:
  GivenUpCall(uid_t user, std::string what);
  ~GivenUpCall();
  GivenUpCall(const GivenUpCall&) = delete;
  GivenUpCall& operator=(const GivenUpCall&) = delete;

  /// Whether such a call still hangs, or very many others of that user do.
  static bool Hangs(uid_t user, const std::string& what);
  /// How many such calls have come to their end so far.
  static unsigned CountEnded();

 private:
  const uid_t user_;
  const std::string what_;
};

/// What `call` returns, or an empty value when it takes longer than `limit`. For whatever a user
/// can keep waiting for ever: his servers, his processes, and files on disks that may hang.
///
/// The call runs on a thread of its own and goes on there when it is given up, so it must own all
/// that it uses. While one hangs, further ones for the same `what` of the same user return empty at
/// once: their threads would pile up.
template <typename Call>
auto Within(std::chrono::milliseconds limit, uid_t user, const std::string& what, Call call) {
  using Result = decltype(call());
  if (GivenUpCall::Hangs(user, what)) return Result();
  struct State {
    std::packaged_task<Result()> task;
    std::unique_ptr<GivenUpCall> given_up;  // written by the caller only
  };
  const auto state = std::make_shared<State>(std::packaged_task<Result()>(std::move(call)));
  auto result = state->task.get_future();
  std::thread([state] { state->task(); }).detach();
  if (result.wait_for(limit) == std::future_status::ready) return result.get();
  state->given_up = std::make_unique<GivenUpCall>(user, what);
  return Result();
}
