#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "gui/widgets.h"

/// One chat window: the conversation, and a field for the desktop user's lines.
///
/// The window of a chat inside remote sessions serves all of these at once, only shows their lines,
/// and stays as long as one of them runs. Held by a shared pointer, also by its own running
/// dialogs.
class ChatGui : public std::enable_shared_from_this<ChatGui> {
 public:
  struct Events {
    std::function<void(const std::string& line)> local_user_message;
    /// He wants to close the window.
    std::function<void()> close_request;
    /// The user has closed the window; it is gone.
    std::function<void()> window_destroyed;
  };

  ChatGui(bool in_session, Events events);
  ~ChatGui();

  /// False when that user is here already.
  bool Join(const std::string& id, const std::string& name);
  void Leave(const std::string& id);
  void LeaveAll();
  size_t user_count() const { return users_.size(); }

  /// A line of a remote user, who joins if he is not here yet.
  void ShowRemoteLine(const std::string& id, const std::string& name, const std::string& line);
  void ShowSystemLine(const std::string& line);

  /// Ends the conversation. The window stays until the user closes it.
  void Close();
  /// The whole conversation as it is shown.
  std::string GetLog() const;

 private:
  struct User {
    std::string name;
    const char* colour;
  };

  void ConnectWidgets();
  void AddLine(const std::string& name, const std::string& line, const char* colour);
  void Send();
  void EndInput();
  void LimitInput();
  gboolean MoveFocus(GtkWidget* from, GtkDirectionType direction);
  void Save();
  /// Asks; true when the window is to go.
  bool ConfirmClose();
  gboolean OnCloseRequest();

  const bool in_session_;
  const Events events_;
  const WindowDescription ui_{"/com/quillmere/chat/QMChat.ui"};
  GtkWidget* window_;  // null once it was closed
  GtkTextView* const conversation_ = ui_.Get<GtkTextView>("textview-main");
  GtkTextView* const input_ = ui_.Get<GtkTextView>("textview-input");
  std::map<std::string, User> users_;
  size_t joined_ = 0;  // ever
  bool closed_ = false;
};
