#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <span>
#include <string>

#include "base/unique_fd.h"
#include "base/user_rights.h"
#include "sessiontable/session.h"
#include "transfer/ftc_message.h"

/// One file on its way between this host and a viewer, block by block.
///
/// A task sends nothing itself: its operations return the JSON text of the answer. Whoever calls
/// them holds `mutex`, for as long as the disk takes. Names are looked up with the rights of the
/// user given to Open, whatever the thread.
class CCloudFileTaskBase {
 public:
  virtual ~CCloudFileTaskBase() = default;

  std::mutex mutex;

  /// Reads the request that asks for the transfer. False when something is missing or wrong.
  virtual bool ParseRequest(const FtcRequest& request) = 0;
  virtual bool Open(const UserAccount& user, std::string* error) = 0;
  /// The answer to that request; not `allowed`: to one that was never opened.
  virtual std::string FileResponse(bool allowed) const = 0;

  struct Block {
    FtcText answer;
    FileBlock data;
  };
  /// Both are empty for a task of the other direction.
  virtual Block DownloadBlock(const std::string& /*block_id*/) { return {}; }
  virtual FtcText UploadBlock(const std::string& /*block_id*/, std::span<const std::byte>,
                              int /*compressed_type*/) {
    return {};
  }

  /// Ends the transfer. False, with the reason, when the file is not complete.
  virtual bool CloseFile(std::string* error) = 0;
  /// Ends it without a result; does nothing after CloseFile.
  virtual void Discard() = 0;
  /// For the session's log at the back end. Needs no `mutex`.
  virtual FileTransferRecord Describe(bool complete) const = 0;

 protected:
  /// The number that a viewer calls a block by; -1 for none of the `count` blocks.
  static int64_t BlockIndex(const std::string& block_id, uint64_t count);
  static std::string CalcMD5(std::span<const std::byte> data);
};
