#include "utility/notify_streamer.h"

#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <string>
#include <vector>

#include "base/byte_reader.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/process.h"
#include "pipe/abstract_socket.h"
#include "pipe/pipe_messages.h"
#include "utility/start_up.h"

namespace {

constexpr size_t kAnswerSize = 8;
constexpr timeval kPatience = {.tv_sec = 60, .tv_usec = 0};  // older services don't answer all

/// The exit status of pkcheck: 0 when polkit lets this process change the configuration.
int RunPkcheck() {
  std::vector<std::string> output;
  const std::string command = "pkcheck --action-id com.quillmere.streamer.config --process " +
                              std::to_string(getpid()) + " 2>&1";
  const int status = System(command, &output);
  if (status == 0) return 0;
  LogError(LOG_OBJ, "[{}] \"{}\" failed with {}", kTag, command, status);
  for (const std::string& line : output) LogError(LOG_OBJ, "[{}] {}", kTag, line);
  return status;
}

int AwaitSuccess(int fd) {
  char answer[kAnswerSize] = {};
  const ssize_t size = recv(fd, answer, sizeof answer, MSG_WAITALL);
  if (size != static_cast<ssize_t>(sizeof answer)) {
    fprintf(stderr, "NotifyStreamer: Failed to receive command %ld (%d)\n", static_cast<long>(size),
            errno);
    return 1;
  }
  ByteReader reader(answer, sizeof answer);
  reader.Skip(4);
  return reader.U32Le() != 0 ? 0 : 1;
}

}  // namespace

int NotifyStreamer(uint32_t kind) {
  const UniqueFd fd = NewUnixSocket();
  if (!fd) {
    fputs("NotifyStreamer: Failed to create socket\n", stderr);
    return 1;
  }
  const AbstractAddress address(PipeSocketName(PIPE_GUI));
  setsockopt(fd.get(), SOL_SOCKET, SO_SNDTIMEO, &kPatience, sizeof kPatience);
  if (connect(fd.get(), address.get(), address.size) != 0) {
    fputs(
        "NotifyStreamer: Failed to connect\n"
        "NotifyStreamer: Restart streamer with \"sudo systemctl restart QMStreamer\"\n",
        stderr);
    return 1;
  }
  std::string request;
  PutLe(request, kRequestMagic, 4);
  PutLe(request, kind, 4);
  if (send(fd.get(), request.data(), request.size(), MSG_NOSIGNAL) !=
      static_cast<ssize_t>(request.size())) {
    fprintf(stderr, "NotifyStreamer: Failed to send command, type = %u\n", kind);
    return 1;
  }
  if (kind == CLI_REQ_UPLOAD_LOG) return AwaitSuccess(fd.get());
  if (kind != CLI_REQ_RESET_UUID) return 0;
  setsockopt(fd.get(), SOL_SOCKET, SO_RCVTIMEO, &kPatience, sizeof kPatience);
  return AwaitSuccess(fd.get());
}

bool NeedAdminPrivileges() {
  const bool authorised = RunPkcheck() == 0;
  return IsTeamDeployment() && geteuid() != 0 && !authorised;
}
