#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "session/admission_ack.h"
#include "session/controller_links.h"
#include "session/desktop_programs.h"
#include "sessiontable/session_mgr.h"

/// Lets viewers in who want a chat, files or USB devices and no remote session.
///
/// Each call is one admission and, when it succeeds, the whole life of the channel. Calls come
/// from the channels' threads, several at once.
class ChannelAdmission {
 public:
  /// The remote session with that key, null when there is none.
  using FindRemoteSession = std::function<std::shared_ptr<Session>(const std::string& key)>;

  ChannelAdmission(std::shared_ptr<ControllerLinks> links,
                   std::shared_ptr<PreSessionChannels> channels,
                   std::shared_ptr<DesktopPrograms> desktop, FindRemoteSession find_remote)
      : links_(std::move(links)),
        channels_(std::move(channels)),
        desktop_(std::move(desktop)),
        find_remote_(std::move(find_remote)) {}

  /// The viewer proves that it knows the secret, as for a remote session.
  void AuthChatSession(const StreamPtr& stream, const ZEPA_MSG& request);
  /// The same, and an account of this computer.
  void AuthFileSession(const StreamPtr& stream, const ZEPA_MSG& request);
  /// The viewer names the key of its running remote session or file session.
  void AuthFileTransferChannel(const StreamPtr& stream, const ZEPA_MSG& request);
  /// The key of a remote session.
  void AuthUsbOp(const StreamPtr& stream, const ZEPA_MSG& request);

 private:
  using ChannelPtr = std::unique_ptr<PreSessionChannels::Channel>;
  using LimitReached = SessionMgr::Limit (SessionMgr::*)() const;

  int DecideChat(const ZEPA_MSG& request, Json* viewer, bool* rmm) const;
  /// Makes a channel, and so its session, once there is a free place among those of its kind. Null
  /// when there is none in time.
  ChannelPtr TakePlace(const StreamPtr& stream, LimitReached reached, const char* kind,
                       const std::function<ChannelPtr()>& make);
  void RunChat(PreSessionChannels::Channel& channel);
  ChannelPtr AdmitFile(const StreamPtr& stream, const ZEPA_MSG& request, int* result);
  void Attach(const StreamPtr& stream, AckType type, bool admit, int64_t id,
              bool of_remote_session);

  const std::shared_ptr<ControllerLinks> links_;
  const std::shared_ptr<PreSessionChannels> channels_;
  const std::shared_ptr<DesktopPrograms> desktop_;
  const FindRemoteSession find_remote_;
  std::mutex places_mutex_;  // held from finding a free place to taking it
};

/// Compares two secrets in constant time. An empty one equals nothing.
bool SameSecret(const std::string& one, const std::string& other);
