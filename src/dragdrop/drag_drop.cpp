#include "dragdrop/drag_drop.h"

#include <malloc.h>

#include <boost/asio/post.hpp>
#include <fstream>
#include <thread>

#include "base/logger.h"
#include "clipboard/file_uri.h"
#include "desktop/active_session_monitor.h"
#include "dragdrop/nautilus.h"

using namespace std::chrono_literals;

namespace {

constexpr char kTag[] = "DragDrop";
constexpr size_t kLongRequest = 1 << 20;
constexpr size_t kLongestRequest = 64 << 20;
constexpr auto kDragTick = 100ms;
constexpr auto kIdleTick = 1s;  // only time can end it
constexpr auto kDragLimit = 30s;
constexpr auto kDownloadLimit = 5s;
constexpr auto kEndSoon = 100ms;
constexpr auto kStopLimit = 5s;
constexpr xcb_keysym_t kEscape = 0xff1b;

std::string ReadRequest(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  file.seekg(0, std::ios::end);
  const auto size = static_cast<size_t>(std::max<std::streamoff>(file.tellg(), 0));
  if (size <= kItemHeaderSize || size > kLongestRequest) return "";
  std::string text(size - kItemHeaderSize, '\0');
  file.seekg(kItemHeaderSize);
  file.read(text.data(), static_cast<std::streamsize>(text.size()));
  text.resize(std::min(text.find('\0'), text.size()));
  return text;
}

/// Drops the oldest where more waits than the longest request may have: what came last counts.
void AddWaiting(const DragDropSession& session, DragDropSession::Request request) {
  std::lock_guard lock(session.mutex);
  session.waiting.push_back(std::move(request));
  size_t size = 0;
  for (const auto& waiting : session.waiting) size += waiting.text.size();
  for (; size > kLongestRequest; session.waiting.pop_front()) {
    LogError(LOG_QMF, "[{}] Too much is asked for at once", kTag);
    size -= session.waiting.front().text.size();
  }
}

/// None when it was dropped.
std::optional<DragDropSession::Request> TakeWaiting(const DragDropSession& session) {
  std::lock_guard lock(session.mutex);
  if (session.waiting.empty()) return std::nullopt;
  auto request = std::move(session.waiting.front());
  session.waiting.pop_front();
  return request;
}

std::string Text(const Json& object, const char* key) {
  return JsonToString(JsonMember(object, key));
}

bool IsFolder(const Json& entry) { return Text(entry, "isFolder") == "1"; }

/// Whether the viewer has the rights to what the request leads to: the desktop is offered no files
/// that could not be sent, and he is told of none that he can't get.
bool IsAllowed(const std::string& request, const CEnvData& env) {
  if (request == "updateClipboard") {
    return env.file_upstream_allowed_ && env.clipboard_sync_ && env.clipboard_upstream_allowed_;
  }
  if (request == "fileDragEnter" || request == "fileListResponse")
    return env.file_upstream_allowed_;
  if (request == "fileDragQuery" || request == "fileListRequest")
    return env.file_downstream_allowed_;
  return true;  // these go on with one of the others, or end it
}

}  // namespace

DragDrop::DragDrop() = default;

DragDrop::~DragDrop() {
  worker_.ForceStop(0);
  worker_.Join();
}

void DragDrop::Post(std::function<void()> work) {
  boost::asio::post(worker_.context(), std::move(work));
}

void DragDrop::Bind(const Session& session) {
  if (session_ == session) return;
  StopAllUpload();
  StopDragDropDownload();
  session_ = session;
}

void DragDrop::StopAll(const Session& session) {
  const auto done = std::make_shared<std::promise<void>>();
  session->ended = true;
  Post([this, session, done] {
    if (session_ == session) Bind(nullptr);
    done->set_value();
  });
  if (done->get_future().wait_for(kStopLimit) != std::future_status::ready)
    LogError(LOG_QMF, "[{}] Busy with a disk or a display that hangs", kTag);
}

void DragDrop::ParseJsonFile(const Session& session, const std::string& path) {
  std::error_code ignored;
  const auto time = std::filesystem::last_write_time(path, ignored);
  AddWaiting(*session, {ReadRequest(path), time});
  Post([this, session] {
    const auto request = TakeWaiting(*session);
    if (!request || session->ended) return;
    Handle(session, *request);
    if (request->text.size() > kLongRequest) malloc_trim(0);  // of itself little would go back
  });
}

void DragDrop::Handle(const Session& session, const DragDropSession::Request& waiting) {
  const auto request = ParseJson(waiting.text);  // only now: it takes many times the memory
  if (!request) return LogError(LOG_QMF, "[{}] A request that is no JSON, or too long", kTag);
  const std::string name = Text(*request, "request");
  LogDebug(LOG_QMF, "[{}] ParseJsonFile() request: {}", kTag, name);
  if (!IsAllowed(name, *session->env)) return;
  Bind(session);
  if (FindUser()) Dispatch(*request, waiting.time);
}

void DragDrop::Dispatch(const Json& request, CopyTime time) {
  const std::string name = Text(request, "request");
  if (name == "fileDragLeave") return OnFileDragLeave();
  if (name == "fileListRequest") return OnFileListRequest(request);
  if (name == "fileListResponse") return OnFileListResponse(request);
  if (name == "updateClipboard") return OnUpdateClipboard(request, time);
  const bool drags = name == "fileDragEnter" || name == "fileDropped" || name == "fileDragQuery";
  if (!drags || !IsNautilusAvailable()) return;
  if (name == "fileDragEnter") return OnFileDragEnter(request);
  if (name == "fileDropped") return OnFileDropped();
  OnFileDragQuery();
}

bool DragDrop::FindUser() {
  const auto active = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  const std::string mount_point = active.xdg_runtime_dir + "/quillmerefuse";
  if (mount_point != mount_point_) StopForOldUser();
  mount_point_ = mount_point;
  user_ = active.IsGreeter() ? std::nullopt : UserAccount::Find(active.user);
  if (user_ && !active.xdg_runtime_dir.empty()) return true;
  LogError(LOG_QMF, "[{}] Nobody is logged in who could have files", kTag);
  return false;
}

void DragDrop::OnUserChanged() {
  Post([this] { StopForOldUser(); });
}

void DragDrop::StopForOldUser() {
  dragging_ = false;  // on a desktop that the keyboard no longer reaches
  StopAllUpload();
  StopDragDropDownload();
}

bool DragDrop::IsNautilusAvailable() {
  if (nautilus_user_ != user_->uid) nautilus_available_ = CheckNautilusAvailable();
  nautilus_user_ = user_->uid;
  return nautilus_available_;
}

// Upload.

std::shared_ptr<UploadFiles> DragDrop::MakeFiles(const Json& request, const char* path_key) {
  const UploadKind kind =
      Text(request, "request") == "updateClipboard" ? UploadKind::Copy : UploadKind::Drag;
  auto files = std::make_shared<UploadFiles>([this, kind](const UploadFiles::Info& file) {
    Post([this, kind, file] { SendFileRequest(kind, file); });
  });
  bool refused = false;  // one line is enough: a request may have a million
  for (const Json& entry : JsonMember(request, "files")) {
    std::string name = Text(entry, "fileName");
    std::replace(name.begin(), name.end(), '\\', '/');
    const bool is_folder = IsFolder(entry);
    if (!files->Add({.name = name,
                     .client_path = Text(entry, path_key),
                     .size = is_folder ? 0 : JsonToUInt64(JsonMember(entry, "fileSize")),
                     .is_folder = is_folder}) &&
        !std::exchange(refused, true))
      LogError(LOG_QMF, "[{}] Refused a file of that name: {}", kTag, name);
  }
  return files;
}

std::vector<std::string> DragDrop::MountedPaths(const UploadFiles& files) const {
  std::vector<std::string> paths;
  for (const std::string& name : files.TopLevel()) paths.push_back(mount_point_ + "/" + name);
  return paths;
}

bool DragDrop::MountFuse(UploadKind kind, const std::shared_ptr<UploadFiles>& files) {
  mount_ = FuseMount::Create(mount_point_, *user_, files);
  if (!mount_) return false;
  kind_ = kind;
  std::lock_guard lock(mutex_);
  mounted_files_ = files;
  mounted_at_ = mount_point_ + "/";
  return true;
}

void DragDrop::OnUpdateClipboard(const Json& request, CopyTime time) {
  if (!session_->clipboard->IsNewest(time)) return;
  StopAllUpload();
  const auto files = MakeFiles(request, "copyPath");
  const auto paths = MountedPaths(*files);
  if (paths.empty() || !MountFuse(UploadKind::Copy, files)) return;
  if (!session_->clipboard->IsNewest(time)) return StopAllUpload();
  session_->clipboard->SetClipboardDataFromFileCopy(paths);
  Tick();
}

void DragDrop::OnFileDragEnter(const Json& request) {
  StopAllUpload();
  const auto paths = MountedPaths(*MakeFiles(request, "dragPath"));
  Json files = Json::array();
  for (const Json& entry : JsonMember(request, "files"))
    files.push_back({{"dragPath", JsonMember(entry, "dragPath")},
                     {"fileName", JsonMember(entry, "fileName")},
                     {"isFolder", JsonMember(entry, "isFolder")}});
  auto source = std::make_unique<XdndSource>(paths);
  if (!source->Open()) return;
  source_ = std::move(source);
  drag_deadline_ = Clock::now() + kDragLimit;
  Tick();
  SendRequest(*session_->items, "REQ.DAT", ITEM_DRAG_DROP_4,
              {{"ID", NextId()}, {"files", files}, {"request", "fileListRequest"}});
}

void DragDrop::OnFileListResponse(const Json& request) {
  if (!source_ || mount_) return;
  drag_files_ = MakeFiles(request, "dragPath");
  if (source_->aimed()) Drop();
}

void DragDrop::OnFileDropped() {
  if (!download_files_.empty()) {
    LogDebug(LOG_QMF, "[{}] Immediately stop incomplete drag-and-drop download operation", kTag);
    StopDragDropDownload();
  }
  if (!source_ || source_->aimed()) return;
  if (!source_->Aim()) return StopAllUpload();
  drag_deadline_ = Clock::now() + kDragLimit;
  if (drag_files_) Drop();
}

void DragDrop::Drop() {
  if (!MountFuse(UploadKind::Drag, drag_files_)) return StopAllUpload();
  drag_files_->set_deadline(Clock::now() + kDragLimit);
  source_->Drop();
}

void DragDrop::OnFileDragLeave() {
  if (source_) StopAllUpload();
  download_deadline_ = Clock::now() + (download_files_.empty() ? kEndSoon : kDownloadLimit);
}

void DragDrop::SendFileRequest(UploadKind kind, const UploadFiles::Info& file) {
  if (!session_ || !mount_) return;
  const std::string name = file.name.substr(file.name.rfind('/') + 1);
  SendRequest(*session_->items, "REQ.DAT", ITEM_DRAG_DROP_5,
              {{"fileID", NextId()},
               {"fileName", name},
               {"qmcPath", file.client_path},
               {"qmsPath", mount_point_ + "/" + file.name},
               {"request", kind == UploadKind::Copy ? "fileCP" : "fileDrag"}});
}

std::string DragDrop::NextId() {
  using namespace std::chrono;
  const auto now = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
  last_id_ = std::max(last_id_ + 1, static_cast<uint64_t>(now));  // two may come at once
  return std::to_string(last_id_);
}

void DragDrop::UpdateUploadFileInfo(const std::string& id, uint64_t size, const std::string& path) {
  std::lock_guard lock(mutex_);
  if (mounted_files_ && path.starts_with(mounted_at_))
    mounted_files_->BindUpload(id, size, path.substr(mounted_at_.size()));
}

void DragDrop::StopAllUpload() {
  {
    std::lock_guard lock(mutex_);
    mounted_files_.reset();
  }
  if (mount_ && kind_ == UploadKind::Copy) session_->clipboard->StopFileCopy();
  source_.reset();
  mount_.reset();
  drag_files_.reset();
}

// Download.

void DragDrop::SendUpdateClipboardRequest(const Session& session,
                                          const std::vector<std::string>& paths) {
  const auto copy = ++session->copies;
  if (paths.empty()) return;
  Post([=, this] {
    const auto is_needless = [=] { return session->ended || session->copies != copy; };
    if (is_needless() || !FindUser()) return;
    lists_.Start([=, user = *user_] {
      RequestFile file(*session->items, "REQ.DAT", ITEM_DRAG_DROP_3);
      file.Write(std::string(R"({"files":)"));
      if (!WriteFileList(file, paths, "copyPath", user, is_needless)) return;
      file.Write(std::string(R"(,"request":"updateClipboard"})"));
      file.Send();
    });
  });
}

void DragDrop::OnFileDragQuery() {
  StopDragDropDownload();
  auto target = std::make_unique<XdndTarget>();
  if (!target->Open()) return;
  target_ = std::move(target);
  downloading_ = dragging_ = true;
  download_deadline_ = Clock::now() + kDownloadLimit;
  Tick();
  // The program that drags must see the pointer move over the new window.
  std::this_thread::sleep_for(100ms);
  session_->move_pointer(100, 100, false);
  std::this_thread::sleep_for(10ms);
  session_->move_pointer(-1, -1, true);
  std::this_thread::sleep_for(10ms);
  session_->move_pointer(2, 2, true);
}

void DragDrop::FindCaughtFiles(const std::string& uri_list) {
  if (!user_) return;  // a later request may have found nobody
  const auto found = std::make_shared<std::promise<LocalFiles>>();
  caught_files_ = found->get_future();
  lists_.Start(
      [=, user = *user_] { found->set_value(FindLocalFiles(ParseUriList(uri_list), user)); });
}

void DragDrop::SendQueryResponse(LocalFiles found) {
  download_files_ = std::move(found);
  if (download_files_.empty()) return;
  download_deadline_ = Clock::time_point::max();  // the viewer's user may take his time
  Json files = Json::array();
  for (const auto& [path, is_folder] : download_files_)
    files.push_back({{"dragPath", path},
                     {"fileName", path.substr(path.rfind('/') + 1)},
                     {"isFolder", is_folder ? "1" : "0"}});
  SendRequest(*session_->items, "RES.DAT", ITEM_DRAG_DROP_4,
              {{"files", files}, {"request", "fileDragQuery"}});
}

void DragDrop::OnFileListRequest(const Json& request) {
  if (download_files_.empty()) return;
  std::vector<std::string> paths;  // only what is dragged: the viewer could ask for anything
  for (const Json& entry : JsonMember(request, "files"))
    if (std::string path = Text(entry, "dragPath"); download_files_.contains(path))
      paths.push_back(std::move(path));
  lists_.Start([=, session = session_, user = *user_, id = JsonMember(request, "ID")] {
    RequestFile file(*session->items, "RES.DAT", ITEM_DRAG_DROP_4);
    file.Write(std::string(R"({"ID":)"));
    file.Write(id);
    file.Write(std::string(R"(,"files":)"));
    const auto is_needless = [&] { return session->ended.load(); };
    if (!WriteFileList(file, paths, "dragPath", user, is_needless)) return;
    file.Write(std::string(R"(,"request":"fileListResponse"})"));
    file.Send();
  });
  download_deadline_ = Clock::now() + kEndSoon;
}

void DragDrop::StopDragDropDownload() {
  downloading_ = false;
  if (std::exchange(dragging_, false) && session_->holds_button()) {
    // Ends the drag of the local program. Without the button it is over, and a key would reach
    // whatever the user works in.
    LogDebug(LOG_QMF, "[{}] Call key ESC and left mouse button leave", kTag);
    Xcb xcb;
    const uint8_t escape = xcb.connect() ? xcb.get_keycode(kEscape, nullptr) : 0;
    session_->press_key(escape, true);
    std::this_thread::sleep_for(50ms);
    session_->press_key(escape, false);
    std::this_thread::sleep_for(50ms);
    session_->release_button();
  }
  target_.reset();
  caught_files_ = {};
  download_files_.clear();
}

// Time.

void DragDrop::Tick() {
  if (source_) {
    const auto state = source_->Tick();
    if (state == XdndSource::State::Failed) StopAllUpload();
    if (state == XdndSource::State::Taken) source_.reset();
  }
  if (mount_) {
    std::shared_ptr<UploadFiles> files;
    {
      std::lock_guard lock(mutex_);
      files = mounted_files_;
    }
    if (mount_->ended() || Clock::now() > files->deadline(session_->last_receive()))
      StopAllUpload();
  }
  if (target_) {
    if (auto list = target_->Tick()) {
      target_.reset();
      FindCaughtFiles(std::move(*list));
    }
  }
  if (caught_files_.valid() && caught_files_.wait_for(0s) == std::future_status::ready) {
    try {
      SendQueryResponse(caught_files_.get());
    } catch (const std::future_error&) {
      LogError(LOG_QMF, "[{}] Nobody could look at the files that are dragged", kTag);
    }
  }
  dragging_ = dragging_ && session_->holds_button();
  if (downloading_ && Clock::now() > download_deadline_) StopDragDropDownload();

  if (source_ && !mount_ && Clock::now() > drag_deadline_) StopAllUpload();

  if (!source_ && !mount_ && !downloading_) return;
  timer_.expires_after(source_ || downloading_ ? Clock::duration(kDragTick) : kIdleTick);
  timer_.async_wait([this](const boost::system::error_code& error) {
    if (!error) Tick();
  });
}
