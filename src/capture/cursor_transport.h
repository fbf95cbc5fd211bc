#pragma once

#include <boost/signals2/connection.hpp>
#include <cstdint>
#include <memory>
#include <string>

#include "datachannel/item_channel.h"

/// Sends every new pointer shape of the host to one viewer, who draws the pointer himself.
///
/// A shape is the item file "CUR.DAT" with the payload
///
///   hot spot x (i32 LE) | hot spot y (i32 LE) | PNG
///
/// Shapes arrive and are encoded on the thread that reports them.
class CursorTransport : public std::enable_shared_from_this<CursorTransport> {
 public:
  explicit CursorTransport(std::shared_ptr<ItemChannel> channel);

  void Enable(bool on);
  void OnCursor(uint16_t width, uint16_t height, uint16_t hot_x, uint16_t hot_y, uint16_t stride,
                uint64_t length, const uint32_t* pixels);

  /// Premultiplied ARGB to PNG; empty on failure.
  static std::string EncodePng(uint16_t width, uint16_t height, uint16_t stride,
                               const uint32_t* pixels);

 private:
  const std::shared_ptr<ItemChannel> channel_;
  boost::signals2::scoped_connection connection_;
};
