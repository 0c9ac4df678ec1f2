// Codes of any length, packed into bytes with the most significant bit first.
#pragma once

#include <cstdint>
#include <vector>

namespace rip::plugin::tiffout {

class BitWriter {
 public:
  // The lowest `length` bits of `code`, 24 at most.
  void put(uint32_t code, int length, std::vector<uint8_t>& out) {
    bits_ = bits_ << length | code;
    count_ += length;
    while (count_ >= 8) {
      count_ -= 8;
      out.push_back(uint8_t(bits_ >> count_));
    }
  }

  // Completes the last byte with zeros.
  void align(std::vector<uint8_t>& out) {
    if (count_ > 0) put(0, 8 - count_, out);
  }

 private:
  uint32_t bits_ = 0;
  int count_ = 0;  // bits that wait, fewer than 8 between calls
};

}  // namespace rip::plugin::tiffout
