#include "media/testing/viewer.h"

#include <fstream>

#include "base/byte_reader.h"
#include "base/process.h"
#include "base/test_dir.h"
#include "transport/socket_stream_virtual.h"

MediaViewer::MediaViewer(CEnvData& session) {
  auto [host, viewer] = MemoryLink::Make();
  link_ = viewer;
  session.video_stream_ = std::make_shared<socket_stream_virtual>(TLV_VIDEO1, host, true);
  session.audio_stream_ =
      std::make_shared<socket_stream_virtual>(TLV_AUDIO, session.video_stream_, false);
  session.multi_video_stream_ = session.multi_video_type_ = true;
}

void MediaViewer::SendToken(uint32_t token) {
  link_->SendTlvData(TLV_VIDEO1, &token, sizeof token);
}

std::vector<uint8_t> MediaViewer::Read(TLV_TAG tag, size_t size, int timeout) {
  std::vector<uint8_t> bytes(size);
  size_t count = 0;
  while (count < size) {
    const ssize_t got = link_->recv_tlv(tag, bytes.data() + count, size - count, timeout);
    if (got <= 0) break;
    count += static_cast<size_t>(got);
  }
  bytes.resize(count);
  return bytes;
}

std::optional<ReceivedPicture> MediaViewer::ReadPicture(int timeout) {
  const auto header = Read(TLV_VIDEO1, 12, timeout);
  ByteReader reader(header.data(), header.size());
  const uint32_t size = reader.U32Le();
  ReceivedPicture picture{.display_id = static_cast<int32_t>(reader.U32Le()),
                          .type = static_cast<int32_t>(reader.U32Le())};
  picture.bytes = Read(TLV_VIDEO1, size);
  if (!reader.ok() || picture.bytes.size() != size) return {};
  return picture;
}

std::optional<ReceivedPicture> MediaViewer::FetchPicture() {
  SendToken();
  return ReadPicture();
}

std::optional<SoundPacket> MediaViewer::ReadSound(int timeout) {
  const auto header = Read(TLV_AUDIO, 8, timeout);
  ByteReader reader(header.data(), header.size());
  const uint32_t size = reader.U32Le();
  SoundPacket packet{.time = reader.U32Le()};
  packet.bytes = Read(TLV_AUDIO, size);
  if (!reader.ok() || packet.bytes.size() != size) return {};
  return packet;
}

uint32_t Image::At(int column, int row) const {
  const uint8_t* pixel = &rgb.at(static_cast<size_t>(row * width + column) * 3);
  return static_cast<uint32_t>(pixel[0] << 16 | pixel[1] << 8 | pixel[2]);
}

std::vector<Image> Decode(const std::vector<ReceivedPicture>& pictures, const std::string& filter) {
  TestDir dir;
  const std::string stream = dir.path() + "/in.h264", images = dir.path() + "/out.ppm";
  {
    std::ofstream file(stream, std::ios::binary);
    for (const ReceivedPicture& picture : pictures)
      file.write(reinterpret_cast<const char*>(picture.bytes.data()),
                 static_cast<std::streamsize>(picture.bytes.size()));
  }
  SystemFull("ffmpeg", {"-loglevel", "error", "-f", "h264", "-i", stream, "-vf", filter, "-vsync",
                        "passthrough", "-c:v", "ppm", "-f", "image2pipe", images});
  std::vector<Image> result;
  std::ifstream file(images, std::ios::binary);
  std::string magic;
  while (file >> magic) {
    Image image;
    int limit = 0;
    file >> image.width >> image.height >> limit;
    file.get();
    image.rgb.resize(static_cast<size_t>(image.width * image.height) * 3);
    file.read(reinterpret_cast<char*>(image.rgb.data()),
              static_cast<std::streamsize>(image.rgb.size()));
    result.push_back(std::move(image));
  }
  return result;
}
