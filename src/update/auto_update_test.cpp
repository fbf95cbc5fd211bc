#include "update/auto_update.h"

#include <sys/stat.h>

#include "backend/testing/cloud_fixture.h"
#include "base/packages.h"
#include "base/paths.h"
#include "base/test_dir.h"
#include "base/test_eventually.h"
#include "base/text.h"
#include "base/version.h"

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

/// Stand-ins for systemd and apt. The installation's unit runs, and what apt is to install is kept
/// as "installed".
const fs::path& Machine() {
  static TestDir directory;
  static const fs::path path = [] {
    fs::path root = directory.path();
    const std::map<std::string, std::string> programs = {
        {"systemctl", "[ \"$1\" = show ] && cat \"$place/state\" 2>/dev/null\nexit 0\n"},
        {"systemd-run",
         "shift\necho active > $place/state\n"
         "{ \"$@\"; rm $place/state; } > /dev/null 2>&1 &\n"},
        {"apt", "cp \"$3\" \"$place/installed\"\n"}};
    for (const auto& [name, script] : programs) {
      std::ofstream(root / name) << "#!/bin/sh\nplace=" << root.string()
                                 << "\n[ \"$1\" = show ] || echo " << name
                                 << " \"$@\" >> \"$place/calls\"\n"
                                 << script;
      fs::permissions(root / name, fs::perms(0755));
    }
    SetProcessEnv("PATH", root.string() + ":" + GetProcessEnv("PATH").value_or(""));
    SetProcessEnv("XDG_RUNTIME_DIR", root);
    return root;
  }();
  return path;
}

class AutoUpdateTest : public CloudTest {
 protected:
  void SetUp() override {
    Machine();
    if (!PackageManager::Instance().use_deb_) GTEST_SKIP() << "needs a system with deb packages";
    for (const char* name : {"calls", "installed", "state"}) fs::remove(Machine() / name);
    const fs::path packages = directory_ / "packages";
    package_ = packages / ("streamer_9.9_" + PackageManager::Instance().arch_ + ".deb");
    Build("Version: 9.9", package_);
    Build("Version: 9.8", packages / "streamer_9.8_mips.deb");
    std::ofstream(packages / "streamer_9.9_x86_64.rpm") << "rpm";
    ASSERT_EQ(System("cd '" + directory_.string() + "' && tar -czf update.tar.gz packages"), 0);
    std::ofstream(directory_ / "notes.html") << "Better than ever.";
    offer_ = {{"version", "9.9.0.0"},
              {"url", "https://files.quillmere.test/update.tar.gz?signature=top-secret"},
              {"sha256", Digest("sha256sum", "update.tar.gz")},
              {"notes_url", "https://files.quillmere.test/notes.html"},
              {"notes_sha256", Digest("sha256sum", "notes.html")},
              {"product_code", "QMSL00"}};
  }

  void Build(const std::string& version, const fs::path& package) {
    const fs::path tree = directory_ / "tree";
    fs::create_directories(tree / "DEBIAN");
    fs::create_directories(package.parent_path());
    std::ofstream(tree / "DEBIAN/control")
        << "Package: streamer\n"
        << version << "\nArchitecture: all\nMaintainer: m <m@example.com>\nDescription: test\n";
    ASSERT_EQ(SystemFull("dpkg-deb", {"--build", tree, package}), 0);
  }

  std::string Digest(const std::string& tool, const std::string& file) {
    std::vector<std::string> lines;
    SystemFull(tool, {directory_ / file}, "", &lines);
    return lines.at(0).substr(0, lines[0].find(' '));
  }

  void Offer(const Json& data) {
    Answer({{"GET /api/varnok/v3/check_update",
             {{"body", Json{{"result", 20200}, {"data", data}}.dump()}}},
            {"GET /update.tar.gz", {{"file", directory_ / "update.tar.gz"}}},
            {"GET /notes.html", {{"file", directory_ / "notes.html"}}},
            {"GET /api/v1/echo/dev-1", {{"body", R"({"result":20200,"data":{"token":"@last"}})"}}},
            {"GET /api/v1/regions", {{"body", R"({"result":20200,"data":{"region_code":"US",
                          "fqdn":{"api":"us.quillmere.test"}}})"}}},
            {"*", {{"body", R"({"result":20200})"}}}});
  }

  /// The "reason_code" of the last failure report, or 0.
  int Reported() {
    int reason = 0;
    for (const Json& request : Requests()) {
      if (request["path"] == "/api/varnok/v3/report_status")
        reason = Json::parse(request["body"].get<std::string>())["status_update"][0]["data"].value(
            "reason_code", 0);
    }
    return reason;
  }

  void TearDown() override { EXPECT_FALSE(refusing_); }

  static std::string Content(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
  }
  static bool Installs(const fs::path& package) {
    // The unit's last step comes when all is over.
    return Eventually([] {
             return Content(Machine() / "calls").find("\nsystemctl start QMStreamer") !=
                    std::string::npos;
           }) &&
           Content(Machine() / "installed") == Content(package);
  }
  static size_t WorkDirs() {
    std::error_code none;
    fs::directory_iterator dirs(GetRuntimePath() + "/auto_update", none);
    return none ? 0 : std::distance(dirs, fs::directory_iterator());
  }

  /// Sessions are refused from before the installation to its end.
  void Refuse(bool refuse) {
    EXPECT_NE(refusing_, refuse);
    refusing_ = refuse;
    EXPECT_FALSE(fs::exists(Machine() / "state"));
  }

  bool refusing_ = false;
  std::unique_lock<std::shared_mutex> HoldOrders() {
    return order_at_work_ ? std::unique_lock<std::shared_mutex>() : std::unique_lock(orders_);
  }

  bool order_at_work_ = false;
  std::shared_mutex orders_;
  std::atomic<int> sessions_ = 0;
  AutoUpdate update_{{.start_job = [](auto job) { job(); },
                      .access_token = [] { return "T2:token"; },
                      .active_sessions = [this] { return sessions_.load(); },
                      .refuse_sessions = [this](bool refuse) { Refuse(refuse); },
                      .hold_orders = [this] { return HoldOrders(); }}};
  fs::path package_;
  Json offer_;
};

TEST_F(AutoUpdateTest, InstallsWhatTheBackEndOffersAndReportsItAfterwards) {
  Offer(offer_);
  update_.CheckAndDownload(true, true, true);
  EXPECT_TRUE(Installs(package_));
  EXPECT_EQ(WorkDirs(), 0u);
  EXPECT_THAT(Content(Machine() / "calls"),
              HasSubstr("systemctl reset-failed quillmere_streamer_auto_update\nsystemd-run "
                        "--unit=quillmere_streamer_auto_update env LANG=C /bin/sh -c"));
  EXPECT_EQ(Reported(), 0);
  registry_.WriteUint64("AutoUpdateLastCheck", time(nullptr) - 1);
  update_.CheckAndDownload(true, true, true);  // within 12 hours
  EXPECT_TRUE(Requests().empty());

  // The old version logs in again while the new one is being installed.
  std::ofstream(Machine() / "state") << "active\n";
  update_.ReportUpdateResult();
  EXPECT_EQ(Reported(), 0);
  update_.CheckAndDownload(true, true, false);  // ordered once more
  EXPECT_TRUE(Requests().empty());
  fs::remove(Machine() / "state");
  update_.ReportUpdateResult();
  EXPECT_EQ(Reported(), 202);
  update_.ReportUpdateResult();
  EXPECT_EQ(Reported(), 0);

  UpdateResult{.target_version = kProductVersion}.Save();
  update_.ReportUpdateResult();
  EXPECT_EQ(Reported(), 0);
  EXPECT_FALSE(registry_.HasKey("UpdateNeedReport"));
  EXPECT_FALSE(registry_.HasKey("UpdateTargetVersion"));
}

TEST_F(AutoUpdateTest, InstallsNothingThatIsNotVerified) {
  const struct {
    const char* member;
    const char* value;
    int reason;
  } cases[] = {{"sha256", "00", 201},
               {"url", "https://files.quillmere.test/notes.html", 201},
               {"url", "https://files.quillmere.test/..", 201},
               {"notes_sha256", "00", 999},
               {"notes_url", "", 999},
               {"version", "", 999},
               {"product_code", "OTHER", 999}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.member);
    Json offer = offer_;
    offer[each.member] = each.value;
    Offer(offer);
    update_.CheckAndDownload(true, true, false);
    EXPECT_EQ(Reported(), each.reason);
    EXPECT_EQ(WorkDirs(), 0u);
  }
  EXPECT_EQ(Content(Machine() / "calls"), "");
  EXPECT_FALSE(registry_.HasKey("UpdateNeedReport"));
}

TEST_F(AutoUpdateTest, NeverInterruptsASessionOrAnOrder) {
  Offer(offer_);
  sessions_ = 1;
  update_.CheckAndDownload(true, true, false);
  EXPECT_EQ(Reported(), 102);

  // One that begins during the download.
  sessions_ = 0;
  AutoUpdate late({.start_job = [](auto job) { job(); },
                   .access_token = [] { return ""; },
                   .active_sessions = [this] { return sessions_++; },
                   .refuse_sessions = [this](bool refuse) { Refuse(refuse); },
                   .hold_orders = [this] { return HoldOrders(); }});
  late.CheckAndDownload(true, true, false);
  EXPECT_EQ(Reported(), 102);

  sessions_ = 0;
  order_at_work_ = true;
  update_.CheckAndDownload(true, true, false);
  EXPECT_EQ(Reported(), 102);
  EXPECT_EQ(WorkDirs(), 0u);
  EXPECT_EQ(Content(Machine() / "calls"), "");

  sessions_ = 0;
  registry_.WriteBool("AutoUpdateEnable", false);
  update_.CheckAndDownload(true, true, false);
  EXPECT_EQ(Reported(), 101);
}

TEST_F(AutoUpdateTest, ChecksTwiceADayAtMost) {
  UseGateway();
  for (const auto& [age, allowed] :
       std::map<int, bool>{{43190, false}, {43200, true}, {-5, true}}) {
    registry_.WriteUint64("AutoUpdateLastCheck", time(nullptr) - age);
    update_.CheckAndDownload(true, true, true);
    EXPECT_EQ(!Requests().empty(), allowed) << age;
  }
  update_.CheckAndDownload(true, true, false);
  EXPECT_FALSE(Requests().empty());
}

TEST_F(AutoUpdateTest, APersonMayInstallOnlyWhatIsOffered) {
  Offer(offer_);
  const fs::path forged = directory_ / "forged.deb";
  Build("Version: 9.9.1", forged);
  const struct {
    fs::path file;
    bool installed;
  } cases[] = {{forged, false}, {package_, true}, {directory_ / "update.tar.gz", true}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.file);
    fs::remove(Machine() / "calls");
    const std::string work_dir = update_.CreateWorkDir(0);
    const std::string copy = work_dir + "/update" + each.file.extension().string();
    fs::copy(each.file, copy);
    update_.InstallOffered(copy, offer_, work_dir);
    if (each.installed)
      EXPECT_TRUE(Installs(package_));
    else
      EXPECT_EQ(Content(Machine() / "calls"), "");
    EXPECT_FALSE(fs::exists(work_dir));
  }
}

TEST_F(AutoUpdateTest, AGatewayHasItsOwnForm) {
  UseGateway();
  Offer({{"version", "9.9"},
         {"url", "https://files.quillmere.test/update.tar.gz"},
         {"sha1", Digest("sha1sum", "update.tar.gz")},
         {"product_code", "ANY"}});
  update_.CheckAndDownload(true, true, true);
  EXPECT_EQ(RequestLines().at(0), "GET /api/varnok/v3/check_update?dev_uuid=dev-1");
  EXPECT_TRUE(Installs(package_));
}

}  // namespace
