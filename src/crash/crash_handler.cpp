#include "crash/crash_handler.h"

#include <client/linux/handler/exception_handler.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <system_error>

namespace {

// Runs in the crashed process: no allocation, no lock, system calls only.
bool ReportDump(const google_breakpad::MinidumpDescriptor& dump, void*, bool written) {
  const auto say = [](const char* text) {
    [[maybe_unused]] ssize_t ignored = write(STDERR_FILENO, text, strlen(text));
  };
  say(written ? "Crashed, minidump written: " : "Crashed, minidump failed: ");
  say(dump.path());
  say("\n");
  return written;
}

}  // namespace

bool InstallCrashHandler(const std::string& dump_dir) {
  std::error_code error;
  std::filesystem::create_directories(dump_dir, error);
  if (!std::filesystem::is_directory(dump_dir, error)) return false;
  // Never destroyed: it also serves the destructors of static objects.
  static auto* handler =
      new google_breakpad::ExceptionHandler(google_breakpad::MinidumpDescriptor(dump_dir), nullptr,
                                            ReportDump, nullptr, /*install_handler=*/true, -1);
  return handler != nullptr;
}
