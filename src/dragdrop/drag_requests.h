#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/unique_fd.h"
#include "base/user_rights.h"
#include "datachannel/item_channel.h"

/// The small files in which the two sides negotiate drags and copied files: an item header, 8 zero
/// bytes unless file transfer 2 was negotiated, and a JSON object with a "request".

/// One such file, written piece by piece, since the list of a copied folder may be long.
class RequestFile {
 public:
  /// `name`: "REQ.DAT" for what is asked, "RES.DAT" for an answer.
  RequestFile(const ItemChannel& items, const char* name, ItemFileKind kind);
  /// Removes what was not sent.
  ~RequestFile();
  RequestFile(const RequestFile&) = delete;
  RequestFile& operator=(const RequestFile&) = delete;

  void Write(const std::string& json);
  void Write(const Json& json);
  /// False when it could not be written.
  bool Send();

 private:
  const ItemChannel& items_;
  const ItemFileKind kind_;
  std::string path_;
  UniqueFd file_;
  uint32_t length_ = 0;  // of the text
};

bool SendRequest(const ItemChannel& items, const char* name, ItemFileKind kind, const Json& json);

/// Local paths, and whether they are folders.
using LocalFiles = std::map<std::string, bool>;

/// Those of the paths that the user can see.
LocalFiles FindLocalFiles(const std::vector<std::string>& paths, const UserAccount& user);

/// Writes a JSON array of the files and all that is in the folders among them, as the user sees
/// them. Their paths go by the name of `path_key`. False when `is_needless` became true meanwhile.
bool WriteFileList(RequestFile& out, const std::vector<std::string>& paths, const char* path_key,
                   const UserAccount& user, const std::function<bool()>& is_needless);
