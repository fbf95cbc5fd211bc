#pragma once

#include <sys/types.h>

#include <memory>
#include <mutex>
#include <string>

#include "session/controller_links.h"
#include "sessiontable/session.h"

/// What session control tells the chat window and the agent over their pipes.
///
/// Any thread may call. A program that is not there makes a call return false.
class DesktopPrograms {
 public:
  explicit DesktopPrograms(std::shared_ptr<ControllerLinks> links) : links_(std::move(links)) {}

  // The chat window. `in_session`: the chat belongs to a remote session.
  /// Starts it when needed and waits up to 5 s until it is connected.
  bool WaitChatLaunched();
  /// The user's name goes up to an '@' in it. An empty text only announces the chat.
  bool SendChatMessage(bool in_session, const std::string& session_id, std::string user,
                       const std::string& text);
  /// When the back end wants a record of the chat: asks the window for what it shows from now on.
  void RequestTranscript(bool in_session, Session& session);
  /// The window, a program of `user`, has written the record: takes it from there. Any local user
  /// can claim that, so only the file that was asked for is taken, and only his own.
  void HandleChatTranscript(uid_t user, const std::string& session_id, const std::string& path);
  /// Ends the window, whose user has left the desktop, and takes the records that it still writes.
  void CloseChat();

  /// Asks the agent to start a component for a viewer; waits up to 10 s. 0: started, else 2.
  int StartComponent(const std::string& request);

 private:
  const std::shared_ptr<ControllerLinks> links_;
  std::mutex launch_mutex_;  // one window is enough
};

/// Whether a record that was asked for is still to be written by the chat window.
bool AwaitsTranscript(const Session& session);
/// After the session's end: waits for the record of its chat when one was requested, uploads it,
/// and reports the outcome. The wait and the upload together take up to `limit`.
void FinishTranscript(Session& session, std::chrono::seconds limit);
