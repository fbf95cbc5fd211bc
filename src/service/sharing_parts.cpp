#include "service/sharing_parts.h"

#include <atomic>
#include <boost/asio/post.hpp>

#include "clipboard/clipboard.h"
#include "desktop/active_session_monitor.h"
#include "dragdrop/drag_drop.h"

namespace {

class ClipboardPart : public SessionClipboard {
 public:
  explicit ClipboardPart(const SessionContext& context)
      : env_(context.env), items_(context.data->items()) {}

  /// The session's own. One without the part still pastes files.
  static std::shared_ptr<Clipboard> Of(const SessionContext& context) {
    const auto part = std::static_pointer_cast<ClipboardPart>(context.clipboard);
    return part ? part->clipboard_ : std::make_shared<Clipboard>();
  }

  void Stop() override {
    worker_.ForceStop(0);
    worker_.Join();
    clipboard_->StopSelectionOwner();
  }
  void Apply(const std::string& path) override {
    std::error_code ignored;
    const auto time = std::filesystem::last_write_time(path, ignored);
    if (clipboard_->IsNewest(time)) clipboard_->ApplyRecvFile(path);
  }
  void Send(std::function<void(const std::vector<std::string>&)> copied) override {
    if (waiting_.exchange(true)) return;  // it will read what is offered then
    boost::asio::post(worker_.context(), [this, copied = std::move(copied)] {
      waiting_ = false;
      const std::string item = clipboard_->WriteSendFile(env_->file_downstream_allowed_);
      if (!item.empty()) items_->push(item, nullptr);
      copied(clipboard_->TakeCopiedFiles());
    });
  }
  void StopSelectionOwner() override { clipboard_->StopSelectionOwner(); }

 private:
  const std::shared_ptr<const CEnvData> env_;
  const std::shared_ptr<ItemChannel> items_;
  const std::shared_ptr<Clipboard> clipboard_ = std::make_shared<Clipboard>();
  std::atomic<bool> waiting_ = false;
  BoostAsio worker_{"Clipboard", 1};  // reads the selection, whose owner may not answer
};

DragDrop::Session LendToDragDrop(const SessionContext& context,
                                 const std::weak_ptr<PreSession>& channels) {
  auto session = std::make_shared<DragDropSession>();
  session->env = context.env;
  session->items = context.data->items();
  session->clipboard = ClipboardPart::Of(context);
  session->move_pointer = [input = context.input](int16_t x, int16_t y, bool relative) {
    input->MouseMove(x, y, relative);
  };
  session->press_key = [input = context.input](uint8_t keycode, bool pressed) {
    input->InjectKeycode(keycode, pressed);
  };
  session->release_button = [input = context.input] { input->MouseClick(1, false); };
  session->holds_button = [input = context.input] { return input->IsPressed(1); };
  session->last_receive = [record = context.env->session_, channels] {
    const auto live = channels.lock();
    return live ? live->LastFTCReceive(record->id()) : SessionPart::kNever;
  };
  return session;
}

class DragDropPart : public SessionDragDrop {
 public:
  DragDropPart(std::shared_ptr<DragDrop> engine, DragDrop::Session session)
      : engine_(std::move(engine)), session_(std::move(session)) {}

  void Stop() override { engine_->StopAll(session_); }
  void HandleRequestFile(const std::string& path) override {
    engine_->ParseJsonFile(session_, path);
  }
  void OfferFiles(const std::vector<std::string>& files) override {
    engine_->SendUpdateClipboardRequest(session_, files);
  }
  void OnUpload(const std::string& file_id, uint64_t size, const std::string& path) override {
    engine_->UpdateUploadFileInfo(file_id, size, path);
  }

 private:
  const std::shared_ptr<DragDrop> engine_;
  const DragDrop::Session session_;
};

}  // namespace

void AddSharingParts(SessionParts& parts, const std::weak_ptr<PreSession>& channels) {
  FuseMount::CleanUp();
  parts.clipboard = [](const SessionContext& context) {
    return std::make_shared<ClipboardPart>(context);
  };
  const auto engine = std::make_shared<DragDrop>();
  Systemd::ActiveSessionMonitor::Instance().connect(
      [weak = std::weak_ptr(engine)](unsigned, unsigned) {
        if (const auto live = weak.lock()) live->OnUserChanged();
      });
  parts.drag_drop = [engine, channels](const SessionContext& context) {
    return std::make_shared<DragDropPart>(engine, LendToDragDrop(context, channels));
  };
}
