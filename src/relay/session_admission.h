#pragma once

#include <boost/signals2/signal.hpp>
#include <memory>

#include "relay/channel_request.h"
#include "transport/socket_stream_virtual.h"

/// What the relay links hand to session control. All calls block until the request is answered
/// or, for chats, files and USB, until the channel ends.
class SessionAdmission {
 public:
  using Stream = std::shared_ptr<socket_stream_virtual>;

  virtual ~SessionAdmission() = default;

  /// A viewer's request for a channel, on the command link.
  virtual void AuthCommand(const Stream& stream, const std::shared_ptr<ZEPA_MSG>& message) = 0;

  /// The first record of a viewer's channel. 0: admitted, to be followed by RunRemoteSession,
  /// which returns while the session goes on.
  virtual int AuthRemoteSession(const Stream& stream, ZEPA_MSG* message) = 0;
  virtual void RunRemoteSession(const Stream& stream, ZEPA_MSG* message) = 0;
  virtual void AuthChatSession(const Stream& stream, ZEPA_MSG* message) = 0;
  virtual void AuthFileSession(const Stream& stream, ZEPA_MSG* message) = 0;
  virtual void AuthFileTransferChannel(const Stream& stream, ZEPA_MSG* message) = 0;
  virtual void AuthUsbOp(const Stream& stream, ZEPA_MSG* message) = 0;

  /// Raised when session control stops: every channel closes.
  boost::signals2::signal<void()> StopSignal;

  /// The one in use, for all links. Links made while there is none serve nobody.
  static void Register(std::shared_ptr<SessionAdmission> admission);
  static std::shared_ptr<SessionAdmission> Get();
};
