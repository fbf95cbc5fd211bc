#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "base/json.h"
#include "presence/backend_machine.h"
#include "relay/command_link.h"
#include "sessiontable/session.h"
#include "transport/socket_stream_virtual.h"

/// The back-end machine, the relay's command link and the process, as session control uses them.
/// Any thread may call, with no lock held. Tests replace what is virtual.
class ControllerLinks {
 public:
  /// Both outlive this object's use.
  ControllerLinks(BackendMachine& backend, CommandLink& relay) : backend_(backend), relay_(relay) {}
  virtual ~ControllerLinks() = default;

  int BackendState() const { return backend_.BackendState(); }
  void SignalBackend(BackendSignal signal) { backend_.Signal(signal); }
  /// WAIT_LOGOUT is to go on to LOGOUT.
  void RequestNewLogin() { backend_.env_.RequestNewLogin(); }
  std::string AccessToken() const { return backend_.env_.access_token_; }
  /// The secret that viewers prove to know, and the on-demand edition's share code. Empty while
  /// the device is not logged in.
  std::string ServiceToken() const { return backend_.env_.share_code_; }
  /// What viewers prove to know: the service token or, with `rmm`, the password of the RMM session,
  /// empty on a host without an RMM code.
  std::string SessionSecret(bool rmm) const;
  /// The further proof that the machine read from the settings, "ReqPassword".
  uint32_t RequiredPassword() const { return backend_.env_.req_password_; }
  int64_t TeamId() const { return static_cast<int64_t>(backend_.env_.team_id_); }
  /// Asks the back end for a relay for the viewer. False, with a line in the log under `tag`, when
  /// it gave none. Blocks.
  bool FindRelay(const char* tag, RelayInfo& info, const std::string& viewer_uuid);
  /// The relay key that the viewer has bound its proof to, see auth_checksum.h. Empty when it
  /// proves nothing. Never log it.
  std::string ProvenKey(std::span<const uint8_t> proof, const std::string& secret,
                        const std::string& security_code = "") const;
  /// The same for either session secret. `rmm` says whether it was the RMM session's.
  std::string ProvenKey(std::span<const uint8_t> proof, bool* rmm) const;

  /// The component that the agent runs for a viewer, as the agent last reported it.
  struct Component {
    int index = 0;
    int state = 0;  // 0 and 1: not yet, 2: started
  };
  Component GetComponent() const {
    return {backend_.env_.command_session_index_, backend_.env_.command_session_status_};
  }
  /// Forgets state and name, for a new start.
  void ResetComponent();
  bool HasCommandSession() const { return !backend_.env_.command_session_client_.empty(); }

  /// Starts a channel at that relay. `tell` is to tell the viewer where it is; see
  /// CloudChannel::Create for when.
  bool StartChannel(const RelayInfo& info, std::function<bool(OrderedJson relay)> tell);
  virtual bool CreateChannel(const RelayInfo& info, std::function<bool()> on_setup);
  /// Starts the chat window; it then connects to its pipe.
  virtual bool LaunchChat();
  /// Ends the process in good order; it is started again.
  virtual void RestartService();

 private:
  BackendMachine& backend_;
  CommandLink& relay_;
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

  /// Those of one kind, or all. Tells the viewers the reason, unless it is 0.
  virtual void CloseSessions(int reason, std::optional<SessionKind> kind) = 0;
  /// By the back end's id. False when there is no such channel.
  virtual bool DisconnectChat(int64_t id, int reason) = 0;
  virtual bool DisconnectFile(int64_t id, int reason) = 0;
  virtual bool DisconnectFTC(int64_t id, int reason) = 0;
  /// The chat window has gone.
  virtual void StopAllChats() = 0;
  /// A line that the desktop user has written.
  virtual void SendChatMessage(int64_t id, const std::string& text) = 0;
  virtual void SetFileTransferControl(bool up, bool down, int session) = 0;
};

/// The program that attaches a viewer's USB devices to this host.
class UsbRedirection {
 public:
  virtual ~UsbRedirection() = default;
  virtual bool IsInstalled() const = 0;
  virtual bool Start() = 0;
  virtual void Stop() = 0;
  virtual void DetachSessionDevices(int64_t session_id) = 0;
  /// A file-transfer channel has ended: what was attached over it can't be reached any more.
  virtual void DetachChannelDevices(int channel) = 0;
  /// "usbAttach", "usbDetach" or "usbData"; answers on the file-transfer channel.
  virtual void HandleStubRequest(const std::string& request, const std::string& hardware_id,
                                 const void* data, size_t size, int channel,
                                 int64_t session_id) = 0;
};
