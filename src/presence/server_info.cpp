#include "presence/server_info.h"

#include <unistd.h>

#include <ctime>

#include "backend/backend_api.h"
#include "backend/backend_host.h"
#include "backend/mask_secrets.h"
#include "backend/region_lookup.h"
#include "base/identity.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/text.h"
#include "crypto/keyring.h"
#include "crypto/lib_crypto.h"
#include "dbus/network_manager_client.h"
#include "desktop/active_session_monitor.h"
#include "presence/capabilities.h"
#include "presence/policy.h"

namespace {

constexpr int kDesktopComputer = 0x1611;  // "device_category"
constexpr int kLaptopComputer = 0x1612;

std::string HostName() {
  char name[65] = {};
  gethostname(name, sizeof name - 1);
  return name;
}

int DeviceCategory() {
  bool laptop = System("hostnamectl 2>/dev/null|grep 'Chassis: laptop' 1>/dev/null") == 0;
  return laptop ? kLaptopComputer : kDesktopComputer;
}

/// The key wrapped for the back end alone.
std::string WrapKey(const std::vector<uint8_t>& key) {
  Keyring& keyring = Keyring::Instance();
  if (!keyring.LoadKeyPair("be", false, "")) {
    LogError(LOG_QMF, "[{}] Failed loading be_public_key", kTag);
    return "";
  }
  if (key.empty()) {
    LogError(LOG_QMF, "[{}] Failed generating AES256 key", kTag);
    return "";
  }
  std::vector<uint8_t> wrapped;
  if (LIB_CRYPTO::Encrypt(keyring.GetKey("be").key.get(), key, wrapped) == 0) {
    LogError(LOG_QMF, "[{}] Failed encrypting AES256 key with be_public_key", kTag);
    return "";
  }
  return Base64EncodeBytes(wrapped);
}

OrderedJson NetworkInterfaces(QMSZorBEMach& mach) {
  OrderedJson interfaces = OrderedJson::array();
  auto add = [&](const std::vector<NetDev>& devices) {
    for (const NetDev& device : devices) {
      if (device.ipv4.empty() || device.ipv4 == "0.0.0.0" || device.mac.empty()) continue;
      interfaces.push_back({{"name", device.name},
                            {"kind", device.wireless ? "WAN" : "LAN"},
                            {"ip_addr", device.ipv4},
                            {"mac_addr", device.mac},
                            {"port", mach.env_.listen_port_.load()}});
    }
  };
  std::vector<NetDev> devices;
  for (const auto& device : DBus::NetworkManagerClient::Instance().GetDevices())
    devices.push_back({device.interface, device.mac, device.address,
                       DBus::NetworkManagerClient::IsWifiDevice(device.type)});
  add(devices);
  if (interfaces.empty()) add(get_net_devs());
  return interfaces;
}

/// Who works at the desktop; empty on the login screen.
std::string ActiveUser() {
  const auto session = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  return session.IsGreeter() ? "" : session.user;
}

OrderedJson ExtraInfo(QMSZorBEMach& mach, bool rmm) {
  OrderedJson info = {{"os", 4}, {"force_auth", mach.env_.req_password_ | 0x20}};
  if (rmm)
    info["force_auth_rmm"] = Registry::Instance().ReadUint64("ReqPassword", 16, "RMM") | 0x20;
  info["capability"] = 1;
  info["domain"] = OrderedJson::array();
  info["os_logon"] = {{"domain", ""}, {"user", ActiveUser()}};
  return info;
}

OrderedJson BusinessTeam(const QMSZorBEEnvData& env) {
  OrderedJson team = {{"deployed", !IsKivEdition()}};
  if (!IsKivEdition()) {
    const std::string code = env.team_code_;
    team["team_code"] = code;
    // What a newer enrolment brought is for its own login.
    Registry& registry = Registry::Instance();
    const bool current = !QMSZorBEMach::EnrolledAnew(code);
    if (auto tag = registry.ReadString("CloudTeamTag"); current && !tag.empty())
      team["deployed_tag_id"] = tag;
    if (auto member = registry.ReadString("CloudTeamMember"); current && !member.empty())
      team["team_member_id"] = member;
  }
  team["policy"] = {{"dev_name", PolicySetting(env.computer_name_, "2")},
                    {"sharing", PolicySetting(std::to_string(env.team_share_), "0")}};
  return team;
}

OrderedJson DescribeServer(QMSZorBEMach& mach, const std::vector<uint8_t>& aes_key) {
  QMSZorBEEnvData& env = mach.env_;
  Registry& registry = Registry::Instance();
  env.req_password_ = registry.ReadInt("ReqPassword", 16);
  env.team_share_ =
      static_cast<uint16_t>(registry.ReadInt("CloudTeamShare", IsKivEdition() ? 0 : 5));
  env.computer_name_ = GetComputerName();
  if (env.sub_uuid_.empty()) env.sub_uuid_ = fmt::format("{:x}", time(nullptr));
  env.online_since_ = std::chrono::steady_clock::now();
  std::string rmm_code = registry.ReadString("rmm_code", "", "RMM");

  OrderedJson server = {
      {"infra_gen_status", registry.ReadInt("InfraGenStatus", kDefaultInfraGenStatus)},
      {"dev_uuid", mach.DeviceId()},
      {"sub_uuid", env.sub_uuid_.Get()},
      {"name", env.computer_name_.Get()},
      {"host_name", HostName()},
      {"device_category", DeviceCategory()},
      {"os", 6},
      {"os_product", GetOSName()},
      {"os_build", GetOSName()},
      {"os_build_rev", ""},
      {"architecture", GetUnameMachine()},
      {"capability", g_ServiceCapabilities[0].load()},
      {"capability_hex", ServiceCapabilitiesHex()},
      {"uptime", 1},
  };
  if (KeyEntry id = Keyring::Instance().GetKey("id"); id.key) {
    server["public_key"] = id.public_key_pem;
  } else {
    LogError(LOG_QMF, "[{}] Failed sending RSA2048 key", kTag);
  }
  if (!IsKivEdition()) {
    if (std::string key = WrapKey(aes_key); !key.empty()) server["aes_key"] = key;
  }
  server["network_interfaces"] = NetworkInterfaces(mach);
  if (!rmm_code.empty()) server["rmm"] = {{"rmm_code", rmm_code}};
  server["extra_info"] = ExtraInfo(mach, !rmm_code.empty());
  if (env.server_id_ == kGatewayServerId)
    server["on_premise"] = {{"host_addr", env.server_host_.Get()},
                            {"host_port", env.server_port_.load()}};
  server["business_team"] = BusinessTeam(env);
  return server;
}

}  // namespace

int QMSZorBEStateBEPutServInfo::PutServInfo(QMSZorBEMach& mach, BackendCall& call) {
  mach.user_changed_ = false;
  // Under this key the back end sends secrets from now on, once it has taken it.
  const std::vector<uint8_t> aes_key = LIB_CRYPTO::RandomKey(256);
  OrderedJson document = {{"server", DescribeServer(mach, aes_key)}};
  const OrderedJson& server = document["server"];
  LogDebug(LOG_QMF, "[{}] InitHB content = {}", kTag,
           MaskSecrets(document.dump(-1, ' ', false, OrderedJson::error_handler_t::replace)));
  call = BackendCall();
  CBackendApi(mach.env_.access_token_).PutServers(call.http_status, call.answer, document);
  int result = call.AnsweredOk() ? call.Result() : 0;
  if (call.AnsweredOk()) {
    LogDebug(LOG_QMF, "[{}] InitHB response = {}", kTag, MaskSecrets(call.answer.dump()));
    LogInfo(LOG_QMF, "[{}] InitHB ({}) response: {}", kTag, server["dev_uuid"].get<std::string>(),
            result);
  }
  call.Report(16, result);

  if (result == kBackendSuccess) {
    mach.env_.listed_id_ = server["dev_uuid"].get<std::string>();
    if (server.contains("aes_key")) Keyring::Instance().SaveAesKey("sensitive_data", aes_key);
    const OrderedJson& team = server["business_team"];
    // Sent once, but not lost with a request that failed.
    if (team.contains("deployed_tag_id")) Registry::Instance().RemoveKey("CloudTeamTag");
    if (team.contains("team_member_id")) Registry::Instance().RemoveKey("CloudTeamMember");
  }
  return result;
}

void QMSZorBEStateBEPutServInfo::Republish(QMSZorBEMach& mach) {
  if (!mach.user_changed_) return;
  BackendCall call;
  if (PutServInfo(mach, call) == kBackendLoginExpired) mach.ReportLoginExpired();
}

int QMSZorBEStateBEPutServInfo::InitHB() {
  BackendCall call;
  const int result = PutServInfo(mach_, call);
  int code;
  if (result == kBackendSuccess) {
    code = JsonToBool(call.Command("force_logoff")) ? FORCE_LOGOFF : LISTED;
  } else if (result == kBackendLoginExpired) {
    code = LOGIN_EXPIRED;
  } else {
    SetLogLevel(LOG_OBJ, spdlog::level::debug);
    SetLogLevel(LOG_QMF, spdlog::level::debug);
    code = Failed("InitHB");
  }
  if (JsonToBool(call.Command("rm_rmm"))) {
    ForgetRmm();
    code = RMM_FORGOTTEN;
  }
  return code;
}

int QMSZorBEStateBEPutServInfo::OnEvent(int code) {
  switch (code) {
    case FAILED:
      return RetryLater();
    case LOGIN_EXPIRED:
      return LogInAgain();
    case RETRY:
      return QMSZorBEMach::PUT_SERVINFO;
    case LISTED:
      mach_.ConnectUserChangeHandler(true);
      mach_.ConnectNetworkStateHandler();
      env_.next_wait_ = 0;
      fail_count_ = 0;
      g_PolicyFlags.BeginPass(true);
      return env_.signed_on_ ? QMSZorBEMach::WAIT_LOGOUT : QMSZorBEMach::POLICY;
    case RMM_FORGOTTEN:
      env_.login_ended_ = true;
      return QMSZorBEMach::LOGOUT;
    case FORCE_LOGOFF:
      return QMSZorBEMach::REMOVE_STREAMER;
  }
  return Unhandled(spdlog::level::info, "QMSZorBEStateBEPutServInfo ERROR", code,
                   QMSZorBEMach::WAIT_LOGIN);
}
