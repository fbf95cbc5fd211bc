#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>

#include "base/process.h"
#include "dbus/bus_thread.h"
#include "dbus/network_manager_client.h"
#include "dbus/service.h"
#include "dbus/testing/test_bus.h"

namespace {

using namespace std::chrono_literals;

constexpr char kGet[] =
    "gdbus call --system --dest com.quillmere.streamer.Daemon"
    " --object-path /com/quillmere/streamer/Daemon --method ";
constexpr char kMock[] =
    "/usr/bin/python3 -m dbusmock --system --template networkmanager >/dev/null 2>&1 &";
constexpr char kAddDevice[] =
    "gdbus call --system --dest org.freedesktop.NetworkManager"
    " --object-path /org/freedesktop/NetworkManager --method org.freedesktop.DBus.Mock.";

/// A system bus of its own, with the service on it.
class BusTest : public testing::Test {
 protected:
  BusTest() { EXPECT_TRUE(DBus::Service::Start()); }
  ~BusTest() override { DBus::Service::Stop(); }

  static std::string Call(const std::string& call) {
    std::vector<std::string> lines;
    System(kGet + call, &lines);
    return lines.empty() ? "" : lines.front();
  }
  static std::string GetProperty(const std::string& name) {
    return Call("org.freedesktop.DBus.Properties.Get com.quillmere.streamer.Status " + name);
  }

 private:
  const TestBus bus_;
};

TEST_F(BusTest, PublishesWhatIsSet) {
  EXPECT_EQ(GetProperty("RemoteSessionIds"), "(<@ax []>,)");
  DBus::Service::SetRemoteSessionIds({1, -2});
  DBus::Service::SetRemoteSessionClients({"Ann", "B\xFF"});
  DBus::Service::SetRelayConnected(true);
  DBus::Service::SetTeamName("Team");
  EXPECT_EQ(GetProperty("RemoteSessionIds"), "(<[int64 1, -2]>,)");
  EXPECT_EQ(GetProperty("RemoteSessionClients"), "(<['Ann', 'B\xEF\xBF\xBD']>,)");
  EXPECT_EQ(GetProperty("RelayConnected"), "(<true>,)");
  EXPECT_TRUE(DBus::Service::GetRelayConnected());
  EXPECT_EQ(DBus::Service::GetTeamName(), "Team");

  DBus::Service::Stop();
  DBus::Service::SetTeamName("Later");  // only kept
  ASSERT_TRUE(DBus::Service::Start());
  EXPECT_EQ(GetProperty("TeamName"), "(<'Later'>,)");
}

TEST_F(BusTest, AnnouncesChangesOnly) {
  auto listener = DBus::ConnectBus(G_BUS_TYPE_SYSTEM);
  int announced = 0;
  g_dbus_connection_signal_subscribe(
      listener.get(), nullptr, "org.freedesktop.DBus.Properties", "PropertiesChanged", nullptr,
      "com.quillmere.streamer.Status", G_DBUS_SIGNAL_FLAGS_NONE,
      [](auto, auto, auto, auto, auto, auto, gpointer count) { ++*static_cast<int*>(count); },
      &announced, nullptr);
  GetProperty("Notification");  // by now the bus knows of the subscription
  DBus::Service::SetNotification("a");
  DBus::Service::SetNotification("a");
  DBus::Service::SetNotification("");
  DBus::Service::SetNotification("");
  while (announced < 2) g_main_context_iteration(nullptr, TRUE);
  GetProperty("Notification");
  while (g_main_context_iteration(nullptr, FALSE)) {
  }
  EXPECT_EQ(announced, 2);
  g_dbus_connection_close_sync(listener.get(), nullptr, nullptr);
}

TEST_F(BusTest, TestsAProxy) {
  const std::string call = "com.quillmere.streamer.Proxy.Test http host 3128 user secret";
  DBus::Service::SetProxyTester([](const DBus::Service::ProxyTest& test) {
    return test.scheme == "http" && test.host == "host" && test.port == 3128 &&
           test.user == "user" && test.password == "secret";
  });
  EXPECT_EQ(Call(call), "(true,)");
  DBus::Service::SetProxyTester([](const auto&) -> bool { throw std::runtime_error("broken"); });
  EXPECT_EQ(Call(call), "(false,)");
}

TEST_F(BusTest, FollowsNetworkManager) {
  auto& client = DBus::NetworkManagerClient::Instance();
  std::mutex mutex;
  std::condition_variable changed;
  unsigned state = 0;
  auto connection = client.StateChanged().connect([&](unsigned value) {
    std::lock_guard lock(mutex);
    state = value;
    changed.notify_all();
  });
  auto wait_for_state = [&](unsigned wanted) {
    std::unique_lock lock(mutex);
    return changed.wait_for(lock, 20s, [&] { return state == wanted; });
  };
  EXPECT_TRUE(client.GetDevices().empty());

  System(kMock);
  ASSERT_TRUE(wait_for_state(70));
  System(std::string(kAddDevice) + "AddEthernetDevice e0 eth0 100");
  System(std::string(kAddDevice) + "AddWiFiDevice w0 wlan0 30");
  System(std::string(kAddDevice) + "SetGlobalConnectionState 20");
  ASSERT_TRUE(wait_for_state(20));
  auto devices = client.GetDevices();
  ASSERT_EQ(devices.size(), 2u);
  EXPECT_EQ(devices[0].interface, "eth0");
  EXPECT_EQ(devices[0].mac, "78:DD:08:D2:3D:43");
  EXPECT_TRUE(client.IsWifiDevice(devices[1].type));
  connection.disconnect();
}

}  // namespace
