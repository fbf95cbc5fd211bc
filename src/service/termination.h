#pragma once

#include <chrono>

/// The orderly end of the service.
///
/// SIGINT and SIGTERM only leave a note for the thread "Signals". The first one sets
/// g_QuitRequested and stops GLOBAL_ASIO, upon which main shuts everything down; the next
/// one kills the process. When the shutdown takes too long, the process ends without the
/// rest of it, still with status 0.
namespace Termination {

/// Installs the handlers; SIGPIPE is ignored from now on.
void Watch();
/// Blocks until the first signal was dealt with.
void Wait();
/// Ends the watching; the signals then have their usual effect.
void Finish();

/// Removes what the service left in its runtime directory, except for an update that is
/// being installed.
void CleanRuntimeDir();
/// Ends the process at once, with whole logs, and the commands that it is running.
[[noreturn]] void ExitNow(int status);

}  // namespace Termination
