#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <thread>

#include "base/unique_fd.h"
#include "base/user_rights.h"
#include "dragdrop/upload_files.h"

/// Shows UploadFiles to the programs of one user, as a folder of his.
///
/// The service may run as root while the folder stands in a place of the user's. So the kernel
/// checks all access against the modes that are told here; nothing is writable but by the uploads
/// of this process; and no path of the user's is followed while mounting.
///
/// One thread, "RunFuse", answers the kernel. It never waits: a read whose part of the file has
/// not arrived yet is answered later, with an error when this object ends before.
class FuseMount {
 public:
  /// Makes the folder if it is missing; what it holds is hidden meanwhile. Null on failure.
  static std::unique_ptr<FuseMount> Create(const std::string& path, const UserAccount& user,
                                           std::shared_ptr<UploadFiles> files);
  /// Takes the folder away again, whoever still uses it.
  ~FuseMount();
  FuseMount(const FuseMount&) = delete;
  FuseMount& operator=(const FuseMount&) = delete;

  /// Somebody has taken it away.
  bool ended() const { return ended_; }

  /// Removes what a run that was killed left behind.
  static void CleanUp();

 private:
  class Server;
  FuseMount(std::string path, UserAccount user, std::unique_ptr<Server> server);

  const std::string path_;
  const UserAccount user_;
  const UniqueFd stop_;
  std::unique_ptr<Server> server_;
  std::atomic<bool> ended_ = false;
  std::thread thread_;
};
