#include "files/file_mgr.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <map>
#include <thread>

#include "base/identity.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "datachannel/testing/viewer_end.h"
#include "files/file_index_table.h"

namespace {

namespace fs = std::filesystem;
using testing::IsSupersetOf;
using testing::Key;
using testing::UnorderedElementsAre;

constexpr uint32_t kRequestId = 7;
constexpr size_t kContent = 70;  // of an item file, behind what all have

/// What INFO.DAT says of a file.
struct Shown {
  uint16_t index = 0;
  uint32_t attributes = 0;
  uint64_t size = 0;
  uint64_t modified = 0;
  uint16_t icon = 0;
};

/// A viewer that browses as the account "daemon". Beside it are files of "games" and of root.
class FileMgrTest : public testing::Test {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    TestRuntimeDir();
    user_ = *UserAccount::Find("daemon");
    fs::permissions(dir_.path(), fs::perms(0755));
    root_ = dir_.path() + "/user's";
    MakeDir(root_);
    items_->push = [this](const std::string& path, auto progress) {
      pushed_.push_back(ReadFile(path));
      fs::remove(path);
      if (progress) *progress = 100;
    };
    browser_ = std::make_unique<CFileMgr>(viewer_.send_stream, items_);
    ASSERT_TRUE(browser_->InitWithUser(user_.name, false));
  }

  void MakeDir(const std::string& path) {
    fs::create_directory(path);
    ASSERT_EQ(chown(path.c_str(), user_.uid, user_.gid), 0);
  }
  void MakeFile(const std::string& path, const char* owner = "daemon", mode_t mode = 0600) {
    WriteFile(path, "12345");
    const auto account = *UserAccount::Find(owner);
    ASSERT_EQ(chown(path.c_str(), account.uid, account.gid), 0);
    ASSERT_EQ(chmod(path.c_str(), mode), 0);
  }

  DataChannelPacket Ask(uint8_t type, const std::string& data) {
    DataChannelPacket request;
    request.set_type(type);
    request.set_timestamp(kRequestId);
    request.SetData(data.data(), data.size());
    request.UpdateChecksum();
    pushed_.clear();
    browser_->HandleDataMsg(request);
    const auto answer = viewer_.Receive();
    EXPECT_TRUE(answer);
    return answer.value_or(DataChannelPacket());
  }

  uint16_t List(const std::string& path, uint16_t start = 0, uint16_t count = 0) {
    std::string data("\2\0\0\0\0\0\0\0", 8);
    PutLe(data, start, 2);
    PutLe(data, count, 2);
    const uint16_t result = Ask(18, data + path + '\0').sub_code();
    shown_.clear();
    if (result == BROWSE_DONE) ReadInfo(path);
    return result;
  }
  void ReadInfo(const std::string& path) {
    const std::string& file = pushed_.back();
    ByteReader reader(file.data(), file.size());
    reader.Skip(8);
    EXPECT_EQ(reader.U32Le(), 2u);
    reader.Skip(4);
    EXPECT_EQ(reader.U32Le(), file.size() - 68);
    reader.Skip(48);
    const uint16_t count = reader.U16Le();
    EXPECT_EQ(reader.Text(), path);
    while (reader.left() > 0) {
      Shown shown{.index = reader.U16Le()};
      reader.Skip(2);
      shown.attributes = reader.U32Le();
      shown.size = uint64_t{reader.U32Le()} << 32;
      shown.size |= reader.U32Le();
      shown.modified = uint64_t{reader.U32Le()} << 32;
      shown.modified |= reader.U32Le();
      shown.icon = reader.U16Le();
      reader.Skip(2);
      shown_[reader.Text()] = shown;
    }
    EXPECT_TRUE(reader.ok());
    EXPECT_EQ(shown_.size(), count);
  }

  uint16_t Operate(uint16_t command, uint16_t index, uint16_t count, const std::string& rest) {
    std::string data;
    for (const uint16_t value : {command, index, count}) PutLe(data, value, 2);
    data.resize(16);
    return Ask(20, data + rest).sub_code();
  }
  uint16_t MakeFolder(const std::string& name) { return Operate(5, 0, 0, name + '\0'); }
  uint16_t Rename(const std::string& name, const std::string& new_name) {
    return Operate(2, shown_.at(name).index, 0, new_name + '\0');
  }
  uint16_t DeleteAll(const std::vector<uint16_t>& indexes) {
    std::string data;
    for (const uint16_t index : indexes) PutLe(data, index, 2);
    return Operate(1, 0, static_cast<uint16_t>(indexes.size()), data);
  }
  uint16_t Delete(const std::string& name) { return DeleteAll({shown_.at(name).index}); }

  TestDir dir_;
  std::string root_;
  UserAccount user_;
  ViewerEnd viewer_;
  const std::shared_ptr<ItemChannel> items_ = std::make_shared<ItemChannel>();
  std::unique_ptr<CFileMgr> browser_;
  std::vector<std::string> pushed_;  // the items of the last request
  std::map<std::string, Shown> shown_;
};

const std::string kOddNames[] = {
    "C# x",      "100%41",      "c++.txt", "a \"b\" 'c'", "two\nlines", "\xff\xfe",           "-rf",
    "$(id);x&y", "back\\slash", "Ünicode", "~",           " blanks  ",  std::string(255, 'l')};

TEST_F(FileMgrTest, ListsWhatTheUserMaySee) {
  for (const auto& name : kOddNames) MakeFile(root_ + "/" + name);
  MakeFile(root_ + "/games'", "games");
  MakeFile(root_ + "/shared", "games", 0644);
  MakeFile(root_ + "/root's", "root", 0640);
  MakeFile(root_ + "/.hidden");
  MakeDir(root_ + "/folder");
  fs::create_symlink(dir_.path(), root_ + "/to a folder");
  fs::create_symlink(root_ + "/root's", root_ + "/to root's");
  fs::create_symlink("nothing", root_ + "/to nothing");
  ASSERT_EQ(mkfifo((root_ + "/fifo").c_str(), 0666), 0);

  ASSERT_EQ(List(root_), BROWSE_DONE);
  std::vector<std::string> names(std::begin(kOddNames), std::end(kOddNames));
  names.insert(names.end(), {"shared", "folder", "to a folder"});
  std::vector<std::string> shown;
  for (const auto& [name, file] : shown_) shown.push_back(name);
  EXPECT_THAT(shown, testing::UnorderedElementsAreArray(names));
  EXPECT_EQ(shown_["shared"].size, 5u);
  EXPECT_EQ(shown_["shared"].attributes, 0x80u);
  EXPECT_EQ(shown_["folder"].size, 0u);
  EXPECT_EQ(shown_["to a folder"].attributes, 0x10u);

  browser_->InitWithUser(user_.name, true);
  List(root_);
  EXPECT_EQ(shown_[".hidden"].attributes, 0x82u);
}

TEST_F(FileMgrTest, ListsPageByPageWithLastingNumbers) {
  for (const char* name : {"a", "b", "c"}) MakeFile(root_ + "/" + name);
  ASSERT_EQ(List(root_), BROWSE_DONE);
  const auto all = shown_;
  ASSERT_EQ(List(root_, 1, 1), BROWSE_DONE);
  ASSERT_EQ(shown_.size(), 1u);
  EXPECT_EQ(shown_.begin()->second.index, all.at(shown_.begin()->first).index);
  EXPECT_EQ(List(root_, 2, 10), BROWSE_DONE);
  EXPECT_EQ(shown_.size(), 1u);
  EXPECT_EQ(List(root_, 3), BROWSE_BAD_REQUEST);
}

TEST_F(FileMgrTest, EntersNoFolderThatTheUserMayNot) {
  const std::string closed = dir_.path() + "/closed", unreadable = dir_.path() + "/unreadable";
  fs::create_directory(closed);
  fs::create_directory(unreadable);
  MakeFile(unreadable + "/known", "daemon");
  fs::permissions(closed, fs::perms(0700));
  fs::permissions(unreadable, fs::perms(0711));
  MakeFile(root_ + "/file");
  const UniqueFd held(open(closed.c_str(), O_PATH));
  const std::string link = "/proc/self/fd/" + std::to_string(held.get());
  for (const std::string& path :
       {closed, closed + "/", root_ + "/file", root_ + "/none", link + "/..", std::string(),
        std::string("."), std::string(2000, '/')}) {
    EXPECT_EQ(List(path), BROWSE_BAD_PATH) << path;
    EXPECT_EQ(Ask(21, path + '\0').sub_code(), BROWSE_FAILED) << path;
    EXPECT_EQ(MakeFolder("x"), BROWSE_BAD_PATH) << path;
  }
  EXPECT_EQ(List(unreadable), BROWSE_NOT_AVAILABLE);
  EXPECT_EQ(Ask(21, unreadable + '\0').sub_code(), BROWSE_DONE);
}

TEST_F(FileMgrTest, MakesRenamesAndDeletes) {
  for (const auto& name : kOddNames) MakeFile(root_ + "/" + name);
  ASSERT_EQ(List(root_), BROWSE_DONE);
  for (const auto& name : kOddNames) {
    EXPECT_EQ(Rename(name, "new"), BROWSE_DONE) << name;
    fs::rename(root_ + "/new", root_ + "/" + name);
    EXPECT_EQ(Delete(name), BROWSE_DONE) << name;
  }
  EXPECT_TRUE(fs::is_empty(root_));

  for (const std::string& name : {std::string("C# 100% \"+\"\n"), std::string(255, 'l')}) {
    EXPECT_EQ(MakeFolder(name), BROWSE_DONE);
    struct stat status{};
    ASSERT_EQ(stat((root_ + "/" + name).c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, user_.uid);
    EXPECT_EQ(status.st_gid, user_.gid);
    EXPECT_EQ(MakeFolder(name), BROWSE_EXISTS);
  }
  const std::pair<std::string, uint16_t> refused[] = {
      {"", BROWSE_EXISTS},      {"..", BROWSE_EXISTS},     {"../x", BROWSE_BAD_NAME},
      {"a?b", BROWSE_BAD_NAME}, {"a\\b", BROWSE_BAD_NAME}, {std::string(256, 'l'), BROWSE_FAILED}};
  for (const auto& [name, result] : refused) EXPECT_EQ(MakeFolder(name), result) << name;

  MakeFile(root_ + "/one");
  MakeFile(root_ + "/two");
  MakeFile(root_ + "/" + std::string(255, 'l') + "/inside");
  List(root_);
  EXPECT_EQ(Rename("one", "two"), BROWSE_FAILED);
  EXPECT_EQ(Rename("one", ""), BROWSE_FAILED);
  EXPECT_EQ(Rename("one", "a/b"), BROWSE_BAD_NAME);
  EXPECT_EQ(Operate(2, 60000, 0, std::string("x\0", 2)), BROWSE_BAD_REQUEST);
  EXPECT_EQ(DeleteAll({shown_["one"].index, 60000, shown_[std::string(255, 'l')].index}),
            BROWSE_FAILED);
  EXPECT_EQ(Operate(1, 0, 5, ""), BROWSE_FAILED);  // fewer numbers than announced
  EXPECT_EQ(Operate(1, 0, 0, ""), BROWSE_DONE);
  List(root_);
  EXPECT_THAT(shown_, UnorderedElementsAre(Key("two"), Key("C# 100% \"+\"\n")));
}

TEST_F(FileMgrTest, ChangesNothingThatIsNotTheUsers) {
  const std::string others = dir_.path() + "/others";
  fs::create_directory(others);
  MakeFile(others + "/file", "games", 0644);
  ASSERT_EQ(List(others), BROWSE_DONE);
  EXPECT_EQ(MakeFolder("new"), BROWSE_FAILED);
  EXPECT_EQ(Rename("file", "new"), BROWSE_FAILED);
  EXPECT_EQ(Delete("file"), BROWSE_FAILED);

  // Links go alone, also out of a folder that is deleted with them.
  MakeDir(root_ + "/precious");
  MakeFile(root_ + "/precious/file");
  MakeDir(root_ + "/folder");
  fs::create_directory_symlink("../precious", root_ + "/folder/link");
  fs::create_directory_symlink("precious", root_ + "/link");
  List(root_);
  EXPECT_EQ(Delete("folder"), BROWSE_DONE);
  EXPECT_EQ(Delete("link"), BROWSE_DONE);
  EXPECT_EQ(ReadFile(root_ + "/precious/file"), "12345");
  EXPECT_FALSE(fs::exists(fs::symlink_status(root_ + "/link")));
  EXPECT_EQ(ReadFile(others + "/file"), "12345");
}

/// Another local user owns the folder above, and swaps the one that the viewer is in for a link to
/// one of the user's own.
TEST_F(FileMgrTest, StaysInTheFolderThatWasShown) {
  const std::string shared = dir_.path() + "/shared", link = dir_.path() + "/link";
  const std::string precious = root_ + "/file/precious";
  MakeDir(root_ + "/file");
  MakeFile(precious);
  MakeDir(shared);
  fs::create_directory_symlink(root_, link);
  const auto swap = [&] {
    renameat2(AT_FDCWD, shared.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
  };

  MakeFile(shared + "/file");
  for (const std::string& path : {shared + "//", shared + "/", shared}) {
    ASSERT_EQ(List(path), BROWSE_DONE);
    swap();
    EXPECT_EQ(Rename("file", "new"), BROWSE_FAILED);
    EXPECT_EQ(Delete("file"), BROWSE_FAILED);
    EXPECT_EQ(MakeFolder("new"), BROWSE_FAILED);
    swap();
  }

  std::atomic<bool> done = false;
  std::thread attacker([&] {
    while (!done) swap();
  });
  for (int i = 0; i < 1000 && fs::exists(precious); ++i) Delete("file");
  done = true;
  attacker.join();
  EXPECT_TRUE(fs::exists(precious));
}

TEST_F(FileMgrTest, TakesNoFileForAnotherThatHadItsNumber) {
  constexpr int kFiles = 4096;
  const std::string many = dir_.path() + "/many";
  MakeDir(many);
  for (int i = 0; i < kFiles; ++i) MakeFile(many + "/" + std::to_string(i) + ".txt");
  MakeFile(root_ + "/file");
  ASSERT_EQ(List(root_), BROWSE_DONE);
  const auto first = shown_;
  std::string path;
  for (int i = 0; i <= 65536 / kFiles; ++i) {  // many paths, few files
    path = dir_.path() + "/" + std::to_string(i);
    fs::create_directory_symlink(many, path);
    ASSERT_EQ(List(path), BROWSE_DONE);
  }
  EXPECT_EQ(Delete("7.txt"), BROWSE_DONE);
  EXPECT_EQ(Ask(21, root_ + '\0').sub_code(), BROWSE_DONE);
  shown_ = first;
  EXPECT_EQ(Delete("file"), BROWSE_FAILED);
  EXPECT_EQ(Rename("file", "new"), BROWSE_BAD_REQUEST);
  EXPECT_EQ(std::distance(fs::directory_iterator(many), {}), kFiles - 1);
}

TEST_F(FileMgrTest, PicturesComeFirst) {
  MakeFile(root_ + "/a.png");
  MakeFile(root_ + "/b.png");
  WriteFile(root_ + "/picture without a hint", "\x89PNG\r\n\x1a\n");
  MakeDir(root_ + "/folder");
  ASSERT_EQ(List(root_), BROWSE_DONE);
  ASSERT_EQ(pushed_.size(), 2u);
  const uint16_t picture = shown_["a.png"].icon;
  EXPECT_EQ(shown_["b.png"].icon, picture);
  EXPECT_EQ(shown_["picture without a hint"].icon, picture);
  EXPECT_NE(shown_["folder"].icon, picture);

  const std::string& file = pushed_[0];
  ByteReader reader(file.data(), file.size());
  reader.Skip(8);
  EXPECT_EQ(reader.U32Le(), 254u);
  reader.Skip(kContent - 12 - 2);
  ASSERT_EQ(reader.U16Le(), 2);
  size_t end = kContent + 2 * 12;
  std::vector<uint16_t> numbers;
  for (int i = 0; i < 2; ++i) {
    numbers.push_back(reader.U16Le());
    reader.Skip(2);
    const uint32_t size = reader.U32Le();
    EXPECT_EQ(reader.U32Le(), end);
    EXPECT_EQ(file.substr(end, 4), "\x89PNG");
    end += size;
  }
  EXPECT_EQ(end, file.size());
  EXPECT_THAT(numbers, UnorderedElementsAre(picture, shown_["folder"].icon));
}

TEST_F(FileMgrTest, ShowsPlaces) {
  Registry::Instance().WriteString("CloudComputerName", "not the host name");
  const DataChannelPacket answer = Ask(17, "");
  EXPECT_EQ(answer.type(), 17 | 0x80);
  EXPECT_EQ(answer.sub_code(), BROWSE_DONE);
  EXPECT_EQ(answer.timestamp(), kRequestId);
  EXPECT_EQ(answer.length(), DataChannelPacket::kSize);

  const std::string& file = pushed_.back();
  ByteReader reader(file.data(), file.size());
  reader.Skip(kContent - 2);
  std::map<std::string, std::string> places;
  const uint16_t count = reader.U16Le();
  EXPECT_EQ(reader.Text(), GetHostName());
  while (reader.left() > 0) {
    reader.Skip(8);
    const std::string name = reader.Text();
    places[name] = reader.Text();
  }
  EXPECT_EQ(places.size(), count);
  EXPECT_THAT(places, IsSupersetOf({std::pair<const std::string, std::string>{"HOME", user_.home},
                                    {"Filesystem root", "/"}}));
}

TEST_F(FileMgrTest, AnswersEveryRequest) {
  const std::string data = "arguments";
  for (const uint8_t type : {19, 22, 0x30}) {
    const DataChannelPacket answer = Ask(type, data);
    EXPECT_EQ(answer.type(), type | 0x80);
    EXPECT_EQ(answer.sub_code(), type == 22 ? BROWSE_BAD_REQUEST : BROWSE_NOT_AVAILABLE);
    EXPECT_EQ(memcmp(answer.data().data(), data.data(), data.size()), 0);
  }
  EXPECT_FALSE(browser_->InitWithUser("no such user", false));
  EXPECT_FALSE(browser_->user());
  for (const uint8_t type : {17, 18, 20, 21})
    EXPECT_EQ(Ask(type, root_).sub_code(), BROWSE_NOT_AVAILABLE);
}

TEST(FileIndexTable, GivesNoNumberTwiceInOneListing) {
  FileIndexTable table;
  table.BeginListing();
  EXPECT_EQ(table.GetFileIndex("/old"), 0);
  for (size_t i = 1; i < 65000; ++i) table.GetFileIndex("/" + std::to_string(i));
  table.BeginListing();
  EXPECT_EQ(table.GetFileIndex("/old"), 0);
  std::set<uint16_t> numbers;
  for (size_t i = 1; i < FileIndexTable::kMostListed; ++i)
    numbers.insert(table.GetFileIndex("/new/" + std::to_string(i)));
  EXPECT_EQ(numbers.size(), FileIndexTable::kMostListed - 1);
  EXPECT_FALSE(numbers.contains(0));
  EXPECT_EQ(*table.Find(0), "/old");
}

}  // namespace
