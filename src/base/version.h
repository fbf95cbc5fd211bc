#pragma once

/// The product version, as the back end and the region table know it.
inline constexpr char kProductVersion[] = "3.8.2.0";
