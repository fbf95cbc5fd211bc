#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

/// What is asked of a selection's owner.
enum class SelectionDataType { FileList, Text };

/// Some hundred thousand files; a limit against programs that never end.
constexpr size_t kLongestFileList = 64 << 20;

/// The CLIPBOARD selection of the desktop that DISPLAY names.
///
/// Publishing: one thread with an X connection and a hidden window of its own owns the selection
/// and answers other programs, until another one takes it or stop(). Large values go in pieces.
/// Any thread may call any method.
class XSelection {
 public:
  XSelection();
  ~XSelection();

  /// Offers a text, or files that were copied, in place of what was offered before. Nothing is
  /// offered for an empty one.
  void set_data(std::string text);
  void set_files(const std::vector<std::string>& paths);
  /// Withdraws it; never what another program offers. Takes at most about a second.
  void stop();

  /// Reads what another program offers, a text/uri-list for files. Empty without an answer
  /// within a second, and when this service is the owner: a viewer's text is not for others.
  /// Of a text that is longer than `limit` it gives the beginning; null are files that did not all
  /// come. `window`: the one that asks, for an owner that answers no other; 0: any.
  static std::optional<std::string> get_data(SelectionDataType type, size_t limit,
                                             const char* selection = "CLIPBOARD",
                                             uint32_t window = 0);

 private:
  class Owner;
  struct Offer;
  void Publish(Offer offer);

  mutable std::mutex mutex_;  // guards owner_, also while its thread is waited for
  std::unique_ptr<Owner> owner_;
};
