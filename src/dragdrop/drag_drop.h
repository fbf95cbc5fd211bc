#pragma once

#include <atomic>
#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/boost_asio.h"
#include "base/job_threads.h"
#include "base/json.h"
#include "base/user_rights.h"
#include "clipboard/clipboard.h"
#include "datachannel/item_channel.h"
#include "dragdrop/drag_requests.h"
#include "dragdrop/fuse_mount.h"
#include "dragdrop/upload_files.h"
#include "dragdrop/xdnd_source.h"
#include "dragdrop/xdnd_target.h"
#include "envdata/env_data.h"

/// What a session lends to drag and drop. All may be called at any time, in rare cases also
/// after StopAll.
struct DragDropSession {
  std::shared_ptr<const CEnvData> env;
  std::shared_ptr<ItemChannel> items;
  std::shared_ptr<Clipboard> clipboard;
  std::function<void(int16_t x, int16_t y, bool relative)> move_pointer;
  std::function<void(uint8_t keycode, bool pressed)> press_key;
  std::function<void()> release_button;
  std::function<bool()> holds_button;
  /// When a part of the viewer's files last came.
  std::function<std::chrono::steady_clock::time_point()> last_receive;

  // DragDrop's own.
  mutable std::atomic<uint64_t> copies = 0;  // of this desktop, that the viewer was to hear of
  mutable std::atomic<bool> ended = false;   // requests may still be on their way
  struct Request {
    std::string text;
    std::filesystem::file_time_type time;
  };
  mutable std::mutex mutex;             // guards the next
  mutable std::deque<Request> waiting;  // for the thread, which may be busy
};

/// Files between the viewers' desktops and this one, by copy and paste or by dragging.
///
/// To this desktop: the viewer's files appear in a folder "quillmerefuse" of the active user
/// (UploadFiles, FuseMount). They are offered to programs as copied files, or dropped onto the
/// window under the pointer (XdndSource). Whatever a program reads of them is then asked for.
/// To the viewer: it is told which files were copied, or are dragged (XdndTarget), and downloads
/// them as any other file.
///
/// There is one folder and one pointer, so one session at a time has all this: the last that used
/// it. All work is done on one thread, "DragDrop", but for looking at the user's files: a disk may
/// hang, so each list is made on a thread of its own. Any thread may call.
class DragDrop {
 public:
  using Session = std::shared_ptr<const DragDropSession>;

  DragDrop();
  ~DragDrop();

  /// A request file of the viewer's, which may go afterwards.
  void ParseJsonFile(const Session& session, const std::string& path);
  /// Tells the viewer which files were copied here: none when it was something else. That ends the
  /// work on an older copy.
  void SendUpdateClipboardRequest(const Session& session, const std::vector<std::string>& paths);
  /// The viewer uploads one of its files, to that path, through a file named by the id.
  void UpdateUploadFileInfo(const std::string& id, uint64_t size, const std::string& path);
  /// Ends what this session has going on, and returns when nothing is left of it. A display that
  /// hangs delays that, but not the caller for more than 5 s.
  void StopAll(const Session& session);
  /// Somebody else sits at the desktop now.
  void OnUserChanged();

 private:
  using Clock = std::chrono::steady_clock;
  using CopyTime = std::filesystem::file_time_type;
  enum class UploadKind { Drag, Copy };

  void Post(std::function<void()> work);

  // All below run on the thread.
  void Handle(const Session& session, const DragDropSession::Request& waiting);
  void Bind(const Session& session);
  void Dispatch(const Json& request, CopyTime time);
  void OnFileDragEnter(const Json& request);
  void OnFileListResponse(const Json& request);
  void OnFileDropped();
  /// Once the place and the files are known, in whichever order.
  void Drop();
  void OnFileDragLeave();
  void OnFileDragQuery();
  void OnFileListRequest(const Json& request);
  void OnUpdateClipboard(const Json& request, CopyTime time);
  void FindCaughtFiles(const std::string& uri_list);
  void SendQueryResponse(LocalFiles found);

  bool IsNautilusAvailable();
  bool FindUser();
  std::shared_ptr<UploadFiles> MakeFiles(const Json& request, const char* path_key);
  std::vector<std::string> MountedPaths(const UploadFiles& files) const;
  bool MountFuse(UploadKind kind, const std::shared_ptr<UploadFiles>& files);
  void SendFileRequest(UploadKind kind, const UploadFiles::Info& file);
  std::string NextId();

  /// Does what is due, and comes back as long as anything goes on.
  void Tick();
  void StopAllUpload();
  void StopDragDropDownload();
  void StopForOldUser();

  BoostAsio worker_{"DragDrop", 1};  // ends last: the others post to it
  JobThreads lists_{"DragDropList"};
  boost::asio::steady_timer timer_{worker_.context()};
  Session session_;
  std::optional<UserAccount> user_;
  std::string mount_point_;
  uint64_t last_id_ = 0;
  int64_t nautilus_user_ = -1;  // for whom it was looked for
  bool nautilus_available_ = false;

  // Upload: from the viewer.
  std::unique_ptr<XdndSource> source_;
  Clock::time_point drag_deadline_;          // for the drop
  std::shared_ptr<UploadFiles> drag_files_;  // known, but not dropped yet
  std::unique_ptr<FuseMount> mount_;
  UploadKind kind_ = UploadKind::Copy;

  // Download: to the viewer.
  std::unique_ptr<XdndTarget> target_;
  bool downloading_ = false;
  bool dragging_ = false;  // the viewer has not let go of the button since
  std::future<LocalFiles> caught_files_;
  LocalFiles download_files_;
  Clock::time_point download_deadline_;

  std::mutex mutex_;  // guards the two below
  std::shared_ptr<UploadFiles> mounted_files_;
  std::string mounted_at_;
};
