#include "session/desktop_parts.h"

#include "datachannel/data_ch_receiver.h"
#include "input/input.h"
#include "media/media_mgr.h"
#include "media/mic_mgr.h"

namespace {

constexpr int kJoinLimit = 3000;  // ms
constexpr auto kKeyHold = std::chrono::milliseconds(10);

class InputPart : public SessionInput {
 public:
  explicit InputPart(const SessionContext& context)
      : input_(std::make_shared<CInput>(context.session, context.pool, context.env, kKeyHold)) {}

  bool Init() { return input_->Init() == 0; }
  bool Start() override { return input_->CBaseThread::Start() == 0; }
  void Stop() override {
    input_->Stop();
    input_->Join(kJoinLimit);
  }
  void ReleaseAll() override { input_->ReleaseAll(); }
  void SyncKeyboardLocks(bool caps, bool num, bool scroll) override {
    input_->SyncKeyboardLocks(caps, num, scroll);
  }
  Time last_input() const override { return input_->last_input_time(); }
  void MouseMove(int16_t x, int16_t y, bool relative) override {
    input_->MouseMove(x, y, relative);
  }
  void MouseClick(uint8_t button, bool pressed) override { input_->MouseClick(button, pressed); }
  bool IsPressed(uint8_t button) const override { return input_->IsPressed(button); }
  void InjectKeycode(uint8_t keycode, bool pressed) override {
    input_->InjectKeycode(keycode, pressed);
  }

 private:
  const std::shared_ptr<CInput> input_;
};

class MediaPart : public SessionMedia {
 public:
  explicit MediaPart(const SessionContext& context)
      : media_(std::make_shared<CMediaMgr>(context.session, context.env)),
        microphone_(CMicMgr::Create(context.pool, context.env)) {}

  bool Init() { return media_->Init() == 0; }
  bool Start() override {
    media_->Start();
    return true;
  }
  void Stop() override {
    media_->Stop();
    microphone_->Stop();
  }
  CBaseObj& events() override { return *media_; }
  MediaStatus status() const override {
    const bool picture = media_->GetCursorBlendingCap().has_value();
    return {.show_cursor = media_->IsShowCursor(),
            .captor_type = media_->GetCaptorKind(),
            .encoder_type = picture ? media_->encoder_kind() : 0,
            .fps_class = media_->GetFpsClass()};
  }
  bool CanBlendCursor() const override { return media_->GetCursorBlendingCap().value_or(false); }
  void InitRemoteMic() override { microphone_->InitRemoteMic(); }
  void EnableRemoteMic(bool on) override { microphone_->EnableRemoteMic(on); }

 private:
  const std::shared_ptr<CMediaMgr> media_;
  const std::shared_ptr<CMicMgr> microphone_;
};

class DataChannelPart : public SessionDataChannel {
 public:
  explicit DataChannelPart(const SessionContext& context)
      : receiver_(std::make_shared<CDataCHReceiver>(context.session, context.env->data_s2c_stream_,
                                                    context.env->data_c2s_stream_)),
        items_(MakeItemChannel(receiver_->process(), context.env->features_)) {
    receiver_->process()->SetFile64(context.env->file64_);
    receiver_->process()->SetFileGate(
        [env = context.env] { return env->file_transfer_allowed_.load(); });
    receiver_->SetAckMode(context.env->data_channel_ack_);
  }

  bool Init() { return receiver_->Init() == 0; }
  bool Start() override { return receiver_->Start() == 0; }
  void Stop() override { receiver_->Stop(); }
  std::shared_ptr<ItemChannel> items() override { return items_; }
  std::string work_dir() const override { return receiver_->process()->GetWorkDir(); }
  Time last_receive() const override { return receiver_->process()->last_recv_time(); }

 private:
  const std::shared_ptr<CDataCHReceiver> receiver_;
  const std::shared_ptr<ItemChannel> items_;
};

template <typename Part>
std::shared_ptr<Part> Make(const SessionContext& context) {
  auto part = std::make_shared<Part>(context);
  return part->Init() ? part : nullptr;
}

}  // namespace

SessionParts MakeDesktopParts() {
  return {.input = Make<InputPart>, .media = Make<MediaPart>, .data = Make<DataChannelPart>};
}
