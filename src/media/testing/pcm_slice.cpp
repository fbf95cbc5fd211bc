#include "media/testing/pcm_slice.h"

#include <algorithm>
#include <array>

namespace {

constexpr size_t kMacroblock = 16;

/// The arithmetic coder of H.264, with the few contexts that macroblocks of plain pixels need.
class Cabac {
 public:
  explicit Cabac(std::vector<uint8_t>* bytes, size_t bits) : bytes_(*bytes), bits_(bits) {}

  struct Context {
    int state = 0;
    bool likely = false;
  };
  static Context Make(int slope, int offset, int qp) {
    const int state = std::clamp((slope * std::clamp(qp, 0, 51) >> 4) + offset, 1, 126);
    return state <= 63 ? Context{63 - state, false} : Context{state - 64, true};
  }

  void Begin() {
    low_ = 0;
    range_ = 510;
    first_ = true;
    outstanding_ = 0;
  }

  void Encode(Context* context, bool bin) {
    const int unlikely = kRange[static_cast<size_t>(context->state)][range_ >> 6 & 3];
    range_ -= unlikely;
    if (bin == context->likely) {
      context->state = std::min(context->state + 1, 62);
    } else {
      low_ += range_;
      range_ = unlikely;
      if (context->state == 0) context->likely = !context->likely;
      context->state = kAfterUnlikely[static_cast<size_t>(context->state)];
    }
    Renormalise();
  }

  /// Ends the coding when `end`, with a last bit 1.
  void Terminate(bool end) {
    range_ -= 2;
    if (!end) return Renormalise();
    low_ += range_;
    range_ = 2;
    Renormalise();
    Put(low_ >> 9 & 1);
    Write(low_ >> 8 & 1);
    Write(1);
  }

  void Align(bool bit) {
    while (bits_ % 8 != 0) Write(bit);
  }
  void Append(uint8_t byte) {
    bytes_.push_back(byte);
    bits_ += 8;
  }

 private:
  static const uint8_t kRange[64][4];
  static const uint8_t kAfterUnlikely[64];

  void Renormalise() {
    while (range_ < 256) {
      if (low_ < 256) {
        Put(0);
      } else if (low_ >= 512) {
        low_ -= 512;
        Put(1);
      } else {
        low_ -= 256;
        ++outstanding_;
      }
      range_ <<= 1;
      low_ <<= 1;
    }
  }
  void Put(bool bit) {
    if (!first_) Write(bit);
    first_ = false;
    for (; outstanding_ > 0; --outstanding_) Write(!bit);
  }
  void Write(bool bit) {
    if (bits_ % 8 == 0) bytes_.push_back(0);
    if (bit) bytes_.back() |= static_cast<uint8_t>(0x80 >> bits_ % 8);
    ++bits_;
  }

  std::vector<uint8_t>& bytes_;
  size_t bits_;
  int low_ = 0, range_ = 0, outstanding_ = 0;
  bool first_ = true;
};

const uint8_t Cabac::kRange[64][4] = {
    {128, 176, 208, 240}, {128, 167, 197, 227}, {128, 158, 187, 216}, {123, 150, 178, 205},
    {116, 142, 169, 195}, {111, 135, 160, 185}, {105, 128, 152, 175}, {100, 122, 144, 166},
    {95, 116, 137, 158},  {90, 110, 130, 150},  {85, 104, 123, 142},  {81, 99, 117, 135},
    {77, 94, 111, 128},   {73, 89, 105, 122},   {69, 85, 100, 116},   {66, 80, 95, 110},
    {62, 76, 90, 104},    {59, 72, 86, 99},     {56, 69, 81, 94},     {53, 65, 77, 89},
    {51, 62, 73, 85},     {48, 59, 69, 80},     {46, 56, 66, 76},     {43, 53, 63, 72},
    {41, 50, 59, 69},     {39, 48, 56, 65},     {37, 45, 54, 62},     {35, 43, 51, 59},
    {33, 41, 48, 56},     {32, 39, 46, 53},     {30, 37, 43, 50},     {29, 35, 41, 48},
    {27, 33, 39, 45},     {26, 31, 37, 43},     {24, 30, 35, 41},     {23, 28, 33, 39},
    {22, 27, 32, 37},     {21, 26, 30, 35},     {20, 24, 29, 33},     {19, 23, 27, 31},
    {18, 22, 26, 30},     {17, 21, 25, 28},     {16, 20, 23, 27},     {15, 19, 22, 25},
    {14, 18, 21, 24},     {14, 17, 20, 23},     {13, 16, 19, 22},     {12, 15, 18, 21},
    {12, 14, 17, 20},     {11, 14, 16, 19},     {11, 13, 15, 18},     {10, 12, 15, 17},
    {10, 12, 14, 16},     {9, 11, 13, 15},      {9, 11, 12, 14},      {8, 10, 12, 14},
    {8, 9, 11, 13},       {7, 9, 11, 12},       {7, 9, 10, 12},       {7, 8, 10, 11},
    {6, 8, 9, 11},        {6, 7, 9, 10},        {6, 7, 8, 9},         {2, 2, 2, 2}};
const uint8_t Cabac::kAfterUnlikely[64] = {
    0,  0,  1,  2,  2,  4,  4,  5,  6,  7,  8,  9,  9,  11, 11, 12, 13, 13, 15, 15, 16, 16,
    18, 18, 19, 19, 21, 21, 22, 22, 23, 24, 24, 25, 26, 26, 27, 27, 28, 29, 29, 30, 30, 30,
    31, 32, 32, 33, 33, 33, 34, 34, 35, 35, 35, 36, 36, 36, 37, 37, 37, 38, 38, 63};

void AppendPixels(Cabac* coder, const Nv12Picture& picture, size_t left, size_t top) {
  const auto at = [&](const uint8_t* plane, size_t column, size_t row, size_t last_row) {
    return plane[std::min(row, last_row) * picture.pitch + column];
  };
  for (size_t y = top; y < top + kMacroblock; ++y)
    for (size_t x = left; x < left + kMacroblock; ++x)
      coder->Append(at(picture.luma, std::min(x, picture.width - 1), y, picture.height - 1));
  for (size_t part : {0, 1})
    for (size_t y = top / 2; y < (top + kMacroblock) / 2; ++y)
      for (size_t x = left / 2; x < (left + kMacroblock) / 2; ++x)
        coder->Append(at(picture.chroma, 2 * std::min(x, picture.width / 2 - 1) + part, y,
                         picture.height / 2 - 1));
}

}  // namespace

std::vector<uint8_t> MakePcmSlice(std::span<const uint8_t> header, size_t bits, bool idr, int qp,
                                  const Nv12Picture& picture) {
  std::vector<uint8_t> bytes(header.begin(), header.end());
  Cabac coder(&bytes, bits);
  coder.Align(true);
  // Whether a neighbour is skipped or of another type chooses the context: here none ever is.
  std::array skip = {Cabac::Make(23, 33, qp), Cabac::Make(23, 2, qp), Cabac::Make(21, 0, qp)};
  std::array intra = {Cabac::Make(20, -15, qp), Cabac::Make(2, 54, qp), Cabac::Make(3, 74, qp)};
  Cabac::Context is_intra = Cabac::Make(1, 9, qp), intra_in_p = Cabac::Make(5, 57, qp);

  const size_t columns = (picture.width + kMacroblock - 1) / kMacroblock;
  const size_t rows = (picture.height + kMacroblock - 1) / kMacroblock;
  coder.Begin();
  for (size_t i = 0; i < columns * rows; ++i) {
    const size_t column = i % columns, row = i / columns;
    const size_t neighbours = (column > 0) + (row > 0);
    if (idr) {
      coder.Encode(&intra[neighbours], true);
    } else {
      coder.Encode(&skip[neighbours], false);
      coder.Encode(&is_intra, true);
      coder.Encode(&intra_in_p, true);
    }
    coder.Terminate(true);  // plain pixels follow
    coder.Align(false);
    AppendPixels(&coder, picture, column * kMacroblock, row * kMacroblock);
    coder.Begin();
    coder.Terminate(i + 1 == columns * rows);
  }
  return Escape(bytes);
}

std::vector<uint8_t> Escape(std::span<const uint8_t> unit) {
  constexpr size_t kStartCode = 4;
  std::vector<uint8_t> escaped(unit.begin(), unit.begin() + kStartCode);
  int zeros = 0;
  for (const uint8_t byte : unit.subspan(kStartCode)) {
    if (zeros >= 2 && byte <= 3) {
      escaped.push_back(3);
      zeros = 0;
    }
    escaped.push_back(byte);
    zeros = byte == 0 ? zeros + 1 : 0;
  }
  return escaped;
}
