#include "service/utility_requests.h"

#include <sys/socket.h>
#include <unistd.h>

#include <boost/asio/post.hpp>
#include <csignal>
#include <memory>
#include <thread>

#include "base/byte_reader.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/quit_flag.h"
#include "pipe/pipe_table.h"
#include "presence/be_mach.h"
#include "service/peer.h"
#include "session/reenrolment.h"

namespace {

constexpr char kTag[] = "Core";
constexpr int kSecondsToLogOut = 11;
constexpr int kMostWaiting = 64;  // each keeps a descriptor

void Answer(const UniqueFd& connection, bool succeeded) {
  std::string answer;
  PutLe(answer, 1, 4);
  PutLe(answer, succeeded, 4);
  send(connection.get(), answer.data(), answer.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
}

}  // namespace

void UtilityRequests::Post(uint32_t kind, UniqueFd connection) {
  if (waiting_ >= kMostWaiting) return;
  ++waiting_;
  auto shared = std::make_shared<UniqueFd>(std::move(connection));
  boost::asio::post(worker_.context(), [this, kind, shared] {
    --waiting_;
    cliReq(kind, shared);
  });
}

bool UtilityRequests::Stop(int milliseconds) {
  worker_.ForceStop(0);
  return worker_.JoinFor(milliseconds);
}

void UtilityRequests::cliReq(uint32_t kind, const std::shared_ptr<UniqueFd>& connection) {
  switch (kind) {
    case CLI_REQ_UPLOAD_LOG:
      LogInfo(LOG_QMF, "[{}] Upload log from command line", kTag);
      return parts_.controller->log_upload().UploadLogs(
          LogUpload::FOR_USER, [connection](bool accepted) { Answer(*connection, accepted); });
    case CLI_REQ_SET_DEVNAME:
      LogInfo(LOG_QMF, "[{}] set devname from command line", kTag);
      return Notify(QMFEAT_NOTIFY_BE_SERVER_COMPUTER_NAME);
    case CLI_REQ_SET_SECURITY_OPTION:
      LogInfo(LOG_QMF, "[{}] set security option from command line", kTag);
      return Notify(QMFEAT_NOTIFY_BE_SERVER_SECURITY_OPTION);
    case CLI_REQ_RESET_UUID:
      return ResetUuid(*connection);
    case CLI_REQ_RESTART:
      EndProcess();
      return;
    case CLI_REQ_RMM_CODE:
      return UpdateRmmCode(*parts_.controller->links());
    case CLI_REQ_RMM_SESSION_PWD:
      return parts_.controller->UpdateRmmSessionPwdTtl();
    case CLI_REQ_FORCE_DISCONNECT:
      LogInfo(LOG_QMF, "[{}] Force disconnect from UI", kTag);
      return parts_.controller->DisconnectAll(DISCONNECT_BY_USER);
  }
}

/// Has the back end take up a changed setting and the desktop program show it.
void UtilityRequests::Notify(int setting_message) {
  dispatch_.pipeMsgCallback(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_UPDATE_SETTING, 0, nullptr, 0);
  g_PipeMgrs.Send(PIPE_GUI, setting_message);
}

void UtilityRequests::ResetUuid(const UniqueFd& connection) {
  // Its team would no longer know the computer. Nobody is asked for a password: others wait.
  const ucred asker = Peer(connection).process;
  if (IsTeamDeployment() && !MayConfigure(asker, false)) {
    LogWarning(LOG_QMF, "[{}] User {} may not change the device id", kTag, asker.uid);
    return Answer(connection, false);
  }
  LogInfo(LOG_QMF, "[{}] regenerate UUID from command line", kTag);
  dispatch_.pipeMsgCallback(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_LOGOUT, 0, nullptr, 0);
  // The back end must hear of the logout under the old id.
  for (int second = 0; second < kSecondsToLogOut && !g_QuitRequested; ++second) {
    if (parts_.backend->BackendState() == QMSZorBEMach::WAIT_LOGIN) {
      LogInfo(LOG_QMF, "[{}] state wait for login", kTag);
      break;
    }
    std::this_thread::sleep_for(std::chrono::seconds(1));
  }
  const bool changed = !CreateServerUUID().empty();
  Answer(connection, changed);
  if (changed) {
    EndProcess();
    return;
  }
  LogError(LOG_QMF, "[{}] Cannot store a new UUID, the old one stays", kTag);
  g_PipeMgrs.Drop(PIPE_GUI);  // stopped by the logout; the program connects anew
  dispatch_.pipeMsgCallback(PIPE_GUI, QMFEAT_NOTIFY_BE_SERVER_LOGIN, 0, nullptr, 0);
}
