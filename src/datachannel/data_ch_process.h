#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "datachannel/data_channel_packet.h"
#include "datachannel/item_channel.h"
#include "datachannel/item_transfer.h"
#include "transport/socket_stream_virtual.h"

class CItemTransLog;

/// Sends and receives the item files of one data channel.
///
/// Outgoing items travel on a thread each. Five start at once; the others wait until the viewer
/// has answered one. Incoming items are put together in a directory of this channel's own, which
/// goes with it. Any thread may push; one thread, the channel's reader, calls RecvHandler.
class CDataCHProcess {
 public:
  using Clock = std::chrono::steady_clock;
  using Progress = CItemTransfer::Progress;

  /// `request_pause`: how long an incoming item may stand still before its missing packets are
  /// asked for again.
  explicit CDataCHProcess(std::shared_ptr<socket_stream_virtual> send_stream,
                          std::chrono::milliseconds request_pause = std::chrono::seconds(6));
  virtual ~CDataCHProcess();

  /// Queues an item file for the session's viewer. The file belongs to the channel from now on
  /// and goes with its transfer. `progress` (may be null) counts up to 100 percent.
  void PushItem(const std::string& path, Progress progress = nullptr);
  /// The same in full, as the file browser needs it. Files that are empty or missing are queued
  /// for types 128 and 129 only.
  void PushItem(uint16_t channel, const std::string& path, uint8_t type, uint16_t sub_code,
                bool auto_push, Progress progress);
  /// Announces the name of the print item that is pushed next.
  bool SendPrintFileInfo(const std::string& text, uint16_t channel);

  enum Result : int {
    NOTHING = 0,
    ITEM_RECEIVED = 1,        // `name`: its file in the work directory
    SMALL_ITEM_RECEIVED = 4,  // `name`: its text
  };
  /// Handles one packet of the viewer. Below 0: the packet was refused (-1: length, -4: file
  /// name, -5: too much that is unfinished, -6: the file cannot be written, -7: description, -8:
  /// files are not allowed).
  int RecvHandler(const DataChannelPacket& packet, std::string& name);

  /// Where received items lie, dated when they began to arrive; without a trailing "/".
  std::string GetWorkDir() const { return work_dir_; }
  /// The kind that an item file says it has; ITEM_UNKNOWN when it cannot be read.
  static uint32_t GetFileType(const std::string& path);

  /// 1: packets that ask for it are acknowledged. For items that begin afterwards, like SetFile64.
  void SetAckMode(int mode) { ack_mode_ = mode; }
  /// The descriptions of file-browser items are JSON.
  void SetFile64(bool on) { file64_ = on; }
  /// Asked for each item that the viewer sends to the file browser. Set before the first packet.
  void SetFileGate(std::function<bool()> allowed) { files_allowed_ = std::move(allowed); }

  /// When the viewer was last active here; Clock::time_point::min() before that.
  Clock::time_point last_recv_time() const { return last_recv_time_; }
  void SetActive() { last_recv_time_ = Clock::now(); }

 private:
  using Transfer = std::shared_ptr<CItemTransfer>;
  struct SentItem {
    Transfer transfer;
    bool started = false;
  };
  struct ReceivedItem {
    std::shared_ptr<void> room;  // in the directory
    Transfer transfer;           // below the room: the file goes before its room is free
  };

  void AddItem(CItemTransfer::Item item, Progress progress);
  /// Starts `item`, or the first that waits when it is null, if the viewer keeps up. Takes out
  /// and gives back those that found nothing to send. Called with items_mutex_ held.
  [[nodiscard]] std::vector<Transfer> InQueueProcess(SentItem* item);
  void StartNext();
  void EndSentItem(uint32_t timestamp, std::string& name);
  void Finish(CItemTransfer& transfer);

  int HandleItemPacket(const DataChannelPacket& packet, std::string& name);
  int ReceiveItem(const DataChannelPacket& packet, std::string& name);
  /// Room in the directory for an item of that size. Null when there is not enough.
  std::shared_ptr<void> TakeRoom(uint64_t size) const;
  int HandleSmallItem(const DataChannelPacket& packet, std::string& text);
  ssize_t Send(const DataChannelPacket& packet);

  const std::shared_ptr<socket_stream_virtual> send_stream_;
  const std::chrono::milliseconds request_pause_;
  const std::string work_dir_;
  const std::unique_ptr<CItemTransLog> trans_log_;

  std::atomic<int> ack_mode_ = 0;
  std::atomic<bool> file64_ = false;
  std::atomic<Clock::time_point> last_recv_time_ = Clock::time_point::min();

  std::mutex items_mutex_;                   // guards all below but the reader's own
  std::map<uint32_t, SentItem> sent_items_;  // by timestamp, until the viewer has answered
  unsigned send_count_ = 0;                  // started since the viewer's last answer

  // The reader's own.
  std::function<bool()> files_allowed_;
  std::map<uint32_t, ReceivedItem> received_items_;  // by timestamp
  std::map<uint32_t, std::string> small_items_;
};

/// The channel for those who only send. It keeps the process alive.
std::shared_ptr<ItemChannel> MakeItemChannel(std::shared_ptr<CDataCHProcess> process,
                                             uint32_t features);
