#include "dbus/bus_thread.h"

#include "base/base_thread.h"
#include "base/logger.h"

namespace DBus {

BusThread::BusThread()
    : context_(g_main_context_new()), loop_(g_main_loop_new(context_.get(), FALSE)) {
  thread_ = std::thread([this] {
    SetThreadName("DBus");
    g_main_context_push_thread_default(context_.get());
    g_main_loop_run(loop_.get());
    // What closing the connections has left to do.
    while (g_main_context_iteration(context_.get(), FALSE)) {
    }
    g_main_context_pop_thread_default(context_.get());
  });
}

BusThread::~BusThread() {
  Run([this] { g_main_loop_quit(loop_.get()); });
  thread_.join();
}

void BusThread::Run(const std::function<void()>& job) {
  std::packaged_task<void()> task(job);
  auto done = task.get_future();
  {
    std::lock_guard lock(mutex_);
    jobs_.push_back(std::move(task));
  }
  // A source, since g_main_context_invoke may run the job on the calling thread.
  GSource* source = g_idle_source_new();
  g_source_set_callback(
      source,
      [](gpointer data) -> gboolean {
        static_cast<BusThread*>(data)->RunNext();
        return G_SOURCE_REMOVE;
      },
      this, nullptr);
  g_source_attach(source, context_.get());
  g_source_unref(source);
  done.get();
}

void BusThread::RunNext() {
  std::unique_lock lock(mutex_);
  std::packaged_task<void()> task = std::move(jobs_.front());
  jobs_.pop_front();
  lock.unlock();
  task();
}

GLibPtr<GDBusConnection> ConnectBus(GBusType bus) {
  GLibError error;
  GLibPtr<char> address(g_dbus_address_get_for_bus_sync(bus, nullptr, error.out()));
  GLibPtr<GDBusConnection> connection;
  if (address) {
    auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                      G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    connection.reset(g_dbus_connection_new_for_address_sync(address.get(), flags, nullptr, nullptr,
                                                            error.out()));
  }
  if (!connection)
    LogError(LOG_QMF, "[DBus] No connection to the {} bus: {}",
             bus == G_BUS_TYPE_SYSTEM ? "system" : "session", error.message());
  return connection;
}

}  // namespace DBus
