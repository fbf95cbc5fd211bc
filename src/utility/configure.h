#pragma once

#include <string>

/// Changes one setting, or asks the service to act, as `key` says. The file is written before the
/// service hears of it. Returns 0, or 1 with the reason on standard error; a refused value writes
/// nothing.
int ConfigureStreamer(const std::string& key, const std::string& value);

/// The keys with their values, for the help.
void PrintKeys();

/// The settings, for people (settings_report.cpp).
int PrintSettings();

/// "0", "1", "2" to the stored 16 (no additional password), 20 (security code), 24 (Linux login).
/// 0 for another number; text without a number counts as "0".
int SecOptToReqPassword(const std::string& text);

/// Where sound is heard: 0 on this computer, 1 at the viewer, 2 at both. False for other numbers.
bool SetSoundOption(int sound);
int GetSoundOption();
