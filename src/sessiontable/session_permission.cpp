#include "sessiontable/session_permission.h"

#include <algorithm>
#include <cctype>

namespace {

constexpr size_t kDigitsPerBlock = 16;

uint64_t HexValue(unsigned char digit) {
  return std::isdigit(digit) ? digit - '0' : std::tolower(digit) - 'a' + 10;
}

}  // namespace

bool SessionPermission::SetFromHex(const std::string& text) {
  text_.clear();
  blocks_.clear();
  if (text.empty()) return false;
  const bool prefixed = text.starts_with("0x") || text.starts_with("0X");
  size_t digits = 0;
  for (size_t i = text.size(); i-- > (prefixed ? 2 : 0);) {
    const auto c = static_cast<unsigned char>(text[i]);
    if (!std::isxdigit(c)) continue;
    if (digits % kDigitsPerBlock == 0) blocks_.push_back(0);
    blocks_.back() |= HexValue(c) << (4 * (digits++ % kDigitsPerBlock));
  }
  if (digits > 0) text_ = text;
  return true;
}

bool SessionPermission::Test(size_t bit) const {
  return bit / 64 < blocks_.size() && (blocks_[bit / 64] >> (bit % 64) & 1);
}

bool SessionPermission::Any() const {
  return std::any_of(blocks_.begin(), blocks_.end(), [](uint64_t block) { return block != 0; });
}
