#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/base_obj.h"
#include "base/base_thread.h"
#include "media/encoder_choice.h"
#include "media/media_factory.h"

class CEnvData;
class CTransportSink;

/// Picture and sound of one remote session: an audio captor with its encoder, a captor with its
/// encoder for each monitor that is shown, and the sink that writes to the viewer's streams.
///
///   auto media = std::make_shared<CMediaMgr>(this, env_data);
///   media->Init();
///   media->Start();
///   ...
///   media->Stop();                // always, before it is released
///
/// The parent gets, as events: E_EXIT once when the media has failed or the transport is gone
/// and the session must end; and E_SWITCH_MONITOR (queued) when the viewer asks for another
/// monitor. It must outlive Stop.
///
/// Events it takes: E_SWITCH_MONITOR (after the choice of monitors has changed; may take a
/// second), E_VIDEO_CURSOR_BLENDING (flag), E_VIDEO_BITRATE, E_TRANSPORT_CONFIG and
/// E_VIDEO_ENCODER_PROFILE. Any thread may send them; the other operations belong to the
/// owner's thread, the getters to any.
class CMediaMgr : public CBaseObj, private CBaseThread {
 public:
  CMediaMgr(CBaseObj* parent, std::shared_ptr<CEnvData> env_data);
  ~CMediaMgr() override;

  /// Always 0. A missing picture is no failure.
  int Init();
  void Start();
  int Stop();
  void HandleEvent(const ObjEvent* event) override;

  /// Whether the pointer can be drawn into the picture; none without a picture.
  std::optional<bool> GetCursorBlendingCap() const;
  /// A CaptorKind, 0 without a picture.
  int GetCaptorKind() const;
  /// How many frames the viewer may be behind: 3 or 6.
  int GetFpsClass() const;
  EncoderKind encoder_kind() const { return encoder_choice_.kind(); }
  bool IsShowCursor() const { return show_cursor_; }

 private:
  struct VideoChain {
    CaptorKind kind;
    std::shared_ptr<CaptorVideo> captor;
    std::shared_ptr<CEncoderVideo> encoder;

    void Start() const;
    /// The encoder first: it may be reading the captor's last picture.
    void Stop() const;
  };

  /// The thread "MediaMgr": starts everything, which may take as long as the link does.
  void Run() override;
  /// False when the session can have no sound stream, not even a silent one.
  bool StartSound();
  std::shared_ptr<CaptorAudio> CreateAudioCaptor();
  /// Makes as many chains as there are monitors to show. Those that stay go on undisturbed.
  void ConfigMonitors();
  std::optional<VideoChain> CreateVideoChain(uint32_t index);
  std::shared_ptr<CEncoderVideo> CreateVideoEncoder(uint32_t index);
  /// The GPU's encoder has given up: all monitors get the software's.
  void ReplaceEncoders();
  std::vector<VideoChain> Chains() const;
  void QueueToCaptors(int32_t event_type);

  CBaseObj* const parent_;
  const std::shared_ptr<CEnvData> env_data_;
  EncoderChoice encoder_choice_;
  std::shared_ptr<CTransportSink> sink_;

  // Held through a change of the chains, which may take seconds. Guards the three below.
  std::mutex monitor_mutex_;
  std::shared_ptr<CaptorAudio> audio_captor_;
  std::shared_ptr<CEncoderAudio> audio_encoder_;
  bool running_ = false;             // new chains start at once
  mutable std::mutex chains_mutex_;  // guards chains_; taken after monitor_mutex_
  std::vector<VideoChain> chains_;

  std::atomic<bool> exiting_ = false;
  std::atomic<bool> show_cursor_ = true;
};
