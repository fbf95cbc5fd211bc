#include "relay/relay_command.h"

#include <atomic>
#include <boost/asio/post.hpp>
#include <cstring>
#include <functional>
#include <mutex>

#include "backend/curl_command.h"
#include "backend/results.h"
#include "base/base_thread.h"
#include "base/boost_asio.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/quit_flag.h"
#include "base/timer.h"
#include "relay/backend_notification.h"
#include "relay/session_admission.h"
#include "relay/zone_survey.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

constexpr char kTag[] = "RelayCmd";
constexpr int kMaxAttempts = 3;  // to connect, before new relay information is asked for
constexpr int kMaxMissedHeartbeats = 2;

int64_t Seconds(std::chrono::nanoseconds duration) {
  return std::chrono::duration_cast<std::chrono::seconds>(duration).count();
}

}  // namespace

/// Lives on while a link's receiving thread is still inside one of its slots. Members are the
/// pool thread's unless they say otherwise.
class RelayCommand::Core : public std::enable_shared_from_this<Core> {
 public:
  Core(std::shared_ptr<RelayBackend> backend, const RelayTimes& times)
      : backend_(std::move(backend)), times_(times) {
    Post([interrupt = interrupt_] { interrupt.Adopt(); });
  }

  void Reconnect();
  void Stop(bool restart);
  void Shutdown();
  RelayInfo GetRelayInfo() const;
  std::vector<std::string> RelayKeys() const;
  bool ShutdownRelay();

 private:
  struct Link {
    explicit Link(std::shared_ptr<RelayConnection> relay) : connection(std::move(relay)) {}

    const std::shared_ptr<RelayConnection> connection;
    std::atomic<int> missed_heartbeats = 0;
    std::mutex send_mutex;    // held while raw bytes are sent
    bool in_session = false;  // guarded by send_mutex: the link is a viewer's now
    std::atomic<bool> replace_at_once = false;
  };
  using LinkPtr = std::shared_ptr<Link>;

  void Post(std::function<void()> action) {
    boost::asio::post(pool_->context(), std::move(action));
  }
  /// The action, for a slot of a link: it runs only while both are there.
  template <typename Action>
  auto Bound(const LinkPtr& link, Action action);

  // Relay information
  void ScheduleRelayInfo(milliseconds delay, bool key_update = false);
  milliseconds RelayInfoDelay(bool refused) const;
  void RequestRelayInfo(bool key_update);

  // The link's life
  void StopNow(bool restart);
  void ScheduleConnect(milliseconds delay);
  void OnConnectTimer();
  bool Setup();
  bool SetupLink(const LinkPtr& link);
  void SetLink(LinkPtr link);
  LinkPtr CurrentLink() const;
  void OnDisconnected(const LinkPtr& link);
  void ScheduleHeartbeat(const LinkPtr& link);
  void SendHeartbeat(const LinkPtr& link);

  // On the link's receiving thread
  bool OnRecv(const LinkPtr& link, const void* data, size_t size);
  void OnToken(const LinkPtr& link, const RelayToken& token);
  void StartSession(const LinkPtr& link);
  bool OnTlv(const LinkPtr& link, TLV_TAG tag, const void* data, size_t size);

  const std::shared_ptr<RelayBackend> backend_;
  const RelayTimes times_;

  std::atomic<bool> active_ = false;  // the link is wanted
  bool relay_info_pending_ = false;   // the present information is not to be connected with
  int relay_info_failures_ = 0;
  int failed_attempts_ = 0;

  mutable std::mutex mutex_;  // guards the four below, which other threads read
  RelayInfo relay_info_{"command", 0};
  std::string old_key_;  // the one before that of relay_info_
  std::chrono::steady_clock::time_point old_key_ends_;
  LinkPtr link_;
  std::mutex shutdown_mutex_;  // one ShutdownRelay at a time

  BackendNotifications notifications_{backend_};
  InterruptFlag interrupt_;  // ends requests to the back end at shutdown

  const std::shared_ptr<BoostAsio> pool_ = std::make_shared<BoostAsio>("RELAY_CMD", 1);
  const std::shared_ptr<ZoneSurvey> survey_ = std::make_shared<ZoneSurvey>(pool_, times_);
  Timer connect_timer_{*pool_};
  Timer heartbeat_timer_{*pool_};
  Timer relay_info_timer_{*pool_};
  Timer key_timer_{*pool_};
  Timer session_timer_{*pool_};
};

template <typename Action>
auto RelayCommand::Core::Bound(const LinkPtr& link, Action action) {
  return
      [weak_core = weak_from_this(), weak_link = std::weak_ptr(link), action](auto... arguments) {
        auto core = weak_core.lock();
        auto link = weak_link.lock();
        using Result = decltype(action(*core, link, arguments...));
        if constexpr (std::is_void_v<Result>) {
          if (core && link) action(*core, link, arguments...);
        } else {
          return core && link ? action(*core, link, arguments...) : Result(true);
        }
      };
}

RelayCommand::RelayCommand(std::shared_ptr<RelayBackend> backend, const RelayTimes& times)
    : core_(std::make_shared<Core>(std::move(backend), times)) {}
RelayCommand::~RelayCommand() { core_->Shutdown(); }
void RelayCommand::Reconnect() { core_->Reconnect(); }
void RelayCommand::Stop(bool restart) { core_->Stop(restart); }
RelayInfo RelayCommand::GetRelayInfo() const { return core_->GetRelayInfo(); }
std::vector<std::string> RelayCommand::RelayKeys() const { return core_->RelayKeys(); }
bool RelayCommand::ShutdownRelay() { return core_->ShutdownRelay(); }

void RelayCommand::Core::Reconnect() {
  Post([this] {
    active_ = true;
    if (auto link = CurrentLink()) link->connection->Close();
    relay_info_failures_ = 0;
    failed_attempts_ = 0;
    ScheduleRelayInfo(0ms);
  });
}

void RelayCommand::Core::Stop(bool restart) {
  active_ = restart;
  // At once: the pool thread may be waiting for this very link.
  if (auto link = CurrentLink()) link->connection->Close();
  Post([this, restart] { StopNow(restart); });
}

void RelayCommand::Core::StopNow(bool restart) {
  active_ = restart;
  for (Timer* timer :
       {&connect_timer_, &heartbeat_timer_, &relay_info_timer_, &key_timer_, &session_timer_})
    timer->Cancel();
  survey_->Cancel();
  if (auto link = CurrentLink()) link->connection->Close();
  if (restart && !g_QuitRequested) ScheduleRelayInfo(RelayInfoDelay(false));
}

void RelayCommand::Core::Shutdown() {
  interrupt_.Set();
  Stop(false);
  pool_->ForceStop(5);
  pool_->Join();
}

RelayInfo RelayCommand::Core::GetRelayInfo() const {
  std::lock_guard lock(mutex_);
  return relay_info_;
}

std::vector<std::string> RelayCommand::Core::RelayKeys() const {
  std::lock_guard lock(mutex_);
  std::vector<std::string> keys = {relay_info_.relay_key_qms_};
  if (std::chrono::steady_clock::now() < old_key_ends_) keys.push_back(old_key_);
  return keys;
}

RelayCommand::Core::LinkPtr RelayCommand::Core::CurrentLink() const {
  std::lock_guard lock(mutex_);
  return link_;
}

void RelayCommand::Core::SetLink(LinkPtr link) {
  std::lock_guard lock(mutex_);
  link_.swap(link);
}

// --- Relay information

void RelayCommand::Core::ScheduleRelayInfo(milliseconds delay, bool key_update) {
  if (delay > 0ms) {
    LogInfo(LOG_QMF, "[{}] Get relay info in {} secs, fail count: {}", kTag, Seconds(delay),
            relay_info_failures_);
  }
  relay_info_timer_.Arm(delay, [this, key_update] { RequestRelayInfo(key_update); });
}

milliseconds RelayCommand::Core::RelayInfoDelay(bool refused) const {
  if (refused) return times_.info_refused.Draw();
  if (relay_info_failures_ == 0) return 0ms;
  return times_.info_offline[std::min(relay_info_failures_, 3) - 1].Draw();
}

void RelayCommand::Core::RequestRelayInfo(bool key_update) {
  if (!key_update) relay_info_pending_ = true;  // the old key serves until there is a new one
  RelayInfo info("command", 0);
  const int result = backend_->GetRelayInfo(info);
  LogInfo(LOG_QMF, "[{}] RELAY{} response: {}", kTag, key_update ? "_UPDATE_KEY" : "", result);
  if (!active_) return;
  if (result != kBackendSuccess) {
    ++relay_info_failures_;
    return ScheduleRelayInfo(RelayInfoDelay(backend_->InternetReachable()), key_update);
  }
  const milliseconds refresh = times_.key_refresh.Draw();
  LogInfo(LOG_QMF, "[{}] Update relay key in {} secs", kTag, Seconds(refresh));
  key_timer_.Arm(refresh, [this] { RequestRelayInfo(true); });
  {
    std::lock_guard lock(mutex_);
    if (info.relay_key_qms_ != relay_info_.relay_key_qms_) {
      old_key_ = relay_info_.relay_key_qms_;
      old_key_ends_ = std::chrono::steady_clock::now() + times_.old_key;
    }
    relay_info_ = std::move(info);
  }
  failed_attempts_ = 0;
  relay_info_failures_ = 0;
  relay_info_pending_ = false;
  ScheduleConnect(times_.first_connect);
  // A link in the hands of a viewer is replaced soon anyway. One that was lost during the request
  // has no delay to wait for either.
  if (auto link = CurrentLink(); link && !link->replace_at_once.exchange(true))
    link->connection->Close();
}

// --- The link's life

void RelayCommand::Core::ScheduleConnect(milliseconds delay) {
  connect_timer_.Arm(delay, [this] { OnConnectTimer(); });
}

void RelayCommand::Core::OnConnectTimer() {
  auto link = CurrentLink();
  if (!active_ || g_QuitRequested || relay_info_pending_) return;
  if (link && link->connection->IsConnected()) return;
  if (Setup()) {
    failed_attempts_ = 0;
    return;
  }
  if (!active_) return;
  if (++failed_attempts_ < kMaxAttempts) {
    const milliseconds delay =
        (failed_attempts_ == 1 ? times_.after_loss : times_.after_failure).Draw();
    LogInfo(LOG_QMF, "[{}] Reconnect relay #{} in {} secs", kTag, failed_attempts_, Seconds(delay));
    return ScheduleConnect(delay);
  }
  LogError(LOG_QMF, "[{}] Relay unreachable, stop", kTag);
  failed_attempts_ = 0;
  StopNow(true);
}

bool RelayCommand::Core::Setup() {
  auto link =
      std::make_shared<Link>(std::make_shared<RelayConnection>(GetRelayInfo(), times_.link));
  SetLink(link);
  try {
    // Stop closes the link that it finds, and clears this first.
    if (active_ && SetupLink(link)) return true;
  } catch (const std::exception& error) {  // no thread to be had, say: later there may be one
    LogError(LOG_QMF, "[{}] Setup failed: {}", kTag, error.what());
  }
  link->connection->Close();
  backend_->SetRelayConnected(false);
  return false;
}

bool RelayCommand::Core::SetupLink(const LinkPtr& link) {
  RelayConnection& connection = *link->connection;
  connection.SignalQuicServer.connect([this](const std::string& host, uint16_t port) {
    std::lock_guard lock(mutex_);
    relay_info_.quic_server_host_ = host;
    relay_info_.quic_server_port_ = port;
  });
  if (!connection.Connect()) {
    LogError(LOG_OBJ, "[{}] Connect failed", kTag);
    return false;
  }
  backend_->SetRelayConnected(true);
  if (!connection.CreateRelayStream(&survey_->zones())) {
    LogError(LOG_OBJ, "[{}] CreateRelayStream() failed", kTag);
    return false;
  }
  if (IsCloudServerID245()) {
    const auto urls = GetRelayInfo().zone_relay_mappings_;
    for (auto& [name, zone] : survey_->zones())
      if (auto url = urls.find(zone->ip); url != urls.end()) zone->web_socket_url = url->second;
  }
  connection.SignalDisconnected.connect(Bound(link, [](Core& core, const LinkPtr& link) {
    core.Post([&core, link] { core.OnDisconnected(link); });
  }));
  connection.SignalRaw.connect(
      Bound(link, [](Core& core, const LinkPtr& link, const void* data, size_t size) {
        return core.OnRecv(link, data, size);
      }));
  if (!connection.IsConnected()) return false;  // closed before anyone listened
  connection.Start(false);
  ScheduleHeartbeat(link);
  survey_->StartIfDue();
  return true;
}

void RelayCommand::Core::OnDisconnected(const LinkPtr& link) {
  if (link != CurrentLink()) return;
  heartbeat_timer_.Cancel();
  session_timer_.Cancel();
  if (!active_ || g_QuitRequested) return backend_->SetRelayConnected(false);
  if (link->replace_at_once) return ScheduleConnect(0ms);
  backend_->SetRelayConnected(false);
  const milliseconds delay = times_.after_loss.Draw();
  LogInfo(LOG_QMF, "[{}] Reconnect relay #{} in {} secs", kTag, 1, Seconds(delay));
  ScheduleConnect(delay);
}

void RelayCommand::Core::ScheduleHeartbeat(const LinkPtr& link) {
  heartbeat_timer_.Arm(times_.heartbeat, [this, link] { SendHeartbeat(link); });
}

void RelayCommand::Core::SendHeartbeat(const LinkPtr& link) {
  if (link->missed_heartbeats >= kMaxMissedHeartbeats) {
    LogInfo(LOG_QMF, "[{}] Reconnecting, missed {} heartbeats", kTag,
            link->missed_heartbeats.load());
    return link->connection->Close();
  }
  {
    std::lock_guard lock(link->send_mutex);
    if (link->in_session) return;
    ++link->missed_heartbeats;
    if (link->connection->Send(kHeartBeat.data(), kHeartBeat.size()) <= 0) {
      LogError(LOG_OBJ, "[{}] SendHBEAT() failed", kTag);
      return;  // the link closed itself
    }
  }
  ScheduleHeartbeat(link);
}

// --- On the link's receiving thread

bool RelayCommand::Core::OnRecv(const LinkPtr& link, const void* data, size_t size) {
  RelayToken token;
  if (size < token.size()) {
    LogError(LOG_OBJ, "[{}] No enough data", kTag);
    link->connection->Close();
    return true;
  }
  std::memcpy(token.data(), data, token.size());
  if (token.back() == 0) {
    OnToken(link, token);
  } else if (token.back() == BackendNotifications::kMarker) {
    auto text = BackendNotifications::ReadFrame({static_cast<const std::byte*>(data), size});
    auto place = notifications_.TakePlace();
    if (!text || !place) {
      link->connection->Close();
      return true;
    }
    Post([this, place = std::move(place), text = std::move(*text)] {
      notifications_.Process(text);
    });
  }
  return false;
}

void RelayCommand::Core::OnToken(const LinkPtr& link, const RelayToken& token) {
  if (token == kHeartBeat) {
    link->missed_heartbeats = 0;
    return;
  }
  const bool ready = token == kClientReady || token == kClientReadyForTunnel;
  if (!ready && token != kClientAcknowledged) return;
  LogDebug(LOG_OBJ, "[{}] Recv {}", kTag, token.data());
  if (!ready) return StartSession(link);

  link->connection->set_tunnel(token == kClientReadyForTunnel);
  LogDebug(LOG_OBJ, "[{}] Send {}", kTag, kHostReady.data());
  std::lock_guard lock(link->send_mutex);
  if (link->connection->Send(kHostReady.data(), kHostReady.size()) <= 0)
    LogError(LOG_OBJ, "[{}] SendREADY() failed", kTag);
}

void RelayCommand::Core::StartSession(const LinkPtr& link) {
  LogDebug(LOG_OBJ, "[{}] StartSession", kTag);
  link->replace_at_once = true;
  {
    std::lock_guard lock(link->send_mutex);
    link->in_session = true;  // no heartbeat may come between the viewer's bytes
  }
  Post([this, link] {
    if (link != CurrentLink() || !link->connection->IsConnected()) return;
    heartbeat_timer_.Cancel();
    session_timer_.Arm(times_.session_start, [link] {
      LogError(LOG_OBJ, "[{}] Timeout starting session, disconnect", kTag);
      link->connection->Close();
    });
  });
  RelayConnection& connection = *link->connection;
  connection.SignalTlv.connect(
      Bound(link, [](Core& core, const LinkPtr& link, TLV_TAG tag, const void* data, size_t size) {
        return core.OnTlv(link, tag, data, size);
      }));
  if (!connection.web_socket() && connection.tunnel() && !connection.SSL_tunnel())
    return LogError(LOG_OBJ, "[{}] SSL_tunnel() failed", kTag);  // which closed the link
  connection.Start(true);
}

bool RelayCommand::Core::OnTlv(const LinkPtr& link, TLV_TAG tag, const void* data, size_t size) {
  if (auto request = ReadChannelRequest(tag, data, size)) {
    Post([this, link] {
      if (link == CurrentLink()) session_timer_.Cancel();
    });
    if (auto admission = SessionAdmission::Get()) {
      admission->AuthCommand(
          std::make_shared<socket_stream_virtual>(TLV_ZEPAMSG, link->connection, false), *request);
    }
  }
  LogInfo(LOG_QMF, "[{}] Close command relay", kTag);
  link->connection->Close();
  return true;
}

bool RelayCommand::Core::ShutdownRelay() {
  std::lock_guard shutdown_lock(shutdown_mutex_);
  const RelayInfo info = GetRelayInfo();
  if (info.fqdn_.empty() || info.port_ == 0) return true;

  CurlCommand request;
  request.SetUrl("https://" + info.fqdn_ + ":" + std::to_string(info.port_) +
                 "/api/qms_disconnect.json?qms_key=" + info.relay_key_qms_);
  request.SetOptions({"--max-time 25"});
  std::string error, response;
  uint32_t http_status = 0;
  const int result = request.Run(error, http_status, response);
  LogInfo(LOG_QMF, "[{}] Shutdown relay {}:{} => {}", kTag, info.fqdn_, info.port_, http_status);
  const bool confirmed = result == 0 && http_status == 200;
  if (confirmed) {
    std::lock_guard lock(mutex_);
    relay_info_.fqdn_.clear();
  } else {
    LogError(LOG_QMF, "[{}] Shutdown relay failed, curl_ret = {}, error = {}, response = {}", kTag,
             result, error, response);
  }
  Stop(false);
  return confirmed;
}
