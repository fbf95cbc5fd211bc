#include "utility/options.h"

#include <getopt.h>

#include <cstdio>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "backend/backend_api.h"
#include "backend/enrolment.h"
#include "backend/results.h"
#include "base/logger.h"
#include "base/registry.h"
#include "base/version.h"
#include "pipe/pipe_messages.h"
#include "utility/configure.h"
#include "utility/deep_link.h"
#include "utility/notify_streamer.h"
#include "utility/start_up.h"

namespace {

constexpr option kOptions[] = {
    {"deploy", required_argument, nullptr, 0}, {"config", no_argument, nullptr, 0},
    {"key", required_argument, nullptr, 0},    {"value", required_argument, nullptr, 0},
    {"restart", no_argument, nullptr, 0},      {"upload-log", no_argument, nullptr, 0},
    {"remove", no_argument, nullptr, 0},       {"handle-uri", required_argument, nullptr, 0},
    {"get-rmm-uri", no_argument, nullptr, 0},  {"version", no_argument, nullptr, 0},
    {"help", no_argument, nullptr, 0},         {}};

constexpr char kHelp[] =
    "Enrols this computer for remote access, configures it, and drives its service.\n"
    "\n"
    "  sudo QMUtility --deploy CODE --restart     enrol it with a team's deployment code\n"
    "  sudo QMUtility --remove --restart          take it out of the team\n"
    "  sudo QMUtility --config --key KEY --value VALUE\n"
    "                                             change a setting, see below\n"
    "  sudo QMUtility --config --key list --value all\n"
    "                                             show the settings\n"
    "  QMUtility --upload-log                     send the service's logs to the support\n"
    "  sudo QMUtility --handle-uri URI            take over the settings of a management tool\n"
    "  sudo QMUtility --get-rmm-uri               show them, without the passwords\n"
    "  QMUtility --version\n"
    "\n"
    "--restart lets the service take up the change at once. The exit status is 0 when the\n"
    "job is done, and 1 with the reason on standard error when it is not.\n"
    "\n"
    "KEY and its VALUE:\n";

int Deploy(const std::string& code, bool restart) {
  if (ExplainUnwritable()) return 1;
  std::vector<std::string> messages;  // were printed already
  if (VerifyDeployCode(code, true, messages, true) != 0) return 1;
  if (restart) NotifyStreamer(CLI_REQ_RESTART);
  return 0;
}

/// The registration goes here also when the back end keeps its own.
int RemoveStreamer() {
  Registry& registry = Registry::Instance();
  const std::string device = registry.ReadString("ServerUUID");
  if (device.empty()) {
    constexpr char kNoId[] = "Remove streamer failed: No Server UUID";
    LogError(LOG_OBJ, "[{}] {}", kTag, kNoId);
    fprintf(stderr, "%s\n", kNoId);
    return 1;
  }
  uint32_t http_status = 0;
  Json answer;
  CBackendApi().UnlinkStreamer(http_status, answer, device);
  const bool done =
      http_status == 200 && JsonToInt(JsonMember(answer, "result")) == kBackendSuccess;
  const std::string text = "Remove streamer (" + device + ") " + (done ? "succeeded" : "failed");
  Log(LOG_OBJ, done ? spdlog::level::info : spdlog::level::err, "[{}] {}", kTag, text);
  fprintf(done ? stdout : stderr, "%s\n", text.c_str());
  if (registry.Clear()) return done ? 0 : 1;
  fputs("The team's settings could not be removed\n", stderr);
  return 1;
}

int Remove(bool restart) {
  if (NeedAdminPrivileges()) {
    fputs("Failed to remove streamer, admin privileges are required\n", stderr);
    return 1;
  }
  if (ExplainUnwritable()) return 1;
  const int result = RemoveStreamer();
  if (restart) NotifyStreamer(CLI_REQ_RESTART);
  return result;
}

int UploadLog() {
  puts("Uploading log files...");
  fflush(stdout);  // it may take minutes
  if (NotifyStreamer(CLI_REQ_UPLOAD_LOG) != 0) {
    fputs("Failed to upload log files\n", stderr);
    return 1;
  }
  puts("Successfully uploaded log files");
  return 0;
}

int Configure(const std::string& key, const std::string& value) {
  if (key.empty() || value.empty()) {
    fputs("key or value is missing, specify with --key / --value\n", stderr);
    return 1;
  }
  if (NeedAdminPrivileges()) {
    fputs("Failed to configure streamer, admin privileges are required\n", stderr);
    return 1;
  }
  return ConfigureStreamer(key, value);
}

int Help() {
  fputs(kHelp, stdout);
  PrintKeys();
  return 0;
}

}  // namespace

int ParseOptions(int argc, char** argv) {
  std::set<std::string> flags;
  std::map<std::string, std::string> values;
  int index = 0;
  for (int found; (found = getopt_long_only(argc, argv, "", kOptions, &index)) != -1;) {
    if (found != 0) continue;  // told by getopt itself
    const option& chosen = kOptions[index];
    if (chosen.has_arg == required_argument)
      values[chosen.name] = optarg;
    else
      flags.insert(chosen.name);
  }
  const bool restart = flags.contains("restart");
  if (!values["deploy"].empty()) return Deploy(values["deploy"], restart);
  if (flags.contains("remove")) return Remove(restart);
  if (flags.contains("upload-log")) return UploadLog();
  if (flags.contains("version")) return puts(kProductVersion) < 0;
  if (flags.contains("config")) return Configure(values["key"], values["value"]);
  if (flags.contains("get-rmm-uri")) return PrintRmmUri();
  if (!values["handle-uri"].empty()) return HandleURI(values["handle-uri"]);
  if (flags.contains("help") || argc <= 1) return Help();
  fputs("Nothing was done: the options name no job. \"QMUtility --help\" lists them.\n", stderr);
  return 1;
}
