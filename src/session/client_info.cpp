#include "session/client_info.h"

#include <chrono>
#include <thread>

#include "base/logger.h"
#include "base/text.h"
#include "sessiontable/session.h"
#include "transport/socket_stream_virtual.h"

namespace {

constexpr char kTag[] = "ClientInfo";
constexpr int kSecondsBetween = 10;
constexpr int kSecondsToAnswer = 22;
constexpr int kStepsPerSecond = 10;
constexpr size_t kMaxQlidParts = 16;

}  // namespace

CClientInfo::CClientInfo(CBaseObj* parent, std::shared_ptr<CEnvData> env,
                         std::chrono::milliseconds second)
    : CBaseObj(parent), env_(std::move(env)), second_(second) {
  Init(0);
}

CClientInfo::~CClientInfo() {
  Stop();
  Join(-1);
}

void CClientInfo::Run() {
  SetThreadName("CClientInfo");
  if (!env_ || !env_->session_) return LogError(LOG_QMF, "[{}] Session is null!", kTag);
  for (int second = 1; second <= kSecondsToAnswer; ++second) {
    for (int step = 0; step < kStepsPerSecond; ++step) {
      if (stop_requested()) return;
      std::this_thread::sleep_for(second_ / kStepsPerSecond);
    }
    if (second % kSecondsBetween == 1 && !AskAll()) return;
  }
  if (stop_requested() || !env_->session_->viewer().uuid.empty()) return;
  LogError(LOG_QMF, "[{}] The viewer does not name its device", kTag);
  ObjEvent event;
  SendSignal("Exit", &event, false);
}

bool CClientInfo::AskAll() {
  const ViewerInfo viewer = env_->session_->viewer();
  return (!viewer.version.empty() || Ask(APP_VERSION, "Request client info APPVERSION")) &&
         (!viewer.qlid.empty() || Ask(QLID, "Request client info QLID")) &&
         (!viewer.display_name.empty() || Ask(DISPLAY_NAME, "Request client info DisplayName")) &&
         Ask(DEVICE, "Request client info UDID");
}

bool CClientInfo::Ask(Item item, const char* name) {
  const CommandMsg question = {.type = CMD_CLIENT_INFO, .wparam = item};
  const auto& stream = env_->cmd_s2c_stream_;
  const ssize_t sent = stream ? stream->send(&question, sizeof question) : -1;
  if (sent <= 0) LogNetworkError(name, static_cast<int>(sent));
  return sent > 0;
}

void CClientInfo::HandleClientInfo(const CommandMsg& answer) {
  const auto session = env_ ? env_->session_ : nullptr;
  std::string text = answer.wparam == QLID ? AddQlidPart(answer) : answer.text();
  if (!session || text.empty()) return;
  switch (answer.wparam) {
    case DEVICE:
      text = LowerCase(std::move(text));
      LogInfo(LOG_QMF, "[{}] UUID = {}", kTag, text);
      session->UpdateViewer([&text](ViewerInfo& viewer) { viewer.uuid = text; });
      Stop();
      if (!named_.exchange(true)) session->PostStart();
      return;
    case APP_VERSION:
      LogInfo(LOG_QMF, "[{}] Version = {}", kTag, text);
      return session->UpdateViewer([&text](ViewerInfo& viewer) { viewer.version = text; });
    case QLID:
      LogInfo(LOG_QMF, "[{}] QLID = {}", kTag, text);
      return session->UpdateViewer([&text](ViewerInfo& viewer) { viewer.qlid = text; });
    case DISPLAY_NAME:
      LogInfo(LOG_QMF, "[{}] DisplayName = {}", kTag, text);
      return session->UpdateViewer([&text](ViewerInfo& viewer) { viewer.display_name = text; });
  }
}

std::string CClientInfo::AddQlidPart(const CommandMsg& answer) {
  const auto part = static_cast<uint16_t>(answer.lparam);
  std::lock_guard lock(mutex_);
  if (qlid_part_count_ == 0) qlid_part_count_ = static_cast<uint16_t>(answer.lparam >> 16);
  if (qlid_parts_.size() < kMaxQlidParts) qlid_parts_.emplace(part, answer.text());
  if (part != qlid_part_count_) return "";
  std::string qlid;
  for (const auto& [number, text] : qlid_parts_) qlid += text;
  return qlid;
}
