#pragma once

#include <atomic>

/// Set by the first signal that asks the service to end, and never cleared again. Waits
/// and retries end when they see it.
inline std::atomic<bool> g_QuitRequested = false;
