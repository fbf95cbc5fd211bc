/*
 * Runs HTTP requests through the curl program. Run settles the proxy, and RunOnce writes the
 * request as a curl configuration into a memory file, starts curl with it as standard input and
 * reads one pipe to its end. The status line that curl appends is then cut off, and an error
 * message is looked for in what remains. CommandLine renders the same request as a shell command
 * for display and logging but is not what gets executed, so a change to one of CommandLine and
 * Config usually belongs in the other too.
 */
#include "backend/curl_command.h"

#include <fcntl.h>
#include <glib.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <cstdio>

#include "backend/backend_host.h"
#include "backend/mask_secrets.h"
#include "base/base_thread.h"
#include "base/logger.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/text.h"
#include "base/unique_fd.h"

namespace {

// Indexed by method_, so the order has to match the method constants, with DELETE last. The
// content types below depend on theirs in the same way.
constexpr const char* kMethods[] = {"GET", "POST", "PUT", "DELETE"};
constexpr const char* kContentTypes[] = {"", "Content-Type: application/x-www-form-urlencoded",
                                         "Content-Type: application/json"};
constexpr char kWriteOut[] = " http_code:%{http_code}";
constexpr char kMask[] = "******";
constexpr int kBodyFd = 3;  // where curl finds the body: its configuration limits a line's length
constexpr int kInterruptPollMs = 250;
constexpr size_t kMaxAnswer = 16 * 1024 * 1024;  // files go to "--output"

// Escapes the four characters that keep a meaning for the shell inside double quotes.
std::string Quote(const std::string& text) {
  std::string quoted = "\"";
  for (char c : text) {
    if (c == '\\' || c == '"' || c == '$' || c == '`') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

/// One line of curl's configuration.
std::string ConfigLine(const std::string& option, const std::string& value) {
  std::string line = option + " \"";
  for (char c : value) {
    switch (c) {
      case '\\':
        line += "\\\\";
        break;
      case '"':
        line += "\\\"";
        break;
      case '\n':
        line += "\\n";
        break;
      case '\r':
        line += "\\r";
        break;
      case '\t':
        line += "\\t";
        break;
      case '\v':
        line += "\\v";
        break;
      default:
        line += c;
    }
  }
  return line + "\"\n";
}

/// Options as on a command line, written as configuration. False when a quote is missing.
bool AddOptions(const std::string& options, std::string& config) {
  int count = 0;
  char** words = nullptr;
  GError* error = nullptr;
  if (!g_shell_parse_argv(options.c_str(), &count, &words, &error)) {
    // Blank options are an error to GLib but simply mean none here, so they count as success.
    const bool empty = g_error_matches(error, G_SHELL_ERROR, G_SHELL_ERROR_EMPTY_STRING);
    g_clear_error(&error);
    return empty;
  }
  for (int i = 0; i < count; ++i) {
    const std::string option = words[i];
    // The substitute starts with a dash, so that the last word is taken as an option without a
    // value.
    const std::string next = i + 1 < count ? words[i + 1] : "-option";
    // A word that does not start with a dash is the value of the option before it, and so is a
    // lone "-". "--max-time 20" becomes one line with the value "20"; a value such as "-5" would
    // be read as an option.
    if (next == "-" || !next.starts_with('-')) {
      config += ConfigLine(option, next);
      ++i;
    } else {
      config += option + "\n";
    }
  }
  g_strfreev(words);
  return true;
}

/// Everything until the writer is gone: 0. Else why not: this thread was told to stop waiting,
/// or the writer does not come to an end.
int ReadAll(int fd, std::string& text) {
  char buffer[4095];
  while (true) {
    pollfd readable = {fd, POLLIN, 0};
    // The time-out lets a silent transfer notice an interruption within about 250 ms. A poll cut
    // short by a signal takes the same way and is repeated.
    if (poll(&readable, 1, kInterruptPollMs) <= 0) {
      if (ThreadInterrupted()) return ECANCELED;
      continue;
    }
    ssize_t size = read(fd, buffer, sizeof buffer);
    if (size == 0) return 0;
    if (size > 0)
      text.append(buffer, size);
    else if (errno != EINTR)
      return 0;
    // Checked after appending, so the text can exceed the limit by less than one buffer before the
    // transfer is given up.
    if (text.size() > kMaxAnswer) return EMSGSIZE;
  }
}

/// -1, and a line on standard error, for a text that is no number.
int ToNumber(const std::string& text) {
  int number = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error == std::errc()) return number;
  fprintf(stderr, "Failed to convert %s to int: %s\n", text.c_str(),
          std::make_error_code(error).message().c_str());
  return -1;
}

/// Takes curl's status line off the end of its output.
uint32_t TakeHttpStatus(std::string& output) {
  // Searches from the end, as the answer may hold the same word. For "{} http_code:200" the three
  // characters after the colon give 200, and the text is cut from "http_code" on.
  const size_t begin = output.rfind("http_code");
  if (begin == std::string::npos) return 0;
  const size_t colon = output.find(':', begin);
  const int status = colon == std::string::npos ? 0 : ToNumber(output.substr(colon + 1, 3));
  output.erase(begin);
  // curl writes 000 when no HTTP answer came. That and an unreadable number both end up as 0.
  return status > 0 ? status : 0;
}

/// A proxy's demand for credentials, in the words of older and of newer releases of curl.
bool ProxyRefused(const std::string& error) {
  return error.find("Received HTTP code 407 from proxy after CONNECT") != std::string::npos ||
         error.find("CONNECT tunnel failed, response 407") != std::string::npos;
}

/// curl's error code, and its message, which begins "curl: (28) ". The answer's own text may hold
/// the same words, so that only the code of the ended process tells whether there is one.
int FindError(int status, const std::string& output, std::string& error) {
  if (status == 0) return 0;
  // A curl ended by a signal has no exit code. It gets -1, for which no message is found, so the
  // whole output becomes the error.
  const int code = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  const size_t begin = output.find("curl: (" + std::to_string(code) + ")");
  error = output.substr(begin == std::string::npos ? 0 : begin);
  return begin == std::string::npos ? -1 : code;
}

}  // namespace

// Larger values are ignored and the former method stays, which keeps method_ a valid index into
// kMethods.
void CurlCommand::SetMethod(uint32_t method) {
  if (method <= DELETE) method_ = method;
}

void CurlCommand::SetContentType(uint32_t content_type) {
  if (content_type <= JSON) content_type_ = content_type;
}

std::string CurlCommand::GetCommand() {
  ChooseProxy();
  return CommandLine(false);
}

std::string CurlCommand::GetMaskedCommand() {
  ChooseProxy();
  return CommandLine(true);
}

void CurlCommand::ChooseProxy() {
  // A proxy set by the caller wins over the settings. The choice is stored in the member, so that
  // the displayed command and the request agree.
  if (proxy.IsValid()) return;
  if (ProxyInfo selected = GetCloudProxySettings().Selected(); selected.IsValid())
    proxy = std::move(selected);
}

std::string CurlCommand::CommandLine(bool masked) const {
  auto safe = [masked](const std::string& text) { return masked ? MaskSecrets(text) : text; };
  std::string command = "curl";
  if (proxy.IsValid()) {
    command +=
        " --proxy " + Quote(proxy.scheme + "://" + proxy.host + ":" + std::to_string(proxy.port));
    if (std::string account = proxy.GetUserInfo(); !account.empty()) {
      // Without a known scheme Basic is tried first; Run switches to NTLM if the proxy refuses.
      if (proxy.auth_scheme.empty() || proxy.auth_scheme == "basic") command += " --proxy-basic";
      if (proxy.auth_scheme == "ntlm") command += " --proxy-ntlm";
      command += " --proxy-user " + (masked ? kMask : Quote(account));
    }
  }
  command += std::string(" -w '") + kWriteOut + "' -sS --connect-timeout " +
             std::to_string(connect_timeout_) + " --request " + kMethods[method_] + " -1";
  if (content_type_ != NONE) command += std::string(" -H \"") + kContentTypes[content_type_] + "\"";
  if (!data_.empty()) command += " --data " + Quote(safe(data_));
  for (const std::string& header : headers_) {
    const size_t colon = header.find(':');
    // Header names ignore case, and 14 is the length of "Authorization:". The masked form keeps
    // the name and replaces the value.
    const bool secret = masked && g_ascii_strncasecmp(header.c_str(), "Authorization:", 14) == 0;
    command += " -H " + Quote(secret ? header.substr(0, colon + 1) + " " + kMask : header);
  }
  // Not quoted, because one entry may hold several words, such as "--max-time 20".
  for (const std::string& option : options_) command += " " + safe(option);
  const std::string url = masked && hide_query_ ? WithoutQuery(url_) : url_;
  return command + " " + Quote(safe(url)) + " 2>&1";
}

// The same request as the command line above, in the form of curl's configuration file.
bool CurlCommand::Config(std::string& config) const {
  config = "silent\nshow-error\n";
  if (proxy.IsValid()) {
    config +=
        ConfigLine("proxy", proxy.scheme + "://" + proxy.host + ":" + std::to_string(proxy.port));
    if (std::string account = proxy.GetUserInfo(); !account.empty()) {
      if (proxy.auth_scheme.empty() || proxy.auth_scheme == "basic") config += "proxy-basic\n";
      if (proxy.auth_scheme == "ntlm") config += "proxy-ntlm\n";
      config += ConfigLine("proxy-user", account);
    }
  }
  // Beside a file for the body, the pipe is standard error alone.
  config += ConfigLine("write-out", (output_ >= 0 ? "%{stderr}" : "") + std::string(kWriteOut)) +
            ConfigLine("connect-timeout", std::to_string(connect_timeout_)) +
            ConfigLine("request", kMethods[method_]) + "tlsv1\ngloboff\n" +
            ConfigLine("proto", "=http,https");  // root runs it: "file:" would read what is its own
  if (content_type_ != NONE) config += ConfigLine("header", kContentTypes[content_type_]);
  // Read from a file, plain "data" would drop line breaks; "data-binary" sends the body unchanged.
  if (!data_.empty())
    config += ConfigLine("data-binary", "@/proc/self/fd/" + std::to_string(kBodyFd));
  for (const std::string& header : headers_)
    if (!header.starts_with('@')) config += ConfigLine("header", header);  // "@": names a file
  for (const std::string& options : options_)
    if (!AddOptions(options, config)) return false;
  config += ConfigLine("url", url_);
  // A null character cannot be passed on in a configuration line, so the request is refused before
  // curl starts.
  return config.find('\0') == std::string::npos;
}

int CurlCommand::Run(std::string& error, uint32_t& http_status, std::string& response) {
  ChooseProxy();
  const int result = RunOnce(error, http_status, response);
  // Nobody said yet how this proxy authenticates: Basic was a guess.
  if (!proxy.auth_scheme.empty() || !ProxyRefused(error)) return result;
  proxy.auth_scheme = "ntlm";
  const int retried = RunOnce(error, http_status, response);
  // A 200 confirms the guess, which is then stored. After another outcome the scheme is cleared,
  // so the next Run begins with Basic again. Either way the caller gets the second attempt's
  // results.
  if (http_status == 200) {
    LogInfo(LOG_OBJ, "[{}] Update proxy authentication scheme to NTLM", "Send");
    Registry::Instance().WriteString("CloudProxyAuthScheme", "ntlm");
  } else {
    proxy.auth_scheme.clear();
  }
  return retried;
}

// One attempt with the proxy as it stands. It returns 0, curl's exit code, or -1 when curl could
// not be started, was given up or failed without a recognisable message.
int CurlCommand::RunOnce(std::string& error, uint32_t& http_status, std::string& response) {
  error.clear();
  http_status = 0;
  response.clear();

  std::string config;
  if (!Config(config)) {
    error = ErrnoToString(EINVAL);
    return -1;
  }
  // Passed as standard input, the configuration keeps credentials out of the argument list, which
  // other processes can see.
  const UniqueFd input = MemoryFile(config);
  const UniqueFd body = data_.empty() ? UniqueFd() : MemoryFile(data_);
  int ends[2];
  // O_CLOEXEC keeps the pipe out of other child processes. A copy of its write end there would
  // hold ReadAll up after curl is gone.
  if (!input || (!data_.empty() && !body) || pipe2(ends, O_CLOEXEC) != 0) {
    error = ErrnoToString(errno);
    return -1;
  }
  const UniqueFd output(ends[0]);
  UniqueFd write_end(ends[1]);
  // The position is the descriptor number in curl: 0 the configuration, 1 the output file or the
  // pipe, 2 the pipe, and 3 the body, which has to agree with kBodyFd.
  std::vector<int> descriptors = {input.get(), output_ >= 0 ? output_ : write_end.get(),
                                  write_end.get()};
  if (body) descriptors.push_back(body.get());  // kBodyFd
  const pid_t pid = Spawn("curl", {"--config", "-"}, descriptors);
  if (pid < 0) {
    error = ErrnoToString(errno);
    return -1;
  }
  // While this process holds the write end, the pipe does not come to an end and ReadAll would
  // wait on.
  write_end.reset();

  const int failure = ReadAll(output.get(), response);
  // curl may still be running after an interruption or an oversized answer, and waitpid below
  // would otherwise wait for its natural end.
  if (failure) kill(pid, SIGTERM);
  int status = 0;
  // A signal may cut the wait short. It is repeated, so that curl does not remain as a zombie and
  // status is filled in.
  while (waitpid(pid, &status, 0) < 0 && errno == EINTR) {
  }
  if (failure) {
    response.clear();
    error = ErrnoToString(failure);
    return -1;
  }
  // Comes before FindError, so that the status line does not become part of the error message.
  http_status = TakeHttpStatus(response);
  const int result = FindError(status, response, error);
  // Checked first, since composing and masking the texts is wasted work when trace is off.
  if (ShouldLog(LOG_OBJ, spdlog::level::trace))
    LogTrace(LOG_OBJ, "[{}] ({}:{}) \n{}\n\ncurl_ret = {}, http_status_code = {}, response =\n{}\n",
             "Run", __FILE__, __LINE__, CommandLine(true), result, http_status,
             hide_query_ ? kMask : MaskSecrets(response));
  return result;
}

// The result of Run is not needed: without an answer the status stays 0. Redirects are not
// followed, so the configured URL has to answer 200 itself, within 20 seconds in all.
bool CheckInternetConnectivity() {
  CurlCommand curl;
  curl.SetUrl(InstallSetting("ConnectivityCheckUrl"));
  curl.SetConnectTimeout(10);
  curl.SetOptions({"--max-time 20"});
  std::string error, response;
  uint32_t http_status = 0;
  curl.Run(error, http_status, response);
  return http_status == 200;
}
