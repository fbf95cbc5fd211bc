/*
 * Holds the start time, HTTP status and JSON of one request; the clock starts on construction, so
 * the object must be made right before sending.
 */
#pragma once

#include <sys/time.h>

#include <cstdint>

#include "backend/reports.h"
#include "backend/results.h"
#include "base/json.h"

/// The answer of one back-end request, with its time for the usage statistics.
struct BackendCall {
  BackendCall() { gettimeofday(&start, nullptr); }

  bool Answered() const { return answer.is_object(); }
  // A JSON object that comes with status 404 counts as answered, but not as OK.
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
