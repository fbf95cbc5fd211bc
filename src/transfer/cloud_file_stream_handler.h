#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "base/base_thread.h"
#include "transport/socket_stream_virtual.h"

/// Reads the requests that a viewer sends on the file stream of its session itself: to open or
/// close something. The files travel on channels of their own.
///
/// Its owner starts, stops and joins the thread; a closed stream ends it too.
class CCloudFileStreamHandler : public CBaseThread {
 public:
  /// Called on the thread with the JSON text of each record.
  using Listener = std::function<void(std::string_view json)>;

  CCloudFileStreamHandler(std::shared_ptr<socket_stream_virtual> stream, Listener listener)
      : stream_(std::move(stream)), listener_(std::move(listener)) {}

 private:
  void Run() override;

  const std::shared_ptr<socket_stream_virtual> stream_;
  const Listener listener_;
};
