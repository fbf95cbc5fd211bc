#include "base/obj_mgr.h"

#include <exception>
#include <thread>

#include "base/base_obj.h"
#include "base/base_thread.h"
#include "base/logger.h"

namespace {

constexpr char kTag[] = "ObjMgr";

/// An object in its constructor, or one that no shared_ptr ever owned, has no owner at
/// all; one whose owners are gone still knows that it had some.
bool NeverShared(const std::weak_ptr<SharedObject>& self) {
  std::weak_ptr<SharedObject> none;
  return !self.owner_before(none) && !none.owner_before(self);
}

}  // namespace

CObjMgr& CObjMgr::Instance() {
  static CObjMgr* manager = new CObjMgr;
  return *manager;
}

CObjMgr::CObjMgr() {
  std::thread([this] { Dispatch(); }).detach();
}

bool CObjMgr::Stop(std::chrono::milliseconds limit) {
  std::unique_lock lock(mutex_);
  stopping_ = true;
  changed_.notify_all();
  return changed_.wait_for(lock, limit, [this] { return !running_; });
}

void CObjMgr::SetPassInterval(std::chrono::milliseconds interval) {
  std::lock_guard lock(mutex_);
  interval_ = interval;
  changed_.notify_all();
}

uint64_t CObjMgr::Add(CBaseObj* object, CBaseObj* parent) {
  std::lock_guard lock(mutex_);
  uint64_t id = ++last_id_;
  objects_.emplace(id, Entry{object, object});
  if (parent) {
    object->parent_ = parent->id_;
    parent->children_.push_back(id);
  }
  return id;
}

void CObjMgr::Remove(CBaseObj* object) {
  std::lock_guard lock(mutex_);
  objects_.erase(object->id_);
  if (auto parent = objects_.find(object->parent_); parent != objects_.end())
    std::erase(parent->second.object->children_, object->id_);
}

CObjMgr::Target CObjMgr::Find(uint64_t id) {
  std::lock_guard lock(mutex_);
  return FindLocked(id);
}

CObjMgr::Target CObjMgr::FindLocked(uint64_t id) {
  auto found = objects_.find(id);
  if (found == objects_.end()) return {};
  auto self = found->second.owned->weak_from_this();
  auto keep = self.lock();
  if (!keep && !NeverShared(self)) return {};
  return {found->second.object, std::move(keep)};
}

void CObjMgr::Dispatch() {
  SetThreadName("ObjMgr");
  std::unique_lock lock(mutex_);
  while (!stopping_) {
    lock.unlock();
    RunPass();
    lock.lock();
    auto interval = interval_;
    changed_.wait_for(lock, interval, [&] { return stopping_ || interval_ != interval; });
  }
  running_ = false;
  changed_.notify_all();
}

void CObjMgr::RunPass() {
  due_.clear();
  {
    std::lock_guard lock(mutex_);
    for (const auto& [id, entry] : objects_)
      if (entry.object->has_events_ && !entry.object->own_thread_) due_.push_back(id);
  }
  for (uint64_t id : due_) {
    try {
      if (Target target = Find(id); target.object) target.object->ProcessEvent();
    } catch (const std::exception& e) {
      LogError(LOG_OBJ, "[{}] Exception in an event handler: {}", kTag, e.what());
    } catch (...) {
      LogError(LOG_OBJ, "[{}] Unknown exception in an event handler", kTag);
    }
  }
}
