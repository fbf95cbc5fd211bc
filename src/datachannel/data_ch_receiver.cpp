#include "datachannel/data_ch_receiver.h"

#include <string>
#include <utility>

#include "base/logger.h"

namespace {

constexpr char kTag[] = "DataChannel";
constexpr int kJoinLimit = 3000;       // ms
constexpr int kReadSlice = 1;          // seconds until the next look at the stop flag
constexpr size_t kMostQueued = 16384;  // then the transport has to wait

}  // namespace

CDataCHRecvBuffer::CDataCHRecvBuffer(std::shared_ptr<socket_stream_virtual> stream)
    : stream_(std::move(stream)) {
  Init(0);
}

CDataCHRecvBuffer::~CDataCHRecvBuffer() {
  Cancel();
  Join(kJoinLimit);
}

void CDataCHRecvBuffer::Cancel() {
  Stop();
  std::lock_guard lock(queue_mutex_);
  cancelled_ = true;
  changed_.notify_all();
}

bool CDataCHRecvBuffer::Push(const DataChannelPacket& packet) {
  std::unique_lock lock(queue_mutex_);
  changed_.wait(lock, [this] { return cancelled_ || queue_.size() < kMostQueued; });
  if (cancelled_) return false;
  queue_.push_back(packet);
  changed_.notify_all();
  return true;
}

bool CDataCHRecvBuffer::Pop(DataChannelPacket& packet) {
  std::unique_lock lock(queue_mutex_);
  changed_.wait(lock, [this] { return cancelled_ || !queue_.empty(); });
  if (cancelled_) return false;
  packet = queue_.front();
  queue_.pop_front();
  changed_.notify_all();
  return true;
}

void CDataCHRecvBuffer::Run() {
  SetThreadName("DataCHRecvBuf");
  LogInfo(LOG_OBJ, "[{}] recv buffer begin", kTag);
  while (stream_ && !stop_requested()) {
    DataChannelPacket packet;
    // Each packet comes as one frame; a shorter one counts as padded with zeros.
    const ssize_t got = stream_->recv(packet.bytes().data(), DataChannelPacket::kSize, kReadSlice);
    if (got > 0) {
      if (!Push(packet)) break;
    } else if (got < 0 || !stream_->connected()) {
      LogInfo(LOG_OBJ, "[{}] recv failed with {}", kTag, got);
      break;
    }
  }
  Cancel();
  LogInfo(LOG_OBJ, "[{}] recv buffer end", kTag);
}

CDataCHReceiver::CDataCHReceiver(CBaseObj* parent,
                                 std::shared_ptr<socket_stream_virtual> send_stream,
                                 std::shared_ptr<socket_stream_virtual> recv_stream)
    : CBaseObj(parent),
      process_(std::make_shared<CDataCHProcess>(std::move(send_stream))),
      recv_buffer_(std::make_shared<CDataCHRecvBuffer>(std::move(recv_stream))) {
  SetOwnThread(true);
}

CDataCHReceiver::~CDataCHReceiver() { Stop(); }

int CDataCHReceiver::Init() { return CBaseThread::Init(0); }

int CDataCHReceiver::Stop() {
  CBaseThread::Stop();
  recv_buffer_->Cancel();
  const int result = Join(kJoinLimit);
  recv_buffer_->Join(kJoinLimit);
  return result;
}

void CDataCHReceiver::Run() {
  SetThreadName("DataCHReceiver");
  LogInfo(LOG_OBJ, "[{}] Receiver begin", kTag);
  recv_buffer_->Start();
  DataChannelPacket packet;
  while (!stop_requested()) {
    if (recv_buffer_->Pop(packet)) {
      Route(packet);
    } else {
      if (!stop_requested()) LogError(LOG_OBJ, "[{}] Receive buffer is not running", kTag);
      break;
    }
  }
  recv_buffer_->Cancel();
  LogInfo(LOG_OBJ, "[{}] Receiver end", kTag);
}

void CDataCHReceiver::Route(const DataChannelPacket& packet) {
  if (packet.channel() != 0 || packet.length() > DataChannelPacket::kSize) return;
  if (packet.type() >= PACKET_FILE_REQUEST_FIRST && packet.type() <= PACKET_FILE_REQUEST_LAST) {
    process_->SetActive();
    return Signal("ToFileMgr", FILE_REQUEST, &packet);
  }

  std::string name;
  const int result = process_->RecvHandler(packet, name);
  const bool for_browser = packet.type() == PACKET_FILE_ITEM;
  if (result < 0)
    LogError(LOG_OBJ, "[{}] Fail({}) data transfer file name = {}, timestamp: 0x{:x}, fmt: 0x{:x}",
             kTag, result, name, packet.timestamp(), packet.type());
  else if (result == CDataCHProcess::ITEM_RECEIVED)
    Signal(for_browser ? "ToFileMgr" : "ToEnvMgr", for_browser ? FILE_ITEM_DONE : ITEM_ARRIVED,
           name.c_str());
  else if (for_browser && packet.sub_code() == SUBCODE_RECEIVED)
    Signal("ToFileMgr", FILE_ITEM_DONE, name.c_str());
}

void CDataCHReceiver::Signal(const char* name, Event type, const void* data) {
  ObjEvent event = {.type = type, .data = reinterpret_cast<uintptr_t>(data)};
  SendSignal(name, &event, false);
}
