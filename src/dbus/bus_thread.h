#pragma once

#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <thread>

#include "dbus/glib_pointers.h"

namespace DBus {

/// The thread "DBus" with its own main context, on which everything that comes from a bus
/// is handled.
class BusThread {
 public:
  BusThread();
  ~BusThread();
  BusThread(const BusThread&) = delete;
  BusThread& operator=(const BusThread&) = delete;

  /// Runs the job on the thread and waits for it.
  void Run(const std::function<void()>& job);

 private:
  void RunNext();

  std::mutex mutex_;  // guards jobs_
  std::deque<std::packaged_task<void()>> jobs_;
  GLibPtr<GMainContext> context_;
  GLibPtr<GMainLoop> loop_;
  std::thread thread_;
};

/// A private connection to the system or session bus; null, with the reason in the log,
/// when the bus cannot be reached.
GLibPtr<GDBusConnection> ConnectBus(GBusType bus);

}  // namespace DBus
