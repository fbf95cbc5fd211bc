#include <glib-unix.h>

#include <chrono>
#include <csignal>
#include <optional>

#include "base/identity.h"
#include "base/paths.h"
#include "base/registry.h"
#include "gui/service_link.h"
#include "gui/signals.h"
#include "gui/status_proxy.h"
#include "gui/translate.h"
#include "kivwindow/connection_status.h"
#include "kivwindow/main_window.h"
#include "kivwindow/setting_windows.h"
#include "kivwindow/theme.h"
#include "pipe/pipe_messages.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr auto kConnectLimit = std::chrono::seconds(15);
constexpr auto kGatewayPatience = std::chrono::seconds(6);
constexpr int kUploaded = 200;
constexpr char kName[] = "com.quillmere.kiv";  // of the application and its translations

/// The on-demand edition's window and its connection to the service, which ends with it.
class Program {
 public:
  explicit Program(GApplication* application)
      : application_(application),
        status_(StatusProxy::Create(true, [this](const std::string& name) { OnProperty(name); })),
        link_(PipeSocketName(PIPE_GUI), ServiceLink::Greeting::kUserName,
              {.connected = [this] { OnConnected(); },
               .message = [this](const ServiceLink::Message& message) { OnMessage(message); },
               .closed = [this] { OnClosed(); }}) {
    if (!status_) {
      Quit();
      return;
    }
    if (HasGateway()) gateway_tried_ = Clock::now();
    users_ = status_->GetTexts("RemoteSessionClients");
    window_.ShowUsers(users_);
    ShowStatus();
    link_.Open();
  }

  void Present() {
    if (link_.connected()) gtk_window_present(window_.window());
  }

  void Quit() {
    if (link_.connected()) {
      Disconnect();
      link_.Send(QMFEAT_NOTIFY_BE_SERVER_CLIENT_TERMINATE);
    }
    link_.Close();
    g_application_quit(application_);
  }

 private:
  static bool HasGateway() { return !Registry::Instance().ReadString("CloudUserServer").empty(); }

  void OnConnected() {
    service_since_ = Clock::now();
    g_timeout_add(
        std::chrono::milliseconds(kConnectLimit).count(),
        [](gpointer self) -> gboolean {
          static_cast<Program*>(self)->ShowStatus();
          return G_SOURCE_REMOVE;
        },
        this);
    ApplyTheme(GetExeDir() + "/.quillmere.kivtheme", window_.ui());
    gtk_window_present(window_.window());
    if (gateway_ && !HasGateway()) gateway_window_.Present();
  }

  void OnClosed() {
    if (!service_since_) TellWhyNoWindowComes();
    Quit();
  }

  /// By a program that outlives this one.
  static void TellWhyNoWindowComes() {
    const std::string text =
        std::string("--text=") +
        Translate(
            "Quillmere KIV does not get through to its service. Another program on this computer "
            "may have taken its place.");
    const char* command[] = {"zenity",      "--error",    "--title=Quillmere KIV",
                             "--width=360", text.c_str(), nullptr};
    g_spawn_async(nullptr, const_cast<char**>(command), nullptr, G_SPAWN_SEARCH_PATH, nullptr,
                  nullptr, nullptr, nullptr);
  }

  void OnMessage(const ServiceLink::Message& message) {
    switch (message.type) {
      case QMFEAT_NOTIFY_BE_SERVER_EXIT:
        return Quit();
      case QMFEAT_NOTIFY_BE_SERVER_RETRY_CONNECTING:
        if (!gateway_ || !gateway_tried_ || Clock::now() - *gateway_tried_ < kGatewayPatience)
          return;
        gateway_window_.ShowFailure();
        // Only the answer to his own try: later ones would take the keyboard from his work.
        if (std::exchange(user_tried_, false)) gateway_window_.Present();
        return;
      case QMFEAT_NOTIFY_BE_SERVER_UPLOAD_LOG:
        return log_window_.ShowResult(message.cmd_id == kUploaded, message.data);
      case QMFEAT_NOTIFY_BE_SERVER_SHARE_TOKEN:
        has_code_ = true;
        refusal_.clear();
        window_.ShowShareCode(message.data);
        gateway_window_.Hide();
        user_tried_ = false;
        return ShowStatus();
      case QMFEAT_NOTIFY_BE_SERVER_SHARE_TOKEN_ERROR:
        has_code_ = false;  // an older one counts no longer
        refusal_ = message.data;
        return ShowStatus();
      default:
        return;
    }
  }

  void OnProperty(const std::string& name) {
    if (name == "RemoteSessionClients") {
      users_ = status_->GetTexts("RemoteSessionClients");
      window_.ShowUsers(users_);
    }
    ShowStatus();
  }

  void ShowStatus() {
    const ConnectionStatus now = Describe(
        {.connected = status_->GetFlag("BackendConnected") && status_->GetFlag("RelayConnected"),
         .late = service_since_ && Clock::now() - *service_since_ >= kConnectLimit,
         .has_code = has_code_,
         .accessed = !users_.empty(),
         .refusal = refusal_});
    window_.SetWaiting(now.waiting);
    window_.ShowStatus(now.status, now.text);
  }

  /// The service ends all sessions, whichever is named.
  void Disconnect() {
    const auto ids = status_->GetNumbers("RemoteSessionIds");
    if (!ids.empty()) link_.Send(GUI_NOTIFY_QMFEAT_CLOSE_SESSION, std::to_string(ids.front()));
  }

  GApplication* const application_;
  const bool gateway_ = IsCloudServerID245();
  const std::unique_ptr<StatusProxy> status_;
  ServiceLink link_;
  std::vector<std::string> users_;
  bool has_code_ = false;
  std::string refusal_;  // why the back end gives no code; else empty
  std::optional<Clock::time_point> service_since_;
  std::optional<Clock::time_point> gateway_tried_;
  bool user_tried_ = false;  // with the gateway's window, and has no answer yet

  MainWindow window_{gateway_,
                     {.disconnect = [this] { Disconnect(); },
                      .about = [this] { about_window_.Present(); },
                      .gateway_address = [this] { gateway_window_.Present(); },
                      .upload_debug_log = [this] { log_window_.Present(); },
                      .exit = [this] { Quit(); }}};
  AboutWindow about_window_{window_.window()};
  GatewayWindow gateway_window_{window_.window(), [this] {
                                  gateway_tried_ = Clock::now();
                                  user_tried_ = true;
                                  link_.Send(QMFEAT_NOTIFY_BE_SERVER_LOGIN);
                                }};
  DebugLogWindow log_window_{window_.window(), gateway_,
                             [this] { return link_.Send(QMFEAT_NOTIFY_BE_SERVER_UPLOAD_LOG); }};
};

}  // namespace

int main(int argc, char** argv) {
  // The service reads the output line by line, into its own log.
  setvbuf(stdout, nullptr, _IOLBF, 0);
  g_setenv("G_MESSAGES_DEBUG", "all", TRUE);
  g_message("QuillmereKIV start, PID: %d", getpid());
  BindTranslations(kName);

  // A second start in the same session only raises the window of the first.
  const Owned<GtkApplication, g_object_unref> application(
      gtk_application_new(kName, G_APPLICATION_DEFAULT_FLAGS));
  std::unique_ptr<Program> program;
  On(application.get(), "activate", [&program](GApplication* self) {
    if (program) return program->Present();
    UseLightTheme();
    g_application_hold(self);
    program = std::make_unique<Program>(self);
  });
  for (const int signal : {SIGINT, SIGTERM})
    g_unix_signal_add(
        signal,
        [](gpointer data) -> gboolean {
          if (auto& running = *static_cast<std::unique_ptr<Program>*>(data)) running->Quit();
          return G_SOURCE_CONTINUE;
        },
        &program);
  const int status = g_application_run(G_APPLICATION(application.get()), argc, argv);
  program.reset();
  g_message("QuillmereKIV returns with status = %d", status);
  return status;
}
