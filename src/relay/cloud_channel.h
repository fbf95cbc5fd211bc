#pragma once

#include <atomic>
#include <boost/signals2/connection.hpp>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

#include "backend/relay_info.h"
#include "relay/relay_connection.h"
#include "relay/session_admission.h"
#include "transport/socket_stream_virtual.h"
#include "transport/tunnel.h"

/// A relay link of its own for one request of a viewer, and, when the viewer offers QUIC, a
/// tunnel beside it. The viewer chooses: its first message comes on the relay or on the tunnel.
///
/// A thread "CCH_{category}" connects, hands the viewer's messages to session control and, for
/// all but remote sessions, runs the channel there. It keeps the channel alive, and 3 s more, so
/// that last answers arrive.
class CloudChannel : public std::enable_shared_from_this<CloudChannel> {
 public:
  /// Blocks until the channel is ready for the viewer's first message (at least 1 s). False when
  /// it failed or took longer than 15 s; it is then given up. `on_setup` runs on the channel's
  /// thread once the relay knows this host, which is when the viewer may be told to connect. It
  /// may outlive the call.
  ///
  /// A viewer that says nothing within `first_message`, or four times as long after a refusal,
  /// loses its channel. When too many viewers wait for admission, the oldest channel makes room:
  /// of those that say nothing or of those that are being served, whichever are more.
  static bool Create(const RelayInfo& info, std::function<bool()> on_setup,
                     std::chrono::seconds first_message = std::chrono::seconds(30));
  /// How channels make tunnels. Without one they stay on the relay.
  static void SetTunnelStarter(TunnelStarter starter);

  CloudChannel(const RelayInfo& info, std::chrono::seconds first_message);
  ~CloudChannel();
  /// Closes both transports; the thread ends by itself.
  void Stop();

 private:
  /// Null when nobody admits viewers any more.
  static std::shared_ptr<CloudChannel> Launch(const RelayInfo& info, std::function<bool()> on_setup,
                                              std::chrono::seconds first_message);
  /// Counts the channel among those that wait for admission, and stops one when they are too many.
  static void AddWaiting(const std::shared_ptr<CloudChannel>& channel);
  void Run(std::function<bool()> on_setup);
  bool WaitForStop(std::chrono::seconds limit);
  bool Connect(std::function<bool()> on_setup);
  void StartTunnel();
  /// Waits until the viewer uses one of the transports; false when the channel was stopped.
  bool ChoosePath();
  void ServeMessages();
  void OnTunnelReady();
  void OnDisconnected(bool quic);

  const RelayInfo relay_info_;
  const std::chrono::seconds first_message_;
  const std::shared_ptr<RelayConnection> relay_;
  const std::shared_ptr<socket_stream_virtual> stream_;
  boost::signals2::scoped_connection stop_connection_;
  std::atomic<bool> being_served_ = false;  // the user of the desktop may be asked
  std::atomic<bool> ready_ = false;
  std::atomic<bool> stopping_ = false;
  std::condition_variable stopped_;

  std::mutex mutex_;  // guards what follows and the move of stream_; never held in a call out
  std::shared_ptr<Tunnel> tunnel_;
  bool tunnel_ready_ = false;
  bool path_chosen_ = false;
};
