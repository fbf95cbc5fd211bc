// The clipboard between a viewer's items and real programs on a real X server.
#include "clipboard/clipboard.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <sstream>
#include <thread>

#include "base/byte_reader.h"
#include "base/process.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "capture/testing/x_server.h"
#include "capture/xcb.h"
#include "clipboard/file_uri.h"
#include "clipboard/x_events.h"
#include "datachannel/item_channel.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr size_t kDataOffset = 136;

/// Runs xclip on the clipboard.
std::string Xclip(std::vector<std::string> arguments, const std::string& input = "") {
  arguments.insert(arguments.begin(), {"-selection", "clipboard"});
  const UniqueFd in = MemoryFile(input), out = MemoryFile("");
  const pid_t pid = Spawn("xclip", arguments, {in.get(), out.get(), out.get()});
  int status = 1;
  waitpid(pid, &status, 0);
  if (status != 0) return "";
  std::ifstream file("/proc/self/fd/" + std::to_string(out.get()));
  std::ostringstream text;
  text << file.rdbuf();
  return text.str();
}

xcb_window_t ClipboardOwner(std::string* name = nullptr) {
  Xcb xcb;
  xcb.connect();
  const xcb_window_t owner = xcb.get_selection_owner(xcb.intern_atom("CLIPBOARD", true));
  if (name) *name = xcb.get_window_name(owner);
  return owner;
}

/// Leaves a process behind, which ends when another program copies.
void Copy(const std::string& text) {
  const xcb_window_t before = ClipboardOwner();
  Xclip({"-i"}, text);
  EXPECT_TRUE(Eventually([&] { return ClipboardOwner() != before; }));
}

class ClipboardTest : public testing::Test {
 protected:
  std::string Send() {
    const std::string path = clipboard_.WriteSendFile();
    if (path.empty()) return "";
    std::ostringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    std::filesystem::remove(path);
    return bytes.str();
  }
  bool Receive(const std::string& data, uint32_t kind = ITEM_CLIPBOARD, uint32_t type = 0,
               uint16_t system = 0, size_t missing = 0) {
    std::string part("1.0");
    part.resize(12);
    PutLe(part, type, 4);
    PutLe(part, system, 2);
    part.resize(68);
    PutLe(part, data.size() + missing, 4);
    const std::string path = directory_.path() + "/ClipboardRecv.dat";
    std::ofstream(path, std::ios::binary)
        << ItemHeader(static_cast<ItemFileKind>(kind), 0) << part << data;
    return clipboard_.ApplyRecvFile(path);
  }
  bool Owning() {
    std::string name;
    ClipboardOwner(&name);
    return name == "Quillmere clipboard";
  }

  std::unique_ptr<XServer> server_ = XServer::Virtual(64, 64);
  TestDir directory_;
  Clipboard clipboard_;
};

TEST_F(ClipboardTest, CopiedTextIsSent) {
  EXPECT_EQ(Send(), "") << "nobody has copied anything";
  const std::string most(262144, 'x');
  const struct {
    std::string copied, sent;
  } cases[] = {
      {"Grüße,\n\"world\"", "Grüße,\n\"world\""},
      {"abc\xff\x64\x65", "abc"},
      {most, most},
      {most + "y", most},
      {most.substr(1) + "€", most.substr(1)},
  };
  for (const auto& [copied, sent] : cases) {
    Copy(copied);
    const std::string item = Send();
    ASSERT_GT(item.size(), kDataOffset);
    EXPECT_EQ(item.substr(kDataOffset), sent + '\0');
    std::string header = ItemHeader(ITEM_CLIPBOARD, static_cast<uint32_t>(73 + sent.size())) +
                         std::string("1.0\0\0\0\0\0\0\0\0\0\0\0\0\0\3", 17);
    header.resize(kDataOffset - 4);
    PutLe(header, sent.size() + 1, 4);
    EXPECT_EQ(item.substr(0, kDataOffset), header);
  }
}

TEST_F(ClipboardTest, ReceivedTextIsPasted) {
  ASSERT_TRUE(Receive(std::string("Grüße\0", 8)));
  ASSERT_TRUE(Eventually([&] { return Owning(); }));
  EXPECT_EQ(Xclip({"-o"}), "Grüße");
  EXPECT_EQ(Xclip({"-o", "-t", "STRING"}), "Grüße");
  EXPECT_EQ(Xclip({"-o", "-t", "TARGETS"}), "DELETE\nINCR\nTARGETS\nUTF8_STRING\nSTRING\n");
  EXPECT_EQ(Send(), "") << "a viewer's text went back";

  // Nothing of these is applied.
  EXPECT_FALSE(Receive("x", ITEM_CHAT));
  EXPECT_FALSE(Receive("x", ITEM_CLIPBOARD, 1));
  EXPECT_FALSE(Receive("x", ITEM_CLIPBOARD, 0, 4));
  EXPECT_FALSE(Receive("x", ITEM_CLIPBOARD, 0, 0, 1));
  EXPECT_EQ(Xclip({"-o"}), "Grüße");

  // Too long for one request, twice, since the second one must not meet leavings of the first.
  std::string text;
  while (text.size() < 20 << 20) text += std::to_string(text.size()) + ' ';
  ASSERT_TRUE(Receive(text));
  ASSERT_TRUE(Eventually([&] { return Owning(); }));
  EXPECT_TRUE(Xclip({"-o"}) == text);
  EXPECT_TRUE(Xclip({"-o"}) == text);
  const auto start = Clock::now();
  clipboard_.StopSelectionOwner();
  EXPECT_LT(Clock::now() - start, 500ms);
  EXPECT_EQ(Xclip({"-o"}), "");
}

TEST_F(ClipboardTest, CopiedFilesAreOffered) {
  clipboard_.SetClipboardDataFromFileCopy({"/a b", "/C# x?", "/100%\n"});
  ASSERT_TRUE(Eventually([&] { return Owning(); }));
  const std::string list = "file:///a b\nfile:///C%23 x%3F\nfile:///100%25%0A";
  EXPECT_EQ(Xclip({"-o", "-t", "text/uri-list"}), list);
  EXPECT_EQ(Xclip({"-o", "-t", "x-special/gnome-copied-files"}), "copy\n" + list);
  EXPECT_EQ(Xclip({"-o"}), "") << "offers them as text";
  ASSERT_TRUE(Receive("newer"));
  ASSERT_TRUE(Eventually([&] { return Xclip({"-o"}) == "newer"; }));
  clipboard_.StopFileCopy();
  EXPECT_EQ(Xclip({"-o"}), "newer");
}

/// A clipboard manager that finds no owner brings back an older text.
TEST_F(ClipboardTest, ANewerTextLeavesNoMomentWithoutOwner) {
  Xcb manager;
  const auto connection = manager.connect();
  manager.query_xfixes_version();
  xcb_xfixes_select_selection_input(connection.get(), manager.get_root_window(),
                                    manager.intern_atom("CLIPBOARD", true),
                                    XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_WINDOW_DESTROY |
                                        XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_CLIENT_CLOSE);
  for (const char* text : {"older", "newer"}) {
    ASSERT_TRUE(Receive(text));
    EXPECT_EQ(Xclip({"-o"}), text);
  }
  manager.sync();
  EXPECT_FALSE(manager.poll_for_event());
  clipboard_.StopSelectionOwner();
  EXPECT_TRUE(WaitForXEvent(manager, Clock::now() + 2s));
}

/// Programs may wait for ever.
TEST_F(ClipboardTest, WhoAsksLastIsAnsweredToo) {
  Xcb program;
  const auto connection = program.connect();
  const auto window = program.create_window("program", 0, nullptr);
  const auto selection = program.intern_atom("CLIPBOARD", true);
  for (int i = 0; i < 20; ++i) {
    ASSERT_TRUE(Receive("text"));
    ASSERT_TRUE(Eventually([&] { return Owning(); }));
    xcb_convert_selection(connection.get(), window, selection, XCB_ATOM_STRING, XCB_ATOM_STRING,
                          XCB_CURRENT_TIME);
    program.flush();
    clipboard_.StopSelectionOwner();
    ASSERT_TRUE(WaitForXEvent(program, Clock::now() + 2s));
  }
}

TEST_F(ClipboardTest, TheUsersOwnClipboardStays) {
  ASSERT_TRUE(Receive("viewer"));
  ASSERT_TRUE(Eventually([&] { return Owning(); }));
  Copy("user");
  clipboard_.StopSelectionOwner();
  EXPECT_EQ(Xclip({"-o"}), "user");
}

TEST_F(ClipboardTest, AHugeSelectionIsCutForTheViewerOnly) {
  const std::string huge(2 << 20, 'x');
  Copy(huge);
  const auto start = Clock::now();
  EXPECT_EQ(Send().size(), kDataOffset + 262144 + 1);
  EXPECT_LT(Clock::now() - start, 3s);
  EXPECT_EQ(Xclip({"-o"}).size(), huge.size()) << "the user has lost it";
}

TEST_F(ClipboardTest, AllCopiedFilesAreReadOrNone) {
  std::string list;
  for (int i = 0; i < 50'000; ++i) list += "file:///home/anna/" + std::to_string(i) + "\r\n";
  Copy(list);
  Send();
  EXPECT_EQ(clipboard_.TakeCopiedFiles().size(), 50'000u);
  Copy(list + "file:///" + std::string(kLongestFileList, 'x'));
  Send();
  EXPECT_EQ(clipboard_.TakeCopiedFiles().size(), 0u);
}

TEST_F(ClipboardTest, AnOwnerThatNeverAnswersIsGivenUp) {
  Xcb owner;
  owner.connect();
  const auto window = owner.create_window("silent", 0, nullptr);
  ASSERT_TRUE(owner.set_selection_owner(window, owner.intern_atom("CLIPBOARD", true), 0));
  const auto start = Clock::now();
  EXPECT_EQ(Send(), "");
  EXPECT_LT(Clock::now() - start, 3s);
}

TEST_F(ClipboardTest, AServerThatHangsIsGivenUp) {
  Xcb owner;
  owner.connect();
  const auto window = owner.create_window("silent", 0, nullptr);
  ASSERT_TRUE(owner.set_selection_owner(window, owner.intern_atom("CLIPBOARD", true), 0));
  auto sent = std::async(std::launch::async, [this] { return Send(); });
  std::this_thread::sleep_for(500ms);  // it waits for the owner by now
  server_->Freeze();
  const auto state = sent.wait_for(10s);
  server_.reset();
  EXPECT_EQ(state, std::future_status::ready);
  EXPECT_EQ(sent.get(), "");
}

TEST_F(ClipboardTest, EndsWithItsServer) {
  ASSERT_TRUE(Receive("text"));
  ASSERT_TRUE(Eventually([&] { return Owning(); }));
  server_->Kill();
  const auto start = Clock::now();
  clipboard_.StopSelectionOwner();
  EXPECT_EQ(Send(), "");
  EXPECT_LT(Clock::now() - start, 1s);
}

TEST(FileUri, ReadsWhatFileManagersWrite) {
  EXPECT_EQ(ParseUriList("file:///tmp/a%20b.txt\r\nfile:///c++.txt\nhttp://x/\r\nfile:///50%"),
            (std::vector<std::string>{"/tmp/a b.txt", "/c++.txt", "/50%"}));
  EXPECT_EQ(UrlDecode("%41%4g%zz%00%"), "A%4g%zz%00%");
}

}  // namespace
