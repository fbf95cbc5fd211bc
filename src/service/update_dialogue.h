#pragma once

#include <sys/types.h>

#include <mutex>
#include <string>

#include "service/parts.h"

/// The desktop program's way to a new version: it asks step by step what there is, fetches
/// the package itself and offers it for installation.
///
/// The desktop user owns the directory of that download, so nothing in it is trusted: the
/// offered package is copied to a directory that only the service can write, and is checked
/// and installed from there.
class UpdateDialogue {
 public:
  explicit UpdateDialogue(const Parts& parts) : parts_(parts) {}
  ~UpdateDialogue() { ReplaceUserDir({}); }

  /// `cmd_id`: the program's session id (high 16 bits) and the UpdateStep (low).
  void Answer(int cmd_id, const std::string& text);

 private:
  struct UserDir {
    std::string path;  // empty: none
    uid_t user = 0;
  };

  void Check(int cmd_id);
  void SendGuiUpdateInfo(int cmd_id);
  std::string MakeWorkDir();
  void ReplaceUserDir(UserDir dir);
  std::string ReleaseNotes();
  void Install(const std::string& package);
  void CleanUp();
  std::string Offered(const char* member);

  const Parts& parts_;
  std::mutex mutex_;  // guards all below
  Json check_answer_;
  UserDir user_dir_;  // where the desktop program puts its download
};
