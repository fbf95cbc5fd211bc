#pragma once

#include <string>

#include "gui/widgets.h"

/// Lets a deployment restyle the main window by a JSON file beside the program. Without that file,
/// and for what is missing or wrong in it, the window stays as it is.
///
///   WindowTitle, InstructionText              text
///   BannerImage, SessionCodeImage             a PNG in hexadecimal digits
///   BackgroundColor, InstructionColor, SessionCodeColor, StatusTextColor
///                                             {"red": 0 to 255, "green": .., "blue": ..}
void ApplyTheme(const std::string& path, const WindowDescription& ui);
