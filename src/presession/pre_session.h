#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "presession/pre_session_chat.h"
#include "presession/pre_session_file.h"
#include "presession/pre_session_ftc.h"
#include "session/controller_links.h"

/// The running channels of viewers outside remote sessions, and the way to them for the rest of
/// the service. "id" is the back end's id of a session.
///
/// Any thread may call anything. Channels are called without a lock, on a copy of the list.
class PreSession : public PreSessionChannels, public std::enable_shared_from_this<PreSession> {
 public:
  struct Links {
    std::shared_ptr<ControllerLinks> controller;
    PreSessionChat::ShowLine show_line;
    /// A request on a file-transfer channel of a remote session; false when nobody serves it.
    std::function<bool(int64_t session_id, int channel, std::string_view json,
                       std::span<const std::byte> data)>
        remote_request;
    /// A file-transfer channel has ended.
    std::function<void(int channel)> transfer_channel_ended;
  };
  explicit PreSession(Links links) : links_(std::move(links)) {}

  std::unique_ptr<Channel> CreateChat(const Stream& stream, const Json& viewer, bool rmm) override;
  std::unique_ptr<Channel> CreateFile(const Stream& stream, const Json& viewer, bool rmm) override;
  /// Null when the session has 16 of them.
  std::unique_ptr<Channel> CreateFTC(const Stream& stream, int64_t session_id,
                                     bool of_remote_session) override;

  void CloseSessions(int reason, std::optional<SessionKind> kind) override;
  bool DisconnectChat(int64_t id, int reason) override;
  bool DisconnectFile(int64_t id, int reason) override;
  bool DisconnectFTC(int64_t id, int reason) override;
  void StopAllChats() override;
  void SendChatMessage(int64_t id, const std::string& text) override;
  void SetFileTransferControl(bool up, bool down, int session) override;

  /// Sends a record on the file-transfer channel with that serial number. False without one.
  bool SendFTCData(int channel, FtcText json, FileBlock data);
  /// When bytes last came on the file-transfer channels of that session.
  FtcRecordReader::Clock::time_point LastFTCReceive(int64_t session_id) const;

 private:
  class Handle;

  std::unique_ptr<Channel> Add(std::shared_ptr<PreSessionChannel> channel);
  void Remove(const std::shared_ptr<PreSessionChannel>& channel);
  /// Those of one class.
  template <typename Kind>
  std::vector<std::shared_ptr<Kind>> Running() const;
  template <typename Kind>
  bool Disconnect(int64_t id, int reason);
  void WaitForTranscripts(bool uploaded) const;
  bool ForwardFTCRequest(int64_t id, int channel, std::string_view json,
                         std::span<const std::byte> data);

  const Links links_;
  std::mutex ftc_mutex_;      // held while a file-transfer channel is let in, taken before mutex_
  mutable std::mutex mutex_;  // guards channels_
  std::vector<std::shared_ptr<PreSessionChannel>> channels_;
};
