#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "base/byte_reader.h"
#include "base/test_eventually.h"
#include "transfer/cloud_file_stream_send_handler.h"
#include "transfer/ftc_record_reader.h"
#include "transport/testing/memory_link.h"

namespace {

using Result = FtcRecordReader::Result;

std::string Record(const std::string& json, const std::string& data) {
  std::string record;
  PutLe(record, json.size(), 4);
  PutLe(record, data.size(), 4);
  return record + json + data;
}

struct Ends {
  Ends() {
    auto [host_end, viewer_end] = MemoryLink::Make();
    viewer = viewer_end;
    stream = std::make_shared<socket_stream_virtual>(TLV_FILE, host_end, true);
  }
  void Send(const std::string& bytes) {
    for (size_t at = 0; at < bytes.size(); at += 999)
      viewer->SendTlvData(TLV_FILE, &bytes[at], std::min<size_t>(999, bytes.size() - at));
  }
  std::shared_ptr<MemoryLink> viewer;
  std::shared_ptr<socket_stream_virtual> stream;
};

TEST(FtcRecordReader, ReadsRecordsAcrossFrames) {
  Ends ends;
  FtcRecordReader reader(ends.stream);
  const std::string data(204800, 'd');
  ends.Send(Record("{}", "") + Record("", "") + Record(std::string("{1}\0", 4), data));
  ASSERT_EQ(reader.Read(), Result::Record);
  EXPECT_EQ(reader.json(), "{}");
  ASSERT_EQ(reader.Read(), Result::Record);
  EXPECT_TRUE(reader.json().empty() && reader.data().empty());
  ASSERT_EQ(reader.Read(), Result::Record);
  EXPECT_EQ(reader.json(), "{1}");
  EXPECT_EQ(reader.data().size(), data.size());
  ends.Send(Record("[" + std::string(1 << 20, ' ') + "]", data) + Record("{}", ""));
  ASSERT_EQ(reader.Read(), Result::Record);
  EXPECT_TRUE(reader.json().empty() && reader.data().empty());
  ASSERT_EQ(reader.Read(), Result::Record);
  EXPECT_EQ(reader.json(), "{}");
  ends.Send(std::string("\0\0\0\0\0\0\x40\x01", 8));
  EXPECT_EQ(reader.Read(), Result::TooLong);
  ends.Send("abc");
  ends.viewer->Close();
  EXPECT_EQ(reader.Read(), Result::Ended);
}

TEST(CCloudFileStreamSendHandler, SendsRecordsWholeAndInOrder) {
  Ends ends;
  CCloudFileStreamSendHandler sender(ends.stream);
  EXPECT_FALSE(sender.Push({}));
  std::string expected;
  for (const size_t size : {0u, 1985u, 1986u, 1987u, 4500u, 204800u}) {
    const std::string json(size == 4500 ? 1991 : 5, 'j');  // 1991: the head fills a frame
    FileBlock data(size, std::byte{'d'});
    EXPECT_TRUE(sender.Push(json, data));
    expected += Record(json + '\0', std::string(size, 'd'));
  }
  std::string received(expected.size(), '\0');
  for (size_t at = 0; at < received.size();) {
    const ssize_t got = ends.viewer->recv_tlv(TLV_FILE, &received[at], received.size() - at, 10);
    ASSERT_GT(got, 0);
    at += static_cast<size_t>(got);
  }
  EXPECT_TRUE(received == expected);

  ends.viewer->Close();
  EXPECT_TRUE(Eventually([&] { return !sender.Push(std::string("{}")); }));
  EXPECT_FALSE(sender.WaitForRoom());
}

}  // namespace
