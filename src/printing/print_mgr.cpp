#include "printing/print_mgr.h"

#include <unistd.h>

#include <filesystem>
#include <thread>

#include "base/byte_reader.h"
#include "base/identity.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/text.h"
#include "base/unique_fd.h"
#include "desktop/active_session_monitor.h"

namespace fs = std::filesystem;

namespace {

constexpr char kTag[] = "PrintMgr";
constexpr size_t kHeaderSize = 84;
constexpr auto kPause = std::chrono::milliseconds(50);
constexpr char kAlphabet[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

std::string Header(uint32_t length) {
  std::string bytes = ItemHeader(ITEM_PRINT, length + static_cast<uint32_t>(kItemHeaderSize));
  bytes.append("1.0", 4);
  bytes.append(8, '\0');
  PutLe(bytes, 1, 4);
  PutLe(bytes, length, 4);
  return bytes;
}

/// Writes the document as an item into an empty file. Only the desktop user's own is taken: the
/// folder is his, and this service may read everybody's files.
bool WritePackage(const std::string& pdf, int fd) {
  if (lseek(fd, kHeaderSize, SEEK_SET) < 0 ||
      !AppendPlainFile(pdf, fd, Systemd::ActiveSessionMonitor::Instance().ActiveUid()))
    return false;
  const off_t end = lseek(fd, 0, SEEK_CUR);
  const std::string header = Header(static_cast<uint32_t>(end - kHeaderSize + 1));
  return write(fd, "", 1) == 1 &&
         pwrite(fd, header.data(), header.size(), 0) == static_cast<ssize_t>(header.size());
}

}  // namespace

CPrintMgr::CPrintMgr(const SessionContext& context, std::shared_ptr<PrinterJob> printer)
    : printer_(std::move(printer)),
      session_(context.env->session_),
      items_(context.data->items()) {}

bool CPrintMgr::Start() {
  printer_->Add(shared_from_this());
  return true;
}

void CPrintMgr::Stop() {
  enabled_ = false;
  printer_->Remove(*this);
}

void CPrintMgr::SetRemotePrintEnabled(bool enabled) {
  enabled_ = enabled;
  printer_->PostCheck(false);
}

void CPrintMgr::PrinterJobCompleted(const std::string& path) {
  const bool sent = SendPrintFile(path);
  if (!IsCloudServerID245()) return;
  session_->PostRemotePrintLog({.result = sent ? 1 : 2, .name = fs::path(path).filename()});
}

bool CPrintMgr::SendPrintFile(const std::string& path) {
  LogInfo(LOG_QMF, "[{}] Send printer file, file path: {}", kTag, path);
  int raw_fd = -1;
  const std::string draft = CreateRuntimeTmpFile("PNT.DAT", "", &raw_fd);
  const UniqueFd fd(raw_fd);
  if (!fd) {
    LogError(LOG_QMF, "[{}] CreateRuntimeTmpFile() failed", kTag);
    return false;
  }
  const std::string name = "PNT" + RandomString(6, kAlphabet);
  const std::string package = GetRuntimePath() + "/" + name;
  if (!WritePackage(path, fd.get()) || rename(draft.c_str(), package.c_str()) != 0) {
    LogError(LOG_QMF, "[{}] Failed to write pdf content", kTag);
    unlink(draft.c_str());
    return false;
  }
  items_->announce_print(name);
  items_->push(package, nullptr);
  std::this_thread::sleep_for(kPause);  // the viewer takes the next item for this name
  return true;
}
