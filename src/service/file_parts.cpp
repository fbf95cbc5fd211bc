#include "service/file_parts.h"

#include "desktop/active_session_monitor.h"
#include "files/file_mgr.h"
#include "transfer/cloud_file_task_manager.h"

namespace {

class FileBrowser : public SessionFiles {
 public:
  explicit FileBrowser(const SessionContext& context)
      : browser_(context.env->data_s2c_stream_, context.data->items()) {}

  void SetUser(const std::string& user, bool hidden_files) override {
    browser_.InitWithUser(user, hidden_files);
  }
  void HandlePacket(const DataChannelPacket& packet) override { browser_.HandleDataMsg(packet); }

 private:
  CFileMgr browser_;
};

/// Whose files a remote session works on: those of whoever sits at the desktop.
std::optional<UserAccount> DesktopUser(const CEnvData& env) {
  const auto desktop = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  if (!env.file_transfer_allowed_ || desktop.user.empty() || desktop.IsGreeter())
    return std::nullopt;
  return UserAccount::Find(desktop.user);
}

class CRemoteFTCHandler : public SessionTransfers {
 public:
  CRemoteFTCHandler(const SessionContext& context, TransferEvents events,
                    const std::weak_ptr<PreSession>& channels)
      : transfers_({.user = [env = context.env] { return DesktopUser(*env); },
                    .answer =
                        [channels](int channel, FtcText json, FileBlock data) {
                          if (const auto live = channels.lock())
                            live->SendFTCData(channel, std::move(json), std::move(data));
                        },
                    .finished = std::move(events.finished),
                    .desktop_upload = std::move(events.upload)}) {}

  void Stop() override { transfers_.Stop(); }
  void SetTransferControl(int directions) override { transfers_.SetTransferControl(directions); }
  bool busy() const override { return transfers_.busy(); }
  bool AddAction(int64_t session_id, int channel, const std::string& request, const void* data,
                 size_t size) override {
    transfers_.AddAction(session_id, channel, request, {static_cast<const std::byte*>(data), size});
    return true;
  }

 private:
  CCloudFileTaskManager transfers_;
};

}  // namespace

void AddFileParts(SessionParts& parts, const std::weak_ptr<PreSession>& channels) {
  parts.files = [](const SessionContext& context) {
    return std::make_shared<FileBrowser>(context);
  };
  parts.transfers = [channels](const SessionContext& context, TransferEvents events) {
    return std::make_shared<CRemoteFTCHandler>(context, std::move(events), channels);
  };
}
