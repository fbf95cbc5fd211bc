#pragma once

#include <gio/gio.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/owned.h"
#include "dbus/glib_pointers.h"

/// The service's status as it publishes it on the bus, see dbus/service.h. Kept up to date by the
/// GLib main loop; empty while the service isn't on the bus.
class StatusProxy {
 public:
  /// Calls `changed` with the name of each property that has a new value. Null, with a message in
  /// the log, when the bus can't be reached.
  static std::unique_ptr<StatusProxy> Create(bool on_demand,
                                             std::function<void(const std::string&)> changed);

  bool GetFlag(const char* property) const;
  std::string GetText(const char* property) const;
  std::vector<std::string> GetTexts(const char* property) const;
  std::vector<int64_t> GetNumbers(const char* property) const;

 private:
  /// Null unless there is one of that type.
  GLibPtr<GVariant> Get(const char* property, const char* type) const;

  Owned<GDBusProxy, g_object_unref> proxy_;
  std::function<void(const std::string&)> changed_;
};
