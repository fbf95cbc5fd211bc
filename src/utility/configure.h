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

/// Where sound is heard: 0 on this computer, 1 at the viewer, 2 at both. False for other numbers.
bool SetSoundOption(int sound);
int GetSoundOption();
