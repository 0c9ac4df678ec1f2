// LZW as TIFF has it: one stream of codes for each strip, 9 to 12 bits wide.
#include <algorithm>

#include "plugins/tiffout/bit_writer.h"
#include "plugins/tiffout/strip_coder.h"

namespace rip::plugin::tiffout {
namespace {

constexpr uint32_t kClear = 256, kEnd = 257, kFirst = 258;
constexpr uint32_t kLast = 4094;  // when this code is next the table starts anew
constexpr int kNone = -1;

class LzwCoder : public StripCoder {
 public:
  explicit LzwCoder(size_t row_bytes) : row_bytes_(row_bytes) {}

  // A byte ends one code at most, and now and then another clears the table.
  void code_row(const uint8_t* row, std::vector<uint8_t>& out) override {
    writer_.write(2 * row_bytes_ + 4, out, [&](Bits& bits) { code_bytes(row, bits); });
  }

  int end_strip(std::vector<uint8_t>& out) override {
    if (prefix_ == kNone) return 0;
    writer_.write(4, out, [&](Bits& bits) {
      put(uint32_t(prefix_), bits);
      // A reader adds an entry for that code too, before it reads the next.
      widen();
      put(kEnd, bits);
    });
    prefix_ = kNone;
    width_ = 9;
    return writer_.align(out);
  }

  bool can_resume() const override { return false; }

 private:
  static constexpr uint32_t kEmpty = ~0u;
  static constexpr int kSlots = 5003;
  struct Slot {
    uint32_t key = kEmpty;  // the byte and the code that it follows
    uint32_t code;
  };

  uint32_t key(uint8_t byte) const { return uint32_t(byte) << 12 | uint32_t(prefix_); }

  // The slot of the prefix followed by this byte, or the free one where it belongs.
  Slot& find(uint8_t byte) {
    const uint32_t wanted = key(byte);
    int at = byte << 4 ^ prefix_;
    const int step = at == 0 ? 1 : kSlots - at;
    while (slots_[at].key != wanted && slots_[at].key != kEmpty) {
      at -= step;
      if (at < 0) at += kSlots;
    }
    return slots_[at];
  }

  void code_bytes(const uint8_t* row, Bits& bits) {
    for (const uint8_t* const end = row + row_bytes_; row < end; row++) {
      if (prefix_ == kNone) {
        clear(bits);
        prefix_ = *row;
        continue;
      }
      Slot& slot = find(*row);
      if (slot.key != kEmpty) {
        prefix_ = int(slot.code);
        continue;
      }
      put(uint32_t(prefix_), bits);
      if (next_ == kLast) {
        clear(bits);
      } else {
        widen();
        slot = {key(*row), next_++};
      }
      prefix_ = *row;
    }
  }

  void put(uint32_t code, Bits& bits) const { bits.put(code, width_); }

  void widen() {
    if (next_ == (1u << width_) - 1) width_++;
  }

  void clear(Bits& bits) {
    put(kClear, bits);
    std::fill(std::begin(slots_), std::end(slots_), Slot{kEmpty, 0});
    next_ = kFirst;
    width_ = 9;
  }

  size_t row_bytes_;
  BitWriter writer_;
  int prefix_ = kNone;  // the code of the bytes that wait
  uint32_t next_ = kFirst;
  int width_ = 9;
  Slot slots_[kSlots];
};

}  // namespace

std::unique_ptr<StripCoder> make_lzw_coder(size_t row_bytes) {
  return std::make_unique<LzwCoder>(row_bytes);
}

}  // namespace rip::plugin::tiffout
