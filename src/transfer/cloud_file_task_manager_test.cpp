#include "transfer/cloud_file_task_manager.h"

#include <fcntl.h>
#include <glib.h>
#include <gtest/gtest.h>
#include <linux/userfaultfd.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <thread>
#include <vector>

#include "base/file_time.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "transfer/block_compression.h"
#include "transfer/cloud_file_task_download.h"

namespace {

namespace fs = std::filesystem;

std::string Read(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}
void Write(const std::string& path, const std::string& content) {
  std::ofstream(path, std::ios::binary) << content;
}
std::span<const std::byte> Bytes(const std::string& text) {
  return std::as_bytes(std::span(text.data(), text.size()));
}
std::string Text(const FileBlock& block) {
  return {reinterpret_cast<const char*>(block.data()), block.size()};
}
std::string MD5(const std::string& text) {
  const std::unique_ptr<char, decltype(&g_free)> digest(
      g_compute_checksum_for_string(G_CHECKSUM_MD5, text.data(), static_cast<gssize>(text.size())),
      g_free);
  return digest.get();
}
/// Does not repeat soon, and does not get smaller.
std::string Noise(size_t size) {
  std::string text(size, '\0');
  uint32_t state = 1;
  for (char& c : text) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
  return text;
}

/// The transfers of a session, with the viewer in the test's hands.
class Transfers : public testing::Test {
 protected:
  struct Answer {
    Json json;
    std::string data;
  };
  /// A null answer when there was none.
  Answer Ask(const Json& request, const std::string& data = "") {
    return AskRaw(request.dump(), data);
  }
  Answer AskRaw(const std::string& request, const std::string& data = "") {
    answers_.clear();
    manager_.AddAction(7, 3, request, Bytes(data));
    return answers_.empty() ? Answer{} : answers_.back();
  }
  Json Upload(const std::string& name, size_t size, size_t block_size,
              const Json& more = Json::object()) {
    Json request = {{"request", "uploadFile"},
                    {"fileID", "u1"},
                    {"fileName", name},
                    {"fullPath", Path(name)},
                    {"fileSize", size},
                    {"blockSize", std::to_string(block_size)},
                    {"modifyDate", "133485408000000000"}};
    request.update(more);
    return Ask(request).json;
  }
  Json Block(int id, const std::string& data, int compressed = 0) {
    return Ask({{"request", "uploadBlock"},
                {"fileID", "u1"},
                {"blockID", std::to_string(id)},
                {"compressedType", compressed}},
               data)
        .json;
  }
  Json Close(const char* id) { return Ask({{"request", "closeFile"}, {"fileID", id}}).json; }
  Answer Download(const std::string& path, int compression = 0) {
    return Ask({{"request", "downloadFile"},
                {"fileID", "d1"},
                {"fileName", "x"},
                {"fullPath", path},
                {"compressedOption", compression}});
  }
  Answer Fetch(const std::string& id) {
    return Ask({{"request", "downloadBlock"}, {"fileID", "d1"}, {"blockID", id}});
  }
  std::string Path(const std::string& name) const { return dir_.path() + "/" + name; }
  std::vector<std::string> Files() const {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(dir_.path()))
      names.push_back(entry.path().filename());
    std::sort(names.begin(), names.end());
    return names;
  }

  const TestDir dir_;
  std::optional<UserAccount> user_ = UserAccount::Find(geteuid());
  std::vector<Answer> answers_;
  std::vector<FileTransferRecord> finished_;
  bool others_run_ = false;  // when the last one finished
  std::string desktop_upload_;
  CCloudFileTaskManager manager_{
      {.user = [this] { return user_; },
       .answer =
           [this](int channel, FtcText text, FileBlock data) {
             const std::string json = text.Take();
             EXPECT_EQ(channel, 3);
             answers_.push_back({Json::parse(json, nullptr, false), Text(data)});
             raw_answer_ = json;
           },
       .finished =
           [this](int64_t session, const FileTransferRecord& record) {
             EXPECT_EQ(session, 7);
             finished_.push_back(record);
             others_run_ = manager_.busy();
           },
       .desktop_upload = [this](const std::string& id, uint64_t,
                                const std::string&) { desktop_upload_ = id; }}};
  std::string raw_answer_;
};

TEST_F(Transfers, BlocksOfADownloadMakeTheFile) {
  const std::string content = Noise(204800 * 2 + 5);
  Write(Path(".a"), content);
  const Json file = Download(Path(".a")).json;
  EXPECT_EQ(file["fileSize"], "409605");
  EXPECT_EQ(file["blockSize"], "204800");
  EXPECT_EQ(file["attribute"], "2");
  ASSERT_EQ(file["blocks"].size(), 3u);

  std::string received;
  for (const Json& block : file["blocks"]) {
    const Answer answer = Fetch(block["id"]);
    EXPECT_EQ(answer.json["md5"], MD5(answer.data));
    received += answer.data;
  }
  EXPECT_TRUE(received == content);
  for (const char* wrong : {"3", "-1", "99999999999999999999"})
    EXPECT_EQ(Fetch(wrong).json["error"], "Read file error.") << wrong;
  EXPECT_EQ(Close("d1"), Json({{"request", "closeFile"}, {"fileID", "d1"}}));
  ASSERT_EQ(finished_.size(), 1u);
  EXPECT_EQ(finished_[0].result, 1);
  EXPECT_TRUE(Fetch("0").json.is_null());
}

TEST_F(Transfers, TheLastToEndLeavesNoneRunning) {
  Write(Path("a"), "text");
  Download(Path("a"));
  Upload("b", 4, 204800);
  Close("d1");
  EXPECT_TRUE(others_run_);
  Close("u1");
  EXPECT_FALSE(others_run_);
}

TEST_F(Transfers, CompressionStopsWhenItDoesNotPay) {
  Write(Path("a"), std::string(204800, 'a') + Noise(204800 * 6));
  EXPECT_EQ(Download(Path("a"), 1).json["compressedOption"], "1");
  const Answer packed = Fetch("0");
  EXPECT_EQ(packed.json["compressedType"], "1");
  EXPECT_LT(packed.data.size(), 1000u);
  EXPECT_EQ(packed.json["md5"], MD5(std::string(204800, 'a')));
  for (const char* id : {"1", "2", "3", "4"})
    EXPECT_FALSE(Fetch(id).json.contains("compressedType"));
  EXPECT_FALSE(Fetch("0").json.contains("compressedType"));
  EXPECT_EQ(Download(Path("a"), 2).json["error"], "parameter error");
}

TEST_F(Transfers, LayoutFollowsTheSize) {
  struct {
    uint64_t size, block_size, count;
  } const cases[] = {{0, 0, 0},
                     {1, 204800, 1},
                     {104857600, 204800, 512},
                     {104857601, 209716, 500},
                     {5368709120, 10737419, 500},
                     {5368709121, 10485760, 513},
                     {68719476736, 10485760, 6554},
                     {68719476737, 0, 0}};
  for (const auto& test : cases) {
    const auto layout = CCloudFileTaskDownload::CalcBlockLayout(test.size);
    EXPECT_EQ(layout.block_size, test.block_size) << test.size;
    EXPECT_EQ(layout.count, test.count) << test.size;
  }
}

TEST_F(Transfers, UploadAppearsWhenItIsComplete) {
  const std::string content = Noise(2500);
  Write(Path("b"), "old");
  EXPECT_EQ(Upload("b", 2500, 1000, {{"compressedOption", 1}}),
            Json({{"request", "uploadFile"}, {"fileID", "u1"}, {"compressedOption", "1"}}));
  EXPECT_EQ(Block(2, content.substr(2000))["md5"], MD5(content.substr(2000)));
  EXPECT_EQ(Block(0, Noise(1000))["md5"], MD5(content.substr(0, 1000)));
  EXPECT_EQ(Read(Path("b")), "old");
  EXPECT_EQ(Files(), std::vector<std::string>{"b"});  // nothing would survive a crash

  FileBlock packed;
  const std::string plain(1000, 'x');
  ASSERT_TRUE(CompressBlock(Bytes(plain), &packed));
  EXPECT_EQ(Block(1, Text(packed), 1)["md5"], MD5(plain));
  EXPECT_EQ(Close("u1"), Json({{"request", "closeFile"}, {"fileID", "u1"}}));
  EXPECT_TRUE(Read(Path("b")) == content.substr(0, 1000) + plain + content.substr(2000));
  EXPECT_EQ(Files(), std::vector<std::string>{"b"});
  struct stat status{};
  ASSERT_EQ(stat(Path("b").c_str(), &status), 0);
  EXPECT_EQ(status.st_mtime, FileTimeToUnixTime(133485408000000000));
  ASSERT_EQ(finished_.size(), 1u);
  EXPECT_EQ(finished_[0].path, Path("b"));
}

TEST_F(Transfers, LargeBlocksAreCheckedBesideTheNextOnes) {
  constexpr size_t kSize = 2 << 20;
  const std::string noise = Noise(kSize), plain(kSize, 'x');
  FileBlock packed;
  ASSERT_TRUE(CompressBlock(Bytes(plain), &packed));
  Upload("b", 2 * kSize, kSize, {{"compressedOption", 1}});
  EXPECT_EQ(Block(0, noise)["md5"], MD5(noise));
  EXPECT_EQ(Block(1, Text(packed), 1)["md5"], MD5(plain));
  EXPECT_FALSE(Close("u1").contains("error"));
  EXPECT_TRUE(Read(Path("b")) == noise + plain);
}

TEST_F(Transfers, UnfinishedUploadLeavesTheOldFile) {
  Write(Path("b"), "old");
  const std::vector<std::string> before = Files();
  struct {
    const char* end;
    bool error;
  } const cases[] = {{"closeFile", true}, {"cancelFile", false}};
  for (const auto& test : cases) {
    Upload("b", 2500, 1000);
    Block(0, Noise(1000));
    Block(0, Noise(1000));  // again: no other one
    Block(2, Noise(500));
    for (const auto& [id, data] : std::vector<std::pair<int, std::string>>{
             {1, Noise(999)}, {1, Noise(1001)}, {3, Noise(1000)}, {-1, Noise(1000)}, {1, ""}})
      EXPECT_FALSE(Block(id, data).contains("md5")) << id << " " << data.size();
    const Json answer = Ask({{"request", test.end}, {"fileID", "u1"}}).json;
    EXPECT_EQ(answer.contains("error"), test.error);
    EXPECT_EQ(finished_.back().result, 2);
    EXPECT_EQ(finished_.back().missing, 1000u);
    EXPECT_EQ(Files(), before);
  }
  Upload("b", 2500, 1000);
  manager_.Stop();
  EXPECT_EQ(Files(), before);
  EXPECT_EQ(Read(Path("b")), "old");
}

/// The page of a block that is missing stops the write of it, as a disk that hangs would.
TEST_F(Transfers, EndLeavesBehindWhatHangs) {
  const UniqueFd faults(static_cast<int>(syscall(SYS_userfaultfd, O_CLOEXEC | O_NONBLOCK)));
  if (!faults) GTEST_SKIP() << "needs root";
  const auto page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
  void* const memory =
      mmap(nullptr, page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  uffdio_api api{.api = UFFD_API};
  uffdio_register range{.range = {.start = reinterpret_cast<uintptr_t>(memory), .len = page},
                        .mode = UFFDIO_REGISTER_MODE_MISSING};
  ASSERT_EQ(ioctl(faults.get(), UFFDIO_API, &api), 0);
  ASSERT_EQ(ioctl(faults.get(), UFFDIO_REGISTER, &range), 0);

  Upload("b", page, page);
  std::thread writer([&] {
    manager_.AddAction(7, 3, R"({"request":"uploadBlock","fileID":"u1","blockID":"0"})",
                       {static_cast<const std::byte*>(memory), page});
  });
  pollfd hangs{faults.get(), POLLIN, 0};
  poll(&hangs, 1, 20000);
  EXPECT_EQ(hangs.revents, POLLIN);
  manager_.Stop();
  EXPECT_FALSE(manager_.busy());
  uffdio_zeropage zero{.range = range.range};
  EXPECT_EQ(ioctl(faults.get(), UFFDIO_ZEROPAGE, &zero), 0);
  writer.join();
  EXPECT_TRUE(Eventually([&] { return Files().empty(); }));
  munmap(memory, page);
}

TEST_F(Transfers, BlockThatWasHalfReplacedIsMissing) {
  Write(Path("b"), "old");
  Upload("b", 2000, 1000);
  Block(0, std::string(1000, 'a'));
  Block(1, std::string(1000, 'a'));
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &usual), 0);
  const auto old_handler = signal(SIGXFSZ, SIG_IGN);
  const rlimit low = {.rlim_cur = 1500, .rlim_max = usual.rlim_max};
  setrlimit(RLIMIT_FSIZE, &low);
  const Json refused = Block(1, std::string(1000, 'b'));
  setrlimit(RLIMIT_FSIZE, &usual);
  signal(SIGXFSZ, old_handler);
  EXPECT_FALSE(refused.contains("md5"));
  EXPECT_TRUE(Close("u1").contains("error"));
  EXPECT_EQ(Read(Path("b")), "old");
}

TEST_F(Transfers, UploadForTheDesktopIsNotRenamed) {
  Upload("b", 3, 1000, {{"type", "fileCP"}});
  EXPECT_EQ(desktop_upload_, "u1");
  Block(0, "abc");
  EXPECT_EQ(Read(Path("u1")), "abc");
  EXPECT_FALSE(Close("u1").contains("error"));
  EXPECT_TRUE(Files().empty());
}

TEST_F(Transfers, HostileRequestsTouchNothing) {
  Write(Path("mine"), "precious");
  mkfifo(Path("fifo").c_str(), 0666);
  symlink(Path("mine").c_str(), Path("link").c_str());
  const std::vector<std::string> before = Files();
  const Json uploads[] = {
      {{"fileID", "mine"}},
      {{"fileID", "link"}},
      {{"fileID", "../x"}},
      {{"fileID", ".."}},
      {{"fileID", ""}},
      {{"fileName", "../x"}},
      {{"fileName", "a/../x"}},
      {{"fileName", "/x"}},
      {{"fileName", "a/"}},
      {{"fileName", std::string("a\0b", 3)}},
      {{"fullPath", "x"}},
      {{"blockSize", 0}},
      {{"blockSize", 20 * 1024 * 1024 + 1}},
      {{"blockSize", 1}, {"fileSize", uint64_t{1} << 40}},
      {{"fileSize", uint64_t{1} << 63}, {"blockSize", 20 * 1024 * 1024}},
  };
  for (const Json& upload : uploads) {
    const Json answer = Upload("x", 1000, 1000, upload);
    EXPECT_TRUE(answer.is_null() || answer.contains("error")) << upload;
    EXPECT_EQ(Files(), before) << upload;
  }
  for (const char* path : {"fifo", "", "none"})
    EXPECT_TRUE(Download(Path(path)).json.contains("error")) << path;
  EXPECT_TRUE(AskRaw("[1]").json.is_null());
  EXPECT_TRUE(AskRaw(std::string(200000, '[')).json.is_null());
  EXPECT_EQ(Read(Path("mine")), "precious");
}

TEST_F(Transfers, OddNamesAreTakenAsTheyAre) {
  const std::string names[] = {"a b#%+\"'\n.txt", "\xe6\x97\xa5 \xf4\x8f\xb8\x80",
                               "caf\xe9",         "\xf4\x8f",
                               "\xff\xfe",        std::string(255, 'n')};
  for (const std::string& name : names) {
    Write(Path(name), "1");
    AskRaw(FtcAnswer("downloadFile")
               .Add("fileID", "d1")
               .Add("fileName", name)
               .Add("fullPath", Path(name))
               .Dump());
    EXPECT_TRUE(name[0] == 'a' || raw_answer_.find('"' + name + '"') != std::string::npos);
    EXPECT_EQ(Fetch("0").data, "1") << name;
    fs::remove(Path(name));
    AskRaw(FtcAnswer("uploadFile")
               .Add("fileID", "u1")
               .Add("fileName", name)
               .Add("fullPath", Path(name))
               .Add("fileSize", 1)
               .Add("blockSize", 1)
               .Dump());
    Block(0, "2");
    Close("u1");
    EXPECT_EQ(Read(Path(name)), "2") << name;
  }
}

TEST_F(Transfers, PermissionHoldsForTheWholeTransfer) {
  Write(Path("a"), "1");
  manager_.SetTransferControl(1);
  EXPECT_EQ(Download(Path("a")).json["error"], "Not allow to download file.");
  EXPECT_TRUE(Fetch("0").json.is_null());
  EXPECT_EQ(Close("d1"), Json({{"request", "closeFile"}, {"fileID", "d1"}}));
  EXPECT_TRUE(Close("d1").is_null());
  EXPECT_TRUE(finished_.empty());
  manager_.SetTransferControl(2);
  EXPECT_EQ(Upload("b", 1, 1),
            Json({{"request", "uploadFile"}, {"error", "Not allow to upload file"}}));
  EXPECT_TRUE(Block(0, "1").is_null());
  manager_.SetTransferControl(4);
  EXPECT_TRUE(Download(Path("a")).json.contains("error"));
  EXPECT_TRUE(Upload("b", 1, 1).contains("error"));
  EXPECT_EQ(Files(), std::vector<std::string>{"a"});
}

TEST_F(Transfers, FilesAreTouchedAsTheirUser) {
  const auto nobody = UserAccount::Find("nobody");
  if (geteuid() != 0 || !nobody) GTEST_SKIP() << "needs root";
  Write(Path("a"), "secret");
  chmod(Path("a").c_str(), 0640);
  chmod(dir_.path().c_str(), 0755);
  fs::create_directory(Path("roots"));
  fs::permissions(Path("roots"), fs::perms(0700));
  user_ = nobody;
  EXPECT_EQ(Download(Path("a")).json["error"], "Permission denied");
  EXPECT_EQ(Upload("b", 1, 1)["error"], "create file error: Permission denied");
  Write(Path("roots/readable"), "secret");
  const UniqueFd file(open(Path("roots/readable").c_str(), O_RDONLY));
  EXPECT_TRUE(Download("/proc/self/fd/" + std::to_string(file.get())).json.contains("error"));

  // The folder is moved away under a running upload, and a link to root's takes its place.
  const std::string open = Path("open"), moved = Path("moved");
  fs::create_directory(open);
  chown(open.c_str(), nobody->uid, nobody->gid);
  Upload("open/b", 1, 1, {{"fileName", "b"}});
  fs::rename(open, moved);
  fs::create_directory_symlink(Path("roots"), open);
  Block(0, "1");
  EXPECT_FALSE(Close("u1").contains("error"));
  EXPECT_FALSE(fs::exists(Path("roots/b")));
  struct stat status{};
  ASSERT_EQ(stat((moved + "/b").c_str(), &status), 0);
  EXPECT_EQ(status.st_uid, nobody->uid);

  user_.reset();
  EXPECT_EQ(Download(Path("a")).json["error"], "Permission denied");
}

TEST_F(Transfers, FullDiskIsToldAtOnce) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  // The size is beyond any disk here, whatever it has free.
  EXPECT_TRUE(Upload("big", uint64_t{100} << 40, 20 << 20).contains("error"));
  EXPECT_TRUE(Files().empty());
}

}  // namespace
