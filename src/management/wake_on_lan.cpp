#include "management/wake_on_lan.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include <array>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <optional>
#include <thread>
#include <vector>

#include "base/unique_fd.h"

namespace {

constexpr auto kCycle = std::chrono::milliseconds(333);
constexpr int kLargestPort = 65534;
constexpr int kRepetitions = 16;
using Mac = std::array<uint8_t, 6>;

std::optional<Mac> ParseMac(const std::string& text) {
  Mac mac;
  if (text.size() != 2 * mac.size()) return std::nullopt;
  for (size_t i = 0; i < mac.size(); ++i)
    mac[i] = static_cast<uint8_t>(strtol(text.substr(2 * i, 2).c_str(), nullptr, 16));
  return mac;
}

/// In host byte order.
uint32_t ParseAddress(const std::string& text, uint32_t fallback) {
  in_addr address{};
  return inet_pton(AF_INET, text.c_str(), &address) == 1 ? ntohl(address.s_addr) : fallback;
}

uint32_t MaskOf(const std::string& ip, const std::string& given) {
  if (ip.starts_with("10.")) return 0xFF000000;
  if (ip.starts_with("172.")) return 0xFFFF0000;
  if (ip.starts_with("192.168.")) return 0xFFFFFF00;
  return ParseAddress(given, 0);
}

}  // namespace

void CWakeOnLanWrapper::AddRequest(const std::string& ip, int port, const std::string& mac,
                                   const std::string& subnet_mask) {
  if (port <= 0 || port > kLargestPort) return;
  std::lock_guard lock(mutex_);
  queue_.push_back({ip, static_cast<uint16_t>(port), mac, subnet_mask});
}

void CWakeOnLanWrapper::Run() {
  SetThreadName("WOL_Wrapper");
  for (bool waiting = true; waiting || !stop_requested();) {
    std::optional<WakeOnLanRequest> request;
    {
      std::lock_guard lock(mutex_);
      if (!queue_.empty()) {
        request = std::move(queue_.front());
        queue_.pop_front();
      }
    }
    if (request) request->Send();
    std::this_thread::sleep_for(kCycle);
    if (ThreadInterrupted()) return;
    std::lock_guard lock(mutex_);
    waiting = !queue_.empty();
  }
}

/// To the address itself, to its subnet and to the whole network, each on the port that was asked
/// for and on the two usual ones.
void CWakeOnLanWrapper::WakeOnLanRequest::Send() const {
  const auto bytes = ParseMac(mac);
  const UniqueFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!bytes || !socket) return;
  std::string packet(6, '\xFF');
  for (int i = 0; i < kRepetitions; ++i) packet.append(bytes->begin(), bytes->end());

  const int on = 1;
  setsockopt(socket.get(), SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
  const uint32_t address = ParseAddress(ip, INADDR_BROADCAST);
  const uint32_t subnet = address | ~MaskOf(ip, subnet_mask);
  std::vector<uint16_t> ports = {port};
  for (const uint16_t usual : {7, 9}) {
    if (usual != port) ports.push_back(usual);
  }
  for (const uint16_t to_port : ports) {
    for (const uint32_t to : {address, subnet, uint32_t{INADDR_BROADCAST}}) {
      sockaddr_in target{.sin_family = AF_INET, .sin_port = htons(to_port)};
      target.sin_addr.s_addr = htonl(to);
      while (sendto(socket.get(), packet.data(), packet.size(), 0,
                    reinterpret_cast<sockaddr*>(&target), sizeof target) < 0 &&
             errno == EINTR) {
      }
    }
  }
}
