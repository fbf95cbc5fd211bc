#include "kivwindow/theme.h"

#include <fstream>
#include <optional>

#include "base/json.h"
#include "base/text.h"
#include "dbus/glib_pointers.h"

namespace {

constexpr int kBannerWidth = 320, kBannerHeight = 160;
constexpr std::streamsize kLargestTheme = 16 << 20;

using Picture = Owned<GdkPixbuf, g_object_unref>;

/// Keys count whatever the case of their letters.
Json Find(const Json& object, const char* key) {
  for (const auto& [name, value] : object.items())
    if (LowerCase(name) == LowerCase(key)) return value;
  return {};
}

std::optional<std::string> FindText(const Json& theme, const char* key) {
  const Json value = Find(theme, key);
  if (!value.is_string()) return {};
  return value.get<std::string>();
}

std::optional<Colour> FindColour(const Json& theme, const char* key) {
  const Json value = Find(theme, key);
  if (!value.is_object()) return {};
  Colour colour;
  for (const auto& [name, component] :
       {std::pair{"red", &colour.red}, {"green", &colour.green}, {"blue", &colour.blue}}) {
    const Json number = Find(value, name);
    if (!number.is_number()) return {};
    *component = static_cast<int>(std::clamp(number.get<double>(), 0.0, 255.0));
  }
  return colour;
}

std::optional<std::string> FromHex(const std::string& digits) {
  if (digits.size() % 2 != 0) return {};
  std::string bytes;
  for (size_t i = 0; i < digits.size(); i += 2) {
    const int high = g_ascii_xdigit_value(digits[i]), low = g_ascii_xdigit_value(digits[i + 1]);
    if (high < 0 || low < 0) return {};
    bytes += static_cast<char>(high << 4 | low);
  }
  return bytes;
}

Picture FindPicture(const Json& theme, const char* key) {
  const auto digits = FindText(theme, key);
  const auto bytes = digits ? FromHex(*digits) : std::nullopt;
  if (!bytes || bytes->empty()) return nullptr;
  const Owned<GdkPixbufLoader, g_object_unref> loader(gdk_pixbuf_loader_new());
  GLibError error;
  const bool written = gdk_pixbuf_loader_write(
      loader.get(), reinterpret_cast<const guchar*>(bytes->data()), bytes->size(), error.out());
  if (!gdk_pixbuf_loader_close(loader.get(), written ? error.out() : nullptr) || !written) {
    g_warning("The theme's %s is no picture: %s", key, error.message());
    return nullptr;
  }
  GdkPixbuf* picture = gdk_pixbuf_loader_get_pixbuf(loader.get());
  return Picture(picture ? GDK_PIXBUF(g_object_ref(picture)) : nullptr);
}

void SetBackground(GtkWidget* window, Colour colour) {
  gtk_widget_set_name(window, "window_main");
  const GLibPtr<char> style(g_strdup_printf("#window_main { background-color: rgb(%d, %d, %d); }",
                                            colour.red, colour.green, colour.blue));
  const Owned<GtkCssProvider, g_object_unref> provider(gtk_css_provider_new());
  gtk_css_provider_load_from_data(provider.get(), style.get(), -1, nullptr);
  gtk_style_context_add_provider(gtk_widget_get_style_context(window),
                                 GTK_STYLE_PROVIDER(provider.get()),
                                 GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
}

Json Load(const std::string& path) {
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  if (!file || file.tellg() > kLargestTheme) return {};
  std::string text(static_cast<size_t>(file.tellg()), '\0');
  file.seekg(0);
  file.read(text.data(), static_cast<std::streamsize>(text.size()));
  Json theme = ParseJson(text).value_or(Json());
  if (!theme.is_object()) g_warning("Parse kiv theme file error: no JSON object");
  return theme;
}

}  // namespace

void ApplyTheme(const std::string& path, const WindowDescription& ui) {
  const Json theme = Load(path);
  if (!theme.is_object()) return;
  if (const auto title = FindText(theme, "WindowTitle"))
    gtk_window_set_title(ui.Get<GtkWindow>("window_main"), PlainText(*title).c_str());
  if (const auto text = FindText(theme, "InstructionText"))
    gtk_label_set_text(ui.Get<GtkLabel>("label_share_code_info"), PlainText(*text, true).c_str());
  if (const auto colour = FindColour(theme, "BackgroundColor"))
    SetBackground(ui.Get("window_main"), *colour);
  for (const auto& [key, label] : {std::pair{"InstructionColor", "label_share_code_info"},
                                   {"SessionCodeColor", "label_share_code"},
                                   {"StatusTextColor", "label_status_info"}})
    if (const auto colour = FindColour(theme, key)) SetTextColour(ui.Get<GtkLabel>(label), *colour);

  if (const Picture banner = FindPicture(theme, "BannerImage")) {
    const Picture scaled(
        gdk_pixbuf_scale_simple(banner.get(), kBannerWidth, kBannerHeight, GDK_INTERP_BILINEAR));
    gtk_image_set_from_pixbuf(ui.Get<GtkImage>("image_logo"), scaled.get());
  }
  if (const Picture picture = FindPicture(theme, "SessionCodeImage"))
    gtk_image_set_from_pixbuf(ui.Get<GtkImage>("image_main_round"), picture.get());
}
