#include "chatwindow/chat_gui.h"

#include <algorithm>
#include <iterator>

#include "dbus/glib_pointers.h"
#include "gui/signals.h"
#include "gui/translate.h"

namespace {

constexpr int kLongestInput = 2000;  // characters
constexpr int kCloseAndSave = GTK_RESPONSE_YES;
constexpr const char* kUserColours[] = {"blue",       "crimson",     "DarkOrange", "DarkTurquoise",
                                        "BlueViolet", "brown",       "DeepPink",   "orchid",
                                        "firebrick",  "DarkMagenta", "chocolate",  "SlateBlue"};
constexpr char kLocalColour[] = "green";
constexpr char kSystemColour[] = "gray";

// The colours of the names are made for a white ground, whatever the theme.
constexpr char kStyle[] =
    "textview { font-size: 11pt; } textview text { background-color: white; color: #1e1e1e; }"
    "textview:disabled text { background-color: #e8e8e7; }"
    "textview text selection { background-color: #3584e4; color: white; }";

std::string Now(const char* format) {
  const Owned<GDateTime, g_date_time_unref> now(g_date_time_new_now_local());
  return GLibPtr<char>(g_date_time_format(now.get(), format)).get();
}

std::string TextOf(GtkTextView* view) {
  GtkTextBuffer* buffer = gtk_text_view_get_buffer(view);
  GtkTextIter begin, end;
  gtk_text_buffer_get_bounds(buffer, &begin, &end);
  return GLibPtr<char>(gtk_text_buffer_get_text(buffer, &begin, &end, TRUE)).get();
}

/// Once the new text has its place in the view.
void ScrollToEndLater(GtkTextView* view) {
  g_idle_add_full(
      G_PRIORITY_DEFAULT_IDLE,
      [](gpointer data) -> gboolean {
        GtkTextBuffer* buffer = gtk_text_view_get_buffer(GTK_TEXT_VIEW(data));
        GtkTextIter end;
        gtk_text_buffer_get_end_iter(buffer, &end);
        gtk_text_view_scroll_to_iter(GTK_TEXT_VIEW(data), &end, 0, FALSE, 0, 0);
        return G_SOURCE_REMOVE;
      },
      g_object_ref(view), g_object_unref);
}

}  // namespace

ChatGui::ChatGui(bool in_session, Events events)
    : in_session_(in_session), events_(std::move(events)), window_(ui_.Get("window-chat")) {
  const Owned<GtkCssProvider, g_object_unref> style(gtk_css_provider_new());
  gtk_css_provider_load_from_data(style.get(), kStyle, -1, nullptr);
  for (GtkTextView* view : {conversation_, input_})
    gtk_style_context_add_provider(gtk_widget_get_style_context(GTK_WIDGET(view)),
                                   GTK_STYLE_PROVIDER(style.get()),
                                   GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
  if (in_session_) {
    gtk_window_set_type_hint(GTK_WINDOW(window_), GDK_WINDOW_TYPE_HINT_DIALOG);
    EndInput();  // nothing would carry his lines to the viewers
  }
  ConnectWidgets();
  const Owned<GtkWindowGroup, g_object_unref> group(gtk_window_group_new());
  gtk_window_group_add_window(group.get(), GTK_WINDOW(window_));  // its dialogs block no others
  // Window managers keep a dialog above all windows of its group, here the other chats.
  gtk_widget_realize(window_);
  gdk_window_set_group(gtk_widget_get_window(window_), gtk_widget_get_window(window_));
  gtk_widget_show(window_);
  ShowSystemLine(Translate("The chat session has started."));
}

ChatGui::~ChatGui() {
  if (window_) gtk_widget_destroy(window_);
}

void ChatGui::ConnectWidgets() {
  On(window_, "delete-event", [this](GtkWidget*, GdkEvent*) { return OnCloseRequest(); });
  for (const char* id : {"textview-main", "textview-input", "button-send", "button-save"})
    On(ui_.Get(id), "focus",
       [this](GtkWidget* from, GtkDirectionType direction) { return MoveFocus(from, direction); });
  On(input_, "key-press-event", [this](GtkWidget*, GdkEventKey* key) -> gboolean {
    const bool enter = key->keyval == GDK_KEY_Return || key->keyval == GDK_KEY_KP_Enter;
    if (!enter || key->state & GDK_MOD1_MASK) return FALSE;
    Send();
    return TRUE;
  });
  On(gtk_text_view_get_buffer(input_), "changed", [this](GtkTextBuffer*) { LimitInput(); });
  On(ui_.Get("button-send"), "clicked", [this](GtkButton*) { Send(); });
  On(ui_.Get("button-save"), "clicked", [this](GtkButton*) { Save(); });
}

bool ChatGui::Join(const std::string& id, const std::string& name) {
  const char* colour = kUserColours[joined_ % std::size(kUserColours)];
  if (!users_.emplace(id, User{name, colour}).second) return false;
  ++joined_;
  ShowSystemLine(Fill(Translate("%s has joined the chat session."), name));
  return true;
}

void ChatGui::Leave(const std::string& id) {
  const auto user = users_.find(id);
  if (user == users_.end()) return;
  ShowSystemLine(Fill(Translate("%s has left the the chat session."), user->second.name));
  users_.erase(user);
}

void ChatGui::LeaveAll() {
  while (!users_.empty()) Leave(std::string(users_.begin()->first));
}

void ChatGui::ShowRemoteLine(const std::string& id, const std::string& name,
                             const std::string& line) {
  if (line.empty()) return;
  Join(id, name);
  AddLine(name, line, users_.at(id).colour);
  if (window_) gtk_window_present(GTK_WINDOW(window_));
}

void ChatGui::ShowSystemLine(const std::string& line) { AddLine("", line, kSystemColour); }

void ChatGui::AddLine(const std::string& name, const std::string& line, const char* colour) {
  if (!window_) return;
  GtkTextBuffer* buffer = gtk_text_view_get_buffer(conversation_);
  const char* weight = name.empty() ? "normal" : "bold";  // some colours are weak
  const auto add = [&](const std::string& text, const char* text_colour) {
    GtkTextIter end;
    gtk_text_buffer_get_end_iter(buffer, &end);
    if (!text_colour) return gtk_text_buffer_insert(buffer, &end, text.c_str(), -1);
    const GLibPtr<char> markup(g_markup_printf_escaped(
        "<span foreground=\"%s\" weight=\"%s\">%s</span>", text_colour, weight, text.c_str()));
    gtk_text_buffer_insert_markup(buffer, &end, markup.get(), -1);
  };
  add(Now("[%H:%M] "), colour);
  if (!name.empty()) add(PlainText(name) + ": ", colour);
  add(PlainText(line, true), name.empty() ? colour : nullptr);
  add("\n", nullptr);
  ScrollToEndLater(conversation_);
}

void ChatGui::Send() {
  const std::string line = TextOf(input_);
  if (line.empty() || closed_) return;
  AddLine(g_get_user_name(), line, kLocalColour);
  gtk_text_buffer_set_text(gtk_text_view_get_buffer(input_), "", 0);
  gtk_widget_grab_focus(GTK_WIDGET(input_));
  events_.local_user_message(line);
}

void ChatGui::EndInput() {
  gtk_widget_set_sensitive(GTK_WIDGET(input_), FALSE);
  gtk_widget_set_sensitive(ui_.Get("button-send"), FALSE);
}

void ChatGui::LimitInput() {
  GtkTextBuffer* buffer = gtk_text_view_get_buffer(input_);
  if (gtk_text_buffer_get_char_count(buffer) <= kLongestInput) return;
  g_debug("Limiting textview_input buffer to %d chars!", kLongestInput);
  GtkTextIter limit, end;
  gtk_text_buffer_get_iter_at_offset(buffer, &limit, kLongestInput);
  gtk_text_buffer_get_end_iter(buffer, &end);
  gtk_text_buffer_delete(buffer, &limit, &end);
  gtk_text_buffer_place_cursor(buffer, &limit);
  ScrollToEndLater(input_);
}

gboolean ChatGui::MoveFocus(GtkWidget* from, GtkDirectionType direction) {
  GtkWidget* const ring[] = {ui_.Get("textview-main"), ui_.Get("textview-input"),
                             ui_.Get("button-send"), ui_.Get("button-save")};
  const bool forward = direction == GTK_DIR_TAB_FORWARD;
  if ((!forward && direction != GTK_DIR_TAB_BACKWARD) || !gtk_widget_is_focus(from)) return FALSE;
  const size_t count = std::size(ring);
  auto at = static_cast<size_t>(std::find(ring, ring + count, from) - ring);
  do {
    at = (at + (forward ? 1 : count - 1)) % count;
  } while (!gtk_widget_is_sensitive(ring[at]));

  // Entering the conversation selects it, ready to be copied.
  GtkTextBuffer* buffer = gtk_text_view_get_buffer(conversation_);
  GtkTextIter begin, end;
  gtk_text_buffer_get_bounds(buffer, &begin, &end);
  if (from == ring[0]) gtk_text_buffer_select_range(buffer, &end, &end);
  if (at == 0) gtk_text_buffer_select_range(buffer, &begin, &end);
  gtk_widget_grab_focus(ring[at]);
  return TRUE;
}

void ChatGui::Save() {
  const auto self = shared_from_this();
  const std::string name = "Quillmere_Chat_" + Now("%Y%m%d_%H%M") + ".txt";
  std::string problem;  // of the last try
  while (window_) {
    GtkWidget* dialog = gtk_file_chooser_dialog_new(
        Translate("Save as"), GTK_WINDOW(window_), GTK_FILE_CHOOSER_ACTION_SAVE,
        Translate("_Cancel"), GTK_RESPONSE_CANCEL, Translate("_Save"), GTK_RESPONSE_ACCEPT,
        nullptr);
    auto* chooser = GTK_FILE_CHOOSER(dialog);
    gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_ACCEPT);
    gtk_file_chooser_set_do_overwrite_confirmation(chooser, TRUE);
    if (const char* desktop = g_get_user_special_dir(G_USER_DIRECTORY_DESKTOP))
      gtk_file_chooser_set_current_folder(chooser, desktop);
    gtk_file_chooser_set_current_name(chooser, name.c_str());
    if (!problem.empty()) {
      GtkWidget* label = gtk_label_new(problem.c_str());
      gtk_label_set_line_wrap(GTK_LABEL(label), TRUE);
      gtk_widget_show(label);
      gtk_file_chooser_set_extra_widget(chooser, label);
    }
    const bool accepted = gtk_dialog_run(GTK_DIALOG(dialog)) == GTK_RESPONSE_ACCEPT;
    const GLibPtr<char> path(accepted ? gtk_file_chooser_get_filename(chooser) : nullptr);
    gtk_widget_destroy(dialog);
    if (!path) return;

    g_debug("Saving %s", path.get());
    GLibError error;
    if (g_file_set_contents(path.get(), GetLog().c_str(), -1, error.out())) return;
    problem = error.message();
    g_warning("Failed saving %s: %s", path.get(), problem.c_str());
  }
}

bool ChatGui::ConfirmClose() {
  GtkWidget* dialog = gtk_message_dialog_new(
      GTK_WINDOW(window_), GTK_DIALOG_MODAL, GTK_MESSAGE_INFO, GTK_BUTTONS_CLOSE, "%s",
      Translate("Are you sure you want to close this chat session?"));
  gtk_dialog_add_button(GTK_DIALOG(dialog), Translate("Close and save log"), kCloseAndSave);
  gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_CLOSE);
  gtk_window_set_title(GTK_WINDOW(dialog), Translate("Close chat"));
  gtk_window_set_icon_name(GTK_WINDOW(dialog), "com.quillmere.chat");
  const int response = gtk_dialog_run(GTK_DIALOG(dialog));
  gtk_widget_destroy(dialog);
  if (response == kCloseAndSave) Save();
  return response != GTK_RESPONSE_DELETE_EVENT;
}

gboolean ChatGui::OnCloseRequest() {
  events_.close_request();
  if (in_session_ && !closed_) {
    gtk_window_iconify(GTK_WINDOW(window_));
    return TRUE;
  }
  const auto self = shared_from_this();  // its owner may let go below
  if (!ConfirmClose() || !window_) return TRUE;
  events_.window_destroyed();
  gtk_widget_destroy(std::exchange(window_, nullptr));
  return TRUE;
}

void ChatGui::Close() {
  if (std::exchange(closed_, true) || !window_) return;
  ShowSystemLine(Translate("The chat session has closed."));
  EndInput();
  const std::string title = gtk_window_get_title(GTK_WINDOW(window_));
  gtk_window_set_title(GTK_WINDOW(window_), (title + Translate(" (Closed)")).c_str());
}

std::string ChatGui::GetLog() const { return TextOf(conversation_); }
