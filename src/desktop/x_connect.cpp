#include "desktop/x_connect.h"

#include <X11/Xauth.h>
#include <fcntl.h>
#include <netdb.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "base/base_thread.h"
#include "base/byte_reader.h"
#include "base/owned.h"
#include "base/process.h"
#include "base/within.h"

namespace {

constexpr std::chrono::seconds kLimit{3};
constexpr int kFirstPort = 6000;
constexpr long kLongestKeyFile = 64 << 10;
constexpr std::string_view kCookie = "MIT-MAGIC-COOKIE-1";

UniqueFd Connect(const sockaddr* address, socklen_t size) {
  UniqueFd socket(::socket(address->sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const timeval limit = {kLimit.count(), 0};  // bounds the connect as well
  setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof(limit));
  return connect(socket.get(), address, size) == 0 ? std::move(socket) : UniqueFd();
}

/// Whether that user or root runs the server. One on the network is nobody's.
bool IsRunBy(uid_t user, const UniqueFd& server) {
  ucred peer{};
  socklen_t size = sizeof(peer);
  return getsockopt(server.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
         (peer.uid == 0 || peer.uid == user);
}

bool HaveOneUser(const UniqueFd& one, const UniqueFd& other) {
  ucred peer{};
  socklen_t size = sizeof(peer);
  return getsockopt(one.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
         IsRunBy(peer.uid, other);
}

/// Servers listen on an abstract address, which no cleaning of /tmp takes away, on a path of the
/// same name, or on both. Any program can take the one that is free. Who isn't root believes the
/// path nevertheless, as every program of the desktop does: another account may run the server.
UniqueFd ConnectLocal(int display, std::optional<uid_t> owner) {
  const std::string path = "/tmp/.X11-unix/X" + std::to_string(display);
  UniqueFd abstract;  // of another account: the desktop's programs go there, and not to the path
  for (const size_t begin : {1, 0}) {
    sockaddr_un address = {.sun_family = AF_UNIX};
    path.copy(address.sun_path + begin, path.size());
    const socklen_t size = offsetof(sockaddr_un, sun_path) + 1 + path.size();
    UniqueFd socket = Connect(reinterpret_cast<const sockaddr*>(&address), size);
    const bool believed =
        !owner || (begin == 0 && geteuid() != 0 && (!abstract || HaveOneUser(abstract, socket)));
    if (socket && (believed || IsRunBy(*owner, socket))) return socket;
    abstract = std::move(socket);
  }
  return UniqueFd();
}

/// The text is the address as authority files hold it.
std::pair<UniqueFd, std::string> ConnectHost(const std::string& host, int display) {
  const addrinfo hints = {.ai_socktype = SOCK_STREAM};
  addrinfo* list = nullptr;
  const std::string port = std::to_string(kFirstPort + display);
  if (getaddrinfo(host.c_str(), port.c_str(), &hints, &list) != 0) return {UniqueFd(), ""};
  const Owned<addrinfo, freeaddrinfo> owner(list);
  for (; list; list = list->ai_next) {
    UniqueFd socket = Connect(list->ai_addr, list->ai_addrlen);
    if (!socket) continue;
    std::string raw;
    if (list->ai_family == AF_INET) {
      const auto* ip = &reinterpret_cast<const sockaddr_in*>(list->ai_addr)->sin_addr;
      raw.assign(reinterpret_cast<const char*>(ip), sizeof(*ip));
    }
    return {std::move(socket), raw};
  }
  return {UniqueFd(), ""};
}

/// What the environment says of the desktop, and how far it is believed.
struct Target {
  std::string display;
  std::string key_file;
  DisplayLimits limits;
};

/// With EnvironmentLock, since they belong to its variables.
DisplayLimits& Limits() {
  static auto* limits = new DisplayLimits;
  return *limits;
}

Target GetTarget(const char* display) {
  const EnvironmentLock lock;
  const std::string usual = GetProcessEnv("HOME").value_or("") + "/.Xauthority";
  return {display ? display : GetProcessEnv("DISPLAY").value_or(""),
          GetProcessEnv("XAUTHORITY").value_or(usual), Limits()};
}

UniqueFd OpenKeyFile(const Target& target) {
  std::optional<UserRights> rights;
  if (target.limits.reader && !rights.emplace(*target.limits.reader)) return UniqueFd();
  return OpenNamed(target.key_file, O_RDONLY | O_NONBLOCK);
}

/// The key for that display of one of these computers; empty when there is none. The owner of the
/// file must be one who may see it go to that server: who names both could otherwise have root
/// fetch it to somebody else's display for him.
std::string FindKey(const Target& target, const UniqueFd& server,
                    const std::vector<std::string>& computers, const std::string& display) {
  UniqueFd file = OpenKeyFile(target);
  struct stat status = {};
  if (!file || fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode) ||
      (geteuid() == 0 && !IsRunBy(status.st_uid, server)))
    return "";
  const Owned<FILE, fclose> stream(fdopen(file.release(), "r"));
  while (ftell(stream.get()) < kLongestKeyFile) {
    const Owned<Xauth, XauDisposeAuth> entry(XauReadAuth(stream.get()));
    if (!entry) break;
    const std::string number(entry->number, entry->number_length);
    const std::string computer(entry->address, entry->address_length);
    if (std::string_view(entry->name, entry->name_length) == kCookie &&
        (number.empty() || number == display) &&
        (entry->family == FamilyWild ||
         std::find(computers.begin(), computers.end(), computer) != computers.end()))
      return {entry->data, entry->data_length};
  }
  return "";
}

/// Whether all screens that the server's greeting counts are in it: the library goes through them
/// without a look at the end.
bool IsWhole(const xcb_setup_t& setup) {
  constexpr size_t kNotCounted = 8;  // bytes before those of `length`
  ByteReader reader(&setup, kNotCounted + size_t{4} * setup.length);
  reader.Skip(sizeof(setup) + (setup.vendor_len + size_t{3}) / 4 * 4 +
              sizeof(xcb_format_t) * setup.pixmap_formats_len);
  for (int screen = 0; screen < setup.roots_len && reader.ok(); ++screen) {
    reader.Skip(sizeof(xcb_screen_t) - 1);
    for (int depths = reader.U8(); depths > 0; --depths) {
      reader.Skip(2);
      const size_t visuals = reader.U16Le();
      reader.Skip(4 + sizeof(xcb_visualtype_t) * visuals);
    }
  }
  return reader.ok();
}

}  // namespace

void SetDisplayLimits(DisplayLimits limits) {
  const EnvironmentLock lock;
  Limits() = std::move(limits);
}

XTimeLimit::XTimeLimit(int socket, std::chrono::seconds limit)
    : socket_(fcntl(socket, F_DUPFD_CLOEXEC, 0)) {
  thread_ = std::thread([this, limit] {
    SetThreadName("XTimeLimit");
    std::unique_lock lock(mutex_);
    if (!changed_.wait_for(lock, limit, [this] { return done_; })) shutdown(socket_.get(), SHUT_RD);
    socket_.reset();  // this object may live on for long
  });
}

XTimeLimit::~XTimeLimit() {
  {
    std::lock_guard lock(mutex_);
    done_ = true;
  }
  changed_.notify_all();
  thread_.join();
}

xcb_connection_t* ConnectX(const char* display, int* screen) {
  const Target target = GetTarget(display);
  const std::string& name = target.display;
  char* parsed_host = nullptr;
  int number = 0;
  // An empty name would make the library look at the environment itself.
  const bool valid =
      !name.empty() && xcb_parse_display(name.c_str(), &parsed_host, &number, screen);
  const Owned<char, free> host(parsed_host);

  const uid_t user = target.limits.server.value_or(geteuid());
  std::vector<std::string> computers(2);
  UniqueFd socket;
  if (valid && (!*host || strcmp(host.get(), "unix") == 0)) {
    socket = ConnectLocal(number, target.limits.server);
  } else if (valid) {
    // Enough for one address that swallows everything, but the user may name a host with many.
    const auto connect = [name = std::string(host.get()), number] {
      return ConnectHost(name, number);
    };
    std::tie(socket, computers[1]) = Within(2 * kLimit, user, host.get(), connect);
  }
  if (!socket) return xcb_connect_to_fd(-1, nullptr);

  char own_name[256] = "";
  gethostname(own_name, sizeof(own_name) - 1);
  computers[0] = own_name;
  auto find_key = [=, server = UniqueFd(fcntl(socket.get(), F_DUPFD_CLOEXEC, 0))] {
    return FindKey(target, server, computers, std::to_string(number));
  };
  // The disk with the file may hang.
  std::string type(kCookie), key = Within(2 * kLimit, user, target.key_file, std::move(find_key));
  xcb_auth_info_t authority = {static_cast<int>(type.size()), type.data(),
                               static_cast<int>(key.size()), key.data()};
  const XTimeLimit limit(socket.get());
  auto* connection = xcb_connect_to_fd(socket.release(), key.empty() ? nullptr : &authority);
  if (xcb_connection_has_error(connection) || IsWhole(*xcb_get_setup(connection)))
    return connection;
  xcb_disconnect(connection);
  return xcb_connect_to_fd(-1, nullptr);
}
