#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <thread>

#include "base/json.h"
#include "sessiontable/command_msg.h"
#include "sessiontable/session.h"
#include "transport/socket_stream_virtual.h"

/// What a chat, a file session and a file-transfer channel have in common: the viewer's streams,
/// cut out of the connection on which it was admitted, and a thread that reads its commands.
///
/// The channel ends when the viewer leaves or is silent for a minute, when Run returns, or when
/// any thread stops it. The admitting thread makes it, runs it and ends it.
class PreSessionChannel : public std::enable_shared_from_this<PreSessionChannel> {
 public:
  using Stream = std::shared_ptr<socket_stream_virtual>;

  PreSessionChannel(const char* tag, const Stream& connection);
  virtual ~PreSessionChannel() = default;
  PreSessionChannel(const PreSessionChannel&) = delete;
  PreSessionChannel& operator=(const PreSessionChannel&) = delete;

  /// Serves the viewer until the channel ends.
  virtual void Run() = 0;
  /// Waits for the command thread and ends the session. Last call of the admitting thread.
  void End();

  /// Closes the connection, which wakes all who wait for it.
  void Stop();
  const Stream& connection() const { return commands_; }

  /// The back end's id of the session that it belongs to; 0 before it gave one.
  virtual int64_t id() const { return session_ ? session_->id() : 0; }
  /// Null for a file-transfer channel.
  const std::shared_ptr<Session>& session() const { return session_; }

 protected:
  bool stopped() const { return stopped_; }
  Stream MakeStream(TLV_TAG tag) const;
  bool SendCommand(const CommandMsg& command);
  void StartCommands();

  /// Enters the viewer into the table of sessions. `viewer`: what it tells of itself.
  void MakeSession(SessionCategory category, const Json& viewer, std::string key = "");

  const char* const tag_;
  const Stream commands_;  // owns the connection

 private:
  std::atomic<bool> stopped_ = false;
  std::shared_ptr<Session> session_;
  std::thread command_thread_;
};
