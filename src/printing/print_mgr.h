#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "printing/printer_job.h"
#include "session/session_parts.h"

/// Sends what is printed on this host to one session's viewer, once its permissions allow that.
///
/// Each document travels as an item file of its own:
///
///   item header, its length: 64 + what follows the last number
///   | "1.0" and NUL | 0 (8 bytes) | 1 (u32 LE) | length of the PDF + 1 (u32 LE) | PDF | NUL
class CPrintMgr : public SessionPrinter,
                  public PrintReceiver,
                  public std::enable_shared_from_this<CPrintMgr> {
 public:
  CPrintMgr(const SessionContext& context, std::shared_ptr<PrinterJob> printer);

  bool Start() override;
  void Stop() override;
  void SetRemotePrintEnabled(bool enabled) override;

  bool enabled() const override { return enabled_; }
  void PrinterJobCompleted(const std::string& path) override;

 private:
  /// False when the document could not be read, or there is no room for it.
  bool SendPrintFile(const std::string& path);

  const std::shared_ptr<PrinterJob> printer_;
  const std::shared_ptr<Session> session_;
  const std::shared_ptr<ItemChannel> items_;
  std::atomic<bool> enabled_ = false;
};
