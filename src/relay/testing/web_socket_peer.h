#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/stream.hpp>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>
#include <string>

#include "relay/testing/test_relay.h"

/// The relay's end of a WebSocket; made while the host shakes hands.
struct WebSocketPeer {
  using Stream =
      boost::beast::websocket::stream<boost::asio::ssl::stream<boost::asio::ip::tcp::socket>>;

  explicit WebSocketPeer(RelayPeer peer)
      : stream(boost::asio::ip::tcp::socket(context, boost::asio::ip::tcp::v4(),
                                            peer.socket().release()),
               peer.session().release()) {
    boost::beast::flat_buffer buffer;
    boost::beast::http::read(stream.next_layer(), buffer, request);
    stream.binary(true);
    stream.accept(request);
  }
  void Send(const std::string& message) { stream.write(boost::asio::buffer(message)); }
  std::string Receive() {
    boost::beast::flat_buffer buffer;
    boost::system::error_code error;
    stream.read(buffer, error);
    return error ? "" : boost::beast::buffers_to_string(buffer.data());
  }

  boost::asio::io_context context;
  Stream stream;
  boost::beast::http::request<boost::beast::http::string_body> request;
};
