#pragma once

#include "base/base_thread.h"
#include "capture/captor.h"
#include "media/audio_pkg.h"

/// A source of sound. It hands its packages to the encoder synchronously, on the thread that
/// captures, and expects no answer.
class CaptorAudio : public Captor {
 public:
  using Captor::Captor;

  /// Known after Init.
  const AudioPcmFormat& format() const { return format_; }

  void EventToSink(AudioPkg* package) {
    ObjEvent event = MakeDataEvent(E_AUDIO_DATA, package);
    SendToSink(&event, false);
  }

 protected:
  /// Tells encoder and viewer that the sound was interrupted.
  void SendEmptyPacket();

  AudioPcmFormat format_;

 private:
  void EventToSink(MediaPkg*) override {}
  void EventToSource() override {}
};

/// Stands in for a sound server: a valid format, one empty package, no sound.
class CaptorAudioDummy : public CaptorAudio, public CBaseThread {
 public:
  using CaptorAudio::CaptorAudio;
  ~CaptorAudioDummy() override { CaptorAudioDummy::Stop(); }

  int Init() override;
  int Start() override;
  int Stop() override;

 private:
  void Run() override;
};
