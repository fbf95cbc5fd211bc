#include "dbus/service.h"

#include <unistd.h>

#include <atomic>
#include <csignal>
#include <map>
#include <mutex>
#include <thread>

#include "base/base_thread.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/quit_flag.h"
#include "dbus/bus_thread.h"
#include "dbus/network_manager_client.h"

namespace DBus::Service {
namespace {

constexpr char kTag[] = "DBus::Service";
constexpr char kStatus[] = "com.quillmere.streamer.Status";
constexpr int kMostProxyTests = 4;

constexpr char kInterfaces[] = R"(
<node>
  <interface name="com.quillmere.streamer.Status">
    <property name="BackendConnected" type="b" access="read"/>
    <property name="RelayConnected" type="b" access="read"/>
    <property name="TeamName" type="s" access="read"/>
    <property name="TeamOwner" type="s" access="read"/>
    <property name="RemoteSessionClients" type="as" access="read"/>
    <property name="RemoteSessionIds" type="ax" access="read"/>
    <property name="CommandSessionClient" type="s" access="read"/>
    <property name="CommandSessionId" type="s" access="read"/>
    <property name="FileSessionClient" type="s" access="read"/>
    <property name="FileSessionId" type="s" access="read"/>
    <property name="ChatSessionClient" type="s" access="read"/>
    <property name="ChatSessionId" type="s" access="read"/>
    <property name="Notification" type="s" access="read"/>
  </interface>
  <interface name="com.quillmere.streamer.Proxy">
    <method name="Test">
      <arg name="scheme" type="s" direction="in"/>
      <arg name="host" type="s" direction="in"/>
      <arg name="port" type="q" direction="in"/>
      <arg name="user" type="s" direction="in"/>
      <arg name="password" type="s" direction="in"/>
      <arg name="result" type="b" direction="out"/>
    </method>
  </interface>
</node>)";

/// The connection with the object and the name on it; made and destroyed on the bus thread.
struct Presence {
  GLibPtr<GDBusConnection> connection;
  std::vector<guint> objects;
  guint name = 0;
};

GVariant* EmptyValue(const std::string& type) {
  if (type == "b") return g_variant_new_boolean(FALSE);
  if (type == "s") return g_variant_new_string("");
  return g_variant_new_array(G_VARIANT_TYPE(type.c_str() + 1), nullptr, 0);
}

enum class Name { kAsked, kOwned, kLost };

struct State {
  State() {
    GDBusInterfaceInfo* status = g_dbus_node_info_lookup_interface(node.get(), kStatus);
    for (GDBusPropertyInfo** property = status->properties; *property; ++property)
      values[(*property)->name].reset(g_variant_ref_sink(EmptyValue((*property)->signature)));
  }

  const GLibPtr<GDBusNodeInfo> node{g_dbus_node_info_new_for_xml(kInterfaces, nullptr)};

  std::mutex mutex;  // guards all below; announcing under it keeps the order of changes
  std::map<std::string, GLibPtr<GVariant>> values;
  std::shared_ptr<GDBusConnection> connection;  // null while not on the bus
  std::function<bool(const ProxyTest&)> tester;
  std::function<bool(uint32_t)> may_test = [](uint32_t) { return false; };

  std::mutex run_mutex;  // guards thread and presence
  std::unique_ptr<BusThread> thread;
  Presence presence;
  std::atomic<bool> stopping = false;
  std::atomic<Name> name = Name::kAsked;
  std::atomic<int> proxy_tests = 0;
};

State& GetState() {
  static auto* state = new State;
  return *state;
}

const char* ObjectPath() {
  return IsKivEdition() ? "/com/quillmere/streamer/KIV" : "/com/quillmere/streamer/Daemon";
}
const char* BusName() {
  return IsKivEdition() ? "com.quillmere.streamer.KIV" : "com.quillmere.streamer.Daemon";
}

GLibPtr<GVariant> Get(const char* property) {
  State& state = GetState();
  std::lock_guard lock(state.mutex);
  return GLibPtr<GVariant>(g_variant_ref(state.values.at(property).get()));
}

GVariant* OnGetProperty(GDBusConnection*, const char*, const char*, const char*,
                        const char* property, GError**, gpointer) {
  return Get(property).release();
}

void Set(const char* property, GVariant* floating) {
  GLibPtr<GVariant> value(g_variant_ref_sink(floating));
  State& state = GetState();
  std::lock_guard lock(state.mutex);
  GLibPtr<GVariant>& current = state.values.at(property);
  if (g_variant_equal(current.get(), value.get())) return;
  current = std::move(value);
  GLibPtr<char> text(g_variant_print(current.get(), FALSE));
  LogInfo(LOG_QMF, "[{}] {} -> {}", kTag, property, text.get());
  if (!state.connection) return;

  GVariantBuilder changed;
  g_variant_builder_init(&changed, G_VARIANT_TYPE("a{sv}"));
  g_variant_builder_add(&changed, "{sv}", property, current.get());
  g_dbus_connection_emit_signal(state.connection.get(), nullptr, ObjectPath(),
                                "org.freedesktop.DBus.Properties", "PropertiesChanged",
                                g_variant_new("(sa{sv}as)", kStatus, &changed, nullptr), nullptr);
}

void SetText(const char* property, const std::string& text) {
  // Only valid UTF-8 may go on the bus; names and messages come from outside.
  Set(property, g_variant_new_take_string(g_utf8_make_valid(text.data(), text.size())));
}

bool CallerMayTest(GDBusConnection* connection, const char* sender) {
  GLibPtr<GVariant> reply(g_dbus_connection_call_sync(
      connection, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
      "GetConnectionUnixUser", g_variant_new("(s)", sender), G_VARIANT_TYPE("(u)"),
      G_DBUS_CALL_FLAGS_NONE, 3000, nullptr, nullptr));
  if (!reply) return false;
  guint32 uid = 0;
  g_variant_get(reply.get(), "(u)", &uid);
  if (uid == 0) return true;
  State& state = GetState();
  std::unique_lock lock(state.mutex);
  auto may_test = state.may_test;
  lock.unlock();
  return may_test(uid);
}

void AnswerProxyTest(GDBusMethodInvocation* invocation) {
  GVariant* arguments = g_dbus_method_invocation_get_parameters(invocation);
  const char *scheme, *host, *user, *password;
  guint16 port;
  g_variant_get(arguments, "(&s&sq&s&s)", &scheme, &host, &port, &user, &password);
  ProxyTest test = {scheme, host, port, user, password};

  if (!CallerMayTest(g_dbus_method_invocation_get_connection(invocation),
                     g_dbus_method_invocation_get_sender(invocation))) {
    g_dbus_method_invocation_return_error(invocation, G_DBUS_ERROR, G_DBUS_ERROR_ACCESS_DENIED,
                                          "Only the user of the active session may test a proxy");
    return;
  }
  State& state = GetState();
  std::unique_lock lock(state.mutex);
  auto tester = state.tester;
  lock.unlock();
  bool works = false;
  try {
    works = tester && tester(test);
  } catch (const std::exception& error) {
    LogError(LOG_QMF, "[{}] Proxy test failed: {}", kTag, error.what());
  }
  g_dbus_method_invocation_return_value(invocation, g_variant_new("(b)", works));
}

void OnMethod(GDBusConnection*, const char*, const char*, const char*, const char*, GVariant*,
              GDBusMethodInvocation* invocation, gpointer) {
  // A test takes up to half a minute: not on the thread that serves all others.
  State& state = GetState();
  if (state.proxy_tests.fetch_add(1) >= kMostProxyTests) {
    --state.proxy_tests;
    g_dbus_method_invocation_return_error(invocation, G_DBUS_ERROR, G_DBUS_ERROR_LIMITS_EXCEEDED,
                                          "Too many proxy tests at a time");
    return;
  }
  std::thread([&state, invocation] {
    SetThreadName("ProxyTest");
    AnswerProxyTest(invocation);
    --state.proxy_tests;
  }).detach();
}

void OnNameAcquired(GDBusConnection*, const char*, gpointer) {
  GetState().name.exchange(Name::kOwned);
  GetState().name.notify_all();
}

/// Also when the name is another's from the beginning.
void OnNameLost(GDBusConnection*, const char* name, gpointer) {
  State& state = GetState();
  const Name before = state.name.exchange(Name::kLost);
  state.name.notify_all();
  if (state.stopping || before != Name::kOwned) return;
  LogError(LOG_QMF, "[{}] Lost the name {}, ending", kTag, name);
  EndProcess(SIGINT);
}

bool Appear(Presence& presence) {
  presence.connection = ConnectBus(IsKivEdition() ? G_BUS_TYPE_SESSION : G_BUS_TYPE_SYSTEM);
  if (!presence.connection) return false;
  const GDBusInterfaceVTable table = {OnMethod, OnGetProperty, nullptr, {}};
  for (GDBusInterfaceInfo** interface = GetState().node->interfaces; *interface; ++interface) {
    GLibError error;
    guint id = g_dbus_connection_register_object(presence.connection.get(), ObjectPath(),
                                                 *interface, &table, nullptr, nullptr, error.out());
    if (!id) {
      LogError(LOG_QMF, "[{}] Cannot export {}: {}", kTag, (*interface)->name, error.message());
      return false;
    }
    presence.objects.push_back(id);
  }
  GetState().name = Name::kAsked;
  presence.name = g_bus_own_name_on_connection(presence.connection.get(), BusName(),
                                               G_BUS_NAME_OWNER_FLAGS_DO_NOT_QUEUE, OnNameAcquired,
                                               OnNameLost, nullptr, nullptr);
  return true;
}

void Disappear(Presence& presence) {
  if (presence.name) g_bus_unown_name(presence.name);
  for (guint id : presence.objects)
    g_dbus_connection_unregister_object(presence.connection.get(), id);
  if (presence.connection)
    g_dbus_connection_close_sync(presence.connection.get(), nullptr, nullptr);
  presence = Presence();
}

}  // namespace

bool Start() {
  State& state = GetState();
  std::lock_guard run_lock(state.run_mutex);
  if (state.thread) return true;
  state.stopping = false;
  auto thread = std::make_unique<BusThread>();
  bool there = false;
  thread->Run([&] {
    there = Appear(state.presence);
    if (there)
      NetworkManagerClient::Instance().Start();
    else
      Disappear(state.presence);
  });
  if (!there) return false;
  state.name.wait(Name::kAsked);  // the end of the connection answers too
  if (state.name != Name::kOwned) {
    LogError(LOG_QMF, "[{}] Another instance has the name {}", kTag, BusName());
    thread->Run([&] {
      NetworkManagerClient::Instance().Stop();
      Disappear(state.presence);
    });
    return false;
  }
  state.thread = std::move(thread);
  std::lock_guard lock(state.mutex);
  state.connection.reset(G_DBUS_CONNECTION(g_object_ref(state.presence.connection.get())),
                         GLibDeleter());
  return true;
}

void Stop() {
  State& state = GetState();
  std::lock_guard run_lock(state.run_mutex);
  if (!state.thread) return;
  state.stopping = true;
  {
    std::lock_guard lock(state.mutex);
    state.connection.reset();
  }
  state.thread->Run([&] {
    NetworkManagerClient::Instance().Stop();
    Disappear(state.presence);
  });
  state.thread.reset();
}

void SetBackendConnected(bool connected) {
  Set("BackendConnected", g_variant_new_boolean(connected));
}
void SetRelayConnected(bool connected) { Set("RelayConnected", g_variant_new_boolean(connected)); }
bool GetBackendConnected() { return g_variant_get_boolean(Get("BackendConnected").get()); }
bool GetRelayConnected() { return g_variant_get_boolean(Get("RelayConnected").get()); }

void SetTeamName(const std::string& name) { SetText("TeamName", name); }
void SetTeamOwner(const std::string& owner) { SetText("TeamOwner", owner); }
std::string GetTeamName() { return g_variant_get_string(Get("TeamName").get(), nullptr); }
std::string GetTeamOwner() { return g_variant_get_string(Get("TeamOwner").get(), nullptr); }

void SetRemoteSessionClients(const std::vector<std::string>& clients) {
  GVariantBuilder list;
  g_variant_builder_init(&list, G_VARIANT_TYPE("as"));
  for (const std::string& client : clients)
    g_variant_builder_add_value(
        &list, g_variant_new_take_string(g_utf8_make_valid(client.data(), client.size())));
  Set("RemoteSessionClients", g_variant_builder_end(&list));
}
void SetRemoteSessionIds(const std::vector<int64_t>& ids) {
  Set("RemoteSessionIds",
      g_variant_new_fixed_array(G_VARIANT_TYPE_INT64, ids.data(), ids.size(), sizeof(int64_t)));
}
void SetCommandSessionClient(const std::string& client) { SetText("CommandSessionClient", client); }
void SetCommandSessionId(const std::string& id) { SetText("CommandSessionId", id); }
void SetFileSessionClient(const std::string& client) { SetText("FileSessionClient", client); }
void SetFileSessionId(const std::string& id) { SetText("FileSessionId", id); }
void SetChatSessionClient(const std::string& client) { SetText("ChatSessionClient", client); }
void SetChatSessionId(const std::string& id) { SetText("ChatSessionId", id); }
void SetNotification(const std::string& text) { SetText("Notification", text); }
std::string GetNotification() { return g_variant_get_string(Get("Notification").get(), nullptr); }

void SetProxyTester(std::function<bool(const ProxyTest&)> tester) {
  State& state = GetState();
  std::lock_guard lock(state.mutex);
  state.tester = std::move(tester);
}
void SetProxyTestUser(std::function<bool(uint32_t uid)> allowed) {
  State& state = GetState();
  std::lock_guard lock(state.mutex);
  state.may_test = std::move(allowed);
}

}  // namespace DBus::Service
