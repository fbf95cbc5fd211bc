#pragma once

#include <string>

/// The utility's file under this name is the launcher of the on-demand edition.
inline constexpr char kLauncherName[] = "QuillmereKIV";

/// Tag of this program's log lines, which all go to the first module logger.
inline constexpr char kTag[] = "QMUtility";

/// The running executable's own file name; links to it don't count.
std::string GetProgramName();

/// Opens the log, if this user may write it, and chooses the configuration file. Once, first.
void SetupLogAndRegistry();

/// Uses the installation's configuration file if there is one and `prefer_fixed`, else the
/// candidate. False without either; the store's path then stays.
bool SetRegistryPath(bool prefer_fixed, const std::string& candidate);

/// Tells a person why a change could not be stored, and what helps. Says nothing when the
/// configuration file can be written.
bool ExplainUnwritable();
/// The same for reading.
bool ExplainUnreadable();
