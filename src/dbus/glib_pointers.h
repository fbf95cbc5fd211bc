#pragma once

#include <gio/gio.h>

#include <memory>

struct GLibDeleter {
  void operator()(GDBusConnection* p) const { g_object_unref(p); }
  void operator()(GMainContext* p) const { g_main_context_unref(p); }
  void operator()(GMainLoop* p) const { g_main_loop_unref(p); }
  void operator()(GVariant* p) const { g_variant_unref(p); }
  void operator()(GDBusNodeInfo* p) const { g_dbus_node_info_unref(p); }
  void operator()(GError* p) const { g_error_free(p); }
  void operator()(char* p) const { g_free(p); }
};
template <typename T>
using GLibPtr = std::unique_ptr<T, GLibDeleter>;

/// Receives the error of a GLib call: `GLibError error; f(..., error.out())`.
class GLibError {
 public:
  ~GLibError() { g_clear_error(&error_); }
  GError** out() { return &error_; }
  const char* message() const { return error_ ? error_->message : ""; }

 private:
  GError* error_ = nullptr;
};
