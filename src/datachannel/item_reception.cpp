// The receiving half of CItemTransfer.
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>

#include "base/byte_reader.h"
#include "base/json.h"
#include "base/logger.h"
#include "datachannel/item_transfer.h"

namespace {

constexpr char kTag[] = "ItemTrans";
constexpr size_t kPiece = DataChannelPacket::kMaxData;
// The info packet is number 1 and the pieces start at 2, so UINT32_MAX - 1 full pieces are the
// most whose numbers fit in 32 bits.
constexpr uint64_t kLargestItem = uint64_t{UINT32_MAX - 1} * kPiece;

/// The viewer chooses the name, the service writes the file.
bool IsPlainFileName(const std::string& name) {
  // The name is appended to the item's directory, so a slash or ".." would lead out of it, and a
  // NUL would cut the path short in the C calls. The view needs its explicit length 2, or it would
  // end before the NUL.
  return !name.empty() && name.size() <= NAME_MAX && name != "." && name != ".." &&
         name.find_first_of(std::string_view("/\0", 2)) == name.npos;
}

int ParseJsonInfo(std::string_view text, ItemDescription& item) {
  const auto json = ParseJson(text);
  if (!json) {
    LogError(LOG_OBJ, "[{}] Failed to parse {}", kTag, text);
    return -7;
  }
  const Json& name = JsonMember(*json, "filename");
  // A filename that is no string leaves the name empty, for which ParseInfoPacket returns -4.
  if (name.is_string()) item.name = name.get<std::string>();
  item.size = JsonToUInt64(JsonMember(*json, "size"));
  return 0;
}

}  // namespace

int ParseInfoPacket(const DataChannelPacket& packet, bool file64, ItemDescription& item) {
  item = {};
  const auto data = packet.data();
  if (file64 && IsFileBrowserItem(packet.type())) {
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    if (int result = ParseJsonInfo(text, item); result < 0) return result;
  } else {
    ByteReader reader(data);
    item.name = reader.Text();
    item.size = packet.flags() & DataChannelPacket::SizeIs64Bit ? reader.U64Le() : reader.U32Le();
    if (!reader.ok()) return -7;
    // The id may be short or absent: bytes that did not come stay zero from the reset above. What
    // follows it is ignored.
    const auto id = reader.rest().first(std::min(reader.left(), item.id.size()));
    std::transform(id.begin(), id.end(), item.id.begin(),
                   [](std::byte b) { return std::to_integer<char>(b); });
  }
  if (!IsPlainFileName(item.name)) return -4;
  return item.size <= kLargestItem ? 0 : -7;
}

int CItemTransfer::BeginReceive(const DataChannelPacket& info, const ItemDescription& item) {
  size_ = item.size;
  id_ = item.id;
  count_ = DataChannelPacket::CountFor(size_);
  begun_ = std::filesystem::file_time_type::clock::now();
  // Directory "/a/" and timestamp 0x13254599 give "/a/.13254599". A leftover of that name has to
  // go first, since CreateEmptyFile refuses an existing file.
  temp_path_ = fmt::format("{}.{:08X}", item_.dir, item_.timestamp);
  DeleteFileIfExists(temp_path_);
  if (!CreateEmptyFile()) return -6;
  if (count_ == 1) return Complete(info);
  lost_packets_->Begin(info, count_);
  return 0;
}

int CItemTransfer::ReceivePacket(const DataChannelPacket& packet) {
  const uint32_t index = packet.packet_index();
  // Data starts at packet 2; a lower index would wrap around in WriteFileAt. Packets that come
  // after Complete has closed the file end here too.
  if (!receive_file_ || index < 2 || index > count_) return 0;
  EchoAck(packet);
  const bool written = WriteFileAt(packet);
  lost_packets_->OnPacket(index, written);
  if (!written) return -6;
  return lost_packets_->complete() ? Complete(packet) : 0;
}

bool CItemTransfer::CreateEmptyFile() {
  receive_file_.reset(open(temp_path_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!receive_file_) {
    LogError(LOG_OBJ, "[{}] CreateEmpty file failed: {}", kTag, errno);
    return false;
  }
  // The file gets its full size at once, so pieces can be written at their offsets in whatever
  // order they arrive.
  if (ftruncate(receive_file_.get(), static_cast<off_t>(size_)) == 0) return true;
  LogError(LOG_OBJ, "[{}] ftruncate64({}) failed: {}", kTag, size_, errno);
  return false;
}

bool CItemTransfer::WriteFileAt(const DataChannelPacket& packet) {
  // Packet 2 belongs at offset 0, packet 5 at 3 * kPiece, which mirrors SendNextPiece.
  const uint64_t offset = uint64_t{packet.packet_index() - 2} * kPiece;
  auto data = packet.data();
  // The last piece is cut at the announced size, so padding or excess data cannot make the file
  // longer.
  data = data.first(std::min<uint64_t>(data.size(), size_ - offset));
  const ssize_t written =
      pwrite(receive_file_.get(), data.data(), data.size(), static_cast<off_t>(offset));
  if (written == static_cast<ssize_t>(data.size())) return true;
  LogError(LOG_OBJ, "[{}] Writefile[{}] failed, err: {}", kTag, item_.name, errno);
  return false;
}

void CItemTransfer::EchoAck(const DataChannelPacket& packet) {
  if (!ack_mode_ || !(packet.flags() & DataChannelPacket::WaitForAck)) return;
  DataChannelPacket echo = packet;
  echo.set_sub_code(SUBCODE_ACK);
  echo.UpdateChecksum();
  SendPacket(echo);
}

int CItemTransfer::Complete(const DataChannelPacket& last) {
  lost_packets_->Finish();
  receive_file_.reset();
  std::error_code ignored;
  // The date is set after the last write, which would have renewed it. A failure here does not
  // hold the item back.
  std::filesystem::last_write_time(temp_path_, begun_, ignored);
  // Both names lie in one directory, so the move replaces an older item of that name in one step.
  // If it fails, temp_path_ stays set and Finish deletes the file.
  if (rename(temp_path_.c_str(), path().c_str()) != 0) {
    LogError(LOG_OBJ, "[{}] Failed to rename to {}, err: {}", kTag, item_.name, errno);
    return -6;
  }
  temp_path_.clear();
  SendEndReply(last);
  return 1;
}

void CItemTransfer::SendEndReply(const DataChannelPacket& received) {
  const bool even = item_.type == PACKET_ITEM || item_.type == PACKET_FILE_ITEM_ODD;
  DataChannelPacket reply;
  // The header has to be copied before the setters run: it supplies the fields they leave alone,
  // and the checksum must cover the result.
  std::copy_n(received.bytes().begin(), DataChannelPacket::kHeaderSize, reply.bytes().begin());
  reply.set_type(even ? PACKET_FILE_ITEM : PACKET_FILE_ITEM_ODD);
  reply.set_sub_code(SUBCODE_RECEIVED);
  reply.set_data_size(0);
  reply.UpdateChecksum();
  SendPacket(reply);
}
