#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "base/base_event.h"
#include "base/base_thread.h"
#include "capture/video_filter.h"
#include "media/encoder.h"

class CEnvData;

/// What all video encoders share: the thread that takes one picture at a time from the captor,
/// converts it, lets the captor go on with the next one and only then encodes.
///
/// The captor's calls only record the picture and wake the thread. Everything else, its
/// configurations included, happens on the thread, or after it has ended.
class CEncoderVideo : public CEncoder, public CBaseThread {
 public:
  /// `thread_name` gets the index appended. `hardware`: another kind can take over, so a failure
  /// is reported as "VideoEncError" and doesn't end the session.
  CEncoderVideo(CBaseObj* parent, const char* thread_name, bool hardware = false);
  /// Derived destructors call Stop.
  ~CEncoderVideo() override = default;

  /// Before Init. The index is that of the monitor.
  void Bind(std::shared_ptr<CEnvData> env_data, uint32_t encoder_index);

  /// 5 when this encoder cannot work here; another kind may.
  int Init() override;
  int Start() override;
  int Stop() override;
  void HandleEvent(const ObjEvent* event) override;
  void EventToSink(MediaPkg* package) override { CMMObj::EventToSink(package); }
  void EventToSource() override { CMMObj::EventToSource(); }
  bool hardware() const { return hardware_; }

 protected:
  /// Finds the encoder's library or device. False: not here.
  virtual bool Load() = 0;
  /// Makes ready for pictures of this configuration; Release came before. False: cannot.
  virtual bool Apply(const VideoConfig& config) = 0;
  /// Ends a configuration, if there is one.
  virtual void Release() = 0;
  /// Where the next picture goes, Y, U and V without padding; null without a configuration.
  virtual uint8_t* const* Planes() = 0;
  /// Whether the planes still hold the last picture after Encode, so that it can be coded again.
  virtual bool KeepsPlanes() const { return false; }
  /// Encodes the picture in the planes and hands the result to SendPacket. Below 0: the encoder
  /// is broken.
  virtual int Encode() = 0;

  /// Hands an encoded picture on; `data` is free again after the call.
  void SendPacket(const uint8_t* data, size_t size);
  uint32_t session_index() const;

  std::shared_ptr<CEnvData> env_data_;
  uint32_t encoder_index_ = 0;

 private:
  void Run() override;
  void Configure(const VideoConfig& config);
  int EncodePending();
  void ReportEnd(int result);

  const char* const thread_name_;
  const bool hardware_;
  CVideoFilterLibyuv filter_;
  CBaseEvent frame_event_;
  MediaPkg frame_;   // from the captor; it leaves both alone until it gets its answer
  MediaPkg packet_;  // to the sink
  bool apply_failed_ = false;
  bool converted_ = false;  // the planes have got a picture of this configuration
};
