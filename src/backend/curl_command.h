#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "backend/proxy_settings.h"

/// One HTTP request, carried out by the program curl. A plain value for one thread at a time.
///
/// Every local user can read the arguments of a running program. curl therefore gets the
/// request through its standard input; GetCommand tells what it amounts to as a command line. It
/// runs as the service's own user, since another one could read the request, too. The server's
/// certificate is always verified, and addresses other than http and https, redirects included,
/// are refused.
class CurlCommand {
 public:
  enum Method : uint32_t { GET, POST, PUT, DELETE };
  enum ContentType : uint32_t { NONE, FORM, JSON };

  void SetUrl(std::string url) { url_ = std::move(url); }
  const std::string& GetUrl() const { return url_; }
  /// For an address that is a key by itself: logs show it without its query, and no
  /// response, which may lead on to another one.
  void HideQuery() { hide_query_ = true; }
  /// The response's body goes into this open file instead of `response`. The caller closes it.
  void SetOutput(int fd) { output_ = fd; }
  /// Seconds for setting the connection up, 15 at first. The transfer has no limit of its own:
  /// give "--max-time" or "--speed-time" as an option.
  void SetConnectTimeout(uint32_t seconds) { connect_timeout_ = seconds; }
  uint32_t GetConnectTimeout() const { return connect_timeout_; }
  /// Values that are no method or content type are ignored.
  void SetMethod(uint32_t method);
  uint32_t GetMethod() const { return method_; }
  void SetContentType(uint32_t content_type);
  uint32_t GetContentType() const { return content_type_; }
  void SetData(std::string data) { data_ = std::move(data); }
  const std::string& GetData() const { return data_; }
  /// Whole lines, "Name: value".
  void SetHeaders(std::vector<std::string> headers) { headers_ = std::move(headers); }
  /// Further options of curl, each written as on a command line: "--output " and the path
  /// through ShellQuote, say.
  void SetOptions(std::vector<std::string> options) { options_ = std::move(options); }
  /// Kept for callers that ask; verification cannot be turned off.
  void SetVerify(bool verify) { verify_ = verify; }
  bool GetVerify() const { return verify_; }

  /// The command line, secrets included.
  std::string GetCommand();
  /// The command line for a log.
  std::string GetMaskedCommand();

  /// Blocks until curl has ended. 0, curl's error code, or -1 when it could not be started, its
  /// error not be read, or the answer was longer than 16 MiB. `http_status` is 0 without an
  /// answer. Asks again with NTLM when the proxy refuses Basic and nobody chose that; when it
  /// works, the settings keep it.
  int Run(std::string& error, uint32_t& http_status, std::string& response);

  /// This request's proxy. When it is not valid, the next run or command line fills it from
  /// the cloud proxy settings.
  ProxyInfo proxy;

 private:
  void ChooseProxy();
  int RunOnce(std::string& error, uint32_t& http_status, std::string& response);
  std::string CommandLine(bool masked) const;
  bool Config(std::string& config) const;

  std::string url_;
  bool hide_query_ = false;
  int output_ = -1;
  uint32_t connect_timeout_ = 15;
  uint32_t method_ = GET;
  uint32_t content_type_ = NONE;
  std::string data_;
  std::vector<std::string> headers_;
  std::vector<std::string> options_;
  bool verify_ = true;
};

/// True when the installation's public web page answers.
bool CheckInternetConnectivity();
