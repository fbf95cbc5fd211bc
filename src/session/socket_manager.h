#pragma once

#include <memory>
#include <mutex>

#include "envdata/env_data.h"
#include "transport/socket_stream_virtual.h"

/// Cuts the stream on which a viewer was admitted into the channels of its session, which lie
/// in the session's data, and closes their common transport at the end.
///
/// The environment of the session owns it; any thread may close.
class CSocketManager {
 public:
  /// Needs the flags of DumpFeatures. 0, or -1 without a stream; without `env` nothing is made.
  int Attach(const std::shared_ptr<CEnvData>& env, std::shared_ptr<socket_stream_virtual> auth);
  /// Closes the transport: whoever reads or writes a channel wakes and finds it closed. The
  /// channels' handles stay with the session's data.
  void Close();
  /// The same, and lets go of the stream.
  void CloseAuthSocket();

 private:
  std::mutex mutex_;  // guards auth_; not held while it closes
  std::shared_ptr<socket_stream_virtual> auth_;
};
