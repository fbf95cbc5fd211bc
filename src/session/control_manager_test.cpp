#include "session/control_manager.h"

#include <fmt/format.h>

#include <boost/asio/post.hpp>
#include <filesystem>
#include <fstream>
#include <future>

#include "media/encoder_choice.h"
#include "session/testing/controller_fixture.h"

namespace {

using namespace std::chrono_literals;

// Stand-ins for the parts of a session. Each writes its calls into the diary and fails, when it
// is made or started, where the test wants it to.

struct Script {
  Diary& diary;
  std::string fails;                        // "+media": cannot be made, ">media": cannot be started
  std::function<void()> meanwhile = [] {};  // happens while a part starts or carries out a request
  std::function<void()> release = [] {};    // happens while the viewer's keys are released
};

template <typename Base>
class TestPart : public Base {
 public:
  TestPart(Script& script, std::string name) : script_(script), name_(std::move(name)) {}
  bool Start() override {
    script_.diary.Add(">" + name_);
    script_.meanwhile();
    return script_.fails != ">" + name_;
  }
  void Stop() override { script_.diary.Add("<" + name_); }

 protected:
  Script& script_;
  const std::string name_;
};

class TestInput : public TestPart<SessionInput> {
 public:
  using TestPart::TestPart;
  void ReleaseAll() override {
    script_.diary.Add("release");
    script_.release();
  }
  void SyncKeyboardLocks(bool caps, bool num, bool scroll) override {
    script_.diary.Add(fmt::format("locks{:d}{:d}{:d}", caps, num, scroll));
  }
};

class TestMedia : public TestPart<SessionMedia> {
 public:
  class Events : public CBaseObj {
   public:
    Events(CBaseObj* parent, Diary& diary) : CBaseObj(parent), diary_(diary) {}
    void HandleEvent(const ObjEvent* event) override {
      diary_.Add(fmt::format("event{}.{}", event->type, event->flag));
    }
    Diary& diary_;
  };

  TestMedia(Script& script, const std::string& name, CBaseObj* session)
      : TestPart(script, name), events_(std::make_shared<Events>(session, script.diary)) {}
  CBaseObj& events() override { return *events_; }
  MediaStatus status() const override { return {}; }
  bool CanBlendCursor() const override { return true; }

 private:
  const std::shared_ptr<Events> events_;
};

class TestData : public TestPart<SessionDataChannel> {
 public:
  TestData(Script& script, const std::string& name) : TestPart(script, name) {
    items_->features = FEATURE_DATA_CHANNEL;
    items_->push = [sent = sent_](const std::string& path,
                                  std::shared_ptr<std::atomic<uint8_t>> done) {
      std::filesystem::remove(path);
      if (done) *done = 100;
      ++*sent;
    };
  }
  std::shared_ptr<ItemChannel> items() override { return items_; }
  std::string work_dir() const override { return dir_.path(); }

  TestDir dir_;
  const std::shared_ptr<std::atomic<int>> sent_ = std::make_shared<std::atomic<int>>(0);

 private:
  const std::shared_ptr<ItemChannel> items_ = std::make_shared<ItemChannel>();
};

class TestFiles : public TestPart<SessionFiles> {
 public:
  using TestPart::TestPart;
  void SetUser(const std::string&, bool) override {}
  void HandlePacket(const DataChannelPacket&) override {}
};

class TestClipboard : public TestPart<SessionClipboard> {
 public:
  using TestPart::TestPart;
  void Apply(const std::string& path) override {
    script_.diary.Add("paste:" + std::filesystem::path(path).filename().string());
  }
  void Send(std::function<void(const std::vector<std::string>&)> copied) override {
    copied({"a", "b"});
  }
  void StopSelectionOwner() override {}
};

class TestDragDrop : public TestPart<SessionDragDrop> {
 public:
  using TestPart::TestPart;
  void HandleRequestFile(const std::string&) override { script_.diary.Add("drag"); }
  void OfferFiles(const std::vector<std::string>& files) override {
    script_.diary.Add(fmt::format("offer{}", files.size()));
  }
};

class TestTransfers : public TestPart<SessionTransfers> {
 public:
  using TestPart::TestPart;
  void SetTransferControl(int directions) override {
    script_.diary.Add(fmt::format("directions{}", directions));
  }
  bool AddAction(int64_t, int channel, const std::string& request, const void*, size_t) override {
    script_.diary.Add(fmt::format("action{}:{}", channel, request));
    script_.meanwhile();
    return true;
  }
};

class SessionPartsTest : public ControllerTest {
 protected:
  template <typename Part, typename... Arguments>
  std::shared_ptr<Part> Make(const std::string& name, Arguments&&... arguments) {
    diary_.Add("+" + name);
    if (script_.fails == "+" + name) return nullptr;
    return std::make_shared<Part>(script_, name, std::forward<Arguments>(arguments)...);
  }

  ControllerSetup AllParts() {
    using Context = const SessionContext&;
    ControllerSetup setup;
    setup.parts = {
        .input = [this](Context) { return Make<TestInput>("input"); },
        .media = [this](Context context) { return Make<TestMedia>("media", context.session); },
        .data =
            [this](Context context) {
              auto data = Make<TestData>("data");
              if (!several_) {
                session_ = context.session;
                data_ = data;
              }
              return data;
            },
        .clipboard = [this](Context) { return Make<TestClipboard>("clipboard"); },
        .files = [this](Context) { return Make<TestFiles>("files"); },
        .drag_drop = [this](Context) { return Make<TestDragDrop>("drag_drop"); },
        .transfers = [this](Context, TransferEvents) { return Make<TestTransfers>("transfers"); }};
    return setup;
  }

  /// An item file of the viewer has arrived.
  void Deliver(const std::string& name, uint32_t kind, const std::string& content) {
    std::string item(8, '\0');
    PutLe(item, kind, 4);
    item.resize(64);
    std::ofstream(data_->dir_.path() + "/" + name, std::ios::binary) << item << content;
    ObjEvent event = {.type = EVENT_ITEM_RECEIVED,
                      .data = reinterpret_cast<uintptr_t>(name.c_str())};
    session_->PostEvent(&event, false);
  }

  /// What the viewer writes on its session's file stream.
  static void RequestFile(const TestViewer& viewer, const std::string& json) {
    std::string record;
    PutLe(record, json.size(), 8);
    record += json;
    viewer.link->SendInFrames(TLV_FILE, record.data(), record.size(), kTlvMaxPayload);
  }

  static constexpr uint32_t kAllFeatures = 0x230;
  Script script_{.diary = diary_, .fails = ""};
  bool several_ = false;  // sessions at once, of which none is kept below
  CBaseObj* session_ = nullptr;
  std::shared_ptr<TestData> data_;
};

TEST_F(ControllerTest, SessionWithoutPartsStartsAndEnds) {
  Start();
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer));
  EXPECT_EQ(Introduce(viewer), 0x100000001);
  EXPECT_EQ(SessionMgr::Instance().CountRemoteSessions(), 1u);
  EXPECT_TRUE(controller_->GetFirstSession()->primary_);

  // What needs a part that is not there does no harm.
  for (uint16_t type = 0; type < 110; ++type) {
    if (type != CMD_DISCONNECT && type != CMD_CLIENT_INFO) Send(viewer, {.type = type});
  }
  Receive(viewer, CMD_HOTSWAP);
  controller_->ForSession(0, [](CEnvironmentMgr& session) { session.ApplyPermission({}); });

  Send(viewer, {.type = CMD_DISCONNECT});
  EXPECT_TRUE(AllGone({&viewer}));
  EXPECT_TRUE(Eventually([this] { return back_end_->Reports(PROGRESS_STOP) == 1; }));
  EXPECT_TRUE(Eventually([] { return SessionMgr::Instance().GetSession(1) == nullptr; }));
  EXPECT_EQ(controller_->GetFirstSession(), nullptr);
}

TEST_F(ControllerTest, AViewerWithoutTheCommandChannelStays) {
  Start();
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer, {.features = 0}));
  EXPECT_TRUE(Eventually([this] { return back_end_->Reports(PROGRESS_START) == 1; }));
  controller_->ForSession(0, [](CEnvironmentMgr& session) { session.ApplyPermission({}); });
  EXPECT_TRUE(controller_->GetFirstSession());
  EXPECT_TRUE(viewer.link->IsConnected());
}

TEST_F(ControllerTest, CommandsCountOnTheTunnelAndOnTheRelay) {
  Start();
  TestViewer relay, tunnel;
  relay.stream->SwitchToTunnel(tunnel.stream->relay_connection(), ConnectionType::QuicDirect);
  ASSERT_TRUE(Open(relay));
  for (const TestViewer* viewer : {&relay, &tunnel}) {
    Send(*viewer, {.type = CMD_KEEP_ALIVE});
    Receive(*viewer, CMD_KEEP_ALIVE);
  }
  tunnel.link->Close();
  EXPECT_TRUE(AllGone({&relay}));
}

TEST_F(ControllerTest, TheFirstViewersResolutionLastsUntilAllHaveLeft) {
  server_ = XServer::Dummy(1);
  const auto width = [] {
    Xcb xcb;
    xcb.connect();
    return xcb.update_outputs().at(0).width;
  };
  Start();
  TestViewer first, second;
  ASSERT_TRUE(Open(first, {.width = 1280, .height = 1024, .keep_resolution = false}));
  EXPECT_EQ(first.Receive().substr(24, 4), std::string("\x05\0\x04\0", 4));
  EXPECT_EQ(width(), 1280u);
  ASSERT_TRUE(Open(second, {.width = 800, .height = 600, .keep_resolution = false}));
  EXPECT_EQ(second.Receive().substr(24, 4), std::string("\x05\0\x04\0", 4));
  second.link->Close();
  ASSERT_TRUE(OnlyTheFirstIsLeft());
  EXPECT_EQ(width(), 1280u);
  first.link->Close();
  EXPECT_TRUE(Eventually([&width] { return width() == 1920u; }));
}

TEST_F(ControllerTest, WhoComesWhileALostScreensSessionsEndGetsANewOne) {
  Start();
  TestViewer first, second;
  ASSERT_TRUE(Open(first));
  ScreenMgr::Instance()->Stop();  // as when the next user's display cannot be reached
  ASSERT_TRUE(Open(second));
  EXPECT_FALSE(ScreenMgr::Instance()->stopped());
  first.link->Close();
  ASSERT_TRUE(AllGone({&first}));
  EXPECT_FALSE(ScreenMgr::Instance()->stopped());
}

TEST_F(SessionPartsTest, PartsWorkFromStartToEnd) {
  Start(AllParts());
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer, {.features = kAllFeatures}));
  EXPECT_EQ(diary_.Take(),
            "+input +media +data +clipboard +files +drag_drop +transfers "
            ">data >input >media >clipboard >files >drag_drop >transfers");
  Introduce(viewer);
  EXPECT_TRUE(Eventually([this] { return *data_->sent_ >= 2; }));  // monitors and status
  controller_->StopEnvMgr(0);
  EXPECT_TRUE(Eventually([this] { return back_end_->Reports(PROGRESS_STOP) == 1; }));
  EXPECT_EQ(diary_.Take(), "<clipboard <transfers <drag_drop <input <media <data <files");
}

TEST_F(SessionPartsTest, FailureOfAnyPartEndsThatSessionOnly) {
  Start(AllParts());
  TestViewer other;
  ASSERT_TRUE(Open(other));
  for (const char* part : {"+input", "+media", "+data", "+clipboard", "+files", "+drag_drop",
                           ">data", ">input", ">media", ">files"}) {
    diary_.Take();
    script_.fails = part;
    TestViewer viewer;
    ASSERT_TRUE(Open(viewer, {.features = kAllFeatures})) << part;
    EXPECT_TRUE(AllGone({&viewer})) << part;
    ASSERT_TRUE(OnlyTheFirstIsLeft()) << part;
    EXPECT_EQ(diary_.Count("+input"), part == std::string("+input") ? 1 : diary_.Count("<input"));
    script_.fails = "";
    Send(other, {.type = CMD_KEEP_ALIVE});
    Receive(other, CMD_KEEP_ALIVE);
  }
}

TEST_F(SessionPartsTest, CommandsReachTheirParts) {
  Start(AllParts());
  TestViewer viewer, other;
  const std::string json = R"({"multiVideoType":true,"ppConfig":0})";
  ASSERT_TRUE(Open(viewer, {.features = kAllFeatures, .json = json}));
  ASSERT_TRUE(Open(other, {.json = json}));
  Introduce(viewer);
  ASSERT_TRUE(Eventually([this] { return controller_->GetFirstSession()->rights_known_.load(); }));
  const struct {
    CommandMsg command;
    const char* calls;  // both sessions' parts write here
  } cases[] = {
      {{.type = CMD_TRANSFER_CONFIG}, "event21.0"},
      {{.type = CMD_CURSOR_BLENDING, .wparam = 9}, "event12.1 event12.1"},
      {{.type = CMD_CLIENT_REQUEST, .wparam = 10, .lparam = 0x22}, "locks101"},
      {{.type = CMD_CLIENT_REQUEST, .wparam = 10}, ""},
      {{.type = CMD_CLIENT_REQUEST, .wparam = 11, .lparam = 2}, "event44.0 event44.0"},
      {{.type = CMD_CLIENT_REQUEST, .wparam = 11, .lparam = 3}, ""},
      {{.type = CMD_CLIENT_REQUEST, .wparam = 11, .lparam = 5}, ""},
  };
  diary_.Take();
  for (const auto& c : cases) {
    Send(viewer, c.command);
    Send(viewer, {.type = CMD_KEEP_ALIVE});
    Receive(viewer, CMD_KEEP_ALIVE);  // commands are carried out one after the other
    EXPECT_EQ(diary_.Take(), c.calls) << c.command.type << " " << c.command.lparam;
  }

  Send(viewer, {.type = CMD_FRAME_RATE, .wparam = 25, .lparam = 12});
  Send(viewer, {.type = CMD_CURSOR_BLENDING_CAP});
  EXPECT_EQ(Receive(viewer, CMD_CURSOR_BLENDING_CAP).wparam, 1u);
  controller_->ForSession(0, [](CEnvironmentMgr& session) {
    EXPECT_EQ(session.env()->GetVideoCfg(0).fps, 12) << session.handle();
  });
  Send(viewer, {.type = CMD_HOTSWAP});
  EXPECT_EQ(Receive(viewer, CMD_HOTSWAP).data[7], '\x83');
  Send(viewer, {.type = CMD_SET_ACTIVE_DISPLAY, .wparam = 2});
  EXPECT_EQ(Receive(viewer, CMD_SET_ACTIVE_DISPLAY).wparam, 2u);

  Send(viewer, {.type = CMD_CLIENT_REQUEST, .wparam = CLIENT_REQ_DISPLAY, .lparam = 1});
  EXPECT_TRUE(Eventually([this] { return diary_.Count("event3.0") == 2; }));
  diary_.Take();
  controller_->NotifySwitchMonitor();  // the screen has changed, not a viewer's choice
  EXPECT_TRUE(Eventually([this] { return diary_.Count("event3.0") == 2; }));

  controller_->RequestSyncKeyboardLocks();
  EXPECT_EQ(Receive(viewer, CMD_HOST_REQUEST).wparam, 8u);
}

TEST_F(SessionPartsTest, PictureFollowsAScreenThatChangesWhileTheSessionBegins) {
  ControllerSetup setup = AllParts();
  setup.parts.data = [this](const SessionContext&) {
    controller_->NotifySwitchMonitor();
    return Make<TestData>("data");
  };
  Start(std::move(setup));
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer, {.features = kAllFeatures}));
  EXPECT_EQ(diary_.Count("event3.0"), 1);
}

TEST_F(SessionPartsTest, EndedSessionLeavesTheGpuToTheNext) {
  struct Media : TestMedia {
    using TestMedia::TestMedia;
    EncoderChoice encoder{true};
  };
  Registry& registry = Registry::Instance();
  registry.WriteInt("EnableHardwareAcceleration", 1);
  registry.WriteInt("ForceHwVAAPI", 1);
  ControllerSetup setup;
  setup.parts.media = [this](const SessionContext& context) {
    return Make<Media>("media", context.session);
  };
  Start(std::move(setup));
  const auto encoding = [&registry] { return registry.ReadInt("HardwareAccelerationRunState"); };
  for (int session = 0; session < 2; ++session) {
    TestViewer viewer;
    ASSERT_TRUE(Open(viewer));
    EXPECT_EQ(encoding(), 1);
    controller_->StopEnvMgr(0);
    EXPECT_TRUE(Eventually([&] { return encoding() == 0; }));
  }
}

TEST_F(SessionPartsTest, PermissionsOfTheBackEndTakeEffect) {
  Start(AllParts());
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer, {.features = kAllFeatures}));
  const auto env = controller_->GetFirstSession();
  diary_.Take();
  back_end_->commands = {{"aggregate_permission", "40002"}};  // the clipboard, viewer to host
  Introduce(viewer);
  EXPECT_EQ(Receive(viewer, CMD_CLIPBOARD_SYNC_STATUS).wparam, 1u);
  EXPECT_EQ(Receive(viewer, CMD_REMOTE_CONTROL_STATUS).wparam, 0u);
  EXPECT_EQ(Receive(viewer, CMD_FILE_TRANSFER_CONTROL).wparam, 0u);
  EXPECT_EQ(Receive(viewer, CMD_CLIPBOARD_SYNC_CONTROL).wparam, 1u);
  EXPECT_EQ(diary_.Take(), "directions4 release");
  EXPECT_FALSE(controller_->IsRemoteControlEnabledForAll());
  Registry::Instance().WriteBool("BlankScreen", true);  // somebody else has hidden it
  for (const bool others_control : {true, false}) {     // it may only watch
    ScreenMgr::Instance()->SetRemoteControl(99, others_control);
    Send(viewer, {.type = CMD_CLIENT_REQUEST, .wparam = CLIENT_REQ_BLANK_SCREEN, .lparam = 0});
    Send(viewer, {.type = CMD_CLIENT_REQUEST, .wparam = CLIENT_REQ_LOCK_INPUT, .lparam = 1});
    Send(viewer, {.type = CMD_KEEP_ALIVE});
    Receive(viewer, CMD_KEEP_ALIVE);
    EXPECT_EQ(Registry::Instance().ReadBool("BlankScreen"), others_control);
    EXPECT_FALSE(Registry::Instance().ReadBool("LockKBMS"));
  }
  // A display that comes back grants nothing.
  controller_->ForSession(0,
                          [](CEnvironmentMgr& session) { session.UpdateFileTransferStatus(true); });
  EXPECT_FALSE(env->file_transfer_allowed_);

  Deliver("refused", 0xFD, "");
  Deliver("refused drag", 0xF7, "");
  EXPECT_TRUE(std::filesystem::is_empty(data_->dir_.path()));
  SessionPermission permission;
  permission.SetFromHex("40082");
  controller_->ApplyPermission(0, permission);
  Deliver("content", 0xFD, "");
  EXPECT_EQ(diary_.Take(), "directions4 paste:content");
  ObjEvent send = {.type = EVENT_SEND_CLIPBOARD};
  session_->PostEvent(&send, false);
  EXPECT_EQ(diary_.Take(), "");
  env->clipboard_downstream_allowed_ = true;
  session_->PostEvent(&send, false);
  EXPECT_EQ(diary_.Take(), "offer2");
  for (const bool control : {false, true}) {
    for (const bool files : {false, true}) {
      env->remote_control_ = control;
      env->file_transfer_allowed_ = files;
      Deliver("../outside", 0xF7, "");
      Deliver("drag", 0xF7, "");
      EXPECT_EQ(diary_.Take(), control && files ? "drag" : "");
    }
  }
  EXPECT_TRUE(std::filesystem::is_empty(data_->dir_.path()));
}

TEST_F(SessionPartsTest, WhatAViewerDoesAtTheDesktopWaitsForHisRights) {
  Start(AllParts());
  Registry& settings = Registry::Instance();
  for (const char* permission : {"1", "80"}) {
    const bool control = permission == std::string("80");
    back_end_->commands = {{"aggregate_permission", permission}};
    back_end_->Hang(true);
    TestViewer viewer;
    ASSERT_TRUE(Open(viewer, {.json = R"({"uuid":"v1"})"}));  // so he need not be asked
    const auto env = controller_->GetFirstSession();
    for (const uint32_t on : {0, 1}) {
      Send(viewer, {.type = CMD_CLIENT_REQUEST, .wparam = CLIENT_REQ_LOCK_INPUT, .lparam = on});
      Send(viewer, {.type = CMD_CLIENT_REQUEST, .wparam = CLIENT_REQ_BLANK_SCREEN, .lparam = on});
    }
    Send(viewer,
         {.type = CMD_CLIENT_REQUEST, .wparam = CLIENT_REQ_SYNC_KEYBOARD_LOCK, .lparam = 2});
    Send(viewer, {.type = CMD_KEEP_ALIVE});
    Receive(viewer, CMD_KEEP_ALIVE);
    EXPECT_FALSE(env->rights_known_ || settings.ReadBool("LockKBMS"));
    EXPECT_EQ(diary_.Count("locks100"), 0);
    back_end_->Hang(false);
    ASSERT_TRUE(Eventually([&] { return env->rights_known_.load(); }));
    EXPECT_EQ(env->remote_control_, control);
    EXPECT_EQ(settings.ReadBool("LockKBMS"), control);
    EXPECT_EQ(settings.ReadBool("BlankScreen"), control);
    EXPECT_EQ(diary_.Count("locks100"), control ? 1 : 0);
    viewer.link->Close();
    ASSERT_TRUE(Eventually([this] { return !controller_->GetFirstSession(); }));
  }
}

TEST_F(SessionPartsTest, ALateAnswerHoldsUpNoViewerAndStillGivesHisRights) {
  Start(AllParts());
  Registry& settings = Registry::Instance();
  back_end_->commands = {{"aggregate_permission", "1"}};  // files, no control
  back_end_->Hang(true);
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer, {.json = R"({"uuid":"v1"})"}));
  ScreenMgr::Instance()->SetRemoteControl(99, false);  // another one, who may only watch
  settings.WriteBool("BlankScreen", true);             // as the team wants it
  for (const uint32_t request : {CLIENT_REQ_BLANK_SCREEN, CLIENT_REQ_LOCK_INPUT})
    Send(viewer, {.type = CMD_CLIENT_REQUEST, .wparam = request, .lparam = 1});
  const auto env = controller_->GetFirstSession();
  ASSERT_TRUE(Eventually([&] { return env->rights_known_.load(); }));
  EXPECT_TRUE(env->remote_control_ && settings.ReadBool("LockKBMS"));
  EXPECT_TRUE(ScreenMgr::Instance()->IsRemoteControlled());
  back_end_->Hang(false);
  EXPECT_TRUE(Eventually([&] { return env->file_transfer_allowed_ && env->rights_known_; }));
  EXPECT_FALSE(env->remote_control_ || settings.ReadBool("LockKBMS"));
  EXPECT_TRUE(settings.ReadBool("BlankScreen"));
}

TEST_F(SessionPartsTest, AViewerWhoReadsNothingKeepsNoRight) {
  Start(AllParts());
  ToldViewer viewer;
  ASSERT_TRUE(Open(viewer, {.features = kAllFeatures}));
  Introduce(viewer);
  viewer.StopReading();
  controller_->ForSession(
      0, [](CEnvironmentMgr& session) { session.UpdateFileTransferStatus(false); });
  const auto told = std::async([this] { controller_->ApplyPermission(0, {}); });
  EXPECT_TRUE(Eventually([this] { return diary_.Count("release") == 1; }));
  EXPECT_TRUE(viewer.link->IsConnected());
  controller_->DisconnectAll(DISCONNECT_BY_USER);
  EXPECT_TRUE(AllGone({&viewer}));
}

TEST_F(SessionPartsTest, ADesktopThatHangsKeepsNoViewer) {
  Start(AllParts());
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer, {.features = kAllFeatures}));
  const auto env = controller_->GetFirstSession();
  SessionPermission all;
  all.SetFromHex("FFFFF");
  controller_->ApplyPermission(0, all);
  std::promise<void> recovered;
  script_.release = [desktop = recovered.get_future().share()] { desktop.wait(); };
  const auto applied = std::async([this] { controller_->ApplyPermission(0, {}); });
  EXPECT_TRUE(Eventually([this] { return diary_.Count("release") == 1; }));
  EXPECT_FALSE(env->file_transfer_allowed_ || env->clipboard_sync_);
  controller_->DisconnectAll(DISCONNECT_BY_USER);
  EXPECT_TRUE(AllGone({&viewer}));
  recovered.set_value();
}

TEST_F(SessionPartsTest, SlowViewersLeaveThePoolToOthersWhenTheDesktopUserChanges) {
  Start(AllParts());
  ToldViewer viewers[2];
  for (ToldViewer& viewer : viewers) ASSERT_TRUE(Open(viewer, {.features = kAllFeatures}));
  SessionPermission files;
  files.SetFromHex("1");
  controller_->ApplyPermission(0, files);
  for (ToldViewer& viewer : viewers) viewer.StopReading();
  for (const bool in_reach : {false, true}) {
    controller_->ForSession(
        0, [&](CEnvironmentMgr& session) { session.UpdateFileTransferStatus(in_reach); });
  }
  const auto served = std::make_shared<std::atomic<bool>>(false);
  boost::asio::post(pool_->context(), [served] { *served = true; });
  EXPECT_TRUE(Eventually([&] { return served->load(); }));
  for (ToldViewer& viewer : viewers) viewer.link->Close();
}

TEST_F(SessionPartsTest, TheBackEndMayAnswerBeforeAllPartsRun) {
  Start(AllParts());
  SessionPermission files;
  files.SetFromHex("1");
  script_.meanwhile = [&] { controller_->ApplyPermission(0, files); };
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer, {.features = kAllFeatures}));
  constexpr uint32_t kWaiting = 4, kNobodyLoggedIn = 5;
  EXPECT_EQ(Receive(viewer, CMD_FILE_TRANSFER_STATUS).lparam, kWaiting);
  EXPECT_EQ(Receive(viewer, CMD_FILE_TRANSFER_STATUS).lparam, kNobodyLoggedIn);
}

TEST_F(SessionPartsTest, AnswersRequestsForFileChannels) {
  Start(AllParts());
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer, {.features = kAllFeatures}));
  const int64_t id = Introduce(viewer);
  diary_.Take();
  RequestFile(viewer, R"({"request":"newSession","type":"FileOp","quicVersion":2})");
  const std::string answer =
      R"({"relay_info":{"fqdn":"localhost","ip_addr":"","type":"fileop","relay_key_qmc":"RV",)"
      R"("port":443},"request":"newSession"})";
  std::string header;
  PutLe(header, answer.size(), 8);
  EXPECT_EQ(viewer.Receive(TLV_FILE), header + answer);
  EXPECT_EQ(links_->backend.relay_wanted, "fileop0");
  links_->channel_starts = false;
  RequestFile(viewer, R"({"request":"newSession"})");
  EXPECT_EQ(viewer.Receive(TLV_FILE).substr(8), "{}");
  diary_.Take();

  const std::string close = R"({"request":"closeFile","fileID":"7"})";
  RequestFile(viewer, R"({"request":"newSession","type":"file\r\nSST: x"})");
  RequestFile(viewer, "{}");
  RequestFile(viewer, std::string(100000, '['));
  RequestFile(viewer, close);
  EXPECT_TRUE(Eventually([&] { return diary_.Count("action0:" + close) == 1; }));
  EXPECT_TRUE(controller_->AddRemoteFTCRequest(id, 3, "x", nullptr, 0));
  EXPECT_FALSE(controller_->AddRemoteFTCRequest(0, 3, "x", nullptr, 0));
  EXPECT_FALSE(controller_->AddRemoteFTCRequest(id, 3, R"({"request":"usbData"})", nullptr, 0));
  EXPECT_EQ(diary_.Take(), "action0:" + close + " action3:x");
}

TEST_F(SessionPartsTest, ARequestMayTakeLongerThanItsSession) {
  Start(AllParts());
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer));
  Introduce(viewer);
  std::promise<void> written;
  script_.meanwhile = [disk = written.get_future().share()] { disk.wait(); };
  const std::string close = R"({"request":"closeFile","fileID":"7"})";
  RequestFile(viewer, close);
  ASSERT_TRUE(Eventually([&] { return diary_.Count("action0:" + close) == 1; }));
  const std::weak_ptr<CEnvData> session = controller_->GetFirstSession();
  const uint32_t handle = session.lock()->session_->handle();
  viewer.link->Close();
  EXPECT_TRUE(Eventually([&] { return SessionMgr::Instance().GetSession(handle) == nullptr; }));
  written.set_value();
  EXPECT_TRUE(Eventually([&] { return session.expired(); }));
  EXPECT_FALSE(controller_->Stop()) << "a thread was left behind";
  controller_.reset();
}

TEST_F(ControllerTest, HangingBackEndHoldsNobodyUp) {
  Start();
  ToldViewer one, two, three;
  ASSERT_TRUE(Open(one));
  Introduce(one);
  ASSERT_TRUE(Open(two));
  back_end_->Hang(true);
  CommandMsg answer = {.type = CMD_CLIENT_INFO};
  answer.set_text("v2");
  Send(two, answer);  // its start hangs
  ASSERT_TRUE(Eventually([this] { return back_end_->Reports(PROGRESS_START) == 2; }));
  Send(two, {.type = CMD_KEEP_ALIVE});
  Receive(two, CMD_KEEP_ALIVE);
  one.link->Close();  // its end hangs
  ASSERT_TRUE(Eventually([this] { return back_end_->Reports(PROGRESS_STOP) == 1; }));

  ASSERT_TRUE(Open(three));
  Send(three, {.type = CMD_KEEP_ALIVE});
  Receive(three, CMD_KEEP_ALIVE);
  controller_->DisconnectAll(DISCONNECT_BY_USER);
  EXPECT_TRUE(AllGone({&two, &three}));
  EXPECT_EQ(three.reason(), DISCONNECT_BY_USER);
}

TEST_F(ControllerTest, AFloodOfWishesDelaysNoEnd) {
  CObjMgr::Instance().SetPassInterval(300ms);  // as in the service
  Start();
  TestViewer viewer;
  ASSERT_TRUE(Open(viewer));
  for (uint32_t i = 0; i < 500; ++i) {
    Send(viewer, {.type = CMD_CLIENT_REQUEST, .wparam = CLIENT_REQ_BLANK_SCREEN, .lparam = i % 2});
    Send(viewer, {.type = CMD_CURSOR_BLENDING_CAP});
  }
  Send(viewer, {.type = CMD_DISCONNECT});
  EXPECT_TRUE(AllGone({&viewer}));
}

TEST_F(ControllerTest, EndsWhatTheBackEndNames) {
  Start();
  ToldViewer one, two;
  ASSERT_TRUE(Open(one));
  const int64_t id = Introduce(one);
  ASSERT_TRUE(Open(two));
  Introduce(two, "v2");
  const auto second = controller_->GetFirstSession();
  controller_->DisconnectSessions({0, 77, id}, DISCONNECT_BY_BACKEND);
  EXPECT_TRUE(AllGone({&one}));
  EXPECT_EQ(one.reason(), DISCONNECT_BY_BACKEND);
  EXPECT_TRUE(two.link->IsConnected());
  EXPECT_TRUE(controller_->GetFirstSession()->primary_);
  controller_->EndSessions(SessionKind::Remote);
  EXPECT_TRUE(AllGone({&two}));
  EXPECT_EQ(two.reason(), DISCONNECT_TIME_IS_UP);
}

TEST_F(ControllerTest, AViewerWhoComesBackNeedsNoFurtherPlace) {
  SessionMgr::Instance().remote_limit_ = 1;
  Start();
  TestViewer lost_at_once, lost_later, back, other;
  const std::string json = R"({"qlid":"ann@b.c","uuid":"V1"})";
  ASSERT_TRUE(Open(lost_at_once, {.json = json}));
  ASSERT_TRUE(Open(lost_later, {.json = json}));
  EXPECT_TRUE(AllGone({&lost_at_once}));
  Introduce(lost_later, "V1");
  EXPECT_FALSE(Open(other, {.json = R"({"qlid":"ann@b.c","uuid":"v2"})"}));
  EXPECT_EQ(other.Receive()[4], AUTH_LIMIT);
  const std::string several = R"({"qlid":"ann@b.c","uuid":"V1","multiVideoStream":true})";
  ASSERT_TRUE(Open(back, {.json = several}));
  EXPECT_TRUE(AllGone({&lost_later}));
  EXPECT_TRUE(back.link->IsConnected());
}

TEST_F(ControllerTest, AViewerWhoComesBackForMoreThanTheScreenAllowsKeepsHisSession) {
  Start();
  TestViewer first, other, back;
  ASSERT_TRUE(Open(first, {.json = R"({"qlid":"ann@b.c","uuid":"V1"})"}));
  ASSERT_TRUE(Open(other, {.json = R"({"qlid":"bob@b.c","uuid":"V2"})"}));
  const std::string several = R"({"qlid":"ann@b.c","uuid":"V1","multiVideoStream":true})";
  EXPECT_FALSE(Open(back, {.json = several}));
  EXPECT_EQ(back.Receive()[4], AUTH_LIMIT);
  Send(first, {.type = CMD_KEEP_ALIVE});
  Receive(first, CMD_KEEP_ALIVE);
}

TEST_F(ControllerTest, AViewerWhoComesBackReplacesASessionThatOnlyBegins) {
  Start();
  TestViewer first, back;
  const TestViewer::Wishes wishes = {.json = R"({"qlid":"ann@b.c","uuid":"V1"})"};
  ASSERT_EQ(controller_->admission().Admit(first.stream, TestViewer::RemoteRequest(wishes)),
            AUTH_OK);
  auto opened = std::async([&] { return Open(back, wishes); });
  EXPECT_EQ(opened.wait_for(500ms), std::future_status::timeout);
  controller_->RunRemoteSession(first.stream);
  EXPECT_TRUE(opened.get());
  EXPECT_TRUE(AllGone({&first}));
  EXPECT_TRUE(back.link->IsConnected());
}

TEST_F(ControllerTest, StoppedControllerStartsNothing) {
  Start();
  TestViewer viewer;
  ASSERT_EQ(controller_->admission().Admit(viewer.stream, TestViewer::RemoteRequest({})), AUTH_OK);
  EXPECT_TRUE(controller_->Stop());
  controller_->RunRemoteSession(viewer.stream);
  EXPECT_TRUE(AllGone({&viewer}));
  EXPECT_EQ(SessionAdmission::Get(), nullptr);
}

/// Viewers that leave at any moment, politely or not, while the controller talks to all.
TEST_F(SessionPartsTest, ViewersComeAndGo) {
  several_ = true;
  Start(AllParts());
  std::atomic<bool> done = false;
  std::thread bystander([&] {
    while (!done) {
      controller_->PostToAll(EVENT_SEND_STATUS);
      controller_->NotifySwitchMonitor();
      controller_->RequestSyncKeyboardLocks();
      controller_->ApplyPermission(0, {});
      std::this_thread::sleep_for(1ms);
    }
  });
  std::vector<std::thread> viewers;
  for (int i = 0; i < 2; ++i) {
    viewers.emplace_back([i] {
      for (int round = 0; round < 12; ++round) {
        TestViewer viewer;
        std::thread leaving;
        if (round % 4 == 3) {
          leaving = std::thread([&viewer, round] {
            std::this_thread::sleep_for(round * 10ms);
            viewer.link->Close();
          });
        }
        if (Open(viewer, {.features = kAllFeatures}) && round % 4 != 3) {
          Introduce(viewer, "v" + std::to_string(i) + std::to_string(round));
          Send(viewer, {.type = CMD_FRAME_RATE, .wparam = 20, .lparam = 20});
          Send(viewer, {.type = CMD_SEND_ICON_START});
          if (round % 4 == 0) Send(viewer, {.type = CMD_DISCONNECT});
          if (round % 4 == 1) viewer.link->Close();
        }
        if (leaving.joinable()) leaving.join();
      }
    });
  }
  for (auto& viewer : viewers) viewer.join();
  done = true;
  bystander.join();
  EXPECT_TRUE(controller_->Stop());
  EXPECT_EQ(controller_->GetFirstSession(), nullptr);
  EXPECT_EQ(diary_.Count("+input"), diary_.Count("<input"));
}

}  // namespace
