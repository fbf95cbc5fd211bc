#include "backend/proxy_tunnel.h"

#include <glib.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <string_view>

#include "backend/ntlm.h"
#include "base/logger.h"
#include "base/registry.h"
#include "base/text.h"

namespace {

constexpr auto kLimit = std::chrono::seconds(30);
constexpr size_t kMaxHead = 64 * 1024;
constexpr size_t kMaxBody = 1024 * 1024;
constexpr size_t kNtlmBuffer = 4096;

/// The conversation with the proxy before the tunnel is open.
class Connection {
 public:
  Connection(int fd, const std::string& host, uint16_t port) : fd_(fd) {
    const std::string name = host.find(':') == std::string::npos ? host : "[" + host + "]";
    target_ = name + ":" + std::to_string(port);
  }

  /// Asks for the tunnel. Returns the HTTP status; `head` receives the answer's head.
  int Ask(const char* tag, const std::string& authorization, std::string& head) {
    std::string request = "CONNECT " + target_ + " HTTP/1.1\r\nHost: " + target_ +
                          "\r\nProxy-Connection: Keep-Alive\r\n";
    LogDebug(LOG_OBJ, "[{}] {}", tag, request);  // before the credentials are in it
    if (!authorization.empty()) request += "Proxy-Authorization: " + authorization + "\r\n";
    request += "\r\n";
    head.clear();
    if (!Send(request) || !ReceiveUntil("\r\n\r\n", head)) return 0;
    int status = 0;
    if (head.starts_with("HTTP/1.") && head.size() > 12)
      std::from_chars(head.data() + 9, head.data() + 12, status);
    // An answer of 200 has no body: what follows it is the tunnel.
    if (status != 200 && !SkipBody(head)) return 0;
    return status;
  }

 private:
  bool Wait(short event) {
    const auto left =
        std::chrono::ceil<std::chrono::milliseconds>(deadline_ - std::chrono::steady_clock::now());
    pollfd socket = {fd_, event, 0};
    return left.count() > 0 && poll(&socket, 1, static_cast<int>(left.count())) > 0;
  }

  bool Send(std::string_view data) {
    while (!data.empty()) {
      if (!Wait(POLLOUT)) return false;
      const ssize_t size = send(fd_, data.data(), data.size(), MSG_NOSIGNAL);
      if (size <= 0) return false;
      data.remove_prefix(size);
    }
    return true;
  }

  // Byte by byte, because nothing behind the end may be taken from the tunnel.
  bool ReceiveUntil(std::string_view end, std::string& text) {
    char byte;
    while (!text.ends_with(end)) {
      if (text.size() >= kMaxHead || !Wait(POLLIN) || recv(fd_, &byte, 1, 0) != 1) return false;
      text += byte;
    }
    return true;
  }

  bool SkipBody(const std::string& head);
  bool SkipChunks();
  bool Skip(size_t length);

  const int fd_;
  std::string target_;
  const std::chrono::steady_clock::time_point deadline_ = std::chrono::steady_clock::now() + kLimit;
};

/// Calls `use` with the value of each field of that name.
template <typename Use>
void ForEachField(const std::string& head, std::string_view name, Use use) {
  for (size_t line = head.find("\r\n"); line != std::string::npos; line = head.find("\r\n", line)) {
    line += 2;
    const size_t end = std::min(head.find("\r\n", line), head.size());
    if (end - line > name.size() && head[line + name.size()] == ':' &&
        g_ascii_strncasecmp(head.data() + line, name.data(), name.size()) == 0)
      use(head.substr(line + name.size() + 1, end - line - name.size() - 1));
  }
}

bool Connection::SkipBody(const std::string& head) {
  size_t length = 0;
  bool chunked = false;
  ForEachField(head, "Content-Length", [&length](const std::string& value) {
    length = g_ascii_strtoull(value.c_str(), nullptr, 10);
  });
  ForEachField(head, "Transfer-Encoding", [&chunked](const std::string&) { chunked = true; });
  return chunked ? SkipChunks() : Skip(length);
}

/// Chunks "{hexadecimal length}\r\n{data}\r\n", an empty one, then fields up to an empty line.
bool Connection::SkipChunks() {
  for (size_t total = 0; total <= kMaxBody;) {
    std::string line;
    size_t length = 0;
    if (!ReceiveUntil("\r\n", line) ||
        std::from_chars(line.data(), line.data() + line.size(), length, 16).ec != std::errc())
      return false;
    if (length == 0) {
      do {
        line.clear();
        if (!ReceiveUntil("\r\n", line)) return false;
      } while (line != "\r\n");
      return true;
    }
    if (length > kMaxBody || !Skip(length + 2)) return false;
    total += length;
  }
  return false;
}

bool Connection::Skip(size_t length) {
  char buffer[4096];
  if (length > kMaxBody + 2) return false;
  while (length > 0) {
    const ssize_t size = Wait(POLLIN) ? recv(fd_, buffer, std::min(length, sizeof buffer), 0) : 0;
    if (size <= 0) return false;
    length -= size;
  }
  return true;
}

bool IsTarget(int fd, const std::string& host, uint16_t port) {
  return fd >= 0 && !host.empty() && port != 0 &&
         std::none_of(host.begin(), host.end(), [](unsigned char c) { return c <= ' '; });
}

}  // namespace

int SetupProxyBasic(int fd, const ProxyInfo& proxy, const std::string& host, uint16_t port) {
  constexpr char tag[] = "SetupProxyBasic";
  if (!IsTarget(fd, host, port)) return 0;
  const std::string account = proxy.GetUserInfo();
  std::string head;
  const int status = Connection(fd, host, port)
                         .Ask(tag, account.empty() ? "" : "Basic " + Base64Encode(account), head);
  if (status != 407) return status;
  bool wants_ntlm = false;
  ForEachField(head, "Proxy-Authenticate", [&wants_ntlm](const std::string& value) {
    wants_ntlm = wants_ntlm || value.find("NTLM") != std::string::npos;
  });
  if (wants_ntlm) {
    LogInfo(LOG_OBJ, "[{}] Update proxy authentication scheme to NTLM", tag);
    Registry::Instance().WriteString("CloudProxyAuthScheme", "ntlm");
  }
  return status;
}

int SetupProxyNTLM(int fd, const ProxyInfo& proxy, const std::string& host, uint16_t port) {
  constexpr char tag[] = "SetupProxyNTLM";
  if (!IsTarget(fd, host, port)) return 0;
  NtlmContext context;
  char message[kNtlmBuffer];
  if (!context.SetUser(proxy.user, proxy.password) ||
      !NtlmCreateNegotiate(context, message, sizeof message)) {
    LogError(LOG_OBJ, "[{}] No account for the proxy", tag);
    return 0;
  }
  Connection connection(fd, host, port);
  std::string head;
  const int status = connection.Ask(tag, message, head);
  if (status != 407) return status;
  if (!NtlmFindChallenge(context, head.data(), head.size()) ||
      !NtlmCreateAuthenticate(context, message, sizeof message)) {
    LogError(LOG_OBJ, "[{}] The proxy sent no usable challenge", tag);
    return status;
  }
  return connection.Ask(tag, message, head);
}
