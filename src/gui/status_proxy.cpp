#include "gui/status_proxy.h"

#include "gui/signals.h"

std::unique_ptr<StatusProxy> StatusProxy::Create(bool on_demand,
                                                 std::function<void(const std::string&)> changed) {
  GLibError error;
  GDBusProxy* proxy = g_dbus_proxy_new_for_bus_sync(
      on_demand ? G_BUS_TYPE_SESSION : G_BUS_TYPE_SYSTEM,
      static_cast<GDBusProxyFlags>(G_DBUS_PROXY_FLAGS_DO_NOT_AUTO_START |
                                   G_DBUS_PROXY_FLAGS_DO_NOT_AUTO_START_AT_CONSTRUCTION),
      nullptr, on_demand ? "com.quillmere.streamer.KIV" : "com.quillmere.streamer.Daemon",
      on_demand ? "/com/quillmere/streamer/KIV" : "/com/quillmere/streamer/Daemon",
      "com.quillmere.streamer.Status", nullptr, error.out());
  if (!proxy) {
    g_warning("g_dbus_proxy_new_for_bus_sync() failed: %s", error.message());
    g_warning("Error: Failed to connect streamer on D-Bus");
    return nullptr;
  }
  auto status = std::make_unique<StatusProxy>();
  status->proxy_.reset(proxy);
  status->changed_ = std::move(changed);
  On(proxy, "g-properties-changed",
     [status = status.get()](GDBusProxy*, GVariant* values, const char* const*) {
       GVariantIter iterator;
       g_variant_iter_init(&iterator, values);
       const char* name = nullptr;
       while (g_variant_iter_next(&iterator, "{&sv}", &name, nullptr)) {
         g_debug("[D-Bus] Property %s changed", name);
         status->changed_(name);
       }
     });
  return status;
}

GLibPtr<GVariant> StatusProxy::Get(const char* property, const char* type) const {
  GLibPtr<GVariant> value(g_dbus_proxy_get_cached_property(proxy_.get(), property));
  if (value && !g_variant_is_of_type(value.get(), G_VARIANT_TYPE(type))) value.reset();
  return value;
}

bool StatusProxy::GetFlag(const char* property) const {
  const auto value = Get(property, "b");
  return value && g_variant_get_boolean(value.get());
}

std::string StatusProxy::GetText(const char* property) const {
  const auto value = Get(property, "s");
  return value ? g_variant_get_string(value.get(), nullptr) : "";
}

std::vector<std::string> StatusProxy::GetTexts(const char* property) const {
  const auto value = Get(property, "as");
  std::vector<std::string> texts;
  for (size_t i = 0; value && i < g_variant_n_children(value.get()); ++i) {
    const GLibPtr<GVariant> text(g_variant_get_child_value(value.get(), i));
    texts.emplace_back(g_variant_get_string(text.get(), nullptr));
  }
  return texts;
}

std::vector<int64_t> StatusProxy::GetNumbers(const char* property) const {
  const auto value = Get(property, "ax");
  gsize count = 0;
  const auto* numbers = value ? static_cast<const int64_t*>(
                                    g_variant_get_fixed_array(value.get(), &count, sizeof(int64_t)))
                              : nullptr;
  return {numbers, numbers + count};
}
