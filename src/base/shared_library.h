#pragma once

#include <dlfcn.h>

#include <initializer_list>
#include <string>
#include <type_traits>
#include <utility>

/// A library that is loaded at run time, where there is one.
class SharedLibrary {
 public:
  SharedLibrary() = default;
  ~SharedLibrary() {
    if (handle_) dlclose(handle_);
  }
  SharedLibrary(SharedLibrary&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
  SharedLibrary& operator=(SharedLibrary&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }

  /// The first of the names that there is.
  bool Open(std::initializer_list<std::string> names) {
    for (const std::string& name : names)
      if (!handle_) handle_ = dlopen(name.c_str(), RTLD_LAZY);
    return handle_ != nullptr;
  }

  template <typename Function>
  bool Find(const char* name, Function** function) const {
    static_assert(std::is_function_v<Function>);
    *function = handle_ ? reinterpret_cast<Function*>(dlsym(handle_, name)) : nullptr;
    return *function != nullptr;
  }

  /// What went wrong last on this thread.
  static std::string Error() {
    const char* error = dlerror();
    return error ? error : "";
  }

 private:
  void* handle_ = nullptr;
};
