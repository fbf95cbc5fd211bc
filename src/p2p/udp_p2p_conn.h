#pragma once

#include <boost/asio/io_context_strand.hpp>
#include <chrono>
#include <memory>
#include <mutex>
#include <string>

#include "base/boost_asio.h"
#include "p2p/peer_paths.h"
#include "p2p/quic_client.h"
#include "p2p/quic_cmd.h"
#include "p2p/quic_server.h"
#include "transport/frame_cutter.h"
#include "transport/tlv_buffers.h"
#include "transport/tunnel.h"

/// The peer-to-peer tunnel of one viewer's channel.
///
///   viewer ~~~ PeerPaths (one UDP socket) --- loopback --- QUIC-DATA server: the streams
///   relay  ~~~       "                    --- loopback --- QUIC-CMD client: who comes, and how
///
/// The host registers the channel's key with the relay's QUIC server, learns there which
/// viewer will come, opens the paths to it and waits for its QUIC connection. Once the viewer
/// has written to its first stream the tunnel is ready, and the relay's QUIC server is no
/// longer needed. Frames travel as in TlvLink, one in each message.
///
/// Events are reported on the shared pool, in order, with the tunnel kept alive meanwhile. The
/// destructor joins the tunnel's own threads, which never run code of the owner.
class UdpP2PConn : public Tunnel, public std::enable_shared_from_this<UdpP2PConn> {
 public:
  UdpP2PConn(std::shared_ptr<BoostAsio> asio, Events events,
             std::chrono::milliseconds idle_timeout = std::chrono::seconds(60));
  ~UdpP2PConn() override;

  /// See TunnelStarter. Once.
  bool Start(const std::string& key, const std::string& host, uint16_t port);

  std::shared_ptr<TlvLink> OpenDataLink() override;
  ConnectionType connection_type() const override;
  void Close() override;

 private:
  class DataLink;

  void StartDataServer();
  void OnCmd(std::string_view text);
  bool Bind(PeerAddresses peer, PeerAddresses* own);
  bool SendCommand(const std::string& text);
  void SendUnbind();

  void quic_cmd_client_connected();
  void quic_cmd_client_disconnected();
  void quic_data_stream_started(Quic::Handle stream);
  void quic_data_disconnected();
  void OnDataRecv(std::span<const std::byte> message);
  void ReportLost();

  bool HasDataStream() const;
  ssize_t SendTlvData(TLV_TAG tag, ssl_st* stream, const void* data, size_t size);
  ssize_t read_tlv(TLV_TAG tag, void* buffer, size_t size, bool peek, int timeout);

  const std::shared_ptr<BoostAsio> asio_;
  boost::asio::io_context::strand reports_;
  const Events events_;
  std::string key_;

  mutable std::mutex mutex_;  // guards the next five; nothing is called while it is held
  Quic::Handle cmd_stream_;
  Quic::Handle data_stream_;  // the viewer's first
  bool bound_ = false;        // a BIND was accepted, its viewer's stream is yet to come
  bool closed_ = false;
  bool lost_ = false;

  FrameCutter cutter_{false};  // data server's thread only
  TlvBuffers buffers_;
  PeerPaths paths_;
  Quic::Client cmd_client_;
  Quic::Server data_server_;
};
