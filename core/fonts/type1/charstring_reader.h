// The bytes of a charstring, with the published cipher undone as they are read.
#pragma once

#include <cstdint>
#include <span>

namespace rip {

class CharstringReader {
 public:
  // `lead` bytes only start the cipher; -1 for a program in plain.
  CharstringReader(std::span<const uint8_t> program, int lead)
      : next_(program.data()), end_(next_ + program.size()), encrypted_(lead >= 0) {
    for (int i = 0; i < lead && !at_end(); ++i) byte();
  }
  bool at_end() const { return next_ == end_; }
  size_t left() const { return static_cast<size_t>(end_ - next_); }
  uint8_t byte() {
    uint8_t cipher = *next_++;
    if (!encrypted_) return cipher;
    auto plain = static_cast<uint8_t>(cipher ^ (key_ >> 8));
    key_ = static_cast<uint16_t>((cipher + key_) * 52845u + 22719u);
    return plain;
  }

  // The number that begins with a byte from 32 on. False when it is cut short.
  bool number(int first, int32_t& value) {
    if (first <= 246) {
      value = first - 139;
    } else if (first <= 254) {
      if (at_end()) return false;
      int low = byte();
      value = first <= 250 ? (first - 247) * 256 + low + 108 : -(first - 251) * 256 - low - 108;
    } else {
      if (left() < 4) return false;
      uint32_t word = 0;
      for (int i = 0; i < 4; ++i) word = word << 8 | byte();
      value = static_cast<int32_t>(word);
    }
    return true;
  }

 private:
  const uint8_t* next_;
  const uint8_t* end_;
  uint16_t key_ = 4330;
  bool encrypted_;
};

}  // namespace rip
