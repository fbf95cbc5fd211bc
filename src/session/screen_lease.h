#pragma once

#include <functional>
#include <memory>

#include "base/boost_asio.h"

/// One session's claim on the screen manager, from its admission to its end.
///
/// The first claim makes a new ScreenMgr, further ones share it, and the last one to go stops
/// it. So no viewer who comes or goes takes the screen away from another.
class ScreenLease {
 public:
  /// Null, with a line in the log, when the display cannot be used. Takes up to 4 s then.
  /// `on_lost`: the display could not be reached again later on.
  static std::unique_ptr<ScreenLease> Take(const std::shared_ptr<BoostAsio>& pool,
                                           bool multi_video_stream, std::function<void()> on_lost);
  /// At start-up, also without a viewer: undoes what an earlier run left behind when it was killed.
  /// Does nothing when a viewer was faster.
  static void PrepareScreen(const std::shared_ptr<BoostAsio>& pool);
  ~ScreenLease();
  /// How many other sessions have one too.
  int Others() const;
  /// Whether the first claim was for one video stream for each monitor.
  bool multi_video_stream() const { return multi_video_stream_; }
  ScreenLease(const ScreenLease&) = delete;
  ScreenLease& operator=(const ScreenLease&) = delete;

 private:
  explicit ScreenLease(bool multi_video_stream) : multi_video_stream_(multi_video_stream) {}

  const bool multi_video_stream_;
};
