// The QUIC sides of the relay and the viewer, for tests in other languages (see quic.py).
//
//   quic_peer --relay-quic PORT PEM
//
// Stand-in of the relay's QUIC server. PEM holds its certificate and key. Writes each command
// that a host sends (REG, which it answers itself, BIND_R, UNBIND) as a line of JSON to standard
// output, and sends each line of standard input (BIND) to the newest host. It also relays between
// that host and one viewer.
//
//   quic_peer --viewer PORT [IP:PORT]
//
// A viewer at this UDP port, 0 for any. Waits for the host's hole punch, or goes through the relay
// at IP:PORT, and connects. Writes its port as the first line to standard output, and the host's
// frames behind it; sends the frames that come from standard input. A frame is tag, 0, length
// (u16, little-endian) and payload, as everywhere.
//
// Both end with their standard input.

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iostream>
#include <string>
#include <thread>

#include "base/test_dir.h"
#include "p2p/testing/quic_relay.h"
#include "p2p/testing/quic_viewer.h"

namespace {

int RunRelay(uint16_t port, const std::string& pem) {
  const TestDir directory;
  const auto source = std::filesystem::absolute(pem);
  std::filesystem::create_symlink(source, directory.path() + "/quic.cert");
  std::filesystem::create_symlink(source, directory.path() + "/quic.key");
  QuicRelay relay(directory.path(), port);
  std::jthread output([&relay](std::stop_token stop) {
    while (!stop.stop_requested())
      if (const std::string command = relay.Receive(std::chrono::milliseconds(100));
          !command.empty())
        std::cout << command << std::endl;
  });
  for (std::string line; std::getline(std::cin, line);) relay.Send(line);
  return 0;
}

int RunViewer(uint16_t port, const char* turn) {
  QuicViewer viewer(
      [](std::span<const std::byte> frame) {
        fwrite(frame.data(), 1, frame.size(), stdout);
        fflush(stdout);
      },
      port);
  printf("%u\n", viewer.port());
  fflush(stdout);

  sockaddr_in relay{};
  if (turn) {
    const char* colon = strchr(turn, ':');
    if (!colon) return 2;
    relay = Address(std::string(turn, colon).c_str(), static_cast<uint16_t>(atoi(colon + 1)));
  }
  if (!viewer.Connect(turn ? &relay : nullptr, std::chrono::seconds(60))) return 1;
  // The host's end of the connection is seen as the end of standard output.
  std::thread([&viewer] {
    while (!viewer.WaitDisconnected(std::chrono::hours(1))) {
    }
    _exit(0);
  }).detach();

  std::string frame;
  for (;;) {
    frame.resize(4);
    if (fread(frame.data(), 1, 4, stdin) != 4) break;
    const size_t size = static_cast<uint8_t>(frame[2]) | static_cast<uint8_t>(frame[3]) << 8;
    frame.resize(4 + size);
    if (fread(frame.data() + 4, 1, size, stdin) != size) break;
    if (!viewer.Send(std::as_bytes(std::span(frame)))) break;
  }
  viewer.Disconnect();
  viewer.WaitDisconnected(std::chrono::seconds(1));
  _exit(0);
}

}  // namespace

int main(int argc, char** argv) {
  const std::string mode = argc > 1 ? argv[1] : "";
  if (mode == "--relay-quic" && argc == 4)
    return RunRelay(static_cast<uint16_t>(atoi(argv[2])), argv[3]);
  if (mode == "--viewer" && (argc == 3 || argc == 4))
    return RunViewer(static_cast<uint16_t>(atoi(argv[2])), argc == 4 ? argv[3] : nullptr);
  std::cerr << "usage: quic_peer --relay-quic PORT PEM | --viewer PORT [IP:PORT]\n";
  return 2;
}
