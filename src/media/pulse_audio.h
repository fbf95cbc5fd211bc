#pragma once

#include <atomic>
#include <boost/signals2/signal.hpp>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/unique_fd.h"

/// Controls the desktop's sound server, PulseAudio or PipeWire, with its program `pactl`.
///
/// It makes a sink that swallows the sound of a muted host while viewers hear it, and a source
/// that plays a viewer's microphone. Both are known by their names, so that a new run removes
/// what a killed one left behind: SetEnvironmentVariables does, once for each server and before
/// anything is made there.
///
/// Any thread may call; calls block until the program has ended. Modules go by their index, 0
/// for none.
class PulseAudio {
 public:
  static PulseAudio& Instance();

  /// Finds the active user's server, and takes everything of ours away from the one before. To be
  /// called before all else. False when there is no user or no server.
  bool SetEnvironmentVariables();
  /// The address of that server, for whoever speaks to it as root: PULSE_SERVER is only the user's
  /// own word, and may lead anywhere. Empty where the environment counts, as in the on-demand
  /// edition.
  std::string Server() const;

  /// Silences the host: what plays goes into a sink that nobody hears but those who record it.
  /// All captors share that sink. Each call, also a failed one, takes a call of Unmute; the last
  /// of these gives the sound back.
  bool Mute();
  void Unmute();

  /// The sink for muted hosts.
  uint64_t LoadSink();
  std::string FindSink(uint64_t module);
  /// Removes the sink whose module is stored as "PulseAudioSinkIdx".
  bool DeleteSink();
  void DeleteNullSinks();
  /// Removing the sink makes the user's own choice the default again; so it is with the source.
  bool SetDefaultSink(const std::string& name);
  /// Moves all that plays to the default sink.
  void MoveSinkInputs();

  /// The microphone source, which plays what is written to the FIFO `path`. The server makes
  /// the FIFO.
  uint64_t LoadVirtualSource(const std::string& path);
  /// Whether the microphone source exists.
  bool ListSources();
  bool SetDefaultSource(const std::string& name);
  void DeleteVirtualSources();

  /// The session whose microphone made the source, 0 for none. The signal tells each setting.
  int64_t GetSourceCreater() const { return source_creater_; }
  void SetSourceCreater(int64_t session_id);
  boost::signals2::signal<void(int64_t)> source_creater_changed_;

 private:
  PulseAudio();

  struct Kind;
  static const Kind kSinks, kSources;

  /// With environment_mutex_.
  bool FollowUser();
  void RemoveDevices();
  std::map<std::string, std::string> GetServerInfo();
  bool TakeDefault(const Kind& kind, const std::string& name);
  void GiveBackDefault(const Kind& kind);
  /// Unloads the modules behind all devices with our name, also those of an earlier run.
  bool UnloadAll(const Kind& kind, const char* label);

  /// The socket of the active user's server, or of nothing: then nobody answers. It stays open, and
  /// becomes another one in one step, as programs that were just started may still connect by it.
  const UniqueFd socket_;
  std::mutex environment_mutex_;  // one change of the environment at a time; guards the next
  std::optional<std::string> searched_server_;  // the last one that leftovers were looked for on
  std::mutex mute_mutex_;                       // held while muting or giving back; guards muting_
  int muting_ = 0;                              // captors that want the host silent
  std::atomic<bool> is_pipewire_ = false;
  std::atomic<int64_t> source_creater_ = 0;
};
