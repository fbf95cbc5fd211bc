#include "dragdrop/fuse_mount.h"

#include <fcntl.h>
#include <mntent.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <vector>

#define FUSE_USE_VERSION 26
#include <fuse_lowlevel.h>

#include "base/base_thread.h"
#include "base/logger.h"
#include "base/owned.h"
#include "base/process.h"
#include "base/text.h"

namespace {

constexpr char kTag[] = "DragDrop";
constexpr char kFileSystem[] = "quillmerefuse";
constexpr double kCacheTime = 1;  // seconds

/// The kernel's numbers: an entry's is one more. An upload that fills it has the same with a bit.
constexpr fuse_ino_t kUpload = 1UL << 62;
fuse_ino_t ToInode(UploadFiles::Entry entry) { return entry + FUSE_ROOT_ID; }
UploadFiles::Entry ToEntry(fuse_ino_t inode) { return (inode & ~kUpload) - FUSE_ROOT_ID; }

bool IsOwnThread(pid_t thread) {
  return access(("/proc/self/task/" + std::to_string(thread)).c_str(), F_OK) == 0;
}

/// File managers copy what is pasted; others may come back for more.
bool OnlyCopies(pid_t process) {
  char program[64] = "";
  const std::string link = "/proc/" + std::to_string(process) + "/exe";
  const ssize_t size = readlink(link.c_str(), program, sizeof(program));
  return std::string_view(program, size > 0 ? static_cast<size_t>(size) : 0) == "/usr/bin/nautilus";
}

}  // namespace

/// Answers the kernel's requests, all on one thread.
class FuseMount::Server {
 public:
  Server(const UserAccount& user, std::shared_ptr<UploadFiles> files)
      : user_(user), files_(std::move(files)), time_(time(nullptr)) {}
  ~Server() {
    FailReads(EIO);
    if (session_) fuse_session_destroy(session_);  // and the channel
  }

  bool Mount(const std::string& place);
  /// Until `stop` becomes readable or the kernel gives up.
  void Run(int stop);

 private:
  struct PendingRead {
    fuse_req_t request;
    UploadFiles::Entry entry;
    uint64_t offset;
    size_t size;
  };

  static Server& Of(fuse_req_t request) {
    return *static_cast<Server*>(fuse_req_userdata(request));
  }
  static void Lookup(fuse_req_t request, fuse_ino_t parent, const char* name);
  static void GetAttr(fuse_req_t request, fuse_ino_t inode, fuse_file_info* file);
  static void ReadDir(fuse_req_t request, fuse_ino_t inode, size_t size, off_t offset,
                      fuse_file_info* file);
  static void Open(fuse_req_t request, fuse_ino_t inode, fuse_file_info* file);
  static void Create(fuse_req_t request, fuse_ino_t parent, const char* name, mode_t mode,
                     fuse_file_info* file);
  static void Read(fuse_req_t request, fuse_ino_t inode, size_t size, off_t offset,
                   fuse_file_info* file);
  static void Write(fuse_req_t request, fuse_ino_t inode, const char* data, size_t size,
                    off_t offset, fuse_file_info* file);
  static void Release(fuse_req_t request, fuse_ino_t inode, fuse_file_info* file);
  static void StatFs(fuse_req_t request, fuse_ino_t inode);

  struct stat Stat(fuse_ino_t inode) const;
  /// False while a part of it has not arrived.
  bool Answer(const PendingRead& read);
  void FailReads(int error);

  const UserAccount user_;
  const std::shared_ptr<UploadFiles> files_;
  const time_t time_;
  fuse_session* session_ = nullptr;
  fuse_chan* channel_ = nullptr;
  std::vector<PendingRead> reads_;
};

bool FuseMount::Server::Mount(const std::string& place) {
  // "nonempty": a program may have saved something in the folder since the last mount.
  std::vector<std::string> words = {
      kFileSystem, "-o",
      "big_writes,default_permissions,nonempty,fsname=" + std::string(kFileSystem)};
  if (geteuid() == 0) words[2] += ",allow_other";  // which is refused to ordinary users
  std::vector<char*> texts;
  for (std::string& word : words) texts.push_back(word.data());
  fuse_args arguments = FUSE_ARGS_INIT(static_cast<int>(texts.size()), texts.data());
  const Owned<fuse_args, fuse_opt_free_args> owner(&arguments);

  channel_ = fuse_mount(place.c_str(), &arguments);
  if (!channel_) return false;
  fcntl(fuse_chan_fd(channel_), F_SETFD, FD_CLOEXEC);
  const fuse_lowlevel_ops operations = {.lookup = Lookup,
                                        .getattr = GetAttr,
                                        .open = Open,
                                        .read = Read,
                                        .write = Write,
                                        .release = Release,
                                        .readdir = ReadDir,
                                        .statfs = StatFs,
                                        .create = Create};
  session_ = fuse_lowlevel_new(&arguments, &operations, sizeof(operations), this);
  if (!session_) {
    fuse_chan_destroy(channel_);
    return false;
  }
  fuse_session_add_chan(session_, channel_);
  return true;
}

void FuseMount::Server::Run(int stop) {
  std::vector<char> buffer(fuse_chan_bufsize(channel_));
  pollfd sources[] = {{fuse_chan_fd(channel_), POLLIN, 0}, {stop, POLLIN, 0}};
  while (!fuse_session_exited(session_)) {
    if (poll(sources, 2, -1) < 0) continue;
    if (sources[1].revents) return;
    fuse_chan* channel = channel_;
    const int size = fuse_chan_recv(&channel, buffer.data(), buffer.size());
    if (size == -EINTR || size == -EAGAIN) continue;
    if (size <= 0) return;
    fuse_session_process(session_, buffer.data(), static_cast<size_t>(size), channel);
    std::erase_if(reads_, [this](const PendingRead& read) { return Answer(read); });
  }
}

bool FuseMount::Server::Answer(const PendingRead& read) {
  if (fuse_req_interrupted(read.request)) {
    fuse_reply_err(read.request, EINTR);
    return true;
  }
  std::string data;
  switch (files_->Read(read.entry, read.offset, read.size, &data)) {
    case UploadFiles::ReadState::Waiting:
      return false;
    case UploadFiles::ReadState::Failed:
      fuse_reply_err(read.request, EIO);
      return true;
    case UploadFiles::ReadState::Done:
      fuse_reply_buf(read.request, data.data(), data.size());
      return true;
  }
  return true;
}

void FuseMount::Server::FailReads(int error) {
  for (const PendingRead& read : reads_) fuse_reply_err(read.request, error);
  reads_.clear();
}

struct stat FuseMount::Server::Stat(fuse_ino_t inode) const {
  const auto info = files_->Get(ToEntry(inode));
  struct stat status = {};
  status.st_ino = inode;
  status.st_nlink = 1;
  status.st_uid = user_.uid;
  status.st_gid = user_.gid;
  status.st_mode = inode == FUSE_ROOT_ID ? S_IFDIR | 0700
                   : info.is_folder      ? S_IFDIR | 0755
                                         : S_IFREG | 0660;
  status.st_size = static_cast<off_t>(info.size);
  status.st_blocks = (status.st_size + 511) / 512;
  status.st_atime = status.st_mtime = status.st_ctime = time_;
  return status;
}

void FuseMount::Server::Lookup(fuse_req_t request, fuse_ino_t parent, const char* name) {
  const Server& self = Of(request);
  const auto entry = self.files_->Find(ToEntry(parent), name);
  if (!entry) {
    fuse_reply_err(request, ENOENT);
    return;
  }
  fuse_entry_param answer = {.ino = ToInode(*entry),
                             .attr = self.Stat(ToInode(*entry)),
                             .attr_timeout = kCacheTime,
                             .entry_timeout = kCacheTime};
  fuse_reply_entry(request, &answer);
}

void FuseMount::Server::GetAttr(fuse_req_t request, fuse_ino_t inode, fuse_file_info*) {
  const struct stat status = Of(request).Stat(inode);
  fuse_reply_attr(request, &status, kCacheTime);
}

void FuseMount::Server::ReadDir(fuse_req_t request, fuse_ino_t inode, size_t size, off_t offset,
                                fuse_file_info*) {
  const Server& self = Of(request);
  constexpr size_t kLeastSpace = 32;  // of an entry
  std::vector<char> list(size);
  size_t used = 0;
  for (const auto& [name, entry] :
       self.files_->List(ToEntry(inode), static_cast<size_t>(offset), size / kLeastSpace)) {
    const struct stat status = self.Stat(ToInode(entry));
    const size_t length = fuse_add_direntry(request, list.data() + used, size - used, name.c_str(),
                                            &status, ++offset);
    if (length > size - used) break;
    used += length;
  }
  fuse_reply_buf(request, list.data(), used);
}

void FuseMount::Server::Open(fuse_req_t request, fuse_ino_t inode, fuse_file_info* file) {
  if ((file->flags & O_ACCMODE) == O_RDONLY) {
    Of(request).files_->Open(ToEntry(inode));
    fuse_reply_open(request, file);
  } else {
    fuse_reply_err(request, EACCES);
  }
}

void FuseMount::Server::Create(fuse_req_t request, fuse_ino_t parent, const char* name, mode_t,
                               fuse_file_info* file) {
  const Server& self = Of(request);
  const auto upload = self.files_->FindUpload(ToEntry(parent), name);
  if (!upload || !IsOwnThread(fuse_req_ctx(request)->pid)) {
    fuse_reply_err(request, EACCES);
    return;
  }
  // Nobody else finds it by that name: it is known to this one descriptor only.
  const fuse_ino_t inode = ToInode(upload->entry) | kUpload;
  fuse_entry_param answer = {.ino = inode, .attr = self.Stat(inode)};
  file->direct_io = 1;
  file->fh = upload->number;
  fuse_reply_create(request, &answer, file);
}

void FuseMount::Server::Read(fuse_req_t request, fuse_ino_t inode, size_t size, off_t offset,
                             fuse_file_info*) {
  Server& self = Of(request);
  const auto entry = ToEntry(inode);
  if (offset == 0) self.files_->BeginRead(entry, OnlyCopies(fuse_req_ctx(request)->pid));
  self.reads_.push_back({request, entry, static_cast<uint64_t>(offset), size});
}

void FuseMount::Server::Write(fuse_req_t request, fuse_ino_t inode, const char* data, size_t size,
                              off_t offset, fuse_file_info*) {
  const int error = inode & kUpload ? Of(request).files_->Write(
                                          ToEntry(inode), static_cast<uint64_t>(offset), data, size)
                                    : EACCES;
  if (error) {
    fuse_reply_err(request, error);
  } else {
    fuse_reply_write(request, size);
  }
}

void FuseMount::Server::Release(fuse_req_t request, fuse_ino_t inode, fuse_file_info* file) {
  if (inode & kUpload) Of(request).files_->EndUpload({ToEntry(inode), file->fh});
  fuse_reply_err(request, 0);
}

void FuseMount::Server::StatFs(fuse_req_t request, fuse_ino_t) {
  struct statvfs status = {};
  if (statvfs("/var/tmp", &status) == 0) {
    fuse_reply_statfs(request, &status);
  } else {
    fuse_reply_err(request, errno);
  }
}

namespace {

/// Takes away every mount on that path: the user may have put one of his own on top.
void Unmount(const std::string& path) {
  if (geteuid() != 0) {
    SystemFull("fusermount", {"-u", "-z", path});
    return;
  }
  constexpr int kMost = 16;
  for (int i = 0; i < kMost && umount2(path.c_str(), MNT_DETACH | UMOUNT_NOFOLLOW) == 0; ++i) {
  }
}

/// The user's new folder, held open: whatever he puts in its place later is another one.
UniqueFd MakeFolder(const std::string& path, const UserAccount& user) {
  const UserRights rights(user);
  if (!rights) return UniqueFd();
  mkdir(path.c_str(), 0700);
  return UniqueFd(open(path.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

void RemoveFolder(const std::string& path, const UserAccount& user) {
  if (const UserRights rights(user); rights) rmdir(path.c_str());
}

}  // namespace

std::unique_ptr<FuseMount> FuseMount::Create(const std::string& path, const UserAccount& user,
                                             std::shared_ptr<UploadFiles> files) {
  const UniqueFd folder = MakeFolder(path, user);
  auto server = std::make_unique<Server>(user, std::move(files));
  // An ordinary user's mount is made by another program, which knows no descriptors of this one.
  const std::string place = geteuid() == 0 ? "/proc/self/fd/" + std::to_string(folder.get()) : path;
  if (folder && server->Mount(place))
    return std::unique_ptr<FuseMount>(new FuseMount(path, user, std::move(server)));
  LogError(LOG_QMF, "[{}] fuse mount point({}) is not mounted", kTag, path);
  Unmount(path);  // what is dead, of this attempt or an earlier one
  RemoveFolder(path, user);
  return nullptr;
}

FuseMount::FuseMount(std::string path, UserAccount user, std::unique_ptr<Server> server)
    : path_(std::move(path)),
      user_(std::move(user)),
      stop_(eventfd(0, EFD_CLOEXEC)),
      server_(std::move(server)),
      thread_([this] {
        SetThreadName("RunFuse");
        server_->Run(stop_.get());
        ended_ = true;
      }) {}

FuseMount::~FuseMount() {
  eventfd_write(stop_.get(), 1);
  thread_.join();
  server_.reset();  // the kernel now refuses whoever still waits
  Unmount(path_);
  RemoveFolder(path_, user_);
}

void FuseMount::CleanUp() {
  const std::string owner = "user_id=" + std::to_string(geteuid());
  const Owned<FILE, endmntent> table(setmntent("/proc/self/mounts", "re"));
  std::array<char, 16384> buffer;
  mntent entry;
  std::vector<std::string> paths;
  while (table && getmntent_r(table.get(), &entry, buffer.data(), buffer.size())) {
    if (strcmp(entry.mnt_type, "fuse") == 0 && strcmp(entry.mnt_fsname, kFileSystem) == 0 &&
        hasmntopt(&entry, owner.c_str()))
      paths.push_back(entry.mnt_dir);
  }
  for (const std::string& path : paths) {
    LogInfo(LOG_QMF, "[{}] Removing the mount of an earlier run: {}", kTag, path);
    Unmount(path);
    struct stat status = {};
    if (lstat(path.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) continue;
    RemoveFolder(path, {.uid = status.st_uid, .gid = status.st_gid, .groups = {status.st_gid}});
  }
}
