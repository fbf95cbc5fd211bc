#pragma once

#include <string>

/// The icon theme that the active desktop's user has chosen, as his settings daemon tells all
/// programs through the X server. Empty when there is none that this service could use.
std::string GetIconThemeName();
