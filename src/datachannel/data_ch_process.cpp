#include "datachannel/data_ch_process.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <thread>
#include <utility>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/text.h"
#include "base/unique_fd.h"
#include "datachannel/item_trans_log.h"
#include "datachannel/item_transfer.h"

namespace {

constexpr char kTag[] = "DataChannel";
constexpr unsigned kMostStarted = 5;
constexpr size_t kMostOutgoing = 1024;  // each is a file, and pointer shapes never end
// What a viewer may leave unfinished here.
constexpr size_t kMostIncoming = 256;
constexpr size_t kMostSmallItems = 16;
constexpr size_t kLongestSmallItem = 1 << 20;
constexpr uint64_t kOwnRoom = 1 << 20;  // of each channel, whatever others leave

std::atomic<uint64_t> g_arriving = 0;  // bytes of all channels' unfinished items

/// A directory of this channel's own: viewers choose their files' names.
std::string MakeWorkDir() {
  std::string path = GetRuntimePath() + "/data.XXXXXX";
  if (!mkdtemp(path.data()))
    LogError(LOG_OBJ, "[{}] Failed creating folder {}: {}", kTag, path, ErrnoToString(errno));
  return path;
}

bool IsOdd(uint8_t type) { return type % 2 == 1; }

}  // namespace

CDataCHProcess::CDataCHProcess(std::shared_ptr<socket_stream_virtual> send_stream,
                               std::chrono::milliseconds request_pause)
    : send_stream_(std::move(send_stream)),
      request_pause_(request_pause),
      work_dir_(MakeWorkDir()),
      trans_log_(std::make_unique<CItemTransLog>(work_dir_ + "/")) {}

CDataCHProcess::~CDataCHProcess() {
  for (const auto& [timestamp, item] : sent_items_) item.transfer->RequestStop();
  for (const auto& [timestamp, item] : sent_items_) Finish(*item.transfer);
  sent_items_.clear();
  received_items_.clear();
  std::error_code error;
  std::filesystem::remove_all(work_dir_, error);
  if (error)
    LogError(LOG_OBJ, "[{}] Failed to delete {}: {}", kTag, work_dir_, ErrnoToString(error));
}

void CDataCHProcess::PushItem(const std::string& path, Progress progress) {
  PushItem(0, path, PACKET_ITEM, SUBCODE_DATA, true, std::move(progress));
}

void CDataCHProcess::PushItem(uint16_t channel, const std::string& path, uint8_t type,
                              uint16_t sub_code, bool auto_push, Progress progress) {
  if (!IsFileBrowserItem(type) && CItemTransfer::GetFileSize(path) == 0) return;

  const std::filesystem::path file(path);
  CItemTransfer::Item item = {.dir = file.parent_path().string() + "/",
                              .name = file.filename().string(),
                              .channel = channel,
                              .type = type,
                              .sub_code = sub_code,
                              .file64 = file64_,
                              .auto_push = auto_push};
  AddItem(std::move(item), std::move(progress));
}

void CDataCHProcess::AddItem(CItemTransfer::Item item, Progress progress) {
  std::unique_lock lock(items_mutex_);
  for (;;) {
    if (sent_items_.size() >= kMostOutgoing) {
      LogError(LOG_OBJ, "[{}] The viewer takes no items, dropping {}", kTag, item.name);
      if (item.auto_push) DeleteFileIfExists(item.dir + item.name);
      return;
    }
    item.timestamp = GetBcdTimeStamp();
    const auto holder = sent_items_.find(item.timestamp);
    if (holder == sent_items_.end()) break;
    LogWarning(LOG_OBJ, "[{}] Conflicting timestamp: {} - {}", kTag, item.timestamp,
               holder->second.transfer->path());
    lock.unlock();
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    lock.lock();
  }
  auto transfer =
      std::make_shared<CItemTransfer>(send_stream_, std::move(item), std::move(progress));
  SentItem& added = sent_items_[transfer->timestamp()] = {transfer};
  const auto ended = InQueueProcess(&added);
  lock.unlock();

  for (const auto& empty : ended) Finish(*empty);
}

std::vector<CDataCHProcess::Transfer> CDataCHProcess::InQueueProcess(SentItem* item) {
  std::vector<Transfer> empty;
  if (send_count_ >= kMostStarted) {
    std::erase_if(sent_items_, [&](const auto& entry) {
      if (!entry.second.transfer->empty()) return false;
      empty.push_back(entry.second.transfer);
      if (send_count_ > 0) --send_count_;
      return true;
    });
  }
  if (send_count_ >= kMostStarted) {
    if (item)
      LogInfo(LOG_OBJ, "[{}] [{:x}] InQueueProcess - waiting for send .. A Que({})-[{:x}] {}", kTag,
              item->transfer->timestamp(), send_count_, item->transfer->type(),
              item->transfer->name());
    else
      LogInfo(LOG_OBJ, "[{}] [KNOWN] InQueueProcess - waiting for send .. B Que({})-[--] -", kTag,
              send_count_);
    return empty;
  }
  for (auto next = sent_items_.begin(); !item && next != sent_items_.end(); ++next)
    if (!next->second.started) item = &next->second;
  if (item && item->transfer->Start() == 0) {
    item->started = true;
    ++send_count_;
  }
  return empty;
}

void CDataCHProcess::Finish(CItemTransfer& transfer) {
  transfer.Finish();
  trans_log_->Remove(transfer);
}

int CDataCHProcess::RecvHandler(const DataChannelPacket& packet, std::string& name) {
  if (packet.length() < DataChannelPacket::kHeaderSize ||
      packet.length() > DataChannelPacket::kSize)
    return -1;
  switch (packet.type()) {
    case PACKET_ITEM:
    case PACKET_ITEM_ODD:
    case PACKET_FILE_ITEM:
    case PACKET_FILE_ITEM_ODD:
      return HandleItemPacket(packet, name);
    case PACKET_SMALL_ITEM:
    case PACKET_SMALL_ITEM_ODD:
      return HandleSmallItem(packet, name);
    case PACKET_ECHO: {
      DataChannelPacket reply = packet;
      reply.set_type(PACKET_ECHO_REPLY);
      reply.UpdateChecksum();
      Send(reply);
      return NOTHING;
    }
    default:
      return NOTHING;
  }
}

int CDataCHProcess::HandleItemPacket(const DataChannelPacket& packet, std::string& name) {
  const bool for_browser = IsFileBrowserItem(packet.type());
  switch (packet.sub_code()) {
    case SUBCODE_DATA:
    case SUBCODE_RESUMED: {
      SetActive();
      const int result = ReceiveItem(packet, name);
      if (result == ITEM_RECEIVED && for_browser) StartNext();
      return result;
    }
    case SUBCODE_ACK: {
      SetActive();
      std::lock_guard lock(items_mutex_);
      const auto item = sent_items_.find(packet.timestamp());
      if (item != sent_items_.end()) item->second.transfer->OnAck();
      return NOTHING;
    }
    case SUBCODE_ENDED_1:
    case SUBCODE_ENDED_2:
      if (for_browser) received_items_.erase(packet.timestamp());
      [[fallthrough]];
    case SUBCODE_RECEIVED:
      if (for_browser) EndSentItem(packet.timestamp(), name);
      return NOTHING;
    default:
      return NOTHING;
  }
}

int CDataCHProcess::ReceiveItem(const DataChannelPacket& packet, std::string& name) {
  const auto known = received_items_.find(packet.timestamp());
  Transfer transfer;
  int result;
  if (known != received_items_.end()) {
    transfer = known->second.transfer;
    result = transfer->ReceivePacket(packet);
  } else {
    // Without its description an item has no place to go to.
    if (packet.packet_index() != 1) return NOTHING;
    ItemDescription item;
    result = ParseInfoPacket(packet, file64_, item);
    if (result < 0) return result;
    if (IsFileBrowserItem(packet.type()) && files_allowed_ && !files_allowed_()) return -8;
    auto room = received_items_.size() < kMostIncoming ? TakeRoom(item.size) : nullptr;
    if (!room) return -5;
    CItemTransfer::Item info = {.dir = work_dir_ + "/",
                                .name = item.name,
                                .channel = packet.channel(),
                                .type = packet.type(),
                                .timestamp = packet.timestamp()};
    transfer =
        std::make_shared<CItemTransfer>(send_stream_, std::move(info), nullptr, request_pause_);
    transfer->SetAckMode(ack_mode_ != 0);
    result = transfer->BeginReceive(packet, item);
    if (result == 0)
      received_items_.emplace(packet.timestamp(), ReceivedItem{std::move(room), transfer});
  }
  if (result != ITEM_RECEIVED) return result;
  name = transfer->name();
  received_items_.erase(packet.timestamp());
  Finish(*transfer);
  return result;
}

/// The directory may lie in memory, and the whole service needs it: half of what is free stays so.
std::shared_ptr<void> CDataCHProcess::TakeRoom(uint64_t size) const {
  std::error_code error;
  const uint64_t most = std::filesystem::space(work_dir_, error).available / 2;
  uint64_t own = size;
  for (const auto& [timestamp, item] : received_items_) own += item.transfer->size();
  uint64_t arriving = g_arriving;
  do {
    // One viewer's large item must not keep the others from copying a text.
    if (error || (own <= kOwnRoom ? own : arriving + size) > most) return nullptr;
  } while (!g_arriving.compare_exchange_weak(arriving, arriving + size));
  return {&g_arriving, [size](void*) { g_arriving -= size; }};
}

void CDataCHProcess::EndSentItem(uint32_t timestamp, std::string& name) {
  Transfer ended;
  {
    std::lock_guard lock(items_mutex_);
    const auto item = sent_items_.find(timestamp);
    if (item != sent_items_.end()) {
      ended = item->second.transfer;
      sent_items_.erase(item);
      send_count_ = 1;  // the viewer answers: items that it passed over no longer count
    }
  }
  if (ended) {
    if (IsOdd(ended->type())) name = ended->name();
    Finish(*ended);
  }
  StartNext();
}

void CDataCHProcess::StartNext() {
  std::vector<Transfer> ended;
  {
    std::lock_guard lock(items_mutex_);
    if (sent_items_.empty())
      send_count_ = 0;
    else
      ended = InQueueProcess(nullptr);
  }
  for (const auto& empty : ended) Finish(*empty);
}

int CDataCHProcess::HandleSmallItem(const DataChannelPacket& packet, std::string& text) {
  if (packet.packet_index() == 1) {
    text.clear();
    return NOTHING;
  }
  const auto data = packet.data();
  const std::string_view piece(reinterpret_cast<const char*>(data.data()), data.size());
  if (packet.packet_count() <= 2) {
    text = piece;
    return SMALL_ITEM_RECEIVED;
  }
  const auto known = small_items_.find(packet.timestamp());
  if (known == small_items_.end()) {
    if (small_items_.size() >= kMostSmallItems) return -5;
    small_items_.emplace(packet.timestamp(), piece);
    return NOTHING;
  }
  known->second += piece;
  if (packet.packet_index() == packet.packet_count()) {
    text = std::move(known->second);
    small_items_.erase(known);
    return SMALL_ITEM_RECEIVED;
  }
  if (known->second.size() <= kLongestSmallItem) return NOTHING;
  small_items_.erase(known);
  return -5;
}

bool CDataCHProcess::SendPrintFileInfo(const std::string& text, uint16_t channel) {
  DataChannelPacket packet;
  packet.set_channel(channel);
  packet.set_type(PACKET_PRINT_INFO);
  packet.set_timestamp(GetBcdTimeStamp());
  packet.set_packet_count(1);
  packet.set_packet_index(1);
  packet.SetData(text.data(), text.size());
  packet.UpdateChecksum();
  const ssize_t sent = Send(packet);
  LogDebug(LOG_QMF, "[{}] Send print file info ({}), file_name: {}", kTag, sent, text);
  return sent > 0;
}

ssize_t CDataCHProcess::Send(const DataChannelPacket& packet) {
  return send_stream_ ? send_stream_->send(packet.bytes().data(), DataChannelPacket::kSize) : -1;
}

uint32_t CDataCHProcess::GetFileType(const std::string& path) {
  const UniqueFd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) {
    LogError(LOG_OBJ, "[{}] GetFileType open error, path:[{}], err:[{}]", kTag, path, errno);
    return ITEM_UNKNOWN;
  }
  std::array<std::byte, kItemHeaderSize> header;
  if (read(file.get(), header.data(), header.size()) != static_cast<ssize_t>(header.size())) {
    LogError(LOG_OBJ, "[{}] GetFileType read error, path:[{}], err:[{}]", kTag, path, errno);
    return ITEM_UNKNOWN;
  }
  ByteReader reader(header);
  reader.Skip(8);  // version text
  return reader.U32Le();
}

std::shared_ptr<ItemChannel> MakeItemChannel(std::shared_ptr<CDataCHProcess> process,
                                             uint32_t features) {
  auto channel = std::make_shared<ItemChannel>();
  channel->features = features;
  channel->push = [process](const std::string& path, auto progress) {
    process->PushItem(path, std::move(progress));
  };
  channel->announce_print = [process](const std::string& name) {
    process->SendPrintFileInfo(name, 0);
  };
  return channel;
}
