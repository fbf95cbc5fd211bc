#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>

#include "base/base_thread.h"
#include "base/unique_fd.h"
#include "datachannel/data_channel_packet.h"
#include "datachannel/lost_pkt_transfer.h"
#include "transport/socket_stream_virtual.h"

struct TransLogEntry;

/// The first 16 digits of the MD5 of modification time and path: names a version of a file.
using ItemId = std::array<char, 16>;
bool MakeItemId(const std::string& path, ItemId& id);

/// An item as its info packet describes it.
struct ItemDescription {
  std::string name;  // a plain file name
  uint64_t size = 0;
  ItemId id{};
};
/// Reads an info packet. 0, -4 for a name that is no plain file name, -7 for anything else that
/// is wrong. `file64`: file-browser items are described in JSON.
int ParseInfoPacket(const DataChannelPacket& packet, bool file64, ItemDescription& item);

/// How many data packets go out before the next pause: what was sent in a second, within limits.
uint32_t NextBatchSize(uint32_t batch, int64_t elapsed_ms);

/// Does nothing for an empty path or a missing file.
void DeleteFileIfExists(const std::string& path);

/// One item file on its way across a data channel.
///
/// An outgoing item is sent by a thread of its own, from Start to Finish. An incoming one has no
/// such thread: the channel's reader hands it each packet. It grows in a hidden file beside its
/// place and is moved there when it is whole.
class CItemTransfer : public CBaseThread {
 public:
  using Progress = std::shared_ptr<std::atomic<uint8_t>>;
  struct Item {
    std::string dir;  // ends in "/"
    std::string name;
    uint16_t channel = 0;
    uint8_t type = PACKET_ITEM;
    uint16_t sub_code = SUBCODE_DATA;
    uint32_t timestamp = 0;
    bool file64 = false;
    bool auto_push = false;  // the file goes with the transfer
  };

  CItemTransfer(std::shared_ptr<socket_stream_virtual> stream, Item item,
                Progress progress = nullptr,
                std::chrono::milliseconds request_pause = std::chrono::seconds(6));
  ~CItemTransfer() override;

  /// Outgoing: the receiver confirms the last packet of each batch before the next one starts.
  /// Incoming: packets that ask for it are confirmed.
  void SetAckMode(bool on);
  /// The receiver has confirmed.
  void OnAck();

  /// Takes the info packet of an incoming item, whose file will have the date of this moment: items
  /// overtake one another. 1: the item is empty and thereby complete; 0, or
  /// -6 when its file cannot be made, -7 when it is too large.
  int BeginReceive(const DataChannelPacket& info, const ItemDescription& item);
  /// Takes any further packet. 1: the item is complete; 0; -6 when it could not be written.
  int ReceivePacket(const DataChannelPacket& packet);

  /// Makes Finish quick for many at once.
  void RequestStop();
  /// Ends the transfer's threads and deletes what has arrived of an incomplete item.
  void Finish();

  const std::string& name() const { return item_.name; }
  uint8_t type() const { return item_.type; }
  uint16_t channel() const { return item_.channel; }
  uint32_t timestamp() const { return item_.timestamp; }
  std::string path() const { return item_.dir + item_.name; }
  uint64_t size() const { return size_; }
  /// The file turned out to be empty, so nothing was sent.
  bool empty() const { return empty_; }

  /// What it takes to go on later, and the way back. Only while no thread of the transfer runs.
  TransLogEntry Record() const;
  void Restore(const TransLogEntry& entry);

  static uint64_t GetFileSize(const std::string& path);

 private:
  void Run() override;
  void SendFile();
  void SendSmallItem();
  void SendInfoPacket();
  void ResendFrom();
  bool BuildInfoPacket(const std::string& extra);
  bool SendNextPiece(int fd);
  bool WaitForAck();
  void Pause(std::chrono::milliseconds time);
  ssize_t SendPacket(const DataChannelPacket& packet);

  bool CreateEmptyFile();
  bool WriteFileAt(const DataChannelPacket& packet);
  void EchoAck(const DataChannelPacket& packet);
  int Complete(const DataChannelPacket& last);
  void SendEndReply(const DataChannelPacket& received);

  const std::shared_ptr<socket_stream_virtual> stream_;
  Item item_;
  std::string second_path_;
  uint64_t size_ = 0;
  ItemId id_{};
  const std::shared_ptr<CLostPktTransfer> lost_packets_;

  // Outgoing.
  DataChannelPacket packet_;  // the last one sent, or being made
  const Progress progress_;
  std::atomic<bool> ack_mode_ = false;
  std::atomic<bool> empty_ = false;
  std::atomic<bool> send_finished_ = false;
  std::mutex mutex_;  // guards acknowledged_ and the waits for it and for the stop flag
  std::condition_variable changed_;
  bool acknowledged_ = false;

  // Incoming.
  std::string temp_path_;
  UniqueFd receive_file_;
  std::filesystem::file_time_type begun_;
  uint32_t count_ = 0;  // packets that the item's size makes

  PacketSet restored_missing_;
};
