#include "presession/pre_session.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "base/logger.h"
#include "session/desktop_programs.h"
#include "session/farewell.h"
#include "sessiontable/session_mgr.h"

namespace {

constexpr char kTag[] = "PreSession";
constexpr int kMostChannels = 16;  // of a session; each may hold a record of 21 MiB
constexpr auto kTranscriptLimit = std::chrono::seconds(15);

template <typename Channels>
void Dismiss(const Channels& channels, int reason) {
  std::vector<StreamPtr> viewers;
  for (const auto& channel : channels) viewers.push_back(channel->connection());
  SayFarewell(viewers, reason);
  for (const auto& channel : channels) channel->Stop();
}

}  // namespace

/// A running channel, as the admitting thread holds it.
class PreSession::Handle : public PreSessionChannels::Channel {
 public:
  Handle(std::shared_ptr<PreSession> owner, std::shared_ptr<PreSessionChannel> channel)
      : owner_(std::move(owner)), channel_(std::move(channel)) {}
  ~Handle() override {
    channel_->End();
    owner_->Remove(channel_);
    if (const auto ftc = std::dynamic_pointer_cast<PreSessionFTC>(channel_))
      owner_->links_.transfer_channel_ended(ftc->serial());
  }
  std::shared_ptr<Session> session() override { return channel_->session(); }
  void Run() override { channel_->Run(); }

 private:
  const std::shared_ptr<PreSession> owner_;
  const std::shared_ptr<PreSessionChannel> channel_;
};

std::unique_ptr<PreSession::Channel> PreSession::Add(std::shared_ptr<PreSessionChannel> channel) {
  std::lock_guard lock(mutex_);
  channels_.push_back(channel);
  return std::make_unique<Handle>(shared_from_this(), std::move(channel));
}

void PreSession::Remove(const std::shared_ptr<PreSessionChannel>& channel) {
  std::lock_guard lock(mutex_);
  std::erase(channels_, channel);
}

template <typename Kind>
std::vector<std::shared_ptr<Kind>> PreSession::Running() const {
  std::vector<std::shared_ptr<Kind>> found;
  std::lock_guard lock(mutex_);
  for (const auto& channel : channels_)
    if (auto wanted = std::dynamic_pointer_cast<Kind>(channel)) found.push_back(std::move(wanted));
  return found;
}

std::unique_ptr<PreSession::Channel> PreSession::CreateChat(const Stream& stream,
                                                            const Json& viewer, bool rmm) {
  return Add(std::make_shared<PreSessionChat>(stream, viewer, rmm, links_.show_line));
}

std::unique_ptr<PreSession::Channel> PreSession::CreateFile(const Stream& stream,
                                                            const Json& viewer, bool rmm) {
  return Add(std::make_shared<PreSessionFile>(
      stream, viewer, rmm, links_.controller, [this](int channel, FtcText json, FileBlock data) {
        SendFTCData(channel, std::move(json), std::move(data));
      }));
}

std::unique_ptr<PreSession::Channel> PreSession::CreateFTC(const Stream& stream, int64_t session_id,
                                                           bool of_remote_session) {
  auto handle = [=, this](int channel, std::string_view json, std::span<const std::byte> data) {
    return of_remote_session ? links_.remote_request(session_id, channel, json, data)
                             : ForwardFTCRequest(session_id, channel, json, data);
  };
  auto may_send_files = [=] {
    if (!of_remote_session) return true;
    const auto session = SessionMgr::Instance().FindSessionById(session_id);
    return session && (session->had_file_right() || session->MayLendDevices());
  };
  std::lock_guard one_by_one(ftc_mutex_);
  const auto all = Running<PreSessionFTC>();
  if (std::count_if(all.begin(), all.end(),
                    [=](const auto& ftc) { return ftc->id() == session_id; }) < kMostChannels)
    return Add(
        std::make_shared<PreSessionFTC>(stream, session_id, std::move(handle), may_send_files));
  LogError(LOG_QMF, "[{}] Session {} has too many file-transfer channels", kTag, session_id);
  return nullptr;
}

void PreSession::CloseSessions(int reason, std::optional<SessionKind> kind) {
  std::vector<std::shared_ptr<PreSessionChannel>> told;
  for (const auto& channel : Running<PreSessionChannel>()) {
    const bool is_chat = std::dynamic_pointer_cast<PreSessionChat>(channel) != nullptr;
    if (kind && kind != (is_chat ? SessionKind::Chat : SessionKind::File)) continue;
    if (reason != 0 && channel->session())
      told.push_back(channel);
    else
      channel->Stop();
  }
  Dismiss(told, reason);
  if (!kind || kind == SessionKind::Chat) WaitForTranscripts(!kind);
}

/// The chat window writes them when its chats end; its pipe may be closed next. When all channels
/// end, the login or the service may do so too: `uploaded` waits for that as well.
void PreSession::WaitForTranscripts(bool uploaded) const {
  const auto is_busy = [uploaded](const Session& chat) {
    return AwaitsTranscript(chat) || (uploaded && !chat.transcript().copy.empty());
  };
  const auto deadline = std::chrono::steady_clock::now() + kTranscriptLimit;
  for (const auto& chat : Running<PreSessionChat>()) {
    while (is_busy(*chat->session()) && std::chrono::steady_clock::now() < deadline)
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
}

void PreSession::StopAllChats() {
  for (const auto& chat : Running<PreSessionChat>()) chat->Stop();
}

template <typename Kind>
bool PreSession::Disconnect(int64_t id, int reason) {
  auto channels = Running<Kind>();
  std::erase_if(channels, [id](const auto& channel) { return id <= 0 || channel->id() != id; });
  if (channels.empty()) return false;
  LogInfo(LOG_QMF, "[{}] Disconnect with reason, session_id: {}, reason: {}", kTag, id, reason);
  Dismiss(channels, reason);
  return true;
}
bool PreSession::DisconnectChat(int64_t id, int reason) {
  return Disconnect<PreSessionChat>(id, reason);
}
bool PreSession::DisconnectFile(int64_t id, int reason) {
  return Disconnect<PreSessionFile>(id, reason);
}
bool PreSession::DisconnectFTC(int64_t id, int reason) {
  return Disconnect<PreSessionFTC>(id, reason);
}

void PreSession::SetFileTransferControl(bool up, bool down, int session) {
  for (const auto& file : Running<PreSessionFile>())
    if (file->session()->handle() == static_cast<uint32_t>(session))
      file->SetFileTransferControl(up, down);
}

void PreSession::SendChatMessage(int64_t id, const std::string& text) {
  for (const auto& chat : Running<PreSessionChat>())
    if (id > 0 && chat->id() == id) chat->SendMessage(text);
}

bool PreSession::SendFTCData(int channel, FtcText json, FileBlock data) {
  for (const auto& ftc : Running<PreSessionFTC>())
    if (ftc->serial() == channel) return ftc->Send(std::move(json), std::move(data));
  return false;
}

FtcRecordReader::Clock::time_point PreSession::LastFTCReceive(int64_t session_id) const {
  auto last = FtcRecordReader::Clock::time_point::min();
  for (const auto& ftc : Running<PreSessionFTC>())
    if (ftc->id() == session_id) last = std::max(last, ftc->last_receive());
  return last;
}

bool PreSession::ForwardFTCRequest(int64_t id, int channel, std::string_view json,
                                   std::span<const std::byte> data) {
  for (const auto& file : Running<PreSessionFile>()) {
    if (file->id() != id) continue;
    file->AddAction(channel, json, data);
    return true;
  }
  return false;
}
