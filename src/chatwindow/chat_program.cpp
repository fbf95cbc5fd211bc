#include "chatwindow/chat_program.h"

#include <vector>

#include "dbus/glib_pointers.h"
#include "gui/translate.h"
#include "pipe/pipe_messages.h"

namespace {

/// The first `count` texts of a message, which end with zero bytes; missing ones are empty.
std::vector<std::string> Split(const std::string& data, size_t count) {
  std::vector<std::string> texts(count);
  size_t at = 0;
  for (std::string& text : texts) {
    if (at >= data.size()) break;
    text = data.c_str() + at;
    at += text.size() + 1;
  }
  return texts;
}

std::string Join(const std::vector<std::string>& texts) {
  std::string data;
  for (const std::string& text : texts) data += text + '\0';
  return data + '\0';
}

}  // namespace

ChatProgram::ChatProgram(const std::string& socket_name, std::function<void()> quit)
    : quit_(std::move(quit)),
      status_(StatusProxy::Create(socket_name.find("QMChatKIV.sock") != std::string::npos,
                                  [this](const std::string& name) { OnProperty(name); })),
      link_(socket_name, ServiceLink::Greeting::kNone,
            {.connected = [this] { link_.Send(QMCHAT_NOTIFY_QMFEAT_READY); },
             .message = [this](const ServiceLink::Message& message) { OnMessage(message); },
             .closed = [this] { OnDisconnected(); }}) {}

void ChatProgram::Start() {
  if (!status_) return quit_();
  OnProperty("RemoteSessionIds");
  OnProperty("ChatSessionId");
  link_.Open();
}

void ChatProgram::OnMessage(const ServiceLink::Message& message) {
  if (message.type == QMFEAT_NOTIFY_QMCHAT_MESSAGE) {
    const auto texts = Split(message.data, 3);
    if (!texts[0].empty() && !texts[1].empty())
      ShowLine(message.cmd_id == CHAT_IN_SESSION, texts[0], texts[1], texts[2]);
  } else if (message.type == QMFEAT_NOTIFY_QMCHAT_CHAT_TRANSCRIPT) {
    const auto texts = Split(message.data, 2);
    const auto chat = chats_.find(texts[0]);
    if (chat == chats_.end() || texts[1].empty()) return;
    chat->second.transcript = texts[1];
    chat->second.gui->ShowSystemLine(
        Translate("The chat conversation will be saved to session logs."));
  }
}

void ChatProgram::ShowLine(bool in_session, const std::string& id, const std::string& user,
                           const std::string& line) {
  const auto found = chats_.find(id);
  const Chat& chat = found != chats_.end() ? found->second : Open(in_session, id, user);
  chat.gui->ShowRemoteLine(id, user, line);
  if (chat.closed) chat.gui->Leave(id);  // his last word came late
}

ChatProgram::Chat& ChatProgram::Open(bool in_session, const std::string& id,
                                     const std::string& user) {
  std::shared_ptr<ChatGui> gui = in_session ? shared_gui_ : nullptr;
  if (!gui) {
    const auto self = std::make_shared<const ChatGui*>(nullptr);
    const auto send = [this, id](const std::string& line) {
      link_.Send(QMCHAT_NOTIFY_QMFEAT_MESSAGE, Join({id, g_get_user_name(), line}));
    };
    gui = std::make_shared<ChatGui>(
        in_session, ChatGui::Events{.local_user_message = send,
                                    .close_request = [this] { CloseEndedChats(); },
                                    .window_destroyed = [this, self] { Forget(*self); }});
    *self = gui.get();
    if (in_session) shared_gui_ = gui;
  }
  gui->Join(id, user);
  return chats_[id] = {.in_session = in_session, .gui = gui};
}

void ChatProgram::CloseChat(const std::string& id) {
  const auto found = chats_.find(id);
  if (found == chats_.end() || found->second.closed) return;
  Chat& chat = found->second;
  WriteTranscript(id, chat);
  chat.closed = true;
  if (!chat.in_session) {
    chat.gui->LeaveAll();
    return chat.gui->Close();
  }
  chat.gui->Leave(id);
  if (chat.gui->user_count() > 0) return;
  chat.gui->Close();
  shared_gui_.reset();  // the next one begins a new window
}

void ChatProgram::WriteTranscript(const std::string& id, Chat& chat) {
  const std::string path = std::exchange(chat.transcript, "");
  if (path.empty()) return;
  GLibError error;
  if (!g_file_set_contents(path.c_str(), chat.gui->GetLog().c_str(), -1, error.out()))
    return g_warning("Failed saving %s: %s", path.c_str(), error.message());
  link_.Send(QMCHAT_NOTIFY_QMFEAT_CHAT_TRANSCRIPT_FINISHED, Join({id, path}));
}

void ChatProgram::CloseEndedChats() {
  for (const auto& [id, chat] : chats_)
    if (chat.in_session && !session_ids_.contains(id)) CloseChat(id);
}

void ChatProgram::Forget(const ChatGui* gui) {
  for (auto at = chats_.begin(); at != chats_.end();) {
    auto& [id, chat] = *at;
    if (chat.gui.get() != gui) {
      ++at;
      continue;
    }
    WriteTranscript(id, chat);
    if (!chat.in_session) link_.Send(QMCHAT_NOTIFY_QMFEAT_CLOSE_SESSION, id);
    at = chats_.erase(at);
  }
  if (!link_.connected() && chats_.empty()) Quit();
}

void ChatProgram::OnProperty(const std::string& name) {
  if (name == "RemoteSessionIds") {
    const std::set<std::string> old = std::exchange(session_ids_, {});
    for (const int64_t id : status_->GetNumbers("RemoteSessionIds"))
      session_ids_.insert(std::to_string(id));
    for (const std::string& id : old)
      if (!session_ids_.contains(id)) CloseChat(id);
  } else if (name == "ChatSessionId") {
    const std::string old = std::exchange(chat_session_id_, status_->GetText("ChatSessionId"));
    if (chat_session_id_.empty()) CloseChat(old);
  }
}

void ChatProgram::OnDisconnected() {
  if (chats_.empty()) return Quit();
  for (auto& [id, chat] : chats_) CloseChat(id);
}

void ChatProgram::Quit() {
  for (auto& [id, chat] : chats_) CloseChat(id);
  if (link_.connected()) link_.Send(QMCHAT_NOTIFY_QMFEAT_EXIT);
  link_.Close();
  quit_();
}
