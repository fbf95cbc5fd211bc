#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

#include "base/unique_fd.h"

/// A desktop program's connection to the service, on the GLib main loop.
///
/// All calls and callbacks are on the main thread. A callback may call Close but must not destroy
/// the link.
class ServiceLink {
 public:
  struct Message {
    int type = 0;  // PIPE_MSG_TYPE
    int cmd_id = 0;
    std::string data;
  };
  struct Events {
    std::function<void()> connected;
    std::function<void(const Message&)> message;
    /// The service has gone, could not be reached or did not answer. Not after Close.
    std::function<void()> closed;
  };
  /// Whether the service wants to know the user, and answers, before messages begin.
  enum class Greeting { kNone, kUserName };

  /// `name`: of the service's abstract socket.
  ServiceLink(std::string name, Greeting greeting, Events events);
  ~ServiceLink() { Close(); }
  ServiceLink(const ServiceLink&) = delete;
  ServiceLink& operator=(const ServiceLink&) = delete;

  /// Tries for 7 s, once a second at most.
  void Open();
  void Close();
  bool connected() const { return connected_; }
  /// Sends one whole message; false, and the link ends, when the service doesn't read.
  bool Send(int type, std::string_view data = {});

 private:
  void After(unsigned seconds, void (ServiceLink::*step)());
  void Try();
  void OnNoAnswer();
  bool Connect();
  bool Greet();
  void OnConnected();
  void OnReadable();
  /// Takes what is complete out of received_. False ends the link.
  bool HandleReceived();
  void Lose();

  const std::string name_;
  const Greeting greeting_;
  const Events events_;
  std::chrono::steady_clock::time_point give_up_;  // when no more tries to connect begin
  UniqueFd socket_;
  std::string received_;
  bool connected_ = false;
  unsigned watch_ = 0;  // source numbers of the main loop; 0: none
  unsigned timer_ = 0;
  void (ServiceLink::*next_step_)() = nullptr;  // when the timer is over
};
