#pragma once

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <cstddef>
#include <cstring>
#include <string>
#include <thread>

#include "base/unique_fd.h"

/// Answers every request with a reply whose fields are as large as they can be, and no list.
class FalseServer {
 public:
  FalseServer() : listener_(socket(AF_UNIX, SOCK_STREAM, 0)) {
    sockaddr_un address = {.sun_family = AF_UNIX};
    const std::string path = "/tmp/.X11-unix/X" + std::to_string(kDisplay);
    path.copy(address.sun_path + 1, path.size());
    const auto size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + path.size());
    EXPECT_EQ(bind(listener_.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_EQ(listen(listener_.get(), 1), 0);
    thread_ = std::thread([this] { Serve(UniqueFd(accept(listener_.get(), nullptr, nullptr))); });
  }
  ~FalseServer() { thread_.join(); }
  static std::string display() { return ":" + std::to_string(kDisplay); }

 private:
  static constexpr int kDisplay = 54322;

  static void Serve(const UniqueFd& client) {
    char request[4096];
    ASSERT_GT(read(client.get(), request, sizeof request), 0);
    struct {
      xcb_setup_t setup{};
      xcb_screen_t screen{};
    } greeting;
    greeting.setup.status = 1;
    greeting.setup.protocol_major_version = 11;
    greeting.setup.length = (sizeof greeting - 8) / 4;
    greeting.setup.maximum_request_length = 0xFFFF;
    greeting.setup.roots_len = 1;
    greeting.setup.resource_id_mask = 0xFFFF;
    greeting.screen.root = 1;
    ASSERT_EQ(write(client.get(), &greeting, sizeof greeting), ssize_t{sizeof greeting});
    for (uint16_t sequence = 1; read(client.get(), request, sizeof request) > 0; ++sequence) {
      xcb_generic_reply_t reply = {.response_type = 1, .pad0 = 0xFF, .sequence = sequence};
      char bytes[32];
      memset(bytes, 0xFF, sizeof bytes);
      memcpy(bytes, &reply, sizeof reply);
      ASSERT_EQ(write(client.get(), bytes, sizeof bytes), ssize_t{sizeof bytes});
    }
  }

  UniqueFd listener_;
  std::thread thread_;
};
