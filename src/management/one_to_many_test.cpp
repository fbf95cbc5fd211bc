#include "management/one_to_many.h"

#include <sys/stat.h>

#include "base/job_threads.h"
#include "base/logger.h"
#include "base/test_eventually.h"
#include "management/testing/order_fixture.h"

namespace {

using testing::HasSubstr;
using testing::Not;

class OneToManyTest : public OrderTest {
 protected:
  void SetUp() override {
    OrderTest::SetUp();
    if (IsSkipped()) return;
    registry_.WriteInt("CloudTeamID", 5);
    registry_.WriteString("CloudTeamOwner", "owner@example.com");
    SetLoggerSink(LOG_QMF, 0, directory_ / "log");
    SetLoggerSink(LOG_OBJ, 0, directory_ / "log.obj");
    SetLogLevel(LOG_QMF, 0);
    SetLogLevel(LOG_OBJ, 0);
    Restart();
  }

  void Restart() {
    service_ = std::make_unique<OneToMany>([](auto job) { job(); }, [] { return "T2:token"; },
                                           directory_ / "orders");
    service_->second_ = std::chrono::milliseconds(10);
  }

  Json Script(const std::string& log_id, const std::string& script) {
    return {{"action_id", "17"},
            {"action_log_id", log_id},
            {"schedule_name", "Run Now"},
            {"command_url", Url("a.sh")},
            {"checksum", Sha256(script)},
            {"parameters", "--pin top-secret"},
            {"default_credential", Consent("17", Sha256(script))}};
  }

  /// The bodies of the reports since the last call.
  std::vector<Json> Reports(const std::string& path = "/servers/schedule_result") {
    std::vector<Json> reports;
    for (const Json& request : Requests()) {
      if (request["path"] == "/api/varnok/v3" + path)
        reports.push_back(Json::parse(request["body"].get<std::string>()));
    }
    return reports;
  }

  std::unique_ptr<OneToMany> service_;
};

TEST_F(OneToManyTest, ReportsEveryOrderOnce) {
  const std::string script = "#!/bin/sh\necho x >> " + (directory_ / "runs").string() + "\n";
  Serve({{"a.sh", script}, {"f", "new"}});
  Json commands = {
      {"check_credential", {{"check_session_id", "c1"}}},
      {"action_file_linux",
       {{"action_id", "17"},
        {"action_log_id", "1"},
        {"files",
         {{{"file_url", Url("f")}, {"dest_path", directory_ / "f"}, {"checksum", Sha256("new")}}}},
        {"default_credential", Consent("17", Sha256("new"))}}},
      {"action_executable_linux", Script("1", script)}};
  AddAccount(commands["check_credential"], "nobody", "right");
  service_->HandleAction(commands);

  std::vector<Json> results;
  for (const Json& request : Requests()) {
    if (request["method"] != "POST") continue;
    Json report = Json::parse(request["body"].get<std::string>());
    report.erase("schedule");
    results.push_back(report);
  }
  ASSERT_EQ(results.size(), 3u);
  EXPECT_EQ(results[0]["status_update"][0]["data"],
            (Json{{"check_session_id", "c1"}, {"result", 1}}));
  EXPECT_EQ(results[0]["email"], "owner@example.com");
  EXPECT_EQ(
      results[1],
      (Json{{"dev_uuid", "dev-1"},
            {"action_kind", 12},
            {"action_id", "17"},
            {"action_log_id", "1"},
            {"result", 1},
            {"domain", ""},
            {"user", ""},
            {"data", {{"download_result", {{{"dest_path", directory_ / "f"}, {"result", 2}}}}}}}));
  EXPECT_EQ(results[2], (Json{{"qzb_team_id", 5},
                              {"dev_uuid", "dev-1"},
                              {"action_kind", 13},
                              {"action_id", "17"},
                              {"action_log_id", "1"},
                              {"result", 1},
                              {"log_file", false},
                              {"data", nullptr}}));

  // The same order over the other road, and after a restart.
  commands["action_executable_linux"]["default_credential"] = Consent("17", Sha256(script), 9);
  commands["action_executable_linux"]["command_url"] = Url("a.sh") + "&again";
  commands["action_file_linux"]["files"][0]["file_url"] = Url("f") + "&again";
  service_->HandleAction(commands);
  Restart();
  service_->HandleAction(commands);
  service_->ReportUnfinished();
  EXPECT_EQ(Reports().size(), 0u);
  EXPECT_EQ(Content(directory_ / "runs"), "x\n");

  // Another order may use the ids again.
  Json again = Script("1", script);
  again["parameters"] = "new";
  service_->HandleAction({{"action_executable_linux", again}});
  EXPECT_EQ(Reports().size(), 1u);
  EXPECT_EQ(Content(directory_ / "runs"), "x\nx\n");

  const std::string log = Content(directory_ / "log") + Content(directory_ / "log.obj");
  EXPECT_THAT(log, HasSubstr("https://files.quillmere.test/a.sh"));
  for (const std::string& secret :
       {std::string("top-secret"), commands["check_credential"]["password"].get<std::string>(),
        commands["action_executable_linux"]["default_credential"].get<std::string>()})
    EXPECT_THAT(log, Not(HasSubstr(secret)));
}

TEST_F(OneToManyTest, ARefusedOrderMayComeAgainWithConsent) {
  const std::string script = "#!/bin/sh\n";
  Json order = Script("4", script);
  for (const bool arrives : {true, false}) {  // the report of the refusal
    Answer(arrives ? Json{{"*", {{"body", R"({"result":20200})"}}}} : Json::object());
    order["default_credential"] = Consent("17", Sha256(script), 999);
    service_->HandleAction({{"action_executable_linux", order}});
    EXPECT_EQ(Reports().at(0)["result"], -6);

    Serve({{"a.sh", script}});
    order["default_credential"] = Consent("17", Sha256(script));
    service_->HandleAction({{"action_executable_linux", order}});
    const auto reports = Reports();
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(reports[0]["result"], 1);
    order["action_log_id"] = "5";
  }
}

TEST_F(OneToManyTest, OrdersWithoutUsableIdsAreRefused) {
  Serve({{"a.sh", "true"}});
  for (const char* id : {"", "../../etc/x"}) {
    service_->HandleAction({{"action_executable_linux", Script(id, "true")},
                            {"action_file_linux", {{"action_id", id}, {"action_log_id", "1"}}}});
    const auto reports = Reports();
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_EQ(reports[0]["result"], 0);
    EXPECT_EQ(reports[1]["result"], 0);
  }
  service_->HandleAction({{"action_executable_linux", {1}}, {"check_credential", "x"}});
  service_->HandleAction(nullptr);
  EXPECT_TRUE(Requests().empty());
}

TEST_F(OneToManyTest, AnOrderCutOffByARestartIsReportedAndNotRepeated) {
  const std::string script =
      "#!/bin/sh\necho x >> " + (directory_ / "runs").string() + "\nkill -9 $PPID\nsleep 1\n";
  Serve({{"a.sh", script}});
  const Json commands = {{"action_executable_linux", Script("2", script)}};
  const pid_t service = fork();
  if (service == 0) {
    service_->HandleAction(commands);  // the program kills this process
    _exit(0);
  }
  int status = 0;
  waitpid(service, &status, 0);
  ASSERT_TRUE(WIFSIGNALED(status));
  EXPECT_TRUE(std::filesystem::exists("/tmp/.quillmere_streamer_17_2"));
  Reports();

  Restart();
  Answer({});  // no JSON: the report did not arrive
  service_->ReportUnfinished();
  EXPECT_EQ(Reports().size(), 1u);
  Serve({{"a.sh", script}});
  service_->HandleAction(commands);
  const auto reports = Reports();
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_EQ(reports[0]["result"], 0);
  service_->ReportUnfinished();
  EXPECT_TRUE(Reports().empty());
  EXPECT_EQ(Content(directory_ / "runs"), "x\n");
  EXPECT_FALSE(std::filesystem::exists("/tmp/.quillmere_streamer_17_2"));

  struct stat journal{};
  ASSERT_EQ(stat((directory_ / "orders").c_str(), &journal), 0);
  EXPECT_EQ(journal.st_mode & 0777, 0600u);
}

TEST_F(OneToManyTest, AnOrderThatCannotBeNotedIsReportedAndNotCarriedOut) {
  const std::string script = "#!/bin/sh\necho x >> " + (directory_ / "runs").string() + "\n";
  Serve({{"a.sh", script}});
  const Json commands = {{"action_executable_linux", Script("8", script)}};
  std::filesystem::create_directory(directory_ / "orders.new");
  service_->HandleAction(commands);
  const auto reports = Reports();
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_EQ(reports[0]["result"], 0);
  service_->HandleAction(commands);
  EXPECT_TRUE(Reports().empty());
  EXPECT_FALSE(std::filesystem::exists(directory_ / "runs"));
}

TEST_F(OneToManyTest, TellsThatAProgramSucceededWhichEndedTheService) {
  const std::string script = "echo done";
  Serve({{"a.sh", script}});
  JobThreads jobs("orders");
  OneToMany service([&jobs](auto job) { jobs.Start(job); }, [] { return "T2:token"; },
                    directory_ / "orders");
  service.HandleAction({{"action_executable_linux", Script("3", script)}});  // no "upload_log"
  ASSERT_TRUE(Eventually([this] {
    return Content(directory_ / "log").find("Uploading log file") != std::string::npos;
  }));
  EXPECT_TRUE(jobs.Stop());
  EXPECT_TRUE(Reports().empty());

  Restart();
  Answer({{"*", {{"body", R"({"result":41406})"}}}});  // the login has expired
  service_->ReportUnfinished();
  EXPECT_EQ(Reports().size(), 1u);
  Serve({});
  service_->ReportUnfinished();
  const auto reports = Reports();
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_EQ(reports[0]["result"], 1);
}

TEST_F(OneToManyTest, OrdersCanBeHeld) {
  const std::string began = directory_ / "began", end = directory_ / "end";
  const std::string script =
      "#!/bin/sh\necho x >> " + began + "\nuntil [ -e " + end + " ]; do sleep .01; done\n";
  Serve({{"a.sh", script}});
  JobThreads jobs("orders");
  OneToMany service([&jobs](auto job) { jobs.Start(job); }, [] { return "T2:token"; },
                    directory_ / "orders");
  service.second_ = std::chrono::milliseconds(1);
  service.HandleAction({{"action_executable_linux", Script("6", script)}});
  ASSERT_TRUE(Eventually([&] { return Content(began) == "x\n"; }));
  EXPECT_FALSE(service.HoldOrders());

  std::ofstream(end).flush();
  std::unique_lock<std::shared_mutex> held;
  ASSERT_TRUE(Eventually([&] { return bool(held = service.HoldOrders()); }));
  service.HandleAction({{"action_executable_linux", Script("7", script)}});
  const auto runs_again = [&] { return Content(began) == "x\nx\n"; };
  EXPECT_FALSE(Eventually(runs_again, std::chrono::seconds(1)));
  held.unlock();
  EXPECT_TRUE(Eventually(runs_again));
  jobs.Stop();
}

TEST_F(OneToManyTest, ConfirmsSchedulesOneByOne) {
  Answer({{"*", {{"body", R"({"result":20200})"}}}});
  const Json schedule = {{"schedule", {{{"action_id", "1"}}, {{"action_id", ""}}, "odd"}}};
  service_->HandleSchedule(
      {{"scheduled_file_linux", schedule}, {"scheduled_executable_linux", schedule}});
  std::vector<std::string> paths;
  std::vector<Json> reports;
  for (const Json& request : Requests()) {
    paths.push_back(request["path"].get<std::string>().substr(sizeof "/api/varnok/v3" - 1));
    if (request["method"] == "GET")
      EXPECT_THAT(request["query"],
                  testing::MatchesRegex("dev_uuid=dev-1&action_id=1&timestamp=.*&qzb_team_id=5"));
    else
      reports.push_back(Json::parse(request["body"].get<std::string>()));
  }
  EXPECT_EQ(paths, (std::vector<std::string>{"/confirm_schedule", "/servers/schedule_result",
                                             "/confirm_schedule", "/servers/schedule_result"}));
  ASSERT_EQ(reports.size(), 2u);
  EXPECT_EQ(reports[0]["action_kind"], 12);
  EXPECT_FALSE(reports[0].contains("action_log_id"));
  EXPECT_EQ(reports[1]["action_log_id"], "");

  Answer({{"*", {{"body", R"({"result":40400})"}}}});
  service_->HandleSchedule({{"scheduled_file_linux", schedule}});
  EXPECT_EQ(Requests().size(), 1u);
}

}  // namespace
