#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <string>
#include <thread>

#include "base/unique_fd.h"

class SocketConnection;

/// Receives the frames of a SocketConnection on its reading thread. Lives longer than that
/// thread and never destroys the connection from inside a callback.
class SocketEvent {
 public:
  virtual ~SocketEvent() = default;
  /// Type 1 carries no body: `data` is null and `length` a value.
  virtual void OnSocketData(SocketConnection* connection, uint8_t type, const void* data,
                            uint32_t length) = 0;
  /// The reading has ended: -1 no whole header (or closed), -2 an empty body, -3 no whole
  /// body or one of more than 64 MiB.
  virtual void OnSocketError(SocketConnection* connection, int code) = 0;
};

/// Client of a program that speaks frames {u8 type, u32 length, body}, little-endian, over
/// a stream socket. It connects once; later attempts are refused.
class SocketConnection {
 public:
  SocketConnection() = default;
  ~SocketConnection();
  SocketConnection(const SocketConnection&) = delete;
  SocketConnection& operator=(const SocketConnection&) = delete;

  /// Time-outs in seconds. The second one bounds the connecting and every later send. Any program
  /// can take an abstract name first: only one of `listener` is spoken to.
  bool ConnectAbstract(SocketEvent* owner, const std::string& path, long receive_timeout,
                       long connect_timeout, uid_t listener);
  bool Connect(SocketEvent* owner, const std::string& host, uint16_t port, long receive_timeout,
               long connect_timeout);
  /// Takes over a connected socket.
  bool Attach(SocketEvent* owner, int socket, bool no_delay, long receive_timeout,
              long send_timeout);

  /// Sends everything or closes the connection.
  bool Send(const void* data, size_t length, int flags);
  /// Ends the connection; from any thread, as often as one likes.
  void Close();
  /// Whether it was made, and neither side has ended it.
  bool connected() const { return socket_ && !stop_; }

 private:
  bool CheckUnused(SocketEvent* owner) const;
  bool StartReading(SocketEvent* owner, UniqueFd socket, long receive_timeout);
  void ReadThread();
  int ReadFrames();
  bool Recv(void* data, size_t length);

  SocketEvent* owner_ = nullptr;
  // Shut down by Close but closed by the destructor alone, so that no thread can be left
  // with the number of somebody else's file.
  UniqueFd socket_;
  std::atomic<bool> stop_ = false;
  std::thread reader_;
};
