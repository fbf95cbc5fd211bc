#include "base/job_threads.h"

#include <future>
#include <utility>
#include <vector>

#include "base/base_thread.h"

namespace {

class JobThread : public CBaseThread {
 public:
  JobThread(const char* name, std::function<void()> job) : name_(name), job_(std::move(job)) {}
  ~JobThread() override { Join(0); }

 private:
  void Run() override {
    SetThreadName(name_);
    std::exchange(job_, nullptr)();
  }

  const char* const name_;
  std::function<void()> job_;
};

}  // namespace

JobThreads::~JobThreads() { Stop(); }

void JobThreads::Start(std::function<void()> job) {
  auto thread = std::make_shared<JobThread>(name_, std::move(job));
  thread->Init(0);
  std::lock_guard lock(mutex_);
  if (stopped_) return;
  threads_.remove_if([](const auto& old) { return !old->running(); });
  if (thread->Start() == 0) threads_.push_back(std::move(thread));
}

bool JobThreads::Stop() {
  std::list<std::shared_ptr<CBaseThread>> threads;
  {
    std::lock_guard lock(mutex_);
    stopped_ = true;
    threads.swap(threads_);
  }
  std::vector<std::future<int>> joins;  // all at once: each may take seconds
  for (const auto& thread : threads)
    joins.push_back(std::async([thread] { return thread->Join(0); }));
  bool ended = true;
  for (auto& join : joins) ended &= join.get() == 0;
  return ended;
}
