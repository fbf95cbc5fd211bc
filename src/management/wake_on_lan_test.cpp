#include "management/wake_on_lan.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <netinet/ip.h>
#include <netinet/udp.h>
#include <poll.h>
#include <sched.h>
#include <sys/socket.h>

#include <chrono>
#include <cstring>
#include <thread>

#include "base/process.h"
#include "base/text.h"
#include "base/unique_fd.h"

namespace {

/// "address:port", and the packet's content, of each datagram that leaves this thread's network.
class Sniffer {
 public:
  Sniffer() : socket_(::socket(AF_PACKET, SOCK_DGRAM, htons(ETH_P_ALL))) {}

  std::string Next() {
    pollfd ready{socket_.get(), POLLIN, 0};
    char data[2000];
    while (poll(&ready, 1, 1500) > 0) {
      sockaddr_ll link{};
      socklen_t length = sizeof link;
      const ssize_t size = recvfrom(socket_.get(), data, sizeof data, 0,
                                    reinterpret_cast<sockaddr*>(&link), &length);
      if (link.sll_pkttype != PACKET_OUTGOING) continue;
      iphdr ip;
      udphdr udp;
      if (size < std::ssize(data) && size > 28) {
        memcpy(&ip, data, sizeof ip);
        memcpy(&udp, data + sizeof ip, sizeof udp);
        if (ip.version != 4 || ip.protocol != IPPROTO_UDP) continue;
        payload = ToHex(data + 28, size - 28);
        char address[INET_ADDRSTRLEN];
        inet_ntop(AF_INET, &ip.daddr, address, sizeof address);
        return std::string(address) + ":" + std::to_string(ntohs(udp.dest));
      }
    }
    return "";
  }

  std::string payload;

 private:
  UniqueFd socket_;
};

void InOwnNetwork(const std::function<void()>& test) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  std::thread([&] {
    ASSERT_EQ(unshare(CLONE_NEWNET), 0);
    ASSERT_EQ(System("ip link add lan type veth peer name far && ip address add "
                     "192.168.1.5/24 dev lan && ip link set far up && ip link set lan up arp off "
                     "&& ip route add default dev lan"),
              0);
    test();
  }).join();
}

TEST(WakeOnLan, SendsToEachPortAndAddressInOrder) {
  InOwnNetwork([] {
    Sniffer sniffer;
    CWakeOnLanWrapper wrapper;
    wrapper.AddRequest("192.168.1.10", 0, "0a1b2c3d4e5f", "");
    wrapper.AddRequest("192.168.1.10", 65535, "0a1b2c3d4e5f", "");
    wrapper.AddRequest("192.168.1.10", 5000, "0a:1b:2c:3d:4e:5f", "");
    wrapper.AddRequest("192.168.1.10", 5000, "0a1b2c3d4e5f", "odd");
    wrapper.AddRequest("10.1.2.3", 7, "0a1b2c3d4e5f", "255.255.255.0");
    wrapper.AddRequest("8.8.8.8", 9, "0a1b2c3d4e5f", "255.255.255.0");
    wrapper.Init(0);
    wrapper.Start();
    wrapper.Stop();  // what waits is still sent

    std::string packet = "ffffffffffff";
    for (int i = 0; i < 16; ++i) packet += "0a1b2c3d4e5f";
    for (const char* port : {"5000", "7", "9"}) {
      for (const char* address : {"192.168.1.10:", "192.168.1.255:", "255.255.255.255:"}) {
        EXPECT_EQ(sniffer.Next(), std::string(address) + port);
        EXPECT_EQ(sniffer.payload, packet);
      }
    }
    for (const char* target :
         {"10.1.2.3:7", "10.255.255.255:7", "255.255.255.255:7", "10.1.2.3:9", "10.255.255.255:9",
          "255.255.255.255:9", "8.8.8.8:9", "8.8.8.255:9", "255.255.255.255:9", "8.8.8.8:7",
          "8.8.8.255:7", "255.255.255.255:7", ""})
      EXPECT_EQ(sniffer.Next(), target);
    EXPECT_EQ(wrapper.Join(5000), 0);
  });
}

}  // namespace
