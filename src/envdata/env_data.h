#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

class Session;
class socket_stream_virtual;

/// Bits of the feature word that a viewer and this host agree on.
enum FeatureOptions : uint32_t {
  FEATURE_FLOW_CONTROL = 0x1,
  FEATURE_CLIENT_AV_SYNC = 0x2,
  FEATURE_CLIENT_UNICODE_KEY = 0x4,
  FEATURE_WAN_TRANSPORT = 0x8,
  FEATURE_COMMAND_CHANNEL = 0x10,
  FEATURE_DATA_CHANNEL = 0x20,
  FEATURE_PLUGIN = 0x40,  // the top byte of the word is the plugin's id
  FEATURE_OVERLAPPING_ACK = 0x100,
  FEATURE_CLIPBOARD = 0x200,  // needs the data channel too
  FEATURE_SMALL_SCREEN = 0x400,
  FEATURE_FORCE_SOFTWARE = 0x800,
  FEATURE_FILE_TRANSFER = 0x4000,
  FEATURE_DATA_CHANNEL_ACK = 0x8000,
  FEATURE_FILE_TRANSFER_2 = 0x200000,
  FEATURE_REMOTE_PRINT = 0x400000,
};

struct VideoSize {
  int width = 0;
  int height = 0;
};

/// One video stream of the session.
struct VideoCfg {
  VideoSize box;  // the viewer's size until the captor tells that of its monitor
  uint16_t fps = 0;
  uint64_t packets = 0;  // encoded pictures handed to the transport
  int32_t owed = 0;      // pictures that it took a place for and has not sent yet
};

/// What one remote session has negotiated, shared by all its components.
///
/// Admission and session start fill it before any component exists; from then on plain
/// fields are read-only, and those that change while the session runs are atomic. The video
/// configurations are reached through operations only, because monitors come and go while
/// captors and encoders use them; an index that no longer exists is harmless.
class CEnvData {
 public:
  /// Reads the settings file.
  CEnvData();
  CEnvData(const CEnvData&) = delete;
  CEnvData& operator=(const CEnvData&) = delete;

  /// Turns the feature word into the flags below and logs them.
  void DumpFeatures();

  size_t VideoCount() const;
  /// A copy; all zero for an index outside the table.
  VideoCfg GetVideoCfg(size_t index) const;
  /// Runs `change(VideoCfg&)` under the table's lock. False for an index outside the table.
  template <typename Change>
  bool UpdateVideoCfg(size_t index, Change&& change) {
    std::lock_guard lock(video_mutex_);
    if (index >= video_cfgs_.size()) return false;
    std::forward<Change>(change)(video_cfgs_[index]);
    return true;
  }
  /// One configuration for each monitor: surplus ones go, new ones begin as the first one
  /// with their monitor's size.
  void SetVideoMonitors(const std::vector<VideoSize>& monitors);

  // The viewer acknowledges each picture with a token, and gets no more than so many ahead of them.
  // All streams share these places, since a viewer who waits for a picture cares little on which.
  /// A place for the stream's next picture; false while all are taken. `ahead`: how many pictures
  /// a stream alone may be ahead.
  bool TakePlace(size_t index, int32_t ahead);
  /// A token has come.
  void FreePlace();
  /// The stream can't send the picture that it took its last place for.
  void ReturnPlace(size_t index);
  /// The same for all that it has not sent yet.
  void ReturnPlaces(size_t index);

  void UseSharpFps(size_t index);
  void UseSmoothFps(size_t index);
  /// The viewer's frame rates; those in the settings file win.
  void SetFps(uint16_t sharp, uint16_t smooth, size_t index);
  /// The monitor that the stream shows has this size now.
  void SetCurDim(VideoSize size, size_t index);

  std::string gpu_name() const;
  void set_gpu_name(std::string name);

  /// Held from the viewer's token until the frame is with the encoder, so that the captors of
  /// one session hand over one frame at a time. The holder may wait for the viewer: nothing
  /// else takes it, and captors only try it for a while.
  std::timed_mutex frame_mutex_;

  // From admission.
  uint32_t features_ = 0;
  VideoSize current_size_;
  uint16_t client_platform_ = 0;
  bool use_server_resolution_ = false;
  bool exact_mode_ = false;
  bool file64_ = false;
  bool multi_video_stream_ = false;
  bool multi_video_type_ = false;
  uint32_t pp_config_ = 0;                     // bit 0: the viewer accepts hardware-encoded video
  std::atomic<uint32_t> encoder_profile_ = 0;  // 0 to 4; 3 is 4:4:4

  // The session's record, and the number by which log lines and messages name the session.
  std::shared_ptr<Session> session_;
  std::atomic<uint32_t> session_index_ = 0;

  // One handle for each channel; null when the channel was not negotiated.
  std::shared_ptr<socket_stream_virtual> control_stream_;
  std::shared_ptr<socket_stream_virtual> video_stream_;
  std::shared_ptr<socket_stream_virtual> audio_stream_;
  std::shared_ptr<socket_stream_virtual> cmd_s2c_stream_;
  std::shared_ptr<socket_stream_virtual> data_s2c_stream_;
  std::shared_ptr<socket_stream_virtual> data_c2s_stream_;
  std::shared_ptr<socket_stream_virtual> mic_stream_;

  // From DumpFeatures.
  bool flow_control_ = false;
  bool client_av_sync_ = false;
  bool client_unicode_key_ = false;
  bool command_channel_ = false;
  bool data_channel_ = false;
  bool data_channel_ack_ = false;
  bool overlapping_ack_ = false;
  bool small_screen_ = false;
  bool square_1024_ = false;
  bool file_transfer_2_ = false;  // item files lack the 8 zero bytes after their header
  bool has_clipboard_ = false;

  bool no_audio_to_client_ = true;

  // Permissions and states that change while the session runs.
  std::atomic<bool> primary_ = false;
  std::atomic<uint32_t> active_display_ = 0;  // whose window the viewer works in, 0: not told
  std::atomic<bool> clipboard_sync_ = false;
  /// The back end has said what the viewer may do, or has failed to. Until then his input waits.
  std::atomic<bool> rights_known_ = false;
  std::atomic<bool> remote_control_ = true;
  std::atomic<bool> file_transfer_allowed_ = false;
  std::atomic<bool> file_upstream_allowed_ = false;
  std::atomic<bool> file_downstream_allowed_ = false;
  std::atomic<bool> clipboard_upstream_allowed_ = false;
  std::atomic<bool> clipboard_downstream_allowed_ = false;

 private:
  void ReadSettings();
  void UseFps(size_t index, bool smooth);

  mutable std::mutex video_mutex_;  // guards all down to the two rates
  std::vector<VideoCfg> video_cfgs_;
  int32_t places_taken_ = 0;  // below 0: by tokens that came before their pictures
  bool smooth_mode_ = false;
  uint16_t sharp_fps_ = 15;
  uint16_t smooth_fps_ = 15;
  bool sharp_fps_configured_ = false;  // fixed after construction
  bool smooth_fps_configured_ = false;

  mutable std::mutex gpu_mutex_;  // guards gpu_name_
  std::string gpu_name_;
};
