#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

#include "capture/captor.h"
#include "envdata/env_data.h"

class socket_stream_virtual;

/// What all screen captors share: the configuration they publish to their encoder, and the
/// exchange of tokens with the viewer, who acknowledges each frame with one.
///
/// The media manager binds it to one display of a session, links it and drives Init, Start
/// and Stop. A captor stops the encoder it feeds before itself: until then the encoder may
/// be reading the last frame.
class CaptorVideo : public Captor {
 public:
  explicit CaptorVideo(CBaseObj* parent) : Captor(parent) {}

  /// Before Init.
  void Bind(std::shared_ptr<CEnvData> env_data, uint32_t display_index, bool cursor_blending);

  /// Whether the pointer is drawn into the picture, from the next frame on.
  void SetCursorBlending(bool on) { cursor_blending_ = on; }
  void HandleEvent(const ObjEvent* event) override;
  void EventToSink(MediaPkg* package) override { CMMObj::EventToSink(package); }
  void EventToSource() override { CMMObj::EventToSource(); }
  int Init() override;
  /// 1 when the session has no video stream.
  int Start() override;
  int Stop() override { return 0; }

  /// How many frames the viewer may be behind: 3 up to 30 frames a second, else 6.
  int GetFpsClass() const;
  bool cursor_blending_cap() const { return cursor_blending_cap_; }

 protected:
  virtual void SetCursorBlendingCap() = 0;
  /// True when the capture is to end, so that waits for the viewer end too.
  virtual bool Stopping() const = 0;

  /// Waits until the viewer takes one more frame, and does what its tokens ask.
  /// 0: go on. -1: the capture must end.
  virtual int OnSourceMsg(const std::shared_ptr<CEnvData>& session, uint32_t display);
  /// Whether the viewer asks for something that the next pictures must not keep waiting.
  bool ViewerAsks() const;
  /// Takes a new size of the captured picture and chooses scaling and quality for it.
  void ResolutionChange(int width, int height);
  /// Keeps the encoded picture within 4096 x 4096 and the pixels of 4096 x 2160. True when it
  /// had to scale.
  bool LimitResolution(uint32_t width, uint32_t height);
  /// Hands a frame to the encoder, after the configuration when that has changed.
  void SendFrame(MediaPkg* package);

  uint32_t session_index() const { return env_data_ ? env_data_->session_index_.load() : 0; }

  std::shared_ptr<CEnvData> env_data_;
  std::shared_ptr<socket_stream_virtual> video_stream_;
  VideoConfig video_config_;  // changes only while no frame is with the encoder
  uint32_t display_index_ = 0;
  int32_t monitor_id_ = 0;
  std::atomic<bool> cursor_blending_ = false;
  bool cursor_blending_cap_ = false;

 private:
  /// All `size` bytes or nothing. `give_up` is asked while not a single one has come.
  bool ReadViewer(void* buffer, size_t size, const std::function<bool()>& give_up = {});
  /// The viewer's next word, unless there is a place for a picture first.
  bool ReadToken(CEnvData& session, uint32_t display, uint32_t* token, bool* placed);
  bool ReadSmallRequest();
  void ApplyToken(CEnvData& session, uint32_t display, uint32_t token);
  void ApplyScaleToken(CEnvData& session, uint32_t token, uint32_t display);
  void ScaleDestination();
  void LogScale() const;

  bool reconfig_pending_ = true;  // the viewer has not sent its first token yet
  bool publish_config_ = false;   // the encoder does not know video_config_ yet
  std::atomic<uint64_t> bitrate_request_ = 0;
  uint64_t bitrate_applied_ = 0;
};
