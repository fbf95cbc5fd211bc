#include <glib-unix.h>

#include <csignal>
#include <cstdio>

#include "chatwindow/chat_program.h"
#include "dbus/glib_pointers.h"
#include "gui/signals.h"
#include "gui/translate.h"

namespace {

constexpr char kDomain[] = "com.quillmere.chat";

/// Their callers wait in loops of their own, which must end before the program can.
void EndDialogs() {
  const Owned<GList, g_list_free> windows(gtk_window_list_toplevels());
  for (GList* at = windows.get(); at; at = at->next)
    if (GTK_IS_DIALOG(at->data)) gtk_dialog_response(GTK_DIALOG(at->data), GTK_RESPONSE_NONE);
}

}  // namespace

int main(int argc, char** argv) {
  g_setenv("G_MESSAGES_DEBUG", "all", TRUE);
  BindTranslations(kDomain);

  char* socket_option = nullptr;
  const GOptionEntry options[] = {
      {"abstract-socket", 's', 0, G_OPTION_ARG_STRING, &socket_option,
       "Abstract socket name used to communicate with QMFeature", "ABSTRACT_SOCKET"},
      {}};
  const Owned<GOptionContext, g_option_context_free> context(
      g_option_context_new(" - Quillmere chat GUI"));
  g_option_context_add_main_entries(context.get(), options, kDomain);
  GLibError error;
  if (!g_option_context_parse(context.get(), &argc, &argv, error.out())) {
    fprintf(stderr, "%s\n", error.message());
    return 1;
  }
  const GLibPtr<char> given(socket_option);
  const std::string socket_name = given ? given.get() : "QMChat.sock";
  g_debug("Abstract socket name = %s", socket_name.c_str());

  // One for each service: two may run, one of them on demand.
  const Owned<GtkApplication, g_object_unref> application(
      gtk_application_new(kDomain, G_APPLICATION_NON_UNIQUE));
  std::unique_ptr<ChatProgram> program;
  On(application.get(), "activate", [&](GApplication* self) {
    UseLightTheme();
    g_application_hold(self);
    program = std::make_unique<ChatProgram>(socket_name, [self] {
      EndDialogs();
      g_application_quit(self);
    });
    program->Start();
  });
  for (const int signal : {SIGINT, SIGTERM})
    g_unix_signal_add(
        signal,
        [](gpointer data) -> gboolean {
          if (auto& running = *static_cast<std::unique_ptr<ChatProgram>*>(data)) running->Quit();
          return G_SOURCE_CONTINUE;
        },
        &program);
  const int status = g_application_run(G_APPLICATION(application.get()), argc, argv);
  program.reset();
  g_debug("main() returns with status = %d", status);
  return status;
}
