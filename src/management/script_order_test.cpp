#include "management/script_order.h"

#include <pwd.h>
#include <sys/stat.h>

#include "base/test_eventually.h"
#include "management/run_program.h"
#include "management/testing/order_fixture.h"

namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

TEST(SplitWords, PartsTextAsAShellWould) {
  const struct {
    const char* text;
    std::optional<std::vector<std::string>> words;
  } cases[] = {
      {"", std::vector<std::string>{}},
      {" a  b\tc\n", {{"a", "b", "c"}}},
      {"#1 a#b", {{"#1", "a#b"}}},
      {"a \\\n b\\\nc \"d\\\ne\"", {{"a", "bc", "de"}}},
      {R"('a b'"c d" '' \' a\ b)", {{"a bc d", "", "'", "a b"}}},
      {R"("$(id) \$x \n" ; > * | `id`)", {{"$(id) $x \\n", ";", ">", "*", "|", "`id`"}}},
      {"'a", std::nullopt},
      {"\"a", std::nullopt},
      {"a\\", std::nullopt},
  };
  for (const auto& each : cases) EXPECT_EQ(SplitWords(each.text), each.words) << each.text;
}

class ScriptOrderTest : public OrderTest {
 protected:
  Json Order(const std::string& script, const std::string& name = "a.sh") {
    Serve({{name, script}});
    return {{"action_id", "17"},        {"action_log_id", id_},       {"schedule_name", "Run Now"},
            {"command_url", Url(name)}, {"checksum", Sha256(script)}, {"max_log_size", 1000},
            {"upload_log", Url("up")}};
  }
  Json RootOrder(const std::string& script, const std::string& name = "a.sh") {
    Json order = Order(script, name);
    order["default_credential"] = Consent("17", Sha256(script));
    return order;
  }

  ScriptResult Run(const Json& order) { return RunScriptOrder(order, 10ms); }

  /// The log that was uploaded last.
  std::string Log() {
    std::string archive;
    for (const Json& request : Requests()) {
      if (request["method"] == "PUT") archive = request["body"];
    }
    std::string bytes;  // the recorded text has a character for each byte
    for (size_t i = 0; i < archive.size(); ++i) {
      const auto c = static_cast<unsigned char>(archive[i]);
      bytes += c < 0x80 ? archive[i] : static_cast<char>((c & 3) << 6 | (archive[++i] & 0x3F));
    }
    std::ofstream(directory_ / "log.zip", std::ios::binary) << bytes;
    std::vector<std::string> lines;
    SystemFull("python3",
               {"-c",
                "import sys, zipfile\nz = zipfile.ZipFile(sys.argv[1])\n"
                "print(z.namelist()[0], z.read(z.namelist()[0]).decode(), sep='|', end='')",
                directory_ / "log.zip"},
               "", &lines);
    std::string text;
    for (const std::string& line : lines) text += (text.empty() ? "" : "\n") + line;
    return text;
  }

  const std::string id_ = std::to_string(getpid());  // of this run, for the folder's name
  const std::string folder_ = "/tmp/.quillmere_streamer_17_" + id_;
};

TEST_F(ScriptOrderTest, RunsAsWhomTheCredentialAllows) {
  const std::string script = "#!/bin/sh\nid -un\n";
  struct Case {
    const char* user;
    const char* password;
    int consent_age;  // -1: none
    int result;
    const char* log;
  };
  for (const Case& c :
       {Case{"nobody", "right", -1, 1, "a.sh.log|nobody"},
        Case{"nobody", "right", 301, 1, "a.sh.log|nobody"},
        Case{"nobody", "wrong", 290, 1, "a.sh.log|root"}, Case{"nobody", "wrong", -1, -4, ""},
        Case{"", "", -1, -3, ""}, Case{"nobody", "", -1, -3, ""},
        Case{"nobody", "wrong", 301, -6, ""}, Case{"no such user", "right", -1, -4, ""}}) {
    SCOPED_TRACE(fmt::format("{} {} {}", c.user, c.password, c.consent_age));
    Json order = Order(script);
    AddAccount(order, c.user, c.password);
    if (c.consent_age >= 0)
      order["default_credential"] = Consent("17", Sha256(script), c.consent_age);
    const ScriptResult done = Run(order);
    EXPECT_EQ(done.result, c.result);
    EXPECT_EQ(done.log_uploaded, *c.log != 0);
    EXPECT_EQ(*c.log ? Log() : "", c.log);
    EXPECT_FALSE(fs::exists(folder_));
  }
}

TEST_F(ScriptOrderTest, TellsWhatWentWrong) {
  struct Case {
    const char* script;
    Json changes;
    int result;
    bool log;
  };
  for (const Case& c :
       {Case{"#!/bin/sh\nexit 3\n", {}, 0, true}, Case{"echo no interpreter\n", {}, 1, true},
        Case{"true", {{"schedule_name", "run now"}}, 0, false},
        Case{"true", {{"command_url", "https://a.quillmere.test/none"}}, -1, false},
        Case{"true", {{"command_url", "no address"}}, -1, false},
        Case{"true", {{"parameters", "'open"}}, 0, false},
        Case{"true", {{"log_source", "/nowhere"}}, 1, false},
        Case{"true", {{"log_source", "/dev/zero"}}, 1, false},
        Case{"true", {{"upload_log", ""}}, 1, false},
        Case{"true", {{"max_log_size", 0}}, 1, true}}) {
    SCOPED_TRACE(c.script + c.changes.dump());
    Json order = RootOrder(c.script);
    if (c.changes.contains("command_url"))
      Answer({{"PUT /up", {{"status", 200}}}});  // everything else: 404
    order.update(c.changes.is_null() ? Json::object() : c.changes);
    const ScriptResult done = Run(order);
    EXPECT_EQ(done.result, c.result);
    EXPECT_EQ(done.log_uploaded, c.log);
  }

  // Consent counts for one program only.
  Json order = RootOrder("true");
  Serve({{"a.sh", "false"}});
  EXPECT_EQ(Run(order).result, -2);
  order["checksum"] = Sha256("false");
  EXPECT_EQ(Run(order).result, -6);
}

TEST_F(ScriptOrderTest, TakesNoTextForACommand) {
  const std::string script = "#!/bin/sh\nfor word; do printf '<%s>' \"$word\"; done\n";
  const std::string trap = directory_ / "trap";
  for (const char* name :
       {"a b'\"$(touch trap)`touch trap`;&.sh", "-rf", "a=b", "new\nline", "*"}) {
    SCOPED_TRACE(name);
    Json order = Order(script);
    Answer({{"*", {{"body", script}}}});
    AddAccount(order, "nobody", "right");
    order["command_url"] = "https://files.quillmere.test/" + UriEscape(name);
    order["parameters"] = "$(touch " + trap + ") '; touch " + trap + "' > " + trap;
    EXPECT_EQ(Run(order).result, 1);
    EXPECT_EQ(Log(),
              name + (".log|<$(touch><" + trap + ")><; touch " + trap + "><>><" + trap + ">"));
  }
  EXPECT_FALSE(fs::exists(trap));

  // Names that would lead out of the folder.
  for (const char* path : {"..", "a%2F..", "", "a%00"}) {
    Json order = RootOrder("#!/bin/sh\necho \"${0##*/}\"\n");
    Answer({{"*", {{"body", "#!/bin/sh\necho \"${0##*/}\"\n"}}}});
    order["command_url"] = std::string("https://files.quillmere.test/x/") + path;
    EXPECT_EQ(Run(order).result, 1) << path;
    EXPECT_EQ(Log(), "executable.log|executable") << path;
  }
}

TEST_F(ScriptOrderTest, PlantedFilesAreNeitherUsedNorTouched) {
  const uid_t nobody = getpwnam("nobody")->pw_uid;
  const std::string precious = directory_ / "precious";
  std::ofstream(precious) << "precious";
  chmod(precious.c_str(), 0600);

  // Another user was first, and waits for a program to exchange.
  for (const std::string& path : {folder_, folder_ + ".log"}) {
    mkdir(path.c_str(), 0777);
    fs::create_symlink(precious, path + "/a.sh");
    fs::create_symlink(precious, path + "/a.sh.log");
    ASSERT_EQ(lchown(path.c_str(), nobody, nobody), 0);
  }
  EXPECT_EQ(Run(RootOrder("#!/bin/sh\nstat -c %U-%a \"${0%/*}\"\n")).result, 1);
  EXPECT_EQ(Log(), "a.sh.log|root-700");
  fs::create_symlink(directory_, folder_);
  EXPECT_EQ(Run(RootOrder("#!/bin/sh\n")).result, 1);

  // The program itself puts links where its log would lie, and names one as its log.
  Json order = Order("#!/bin/sh\necho said\nrm -f \"$0\"; ln -s " + precious + " \"$0\"\nln -s " +
                     precious + " \"$0.log\"\nln -s " + precious + " \"$0.log.zip\"\n");
  AddAccount(order, "nobody", "right");
  EXPECT_EQ(Run(order).result, 1);
  EXPECT_EQ(Log(), "a.sh.log|said");
  order["log_source"] = precious;
  const ScriptResult done = Run(order);
  EXPECT_EQ(done.result, 1);
  EXPECT_FALSE(done.log_uploaded);
  EXPECT_EQ(Content(precious), "precious");
}

TEST_F(ScriptOrderTest, TheLogIsCutToItsLimit) {
  const std::string own_log = directory_ / "own.log";
  Json order = RootOrder("#!/bin/sh\nprintf 0123456789 | tee " + own_log + "\n");
  order["max_log_size"] = 4;
  EXPECT_EQ(Run(order).result, 1);
  EXPECT_EQ(Log(), "a.sh.log|0123");
  order["log_source"] = own_log;
  EXPECT_EQ(Run(order).result, 1);
  EXPECT_EQ(Log(), "own.log|0123");
  EXPECT_EQ(Content(own_log), "0123456789");

  // It never grows far beyond.
  const std::string size = directory_ / "size";
  order = RootOrder("#!/bin/sh\nseq 1000000\nstat -c %s " + folder_ + ".log/* > " + size + "\n");
  EXPECT_EQ(Run(order).result, 1);
  EXPECT_LE(std::stoi(Content(size)), 1001);
}

TEST_F(ScriptOrderTest, AProgramMayOpenItsOutputAnew) {
  const std::string script =
      "#!/bin/sh -e\necho one\necho two > /dev/stderr\necho three > /dev/stdout\n";
  Json order = Order(script);
  AddAccount(order, "nobody", "right");
  for (const Json& each : {order, RootOrder(script)}) {
    EXPECT_EQ(Run(each).result, 1);
    EXPECT_EQ(Log(), "a.sh.log|one\ntwo\nthree");
  }
}

TEST_F(ScriptOrderTest, TheLogHasWhatCameThroughAFilter) {
  const Json order = RootOrder(
      "#!/bin/bash\nexec > >(while read -r line; do sleep .1; echo \"> $line\"; done) 2>&1\n"
      "echo one\necho two\n");
  EXPECT_EQ(Run(order).result, 1);
  EXPECT_EQ(Log(), "a.sh.log|> one\n> two");
}

TEST_F(ScriptOrderTest, WhatAProgramLeavesRunningMayGoOnWriting) {
  const std::string alive = directory_ / "alive";
  const Json order = RootOrder("#!/bin/sh\necho started\n(while [ -e /proc/" + id_ + " ]; do " +
                               "seq 20000; echo x >> " + alive + "; sleep .01; done) &\nexit 0\n");
  EXPECT_EQ(Run(order).result, 1);
  EXPECT_THAT(Log(), testing::StartsWith("a.sh.log|started"));
  const size_t size = Content(alive).size();
  EXPECT_TRUE(Eventually([&] { return Content(alive).size() > size + 10; }));
}

TEST_F(ScriptOrderTest, ALimitEndsTheProgramAndWhatItStarted) {
  const std::string pid_file = directory_ / "pid";
  Json order = RootOrder("#!/bin/sh\nsleep 1000 &\necho $! > " + pid_file + "\nwait\n");
  order["time_limit"] = 100;  // of 10 ms
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(Run(order).result, -5);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 20s);
  const std::string child = Content(pid_file);
  ASSERT_FALSE(child.empty());
  std::string status = Content("/proc/" + child.substr(0, child.size() - 1) + "/stat");
  EXPECT_TRUE(status.empty() || status.find(") Z ") != status.npos) << status;

  // One whose download took all of the time is not begun.
  const std::string begun = directory_ / "begun";
  order = RootOrder("#!/bin/sh\n> " + begun + "\n");
  order["time_limit"] = 1;
  EXPECT_EQ(Run(order).result, -5);
  EXPECT_FALSE(fs::exists(begun));
}

}  // namespace
