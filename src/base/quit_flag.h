#pragma once

#include <unistd.h>

#include <atomic>
#include <csignal>

/// Set by the first signal that asks the service to end, and never cleared again. Waits
/// and retries end when they see it.
inline std::atomic<bool> g_QuitRequested = false;

/// Has this process end in good order; whoever started it starts it again. Nothing when it is
/// ending already, since a second signal would kill it.
inline void EndProcess(int signal = SIGTERM) {
  if (!g_QuitRequested) kill(getpid(), signal);
}
