#include "base/base_obj.h"

#include <algorithm>
#include <boost/container/small_vector.hpp>

#include "base/obj_mgr.h"

namespace {
constexpr size_t kQueueLimit = 256;
}

CBaseObj::CBaseObj(CBaseObj* parent) { id_ = CObjMgr::Instance().Add(this, parent); }

CBaseObj::~CBaseObj() { CObjMgr::Instance().Remove(this); }

void CBaseObj::PostEvent(ObjEvent* event, bool async) {
  if (!async) {
    HandleEvent(event);
    return;
  }
  std::lock_guard lock(queue_mutex_);
  const auto queued = std::find_if(queue_.begin(), queue_.end(), [event](const ObjEvent& other) {
    return event->latest && other.type == event->type;
  });
  if (queued != queue_.end()) {
    *queued = *event;
    return;
  }
  if (queue_.size() >= kQueueLimit) queue_.pop_front();
  queue_.push_back(*event);
  has_events_ = true;
}

bool CBaseObj::ProcessEvent() {
  ObjEvent event;
  {
    std::lock_guard lock(queue_mutex_);
    if (queue_.empty()) return false;
    event = queue_.front();
    queue_.pop_front();
    has_events_ = !queue_.empty();
  }
  HandleEvent(&event);
  return true;
}

void CBaseObj::HandleEvent(const ObjEvent*) {}

void CBaseObj::Connect(const char* signal, CBaseObj* receiver) {
  if (!receiver) return;
  auto& manager = CObjMgr::Instance();
  std::lock_guard lock(manager.mutex_);
  std::erase_if(links_,
                [&](const Link& link) { return !manager.objects_.contains(link.receiver); });
  bool linked = std::any_of(links_.begin(), links_.end(), [&](const Link& link) {
    return link.receiver == receiver->id_ && link.signal == signal;
  });
  if (!linked) links_.insert(links_.begin(), {signal, receiver->id_});
}

void CBaseObj::SendSignal(const char* signal, ObjEvent* event, bool async) {
  // Room for the usual few receivers, so that a frame on its way costs no allocation.
  boost::container::small_vector<CObjMgr::Target, 4> targets;
  bool to_parent = false;
  {
    auto& manager = CObjMgr::Instance();
    std::lock_guard lock(manager.mutex_);
    for (const Link& link : links_) {
      if (link.signal != signal) continue;
      if (auto target = manager.FindLocked(link.receiver); target.object)
        targets.push_back(std::move(target));
    }
    if (targets.empty()) {
      if (auto parent = manager.FindLocked(parent_); parent.object) {
        targets.push_back(std::move(parent));
        to_parent = true;
      }
    }
  }
  if (to_parent && event->data == 0) async = true;
  for (const auto& target : targets) target.object->PostEvent(event, async);
}

void CBaseObj::SendToChildren(ObjEvent* event, bool async) {
  std::vector<CObjMgr::Target> targets;
  {
    auto& manager = CObjMgr::Instance();
    std::lock_guard lock(manager.mutex_);
    for (uint64_t child : children_)
      if (auto target = manager.FindLocked(child); target.object)
        targets.push_back(std::move(target));
  }
  for (const auto& target : targets) target.object->PostEvent(event, async);
}

void CBaseObj::SetOwnThread(bool own) { own_thread_ = own; }
