#include "transport/frame_cutter.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

namespace {

using Frames = std::vector<std::pair<int, std::string>>;

std::string Frame(int tag, const std::string& payload) {
  std::string frame = {static_cast<char>(tag), 7 /* ignored */,
                       static_cast<char>(payload.size() & 0xff),
                       static_cast<char>(payload.size() >> 8)};
  return frame + payload;
}

struct Cutter {
  explicit Cutter(bool known_tags_only) : cutter(known_tags_only) {}

  FrameCutter::Result Feed(const std::string& bytes) {
    return cutter.Cut(
        std::as_bytes(std::span(bytes)), [this](TLV_TAG tag, const std::byte* data, size_t size) {
          frames.emplace_back(tag, std::string(reinterpret_cast<const char*>(data), size));
          return frames.back().second == "stop";
        });
  }

  FrameCutter cutter;
  Frames frames;
};

TEST(FrameCutter, GivesTheSameFramesHoweverTheStreamWasSplit) {
  const Frames expected = {
      {0x20, "a"}, {0x22, std::string(65535, 'v')}, {0x40, "pen"}, {0x25, std::string(300, 'c')}};
  std::string stream;
  for (auto& [tag, payload] : expected) stream += Frame(tag, payload);

  for (size_t chunk : {size_t{1}, size_t{2}, size_t{3}, size_t{5}, size_t{4096}, stream.size()}) {
    Cutter cutter(true);
    for (size_t at = 0; at < stream.size(); at += chunk)
      ASSERT_EQ(cutter.Feed(stream.substr(at, chunk)), FrameCutter::Result::More);
    EXPECT_EQ(cutter.frames, expected) << "chunks of " << chunk;
  }
}

TEST(FrameCutter, EndsAtAnUnknownTagAfterTheFramesBeforeIt) {
  Cutter strict(true);
  EXPECT_EQ(strict.Feed(Frame(0x20, "a") + Frame(0x29, "b")), FrameCutter::Result::BadTag);
  EXPECT_EQ(strict.frames, (Frames{{0x20, "a"}}));

  // Known from the first byte, without waiting for the frame to complete.
  EXPECT_EQ(Cutter(true).Feed("G"), FrameCutter::Result::BadTag);

  Cutter tolerant(false);
  EXPECT_EQ(tolerant.Feed(Frame(0x29, "b")), FrameCutter::Result::More);
  EXPECT_EQ(tolerant.frames, (Frames{{0x29, "b"}}));
}

TEST(FrameCutter, DeliversNothingAfterAReceiverStopped) {
  Cutter cutter(true);
  EXPECT_EQ(cutter.Feed(Frame(0x20, "stop") + Frame(0x20, "more")), FrameCutter::Result::Stopped);
  EXPECT_EQ(cutter.frames.size(), 1u);
}

}  // namespace
