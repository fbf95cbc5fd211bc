#include "management/file_order.h"

#include <pwd.h>
#include <sys/stat.h>

#include "management/testing/order_fixture.h"

namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

class FileOrderTest : public OrderTest {
 protected:
  void SetUp() override {
    OrderTest::SetUp();
    if (IsSkipped()) return;
    Serve({{"f", "new"}});
    place_ = directory_ / "place";
    fs::create_directory(place_);
  }

  Json File(const std::string& destination, const Json& changes = Json::object()) const {
    Json file = {{"file_url", Url("f")}, {"dest_path", destination}, {"checksum", Sha256("new")}};
    file.update(changes);
    return file;
  }

  /// As root, or as the user whose password is "right".
  FilesResult Run(const Json& files, const std::string& user = "") {
    Json order = {{"action_id", "17"}, {"action_log_id", "9"}, {"files", files}};
    if (user.empty()) {
      std::string checksums;
      for (const Json& file : files)
        checksums += (checksums.empty() ? "" : ",") + JsonToString(JsonMember(file, "checksum"));
      order["default_credential"] = Consent("17", checksums);
    } else {
      AddAccount(order, user, "right");
    }
    return RunFileOrder(order, 10ms, [](const FilesResult&) {});
  }

  int Outcome(const Json& file, const std::string& user = "") {
    return Run(Json::array({file}), user).outcomes.at(file["dest_path"]);
  }

  size_t FilesIn(const fs::path& folder) {
    return std::distance(fs::directory_iterator(folder), fs::directory_iterator());
  }

  fs::path place_;
};

TEST_F(FileOrderTest, TellsTheOutcomeOfEachFile) {
  std::ofstream(place_ / "old") << "old";
  std::ofstream(place_ / "same") << "new";
  fs::create_directory(place_ / "folder");
  const struct {
    const char* path;
    Json changes;
    int outcome;
  } cases[] = {
      {"a", {}, FILE_PLACED},
      {"same", {}, FILE_THERE},
      {"old", {}, FILE_EXISTS},
      {"b", {{"checksum", Sha256("other")}}, FILE_WRONG_CHECKSUM},
      {"b", {{"file_url", "https://a.quillmere.test/none"}}, FILE_NOT_DOWNLOADED},
      {"b", {{"chmod", "x+q"}}, FILE_CHMOD_FAILED},
      {"b", {{"chgrp", "no such group"}}, FILE_CHGRP_FAILED},
      {"b", {{"chown", "--reference=/etc/passwd"}}, FILE_CHOWN_FAILED},
      {"b/", {}, FILE_NOT_TRIED},
      {"folder/..", {}, FILE_NOT_TRIED},
      {"none/b", {}, FILE_NO_FOLDER},
      {"old/b", {{"create_dir", true}}, FILE_NO_FOLDER},
      {"folder", {{"overwrite", true}}, FILE_NOT_WRITTEN},
      {"old", {{"overwrite", true}}, FILE_PLACED},
      {"made/here/b", {{"create_dir", true}}, FILE_PLACED},
  };
  Answer({{"GET /f", {{"body", "new"}}}, {"HEAD /f", {{"body", "new"}}}});
  for (const auto& each : cases) {
    SCOPED_TRACE(each.path + each.changes.dump());
    EXPECT_EQ(
        Outcome(File(place_ / each.path, each.changes.is_null() ? Json::object() : each.changes)),
        each.outcome);
  }
  EXPECT_EQ(Content(place_ / "old"), "new");
  EXPECT_EQ(Content(place_ / "made/here/b"), "new");
  EXPECT_EQ(FilesIn(place_ / "folder"), 0u);
  EXPECT_EQ(FilesIn(place_), 5u);  // no part of a file is left
}

TEST_F(FileOrderTest, AppliesModeAndOwner) {
  const uid_t nobody = getpwnam("nobody")->pw_uid;
  for (const auto& [mode, expected] : std::map<std::string, mode_t>{
           {"", 0644}, {"0600", 0600}, {"+x", 0755}, {"-r", 0200}, {"u=rw,g=,o=", 0600}}) {
    const std::string path = place_ / ("mode" + mode);
    EXPECT_EQ(Outcome(File(path, {{"chmod", mode}, {"chown", "nobody"}})), FILE_PLACED) << mode;
    struct stat status{};
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, expected) << mode;
    EXPECT_EQ(status.st_uid, nobody);
  }
}

TEST_F(FileOrderTest, TheResultCountsAllFiles) {
  FilesResult done = Run(Json::array({File(place_ / "a"), File(place_ / "b")}));
  EXPECT_EQ(done.result, 1);
  EXPECT_EQ(done.user, "");
  done = Run(Json::array({File(place_ / "a"), File(place_ / "no/b")}));
  EXPECT_EQ(done.result, 0);
  EXPECT_EQ(done.outcomes.size(), 2u);
  EXPECT_EQ(Run(Json::array()).result, 0);
  EXPECT_EQ(Run("files").result, 0);

  // Consent for two files, in their order.
  Json order = {{"action_id", "17"},
                {"action_log_id", "9"},
                {"files", {File(place_ / "c"), File(place_ / "d")}},
                {"default_credential", Consent("17", Sha256("new") + "," + Sha256("other"))}};
  done = RunFileOrder(order, 1s, [](const FilesResult&) {});
  EXPECT_EQ(done.outcomes, (std::map<std::string, int>{{place_ / "c", 2}, {place_ / "d", 0}}));
  order["default_credential"] = Consent("17", Sha256("new"));
  EXPECT_EQ(RunFileOrder(order, 1s, [](const FilesResult&) {}).result, -6);
}

TEST_F(FileOrderTest, AUserReachesOnlyWhatIsHis) {
  const uid_t nobody = getpwnam("nobody")->pw_uid;
  const fs::path precious = directory_ / "precious", own = place_ / "own";
  std::ofstream(precious) << "precious";
  fs::create_directory(own);
  ASSERT_EQ(chown(own.c_str(), nobody, nobody), 0);
  fs::create_symlink(directory_, own / "out");
  for (const Json& file :
       {File(precious, {{"overwrite", true}}), File(own / "out/precious", {{"overwrite", true}}),
        File(place_ / "x"), File(own / "out/x", {{"create_dir", true}})})
    EXPECT_EQ(Outcome(file, "nobody"), FILE_NOT_WRITTEN) << file;
  EXPECT_EQ(Outcome(File(place_ / "x/y", {{"create_dir", true}}), "nobody"), FILE_MKDIR_FAILED);
  EXPECT_EQ(Outcome(File(own / "x", {{"chown", "root"}}), "nobody"), FILE_CHOWN_FAILED);
  EXPECT_EQ(Content(precious), "precious");

  EXPECT_EQ(Outcome(File(own / "x", {{"checksum", ""}}), "nobody"), FILE_NOT_TRIED);
  EXPECT_EQ(Outcome(File(own / "file", {{"chmod", "0400"}}), "nobody"), FILE_PLACED);
  struct stat status{};
  ASSERT_EQ(stat((own / "file").c_str(), &status), 0);
  EXPECT_EQ(status.st_uid, nobody);
  EXPECT_EQ(FilesIn(own), 2u);
}

TEST_F(FileOrderTest, PlantedFilesAreReplacedNotFollowed) {
  const fs::path precious = directory_ / "precious";
  std::ofstream(precious) << "precious";
  fs::create_symlink(precious, place_ / ".a.17.9");  // where the download is to go
  fs::create_symlink(precious, place_ / "a");
  ASSERT_EQ(mkfifo((place_ / "pipe").c_str(), 0600), 0);
  EXPECT_EQ(Outcome(File(place_ / "a", {{"overwrite", true}, {"chmod", "777"}})), FILE_PLACED);
  EXPECT_EQ(Outcome(File(place_ / "pipe", {{"overwrite", true}})), FILE_PLACED);
  EXPECT_EQ(Content(precious), "precious");
  EXPECT_FALSE(fs::is_symlink(place_ / "a"));

  // Nor does a user lead root to places that are not his.
  const uid_t nobody = getpwnam("nobody")->pw_uid;
  const fs::path own = place_ / "own", target = directory_ / "target";
  for (const fs::path& folder : {own, own / "real", target}) {
    fs::create_directory(folder);
    ASSERT_EQ(chown(folder.c_str(), folder == target ? 0 : nobody, 0), 0);
  }
  for (const auto& [name, to] : std::map<std::string, fs::path>{
           {"out", target}, {"up", "../../target"}, {"in", "real"}, {"loop", "loop/loop"}}) {
    fs::create_symlink(to, own / name);
    ASSERT_EQ(lchown((own / name).c_str(), nobody, 0), 0);
  }
  fs::create_symlink(own / "in", place_ / "roots");
  EXPECT_EQ(Outcome(File(own / "out/x")), FILE_NOT_WRITTEN);
  EXPECT_EQ(Outcome(File(own / "up/x")), FILE_NOT_WRITTEN);
  EXPECT_EQ(Outcome(File(own / "out/new/x", {{"create_dir", true}})), FILE_MKDIR_FAILED);
  EXPECT_EQ(Outcome(File(own / "loop/x", {{"create_dir", true}})), FILE_MKDIR_FAILED);
  EXPECT_EQ(FilesIn(target), 0u);
  EXPECT_EQ(Outcome(File(own / "in/x")), FILE_PLACED);
  EXPECT_EQ(Outcome(File(place_ / "roots/new/x", {{"create_dir", true}})), FILE_PLACED);
  EXPECT_EQ(FilesIn(own / "real"), 2u);

  for (const char* name : {"-f", "a b", "$(id)", "'\"\n;"})
    EXPECT_EQ(Outcome(File(place_ / name, {{"chmod", "600"}})), FILE_PLACED) << name;
  EXPECT_EQ(Outcome(File(std::string("/etc/passwd\0x", 13))), FILE_NOT_TRIED);
}

}  // namespace
