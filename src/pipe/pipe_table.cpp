#include "pipe/pipe_table.h"

#include "base/logger.h"

PipeTable g_PipeMgrs;

std::shared_ptr<PipeMgr> PipeTable::Get(PIPE_TYPE type) {
  std::lock_guard lock(mutex_);
  return pipes_.at(type);
}

bool PipeTable::IsRunning(PIPE_TYPE type) {
  auto pipe = Get(type);
  return pipe && pipe->running();
}

void PipeTable::Set(PIPE_TYPE type, std::shared_ptr<PipeMgr> pipe) {
  std::lock_guard lock(mutex_);
  pipes_.at(type).swap(pipe);
}

void PipeTable::Drop(PIPE_TYPE type) {
  std::shared_ptr<PipeMgr> pipe;
  {
    std::lock_guard lock(mutex_);
    pipe.swap(pipes_.at(type));
  }
  if (pipe) pipe->Stop();
}

void PipeTable::Stop(PIPE_TYPE type) {
  if (auto pipe = Get(type)) pipe->Stop();
}

bool PipeTable::Send(PIPE_TYPE type, int message, int cmd_id, std::string_view data) {
  constexpr const char* kPrograms[kPipeCount] = {"GUI", "QMAgent", "QMChat"};
  const char* program = kPrograms[type];
  auto pipe = Get(type);
  if (!pipe || !pipe->running()) {
    LogDebug(LOG_OBJ, "[Control] {} is not running!", program);
    return false;
  }
  LogDebug(LOG_OBJ, "[Control] Send to {}: type = {}, cmd_id = {}, extra_data.size() = {}", program,
           message, cmd_id, data.size());
  switch (pipe->Send(message, cmd_id, data)) {
    case PipeMgr::Sent::kAll:
      return true;
    case PipeMgr::Sent::kNoHeader:
      LogError(LOG_OBJ, "[Control] Failed to send header to {}", program);
      return false;
    case PipeMgr::Sent::kNoData:
      LogError(LOG_OBJ, "[Control] Failed to send extra_data to {}", program);
      return false;
  }
  return false;
}
