#include "service/sharing_parts.h"

#include <atomic>
#include <boost/asio/post.hpp>

#include "clipboard/clipboard.h"

namespace {

std::shared_ptr<Clipboard> GetClipboard(CEnvData& env) {
  return env.GetClipboard([] { return std::make_shared<Clipboard>(); });
}

class ClipboardPart : public SessionClipboard {
 public:
  explicit ClipboardPart(const SessionContext& context)
      : items_(context.data->items()), clipboard_(GetClipboard(*context.env)) {}

  void Stop() override {
    worker_.ForceStop(0);
    worker_.Join();
    clipboard_->StopSelectionOwner();
  }
  void Apply(const std::string& path) override { clipboard_->ApplyRecvFile(path); }
  void Send(std::function<void(const std::vector<std::string>&)> copied) override {
    if (waiting_.exchange(true)) return;  // it will read what is offered then
    boost::asio::post(worker_.context(), [this, copied = std::move(copied)] {
      waiting_ = false;
      const std::string item = clipboard_->WriteSendFile();
      if (item.empty()) return;
      items_->push(item, nullptr);
      if (const auto files = clipboard_->TakeCopiedFiles(); !files.empty()) copied(files);
    });
  }
  void StopSelectionOwner() override { clipboard_->StopSelectionOwner(); }

 private:
  const std::shared_ptr<ItemChannel> items_;
  const std::shared_ptr<Clipboard> clipboard_;
  std::atomic<bool> waiting_ = false;
  BoostAsio worker_{"Clipboard", 1};  // reads the selection, whose owner may not answer
};

}  // namespace

void AddSharingParts(SessionParts& parts) {
  parts.clipboard = [](const SessionContext& context) {
    return std::make_shared<ClipboardPart>(context);
  };
}
