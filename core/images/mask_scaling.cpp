// Enlarging masks. Each sample becomes a block of 4 by 4; at an edge, the first template that fits
// the 5 by 5 samples around it says which corners of the block to fill in or to cut off.
#include <algorithm>
#include <vector>

#include "core/images/scaling_filters.h"

namespace rip {

namespace {

enum Variants { kTurned = 1, kMirrored = 2 };

// Row by row from the top; a dot stands for either value.
struct Template {
  const char* around;
  const char* block;
  int variants;
};

constexpr Template kAroundEmpty[] = {
    {"..000 .1001 .101. .111. .....", "0000 0000 0001 0011", kTurned | kMirrored},
    {".1001 .101. .101. .111. .....", "0000 0001 0001 0011", kTurned | kMirrored},
    {"00001 .101. .101. .111. .....", "0000 0001 0001 0011", kTurned | kMirrored},
    {"..... .101. .101. .111. .....", "0000 0000 0000 0000", kTurned},
    {"..... .101. .101. .110. .....", "0000 0000 0001 0011", kTurned | kMirrored},
    {"..... 00000 .101. .111. .....", "0000 0000 0000 0000", kTurned},
    {"..01. ..01. 0001. 1111. .....", "0000 0000 0000 0000", kTurned},
    {"..... ..01. .001. .110. .....", "0001 0001 0011 1111", kTurned},
    {"..00. ..01. 0001. 011.. .....", "0001 0001 0011 1111", kTurned},
    {"..00. ..01. 0001. 111.. .....", "0000 0001 0001 0011", kTurned | kMirrored},
    {"..... ..1.. .101. ..1.. .....", "0000 0000 0000 0000", 0},
    {"..... .00.. .100. ..11. .....", "0000 0000 1000 1110", kTurned | kMirrored},
    {"..... ..0.. .101. ..1.. .....", "0000 0000 1001 1111", kTurned},
    {"..... .00.. .100. ..10. .....", "0000 0000 1000 1100", kTurned},
};
constexpr Template kAroundPainted[] = {
    {".1... .01.. .011. .0001 .....", "1111 0111 0111 0001", kTurned},
    {".1... .01.. .011. .0000 .....", "1111 0111 0111 0011", kTurned | kMirrored},
    {".00.. .01.. .011. .001. .....", "1111 1111 1111 0111", kTurned | kMirrored},
    {"..... .000. 0010. 1110. .....", "1111 1111 1111 1111", kTurned | kMirrored},
    {"..... .1.1. .010. .000. .....", "1111 1111 1111 0110", kTurned},
    {"..... ..00. .010. .001. .....", "1110 1111 1111 0111", kTurned},
    {"..... ...1. .110. .000. .....", "1111 1111 1110 1000", kTurned | kMirrored},
    {"..... .00.. .01.. .1... .....", "0111 1111 1111 1111", kTurned | kMirrored},
};

constexpr int kWindow = 5;

// The sample in row r and column c of the window is bit 5c + r, so that moving on is a shift.
struct Rule {
  uint32_t pattern = 0;
  uint32_t care = 0;
  uint16_t block = 0;  // row by row from the highest bit
};

// Of a square of this size that has been turned to the left, and then mirrored.
char cell(const char* square, int size, int row, int column, int turns, bool mirrored) {
  if (mirrored) column = size - 1 - column;
  for (; turns > 0; --turns) {
    std::swap(row, column);
    column = size - 1 - column;
  }
  return square[row * (size + 1) + column];
}

Rule make_rule(const Template& given, int turns, bool mirrored) {
  Rule rule;
  for (int i = 0; i < kWindow * kWindow; ++i) {
    char sample = cell(given.around, kWindow, i % kWindow, i / kWindow, turns, mirrored);
    rule.pattern |= uint32_t{sample == '1'} << i;
    rule.care |= uint32_t{sample != '.'} << i;
  }
  for (int i = 0; i < kMaskScale * kMaskScale; ++i) {
    char sample = cell(given.block, kMaskScale, i / kMaskScale, i % kMaskScale, turns, mirrored);
    rule.block = static_cast<uint16_t>(rule.block << 1 | (sample == '1'));
  }
  return rule;
}

std::vector<Rule> make_rules(std::span<const Template> templates) {
  std::vector<Rule> rules;
  for (const Template& given : templates) {
    for (int turns = 0; turns < (given.variants & kTurned ? 4 : 1); ++turns) {
      rules.push_back(make_rule(given, turns, false));
      if (given.variants & kMirrored) rules.push_back(make_rule(given, turns, true));
    }
  }
  return rules;
}

uint16_t block_for(uint32_t window) {
  constexpr uint32_t kInnerNine = 0b01110'01110'01110'00000;
  constexpr int kCentre = 12;
  static const std::vector<Rule> rules[2] = {make_rules(kAroundEmpty), make_rules(kAroundPainted)};
  bool painted = window >> kCentre & 1;
  if ((window & kInnerNine) != (painted ? kInnerNine : 0)) {
    for (const Rule& rule : rules[painted]) {
      if ((window & rule.care) == rule.pattern) return rule.block;
    }
  }
  return painted ? 0xffff : 0;
}

class MaskScaling : public image_filter {
 public:
  explicit MaskScaling(SampleSize from) : width_(size_t(from.width)), height_(from.height) {}
  bool allocate() {
    columns_ = pool_array<uint8_t>(mm_pool_temp, width_ + kAhead);
    blocks_ = pool_array<uint16_t>(mm_pool_temp, width_);
    out_ = pool_array<uint16_t>(mm_pool_temp, width_ * kMaskScale);
    return columns_ && blocks_ && out_;
  }

  // Beyond the mask nothing is painted.
  bool push(const uint16_t* row) override {
    return advance(row) && (taken_ < height_ || (advance(nullptr) && advance(nullptr)));
  }

 private:
  static constexpr int kAhead = kWindow / 2;

  bool advance(const uint16_t* row) {
    for (size_t x = 0; x < width_; ++x) {
      columns_[x] = static_cast<uint8_t>(columns_[x] >> 1 | (row ? row[x] << (kWindow - 1) : 0));
    }
    if (++taken_ <= kAhead) return true;
    uint32_t window = 0;
    for (size_t x = 0; x < width_ + kAhead; ++x) {
      window = window >> kWindow | uint32_t{columns_[x]} << kWindow * (kWindow - 1);
      if (x >= kAhead) blocks_[x - kAhead] = block_for(window);
    }
    return give_rows();
  }

  bool give_rows() {
    for (int first_bit = 15; first_bit > 0; first_bit -= kMaskScale) {
      for (size_t x = 0; x < width_ * kMaskScale; ++x) {
        out_[x] = blocks_[x / kMaskScale] >> (size_t(first_bit) - x % kMaskScale) & 1;
      }
      if (!next->push(out_.get())) return false;
    }
    return true;
  }

  size_t width_;
  int32_t height_;
  int32_t taken_ = 0;
  PoolArray<uint8_t> columns_;  // the last five rows of each, the newest highest
  PoolArray<uint16_t> blocks_, out_;
};

}  // namespace

image_filter_ptr mask_scaling_filter_create(SampleSize from) {
  std::unique_ptr<MaskScaling> filter(new MaskScaling(from));
  return filter && filter->allocate() ? std::move(filter) : nullptr;
}

}  // namespace rip
