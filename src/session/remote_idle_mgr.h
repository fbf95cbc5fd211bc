#pragma once

#include <boost/signals2/connection.hpp>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/boost_asio.h"
#include "base/timer.h"
#include "session/session_parts.h"

/// Ends all remote sessions when no viewer has done anything for "IdleSessionTimeout" minutes
/// (0: never). Input, received items, running file transfers and the coming of a viewer count,
/// those of any session; but not a transfer that its viewer has left unfinished.
///
/// It looks once a minute while there are sessions. One object serves the whole service; any
/// thread may use it.
class RemoteIdleMgr : public std::enable_shared_from_this<RemoteIdleMgr> {
 public:
  using Time = SessionPart::Time;
  using Clock = std::function<Time()>;

  /// `on_idle` runs on the pool.
  RemoteIdleMgr(std::shared_ptr<BoostAsio> pool, std::function<void()> on_idle,
                Clock now = std::chrono::steady_clock::now);

  /// Both parts may be null.
  void AddSession(uint32_t session, std::shared_ptr<SessionDataChannel> data,
                  std::shared_ptr<SessionInput> input);
  void DelSession(uint32_t session);
  /// The viewer has asked for a part of a file. `active`: a transfer is unfinished.
  void MarkFileTransfer(uint32_t session, bool active);

  /// One look at the clock: false when there is nothing to look for any more.
  bool Check();

 private:
  enum Source { INPUT, DATA_CHANNEL, FILE_TRANSFER, SOURCE_COUNT };
  struct Viewer {
    std::shared_ptr<SessionDataChannel> data;
    std::shared_ptr<SessionInput> input;
    Time transferring_until = SessionPart::kNever;
  };

  void OnSettingsChanged();
  void OnTimer();

  // The callers of these hold mutex_.
  void ArmTimer();
  void UpdateLastActivity();
  void NoteActivity(Source source, Time time);

  const std::shared_ptr<BoostAsio> pool_;
  const std::function<void()> on_idle_;
  const Clock now_;

  std::mutex mutex_;  // guards what follows
  Timer timer_;
  std::chrono::minutes limit_{0};
  std::map<uint32_t, Viewer> viewers_;
  Time start_;  // when the last viewer came
  Time last_activity_[SOURCE_COUNT];
  boost::signals2::scoped_connection settings_connection_;
};

/// "1h2m3.4s"; parts that are 0 are left out, but for the seconds.
std::string FormatDuration(std::chrono::nanoseconds duration);
