#pragma once

#include <boost/asio/io_context.hpp>
#include <memory>
#include <string>

/// A pool of threads around one io_context. The threads are named "{name}_{index}";
/// an exception that leaves a handler is logged and the thread goes on.
///
/// Held by shared pointers. The last one should not be released on a pool thread;
/// if it is, that thread is detached instead of joined.
class BoostAsio {
 public:
  BoostAsio(std::string name, int threads);
  /// ForceStop(5), then Join.
  ~BoostAsio();

  boost::asio::io_context& context();
  bool stopped() const;

  /// Lets the pool run out of work for up to `seconds` (0: not at all), then stops it.
  /// Handlers still queued are destroyed without running.
  void ForceStop(int seconds);
  void Join();
  /// Joins the threads when all end within `timeout` milliseconds; false otherwise.
  bool JoinFor(int timeout);

 private:
  struct State;
  std::shared_ptr<State> state_;
};

/// The service's shared pool of 4 threads. main creates it before anything else and
/// resets it last; users copy the pointer. Stopping it starts the shutdown.
extern std::shared_ptr<BoostAsio> GLOBAL_ASIO;
