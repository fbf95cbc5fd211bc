#include "clipboard/clipboard.h"

#include <glib.h>

#include <fstream>
#include <optional>
#include <utility>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "clipboard/file_uri.h"
#include "datachannel/item_channel.h"

namespace {

constexpr char kTag[] = "Clipboard";
constexpr size_t kMostSent = 262144;
constexpr size_t kMostReceived = 64 << 20;

constexpr size_t kVersionSize = 12;
constexpr size_t kPartHeaderSize = 72;
constexpr uint32_t kTextType = 0;
constexpr uint16_t kThisSystem = 3;  // also the highest that is known

/// Ends the text before the first NUL or byte that is no UTF-8.
void CutInvalid(std::string* text) {
  const char* end = nullptr;
  g_utf8_validate(text->data(), static_cast<gssize>(text->size()), &end);
  text->resize(static_cast<size_t>(end - text->data()));
}

/// Cuts the text to what is sent at most.
void CutLong(std::string* text) {
  if (text->size() <= kMostSent) return;
  LogWarning(LOG_QMF, "[{}] Discarding clipboard data exceeding {} bytes", kTag, kMostSent);
  text->resize(kMostSent);
}

std::string ClipboardPart(const std::string& text) {
  std::string part("1.0");
  part.resize(kVersionSize);
  PutLe(part, kTextType, 4);
  PutLe(part, kThisSystem, 2);
  part.resize(kPartHeaderSize - 4);
  PutLe(part, text.size() + 1, 4);
  return part + text + '\0';
}

std::string ReadWhole(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) LogError(LOG_QMF, "[{}] Failed to open file {}", kTag, path);
  std::error_code error;
  const auto size = std::filesystem::file_size(path, error);
  if (!file || error || size > kMostReceived) return "";
  std::string bytes(size, '\0');
  file.read(bytes.data(), static_cast<std::streamsize>(size));
  bytes.resize(static_cast<size_t>(file.gcount()));
  return bytes;
}

/// The text of a received item.
std::optional<std::string> ParseItem(const std::string& item) {
  ByteReader reader(item.data(), item.size());
  reader.Skip(8);
  const uint32_t kind = reader.U32Le();
  reader.Skip(kItemHeaderSize - 12 + kVersionSize);
  const uint32_t type = reader.U32Le();
  const uint16_t system = reader.U16Le();
  reader.Skip(50);
  const uint32_t size = reader.U32Le();
  if (!reader.ok()) {
    LogError(LOG_QMF, "[{}] Failed to read file headers", kTag);
    return {};
  }
  const auto data = reader.Bytes(size);
  if (!reader.ok()) {
    LogError(LOG_QMF, "[{}] Failed to read data", kTag);
    return {};
  }
  if (kind != ITEM_CLIPBOARD || system > kThisSystem) return {};
  if (type != kTextType) {
    LogWarning(LOG_QMF, "[{}] [CB] Unsupported data type ({})", kTag, type);
    return {};
  }
  return std::string(reinterpret_cast<const char*>(data.data()), data.size());
}

}  // namespace

std::string Clipboard::WriteSendFile(bool with_files) {
  copied_files_.clear();
  std::string text = XSelection::get_data(SelectionDataType::Text, kMostSent).value_or("");
  if (text.empty()) return "";
  CutLong(&text);
  CutInvalid(&text);

  const auto files = XSelection::get_data(SelectionDataType::FileList, kLongestFileList);
  copied_files_ = ParseUriList(files.value_or(""));
  if (!with_files && (!files || !copied_files_.empty())) {
    copied_files_.clear();
    return "";
  }
  return WriteItemFile("ClipboardSend.dat", ITEM_CLIPBOARD, true, ClipboardPart(text));
}

std::vector<std::string> Clipboard::TakeCopiedFiles() { return std::exchange(copied_files_, {}); }

bool Clipboard::ApplyRecvFile(const std::string& path) {
  auto text = ParseItem(ReadWhole(path));
  if (!text) return false;
  CutInvalid(&*text);
  LogDebug(LOG_QMF, "[{}] Got clipboard data from client, size = {}", kTag, text->size());
  offers_files_ = false;
  selection_.set_data(std::move(*text));
  return true;
}

void Clipboard::SetClipboardDataFromFileCopy(const std::vector<std::string>& paths) {
  offers_files_ = true;
  selection_.set_files(paths);
}

bool Clipboard::IsNewest(std::filesystem::file_time_type copied) {
  const auto now = std::filesystem::file_time_type::clock::now();
  auto newest = newest_.load();
  const auto counts = [&] { return newest <= copied || newest > now; };  // the clock was set back
  while (counts() && !newest_.compare_exchange_weak(newest, copied)) {
  }
  return counts();
}
