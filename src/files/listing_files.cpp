#include "files/listing_files.h"

#include "base/byte_reader.h"
#include "base/file_time.h"
#include "datachannel/item_channel.h"

namespace {

constexpr size_t kUncounted = 68;  // bytes that the header's length leaves out
constexpr size_t kBegin = 70;      // of what the kinds have for themselves
constexpr size_t kIconRecordSize = 12;

enum Attributes : uint32_t { HIDDEN = 0x02, FOLDER = 0x10, PLAIN_FILE = 0x80 };

std::string Finish(ItemFileKind kind, size_t count, const std::string& content) {
  const auto size = static_cast<uint32_t>(kBegin + content.size());
  std::string file = ItemHeader(kind, size - kUncounted);
  PutLe(file, 0, 4);
  PutLe(file, count, 2);
  return file += content;
}

void PutText(std::string& out, const std::string& text) {
  out.append(text.c_str()).push_back('\0');
}

void PutHalves(std::string& out, uint64_t value) {
  PutLe(out, value >> 32, 4);
  PutLe(out, value, 4);
}

void PutIcon(std::string& out, const IconManager& icons, uint16_t number,
             std::set<uint16_t>& used) {
  if (icons.ready()) used.insert(number);
  PutLe(out, number, 2);
  PutLe(out, 0, 2);
}

}  // namespace

std::string ListingFile::Root(const std::string& host_name, const std::vector<PlaceRecord>& volumes,
                              const std::vector<PlaceRecord>& folders, IconManager& icons,
                              std::set<uint16_t>& used) {
  std::string content;
  PutText(content, host_name);
  const auto put = [&](const PlaceRecord& place, size_t index) {
    PutLe(content, index, 4);
    PutIcon(content, icons, icons.ForNames(place.icons), used);
    PutText(content, place.name);
    PutText(content, place.path);
  };
  for (const auto& volume : volumes) put(volume, folders.size() + volume.index);
  for (const auto& folder : folders) put(folder, folder.index);
  return Finish(ITEM_PLACES, volumes.size() + folders.size(), content);
}

std::string ListingFile::Info(const std::string& path, const std::vector<Item>& items,
                              IconManager& icons, std::set<uint16_t>& used) {
  std::string content;
  PutText(content, path);
  for (const Item& item : items) {
    uint32_t attributes = item.entry.is_folder ? FOLDER : PLAIN_FILE;
    if (item.entry.name.starts_with('.')) attributes |= HIDDEN;
    PutLe(content, item.index, 2);
    PutLe(content, 0, 2);
    PutLe(content, attributes, 4);
    PutHalves(content, item.entry.size);
    PutHalves(content, UnixTimeToFileTime(item.entry.modified));
    PutIcon(content, icons, icons.ForContentType(item.content_type), used);
    PutText(content, item.entry.name);
  }
  return Finish(ITEM_FOLDER, items.size(), content);
}

std::string ListingFile::Icons(const IconManager& icons, const std::set<uint16_t>& used) {
  std::string table, images;
  const size_t begin = kBegin + used.size() * kIconRecordSize;
  for (const uint16_t number : used) {
    const std::string& png = icons.png(number);
    PutLe(table, number, 2);
    PutLe(table, 0, 2);
    PutLe(table, png.size(), 4);
    PutLe(table, begin + images.size(), 4);
    images += png;
  }
  return Finish(ITEM_ICONS, used.size(), table + images);
}
