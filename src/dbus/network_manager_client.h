#pragma once

#include <boost/signals2/signal.hpp>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

typedef struct _GVariant GVariant;

namespace DBus {

/// What NetworkManager says of the machine's network devices. Without NetworkManager the
/// table is empty; it fills when NetworkManager appears. Works while DBus::Service runs.
class NetworkManagerClient {
 public:
  struct Device {
    std::string interface;
    uint32_t type = 0;
    std::string address;  // IPv4
    std::string mac;      // as NetworkManager writes it
  };

  static NetworkManagerClient& Instance();
  static bool IsWifiDevice(uint32_t type) { return type == 2; }

  std::vector<Device> GetDevices();
  /// NetworkManager's state (20: disconnected, 70: connected), fired on the thread "DBus"
  /// whenever it changes.
  boost::signals2::signal<void(unsigned)>& StateChanged() { return state_changed_; }

  /// Both on the thread "DBus", by DBus::Service.
  void Start();
  void Stop();

 private:
  struct Bus;

  NetworkManagerClient();
  ~NetworkManagerClient() = delete;
  void UpdateSoon();
  void Update();
  void Take(GVariant* reply);

  std::mutex mutex_;  // guards devices_
  std::vector<Device> devices_;
  boost::signals2::signal<void(unsigned)> state_changed_;
  std::unique_ptr<Bus> bus_;  // thread "DBus" only, as state_
  unsigned state_ = 0;
};

}  // namespace DBus
