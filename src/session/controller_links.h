#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "backend/relay_info.h"
#include "base/json.h"
#include "sessiontable/session.h"
#include "transport/socket_stream_virtual.h"

/// What the controller of sessions asks of the service's other parts.
///
/// main connects the real ones. A method that nobody overrides is a part that does not exist.
/// Calls come from any thread, with no lock held.
class ControllerLinks {
 public:
  virtual ~ControllerLinks() = default;

  // QMSZorBEMach
  static constexpr int kNoBackend = -1;
  virtual int BackendState() { return kNoBackend; }
  virtual void SignalBackend(int /*signal*/) {}
  /// WAIT_LOGOUT is to go on to LOGOUT.
  virtual void RequestOffline() {}
  virtual std::string AccessToken() { return ""; }
  /// The secret that viewers prove to know, and the on-demand edition's share code.
  virtual std::string ServiceToken() { return ""; }
  virtual int RequiredPassword() { return 0; }
  virtual int64_t TeamId() { return 0; }
  /// 20200: `info` names a relay for the viewer. Blocks.
  virtual int GetRelayInfo(RelayInfo& /*info*/, const std::string& /*viewer_uuid*/) { return 0; }

  /// The component that the agent runs for a viewer, as the agent last reported it.
  struct Component {
    int index = 0;
    int state = 0;  // 0 and 1: not yet, 2: started
  };
  virtual Component GetComponent() { return {}; }
  /// Forgets state and name, for a new start.
  virtual void ResetComponent() {}
  virtual bool HasCommandSession() { return false; }

  // RelayCommand
  /// This host's key on the command link. Never log it.
  virtual std::string RelayKey() { return ""; }
  /// See CloudChannel::Create.
  virtual bool StartChannel(const RelayInfo& info, std::function<bool()> on_setup);

  // The service
  /// Starts the chat window; it then connects to its pipe.
  virtual bool LaunchChat() { return false; }
  /// Ends the process in good order; it is started again.
  virtual void RestartService();
};

/// The channels of viewers outside remote sessions. Without one, such viewers are refused.
class PreSessionChannels {
 public:
  using Stream = std::shared_ptr<socket_stream_virtual>;

  /// One channel, which ends with this object.
  class Channel {
   public:
    virtual ~Channel() = default;
    /// Null for a file-transfer channel.
    virtual std::shared_ptr<Session> session() = 0;
    /// Serves the viewer until the channel ends.
    virtual void Run() = 0;
  };

  virtual ~PreSessionChannels() = default;
  /// All three: null on failure. `viewer` is what the viewer tells of itself.
  virtual std::unique_ptr<Channel> CreateChat(const Stream& stream, const Json& viewer,
                                              bool rmm) = 0;
  virtual std::unique_ptr<Channel> CreateFile(const Stream& stream, const Json& viewer,
                                              bool rmm) = 0;
  virtual std::unique_ptr<Channel> CreateFTC(const Stream& stream, int64_t session_id,
                                             bool of_remote_session) = 0;

  enum Kind : int { CHATS = 2, FILES = 3, ALL = 255 };
  /// Tells the viewers the reason, unless it is 0.
  virtual void CloseSessions(int reason, int kind) = 0;
  /// By the back end's id. False when there is no such channel.
  virtual bool DisconnectChat(int64_t id, int reason) = 0;
  virtual bool DisconnectFile(int64_t id, int reason) = 0;
  virtual bool DisconnectFTC(int64_t id, int reason) = 0;
  virtual void SetFileTransferControl(bool up, bool down, int session) = 0;
};

/// The program that attaches a viewer's USB devices to this host.
class UsbRedirection {
 public:
  virtual ~UsbRedirection() = default;
  virtual bool Start() = 0;
  virtual void Stop() = 0;
  virtual void DetachSessionDevices(int64_t session_id) = 0;
  /// "usbAttach", "usbDetach" or "usbData"; answers on the file-transfer channel.
  virtual void HandleStubRequest(const std::string& request, const std::string& hardware_id,
                                 const void* data, size_t size, int channel,
                                 int64_t session_id) = 0;
};
