#pragma once

#include <gio/gio.h>

#include "base/process.h"

/// A system bus of the test's own.
///
/// It must exist before the test's threads: a process is forked for it, whose end would wait for
/// ever for a lock that one of them holds in that moment.
class TestBus {
 public:
  TestBus() {
    g_test_dbus_up(bus_);
    SetProcessEnv("DBUS_SYSTEM_BUS_ADDRESS", g_test_dbus_get_bus_address(bus_));
  }
  ~TestBus() {
    g_test_dbus_stop(bus_);
    g_object_unref(bus_);
  }
  TestBus(const TestBus&) = delete;
  TestBus& operator=(const TestBus&) = delete;

 private:
  GTestDBus* const bus_ = g_test_dbus_new(G_TEST_DBUS_NONE);
};
