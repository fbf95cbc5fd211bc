#pragma once

#include <future>
#include <memory>
#include <mutex>
#include <string>

#include "base/base_thread.h"
#include "pipe/pipe_mgr.h"
#include "service/parts.h"
#include "service/update_dialogue.h"

/// Turns the messages of the desktop program, the agent and the chat window into calls.
///
/// Entered by the pipes' threads, one message of a pipe at a time, and by the thread of the
/// utility's requests. An unknown message, or one of another pipe, is ignored.
class PipeDispatch {
 public:
  explicit PipeDispatch(const Parts& parts) : parts_(parts), updates_(parts) {}
  ~PipeDispatch() { interrupt_.Set(); }

  void pipeMsgCallback(PIPE_TYPE pipe, int type, int cmd_id, const char* data, size_t size);
  /// The agent's component has ended, or the agent with it.
  void EndComponent();

 private:
  void OnGui(int type, int cmd_id, const char* data, size_t size);
  void OnChat(int type, int cmd_id, const char* data, size_t size);
  void OnAgent(int type, int cmd_id, const char* data, size_t size);

  void Login();
  void ApplySettings();
  void Enrol(const std::string& code);
  void AnswerIsTeamAdmin(const char* data, size_t size);

  const Parts& parts_;
  UpdateDialogue updates_;
  std::mutex task_mutex_;            // guards what follows
  std::future<void> settings_task_;  // waits for the back-end machine to take new settings
  std::future<void> enrolment_;      // waits for the user, and for the back end
  InterruptFlag interrupt_;          // ends it, for a newer one or with this object
  std::string enrolment_code_;
  std::weak_ptr<PipeMgr> enrolling_program_;
};
