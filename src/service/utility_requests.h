#pragma once

#include <atomic>

#include "base/boost_asio.h"
#include "base/unique_fd.h"
#include "service/pipe_dispatch.h"

/// Carries out the requests of the configuration utility, one after the other on a thread
/// of its own: an upload of logs takes minutes and must not keep other programs waiting.
class UtilityRequests {
 public:
  enum Kind : uint32_t {
    CLI_REQ_UPLOAD_LOG = 1,
    CLI_REQ_SET_DEVNAME = 2,
    CLI_REQ_RESET_UUID = 3,
    CLI_REQ_SET_SECURITY_OPTION = 4,
    CLI_REQ_RESTART = 5,
    CLI_REQ_RMM_CODE = 6,
    CLI_REQ_RMM_SESSION_PWD = 7,
    CLI_REQ_FORCE_DISCONNECT = 8,
  };

  UtilityRequests(ServiceLinks& links, PipeDispatch& dispatch)
      : links_(links), dispatch_(dispatch) {}

  /// Returns at once. Only an upload is answered, with {u32 1, u32 succeeded}; the
  /// connection closes when the request is done, or at once when too many are waiting.
  void Post(uint32_t kind, UniqueFd connection);
  /// Drops what has not begun; false when a request is still being carried out after that
  /// time.
  bool Stop(int milliseconds);

 private:
  void cliReq(uint32_t kind, const UniqueFd& connection);
  void ResetUuid();
  void Notify(int setting_message);

  ServiceLinks& links_;
  PipeDispatch& dispatch_;
  std::atomic<int> waiting_ = 0;
  BoostAsio worker_{"CliRequest", 1};
};
