#include "transfer/cloud_file_stream_send_handler.h"

#include <algorithm>

#include "base/base_thread.h"
#include "base/byte_reader.h"
#include "base/logger.h"

namespace {
constexpr size_t kMaxPiece = 2000;  // viewers know no longer frames on this stream
constexpr size_t kMaxQueued = 32 << 20;
}  // namespace

CCloudFileStreamSendHandler::CCloudFileStreamSendHandler(
    std::shared_ptr<socket_stream_virtual> stream)
    : stream_(std::move(stream)), thread_([this] { Run(); }) {}

CCloudFileStreamSendHandler::~CCloudFileStreamSendHandler() {
  Stop();
  thread_.join();
}

bool CCloudFileStreamSendHandler::Push(FtcText json, FileBlock data) {
  if (json.empty()) return false;
  Record record{std::move(json), std::move(data)};
  std::lock_guard lock(mutex_);
  if (stop_) return false;
  queued_ += record.size();
  queue_.push_back(std::move(record));
  changed_.notify_all();
  return true;
}

bool CCloudFileStreamSendHandler::WaitForRoom() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return stop_ || queued_ <= kMaxQueued; });
  return !stop_;
}

void CCloudFileStreamSendHandler::Stop() {
  std::lock_guard lock(mutex_);
  stop_ = true;
  changed_.notify_all();
}

void CCloudFileStreamSendHandler::Run() {
  SetThreadName("FTC sender");
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [&] { return stop_ || !queue_.empty(); });
    if (stop_) return;
    Record record = std::move(queue_.front());
    queue_.pop_front();
    const size_t size = record.size();
    lock.unlock();
    const bool sent = Send(record);
    lock.lock();
    queued_ -= size;
    if (!sent) stop_ = true;
    changed_.notify_all();
  }
}

bool CCloudFileStreamSendHandler::Send(Record& record) {
  const auto send = [&](const void* data, size_t size) {
    if (stream_->send_in_frames(data, size, kMaxPiece) == static_cast<ssize_t>(size)) return true;
    LogError(LOG_QMF, "[FTC] Failed to send");
    return false;
  };
  // The text and the first bytes of the data share a frame.
  const std::string json = record.json.Take();
  std::string first;
  PutLe(first, json.size() + 1, 4);
  PutLe(first, record.data.size(), 4);
  first += json;
  first += '\0';  // viewers rely on it
  const size_t beside = std::min(record.data.size(), kMaxPiece - first.size() % kMaxPiece);
  first.append(reinterpret_cast<const char*>(record.data.data()), beside);
  return send(first.data(), first.size()) &&
         send(record.data.data() + beside, record.data.size() - beside);
}
