#pragma once

/// The product version, as the back end and the region table know it: that of the top
/// CMakeLists.txt.
extern const char* const kProductVersion;
