#include "base/boost_asio.h"

#include <boost/asio/executor_work_guard.hpp>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "base/base_thread.h"
#include "base/logger.h"

using std::chrono::milliseconds;

namespace {
constexpr char kTag[] = "BoostAsio";
constexpr milliseconds kPollInterval{10};
}  // namespace

std::shared_ptr<BoostAsio> GLOBAL_ASIO;

/// Shared with the pool's threads, so that the last pool reference may be released on
/// one.
struct BoostAsio::State {
  std::string name;
  boost::asio::io_context context;

  std::mutex mutex;  // guards all below
  std::condition_variable thread_ended;
  std::optional<boost::asio::executor_work_guard<boost::asio::io_context::executor_type>> work{
      context.get_executor()};
  std::vector<std::thread> threads;
  int running = 0;

  void Run() {
    for (;;) {
      try {
        context.run();
        break;
      } catch (const std::exception& e) {
        LogError(LOG_QMF, "[{}] [{}] Exception: {}", kTag, name, e.what());
      } catch (...) {
        LogError(LOG_QMF, "[{}] [{}] Unknown exception", kTag, name);
      }
    }
    std::lock_guard lock(mutex);
    --running;
    thread_ended.notify_all();
  }
};

BoostAsio::BoostAsio(std::string name, int threads) : state_(std::make_shared<State>()) {
  state_->name = std::move(name);
  std::lock_guard lock(state_->mutex);
  for (int i = 0; i < threads; ++i) {
    state_->threads.emplace_back([state = state_, i] {
      SetThreadName(fmt::format("{}_{}", state->name, i).c_str());
      state->Run();
    });
    ++state_->running;
  }
}

BoostAsio::~BoostAsio() {
  ForceStop(5);
  Join();
}

boost::asio::io_context& BoostAsio::context() { return state_->context; }
bool BoostAsio::stopped() const { return state_->context.stopped(); }

void BoostAsio::ForceStop(int seconds) {
  {
    std::lock_guard lock(state_->mutex);
    state_->work.reset();
  }
  auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
  while (!stopped() && std::chrono::steady_clock::now() < deadline)
    std::this_thread::sleep_for(kPollInterval);
  if (stopped()) return;
  LogInfo(LOG_QMF, "[{}] [{}][{}] Force stop", kTag, state_->name, seconds);
  state_->context.stop();
}

void BoostAsio::Join() {
  std::vector<std::thread> threads;
  {
    std::lock_guard lock(state_->mutex);
    threads.swap(state_->threads);
  }
  if (threads.empty()) return;
  for (std::thread& thread : threads) {
    if (thread.get_id() == std::this_thread::get_id())
      thread.detach();
    else
      thread.join();
  }
  LogDebug(LOG_QMF, "[{}] [{}][{}] Threads joined", kTag, state_->name, threads.size());
}

bool BoostAsio::JoinFor(int timeout) {
  {
    std::unique_lock lock(state_->mutex);
    if (!state_->thread_ended.wait_for(lock, milliseconds(timeout),
                                       [this] { return state_->running == 0; }))
      return false;
  }
  Join();
  return true;
}
