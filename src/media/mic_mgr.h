#pragma once

#include <atomic>
#include <boost/signals2/connection.hpp>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "base/base_thread.h"
#include "base/boost_asio.h"
#include "base/unique_fd.h"
#include "base/user_rights.h"

class CEnvData;

/// The viewer's microphone as a source of the desktop's sound server, which programs record from.
///
/// The viewer sends packets of Opus; they are decoded into a FIFO that the source reads. There is
/// one source for all sessions: the session that made it keeps it until it ends or loses the
/// permission. Viewer and host agree by CMD_MICROPHONE_STATUS:
///
///   WAIT_INIT  ->  <- INIT  ->  READY (or INIT_FAIL)      ADM_DISABLE: no permission
///
/// One for each remote session. Any thread may call; the work, which waits for the sound server,
/// is done on the pool.
class CMicMgr : public std::enable_shared_from_this<CMicMgr> {
 public:
  enum MicrophoneStatus : uint32_t {
    MICROPHONE_NOTSUPPORT = 0,
    MICROPHONE_WAIT_INIT = 1,
    MICROPHONE_INIT = 2,  // the only one that the viewer sends
    MICROPHONE_READY = 3,
    MICROPHONE_INIT_FAIL = 4,
    MICROPHONE_ADM_DISABLE = 5,
  };

  static std::shared_ptr<CMicMgr> Create(std::shared_ptr<BoostAsio> pool,
                                         std::shared_ptr<CEnvData> env_data);
  ~CMicMgr();

  /// The permission, off at first.
  void EnableRemoteMic(bool on);
  /// The viewer has asked for the microphone.
  void InitRemoteMic();
  /// Ends it for good, with the source if it is this session's.
  void Stop();

 private:
  CMicMgr(std::shared_ptr<BoostAsio> pool, std::shared_ptr<CEnvData> env_data);

  /// Runs a step on the pool, one at a time and none after Stop.
  void Post(void (CMicMgr::*step)());
  void PostLater(void (CMicMgr::*step)());  // in a second
  void CheckState();
  void MakeSource();
  bool TryMakeSource();

  /// Why there can be no microphone now; the reason is logged.
  bool IsRefused() const;
  bool OpenFifo();
  void ClearMic();
  void OfferAnew();
  void StopThread();
  void Run(UniqueFd fifo);
  void SendCmd(MicrophoneStatus status);
  int64_t SessionId() const;

  const std::shared_ptr<BoostAsio> pool_;
  const std::shared_ptr<CEnvData> env_data_;
  boost::signals2::scoped_connection active_session_;
  boost::signals2::scoped_connection source_creater_;

  std::atomic<bool> enable_ = false;
  std::mutex cmd_mutex_;  // one message at a time; taken after mutex_
  /// The last one sent; empty before the first and after ClearMic.
  std::atomic<std::optional<MicrophoneStatus>> status_;

  std::mutex mutex_;  // held through each step; guards all below
  bool stopped_ = false;
  bool initialized_ = false;
  int server_tries_ = 0;  // to reach the sound server for the viewer's request
  std::string source_file_path_;
  std::optional<UserAccount> user_;  // whose sound server has the source
  UniqueFd fifo_;                    // until the thread takes it
  InterruptFlag interrupt_;
  std::thread thread_;
};
