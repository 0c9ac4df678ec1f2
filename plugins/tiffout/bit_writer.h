// Codes of any length, packed into bytes with the most significant bit first.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace rip::plugin::tiffout {

// Small enough to stay in registers while a row is coded.
class Bits {
 public:
  // A code of `length` bits, 1 to 32.
  void put(uint32_t code, int length) {
    count_ += length;
    waiting_ |= uint64_t{code} << (64 - count_);
    // All eight bytes are stored, and those that are complete count. Nothing to guess wrong.
    const uint64_t bytes = __builtin_bswap64(waiting_);
    std::memcpy(to_, &bytes, sizeof bytes);
    to_ += count_ >> 3;
    waiting_ <<= count_ & ~7;
    count_ &= 7;
  }

  // Completes the last byte with zeros, and answers how many.
  int align() {
    const int zeros = -count_ & 7;
    if (zeros > 0) put(0, zeros);
    return zeros;
  }

 private:
  friend class BitWriter;

  uint8_t* to_ = nullptr;
  uint64_t waiting_ = 0;  // from the highest bit down
  int count_ = 0;         // fewer than 8 between calls
};

class BitWriter {
 public:
  // Appends the bytes that `put_codes(Bits&)` completes, which are `most` at most.
  template <typename Function>
  void write(size_t most, std::vector<uint8_t>& out, Function&& put_codes) {
    if (room_.size() < most + kSpare) room_.resize(most + kSpare);
    Bits bits = bits_;
    bits.to_ = room_.data();
    put_codes(bits);
    out.insert(out.end(), room_.data(), bits.to_);
    bits_ = bits;
  }

  int align(std::vector<uint8_t>& out) {
    int zeros = 0;
    write(1, out, [&](Bits& bits) { zeros = bits.align(); });
    return zeros;
  }

  // What another has written, without the zeros with which that has aligned its end.
  void append(std::span<const uint8_t> bytes, int zeros, std::vector<uint8_t>& out) {
    write(bytes.size(), out, [&](Bits& bits) {
      size_t at = 0;
      for (uint32_t word; at + sizeof word < bytes.size(); at += sizeof word) {
        std::memcpy(&word, &bytes[at], sizeof word);
        bits.put(__builtin_bswap32(word), 32);
      }
      for (; at + 1 < bytes.size(); ++at) bits.put(bytes[at], 8);
      if (at < bytes.size()) bits.put(bytes[at] >> zeros, 8 - zeros);
    });
  }

 private:
  static constexpr size_t kSpare = 16;

  std::vector<uint8_t> room_;
  Bits bits_;
};

}  // namespace rip::plugin::tiffout
