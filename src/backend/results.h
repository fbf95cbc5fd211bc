#pragma once

/// What callers tell apart among the back end's results, the "result" of its answers.
inline constexpr int kBackendSuccess = 20200;
inline constexpr int kBackendLoginExpired = 41406;
/// curl's result for a request that took too long.
inline constexpr int kCurlTimeout = 28;
