#include "kivwindow/setting_windows.h"

#include <charconv>

#include "base/identity.h"
#include "base/paths.h"
#include "base/registry.h"
#include "dbus/glib_pointers.h"
#include "gui/signals.h"
#include "gui/translate.h"
#include "kivwindow/main_window.h"

namespace {

constexpr char kFirstVersion[] = "9.5.2.7";  // until the service has stored its own
constexpr char kYear[] = "2026";
constexpr Colour kMessageColour{94, 158, 69};
constexpr Colour kErrorColour{210, 21, 21};

WindowDescription Describe(const char* file) {
  return WindowDescription(std::string(kAssets) + file);
}

void SetUp(GtkWindow* window, GtkWindow* parent, const char* title) {
  gtk_window_set_title(window, title);
  gtk_window_set_resizable(window, FALSE);
  gtk_window_set_position(window, GTK_WIN_POS_CENTER_ON_PARENT);
  gtk_window_set_transient_for(window, parent);
  g_signal_connect(window, "delete-event", G_CALLBACK(gtk_widget_hide_on_delete), nullptr);
  On(window, "key-press-event", [](GtkWidget* widget, GdkEventKey* key) -> gboolean {
    if (key->keyval != GDK_KEY_Escape) return FALSE;
    gtk_widget_hide(widget);
    return TRUE;
  });
}

/// The default is stored too, but shown even where that fails.
std::string ReadWithDefault(const char* key, const char* fallback) {
  const std::string value = Registry::Instance().ReadOrStoreString(key, fallback);
  return value.empty() ? Registry::Instance().ReadString(key, fallback) : value;
}

std::string VersionText() {
  std::string text =
      std::string(Translate("Version")) + " " + ReadWithDefault("CloudVersion", kFirstVersion);
  if (IsCloudServerID245()) return text;
  const std::string region = ReadWithDefault("CloudRegion", "US");
  return text + " (" + Translate("Service Region") + ": " +
         (region == "US" ? Translate("Global") : region) + ")";
}

}  // namespace

AboutWindow::AboutWindow(GtkWindow* parent) : ui_(Describe("MenuAbout.ui")) {
  SetUp(ui_.Get<GtkWindow>("window_about"), parent, Translate("About"));
  SetPicture(ui_.Get<GtkImage>("image_about"), std::string(kAssets) + "pic_about_logo.png");
  gtk_label_set_text(ui_.Get<GtkLabel>("label_version"), PlainText(VersionText()).c_str());

  auto* label = ui_.Get<GtkLabel>("label_notice");
  gtk_label_set_text(label, Fill(gtk_label_get_text(label), kYear).c_str());
}

std::optional<GatewayAddress> ParseGatewayAddress(std::string text) {
  constexpr std::string_view kScheme = "https://";
  constexpr size_t kLongestServer = 1023;
  if (text.starts_with(kScheme)) text.erase(0, kScheme.size());
  if (text.ends_with('/')) text.pop_back();  // as a browser shows it
  GatewayAddress address;
  const size_t colon = text.find(':');
  if (colon != std::string::npos) {
    const char* end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data() + colon + 1, end, address.port);
    if (error != std::errc() || rest != end || address.port < 1 || address.port > 65535) return {};
  }
  address.server = text.substr(0, colon);
  if (address.server.empty() || address.server.size() > kLongestServer ||
      address.server.find_first_of(" \t\n/@?#") != std::string::npos)
    return {};
  return address;
}

GatewayWindow::GatewayWindow(GtkWindow* parent, std::function<void()> connect)
    : ui_(Describe("MenuGatewayAddress.ui")), connect_(std::move(connect)) {
  SetUp(ui_.Get<GtkWindow>("window_gateway_address"), parent, Translate("Gateway Address"));
  Registry& registry = Registry::Instance();
  const std::string server = registry.ReadString("CloudUserServer");
  const int port = registry.ReadInt("CloudUserPort");
  if (!server.empty() && port > 0)
    gtk_entry_set_text(ui_.Get<GtkEntry>("entry-gateway_edit"),
                       PlainText(server + ":" + std::to_string(port)).c_str());
  On(ui_.Get("button-gateway_connect"), "clicked", [this](GtkButton*) { Connect(); });
}

void GatewayWindow::Connect() {
  const auto address =
      ParseGatewayAddress(gtk_entry_get_text(ui_.Get<GtkEntry>("entry-gateway_edit")));
  if (!address) return ShowMessage(Translate("This is no address of a gateway."), true, true);
  if (!Registry::Instance().Change(
          {{"CloudUserPort", std::to_string(address->port)}, {"CloudUserServer", address->server}}))
    return ShowMessage(Translate("The address could not be stored."), true, true);
  ShowMessage(Translate("Connecting ..."), false, false);
  connect_();
}

void GatewayWindow::Hide() {
  gtk_widget_set_sensitive(ui_.Get("button-gateway_connect"), TRUE);
  gtk_widget_hide(ui_.Get("label_gateway_status"));
  gtk_widget_hide(ui_.Get("window_gateway_address"));
}

void GatewayWindow::ShowFailure() {
  ShowMessage(Translate("Failed to connect to gateway."), true, true);
}

void GatewayWindow::ShowMessage(const char* text, bool error, bool may_connect) {
  auto* label = ui_.Get<GtkLabel>("label_gateway_status");
  gtk_label_set_text(label, text);
  SetTextColour(label, error ? kErrorColour : kMessageColour);
  gtk_widget_show(GTK_WIDGET(label));
  gtk_widget_set_sensitive(ui_.Get("button-gateway_connect"), may_connect);
}

DebugLogWindow::DebugLogWindow(GtkWindow* parent, bool gateway, std::function<bool()> send)
    : ui_(Describe("MenuSendDebugLog.ui")) {
  SetUp(ui_.Get<GtkWindow>("window_send_debug_logs"), parent, Translate("Send Debug logs"));
  gtk_widget_set_visible(ui_.Get("button_send_debug_logs"), !gateway);
  On(ui_.Get("button_send_debug_logs"), "clicked", [this, send = std::move(send)](GtkButton*) {
    if (!send()) return;
    SetSending(true);
    ShowMessage("", false);
  });
  GLibError error;
  const GLibPtr<char> folder(
      g_filename_to_uri((GetExeDir() + "/log").c_str(), nullptr, error.out()));
  const GLibPtr<char> link(g_markup_escape_text(folder ? folder.get() : "", -1));
  const std::string markup = Fill(
      Translate(
          "<a href=\"%s\">Open log folder</a> to manually retrieve the debug log and send to us "
          "through email. Please send all the log files in the folder."),
      link.get());
  gtk_label_set_markup(ui_.Get<GtkLabel>("label_open_logs_folder"), markup.c_str());
}

void DebugLogWindow::ShowResult(bool sent, const std::string& log_id) {
  SetSending(false);
  gtk_widget_set_visible(ui_.Get("vbox_log_id"), sent && !log_id.empty());
  if (!sent)
    return ShowMessage(Translate("Failed. Please try again or use \"Open log folder\" to send."),
                       true);
  ShowMessage(Translate("Debug log has been sent to Quillmere support team successfully."), false);
  gtk_label_set_text(ui_.Get<GtkLabel>("label_log_id"), PlainText(log_id).c_str());
}

void DebugLogWindow::SetSending(bool sending) {
  gtk_widget_set_sensitive(ui_.Get("button_send_debug_logs"), !sending);
  g_object_set(ui_.Get("spinner_send_debug_logs"), "active", sending, nullptr);
}

void DebugLogWindow::ShowMessage(const char* text, bool error) {
  const GLibPtr<char> markup(g_markup_printf_escaped("<span foreground=\"%s\">%s</span>",
                                                     error ? "crimson" : "dimgray", text));
  gtk_label_set_markup(ui_.Get<GtkLabel>("label_message"), markup.get());
}
