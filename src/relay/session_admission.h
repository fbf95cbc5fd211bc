#pragma once

#include <boost/signals2/signal.hpp>
#include <memory>

#include "relay/channel_request.h"
#include "transport/socket_stream_virtual.h"

/// What the relay links hand to session control.
class SessionAdmission {
 public:
  using Stream = std::shared_ptr<socket_stream_virtual>;

  virtual ~SessionAdmission() = default;

  /// A viewer's request for a channel, on the command link. Blocks until it is answered.
  virtual void AuthCommand(const Stream& stream, const ZEPA_MSG& request) = 0;
  /// A record that a viewer sends first on its channel, or after a refusal. Blocks until it is
  /// answered and what it asked for has ended. True for a remote session, which goes on by itself
  /// and needs the channel.
  virtual bool Serve(const Stream& stream, const ZEPA_MSG& request) = 0;

  /// Raised when session control stops: every channel closes.
  boost::signals2::signal<void()> StopSignal;

  /// The one in use, for all links. Links made while there is none serve nobody.
  static void Register(std::shared_ptr<SessionAdmission> admission);
  static std::shared_ptr<SessionAdmission> Get();
};
