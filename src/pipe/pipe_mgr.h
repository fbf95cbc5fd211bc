#pragma once

#include <sys/socket.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>

#include "base/base_thread.h"
#include "base/unique_fd.h"
#include "pipe/pipe_messages.h"

/// The service's end of one connected local program.
///
/// Its own thread cuts the stream into messages and hands them to the handler one by one;
/// any thread may send. Owned by a shared_ptr, as a rule that of g_PipeMgrs. A pipe runs
/// once: a program that connects again gets a new one.
class PipeMgr : public CBaseThread {
 public:
  /// `data` is null without data; otherwise a zero byte follows its `size` bytes. Valid
  /// during the call only.
  using Handler =
      std::function<void(PIPE_TYPE pipe, int type, int cmd_id, const char* data, size_t size)>;

  /// `peer`: who connected, as the kernel says.
  PipeMgr(PIPE_TYPE type, UniqueFd socket, const ucred& peer, Handler handler);
  ~PipeMgr() override;

  /// Ends the reading and waits for a message being handled, unless that handler is the
  /// caller. The connection itself stays open until the pipe is destroyed, so the program
  /// does not take it for the end of the service.
  void Stop();
  /// Whether Stop ever had to give up on a handler, whose thread may still run.
  static bool AnyLeftBehind() { return left_behind_; }

  enum class Sent { kAll, kNoHeader, kNoData };
  /// Sends one whole message. A program that does not read for 2 s loses its connection.
  Sent Send(int type, int cmd_id, std::string_view data);

  /// The program's user is not at the desktop: it gets no messages, and its own don't count.
  void SetAway(bool away) { away_ = away; }
  bool away() const { return away_; }

  /// Whether the program is there to talk to.
  bool running() const { return CBaseThread::running() && !stop_requested() && !away_; }
  const std::string& name() const { return name_; }
  const ucred& peer() const { return peer_; }

 private:
  static inline std::atomic<bool> left_behind_ = false;

  void Run() override;
  bool ReceiveMessage();
  bool Receive(char* data, size_t size);
  bool SendAll(std::string_view data);

  const PIPE_TYPE type_;
  const std::string name_;
  const ucred peer_;
  const Handler handler_;
  std::atomic<bool> away_ = false;
  const UniqueFd wake_;    // readable once Stop was called
  std::mutex send_mutex_;  // one message at a time; held to close socket_
  UniqueFd socket_;        // closed by the reading thread only
};

/// "GUI", "AGENT" or "CHAT".
const char* PipeName(PIPE_TYPE type);
