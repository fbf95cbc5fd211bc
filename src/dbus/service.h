#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

/// The service's status on the bus, for the desktop programs: read-only properties of
/// "com.quillmere.streamer.Status" under "com.quillmere.streamer.Daemon" on the system bus
/// or, in the on-demand edition, "com.quillmere.streamer.KIV" on the session bus.
///
/// Setters and getters work from any thread at any time; a changed value is announced on
/// the bus while the service is on it. Losing the name ends the process (SIGINT), since
/// another instance has taken over.
namespace DBus::Service {

/// True once the object can be reached on the bus under its name; also when called again. False
/// without the bus, or when another instance of the service has the name.
bool Start();
/// Leaves the bus. Values can still be set, but nobody sees them.
void Stop();

void SetBackendConnected(bool connected);
bool GetBackendConnected();
void SetRelayConnected(bool connected);
bool GetRelayConnected();

void SetTeamName(const std::string& name);
void SetTeamOwner(const std::string& owner);
std::string GetTeamName();
std::string GetTeamOwner();

void SetRemoteSessionClients(const std::vector<std::string>& clients);
void SetRemoteSessionIds(const std::vector<int64_t>& ids);
void SetCommandSessionClient(const std::string& client);
void SetCommandSessionId(const std::string& id);
void SetFileSessionClient(const std::string& client);
void SetFileSessionId(const std::string& id);
void SetChatSessionClient(const std::string& client);
void SetChatSessionId(const std::string& id);
void SetNotification(const std::string& text);
std::string GetNotification();

struct ProxyTest {
  std::string scheme;
  std::string host;
  uint16_t port = 0;
  std::string user;
  std::string password;
};
/// Answers the method "Test" of "com.quillmere.streamer.Proxy", which blocks for as long as
/// the proxy takes; called on a thread of its own. Without it every test fails.
void SetProxyTester(std::function<bool(const ProxyTest&)> tester);
/// Who may run the test, by user id; root always may.
void SetProxyTestUser(std::function<bool(uint32_t uid)> allowed);

}  // namespace DBus::Service
