#pragma once

#include <atomic>
#include <filesystem>
#include <string>
#include <vector>

#include "clipboard/x_selection.h"

/// Carries the clipboard's text between the desktop and one viewer, as item files, and offers
/// files that the viewer copied to the desktop's programs.
///
/// A clipboard item, all numbers little-endian:
///
///   item header (64 bytes) | "1.0" (12) | data type (u32), 0: text | sender's system (u16)
///   | format (u8) | 0 (49 bytes) | data size (u32) | text in UTF-8 and a NUL
///
/// Both directions may run at the same time; each by one thread at a time.
class Clipboard {
 public:
  /// Writes what a program of the desktop offers into a new item file. Empty without text, and
  /// while the desktop shows what came from a viewer. `with_files`: the viewer may know of copied
  /// files. Else their text is none, as it holds their paths.
  std::string WriteSendFile(bool with_files = true);
  /// The files that were copied together with that text.
  std::vector<std::string> TakeCopiedFiles();

  /// Offers the text of a received item to the desktop's programs. False when it holds none.
  bool ApplyRecvFile(const std::string& path);
  void SetClipboardDataFromFileCopy(const std::vector<std::string>& paths);
  /// False when the viewer has copied something since then; else nothing older counts from now on.
  /// A short item may arrive before a long one that was copied earlier.
  bool IsNewest(std::filesystem::file_time_type copied);
  /// Withdraws what came from the viewer. What the desktop's programs offer stays.
  void StopSelectionOwner() { selection_.stop(); }
  /// Withdraws files only, not a text that the viewer has copied since.
  void StopFileCopy() {
    if (offers_files_) selection_.stop();
  }

 private:
  XSelection selection_;
  std::atomic<bool> offers_files_ = false;
  std::atomic<std::filesystem::file_time_type> newest_ = std::filesystem::file_time_type::min();
  std::vector<std::string> copied_files_;
};
