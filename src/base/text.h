#pragma once

#include <boost/system/error_code.hpp>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

/// Percent-encoding; letters, digits, "-._~" and the characters of `keep` stay.
std::string UriEscape(const std::string& text, const char* keep = nullptr, bool keep_utf8 = false);

/// These change the letters A to Z only, whatever the locale.
std::string LowerCase(std::string text);
std::string UpperCase(std::string text);

std::string Base64Encode(std::string_view text);
std::string Base64EncodeBytes(const std::vector<uint8_t>& bytes);
/// Skips characters outside the alphabet, such as line breaks.
std::string Base64Decode(const std::string& text);
std::vector<uint8_t> Base64DecodeBytes(const std::string& text);

/// Upper-case hexadecimal of a number given as words, the least significant first.
std::string BigNumToHex(const std::vector<uint64_t>& words);
std::string ToHex(const void* data, size_t size, bool upper = false);

/// strftime in local time or UTC, at most 99 characters.
std::string FormatTime(const char* format, bool local, time_t time);
std::string FormatTime(const char* format, time_t time, bool local) = delete;

/// Copies at most size - 1 bytes, always terminates, returns the source's length.
size_t StrLCopy(char* destination, const char* source, size_t size);

/// Characters drawn evenly from the alphabet by the system's random source, fit for
/// passwords.
std::string RandomString(size_t length, std::string_view alphabet);

/// The local time of day as the decimal digits HHMMSScc, 4 bits each.
uint32_t GetBcdTimeStamp();

/// One word that a POSIX shell passes on unchanged.
std::string ShellQuote(std::string_view word);

std::string ErrnoToString(int error);
std::string ErrnoToString(const std::error_code& error);
std::string ErrnoToString(const boost::system::error_code& error);
