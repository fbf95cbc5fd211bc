#pragma once

#include <atomic>

#include "media/media_factory.h"

/// The kind of encoder that a session uses for its pictures.
///
/// A driver that crashes takes the service with it. So the settings count the sessions that encode
/// on the GPU ("HardwareAccelerationRunState"): a service that finds one left over, and every
/// failure, makes it -1, and no session tries the GPU until somebody sets it back to 0.
class EncoderChoice {
 public:
  /// `viewer_accepts`: what a GPU encodes.
  explicit EncoderChoice(bool viewer_accepts);
  ~EncoderChoice();
  EncoderChoice(const EncoderChoice&) = delete;
  EncoderChoice& operator=(const EncoderChoice&) = delete;

  EncoderKind kind() const { return kind_; }
  /// The GPU's encoder has failed: software from now on.
  void FallBack();
  /// The same for a session whose pictures the GPU's encoder isn't made for; the others keep it.
  void UseSoftware();

 private:
  std::atomic<EncoderKind> kind_ = ENCODER_VIDEO_X264;
};
