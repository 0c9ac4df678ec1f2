// PackBits: runs of equal bytes and stretches of others, each row for itself.
#include <algorithm>

#include "plugins/tiffout/strip_coder.h"

namespace rip::plugin::tiffout {
namespace {

constexpr size_t kLongest = 128;

void put_literal(const uint8_t* from, const uint8_t* to, std::vector<uint8_t>& out) {
  while (from < to) {
    const size_t length = std::min(size_t(to - from), kLongest);
    out.push_back(uint8_t(length - 1));
    out.insert(out.end(), from, from + length);
    from += length;
  }
}

void put_run(uint8_t value, size_t length, std::vector<uint8_t>& out) {
  while (length > 0) {
    // One byte left over would have no code as a run.
    const size_t piece = length == kLongest + 1 ? kLongest / 2 : std::min(length, kLongest);
    out.push_back(uint8_t(1 - int(piece)));
    out.push_back(value);
    length -= piece;
  }
}

class PackBitsCoder : public StripCoder {
 public:
  explicit PackBitsCoder(size_t row_bytes) : row_bytes_(row_bytes) {}

  void code_row(const uint8_t* row, std::vector<uint8_t>& out) override {
    const uint8_t* const end = row + row_bytes_;
    const uint8_t* literal = row;
    for (const uint8_t* at = row; at < end;) {
      const uint8_t* next = at + 1;
      while (next < end && *next == *at) next++;
      const size_t run = size_t(next - at);
      // A pair within other bytes costs less as one of them than it saves.
      const bool lone_pair = run == 2 && literal < at && end - next >= 2 && next[0] != next[1];
      if (lone_pair) {
        at = next + 1;
      } else if (run == 1) {
        at = next;
      } else {
        put_literal(literal, at, out);
        put_run(*at, run, out);
        literal = at = next;
      }
    }
    put_literal(literal, end, out);
  }

 private:
  size_t row_bytes_;
};

}  // namespace

std::unique_ptr<StripCoder> make_packbits_coder(size_t row_bytes) {
  return std::make_unique<PackBitsCoder>(row_bytes);
}

}  // namespace rip::plugin::tiffout
