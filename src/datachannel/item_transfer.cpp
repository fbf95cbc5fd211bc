/*
 * Sends an item as numbered packets from the transfer's own thread, and converts its state to and
 * from a log record. Run chooses by type and subcode between the whole file, the rest of a
 * restored one, a lone info packet and a small item without a file. The packet index in packet_ is
 * the only position: SendNextPiece derives the file offset from it, Record stores it and Restore
 * sets it for ResendFrom. Waits for confirmations and pauses share one condition variable, which
 * OnAck and RequestStop signal. Finish stops the thread and also clears up after the receiving
 * half.
 */
#include "datachannel/item_transfer.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <glib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <ctime>
#include <filesystem>
#include <utility>

#include "base/byte_reader.h"
#include "base/json.h"
#include "base/logger.h"
#include "base/text.h"
#include "datachannel/item_trans_log.h"

using std::chrono::milliseconds;

namespace {

constexpr char kTag[] = "ItemTrans";
constexpr size_t kPiece = DataChannelPacket::kMaxData;
constexpr size_t kMostRecorded = 1 << 20;  // missing packets
constexpr uint32_t kFirstBatch = 256;
constexpr uint32_t kSmallestBatch = 64;
constexpr uint32_t kLargestBatch = 2048;
constexpr milliseconds kBatchPause{300};
constexpr milliseconds kResendPause{200};
constexpr int kJoinLimit = 1000;  // ms

/// Reads until the piece is full or the file ends.
size_t ReadPiece(int fd, std::span<std::byte> out, uint64_t offset) {
  // pread may deliver less than asked, so it is repeated. A result below the buffer's size means
  // the end of the file or a read error.
  size_t done = 0;
  while (done < out.size()) {
    const ssize_t got =
        pread(fd, out.data() + done, out.size() - done, static_cast<off_t>(offset + done));
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) break;
    done += static_cast<size_t>(got);
  }
  return done;
}

}  // namespace

bool MakeItemId(const std::string& path, ItemId& id) {
  struct stat status;
  if (path.empty() || stat(path.c_str(), &status) != 0) return false;
  tm time{};
  localtime_r(&status.st_mtime, &time);
  // The numbers are padded with spaces, not zeros: 5 March 2024, 07:08:09 gives "2024 3 5 7 8 9"
  // and then the path. Any change to this text changes the ids, and recorded transfers would no
  // longer match their files.
  const std::string text =
      fmt::format("{:4}{:2}{:2}{:2}{:2}{:2}{}", time.tm_year + 1900, time.tm_mon + 1, time.tm_mday,
                  time.tm_hour, time.tm_min, time.tm_sec, path);
  const std::unique_ptr<char, decltype(&g_free)> digest(
      g_compute_checksum_for_string(G_CHECKSUM_MD5, text.data(), static_cast<gssize>(text.size())),
      g_free);
  if (!digest) return false;
  // The digest has 32 hexadecimal digits, of which the first 16 are kept as characters.
  std::copy_n(digest.get(), id.size(), id.begin());
  return true;
}

uint32_t NextBatchSize(uint32_t batch, int64_t elapsed_ms) {
  // Keeps the size when no whole millisecond has passed, which also avoids a division by zero.
  if (elapsed_ms <= 0) return batch;
  const float rate = static_cast<float>(batch) / static_cast<float>(elapsed_ms) * 1000;
  // 256 packets in 500 ms give 512. In 50 ms they would give 5120, cut to 2048; in 8000 ms 32,
  // raised to 64.
  return static_cast<uint32_t>(std::clamp<float>(rate, kSmallestBatch, kLargestBatch));
}

void DeleteFileIfExists(const std::string& path) {
  if (path.empty() || unlink(path.c_str()) == 0 || errno == ENOENT) return;
  LogError(LOG_OBJ, "[{}] Failed to delete {}: {}", kTag, path, ErrnoToString(errno));
}

// An error gives 0 just like an empty file, and the senders stop on either.
uint64_t CItemTransfer::GetFileSize(const std::string& path) {
  std::error_code error;
  const uint64_t size = std::filesystem::file_size(path, error);
  if (!error) return size;
  LogError(LOG_OBJ, "[{}] GetFileSize() failed: {}", kTag, ErrnoToString(error));
  return 0;
}

// A null progress is replaced by a counter of its own, so SendNextPiece can write to it unchecked.
// lost_packets_ uses the member stream_, which is declared and therefore initialized before it;
// the parameter has been moved from by then.
CItemTransfer::CItemTransfer(std::shared_ptr<socket_stream_virtual> stream, Item item,
                             Progress progress, milliseconds request_pause)
    : stream_(std::move(stream)),
      item_(std::move(item)),
      lost_packets_(std::make_shared<CLostPktTransfer>(stream_, request_pause)),
      progress_(progress ? std::move(progress) : std::make_shared<std::atomic<uint8_t>>(0)) {
  Init(0);
  packet_.set_channel(item_.channel);
  packet_.set_type(item_.type);
  packet_.set_sub_code(item_.sub_code);
  packet_.set_timestamp(item_.timestamp);
}

CItemTransfer::~CItemTransfer() {
  // The thread has to end before the file it reads is deleted below.
  Finish();
  if (!item_.auto_push || IsFileBrowserItem(item_.type)) return;
  if (!send_finished_) LogError(LOG_OBJ, "[{}] AutoPush failed for {}", kTag, path());
  DeleteFileIfExists(path());
}

void CItemTransfer::SetAckMode(bool on) {
  std::lock_guard lock(mutex_);
  ack_mode_ = on;
  // Forgets an earlier confirmation, which would otherwise release the next batch at once.
  acknowledged_ = false;
}

void CItemTransfer::OnAck() {
  std::lock_guard lock(mutex_);
  if (!ack_mode_) return;
  // Stays set until WaitForAck takes it, so a confirmation that arrives before the wait begins is
  // not lost.
  acknowledged_ = true;
  changed_.notify_all();
}

void CItemTransfer::RequestStop() {
  Stop();
  std::lock_guard lock(mutex_);  // the thread waits, or has yet to look at the stop flag
  changed_.notify_all();
}

void CItemTransfer::Finish() {
  RequestStop();
  Join(kJoinLimit);
  lost_packets_->Finish();
  receive_file_.reset();
  // Emptying the path lets Finish run again, as it does in the destructor. After Complete it is
  // empty already, so a whole item stays.
  DeleteFileIfExists(std::exchange(temp_path_, {}));
}

void CItemTransfer::Run() {
  SetThreadName("ItemTransfer");
  switch (item_.type) {
    case PACKET_LOST_0:
    case PACKET_LOST_1:
      return item_.sub_code == SUBCODE_RESUMED ? SendInfoPacket() : SendSmallItem();
    case PACKET_ITEM:
    case PACKET_ITEM_ODD:
      return SendFile();
    case PACKET_FILE_ITEM:
    case PACKET_FILE_ITEM_ODD:
      if (item_.sub_code == SUBCODE_DATA) SendFile();
      if (item_.sub_code == SUBCODE_RESUMED) ResendFrom();
      return;
  }
}

void CItemTransfer::SendFile() {
  size_ = GetFileSize(path());
  if (size_ == 0) {
    empty_ = true;
    LogError(LOG_OBJ, "[{}] No data for {}", kTag, path());
    return;
  }
  const UniqueFd file(open(path().c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) return LogError(LOG_OBJ, "[{}] Failed to open {}", kTag, path());

  // Flags are cleared here because the JSON form of the info packet does not set them.
  packet_.set_flags(0);
  packet_.set_packet_index(1);
  packet_.set_packet_count(DataChannelPacket::CountFor(size_));
  // Must come before BuildInfoPacket, which puts the id into the packet.
  MakeItemId(path(), id_);
  // Receivers ignore the directory, so a long one may be left out.
  if (!BuildInfoPacket(item_.dir) && !BuildInfoPacket("")) return;

  auto batch_start = std::chrono::steady_clock::now();
  if (SendPacket(packet_) < 0) return;
  uint32_t batch = kFirstBatch;
  // `sent` includes the info packet: with a packet count of 3, the loop runs for 1 and 2 and sends
  // packets 2 and 3.
  for (uint32_t sent = 1; sent < packet_.packet_count(); ++sent) {
    const bool batch_end = sent % batch == 0;
    // Read once per round, so that setting the flag, clearing it and waiting agree even if
    // SetAckMode is called in between.
    const bool confirm = batch_end && ack_mode_;
    if (batch_end) {
      const auto elapsed = std::chrono::steady_clock::now() - batch_start;
      batch = NextBatchSize(batch, std::chrono::duration_cast<milliseconds>(elapsed).count());
      if (confirm)
        packet_.set_flags(packet_.flags() | DataChannelPacket::WaitForAck);
      else
        Pause(kBatchPause);
    }
    // The flag must be set by now, since the checksum is computed in here.
    if (!SendNextPiece(file.get())) return;
    if (confirm) {
      packet_.set_flags(packet_.flags() & ~DataChannelPacket::WaitForAck);
      if (!WaitForAck()) break;
    }
    if (stop_requested()) break;
    // Taken after the pause or the confirmation, so that neither counts in the next batch's rate.
    if (batch_end) batch_start = std::chrono::steady_clock::now();
  }
  send_finished_ = true;
}

void CItemTransfer::ResendFrom() {
  // The record holds only the low 32 bits of the size, so size and packet count are taken from the
  // file again.
  size_ = GetFileSize(path());
  // Index 0 means that not even the info packet went out; SendNextPiece would also compute a
  // wrapped offset from it.
  if (size_ == 0 || packet_.packet_index() == 0) return;
  const UniqueFd file(open(path().c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) return;
  // The receiver has the beginning of the version that was sent then.
  ItemId now{};
  // The comparison is made only when the record brought an id.
  if (id_ != ItemId{} && (!MakeItemId(path(), now) || now != id_))
    return LogError(LOG_OBJ, "[{}] {} has changed, not resumed", kTag, path());

  packet_.set_packet_count(DataChannelPacket::CountFor(size_));
  while (packet_.packet_index() < packet_.packet_count() && !stop_requested()) {
    if (!SendNextPiece(file.get())) return;
    if (packet_.packet_index() % 256 == 0) Pause(kResendPause);
  }
}

bool CItemTransfer::SendNextPiece(int fd) {
  const uint32_t last = packet_.packet_index();
  // After the info packet, `last` is 1: the piece at offset 0 goes out as packet 2.
  const uint64_t offset = uint64_t{last - 1} * kPiece;
  const size_t size = ReadPiece(fd, packet_.buffer(), offset);
  packet_.set_packet_index(last + 1);
  packet_.set_data_size(size);
  packet_.UpdateChecksum();
  if (SendPacket(packet_) < 0) {
    packet_.set_packet_index(last);  // where to go on later
    return false;
  }
  // The callers have made sure that size_ is not 0. The cap matters when the file grows while it
  // is sent.
  const auto percent = static_cast<uint8_t>(std::min<uint64_t>((offset + size) * 100 / size_, 100));
  if (*progress_ != percent) *progress_ = percent;
  return true;
}

void CItemTransfer::SendSmallItem() {
  // The name itself is the payload, and one byte must remain for its NUL.
  if (item_.name.empty() || item_.name.size() >= kPiece) return;
  packet_.set_flags(0);
  packet_.set_sub_code(SUBCODE_DATA);
  packet_.set_packet_count(1);
  packet_.set_packet_index(1);
  packet_.SetData(item_.name.c_str(), item_.name.size() + 1);
  packet_.UpdateChecksum();
  SendPacket(packet_);
}

void CItemTransfer::SendInfoPacket() {
  packet_.set_flags(0);
  if (BuildInfoPacket(second_path_)) SendPacket(packet_);
}

bool CItemTransfer::BuildInfoPacket(const std::string& extra) {
  std::string data;
  if (item_.file64 && IsFileBrowserItem(item_.type)) {
    const OrderedJson json = {{"filename", item_.name}, {"size", size_}};
    // Invalid UTF-8 in a name is replaced; by default dump would throw.
    data = json.dump(-1, ' ', false, OrderedJson::error_handler_t::replace);
  } else {
    // A size of exactly UINT32_MAX already takes 8 bytes. ParseInfoPacket learns the width from
    // the flag.
    const bool large = size_ >= UINT32_MAX;
    packet_.set_flags(large ? DataChannelPacket::SizeIs64Bit : 0);
    data.append(item_.name.c_str(), item_.name.size() + 1);
    PutLe(data, size_, large ? 8 : 4);
    data.append(id_.data(), id_.size());
    data.append(extra.c_str(), extra.size() + 1);
  }
  if (item_.name.empty() || data.size() > kPiece) return false;
  packet_.SetData(data.data(), data.size());
  packet_.UpdateChecksum();
  return true;
}

bool CItemTransfer::WaitForAck() {
  std::unique_lock lock(mutex_);
  // Waits without a time limit; only a confirmation or a stop ends it.
  changed_.wait(lock, [this] { return acknowledged_ || stop_requested(); });
  // Uses up the confirmation, so each batch needs its own. False means that the transfer was
  // stopped.
  return std::exchange(acknowledged_, false);
}

void CItemTransfer::Pause(milliseconds time) {
  std::unique_lock lock(mutex_);
  changed_.wait_for(lock, time, [this] { return stop_requested(); });
}

ssize_t CItemTransfer::SendPacket(const DataChannelPacket& packet) {
  // A missing stream looks like a failed send, and the full packet size goes out however little
  // data it holds.
  return stream_ ? stream_->send(packet.bytes().data(), DataChannelPacket::kSize) : -1;
}

TransLogEntry CItemTransfer::Record() const {
  TransLogEntry entry;
  entry.timestamp = item_.timestamp;
  entry.name = item_.name;
  entry.second_path = second_path_;
  entry.dir = item_.dir;
  entry.size = static_cast<uint32_t>(size_);
  entry.id = ToHex(id_.data(), id_.size(), true);
  entry.packet_count = packet_.packet_count();
  entry.packet_index = packet_.packet_index();
  PacketSet missing = lost_packets_->missing();
  // Gaps known from an earlier record are kept along with those found since.
  missing += restored_missing_;
  for (const uint32_t index : ListPackets(missing, kMostRecorded))
    entry.missing += std::to_string(index) + ",";
  return entry;
}

void CItemTransfer::Restore(const TransLogEntry& entry) {
  item_.name = entry.name;
  item_.dir = entry.dir;
  second_path_ = entry.second_path;
  size_ = entry.size;
  packet_.set_packet_count(entry.packet_count);
  packet_.set_packet_index(entry.packet_index);

  ItemId id{};
  bool valid = entry.id.size() == 2 * id.size();
  for (size_t i = 0; valid && i < id.size(); ++i) {
    uint8_t byte = 0;
    const char* digits = entry.id.data() + 2 * i;
    // Both digits must be hexadecimal: "41" gives 0x41, while "4g" stops after one digit and voids
    // the whole id, leaving id_ as it was.
    valid = std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2;
    id[i] = static_cast<char>(byte);
  }
  if (valid) id_ = id;

  PacketSet missing;
  const char* end = entry.missing.data() + entry.missing.size();
  for (const char* at = entry.missing.data(); at < end;) {
    uint32_t index = 0;
    const auto [next, error] = std::from_chars(at, end, index);
    // Every number needs its comma, as Record writes it: "3,7," gives 3 and 7, "3,7" only 3. What
    // was read before a fault is kept.
    if (error != std::errc() || next == end || *next != ',') break;
    missing += index;
    at = next + 1;
  }
  if (!missing.empty()) restored_missing_ = missing;
}
