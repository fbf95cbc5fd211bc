#include "dbus/network_manager_client.h"

#include "base/logger.h"
#include "dbus/bus_thread.h"

namespace DBus {
namespace {

constexpr char kName[] = "org.freedesktop.NetworkManager";
constexpr char kDevice[] = "org.freedesktop.NetworkManager.Device";
constexpr char kIp4Config[] = "org.freedesktop.NetworkManager.IP4Config";
constexpr int kSettleMs = 300;  // changes come in bursts
constexpr int kCallTimeoutMs = 5000;

/// Properties of one interface of one object; empty for a null value.
class Properties {
 public:
  explicit Properties(GVariant* dict) : dict_(dict) {}

  std::string Text(const char* name) const {
    GLibPtr<GVariant> value(dict_ ? g_variant_lookup_value(dict_.get(), name, nullptr) : nullptr);
    bool is_text = value && (g_variant_is_of_type(value.get(), G_VARIANT_TYPE_STRING) ||
                             g_variant_is_of_type(value.get(), G_VARIANT_TYPE_OBJECT_PATH));
    return is_text ? g_variant_get_string(value.get(), nullptr) : "";
  }
  uint32_t Number(const char* name) const {
    guint32 number = 0;
    if (dict_) g_variant_lookup(dict_.get(), name, "u", &number);
    return number;
  }
  std::string FirstAddress() const {
    GLibPtr<GVariant> addresses(
        dict_ ? g_variant_lookup_value(dict_.get(), "AddressData", G_VARIANT_TYPE("aa{sv}"))
              : nullptr);
    if (!addresses || g_variant_n_children(addresses.get()) == 0) return "";
    return Properties(g_variant_get_child_value(addresses.get(), 0)).Text("address");
  }

 private:
  GLibPtr<GVariant> dict_;
};

/// Everything that NetworkManager exports: object path → interface → properties.
class ManagedObjects {
 public:
  explicit ManagedObjects(GVariant* reply) : objects_(g_variant_get_child_value(reply, 0)) {}

  Properties Find(const std::string& path, const char* interface) const {
    GLibPtr<GVariant> object(
        g_variant_is_object_path(path.c_str()) ? Lookup(objects_.get(), path.c_str()) : nullptr);
    return Properties(object ? Lookup(object.get(), interface) : nullptr);
  }

  std::vector<NetworkManagerClient::Device> Devices() const {
    std::vector<NetworkManagerClient::Device> devices;
    GVariantIter iter;
    const char* path = nullptr;
    GVariant* interfaces = nullptr;
    g_variant_iter_init(&iter, objects_.get());
    while (g_variant_iter_loop(&iter, "{&o@a{sa{sv}}}", &path, &interfaces)) {
      GVariant* found = Lookup(interfaces, kDevice);
      if (!found) continue;
      Properties device(found);
      std::string mac = device.Text("HwAddress");
      for (const char* kind : {".Wired", ".Wireless"})  // its place before version 1.24
        if (mac.empty())
          mac = Properties(Lookup(interfaces, (kDevice + std::string(kind)).c_str()))
                    .Text("HwAddress");
      devices.push_back({device.Text("Interface"), device.Number("DeviceType"),
                         Find(device.Text("Ip4Config"), kIp4Config).FirstAddress(), mac});
    }
    return devices;
  }

 private:
  static GVariant* Lookup(GVariant* dict, const char* key) {
    return g_variant_lookup_value(dict, key, nullptr);
  }
  GLibPtr<GVariant> objects_;
};

}  // namespace

/// The client's side of the bus, which lives from Start to Stop.
struct NetworkManagerClient::Bus {
  GLibPtr<GDBusConnection> connection;
  GCancellable* cancel = g_cancellable_new();
  guint watch = 0;
  std::vector<guint> subscriptions;
  GSource* settle = nullptr;

  void Subscribe(const char* interface, const char* signal, const char* argument,
                 NetworkManagerClient* client) {
    subscriptions.push_back(g_dbus_connection_signal_subscribe(
        connection.get(), kName, interface, signal, nullptr, argument, G_DBUS_SIGNAL_FLAGS_NONE,
        [](GDBusConnection*, const char*, const char*, const char*, const char*, GVariant*,
           gpointer data) { static_cast<NetworkManagerClient*>(data)->UpdateSoon(); },
        client, nullptr));
  }

  void DropSettle() {
    if (!settle) return;
    g_source_destroy(settle);
    g_source_unref(settle);
    settle = nullptr;
  }

  ~Bus() {
    g_cancellable_cancel(cancel);
    g_object_unref(cancel);
    DropSettle();
    if (watch) g_bus_unwatch_name(watch);
    for (guint id : subscriptions) g_dbus_connection_signal_unsubscribe(connection.get(), id);
    g_dbus_connection_close_sync(connection.get(), nullptr, nullptr);
  }
};

NetworkManagerClient::NetworkManagerClient() = default;

NetworkManagerClient& NetworkManagerClient::Instance() {
  static auto* instance = new NetworkManagerClient;
  return *instance;
}

std::vector<NetworkManagerClient::Device> NetworkManagerClient::GetDevices() {
  std::lock_guard lock(mutex_);
  return devices_;
}

void NetworkManagerClient::Start() {
  auto connection = ConnectBus(G_BUS_TYPE_SYSTEM);
  if (!connection) return;
  bus_ = std::make_unique<Bus>();
  bus_->connection = std::move(connection);
  bus_->Subscribe(kName, "StateChanged", nullptr, this);
  for (const char* interface : {kName, kDevice, kIp4Config})
    bus_->Subscribe("org.freedesktop.DBus.Properties", "PropertiesChanged", interface, this);
  bus_->watch = g_bus_watch_name_on_connection(
      bus_->connection.get(), kName, G_BUS_NAME_WATCHER_FLAGS_NONE,
      [](GDBusConnection*, const char*, const char*, gpointer data) {
        LogInfo(LOG_QMF, "[DBus] NetworkManager is there");
        static_cast<NetworkManagerClient*>(data)->UpdateSoon();
      },
      [](GDBusConnection*, const char*, gpointer data) {
        LogInfo(LOG_QMF, "[DBus] No NetworkManager on the bus");
        auto* client = static_cast<NetworkManagerClient*>(data);
        std::lock_guard lock(client->mutex_);
        client->devices_.clear();
      },
      this, nullptr);
}

void NetworkManagerClient::Stop() { bus_.reset(); }

void NetworkManagerClient::UpdateSoon() {
  if (bus_->settle) return;
  bus_->settle = g_timeout_source_new(kSettleMs);
  g_source_set_callback(
      bus_->settle,
      [](gpointer data) -> gboolean {
        static_cast<NetworkManagerClient*>(data)->Update();
        return G_SOURCE_REMOVE;
      },
      this, nullptr);
  g_source_attach(bus_->settle, g_main_context_get_thread_default());
}

void NetworkManagerClient::Update() {
  bus_->DropSettle();
  g_dbus_connection_call(
      bus_->connection.get(), kName, "/org/freedesktop", "org.freedesktop.DBus.ObjectManager",
      "GetManagedObjects", nullptr, G_VARIANT_TYPE("(a{oa{sa{sv}}})"), G_DBUS_CALL_FLAGS_NONE,
      kCallTimeoutMs, bus_->cancel,
      [](GObject* connection, GAsyncResult* result, gpointer data) {
        GLibPtr<GVariant> reply(
            g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, nullptr));
        if (reply) static_cast<NetworkManagerClient*>(data)->Take(reply.get());
      },
      this);
}

void NetworkManagerClient::Take(GVariant* reply) {
  ManagedObjects objects(reply);
  auto devices = objects.Devices();
  {
    std::lock_guard lock(mutex_);
    devices_ = std::move(devices);
  }
  unsigned state = objects.Find("/org/freedesktop/NetworkManager", kName).Number("State");
  if (state == state_) return;
  state_ = state;
  LogInfo(LOG_QMF, "[DBus] NetworkManager's state is {}", state);
  state_changed_(state);
}

}  // namespace DBus
