#include "media/mic_mgr.h"

#include <fcntl.h>
#include <opus/opus.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <boost/asio/post.hpp>
#include <cerrno>
#include <chrono>

#include "base/identity.h"
#include "base/logger.h"
#include "base/owned.h"
#include "base/paths.h"
#include "base/registry.h"
#include "base/text.h"
#include "base/timer.h"
#include "desktop/active_session_monitor.h"
#include "envdata/env_data.h"
#include "media/pulse_audio.h"
#include "sessiontable/command_msg.h"
#include "sessiontable/session.h"
#include "transport/socket_stream_virtual.h"

namespace {

constexpr char kTag[] = "MicMgr";
constexpr char kSourceName[] = "Quillmere-Vitrual-Audio-Device";
constexpr char kSourceKey[] = "PulseAudioSourceIdx";
constexpr char kFifoName[] = "/quillmere-pipe-source.in";
constexpr int kRate = 48000;
constexpr size_t kSamples = 960;  // 20 ms
constexpr size_t kMaxPacket = 2048;
constexpr auto kSourceCheck = std::chrono::seconds(30);
constexpr int kServerTries = 10;  // one a second

// What the viewer is to send: rate, bits of a sample, samples of a packet, in network byte order.
constexpr std::array<uint8_t, 8> kAudioFormat = {0x00, 0x00, 0xBB, 0x80, 0x00, 0x10, 0x03, 0xC0};

/// Held while the source is made or removed: sessions that are offered the microphone at the same
/// moment must not take each other's source away.
std::mutex g_source_mutex;

using Decoder = Owned<OpusDecoder, opus_decoder_destroy>;

template <typename... Args>
bool Failed(fmt::format_string<Args...> message, Args&&... args) {
  LogError(LOG_QMF, message, std::forward<Args>(args)...);
  return false;
}

}  // namespace

std::shared_ptr<CMicMgr> CMicMgr::Create(std::shared_ptr<BoostAsio> pool,
                                         std::shared_ptr<CEnvData> env_data) {
  std::shared_ptr<CMicMgr> mic(new CMicMgr(std::move(pool), std::move(env_data)));
  const auto check = [weak = mic->weak_from_this()](auto&&...) {
    if (auto self = weak.lock()) self->Post(&CMicMgr::CheckState);
  };
  mic->active_session_ = Systemd::ActiveSessionMonitor::Instance().connect(check);
  mic->source_creater_ = PulseAudio::Instance().source_creater_changed_.connect(check);
  return mic;
}

CMicMgr::CMicMgr(std::shared_ptr<BoostAsio> pool, std::shared_ptr<CEnvData> env_data)
    : pool_(std::move(pool)), env_data_(std::move(env_data)) {}

CMicMgr::~CMicMgr() { Stop(); }

void CMicMgr::EnableRemoteMic(bool on) {
  enable_ = on;
  Post(&CMicMgr::CheckState);
}

void CMicMgr::InitRemoteMic() { Post(&CMicMgr::MakeSource); }

void CMicMgr::Post(void (CMicMgr::*step)()) {
  if (!pool_ || pool_->stopped()) return;
  boost::asio::post(pool_->context(), [weak = weak_from_this(), step] {
    const auto self = weak.lock();
    if (!self) return;
    std::lock_guard lock(self->mutex_);
    if (!self->stopped_) ((*self).*step)();
  });
}

void CMicMgr::PostLater(void (CMicMgr::*step)()) {
  RunLater(*pool_, std::chrono::seconds(1), [weak = weak_from_this(), step] {
    if (auto self = weak.lock()) self->Post(step);
  });
}

void CMicMgr::Stop() {
  active_session_.disconnect();
  source_creater_.disconnect();
  std::lock_guard lock(mutex_);
  if (std::exchange(stopped_, true)) return;
  StopThread();
  if (initialized_) ClearMic();
}

bool CMicMgr::IsRefused() const {
  if (IsKivEdition()) {
    LogInfo(LOG_QMF, "[{}] KIV doesn't support remote mic", kTag);
    return true;
  }
  if (IsArmArch()) {
    LogInfo(LOG_QMF, "[{}] ARM architecture doesn't support remote mic", kTag);
    return true;
  }
  const auto desktop = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  if (desktop.xdg_runtime_dir.empty() || desktop.home.empty() || desktop.IsGreeter()) {
    LogDebug(LOG_QMF, "[{}] The current user session still doesn't support remote mic", kTag);
    return true;
  }
  PulseAudio& sound = PulseAudio::Instance();
  const int64_t creater = sound.GetSourceCreater();
  if (creater == 0 || creater == SessionId() || !sound.ListSources()) return false;
  LogDebug(LOG_QMF,
           "[{}] The microphone is currently being used by another session, session id: {}", kTag,
           creater);
  return true;
}

void CMicMgr::CheckState() {
  if (user_ && user_->uid != Systemd::ActiveSessionMonitor::Instance().ActiveUid()) {
    StopThread();  // who has left the desktop hears the viewer no longer
    ClearMic();
  }
  if (IsRefused()) {
    const auto desktop = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
    if (desktop.xdg_runtime_dir.empty() && desktop.IsUsable())  // it becomes known in a moment
      PostLater(&CMicMgr::CheckState);
    if (status_.load() != MICROPHONE_NOTSUPPORT) SendCmd(MICROPHONE_NOTSUPPORT);
    return;
  }
  const auto status = status_.load();
  if (!enable_) {
    if (status == MICROPHONE_ADM_DISABLE) return;
    StopThread();
    return SendCmd(MICROPHONE_ADM_DISABLE);
  }
  if (!status) return SendCmd(MICROPHONE_WAIT_INIT);
  if (status == MICROPHONE_ADM_DISABLE) return OfferAnew();
  if (status != MICROPHONE_NOTSUPPORT) return;
  PulseAudio& sound = PulseAudio::Instance();
  if (sound.GetSourceCreater() != SessionId() && Registry::Instance().HasKey(kSourceKey) &&
      sound.ListSources()) {
    LogError(LOG_QMF,
             "[{}] Continue to send MICROPHONE_NOTSUPPORT because the mic is currently in use",
             kTag);
    return SendCmd(MICROPHONE_NOTSUPPORT);
  }
  OfferAnew();
}

void CMicMgr::OfferAnew() {
  StopThread();
  ClearMic();
  SendCmd(MICROPHONE_WAIT_INIT);
}

void CMicMgr::MakeSource() {
  LogDebug(LOG_QMF, "[{}] InitRemoteMic", kTag);
  if (initialized_) return LogDebug(LOG_QMF, "[{}] MicMgr is already initialized", kTag);
  if (!enable_) return SendCmd(MICROPHONE_ADM_DISABLE);
  std::lock_guard source_lock(g_source_mutex);
  if (IsRefused()) return SendCmd(MICROPHONE_NOTSUPPORT);
  // After a login the viewer may be faster than the user's sound server.
  const bool server = PulseAudio::Instance().SetEnvironmentVariables();
  if (!server && ++server_tries_ < kServerTries) return PostLater(&CMicMgr::MakeSource);
  server_tries_ = 0;
  initialized_ = true;
  if (!server) LogError(LOG_QMF, "[{}] The desktop's sound server does not answer", kTag);
  if (!server) return SendCmd(MICROPHONE_INIT_FAIL);
  if (!TryMakeSource()) {
    PulseAudio::Instance().DeleteVirtualSources();
    return SendCmd(MICROPHONE_INIT_FAIL);
  }
  PulseAudio::Instance().SetSourceCreater(SessionId());
  SendCmd(MICROPHONE_READY);
  interrupt_ = {};
  thread_ = std::thread([this] {
    interrupt_.Adopt();
    Run(std::move(fifo_));
  });
}

bool CMicMgr::TryMakeSource() {
  const auto& stream = env_data_->mic_stream_;
  if (!stream) return Failed("[{}] Socket remote mic is nullptr", kTag);
  if (const ssize_t sent = stream->send(kAudioFormat.data(), kAudioFormat.size()); sent <= 0)
    return Failed("[{}] Failed to send audio setting to socket remote mic stream, return value: {}",
                  kTag, sent);

  const auto desktop = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  user_ = UserAccount::Find(desktop.uid);
  if (desktop.xdg_runtime_dir.empty() || !user_)
    return Failed("[{}] Get source_file_path_ failed", kTag);
  source_file_path_ = desktop.xdg_runtime_dir + kFifoName;
  LogDebug(LOG_QMF, "[{}] Create Pulse Audio virtual microphone, source_file_path_: {}", kTag,
           source_file_path_);

  PulseAudio& sound = PulseAudio::Instance();
  sound.DeleteVirtualSources();
  const uint64_t module = sound.LoadVirtualSource(source_file_path_);
  if (module == 0) return Failed("[{}] Failed to create pulseaudio source", kTag);
  if (!OpenFifo())
    return Failed("[{}] Failed to open source file, file path: {}, error: {}", kTag,
                  source_file_path_, ErrnoToString(errno));
  if (!sound.SetDefaultSource(kSourceName))
    return Failed("[{}] Failed to set source as default", kTag);
  if (!Registry::Instance().WriteUint64(kSourceKey, module))
    return Failed("[{}] Failed to write PulseAudioSourceIdx", kTag);
  return true;
}

// The path lies in the user's own folder: it is touched with his rights, and anything but the
// FIFO that his sound server has made there is refused.
bool CMicMgr::OpenFifo() {
  const UserRights rights(*user_);
  if (!rights) return false;
  fifo_.reset(open(source_file_path_.c_str(), O_WRONLY | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
  struct stat status{};
  if (fifo_ && fstat(fifo_.get(), &status) == 0 && S_ISFIFO(status.st_mode)) return true;
  if (fifo_) errno = EINVAL;
  fifo_.reset();
  return false;
}

void CMicMgr::ClearMic() {
  PulseAudio& sound = PulseAudio::Instance();
  std::lock_guard source_lock(g_source_mutex);
  if (sound.GetSourceCreater() == SessionId() || !sound.ListSources()) {
    sound.DeleteVirtualSources();
    Registry::Instance().RemoveKey(kSourceKey);
    if (user_ && !source_file_path_.empty())
      if (const UserRights rights(*user_); rights) unlink(source_file_path_.c_str());
    // Also after a restart of the sound server, which has left no source to delete.
    if (sound.GetSourceCreater() == SessionId()) sound.SetSourceCreater(0);
  }
  fifo_.reset();
  source_file_path_.clear();
  user_.reset();
  initialized_ = false;
  status_ = std::nullopt;
}

void CMicMgr::StopThread() {
  if (!thread_.joinable()) return;
  interrupt_.Set();
  thread_.join();
  LogInfo(LOG_QMF, "[{}] CMicMgr (SessionID = {}) thread joined", kTag, SessionId());
}

void CMicMgr::Run(UniqueFd fifo) {
  SetThreadName("MicMgr");
  LogInfo(LOG_QMF, "[{}] MicMgr run begin, session id: {}", kTag, SessionId());
  const auto& stream = env_data_->mic_stream_;
  const Decoder decoder(opus_decoder_create(kRate, 1, nullptr));
  std::array<uint8_t, kMaxPacket> packet;
  auto next_check = std::chrono::steady_clock::now() + kSourceCheck;
  bool failed = !decoder, source_lost = false;
  while (!failed) {
    const ssize_t size = stream->recv(packet.data(), packet.size(), -1);
    if (ThreadInterrupted()) break;
    if (const auto now = std::chrono::steady_clock::now(); now > next_check) {
      failed = source_lost = !PulseAudio::Instance().ListSources();
      next_check = now + kSourceCheck;
    }
    // The rest of a block is silence when the viewer sends less.
    std::array<int16_t, kSamples> sound{};
    const int count = size < 1
                          ? OPUS_INVALID_PACKET
                          : opus_decode(decoder.get(), packet.data(), static_cast<opus_int32>(size),
                                        sound.data(), static_cast<int>(sound.size()), 0);
    if (count < 0) {
      failed = true;
      LogError(LOG_QMF, "[{}] OPUS decode failed: {} (received {} bytes)", kTag,
               opus_strerror(count), size);
    } else if (count > 0 && write(fifo.get(), sound.data(), sizeof sound) < 0) {
      // While no program records, the FIFO is full, and the sound is nobody's.
      LogTrace(LOG_QMF, "[{}] Failed to write data into source file, error: {}", kTag,
               ErrnoToString(errno));
    }
  }
  if (failed) SendCmd(MICROPHONE_NOTSUPPORT);
  if (source_lost) PostLater(&CMicMgr::CheckState);  // the sound server may be back
  LogInfo(LOG_QMF, "[{}] MicMgr run end", kTag);
}

void CMicMgr::SendCmd(MicrophoneStatus status) {
  LogTrace(LOG_QMF, "[{}] Send cmd: {}", kTag, static_cast<uint32_t>(status));
  std::lock_guard lock(cmd_mutex_);
  const auto& stream = env_data_->cmd_s2c_stream_;
  if (!stream) return;
  const CommandMsg message = {.type = CMD_MICROPHONE_STATUS, .wparam = status};
  stream->send(&message, sizeof message);
  status_ = status;
}

int64_t CMicMgr::SessionId() const { return env_data_->session_ ? env_data_->session_->id() : 0; }
