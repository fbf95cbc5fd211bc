#pragma once

#include <boost/container/vector.hpp>
#include <cstddef>
#include <future>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/json.h"

/// Bytes of a file on their way. Growing one does not have to zero the new bytes.
using FileBlock = boost::container::vector<std::byte>;

/// A request for a file transfer: the JSON text of a record.
///
/// Names of files are bytes, and some are no UTF-8. They travel as they are, though JSON does not
/// allow it.
class FtcRequest {
 public:
  /// Empty for a text that is no JSON object.
  static std::optional<FtcRequest> Parse(std::string_view text);

  /// Numbers and truth values are read as text too; all else is empty.
  std::string Text(const char* key) const;
  const Json& operator[](const char* key) const { return JsonMember(json_, key); }

 private:
  Json json_;
};

/// An answer to such a request. All its values are texts; members keep their order.
class FtcAnswer {
 public:
  explicit FtcAnswer(std::string_view request) { Add("request", request); }
  FtcAnswer& Add(const char* key, std::string_view value);
  FtcAnswer& Add(const char* key, uint64_t value) { return Add(key, std::to_string(value)); }
  /// "blocks": the numbers from 0 on.
  FtcAnswer& AddBlocks(uint64_t count);
  std::string Dump() const;

 private:
  OrderedJson json_;
};

/// The JSON text of an answer, maybe one that another thread still works on.
class FtcText {
 public:
  FtcText(std::string text = "") : text_(std::move(text)) {}
  /// `held`: the bytes that the work needs meanwhile.
  FtcText(std::future<std::string> text, size_t held) : later_(std::move(text)), held_(held) {}

  bool empty() const { return !later_.valid() && text_.empty(); }
  /// Bytes of memory, before Take.
  size_t size() const { return text_.size() + held_; }
  /// Waits for it. To be called once.
  std::string Take() { return later_.valid() ? later_.get() : std::move(text_); }

 private:
  std::string text_;
  std::future<std::string> later_;
  size_t held_ = 0;
};

/// Why a transfer did not begin. Empty when the request does not say which file it is about.
std::string TransferErrorAnswer(const FtcRequest& request, std::string_view error);
