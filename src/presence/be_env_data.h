#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "backend/backend_host.h"
#include "presence/presence_links.h"

/// A text that several threads read and replace. Readers get a copy.
class SharedText {
 public:
  SharedText& operator=(std::string text) {
    std::lock_guard lock(mutex_);
    text_.swap(text);
    return *this;
  }
  operator std::string() const { return Get(); }
  std::string Get() const {
    std::lock_guard lock(mutex_);
    return text_;
  }
  bool empty() const { return Get().empty(); }

 private:
  mutable std::mutex mutex_;  // guards text_
  std::string text_;
};

/// The session data of the back-end machine: what it knows of its account, team and back end.
///
/// The machine's workers write it; other parts of the service read it at any time, so each
/// member is safe by itself.
struct QMSZorBEEnvData {
  ~QMSZorBEEnvData();
  /// Ends the wake-on-LAN thread, if there is one.
  void StopWakeOnLan();

  std::atomic<int> pending_signal_ = 0;      // the last one that a waiting state accepted
  std::atomic<uint64_t> policy_bitmap_ = 0;  // for UPDATE_POLICY: the commands that wait; 0: all
  std::atomic<std::chrono::steady_clock::time_point> online_since_ =
      std::chrono::steady_clock::now();

  /// The back end's address, when the desktop's user chooses it.
  std::string Gateway() const {
    return server_id_ == kGatewayServerId ? server_host_.Get() + ":" + std::to_string(server_port_)
                                          : "";
  }

  /// Has the device log out, and in again with what is configured then.
  void RequestNewLogin() {
    login_requested_ = true;
    offline_requested_ = true;
  }

  SharedText server_host_;
  std::atomic<uint32_t> server_id_ = 0;
  std::atomic<uint16_t> server_port_ = 443;
  std::atomic<uint16_t> listen_port_ = 6783;

  SharedText account_;
  SharedText password_;
  SharedText sub_uuid_;
  SharedText computer_name_;
  SharedText access_token_;  // behind "T2:" or, in the older form, "T1:"
  SharedText refresh_token_;
  SharedText share_code_;          // the service token; the on-demand edition shows it to its user
  SharedText share_code_gateway_;  // the one that gave the code; empty without a gateway
  SharedText rmm_code_;
  SharedText team_code_;
  SharedText team_name_;
  SharedText team_owner_;
  std::atomic<uint64_t> team_id_ = 0;
  std::atomic<uint32_t> req_password_ = 0;
  std::atomic<uint16_t> team_share_ = 0;

  std::atomic<bool> code_login_ = false;
  std::atomic<bool> auto_start_ = false;
  std::atomic<bool> user_offline_ = false;       // the desktop user took the service offline
  std::atomic<bool> offline_requested_ = false;  // WAIT_LOGOUT goes to LOGOUT
  std::atomic<bool> login_requested_ = false;    // WAIT_LOGIN doesn't wait for another request
  std::atomic<bool> login_ended_ = false;        // by the back end, see WAIT_LOGIN's Pace
  std::atomic<bool> exit_process_ = false;       // EXIT ends the process
  std::atomic<bool> login_expired_ = false;      // WAIT_LOGOUT logs in anew

  // The team code of the last login that the back end took or refused; the machine's states' only.
  std::optional<std::string> login_team_;
  SharedText listed_id_;                 // the id that the back end shows as online, or empty
  std::atomic<bool> signed_on_ = false;  // the road from login to service token is complete

  std::atomic<bool> internet_reachable_ = true;
  std::atomic<uint16_t> retry_delay_ = 0;  // 30: log in again by itself, after the back-off
  std::atomic<uint32_t> retry_count_ = 0;
  std::atomic<uint32_t> retry_countdown_ = 0;

  // Seconds
  std::atomic<uint32_t> hbeat_interval_ = 7200;
  std::atomic<uint32_t> next_wait_ = 7200;
  std::atomic<uint32_t> default_interval_ = 7200;

  // The component that the agent runs for a viewer
  std::atomic<int> command_session_index_ = 0;
  std::atomic<int> command_session_status_ = 0;
  SharedText command_session_client_;
  SharedText command_session_id_;

  std::shared_ptr<WakeOnLanSender> wol_thread_;  // the policy workers' only
};
