#include "base/identity.h"

#include <arpa/inet.h>
#include <glib.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <fstream>
#include <memory>
#include <optional>

#include "base/logger.h"
#include "base/registry.h"
#include "base/text.h"
#include "base/unique_fd.h"

namespace {

constexpr char kIdKey[] = "ServerUUID";
// SIOCGIWNAME, whose header contradicts <net/if.h>. Only wireless interfaces answer.
constexpr unsigned long kGetWirelessName = 0x8B01;

using GText = std::unique_ptr<char, decltype(&g_free)>;

/// The machine id in the form of a UUID, or a random one on a machine without.
std::string MachineUuid() {
  std::string id;
  std::ifstream("/etc/machine-id") >> id;
  bool valid = id.size() == 32 && id.find_first_not_of("0123456789abcdefABCDEF") == id.npos;
  if (!valid) return RandomUuid();
  id = LowerCase(std::move(id));
  for (size_t dash : {8, 13, 18, 23}) id.insert(dash, "-");
  return id;
}

/// What the interface answers, or nothing for an interface to leave out.
std::optional<NetDev> Describe(int socket, const char* name) {
  ifreq request{};
  StrLCopy(request.ifr_name, name, sizeof(request.ifr_name));
  if (ioctl(socket, SIOCGIFFLAGS, &request) != 0 || !(request.ifr_flags & IFF_UP) ||
      (request.ifr_flags & IFF_LOOPBACK))
    return std::nullopt;

  NetDev device{.name = name};
  if (ioctl(socket, SIOCGIFHWADDR, &request) != 0) return std::nullopt;
  device.mac = ToHex(request.ifr_hwaddr.sa_data, 6);
  if (device.mac == "000000000000") return std::nullopt;

  if (ioctl(socket, SIOCGIFADDR, &request) != 0) return std::nullopt;
  sockaddr_in address;
  memcpy(&address, &request.ifr_addr, sizeof(address));
  char text[INET_ADDRSTRLEN] = "";
  inet_ntop(AF_INET, &address.sin_addr, text, sizeof(text));
  device.ipv4 = text;
  if (address.sin_addr.s_addr == INADDR_ANY) return std::nullopt;

  device.wireless = ioctl(socket, kGetWirelessName, &request) == 0;
  return device;
}

}  // namespace

std::string RandomUuid() { return GText(g_uuid_string_random(), g_free).get(); }

std::string GetServerUUID() {
  auto& registry = Registry::Instance();
  std::string id = registry.ReadString(kIdKey);
  if (!id.empty()) return id;
  static const std::string machine = MachineUuid();  // the same each time, if it can't be stored
  return registry.ReadOrStoreString(kIdKey, machine);
}

std::string CreateServerUUID() {
  const std::string id = RandomUuid();
  return Registry::Instance().WriteString(kIdKey, id) ? id : "";
}

std::string GetHostName() {
  char host[256] = "";
  gethostname(host, sizeof(host) - 1);
  return host;
}

std::string GetComputerName() {
  const std::string name = Registry::Instance().ReadString("CloudComputerName");
  return name.empty() ? GetHostName() : name;
}

std::string GetOSName() {
  GText name(g_get_os_info(G_OS_INFO_KEY_PRETTY_NAME), g_free);
  if (name && *name) return name.get();
  utsname system;
  return uname(&system) == 0 ? system.sysname : "";
}

std::string GetTimeZone() {
  std::string offset = FormatTime("%z", true, time(nullptr));
  return offset.empty() ? "+0000" : offset;
}

std::string GetUnameMachine() {
  utsname system;
  return uname(&system) == 0 ? system.machine : "";
}

bool IsArmArch() {
  std::string machine = GetUnameMachine();
  return machine == "aarch64" || machine.starts_with("arm");
}

bool IsCloudServerID245() { return Registry::Instance().ReadUint64("CloudServerID") == 245; }

bool HasRmmCode() { return !Registry::Instance().ReadString("rmm_code", "", "RMM").empty(); }

bool IsTeamDeployment() {
  auto& registry = Registry::Instance();
  return !registry.ReadString("CloudTeamName").empty() &&
         !registry.ReadString("CloudTeamOwner").empty() &&
         !registry.ReadString("CloudDCode").empty();
}

std::vector<NetDev> get_net_devs() {
  constexpr char tag[] = "get_net_devs";
  UniqueFd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!socket) {
    LogError(LOG_OBJ, "[{}] socket() failed: {}", tag, ErrnoToString(errno));
    return {};
  }
  std::unique_ptr<struct if_nameindex, decltype(&if_freenameindex)> names(if_nameindex(),
                                                                          if_freenameindex);
  if (!names) {
    LogError(LOG_OBJ, "[{}] if_nameindex() failed: {}", tag, ErrnoToString(errno));
    return {};
  }

  std::vector<struct if_nameindex> interfaces;
  for (auto* each = names.get(); each->if_index != 0; ++each) interfaces.push_back(*each);
  std::sort(interfaces.begin(), interfaces.end(),
            [](const auto& a, const auto& b) { return a.if_index < b.if_index; });

  std::vector<NetDev> devices;
  for (const auto& each : interfaces)
    if (auto device = Describe(socket.get(), each.if_name)) devices.push_back(std::move(*device));
  return devices;
}
