// Coding rows as runs, and drawing them.
//
// Equal rows that follow each other are one group: how many they are, from 1 to 255, and the length
// of their code, 16 bits; then the code. It is a row of numbers, alternately of pixels outside and
// inside, ending with the last ones inside. Each is written in digits of three bits, the least
// first, with a fourth bit that says whether another follows: two digits to a byte.
#include "core/render/run_form.h"

#include <algorithm>
#include <cstring>

#include "core/geometry/edge_scan.h"
#include "core/render/bit_runs.h"
#include "memory/growing_array.h"

namespace rip {

namespace {

constexpr size_t kHeader = 3;
constexpr int kMostRepeats = 255;

class RunWriter {
 public:
  [[nodiscard]] bool add_run(int32_t first, int32_t last) {
    return number(first - end_) && number(last - first + 1) && ((end_ = last + 1), true);
  }
  // Ends the row; the next one begins.
  [[nodiscard]] bool end_row() {
    if (half_ && !code_.push(digits_)) return false;
    half_ = false;
    end_ = 0;
    size_t length = code_.size() - row_ - kHeader;
    if (length > 0xffff) return false;
    if (same_as_last(length)) {
      ++code_[last_];
      code_.truncate(row_);
    } else {
      code_[row_] = 1;
      code_[row_ + 1] = static_cast<uint8_t>(length >> 8);
      code_[row_ + 2] = static_cast<uint8_t>(length);
      last_ = row_;
      row_ = code_.size();
    }
    return begin_row();
  }
  [[nodiscard]] bool begin_row() { return code_.push(0) && code_.push(0) && code_.push(0); }

  size_t size() const { return row_; }
  const uint8_t* data() const { return code_.data(); }

 private:
  bool same_as_last(size_t length) const {
    return row_ && code_[last_] < kMostRepeats && row_ - last_ - kHeader == length &&
           std::memcmp(&code_[last_ + kHeader], code_.data() + row_ + kHeader, length) == 0;
  }

  bool number(int32_t value) {
    do {
      int32_t more = value > 7 ? 8 : 0;
      if (!digit(static_cast<uint8_t>((value & 7) | more))) return false;
      value >>= 3;
    } while (value);
    return true;
  }
  bool digit(uint8_t digit) {
    half_ = !half_;
    if (half_) return (digits_ = static_cast<uint8_t>(digit << 4)), true;
    return code_.push(digits_ | digit);
  }

  GrowingArray<uint8_t, 1024> code_;
  size_t last_ = 0;  // where the group before begins
  size_t row_ = 0;   // where the row under way begins
  int32_t end_ = 0;  // of the run before, in pixels
  bool half_ = false;
  uint8_t digits_ = 0;  // the first of a byte
};

class CodeReader {
 public:
  CodeReader(const uint8_t* code, size_t length) : code_(code), end_(code + length) {}

  bool next_run(int32_t& first, int32_t& last) {
    if (code_ == end_) return false;
    first = at_ + number();
    at_ = first + number();
    last = at_ - 1;
    return last >= first;  // half a byte that was left over reads as no pixels
  }

 private:
  int32_t number() {
    int32_t value = 0;
    for (int shift = 0; code_ < end_; shift += 3) {
      uint8_t digit = half_ ? *code_++ & 15 : *code_ >> 4;
      half_ = !half_;
      value |= (digit & 7) << shift;
      if (!(digit & 8)) break;
    }
    return value;
  }

  const uint8_t* code_;
  const uint8_t* end_;
  bool half_ = false;
  int32_t at_ = 0;
};

bitmap_form* coded_form(mm_pool* pool, const RunWriter& writer, int32_t width, int32_t height) {
  bitmap_form* form = form_alloc_coded(pool, width, height, writer.size());
  if (form) std::memcpy(form->data, writer.data(), writer.size());
  return form;
}

void draw_runs(RenderContext& context, const bitmap_form& form, int32_t x, int32_t y) {
  const pixel_box& clip = context.clip;
  uint8_t* row = context.target_row;
  const uint8_t* code = form.data;
  for (int32_t top = y, end = y + form.height; top < end && top <= clip.y2;) {
    int32_t bottom = top + code[0] - 1;
    size_t length = size_t{code[1]} << 8 | code[2];
    int32_t first_row = std::max(top, clip.y1), last_row = std::min(bottom, clip.y2);
    if (first_row <= last_row) {
      context.place(first_row);
      CodeReader reader(code + kHeader, length);
      for (int32_t first, last; reader.next_run(first, last);) {
        first = std::max(first + x, clip.x1);
        last = std::min(last + x, clip.x2);
        if (first <= last) block_dispatch(context, first_row, last_row, first, last);
      }
    }
    code += kHeader + length;
    top = bottom + 1;
  }
  context.target_row = row;
}

}  // namespace

bitmap_form* form_compress(mm_pool* pool, const bitmap_form& form) {
  return form_compress(pool, form, form.size);
}

bitmap_form* form_compress(mm_pool* pool, const bitmap_form& form, size_t limit) {
  LowMemoryMode optional(kNoVMerror | kPurgeActions);
  RunWriter writer;
  if (!writer.begin_row()) return nullptr;
  for (int32_t y = 0; y < form.height; ++y) {
    bool written = true;
    for_bit_runs(
        reinterpret_cast<const uint32_t*>(form.row(y)), 0, form.width - 1,
        [&](int32_t first, int32_t last) { written = written && writer.add_run(first, last); });
    if (!written || !writer.end_row() || writer.size() >= limit) return nullptr;
  }
  return coded_form(pool, writer, form.width, form.height);
}

bitmap_form* form_from_edges(mm_pool* pool, const edge_list& edges, FillFlags rule,
                             const pixel_box& box) {
  RunWriter writer;
  if (!writer.begin_row()) return nullptr;
  int32_t row = box.y1;
  auto rows_up_to = [&](int32_t end) {
    for (; row < end; ++row) {
      if (!writer.end_row()) return false;
    }
    return true;
  };
  EdgeScan scan(edges, rule, box);
  bool scanned = scan.run([&](int32_t y, int32_t x1, int32_t x2) {
    return rows_up_to(y) && writer.add_run(x1 - box.x1, x2 - box.x1);
  });
  if (!scanned || !rows_up_to(box.y2 + 1)) return nullptr;
  return coded_form(pool, writer, box.x2 - box.x1 + 1, box.y2 - box.y1 + 1);
}

void draw_form(RenderContext& context, const bitmap_form& form, int32_t x, int32_t y) {
  form.kind == FormKind::runs ? draw_runs(context, form, x, y) : form_dispatch(context, form, x, y);
}

}  // namespace rip
