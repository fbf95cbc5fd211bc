#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

#include "base/base_obj.h"
#include "base/base_thread.h"
#include "datachannel/data_ch_process.h"
#include "datachannel/data_channel_packet.h"
#include "transport/socket_stream_virtual.h"

/// Reads a data channel's packets as they come, so that slow work with one of them does not hold
/// up the transport, which other streams share.
class CDataCHRecvBuffer : public CBaseThread {
 public:
  explicit CDataCHRecvBuffer(std::shared_ptr<socket_stream_virtual> stream);
  ~CDataCHRecvBuffer() override;

  /// Waits for the oldest packet. False when reading has ended.
  bool Pop(DataChannelPacket& packet);
  /// Ends reading and wakes Pop.
  void Cancel();

 private:
  void Run() override;
  bool Push(const DataChannelPacket& packet);

  const std::shared_ptr<socket_stream_virtual> stream_;
  std::mutex queue_mutex_;  // guards queue_ and cancelled_
  std::condition_variable changed_;
  std::deque<DataChannelPacket> queue_;
  bool cancelled_ = false;
};

/// The viewer's end of a session's data channel: hands what arrives to those it is for, on its
/// own thread, one after the other.
///
/// Signals, always synchronous; `data` is valid during the call only:
///
///   "ToEnvMgr"   23  an item for the session has arrived; data: its file name, a C string
///   "ToFileMgr"  19  a request for the file browser; data: the DataChannelPacket
///   "ToFileMgr"  24  an item of the file browser has arrived here or there; data: its file name,
///                    a C string, empty when it is not known
///
/// Owned by a shared_ptr. Start begins the work; when the transport fails it ends by itself and
/// the session goes on without a data channel.
class CDataCHReceiver : public CBaseObj, public CBaseThread {
 public:
  enum Event : int32_t { FILE_REQUEST = 19, ITEM_ARRIVED = 23, FILE_ITEM_DONE = 24 };

  /// Sends on TLV_DATA_S2C, receives on TLV_DATA_C2S.
  CDataCHReceiver(CBaseObj* parent, std::shared_ptr<socket_stream_virtual> send_stream,
                  std::shared_ptr<socket_stream_virtual> recv_stream);
  ~CDataCHReceiver() override;

  /// 0, or -1 when it cannot be used.
  int Init();
  void SetAckMode(int mode) { process_->SetAckMode(mode); }
  /// Ends both threads; up to 3 s each.
  int Stop();

  const std::shared_ptr<CDataCHProcess>& process() const { return process_; }

 private:
  void Run() override;
  void Route(const DataChannelPacket& packet);
  void Signal(const char* name, Event type, const void* data);

  const std::shared_ptr<CDataCHProcess> process_;
  const std::shared_ptr<CDataCHRecvBuffer> recv_buffer_;
};
