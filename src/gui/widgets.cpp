#include "gui/widgets.h"

#include <cstring>

#include "dbus/glib_pointers.h"

WindowDescription::WindowDescription(const std::string& resource) : builder_(gtk_builder_new()) {
  GLibError error;
  if (gtk_builder_add_from_resource(builder_.get(), resource.c_str(), error.out()) == 0)
    g_error("Error loading file: %s", error.message());
}

std::string PlainText(const std::string& text, bool lines) {
  const GLibPtr<char> valid(g_utf8_make_valid(text.data(), static_cast<gssize>(text.size())));
  std::string plain;
  for (const char* at = valid.get(); *at; at = g_utf8_next_char(at)) {
    const bool kept = !g_unichar_iscntrl(g_utf8_get_char(at)) || (lines && strchr("\n\t", *at));
    plain.append(kept ? std::string(at, static_cast<const char*>(g_utf8_next_char(at))) : " ");
  }
  return plain;
}

void SetTextColour(GtkLabel* label, Colour colour) {
  const auto component = [](int value) { return static_cast<guint16>(value * 65535 / 255); };
  PangoAttrList* old = gtk_label_get_attributes(label);
  const Owned<PangoAttrList, pango_attr_list_unref> attributes(old ? pango_attr_list_copy(old)
                                                                   : pango_attr_list_new());
  pango_attr_list_change(attributes.get(),
                         pango_attr_foreground_new(component(colour.red), component(colour.green),
                                                   component(colour.blue)));
  gtk_label_set_attributes(label, attributes.get());
}

Owned<GdkPixbuf, g_object_unref> LoadPicture(const std::string& resource) {
  GLibError error;
  GdkPixbuf* picture = gdk_pixbuf_new_from_resource(resource.c_str(), error.out());
  if (!picture) g_error("Error loading file: %s", error.message());
  return Owned<GdkPixbuf, g_object_unref>(picture);
}

void SetPicture(GtkImage* image, const std::string& resource) {
  constexpr int kDrawnScale = 2;
  const auto picture = LoadPicture(resource);
  const Owned<cairo_surface_t, cairo_surface_destroy> surface(
      gdk_cairo_surface_create_from_pixbuf(picture.get(), kDrawnScale, nullptr));
  gtk_image_set_from_surface(image, surface.get());
}

void UseLightTheme() {
  g_object_set(gtk_settings_get_default(), "gtk-theme-name", "Adwaita",
               "gtk-application-prefer-dark-theme", FALSE, nullptr);
}
