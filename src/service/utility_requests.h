#pragma once

#include <atomic>
#include <memory>

#include "base/boost_asio.h"
#include "base/unique_fd.h"
#include "service/pipe_dispatch.h"

/// Carries out the requests of the configuration utility, one after the other on a thread
/// of its own: some take long and must not keep other programs waiting.
class UtilityRequests {
 public:
  UtilityRequests(const Parts& parts, PipeDispatch& dispatch)
      : parts_(parts), dispatch_(dispatch) {}

  /// Returns at once. `kind`: a UtilityRequest.
  void Post(uint32_t kind, UniqueFd connection);
  /// Drops what has not begun; false when a request is still being carried out after that
  /// time.
  bool Stop(int milliseconds);

 private:
  void cliReq(uint32_t kind, const std::shared_ptr<UniqueFd>& connection);
  void ResetUuid(const UniqueFd& connection);
  void Notify(int setting_message);

  const Parts& parts_;
  PipeDispatch& dispatch_;
  std::atomic<int> waiting_ = 0;
  BoostAsio worker_{"CliRequest", 1};
};
