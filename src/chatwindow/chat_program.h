#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "chatwindow/chat_gui.h"
#include "gui/service_link.h"
#include "gui/status_proxy.h"

/// The chats between viewers and the desktop user, who sees each in a window.
///
/// A chat of its own has its own window, and the user's lines go to its viewer. The chats inside
/// remote sessions share one window, where the user can only read. The service says which chats are
/// over; their windows stay until the user closes them.
class ChatProgram {
 public:
  /// `quit` ends the program.
  ChatProgram(const std::string& socket_name, std::function<void()> quit);

  void Start();
  /// Ends all chats, and the program.
  void Quit();

 private:
  struct Chat {
    bool in_session = false;
    bool closed = false;
    std::shared_ptr<ChatGui> gui;
    std::string transcript;  // path of a file that was asked for and is not written yet
  };

  void OnMessage(const ServiceLink::Message& message);
  void OnProperty(const std::string& name);
  void OnDisconnected();

  void ShowLine(bool in_session, const std::string& id, const std::string& user,
                const std::string& line);
  Chat& Open(bool in_session, const std::string& id, const std::string& user);
  void CloseChat(const std::string& id);
  void WriteTranscript(const std::string& id, Chat& chat);
  /// Nobody says that a remote session is over which ended before this program was up.
  void CloseEndedChats();
  /// The user has closed this window.
  void Forget(const ChatGui* gui);

  const std::function<void()> quit_;
  const std::unique_ptr<StatusProxy> status_;
  ServiceLink link_;
  std::map<std::string, Chat> chats_;    // by session id
  std::shared_ptr<ChatGui> shared_gui_;  // null while no chat inside a session is open
  std::set<std::string> session_ids_;    // as the service last published them
  std::string chat_session_id_;
};
