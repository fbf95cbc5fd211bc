#pragma once

#include <gtk/gtk.h>

#include <string>

#include "base/owned.h"

/// A window that is described in the program's resources.
class WindowDescription {
 public:
  /// Ends the program when it isn't there: it is compiled in.
  explicit WindowDescription(const std::string& resource);

  template <typename Widget = GtkWidget>
  Widget* Get(const char* id) const {
    GObject* widget = gtk_builder_get_object(builder_.get(), id);
    if (!widget) g_error("Unable to get %s!", id);
    return reinterpret_cast<Widget*>(widget);
  }

 private:
  Owned<GtkBuilder, g_object_unref> builder_;
};

/// A text of strangers, fit to be shown: valid UTF-8, with blanks for control characters.
/// `lines`: line breaks and tabs stay.
std::string PlainText(const std::string& text, bool lines = false);

struct Colour {
  int red = 0, green = 0, blue = 0;  // 0 to 255
};
/// Replaces the colour of the whole text.
void SetTextColour(GtkLabel* label, Colour colour);

/// A picture of the resources. Ends the program when it isn't there.
Owned<GdkPixbuf, g_object_unref> LoadPicture(const std::string& resource);
/// Shows a picture of the resources, which is drawn at twice the size for sharp displays.
void SetPicture(GtkImage* image, const std::string& resource);

/// Light windows with the standard theme, whatever the desktop prefers: their colours are made for
/// a light ground.
void UseLightTheme();
