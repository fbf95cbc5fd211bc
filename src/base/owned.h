#pragma once

#include <memory>

template <auto release>
struct ReleaseWith {
  void operator()(auto* object) const { release(object); }
};

/// Owns what a C library hands out; `release` is the library's function that takes it back.
template <typename T, auto release>
using Owned = std::unique_ptr<T, ReleaseWith<release>>;
