#pragma once

#include <memory>

/// Common root of objects that other threads may still be using when their
/// owner lets go of them. CBaseObj and CBaseThread derive from it virtually, so
/// a class may be both and still have one owner count.
class SharedObject : public std::enable_shared_from_this<SharedObject> {
 public:
  virtual ~SharedObject() = default;

 protected:
  SharedObject() = default;
  SharedObject(const SharedObject&) = delete;
  SharedObject& operator=(const SharedObject&) = delete;
};
