// The small helpers: text, JSON, times, sizes, paths, logs.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <spdlog/spdlog.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "base/file_time.h"
#include "base/geometry.h"
#include "base/identity.h"
#include "base/json.h"
#include "base/json_parse_ext.h"
#include "base/log_setup.h"
#include "base/logger.h"
#include "base/packages.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "base/text.h"
#include "base/user_rights.h"
#include "base/within.h"

namespace {

std::string TextOf(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

TEST(Text, Encodes) {
  EXPECT_EQ(UriEscape("a-._~ä/&"), "a-._~%C3%A4%2F%26");
  EXPECT_EQ(UriEscape("ä/&", "/", true), "ä/%26");
  EXPECT_EQ(Base64Encode("hi?>"), "aGk/Pg==");
  EXPECT_EQ(Base64Decode("aGk\n/Pg=="), "hi?>");
  EXPECT_EQ(Base64DecodeBytes(Base64EncodeBytes({0, 255})), (std::vector<uint8_t>{0, 255}));
  EXPECT_EQ(Base64Decode(""), "");
  EXPECT_EQ(BigNumToHex({0xAB, 0x1F}), "1F00000000000000AB");
  EXPECT_EQ(BigNumToHex({}), "");
  EXPECT_EQ(ToHex("\x01\xFE", 2), "01fe");
  EXPECT_EQ(FormatTime("%Y-%m-%d %H:%M:%S", false, 86399), "1970-01-01 23:59:59");
  EXPECT_EQ(FormatTime("", true, 0), "");

  char copy[4];
  EXPECT_EQ(StrLCopy(copy, "abcdef", sizeof(copy)), 6u);
  EXPECT_STREQ(copy, "abc");
  EXPECT_EQ(RandomString(20, "x"), std::string(20, 'x'));
  EXPECT_NE(RandomString(20, "0123456789"), RandomString(20, "0123456789"));
}

TEST(Text, BcdTimeIsTheLocalTimeOfDay) {
  SetProcessEnv("TZ", "XYZ-5:30");
  std::string before = FormatTime("%H%M%S", true, time(nullptr));
  std::string stamp = fmt::format("{:08x}", GetBcdTimeStamp()).substr(0, 6);
  std::string after = FormatTime("%H%M%S", true, time(nullptr));
  EXPECT_THAT(stamp, testing::AnyOf(before, after));
  EXPECT_EQ(GetTimeZone(), "+0530");
}

TEST(Json, ConvertsWhatItCan) {
  struct {
    const char* json;
    int as_int;
    uint32_t as_uint;
    uint64_t as_uint64;
    bool as_bool;
    const char* as_string;
  } cases[] = {
      {"null", 0, 0, 0, false, ""},
      {"true", 1, 1, 1, true, "true"},
      {"-3", -3, 0, 0, false, "-3"},
      {"4294967295", 0, 4294967295, 4294967295, true, "4294967295"},
      {"18446744073709551615", 0, 0, UINT64_MAX, true, "18446744073709551615"},
      {"0.5", 0, 0, 0, true, "0.500000"},
      {"1e20", 0, 0, 0, true, "100000000000000000000.000000"},
      {"\" 12px\"", 12, 12, 12, true, " 12px"},
      {"\"99999999999\"", 0, 0, 99999999999, true, "99999999999"},
      {"\"true\"", 0, 0, 0, true, "true"},
      {"\"-1\"", -1, 0, 0, false, "-1"},
      {"[1]", 0, 0, 0, false, ""},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.json);
    Json value = Json::parse(each.json);
    EXPECT_EQ(JsonToInt(value), each.as_int);
    EXPECT_EQ(JsonToUInt(value), each.as_uint);
    EXPECT_EQ(JsonToUInt64(value), each.as_uint64);
    EXPECT_EQ(JsonToBool(value), each.as_bool);
    EXPECT_EQ(JsonToString(value), each.as_string);
  }
}

TEST(Json, RefusesWhatIsBrokenTooDeepOrTooLong) {
  auto nested = [](int depth) { return std::string(depth, '[') + "1" + std::string(depth, ']'); };
  EXPECT_TRUE(ParseJson(nested(32)));
  EXPECT_FALSE(ParseJson(nested(33)));
  EXPECT_FALSE(ParseJson(nested(1000000)));
  EXPECT_TRUE(ParseJson("[\"" + std::string(40, '[') + "\\\"{\"]"));
  // A folder with 100,000 files, as it is copied. Hours, should each look at those before it.
  const std::string file =
      R"({"accessDate":"1","copyPath":"/a","createDate":"1","fileName":"a","fileSize":"1",)"
      R"("isFolder":"0","modifyDate":"1",)"
      R"("windowsAttr":[{"isHidden":"0","isReadonly":"0","isSystem":"0"}]})";
  std::string many = "[" + file;
  for (int i = 1; i < 100000; ++i) many += "," + file;
  EXPECT_EQ(ParseJson(many + "]")->size(), 100000u);
  for (int i = 0; i < 500000; ++i) many += ",{}";
  EXPECT_FALSE(ParseJson(many + "]"));
  for (const char* broken : {"", "{", "{} x", "\"\xFF\""})
    EXPECT_FALSE(ParseJson(broken)) << broken;
  EXPECT_TRUE(JsonMember(Json::parse("[1]"), "a").is_null());
}

TEST(Json, DocumentReadsMembersOfItsRootOrAParent) {
  CJsonParseExt document(
      std::string(R"({"port": "443", "empty": {}, "inner": {"name": "x", "port": 1}})"));
  ASSERT_TRUE(document.IsParsed());
  EXPECT_EQ(document.GetInt("", "port", 5), 443);
  EXPECT_EQ(document.GetInt("", "absent", 5), 5);
  EXPECT_EQ(document.GetText("inner", "name"), "x");
  EXPECT_EQ(document.GetText("inner", "port"), "");
  Json value = 1;
  EXPECT_FALSE(document.GetValue("", "empty", value));
  EXPECT_TRUE(value.is_null());
  EXPECT_FALSE(document.SetValue("port", nullptr));
  EXPECT_FALSE(CJsonParseExt(std::string("no json")).IsParsed());
  EXPECT_FALSE(CJsonParseExt(Json()).IsParsed());
}

TEST(FileTime, ConvertsAndSets) {
  EXPECT_EQ(FileTimeToUnixTime(0), -11644473600);
  EXPECT_EQ(FileTimeToUnixTime(UnixTimeToFileTime(1700000000)), 1700000000);
  TestDir directory;
  std::string path = directory.path() + "/file";
  std::ofstream(path) << "x";
  EXPECT_FALSE(SetFileTimes(path, 0, 5));
  EXPECT_TRUE(SetFileTimes(path, 4, 5));
  struct stat status;
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_atime, 4);
  EXPECT_EQ(status.st_mtime, 5);
}

TEST(Geometry, FitsAndCentres) {
  struct {
    int source[2], box[2], size[2], offset[2];
  } cases[] = {
      {{1920, 1080}, {1920, 1080}, {1920, 1080}, {0, 0}},
      {{1920, 1080}, {1024, 768}, {1024, 576}, {0, 96}},
      {{1080, 1920}, {1920, 1080}, {608, 1080}, {656, 0}},
      {{0, 0}, {640, 480}, {640, 480}, {0, 0}},
  };
  for (const auto& each : cases) {
    int width, height, x, y;
    FitSizeKeepAspect(each.source[0], each.source[1], each.box[0], each.box[1], &width, &height);
    EXPECT_EQ(width, each.size[0]);
    EXPECT_EQ(height, each.size[1]);
    CenterOffset(width, height, each.box[0], each.box[1], &x, &y);
    EXPECT_EQ(x, each.offset[0]);
    EXPECT_EQ(y, each.offset[1]);
  }
}

/// Comes before the process has found its own.
TEST(Paths, AnotherUsersRuntimeDirectoryIsNotTaken) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  const pid_t child = fork();
  if (child == 0) {
    bool ready =
        unshare(CLONE_NEWNS) == 0 && mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
    for (const std::string place : {"/dev/shm", "/tmp"})
      ready &= mount("none", place.c_str(), "tmpfs", 0, "mode=1777") == 0 &&
               mkdir((place + "/quillmere-streamer").c_str(), 0777) == 0;
    SetProcessEnv("XDG_RUNTIME_DIR", "/tmp/");
    if (!ready || setuid(65534) != 0) _exit(2);
    struct stat status{};
    const bool found = stat(GetRuntimePath().c_str(), &status) == 0;
    _exit(found && status.st_uid == geteuid() && (status.st_mode & 0777) == 0700 ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(Paths, TemporaryFilesLieInTheRuntimeDirectory) {
  TestDir directory;
  std::string place = directory.path();
  SetProcessEnv("XDG_RUNTIME_DIR", place);
  std::string runtime = GetRuntimePath();
  EXPECT_EQ(runtime, place + "/quillmere-streamer");
  struct {
    const char *stem, *subdir, *begin;
  } cases[] = {{"a", "", "/a."}, {"a", "sub", "/sub/a."}, {"", "chat", "/chat."}};
  for (const auto& each : cases) {
    int fd;
    std::string path = CreateRuntimeTmpFile(each.stem, each.subdir, &fd);
    EXPECT_TRUE(path.starts_with(runtime + each.begin)) << path;
    EXPECT_EQ(write(fd, "x", 1), 1);
    close(fd);
    EXPECT_EQ(TextOf(path), "x");
  }
  std::ofstream(runtime + "/file") << "";
  int fd = 5;
  EXPECT_EQ(CreateRuntimeTmpFile("a", "file", &fd), "");
  EXPECT_EQ(fd, -1);
}

TEST(Paths, UserDirectoryIsTheLastThatCounts) {
  TestDir directory;
  std::string home = directory.path();
  std::filesystem::create_directory(home + "/.config");
  std::ofstream(home + "/.config/user-dirs.dirs")
      << "# XDG_DESKTOP_DIR=\"/comment\"\nXDG_DESKTOP_DIR=\"/first\"\n"
      << " \tXDG_DESKTOP_DIR = \"$HOME/My \\\"Desk\\\"\" # tail\nXDG_DESKTOP_DIR=\"relative\"\n";
  EXPECT_EQ(GetXdgUserDir(home, "DESKTOP"), home + "/My \"Desk\"");
  EXPECT_EQ(GetXdgUserDir(home, "MUSIC"), "");
  std::filesystem::remove(home + "/.config/user-dirs.dirs");
  ASSERT_EQ(mkfifo((home + "/.config/user-dirs.dirs").c_str(), 0600), 0);
  EXPECT_EQ(GetXdgUserDir(home, "DESKTOP"), "");
}

TEST(Packages, CheckAndExtract) {
  TestDir place;
  std::string directory = place.path(), path = directory + "/a:b", out = directory + "/out";
  std::ofstream(path) << "abc";
  EXPECT_TRUE(VerifySHA(path, "A9993E364706816ABA3E25717850C26C9CD0D89D", "1"));
  EXPECT_TRUE(
      VerifySHA(path, "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad", "256"));
  for (const char* wrong : {"", "ba78"}) EXPECT_FALSE(VerifySHA(path, wrong, "256"));
  EXPECT_FALSE(VerifySHA(directory + "/none", "ba78", "256"));

  std::filesystem::create_directory(out);
  EXPECT_FALSE(TarExtract(path, out));
  ASSERT_EQ(
      SystemFull("tar", {"--force-local", "-cf", directory + "/c:d.tar", "-C", directory, "a:b"}),
      0);
  EXPECT_TRUE(TarExtract(directory + "/c:d.tar", out));
  EXPECT_EQ(TextOf(out + "/a:b"), "abc");
}

TEST(Identity, NetworkDevicesAreComplete) {
  for (const NetDev& device : get_net_devs()) {
    EXPECT_NE(device.name, "lo");
    EXPECT_EQ(device.mac.size(), 12u);
    EXPECT_NE(device.ipv4.find('.'), std::string::npos);
  }
}

TEST(Within, GivesUpWhatHangsOnceForEachUserAndThing) {
  using namespace std::chrono_literals;
  std::promise<int> answer;
  const auto hanging = [later = std::make_shared<std::future<int>>(answer.get_future())] {
    return later->get();
  };
  const auto prompt = [] { return 2; };
  EXPECT_EQ(Within(10ms, 1000, "disk", hanging), 0);
  EXPECT_EQ(Within(10s, 1000, "disk", prompt), 0);
  EXPECT_EQ(Within(10s, 1000, "server", prompt), 2);
  EXPECT_EQ(Within(10s, 1001, "disk", prompt), 2);
  answer.set_value(1);
  EXPECT_TRUE(Eventually([&] { return Within(10s, 1000, "disk", prompt) == 2; }));
}

TEST(Logger, ServiceStartsBothLogs) {
  InitLogging();
  for (const auto& [name, mode] : {std::pair("/log", 02755u), std::pair("/config", 02775u)}) {
    std::string directory = GetExeDir() + name;
    struct stat status;
    ASSERT_EQ(stat(directory.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, mode);
  }
  for (const char* name : {"/log/qms.log", "/log/qmf.log"})
    EXPECT_THAT(TextOf(GetExeDir() + name),
                testing::HasSubstr("[Core] ==== QMFeature v3.8.2.0 start, PID: "));
  std::filesystem::remove_all(GetExeDir() + "/log");
  std::filesystem::remove_all(GetExeDir() + "/config");
}

TEST(Logger, WritesWhatTheLevelLetsThroughWhileSinksChange) {
  TestDir place;
  std::string directory = place.path();
  LogError(LOG_OBJ, "before there is a logger");
  EXPECT_FALSE(ShouldLog(LOG_OBJ, 6));
  SetLoggerSink(LOG_OBJ, 0, directory + "/a.log");
  LogDebug(LOG_OBJ, "hidden");
  SetLogLevel(LOG_OBJ, 1);
  SetLogLevel(LOG_OBJ, 7);
  std::thread other([] {
    for (int i = 0; i < 1000; ++i) LogDebug(LOG_OBJ, "[{}] line {}", "Other", i);
  });
  SetLoggerSink(LOG_OBJ, 0, directory + "/b.log");
  other.join();
  LogNetworkError("last", 5);

  std::string text = TextOf(directory + "/a.log") + TextOf(directory + "/b.log");
  EXPECT_EQ(text.find("hidden"), std::string::npos);
  for (int i = 0; i < 1000; ++i)
    EXPECT_NE(text.find(fmt::format("[OBJ.D]:[Other] line {}\n", i)), std::string::npos);
  EXPECT_TRUE(text.ends_with("[OBJ.E]:[Network] last, err = 5\n"));
  EXPECT_EQ(spdlog::get("OBJ"), GetLogger(LOG_OBJ));
}

TEST(Logger, FullFileIsFollowedByANewOneWhateverTheThreadMay) {
  TestDir place;
  const std::string directory = place.path() + "/log", file = directory + "/a.log";
  constexpr uid_t kNobody = 65534;
  const auto fill = [] {
    for (int i = 0; i < 12; ++i) LogError(LOG_OBJ, "{}", std::string(100000, 'x'));
  };
  SetLoggerSink(LOG_OBJ, 0, file);
  {
    const UserRights rights(*UserAccount::Find(geteuid() == 0 ? kNobody : geteuid()));
    fill();
  }
  EXPECT_TRUE(std::filesystem::exists(directory + "/a.1.log"));

  std::filesystem::remove_all(directory);
  std::ofstream(directory) << "no folder any more";
  fill();
  std::filesystem::remove(directory);
  EXPECT_TRUE(Eventually([&] {
    LogError(LOG_OBJ, "back");
    return TextOf(file).ends_with("back\n");
  }));
}

}  // namespace
