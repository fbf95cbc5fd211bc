#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/base_obj.h"
#include "base/base_thread.h"
#include "envdata/env_data.h"
#include "sessiontable/command_msg.h"

/// Asks the viewer who it is, on a thread "CClientInfo" that asks three times in 21 s at most,
/// and stores the answers in the session's record.
///
/// The answer that names its device begins the session for the back end, unless the request for the
/// session has named one: then it has begun. A viewer that never names any is reported as "Exit".
class CClientInfo : public CBaseObj, public CBaseThread {
 public:
  /// wparam of the questions and answers.
  enum Item : uint32_t { DEVICE = 0, APP_VERSION = 2, QLID = 8, DISPLAY_NAME = 9 };

  /// `second`: a shorter one saves tests the waiting.
  CClientInfo(CBaseObj* parent, std::shared_ptr<CEnvData> env,
              std::chrono::milliseconds second = std::chrono::seconds(1));
  ~CClientInfo() override;

  /// One answer, on the thread that read it: a viewer may send on the tunnel and on the relay at
  /// once.
  void HandleClientInfo(const CommandMsg& answer);

 protected:
  void Run() override;

 private:
  /// False when the viewer could not be asked.
  bool AskAll();
  bool Ask(Item item, const char* name);
  /// Long QLIDs come in parts. The whole text once the last part is there, else an empty one.
  std::string AddQlidPart(const CommandMsg& answer);

  const std::shared_ptr<CEnvData> env_;
  const std::chrono::milliseconds second_;
  std::atomic<bool> named_ = false;  // the viewer has named its device
  std::mutex mutex_;                 // guards what follows
  uint16_t qlid_part_count_ = 0;
  std::map<uint16_t, std::string> qlid_parts_;
};
