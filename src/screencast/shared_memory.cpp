#include "screencast/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <bit>
#include <cerrno>
#include <vector>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/text.h"

namespace {

constexpr char kTag[] = "SharedMemory";

std::string Prefix() { return IsKivEdition() ? "/quillmere_kiv_" : "/quillmere_"; }

}  // namespace

SharedMemory::SharedMemory(const std::string& name, uid_t owner)
    : fd_(shm_open(name.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK, 0)) {
  struct stat status = {};
  if (!fd_) return;  // not there yet, as a rule
  if (fstat(fd_.get(), &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == owner) {
    LogInfo(LOG_OBJ, "[{}] shm_open({}) succeeded, fd_ = {}", kTag, name, fd_.get());
    return;
  }
  LogError(LOG_OBJ, "[{}] {} is of user {}", kTag, name, status.st_uid);
  fd_.reset();
}

bool SharedMemory::IsCurrent() const {
  struct stat status = {};
  return fd_ && fstat(fd_.get(), &status) == 0 && status.st_nlink > 0;
}

bool SharedMemory::Read(uint64_t offset, void* data, size_t size) const {
  auto* next = static_cast<char*>(data);
  while (size > 0) {
    const ssize_t count = pread(fd_.get(), next, size, static_cast<off_t>(offset));
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    next += count;
    offset += static_cast<size_t>(count);
    size -= static_cast<size_t>(count);
  }
  return true;
}

bool SharedMemory::RemoveStale() {
  constexpr char kCommand[] = "rm -f /dev/shm/quillmere* 2>&1";
  std::vector<std::string> output;
  const int status = System(kCommand, &output);
  LogInfo(LOG_OBJ, "[{}] \"{}\" => {}", kTag, kCommand, status);
  if (status != 0)
    for (const std::string& line : output) LogError(LOG_OBJ, "[{}] {}", kTag, line);
  return status == 0;
}

std::optional<ShmFrameHeader> ShmFrameHeader::Read(const SharedMemory& memory) {
  std::array<std::byte, kSize> bytes;
  if (!memory.Read(0, bytes.data(), bytes.size())) return {};
  ByteReader reader(bytes);
  ShmFrameHeader header;
  header.deprecated = reader.U8() != 0;
  header.x = static_cast<int32_t>(reader.U32Le());
  header.y = static_cast<int32_t>(reader.U32Le());
  header.width = reader.U32Le();
  header.height = reader.U32Le();
  reader.Skip(16);
  header.stride = static_cast<int32_t>(reader.U32Le());
  header.size = reader.U32Le();
  return header;
}

std::string ShmFrameHeader::ObjectName(const std::string& monitor) {
  return Prefix() + (monitor.empty() ? "all_in_one_monitor" : "monitor_" + monitor);
}

std::optional<ShmCursorHeader> ShmCursorHeader::Read(const SharedMemory& memory) {
  std::array<std::byte, kSize> bytes;
  if (!memory.Read(0, bytes.data(), bytes.size())) return {};
  ByteReader reader(bytes);
  ShmCursorHeader header;
  header.monitor = static_cast<int32_t>(reader.U32Le());
  reader.Skip(8);  // where it is
  header.serial = reader.U64Le();
  header.hot_x = static_cast<int32_t>(reader.U32Le());
  header.hot_y = static_cast<int32_t>(reader.U32Le());
  header.scale = std::bit_cast<float>(reader.U32Le());
  reader.Skip(4);
  header.width = static_cast<int32_t>(reader.U32Le());
  header.height = static_cast<int32_t>(reader.U32Le());
  reader.Skip(8);
  header.size = reader.U32Le();
  return header;
}

std::string ShmCursorHeader::ObjectName() { return Prefix() + "cursor"; }
