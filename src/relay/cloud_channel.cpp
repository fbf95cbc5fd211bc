#include "relay/cloud_channel.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <thread>
#include <vector>

#include "base/base_thread.h"
#include "base/identity.h"
#include "base/logger.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr char kTag[] = "CloudCH";
constexpr auto kReadyLimit = 15s;
constexpr auto kHoldBack = 3s;
constexpr int kMaxMessages = 32;
constexpr int kAfterRefusal = 4;  // times the first limit: somebody types his password again
constexpr size_t kMostWaiting = 64;

std::mutex g_mutex;                                  // guards the three below
std::vector<std::weak_ptr<CloudChannel>> g_waiting;  // for admission, or have been; oldest first
TunnelStarter g_tunnel_starter;
std::shared_ptr<SessionAdmission> g_admission;

TunnelStarter GetTunnelStarter() {
  std::lock_guard lock(g_mutex);
  return g_tunnel_starter;
}

}  // namespace

void SessionAdmission::Register(std::shared_ptr<SessionAdmission> admission) {
  std::lock_guard lock(g_mutex);
  g_admission.swap(admission);  // the old one is released after the lock
}

std::shared_ptr<SessionAdmission> SessionAdmission::Get() {
  std::lock_guard lock(g_mutex);
  return g_admission;
}

void CloudChannel::SetTunnelStarter(TunnelStarter starter) {
  std::lock_guard lock(g_mutex);
  g_tunnel_starter = std::move(starter);
}

std::shared_ptr<CloudChannel> CloudChannel::Launch(const RelayInfo& info,
                                                   std::function<bool()> on_setup,
                                                   std::chrono::seconds first_message) {
  auto channel = std::make_shared<CloudChannel>(info, first_message);
  const auto admission = SessionAdmission::Get();
  if (admission) {
    channel->stop_connection_ = admission->StopSignal.connect([weak = channel->weak_from_this()] {
      if (auto live = weak.lock()) live->Stop();
    });
  }
  // Session control that stops takes itself out before it raises the signal.
  if (!admission || SessionAdmission::Get() != admission) return nullptr;
  AddWaiting(channel);
  std::thread([channel, on_setup = std::move(on_setup)]() mutable {
    channel->Run(std::move(on_setup));
    // Streams of the channel's last answer close with it: give them time to arrive. A timer of the
    // shared pool must not hold the channel, whose tunnel holds the pool.
    channel->WaitForStop(kHoldBack);
  }).detach();
  return channel;
}

void CloudChannel::AddWaiting(const std::shared_ptr<CloudChannel>& channel) {
  std::vector<std::shared_ptr<CloudChannel>> all;  // the oldest first; released after the lock
  std::unique_lock lock(g_mutex);
  for (const auto& weak : g_waiting)
    if (auto other = weak.lock()) all.push_back(std::move(other));
  all.push_back(channel);
  const auto waiting_end = std::stable_partition(all.begin(), all.end(), [](const auto& other) {
    return !other->stopping_ && !other->stream_->admitted();
  });
  g_waiting.assign(all.begin(), waiting_end);
  if (g_waiting.size() <= kMostWaiting) return;
  // A crowd of the one kind must not cost a viewer of the other kind his place.
  const auto served = std::stable_partition(
      all.begin(), waiting_end, [](const auto& other) { return !other->being_served_; });
  const bool most_are_silent = served - all.begin() > waiting_end - served;
  const auto oldest = most_are_silent ? all.front() : *served;
  lock.unlock();
  LogError(LOG_QMF, "[{}] Too many viewers wait for admission", kTag);
  oldest->Stop();
}

bool CloudChannel::Create(const RelayInfo& info, std::function<bool()> on_setup,
                          std::chrono::seconds first_message) {
  std::shared_ptr<CloudChannel> channel;
  try {
    channel = Launch(info, std::move(on_setup), first_message);
    if (!channel) return false;
  } catch (const std::exception& error) {  // no thread to be had, say
    LogError(LOG_QMF, "[{}] Channel ({}): {}", kTag, info.category_, error.what());
    return false;
  }

  const auto start = steady_clock::now();
  while (true) {
    const bool stopped = channel->WaitForStop(1s);
    if (channel->ready_) return true;
    if (stopped || steady_clock::now() - start > kReadyLimit) break;
  }
  LogError(LOG_QMF, "[{}] Channel ({}) failed to connect relay", kTag, info.category_);
  channel->Stop();
  return false;
}

CloudChannel::CloudChannel(const RelayInfo& info, std::chrono::seconds first_message)
    : relay_info_(info),
      first_message_(first_message),
      relay_(std::make_shared<RelayConnection>(info)),
      stream_(std::make_shared<socket_stream_virtual>(TLV_ZEPAMSG, relay_, true)) {}

CloudChannel::~CloudChannel() { Stop(); }

void CloudChannel::Stop() {
  stopping_ = true;
  relay_->Close();
  std::shared_ptr<Tunnel> tunnel;
  {
    std::lock_guard lock(mutex_);
    tunnel = tunnel_;
  }
  stopped_.notify_all();
  if (tunnel) tunnel->Close();
}

/// True once the channel is stopped, false after `limit`.
bool CloudChannel::WaitForStop(std::chrono::seconds limit) {
  std::unique_lock lock(mutex_);
  return stopped_.wait_for(lock, limit, [this] { return stopping_.load(); });
}

void CloudChannel::Run(std::function<bool()> on_setup) {
  const std::string& category = relay_info_.category_;
  SetThreadName(("CCH_" + category).c_str());
  LogDebug(LOG_QMF, "[{}] Channel ({}) start: TLS = {}:{}, WSS = {}", kTag, category,
           relay_info_.fqdn_, relay_info_.port_, relay_info_.enforce_qms_relay_url_);
  try {
    if (Connect(std::move(on_setup)) && ChoosePath()) {
      ready_ = true;
      ServeMessages();
    }
  } catch (const std::exception& error) {
    LogError(LOG_QMF, "[{}] Channel ({}): {}", kTag, category, error.what());
  }
  LogDebug(LOG_QMF, "[{}] Channel ({}) thread end", kTag, category);
}

bool CloudChannel::Connect(std::function<bool()> on_setup) {
  // The slot holds the link that asked for this channel, which is to end soon.
  const boost::signals2::scoped_connection setup_done =
      relay_->SignalSetupDone.connect(std::move(on_setup));
  relay_->SignalDisconnected.connect([weak = weak_from_this()] {
    if (auto live = weak.lock()) live->OnDisconnected(false);
  });
  if (!relay_->Connect()) {
    LogError(LOG_QMF, "[{}] Channel ({}) connect failed", kTag, relay_info_.category_);
    Stop();
    return false;
  }
  if (relay_info_.quic_version_ == kQuicVersion) StartTunnel();
  if (!relay_->Setup()) {
    LogError(LOG_QMF, "[{}] Channel ({}) setup failed", kTag, relay_info_.category_);
    Stop();
    return false;
  }
  return true;
}

void CloudChannel::StartTunnel() {
  LogInfo(LOG_QMF, "[{}] [P2P] QUIC server {}:{}", kTag, relay_info_.quic_server_host_,
          relay_info_.quic_server_port_);
  const auto weak = weak_from_this();
  const Tunnel::Events events = {.data_ready =
                                     [weak] {
                                       if (auto live = weak.lock()) live->OnTunnelReady();
                                     },
                                 .data_lost =
                                     [weak] {
                                       if (auto live = weak.lock()) live->OnDisconnected(true);
                                     }};
  std::shared_ptr<Tunnel> tunnel;
  try {
    if (const TunnelStarter starter = GetTunnelStarter())
      tunnel = starter(relay_info_.relay_key_qms_, relay_info_.quic_server_host_,
                       relay_info_.quic_server_port_, events);
  } catch (const std::exception& error) {  // no thread to be had, say
    LogError(LOG_QMF, "[{}] [P2P] {}", kTag, error.what());
  }
  if (!tunnel) return LogError(LOG_QMF, "[{}] [P2P] Failed to connect QUIC server", kTag);
  bool ready = false;
  {
    std::lock_guard lock(mutex_);
    tunnel_ = std::move(tunnel);
    ready = tunnel_ready_;
  }
  if (stopping_) Stop();
  if (ready) OnTunnelReady();
}

void CloudChannel::OnTunnelReady() {
  std::shared_ptr<Tunnel> tunnel;
  {
    std::lock_guard lock(mutex_);
    tunnel_ready_ = true;
    if (!tunnel_ || path_chosen_ || stopping_) return;
    tunnel = tunnel_;
  }
  LogInfo(LOG_QMF, "[{}] [P2P] QUIC data connection ready", kTag);
  auto link = tunnel->OpenDataLink();
  if (!link) {
    LogError(LOG_OBJ, "[{}] No QUIC data stream", "Network");
    return tunnel->Close();
  }
  const ConnectionType type =
      IsCloudServerID245() ? stream_->connection_type() : tunnel->connection_type();
  std::lock_guard lock(mutex_);
  if (!path_chosen_) stream_->SwitchToTunnel(std::move(link), type);
}

bool CloudChannel::ChoosePath() {
  if (relay_info_.quic_version_ != kQuicVersion) return !stopping_;
  const char* const relay_name = relay_->transport_name();
  for (; !stopping_; std::this_thread::sleep_for(10ms)) {
    std::unique_lock lock(mutex_);
    if (stream_->on_tunnel()) {
      path_chosen_ = true;
      lock.unlock();
      if (relay_info_.is_remote_) {
        LogInfo(LOG_OBJ, "[{}] Channel({}) uses QUIC and {}", kTag, relay_info_.category_,
                relay_name);
      } else {
        LogInfo(LOG_OBJ, "[{}] Channel({}) uses QUIC only", kTag, relay_info_.category_);
        relay_->Close();
      }
      return true;
    }
    if (relay_->tlv_size(TLV_ZEPAMSG) > 0) {
      path_chosen_ = true;
      auto tunnel = tunnel_;
      lock.unlock();
      LogInfo(LOG_OBJ, "[{}] Channel({}) uses {} only", kTag, relay_info_.category_, relay_name);
      if (tunnel) tunnel->Close();
      return true;
    }
  }
  return false;
}

void CloudChannel::ServeMessages() {
  auto admission = SessionAdmission::Get();
  for (int served = 0; admission && served < kMaxMessages && !stopping_; ++served) {
    ZEPA_MSG message;
    const auto limit = served == 0 ? first_message_ : kAfterRefusal * first_message_;
    const ssize_t count = stream_->recv(&message, sizeof message, static_cast<int>(limit.count()));
    if (count <= 0) {
      LogError(LOG_QMF, "[{}] Channel ({}) ret: {}", kTag, relay_info_.category_, count);
      return;
    }
    being_served_ = true;
    const bool is_remote_session = admission->Serve(stream_, message);
    being_served_ = false;
    if (!is_remote_session) continue;
    while (!WaitForStop(1s) && relay_->IsConnected()) {
    }
  }
}

void CloudChannel::OnDisconnected(bool quic) {
  if (stopping_) return;
  LogError(LOG_QMF, "[{}] Channel ({}) {} disconnected, ready_ = {}", kTag, relay_info_.category_,
           quic ? "QUIC" : relay_->transport_name(), ready_.load());
  if (quic) {
    // A tunnel that the channel does not use may fail: the relay carries everything.
    if (stream_->on_tunnel()) Stop();
  } else if (ready_) {  // before that the thread notices by itself, or has closed the relay
    if (relay_info_.category_ == "remote" || !stream_->on_tunnel()) Stop();
  }
}
