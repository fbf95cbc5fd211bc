#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <string>

#include "presence/presence_links.h"

/// Wakes other computers of the local network, three a second at most. They give no answer, so
/// neither does this: what cannot be sent is left out.
///
/// A stop lets the thread "WOL_Wrapper" send what waits, one by one, and then end.
class CWakeOnLanWrapper : public WakeOnLanSender {
 public:
  CWakeOnLanWrapper() = default;
  ~CWakeOnLanWrapper() override { Join(0); }

  /// `mac`: 12 hexadecimal digits. `subnet_mask` counts outside the usual private networks.
  void AddRequest(const std::string& ip, int port, const std::string& mac,
                  const std::string& subnet_mask) override;

 private:
  struct WakeOnLanRequest {
    std::string ip;
    uint16_t port = 0;
    std::string mac;
    std::string subnet_mask;

    void Send() const;
  };
  void Run() override;

  std::mutex mutex_;  // guards queue_
  std::deque<WakeOnLanRequest> queue_;
};
