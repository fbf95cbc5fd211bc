#pragma once

#include <string>

/// Hosts of the usage statistics and of the event reports. Empty: none are sent.
std::string GetTrackingApiHost();
std::string GetTrackingCasHost();
void SetTrackingHosts(const std::string& api, const std::string& cas);

/// Reports a finished back-end call that began at `seconds` and `microseconds`. Both reports
/// return at once and always 0; a background thread sends them, and drops them when the
/// statistics server is too slow.
int ReportApiError(int api, long seconds, long microseconds, int http_status, int result);
int ReportEvent(int at, int tb, int err);
