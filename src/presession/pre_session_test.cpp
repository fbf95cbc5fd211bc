#include "presession/pre_session.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

#include "base/byte_reader.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "datachannel/testing/viewer_end.h"
#include "session/testing/links.h"
#include "sessiontable/session_mgr.h"

namespace {

struct Backend : SessionLinks {
  SessionReportAnswer SendReport(const SessionReport& report) override {
    return {.http_status = 200, .document = report.progress == PROGRESS_UPDATE ? update : answer};
  }
  bool CanRedirectDevices(uint32_t) override { return true; }
  Json answer, update;
};

/// The host's end of a link. Keeps the commands, which a viewer reads even after the link closed.
class HostEnd : public TlvLink {
 public:
  explicit HostEnd(std::shared_ptr<MemoryLink> link) : link_(std::move(link)) {}

  bool IsConnected() const override { return link_->IsConnected(); }
  void Close() override { link_->Close(); }
  ssize_t SendTlvData(TLV_TAG tag, const void* data, size_t size) override {
    std::lock_guard lock(mutex_);
    if (tag == TLV_CMD_S2C) std::memcpy(&commands_.emplace_back(), data, sizeof(CommandMsg));
    return link_->SendTlvData(tag, data, size);
  }
  ssize_t recv_tlv(TLV_TAG tag, void* buffer, size_t size, int timeout) override {
    return link_->recv_tlv(tag, buffer, size, timeout);
  }
  ssize_t peek_tlv(TLV_TAG tag, void* buffer, size_t size) override {
    return link_->peek_tlv(tag, buffer, size);
  }
  ssize_t tlv_size(TLV_TAG tag) override { return link_->tlv_size(tag); }

  std::optional<CommandMsg> Command(CommandMsgType type) {
    std::lock_guard lock(mutex_);
    for (const CommandMsg& command : commands_)
      if (command.type == type) return command;
    return std::nullopt;
  }

 private:
  const std::shared_ptr<MemoryLink> link_;
  std::mutex mutex_;  // guards commands_
  std::vector<CommandMsg> commands_;
};

/// One admitted viewer, and the thread that serves it.
class Viewer {
 public:
  using Channel = PreSessionChannels::Channel;

  Viewer() {
    auto [memory, viewer_end] = MemoryLink::Make();
    host_end = std::make_shared<HostEnd>(memory);
    link = viewer_end;
    stream = std::make_shared<socket_stream_virtual>(TLV_ZEPAMSG, host_end, true);
  }
  ~Viewer() {
    link->Close();
    if (server_.joinable()) server_.join();
  }
  void Serve(std::unique_ptr<Channel> channel, int64_t id) {
    if (channel->session()) channel->session()->set_id(id);
    session = channel->session();
    server_ = std::thread([this, channel = std::move(channel)]() mutable {
      channel->Run();
      channel.reset();
      ended = true;
    });
  }

  CommandMsg Command(CommandMsgType type) {
    std::optional<CommandMsg> command;
    EXPECT_TRUE(Eventually([&] { return (command = host_end->Command(type)).has_value(); }));
    return command.value_or(CommandMsg());
  }
  void SendRecord(const Json& json, const std::string& data = "") {
    const std::string text = json.dump();
    std::string record;
    PutLe(record, text.size(), 4);
    PutLe(record, data.size(), 4);
    record += text + data;
    for (size_t at = 0; at < record.size(); at += kTlvMaxPayload)
      link->SendTlvData(TLV_FILE, &record[at], std::min(record.size() - at, kTlvMaxPayload));
  }
  std::string Bytes(size_t size) {
    std::string bytes(size, '\0');
    for (size_t at = 0; at < size;) {
      const ssize_t got = link->recv_tlv(TLV_FILE, &bytes[at], size - at, 10);
      if (got <= 0) return "";
      at += static_cast<size_t>(got);
    }
    return bytes;
  }
  Json Record(std::string* data = nullptr) {
    const std::string header = Bytes(8);
    ByteReader lengths(header.data(), header.size());
    const std::string text = Bytes(lengths.U32Le());
    const std::string bytes = Bytes(lengths.U32Le());
    if (data) *data = bytes;
    return Json::parse(text.c_str(), nullptr, false);
  }

  std::shared_ptr<HostEnd> host_end;
  std::shared_ptr<MemoryLink> link;
  std::shared_ptr<socket_stream_virtual> stream;
  std::shared_ptr<Session> session;
  std::atomic<bool> ended = false;

 private:
  std::thread server_;
};

class PreSessionTest : public testing::Test {
 protected:
  PreSessionTest() {
    TestRuntimeDir();
    SessionMgr::Instance().SetExecutor(pool_);
    SessionMgr::Instance().SetLinks(backend_);
  }
  ~PreSessionTest() override {
    pool_->ForceStop(0);
    pool_->Join();
    SessionMgr::Instance().SetExecutor(nullptr);
  }

  const std::shared_ptr<Backend> backend_ = std::make_shared<Backend>();
  const std::shared_ptr<BoostAsio> pool_ = std::make_shared<BoostAsio>("SESSION", 1);
  std::mutex mutex_;  // guards lines_
  std::vector<std::string> lines_;
  std::atomic<bool> window_ = true;
  const std::shared_ptr<PreSession> channels_ = std::make_shared<PreSession>(PreSession::Links{
      .controller = std::make_shared<TestLinks>(),
      .show_line =
          [this](const std::string& id, const std::string& user, const std::string& text) {
            std::lock_guard lock(mutex_);
            lines_.push_back(id + user + text);
            return window_.load();
          },
      .remote_request = [](int64_t id, int, std::string_view, auto) { return id == 9; },
      .transfer_channel_ended = [](int) {}});
};

TEST_F(PreSessionTest, ChatCarriesLinesBothWays) {
  Viewer ann, eve;
  ann.Serve(channels_->CreateChat(ann.stream, {{"displayName", "Ann"}}, false), 5);
  eve.Serve(channels_->CreateChat(eve.stream, {{"qlid", "Eve"}}, true), 6);
  const CommandMsg id = ann.Command(CMD_SESSION_ID);
  EXPECT_EQ(id.data[4], 5);
  EXPECT_EQ(eve.session->category(), SESSION_CHAT_RMM);

  const auto say = [](Viewer& viewer, uint32_t stamp) {
    const std::string item = ItemHeader(ITEM_CHAT, 67) + "hi" + '\0';
    for (const auto& packet : MakeItemPackets(PACKET_ITEM, stamp, "chat", item))
      viewer.link->SendTlvData(TLV_DATA_C2S, packet.bytes().data(), DataChannelPacket::kSize);
  };
  say(ann, 1);
  EXPECT_TRUE(Eventually([this] {
    std::lock_guard lock(mutex_);
    return lines_ == std::vector<std::string>{"5Annhi"};
  }));
  channels_->SendChatMessage(5, "yo");
  const std::string line = ItemHeader(ITEM_CHAT, 67) + "yo" + '\0';
  std::string received;
  while (received.find(line) == std::string::npos) {
    DataChannelPacket packet;
    ASSERT_GT(ann.link->recv_tlv(TLV_DATA_S2C, packet.bytes().data(), packet.kSize, 10), 0);
    received.append(reinterpret_cast<const char*>(packet.data().data()), packet.data().size());
  }

  window_ = false;
  say(eve, 2);
  EXPECT_EQ(eve.Command(CMD_DISCONNECT).wparam, 5u);
  EXPECT_TRUE(Eventually([&] { return eve.ended.load(); }));
  EXPECT_FALSE(channels_->DisconnectChat(6, 1));
  EXPECT_TRUE(channels_->DisconnectChat(5, 3));
  EXPECT_EQ(ann.Command(CMD_DISCONNECT).wparam, 3u);
  EXPECT_TRUE(Eventually([&] { return ann.ended.load(); }));
  EXPECT_EQ(SessionMgr::Instance().FindSessionById(5), nullptr);
}

TEST_F(PreSessionTest, FileSessionGoesOnOverANewChannel) {
  const auto user = UserAccount::Find(geteuid());
  const TestDir dir;
  const std::string content = Pattern(300000);
  Viewer session;
  session.Serve(channels_->CreateFile(
                    session.stream,
                    {{"osAcct", user->name}, {"osPwd", "secret"}, {"featureOp", "80010"}}, false),
                5);
  EXPECT_EQ(session.session->viewer().feature_options, 0x80014);
  EXPECT_EQ(session.session->key().size(), 20u);
  session.Command(CMD_SESSION_ID);
  EXPECT_EQ(session.session->viewer().account.password, "");
  session.SendRecord({{"request", "newSession"}});
  EXPECT_EQ(session.Record()["relay_info"]["type"], "fileop");

  const std::string path = dir.path() + "/b";
  {
    Viewer first;
    first.Serve(channels_->CreateFTC(first.stream, 5, false), 0);
    first.SendRecord({{"request", "uploadFile"},
                      {"fileID", "u"},
                      {"fileName", "b"},
                      {"fullPath", path},
                      {"fileSize", 300000},
                      {"blockSize", 200000}});
    EXPECT_EQ(first.Record(), Json({{"request", "uploadFile"}, {"fileID", "u"}}));
    for (size_t at = 0; at < 200000; at += 50000) {
      if (at == 0) {
        std::string record;
        const std::string text = R"({"request":"uploadBlock","fileID":"u","blockID":"0"})";
        PutLe(record, text.size(), 4);
        PutLe(record, 200000, 4);
        record += text;
        first.link->SendTlvData(TLV_FILE, record.data(), record.size());
      }
      first.link->SendTlvData(TLV_FILE, &content[at], 50000);
    }
    EXPECT_TRUE(first.Record().contains("md5"));
  }  // the link breaks
  EXPECT_FALSE(std::filesystem::exists(path));
  Viewer second;
  second.Serve(channels_->CreateFTC(second.stream, 5, false), 0);
  std::string record;
  const std::string text = R"({"request":"uploadBlock","fileID":"u","blockID":"1"})";
  PutLe(record, text.size(), 4);
  PutLe(record, 100000, 4);
  record += text;
  second.link->SendTlvData(TLV_FILE, record.data(), record.size());
  const auto before = std::chrono::steady_clock::now();
  second.link->SendTlvData(TLV_FILE, &content[200000], 50000);
  EXPECT_TRUE(Eventually([&] { return channels_->LastFTCReceive(5) > before; }));
  second.link->SendTlvData(TLV_FILE, &content[250000], 50000);
  EXPECT_TRUE(second.Record().contains("md5"));
  const Json close = {{"request", "closeFile"}, {"fileID", "u"}};
  second.SendRecord(close);
  EXPECT_EQ(second.Record(), close);
  EXPECT_TRUE(ReadFile(path) == content);

  // It may also be closed beside the channel, which hears of a failure too.
  second.SendRecord({{"request", "uploadFile"},
                     {"fileID", "u"},
                     {"fileName", "b"},
                     {"fullPath", path},
                     {"fileSize", 10},
                     {"blockSize", 10}});
  second.Record();
  session.SendRecord(close);
  EXPECT_EQ(session.Record()["error"], "File is not complete");
  session.SendRecord(close);
  EXPECT_EQ(session.Record(), close);

  channels_->SetFileTransferControl(false, false, static_cast<int>(session.session->handle()));
  EXPECT_EQ(session.Command(CMD_FILE_TRANSFER_CONTROL).wparam, 0u);
  second.SendRecord(
      {{"request", "downloadFile"}, {"fileID", "d"}, {"fileName", "b"}, {"fullPath", path}});
  EXPECT_EQ(second.Record()["error"], "Not allow to download file.");

  // Without its session nobody serves the channel.
  session.link->Close();
  ASSERT_TRUE(Eventually([&] { return session.ended.load(); }));
  second.SendRecord(
      {{"request", "downloadFile"}, {"fileID", "d"}, {"fileName", "b"}, {"fullPath", path}});
  EXPECT_EQ(second.Record()["error"], "parameter error");
  EXPECT_TRUE(channels_->DisconnectFTC(5, 0));
  EXPECT_TRUE(Eventually([&] { return second.ended.load(); }));
}

TEST_F(PreSessionTest, FileSessionKeepsToItsDirectionsFromTheStart) {
  const auto user = UserAccount::Find(geteuid());
  const TestDir dir;
  backend_->answer = {{"result", 20200},
                      {"data", {{"session", {{"id", 5}}}}},
                      {"commands", {{"aggregate_permission", "20000"}}}};  // only to the viewer
  Viewer session, files;
  auto channel = channels_->CreateFile(session.stream, {{"osAcct", user->name}}, true);
  channel->session()->SetStarted(true);
  session.Serve(std::move(channel), 5);
  session.Command(CMD_SESSION_ID);
  files.Serve(channels_->CreateFTC(files.stream, 5, false), 0);
  files.SendRecord({{"request", "uploadFile"},
                    {"fileID", "u"},
                    {"fileName", "b"},
                    {"fullPath", dir.path() + "/b"}});
  EXPECT_EQ(files.Record()["error"], "Not allow to upload file");
}

TEST_F(PreSessionTest, TakesLongRecordsOfThoseWhoHaveAUseForThem) {
  const auto permit = [](const char* rights) {
    return Json{{"result", 20200},
                {"data", {{"session", {{"id", 5}, {"interval", 1}}}}},
                {"commands", {{"aggregate_permission", rights}}}};
  };
  const struct {
    const char *first, *then;
    bool taken;
  } cases[] = {{"80", "80", false},
               {"81", "80", true},       // his upload may still run
               {"1080", "1080", true}};  // of USB devices
  for (const auto& c : cases) {
    backend_->answer = permit(c.first);
    backend_->update = permit(c.then);
    const auto session =
        SessionMgr::Instance().CreateSession(6, SESSION_REMOTE, 0, "", true, false);
    session->SetStarted(true);
    EXPECT_TRUE(Eventually([&] { return session->permission().text() == c.then; }));
    Viewer viewer;
    viewer.Serve(channels_->CreateFTC(viewer.stream, 5, true), 0);
    for (const auto& [id, size] :
         {std::pair("short", 1 << 20), {"long", (1 << 20) + 1}, {"last", 0}})
      viewer.SendRecord(
          {{"request", "uploadBlock"}, {"fileID", id}, {"fileName", "b"}, {"fullPath", "/b"}},
          std::string(size, 'd'));
    // Each request that was taken is answered with an error here.
    EXPECT_EQ(viewer.Record()["fileID"], "short") << c.first;
    EXPECT_EQ(viewer.Record()["fileID"], c.taken ? "long" : "last") << c.first;
    SessionMgr::Instance().DeleteSession(session->handle());
  }
}

TEST_F(PreSessionTest, ClosesChannelsOfAKind) {
  Viewer chat, file, ftc;
  chat.Serve(channels_->CreateChat(chat.stream, {{"displayName", "Ann"}}, false), 5);
  file.Serve(channels_->CreateFile(file.stream, {{"osAcct", "no such user"}}, false), 6);
  ftc.Serve(channels_->CreateFTC(ftc.stream, 9, true), 0);
  std::vector<std::unique_ptr<PreSessionChannels::Channel>> more(15);
  for (auto& channel : more) EXPECT_TRUE(channel = channels_->CreateFTC(Viewer().stream, 9, true));
  EXPECT_FALSE(channels_->CreateFTC(Viewer().stream, 9, true));
  EXPECT_TRUE(channels_->CreateFTC(Viewer().stream, 8, true));
  channels_->CloseSessions(1, SessionKind::File);
  EXPECT_EQ(file.Command(CMD_DISCONNECT).wparam, 1u);
  EXPECT_TRUE(Eventually([&] { return file.ended && ftc.ended; }));
  EXPECT_FALSE(chat.ended);
  channels_->StopAllChats();
  EXPECT_TRUE(Eventually([&] { return chat.ended.load(); }));
}

}  // namespace
