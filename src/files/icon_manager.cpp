#include "files/icon_manager.h"

#include <gtk/gtk.h>

#include <algorithm>
#include <mutex>

#include "base/logger.h"
#include "base/owned.h"
#include "files/icon_theme_name.h"

namespace {

constexpr char kTag[] = "IconManager";
constexpr int kSize = 48;
constexpr size_t kMostIcons = 65536;
constexpr char kUsualTheme[] = "Adwaita";

std::mutex g_gtk_mutex;  // GTK may be used by one thread at a time, whatever the theme

void Release(void* object) { g_object_unref(object); }
void FreeBytes(char* bytes) { g_free(bytes); }

/// Empty when the picture cannot be read.
std::string RenderPng(GtkIconInfo* info) {
  GError* error = nullptr;
  gchar* bytes = nullptr;
  gsize size = 0;
  const Owned<GdkPixbuf, Release> picture(gtk_icon_info_load_icon(info, &error));
  if (picture)
    gdk_pixbuf_save_to_buffer(picture.get(), &bytes, &size, "png", &error, "compression", "9",
                              nullptr);
  const Owned<char, FreeBytes> owner(bytes);
  if (error) LogError(LOG_QMF, "[{}] Failed to load pixbuf: {}", kTag, error->message);
  g_clear_error(&error);
  return {bytes, size};
}

}  // namespace

struct IconManager::Theme {
  Owned<GtkIconTheme, Release> icons;
};

IconManager::IconManager() : theme_(std::make_unique<Theme>()) {
  const std::string name = GetIconThemeName();
  {
    // Without a display, which would end this process when its X server goes.
    std::lock_guard lock(g_gtk_mutex);
    theme_->icons.reset(gtk_icon_theme_new());
    gtk_icon_theme_set_custom_theme(theme_->icons.get(), name.empty() ? kUsualTheme : name.c_str());
  }
  const int file = Load({"text-x-generic"}), folder = Load({"folder", "inode-directory"});
  if (file < 0 || folder < 0) {
    LogError(LOG_QMF, "[{}] Failed to find default icons for file and folder", kTag);
    icons_.clear();
    return;
  }
  file_icon_ = static_cast<uint16_t>(file);
  folder_icon_ = static_cast<uint16_t>(folder);
}

IconManager::~IconManager() {
  std::lock_guard lock(g_gtk_mutex);
  theme_->icons.reset();
}

uint16_t IconManager::ForContentType(const std::string& type) {
  if (!ready()) return 0;
  const auto [known, is_new] = by_content_type_.try_emplace(type);
  if (is_new) {
    const Owned<GIcon, Release> icon(g_content_type_get_icon(type.c_str()));
    std::vector<std::string> names;
    if (G_IS_THEMED_ICON(icon.get()))
      for (auto name = g_themed_icon_get_names(G_THEMED_ICON(icon.get())); *name; ++name)
        names.emplace_back(*name);
    const int number = Load(names);
    const uint16_t usual = type == "inode/directory" ? folder_icon_ : file_icon_;
    known->second = number < 0 ? usual : static_cast<uint16_t>(number);
  }
  return known->second;
}

uint16_t IconManager::ForNames(const std::vector<std::string>& names) {
  if (!ready()) return 0;
  const int number = Load(names);
  return number < 0 ? folder_icon_ : static_cast<uint16_t>(number);
}

int IconManager::Load(const std::vector<std::string>& names) {
  std::vector<const char*> list;
  for (const auto& name : names) list.push_back(name.c_str());
  list.push_back(nullptr);
  const auto flags = GtkIconLookupFlags(GTK_ICON_LOOKUP_FORCE_SIZE | GTK_ICON_LOOKUP_FORCE_REGULAR);

  std::lock_guard lock(g_gtk_mutex);
  const Owned<GtkIconInfo, Release> info(
      gtk_icon_theme_choose_icon(theme_->icons.get(), list.data(), kSize, flags));
  if (!info) return -1;
  const char* path = gtk_icon_info_get_filename(info.get());
  const std::string file = path ? path : "";
  const auto known = std::find_if(icons_.begin(), icons_.end(),
                                  [&](const Icon& icon) { return icon.file == file; });
  if (known != icons_.end()) return static_cast<int>(known - icons_.begin());
  std::string png = RenderPng(info.get());
  if (png.empty() || icons_.size() == kMostIcons) return -1;
  icons_.push_back({file, std::move(png)});
  return static_cast<int>(icons_.size() - 1);
}
