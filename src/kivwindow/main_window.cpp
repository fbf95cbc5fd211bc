#include "kivwindow/main_window.h"

#include "gui/signals.h"
#include "gui/translate.h"

namespace {

constexpr Colour kShareCodeColour{5, 75, 191};
constexpr Colour kGoodColour{114, 172, 95};
constexpr Colour kBadColour{198, 0, 46};
constexpr size_t kCodeLength = 9;
constexpr unsigned kCopiedTime = 2500;    // ms
constexpr double kUselessOpacity = 0.35;  // of a code that can't be copied

constexpr char kStyle[] =
    // The buttons are drawn as pictures below them; what stays is the frame of the keyboard's
    // focus, which would be cut off outside.
    ".over-picture { background: none; border: none; box-shadow: none; min-height: 0; padding: 0; }"
    ".over-picture:focus { outline: 2px solid #1a5fb4; outline-offset: -2px; }"
    "#button_disconnect:focus { outline-color: white; outline-offset: -4px; }"
    // The picture grows with what it frames.
    ".main-user { background: url('resource:///com/quillmere/kiv/assets/bg_main_user.png');"
    " background-size: 100% 100%; padding: 8px 8px 8px 12px; }"
    // A theme may put a dark ground below.
    "menubar { background-color: #f6f5f4; }";

void SetAsset(const WindowDescription& ui, const char* image, const std::string& file) {
  SetPicture(ui.Get<GtkImage>(image), kAssets + file);
}

/// The last part of a picture's name for the state of the button above it.
const char* ByState(GtkWidget* button, const char* normal, const char* hover, const char* pressed) {
  const GtkStateFlags state = gtk_widget_get_state_flags(button);
  if (state & GTK_STATE_FLAG_ACTIVE) return pressed;
  return state & GTK_STATE_FLAG_PRELIGHT ? hover : normal;
}

}  // namespace

MainWindow::MainWindow(bool gateway, Actions actions) : actions_(std::move(actions)) {
  const Owned<GtkCssProvider, g_object_unref> style(gtk_css_provider_new());
  gtk_css_provider_load_from_data(style.get(), kStyle, -1, nullptr);
  gtk_style_context_add_provider_for_screen(gdk_screen_get_default(),
                                            GTK_STYLE_PROVIDER(style.get()),
                                            GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);

  gtk_widget_set_visible(ui_.Get("imagemenuitem_gateway_address"), gateway);
  gtk_window_set_default_icon(LoadPicture(std::string(kAssets) + "pic_about_logo.png").get());
  SetAsset(ui_, "image_logo", gateway ? "pic_main_logo_op.png" : "pic_main_logo.png");
  SetAsset(ui_, "image_main_round", "pic_main_round.png");
  SetAsset(ui_, "image_connect", "pic_connect.png");
  SetTextColour(ui_.Get<GtkLabel>("label_share_code"), kShareCodeColour);
  // Where people write from right to left, the groups of digits would stand in reverse order.
  gtk_widget_set_direction(ui_.Get("label_share_code"), GTK_TEXT_DIR_LTR);
  AddActions();

  GtkWidget* copy = ui_.Get("button_copy_share_code");
  On(copy, "state-flags-changed", [this](GtkWidget*, GtkStateFlags) { ShowCopyPicture(); });
  On(copy, "clicked", [this](GtkButton*) { Copy(); });
  GtkWidget* disconnect = ui_.Get("button_disconnect");
  On(disconnect, "state-flags-changed",
     [this](GtkWidget*, GtkStateFlags) { ShowDisconnectPicture(); });
  On(disconnect, "clicked", [this](GtkButton*) { actions_.disconnect(); });
  ShowDisconnectPicture();
  SetWaiting(true);
  On(window(), "delete-event", [this](GtkWidget*, GdkEvent*) -> gboolean {
    actions_.exit();
    return TRUE;
  });
}

void MainWindow::AddActions() {
  const Owned<GSimpleActionGroup, g_object_unref> group(g_simple_action_group_new());
  const std::pair<const char*, const std::function<void()>*> entries[] = {
      {"about", &actions_.about},
      {"gateway_address", &actions_.gateway_address},
      {"upload_debug_log", &actions_.upload_debug_log},
      {"exit", &actions_.exit}};
  for (const auto& [name, run] : entries) {
    const Owned<GSimpleAction, g_object_unref> action(g_simple_action_new(name, nullptr));
    On(action.get(), "activate", [run = run](GSimpleAction*, GVariant*) { (*run)(); });
    g_action_map_add_action(G_ACTION_MAP(group.get()), G_ACTION(action.get()));
  }
  gtk_widget_insert_action_group(GTK_WIDGET(window()), "menu", G_ACTION_GROUP(group.get()));
}

void MainWindow::ShowShareCode(const std::string& code) {
  if (code.size() != kCodeLength) return;
  code_ = code;
  const std::string groups = code.substr(0, 3) + " " + code.substr(3, 3) + " " + code.substr(6);
  gtk_label_set_text(ui_.Get<GtkLabel>("label_share_code"), PlainText(groups).c_str());
}

void MainWindow::SetWaiting(bool waiting) {
  g_object_set(ui_.Get("spinner_share_code"), "active", waiting, nullptr);
  const bool usable = !waiting && !code_.empty();
  gtk_widget_set_sensitive(ui_.Get("button_copy_share_code"), usable);
  gtk_widget_set_opacity(ui_.Get("label_share_code"), usable ? 1 : kUselessOpacity);
  ShowCopyPicture();
}

void MainWindow::ShowStatus(Status status, const std::string& text) {
  const char* picture = status == Status::kReady ? "pic_server_on.png"
                        : status == Status::kOff ? "pic_server_off.png"
                                                 : "pic_server_connected.png";
  SetAsset(ui_, "image_status_info", picture);
  auto* label = ui_.Get<GtkLabel>("label_status_info");
  gtk_label_set_text(label, PlainText(text, true).c_str());
  SetTextColour(label, status == Status::kOff ? kBadColour : kGoodColour);
}

void MainWindow::ShowUsers(const std::vector<std::string>& users) {
  gtk_widget_set_visible(ui_.Get("hbox_main_user"), !users.empty());
  if (users.empty()) return;

  std::string text = PlainText(users.front()), tooltip = text;
  if (users.size() > 1) {
    text = Fill(Translate("%d active sessions"), std::to_string(users.size()));
    tooltip.clear();
    for (const std::string& user : users)
      tooltip +=
          (tooltip.empty() ? "" : "\n") + Fill(Translate("Remote session (%s)"), PlainText(user));
  }
  gtk_label_set_text(ui_.Get<GtkLabel>("label_main_user"), text.c_str());
  gtk_widget_set_tooltip_text(ui_.Get("hbox_main_user"), tooltip.c_str());
}

void MainWindow::Copy() {
  gtk_clipboard_set_text(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD), code_.c_str(), -1);
  copied_ = true;
  ShowCopyPicture();
  g_timeout_add(
      kCopiedTime,
      [](gpointer self) -> gboolean {
        static_cast<MainWindow*>(self)->copied_ = false;
        static_cast<MainWindow*>(self)->ShowCopyPicture();
        return G_SOURCE_REMOVE;
      },
      this);
}

void MainWindow::ShowCopyPicture() {
  GtkWidget* button = ui_.Get("button_copy_share_code");
  const char* state = !gtk_widget_get_sensitive(button) ? "disabled"
                      : copied_                         ? "copied"
                                : ByState(button, "default", "hover", "active");
  SetAsset(ui_, "image_copy_button", std::string("copy_icon_") + state + ".png");
}

void MainWindow::ShowDisconnectPicture() {
  SetAsset(
      ui_, "image_disconnect",
      std::string("btn_discnnt_") + ByState(ui_.Get("button_disconnect"), "d", "o", "c") + ".png");
}
