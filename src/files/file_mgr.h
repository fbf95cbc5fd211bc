#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "base/byte_reader.h"
#include "base/user_rights.h"
#include "datachannel/data_channel_packet.h"
#include "datachannel/item_channel.h"
#include "files/file_index_table.h"
#include "files/folder.h"
#include "files/icon_manager.h"
#include "transport/socket_stream_virtual.h"

/// How a request ended. File operations give some values a meaning of their own.
enum FileMgrResult : uint16_t {
  BROWSE_DONE = 0xFFFF,
  BROWSE_NOT_AVAILABLE = 0xFFFE,  // an unknown request, no user, or nothing to list
  BROWSE_IO_ERROR = 0xFFFD,       // a listing could not be written
  BROWSE_BAD_REQUEST = 0xFFFC,
  BROWSE_BAD_PATH = 0xFFFB,  // no folder that the user may enter; operations: the viewer is nowhere
  BROWSE_BAD_NAME = 0xFFFA,
  BROWSE_EXISTS = 0xFFF9,  // a new folder's name is taken
  BROWSE_FAILED = 0xFFF8,
};

/// The file browser of one viewer: shows it the files of one user of this computer, and makes,
/// renames and deletes them for it.
///
/// A request is a packet of the data channel with type 17 to 22 and its arguments as data. Each
/// gets one packet as its answer: the request's type + 128, and a FileMgrResult as the sub-code.
/// What there is to see travels as item files (see listing_files.h).
///
/// All work on files is done with the rights of the user, so the system decides what he, and the
/// viewer in his place, may do. Any thread may call; requests are handled one by one, on the
/// threads that bring them.
class CFileMgr {
 public:
  /// `answers`: the data stream to the viewer.
  CFileMgr(std::shared_ptr<socket_stream_virtual> answers, std::shared_ptr<ItemChannel> items);

  /// From now on for this user; an empty name stands for nobody. Until this has succeeded, and
  /// after a failure, every request is refused. Does not wait for the one that is being handled.
  bool InitWithUser(const std::string& name, bool show_hidden);
  /// Whose files these are. Others who work on files for the same viewer take the UserRights of
  /// him, anew for each piece of work, and refuse it when there is none. What they make is his
  /// then: nothing has to change its owner.
  std::optional<UserAccount> user() const;

  void HandleDataMsg(const DataChannelPacket& request);

 private:
  // All below are called with request_mutex_ held.
  FileMgrResult Dispatch(const DataChannelPacket& request);
  FileMgrResult QueryRoot(const UserAccount& user);
  FileMgrResult QueryInfo(const UserAccount& user, ByteReader arguments);
  FileMgrResult QueryPathChange(const UserAccount& user, ByteReader arguments);
  FileMgrResult QueryFileCommand(const UserAccount& user, const DataChannelPacket& request);
  FileMgrResult MakeFolder(const std::string& name);
  FileMgrResult Rename(uint16_t index, const std::string& new_name);
  FileMgrResult Delete(size_t count, ByteReader indexes);

  /// The file that the viewer means by that number; null for none, or when it may mean another.
  const std::string* FindFile(uint16_t index) const;
  std::optional<Folder> EnterFolder(ByteReader path);
  /// For operations: not one that has taken the place of the viewer's.
  std::optional<Folder> OpenFolder(const std::string& path) const;
  /// Sends the pictures that a listing names, then the listing.
  FileMgrResult PushListing(const char* name, const std::string& listing,
                            const std::set<uint16_t>& icons);
  void SendAnswer(const DataChannelPacket& request, FileMgrResult result);

  const std::shared_ptr<socket_stream_virtual> answers_;
  const std::shared_ptr<ItemChannel> items_;

  mutable std::mutex user_mutex_;  // guards user_
  std::optional<UserAccount> user_;
  std::atomic<bool> show_hidden_ = false;

  std::mutex request_mutex_;            // held for a whole request; guards all below
  uid_t last_uid_ = 0;                  // whose request was the last
  std::unique_ptr<IconManager> icons_;  // made for the first listing
  FileIndexTable file_index_;
  std::string current_path_;  // where the viewer is; empty: nowhere
  Folder::Identity current_folder_;
};
