#pragma once

#include <pulse/pulseaudio.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>

#include "base/owned.h"
#include "media/captor_audio.h"

/// Captures what the desktop plays: the monitor of the sound server's default sink, whichever that
/// is at the time, as 16-bit stereo.
///
/// Its thread "CapPulseAudio" runs the event loop of libpulse, so that callbacks, encoder and
/// sink all work on it and nothing here needs a lock. Init runs the loop itself, before there is
/// a thread, to learn the server's sample rate. While the server is away the thread tries again
/// every two seconds; the rate told at Init then stays, and the server converts.
///
/// Setting "MuteServerAudio": the host itself falls silent, see PulseAudio. Setting
/// "PulseAudioSyncOnNewSourceInput": every new stream on the host starts the capture anew, which
/// brings streams that chose a sink of their own to the muted one.
class CaptorAudioPulseAudio : public CaptorAudio, public CBaseThread {
 public:
  explicit CaptorAudioPulseAudio(CBaseObj* parent = nullptr) : CaptorAudio(parent) {}
  ~CaptorAudioPulseAudio() override;

  int Init() override;
  int Start() override;
  int Stop() override;

 private:
  using Clock = std::chrono::steady_clock;

  void Run() override;
  /// All from the connection to the running record stream.
  bool Connect();
  bool ConnectContext();
  std::string FindDefaultSink();
  bool SinkChanged();
  bool FindMonitorSource();
  bool StartRecording();
  void Disconnect();
  void Unmute();

  /// Runs the loop until `done`. False when the server fails, the time runs out or the captor is
  /// to stop.
  bool RunUntil(const std::function<bool()>& done);
  /// The same for one request; takes the operation.
  bool Finish(pa_operation* operation);
  /// Waits for events for at most 100 ms and handles them. False when the server is gone.
  bool RunOnce();
  void Sleep(std::chrono::milliseconds time);
  /// The desktop is no longer the one that Connect found.
  bool Moved() const;
  /// Logs why there is no connection, once for all tries in a row. Always false.
  bool Failed(const std::string& what) const;
  const char* ErrorText() const;

  void OnRead(pa_stream* stream);

  Owned<pa_mainloop, pa_mainloop_free> loop_;  // outlives the two below
  Owned<pa_context, pa_context_unref> context_;
  Owned<pa_stream, pa_stream_unref> stream_;
  std::string default_sink_;
  std::string monitor_source_;
  uint32_t source_rate_ = 0;
  uint32_t move_count_ = 0;                // the screen manager's when context_ connected
  bool restart_ = false;                   // a new stream plays on the host
  bool server_changed_ = false;            // perhaps its default sink
  bool muting_ = false;                    // PulseAudio::Mute was called
  std::chrono::milliseconds retry_{1000};  // the pause after the next failure to connect
  Clock::time_point next_try_;
  Clock::time_point deliver_from_;
  std::chrono::milliseconds skip_{1000};  // at the start of the next stream
};
