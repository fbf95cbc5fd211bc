#include "relay/relay_zone.h"

#include "backend/backend_host.h"
#include "backend/curl_command.h"
#include "backend/relay_info.h"
#include "relay/relay_connection.h"

namespace {

constexpr char kEchoToken[] = "qmzoneec";

bool EchoHttps(const std::string& ip, uint16_t port, std::chrono::seconds limit) {
  CurlCommand request;
  request.SetUrl("https://" + ip + ":" + std::to_string(port) + "/echo");
  request.SetMethod(CurlCommand::POST);
  request.SetConnectTimeout(limit.count());
  request.SetOptions({"--max-time " + std::to_string(limit.count())});
  request.SetHeaders({"User-Agent: " + GetUserAgent()});
  request.SetData(kEchoToken);
  std::string error, response;
  uint32_t http_status = 0;
  request.Run(error, http_status, response);
  return response.find(kEchoToken) != std::string::npos;
}

bool EchoWebSocket(const std::string& url, std::chrono::seconds limit) {
  RelayInfo info;
  info.enforce_qms_relay_url_ = url;
  const RelayLimits limits = {.tcp_connect = limit, .exchange = limit};
  return std::make_shared<RelayConnection>(info, limits)->Ping(limit);
}

}  // namespace

RelayZone::Duration RelayZone::SendEcho(std::chrono::seconds limit) const {
  const auto start = std::chrono::steady_clock::now();
  const bool answered =
      web_socket_url.empty() ? EchoHttps(ip, port, limit) : EchoWebSocket(web_socket_url, limit);
  return answered ? std::chrono::steady_clock::now() - start : Duration(limit);
}

void RelayZone::Reset() {
  samples = 0;
  average = Duration::max();
}

void RelayZone::AddSample(Duration sample) {
  average = samples == 0 ? sample : (sample + average) / 2;
  ++samples;
}
