#pragma once

#include <sys/time.h>

#include <cstdint>

#include "backend/reports.h"
#include "base/json.h"

/// The back end's results that the machine tells apart.
inline constexpr int kSuccess = 20200;
inline constexpr int kLoginExpired = 41406;
/// curl's result for a request that took too long.
inline constexpr int kCurlTimeout = 28;

/// The answer of one back-end request, with its time for the usage statistics.
struct BackendCall {
  BackendCall() { gettimeofday(&start, nullptr); }

  bool Answered() const { return answer.is_object(); }
  bool AnsweredOk() const { return Answered() && http_status == 200; }
  int Result() const { return JsonToInt(JsonMember(answer, "result")); }
  const Json& Data(const char* key) const { return JsonMember(JsonMember(answer, "data"), key); }
  const Json& Command(const char* key) const {
    return JsonMember(JsonMember(answer, "commands"), key);
  }
  void Report(int api, int result) const {
    ReportApiError(api, start.tv_sec, start.tv_usec, static_cast<int>(http_status), result);
  }

  timeval start;
  uint32_t http_status = 0;
  Json answer;
};
