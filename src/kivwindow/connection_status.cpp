#include "kivwindow/connection_status.h"

#include "gui/translate.h"

ConnectionStatus Describe(const Situation& now) {
  using Status = MainWindow::Status;
  const bool ready = now.connected && now.has_code;
  const bool given_up = !now.connected && now.late && now.refusal.empty();
  const bool waiting = !ready && !given_up;
  if (now.accessed)
    return {Status::kBeingAccessed, Translate("This computer is being accessed now"), waiting};
  if (!now.refusal.empty()) return {Status::kOff, now.refusal, waiting};
  if (given_up)
    return {Status::kOff,
            Translate(
                "Failed to connect to Quillmere servers.\nPlease check your network connection.")};
  if (ready) return {Status::kReady, Translate("Ready for connection")};
  return {Status::kReady, Translate("Connecting to Quillmere servers..."), waiting};
}
