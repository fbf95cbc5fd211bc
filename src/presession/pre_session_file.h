#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "datachannel/data_ch_process.h"
#include "files/file_mgr.h"
#include "presession/pre_session_channel.h"
#include "session/controller_links.h"
#include "transfer/cloud_file_task_manager.h"

/// A viewer works on the files of an account of this computer, with its rights: it browses here,
/// and fetches and sends files over file-transfer channels that it opens beside this one.
class PreSessionFile : public PreSessionChannel {
 public:
  /// `answer`: see FileTransferLinks.
  PreSessionFile(const Stream& connection, const Json& viewer, bool rmm,
                 std::shared_ptr<ControllerLinks> links,
                 decltype(FileTransferLinks::answer) answer);

  /// Once the account and its password were checked.
  void Run() override;
  void SetFileTransferControl(bool up, bool down);
  /// A request that came on one of the file-transfer channels.
  void AddAction(int channel, std::string_view json, std::span<const std::byte> data) {
    transfers_.AddAction(id(), channel, json, data);
  }

 private:
  void Receive();
  void OnRequest(std::string_view json);

  const std::shared_ptr<ControllerLinks> links_;
  const Stream received_;
  const Stream file_stream_;
  const std::shared_ptr<CDataCHProcess> items_;
  CFileMgr browser_;
  std::string end_answer_;  // to a transfer's end that was asked for on file_stream_
  CCloudFileTaskManager transfers_;
};
