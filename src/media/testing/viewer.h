#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "envdata/env_data.h"
#include "transport/testing/memory_link.h"

/// An encoded picture as the viewer got it.
struct ReceivedPicture {
  int32_t display_id = 0;
  int32_t type = 0;
  std::vector<uint8_t> bytes;
};

struct SoundPacket {
  uint32_t time = 0;
  std::vector<uint8_t> bytes;
};

/// The viewer's side of picture and sound, over a transport in memory.
class MediaViewer {
 public:
  /// Gives the session its streams, and asks for display id and type with each picture.
  explicit MediaViewer(CEnvData& session);

  /// Pays for one picture.
  void SendToken(uint32_t token = 0x12340000);
  /// Empty when none comes for that many seconds.
  std::optional<ReceivedPicture> ReadPicture(int timeout = 10);
  std::optional<ReceivedPicture> FetchPicture();
  std::optional<SoundPacket> ReadSound(int timeout = 10);
  /// The next `size` bytes of a stream, fewer when they don't come in time.
  std::vector<uint8_t> Read(TLV_TAG tag, size_t size, int timeout = 10);
  void Close() { link_->Close(); }

 private:
  std::shared_ptr<MemoryLink> link_;
};

struct Image {
  int width = 0;
  int height = 0;
  std::vector<uint8_t> rgb;

  /// 0xRRGGBB
  uint32_t At(int column, int row) const;
};

/// Decodes a stream of pictures with ffmpeg. `filter` is a filter graph of its.
std::vector<Image> Decode(const std::vector<ReceivedPicture>& pictures,
                          const std::string& filter = "null");
