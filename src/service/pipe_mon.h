#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "base/base_thread.h"
#include "pipe/pipe_mgr.h"
#include "service/peer.h"

/// Listens on the abstract socket of one pipe (thread "PipeMon" and the pipe's name).
///
/// A connection of the agent or the chat window becomes its pipe at once. On the desktop
/// program's socket the first 8 bytes decide: {magic, name length} and a user name open the
/// pipe, {magic, kind} is one request of the configuration utility. Any local user can
/// connect, so the kernel's word on who it is comes first, and a silent client is dropped
/// after 5 s without holding up others.
class PipeMon : public CBaseThread {
 public:
  /// Carries out a utility request; the connection is there for the answer.
  using RequestHandler = std::function<void(uint32_t kind, UniqueFd connection)>;

  PipeMon(PIPE_TYPE type, std::string socket_name, PipeMgr::Handler on_message,
          RequestHandler on_request = nullptr);
  ~PipeMon() override;

  void Stop();

 private:
  /// A connection that has not said yet what it wants.
  struct Guest {
    UniqueFd socket;
    Peer peer;
    std::chrono::steady_clock::time_point deadline;
    std::string received;
  };
  enum class Progress { kWaiting, kDone };

  void Run() override;
  UniqueFd Listen() const;
  bool Wait(std::chrono::milliseconds pause) const;
  void Accept(const UniqueFd& listener);
  void ServeGuests(const std::vector<short>& events);
  Progress Read(Guest& guest);
  bool ReadUpTo(Guest& guest, size_t size, bool* waiting);
  void Welcome(Guest& guest, size_t name_length);
  void OpenPipe(UniqueFd socket, const ucred& peer);
  int WaitTime() const;

  const PIPE_TYPE type_;
  const std::string socket_name_;
  const PipeMgr::Handler on_message_;
  const RequestHandler on_request_;
  const UniqueFd wake_;        // readable once Stop was called
  std::vector<Guest> guests_;  // this thread only, as refusals_
  uint64_t refusals_ = 0;
};
