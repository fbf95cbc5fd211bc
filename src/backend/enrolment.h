#pragma once

#include <string>
#include <vector>

/// Enrols the device with a deployment code and stores the settings that come with it, all at once:
/// until then, and after any failure, the device stays as it was.
///
/// 0: enrolled. 1: the request failed, no server of the enforced generation answers, or the
/// settings can't be stored. 2: refused, or an incomplete answer. 3: not a code, or not allowed
/// beside an RMM code. `messages` receives what the back end had to say. `print`: also tell on
/// standard error.
int VerifyDeployCode(std::string code, bool print, std::vector<std::string>& messages, bool reset);
