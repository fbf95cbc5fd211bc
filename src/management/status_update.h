#pragma once

#include <string>

#include "base/json.h"

/// The report of one change of this device's status, as POST /report_status takes it.
Json StatusUpdate(const char* status_code, const Json& data);

/// Sends it. True when the back end accepted it; else one line in the log.
bool SendStatusUpdate(const char* tag, const Json& report, const std::string& access_token);
