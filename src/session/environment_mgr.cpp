#include "session/environment_mgr.h"

#include <boost/asio/post.hpp>
#include <filesystem>
#include <system_error>

#include "base/identity.h"
#include "base/logger.h"
#include "capture/screen_mgr.h"
#include "datachannel/data_ch_process.h"
#include "desktop/active_session_monitor.h"

namespace {

constexpr char kTag[] = "Environ";
constexpr int kJoinLimit = 3000;  // ms
constexpr uint16_t kHighestFps = 20;

bool OnGreeter() {
  return Systemd::ActiveSessionMonitor::Instance().GetActiveSession().IsGreeter();
}

}  // namespace

CEnvironmentMgr::CEnvironmentMgr(CBaseObj* controller, std::shared_ptr<BoostAsio> pool,
                                 AdmittedSession admitted,
                                 std::shared_ptr<socket_stream_virtual> client,
                                 SessionServices services)
    : CBaseObj(controller),
      pool_(std::move(pool)),
      env_(std::move(admitted.env)),
      client_stream_(std::move(client)),
      services_(std::move(services)),
      screen_(std::move(admitted.screen)),
      chat_(env_->session_, services_.desktop) {
  env_->DumpFeatures();
}

CEnvironmentMgr::~CEnvironmentMgr() { sockets_.CloseAuthSocket(); }

bool CEnvironmentMgr::Start() {
  LogDebug(LOG_OBJ, "[{}] [{}] Start: begin", kTag, handle());
  std::lock_guard lock(start_mutex_);
  if (phase_ != Phase::New) return false;
  bool started = MakeParts();
  if (started) {
    auto expected = Phase::New;
    started = phase_.compare_exchange_strong(expected, Phase::Running) && StartParts();
  }
  if (!started) {
    LogError(LOG_OBJ, "[{}] fail to start, post exit event", kTag);
    PostExit();
  }
  LogDebug(LOG_OBJ, "[{}] [{}] Start: end", kTag, handle());
  return started;
}

SessionContext CEnvironmentMgr::Context() {
  return {.session = this,
          .pool = pool_,
          .env = env_,
          .input = input_,
          .data = data_,
          .clipboard = clipboard_,
          .files = files_};
}

namespace {

/// False when the part exists but could not be made. Its name is for the log.
template <typename Part, typename... Arguments>
bool Make(const char* name, const std::function<std::shared_ptr<Part>(Arguments...)>& maker,
          std::shared_ptr<Part>* part, std::type_identity_t<Arguments>... arguments) {
  if (!maker) return true;
  LogDebug(LOG_OBJ, "[{}] Init: begin", name);
  *part = maker(arguments...);
  LogDebug(LOG_OBJ, "[{}] Init: end", name);
  return *part != nullptr;
}

}  // namespace

bool CEnvironmentMgr::MakeParts() {
  const SessionParts& parts = *services_.parts;
  if (sockets_.Attach(env_, client_stream_) != 0) return false;
  if (!Make("Control", parts.input, &input_, Context())) return false;
  if (!Make("Media", parts.media, &media_, Context())) return false;
  if (env_->command_channel_) {
    cmd_receiver_ = std::make_shared<CCmdChannelReceiver>(this, client_stream_);
    if (client_stream_->on_tunnel()) {
      LogDebug(LOG_QMF, "[{}] Create TLS CCmdChannelReceiver", kTag);
      cmd_receiver_relay_ = std::make_shared<CCmdChannelReceiver>(
          this, std::make_shared<socket_stream_virtual>(TLV_ZEPAMSG,
                                                        client_stream_->relay_connection(), false));
    }
    client_info_ = std::make_shared<CClientInfo>(this, env_);
  }
  return MakeDataParts();
}

bool CEnvironmentMgr::MakeDataParts() {
  const SessionParts& parts = *services_.parts;
  if (env_->data_channel_ && !Make("DataChannel", parts.data, &data_, Context())) return false;
  if (data_) {
    if (!IsArmArch() && !Make("Print", parts.printer, &printer_, Context())) return false;
    if (env_->has_clipboard_ && !Make("Clipboard", parts.clipboard, &clipboard_, Context()))
      return false;
    if (env_->command_channel_ && !Make("FileMgr", parts.files, &files_, Context())) return false;
    if (files_ && input_ && !Make("DragDrop", parts.drag_drop, &drag_drop_, Context()))
      return false;
    clipboard_sync_ = std::make_unique<ClipboardSync>(env_, clipboard_, drag_drop_);
  }
  MakeTransfers();
  return true;
}

bool CEnvironmentMgr::StartParts() {
  session_id_connection_ = session()->id_signal_.connect([weak = weak_from_this()](int64_t id) {
    if (auto live = std::dynamic_pointer_cast<CEnvironmentMgr>(weak.lock()))
      live->SendSessionID(id);
  });
  PrepareScreen();
  // Before the viewer can name itself, and the back end answer.
  if (files_ && SendFileTransferState(WAIT_HB)) file_status_ = WAIT_HB;

  const auto started = [this](const char* name, const auto& part) {
    if (!part) return true;
    if (!running()) return false;
    LogDebug(LOG_OBJ, "[{}] Start: begin", name);
    bool success;
    if constexpr (std::is_same_v<decltype(part->Start()), bool>) {
      success = part->Start();
    } else {
      success = part->Start() == 0;
    }
    LogDebug(LOG_OBJ, "[{}] Start: end", name);
    return success;
  };
  if (!started("CmdChannel", cmd_receiver_) || !started("CmdChannel", cmd_receiver_relay_) ||
      !started("DataChannel", data_) || !started("ClientInfo", client_info_) ||
      !started("Control", input_) || !started("Media", media_) || !started("Print", printer_) ||
      !started("Clipboard", clipboard_) || !started("FileMgr", files_) ||
      !started("DragDrop", drag_drop_))
    return false;
  if (!started("File", transfers_) || !started("File requests", file_requests_))
    LogError(LOG_OBJ, "[{}] Remote FTC start failed", kTag);
  if (monitor_switched_) SwitchMonitorOfChildren();

  // Unless the viewer has yet to say who he is, and can be asked.
  if (!client_info_ || !session()->viewer().uuid.empty()) session()->PostStart();
  services_.idle->AddSession(handle(), data_, input_);
  if (data_) PostStatus();
  return running();
}

void CEnvironmentMgr::PrepareScreen() {
  const auto screen = ScreenMgr::Instance();
  if (!screen || !screen_) return;
  if (data_) screen->AddDataChannel(static_cast<int32_t>(handle()), data_->items());
  if (!env_->square_1024_ && !env_->use_server_resolution_) {
    const VideoSize size = env_->GetVideoCfg(0).box;
    if (OnGreeter()) {
      LogError(LOG_OBJ, "[{}] On greeter, ignore changing resolution to {}x{}!", kTag, size.width,
               size.height);
    } else {
      screen->SaveActiveMonitor();
      screen->SetMonitorResolution(static_cast<uint32_t>(size.width),
                                   static_cast<uint32_t>(size.height), !env_->exact_mode_);
    }
  }
  SendMonitors(screen);
}

void CEnvironmentMgr::SendMonitors(const std::shared_ptr<ScreenMgr>& screen) {
  // Waits for slow viewers, which neither pictures nor other sessions' events need to.
  boost::asio::post(pool_->context(), [weak = std::weak_ptr(screen)] {
    if (auto live = weak.lock()) live->SendMonitorInfoFile();
  });
}

bool CEnvironmentMgr::HandleStop() {
  phase_ = Phase::Ended;
  client_stream_->close();  // wakes a part that waits for the viewer, also one being started
  std::lock_guard lock(start_mutex_);
  StopParts();
  LogInfo(LOG_OBJ, "[{}] Stop done", kTag);
  return !left_behind_;
}

template <typename Thread>
void CEnvironmentMgr::StopThread(const std::shared_ptr<Thread>& thread) {
  constexpr int kStillRunning = -110;
  if (!thread) return;
  thread->Stop();
  if (thread->Join(kJoinLimit) == kStillRunning) left_behind_ = true;
}

void CEnvironmentMgr::StopParts() {
  const auto stop = [](const char* name, const auto& part) {
    if (!part) return;
    LogDebug(LOG_OBJ, "[{}] Stop: begin", name);
    part->Stop();
    LogDebug(LOG_OBJ, "[{}] Stop: end", name);
  };
  session_id_connection_.disconnect();
  stop("Clipboard", clipboard_);
  stop("File", transfers_);
  stop("DragDrop", drag_drop_);
  services_.idle->DelSession(handle());
  if (auto screen = screen_ ? ScreenMgr::Instance() : nullptr) {
    std::lock_guard lock(screen_mutex_);
    screen->RemoveDataChannel(static_cast<int32_t>(handle()));
  }
  {
    std::lock_guard lock(cursor_mutex_);
    cursor_transport_.reset();
  }
  stop("Control", input_);
  stop("Media", media_);
  stop("Print", printer_);
  StopThread(cmd_receiver_);
  StopThread(cmd_receiver_relay_);
  stop("DataChannel", data_);
  stop("FileMgr", files_);
  StopThread(client_info_);
  StopThread(file_requests_);
}

void CEnvironmentMgr::PostExit() {
  ObjEvent event = {.type = EVENT_EXIT, .arg = static_cast<int32_t>(handle())};
  SendSignal("Exit", &event, true);
}

void CEnvironmentMgr::PostStatus() {
  ObjEvent event = {.type = EVENT_SEND_STATUS, .latest = true};
  PostEvent(&event, true);
}

void CEnvironmentMgr::PostEvent(ObjEvent* event, bool async) {
  CBaseObj::PostEvent(event, async && event->type != EVENT_EXIT);
}

void CEnvironmentMgr::HandleEvent(const ObjEvent* event) {
  const auto command = [event] { return reinterpret_cast<const CommandMsg*>(event->data); };
  if (phase_ == Phase::Ended) return;
  if (event->type == EVENT_EXIT) {  // a part may fail while others are still being made
    LogInfo(LOG_OBJ, "[{}] Received exit, session idx = {}, id = {}", kTag, handle(),
            session()->id());
    return PostExit();
  }
  if (event->type == EVENT_MONITOR_SWITCHED) return SwitchMonitorOfChildren();
  if (!running()) return;
  switch (event->type) {
    case EVENT_RAISE_FPS:
      return ChangeFps(1);
    case EVENT_LOWER_FPS:
      return ChangeFps(-1);
    case EVENT_SWITCH_MONITOR:
      LogDebug(LOG_OBJ, "[{}] E_SWITCH_MONITOR", kTag);
      return SwitchMonitor(NextMonitor());
    case EVENT_SWITCH_MONITOR_TO:
      LogDebug(LOG_OBJ, "[{}] E_SWITCH_MONITOR_INDEX {}", kTag, event->arg);
      return SwitchMonitor(event->arg);
    case EVENT_CLIENT_COMMAND:
      return HandleClientCommand(*command());
    case EVENT_FILE_PACKET:
      if (files_) files_->HandlePacket(*reinterpret_cast<const DataChannelPacket*>(event->data));
      return;
    case EVENT_FILE_ITEM_DONE:  // files come on channels of their own
      if (event->data) RemoveItem(reinterpret_cast<const char*>(event->data));
      return;
    case EVENT_ITEM_RECEIVED:
      if (event->data) OnItemReceived(reinterpret_cast<const char*>(event->data));
      return;
    case EVENT_SEND_STATUS:
      return SendStatus();
    case EVENT_RELEASE_CLIPBOARD:
      if (clipboard_sync_) clipboard_sync_->Release();
      return;
    case EVENT_SEND_CLIPBOARD:
      if (clipboard_sync_) clipboard_sync_->Send();
      return;
  }
}

void CEnvironmentMgr::ChangeFps(int step) {
  for (size_t i = 0; i < env_->VideoCount(); ++i) {
    env_->UpdateVideoCfg(i, [step](VideoCfg& video) {
      if (step > 0 ? video.fps < kHighestFps : video.fps > 1 && video.fps <= kHighestFps + 1)
        video.fps = static_cast<uint16_t>(video.fps + step);
    });
  }
}

int32_t CEnvironmentMgr::NextMonitor() const {
  const auto screen = ScreenMgr::Instance();
  const auto count = screen ? static_cast<uint32_t>(screen->GetMonitorCount(true)) : 0;
  if (count <= 1 || screen->IsAllInOneMonitor() || screen->IsMultiWindowMode()) return 1;
  return static_cast<int32_t>((screen->GetActiveMonitor() + 1) % count + 1);
}

void CEnvironmentMgr::SwitchMonitor(int32_t id) {
  const auto screen = ScreenMgr::Instance();
  if (!screen) return;
  screen->SetActiveMonitorWithId(id);
  SwitchMonitorOfChildren();
  ObjEvent event = {.type = EVENT_MONITOR_SWITCHED, .latest = true};
  services_.post_to_others(event, true);
  SendMonitors(screen);
}

void CEnvironmentMgr::SwitchMonitorOfChildren() {
  if (!running()) {  // the children are still being made, some for the screen as it was
    monitor_switched_ = true;
    return;
  }
  // A viewer who gets a window for each monitor again begins with the first.
  if (const auto screen = ScreenMgr::Instance(); !screen || !screen->IsMultiWindowMode())
    env_->active_display_ = 0;
  ObjEvent event = {.type = EVENT_SWITCH_MONITOR};
  SendToChildren(&event, false);
  if (data_) PostStatus();  // the next user's desktop may be of another kind
}

std::string CEnvironmentMgr::ItemPath(const std::string& name) const {
  return std::filesystem::path(data_->work_dir()) / std::filesystem::path(name).filename();
}

void CEnvironmentMgr::RemoveItem(const std::string& name) {
  std::error_code ignored;
  if (data_ && !name.empty()) std::filesystem::remove(ItemPath(name), ignored);
}

void CEnvironmentMgr::OnItemReceived(const std::string& name) {
  if (!data_ || name.empty()) return;
  const std::string path = ItemPath(name);
  const uint32_t kind = CDataCHProcess::GetFileType(path);
  LogDebug(LOG_OBJ, "[{}] FILE_TRANS_DONE file: {}, type: 0x{:x}", kTag, path, kind);
  switch (kind) {
    case ITEM_DRAG_DROP:
    case ITEM_DRAG_DROP_2:
    case ITEM_DRAG_DROP_3:
    case ITEM_DRAG_DROP_4:
      // It moves the pointer, presses keys and drops files on the desktop.
      if (drag_drop_ && env_->remote_control_ && env_->file_transfer_allowed_)
        drag_drop_->HandleRequestFile(path);
      break;
    case ITEM_CHAT:
      chat_.Show(ReadChatItem(path));
      break;
    case ITEM_CLIPBOARD:
      clipboard_sync_->Receive(path);
      break;
  }
  RemoveItem(name);
}

void CEnvironmentMgr::SendStatus() {
  if (data_) WriteQmsInfoFile(*env_, *data_->items(), media_ ? media_->status() : MediaStatus());
}
