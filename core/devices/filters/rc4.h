// The RC4 stream cipher, in which encrypting and decrypting are the same.
#pragma once

#include <cstdint>
#include <span>

namespace rip {

class Rc4 {
 public:
  explicit Rc4(std::span<const uint8_t> key);  // at least one byte

  uint8_t crypt(uint8_t byte) {
    uint8_t& a = state_[++i_];
    uint8_t& b = state_[j_ = static_cast<uint8_t>(j_ + a)];
    uint8_t sum = static_cast<uint8_t>(a + b);
    uint8_t old = a;
    a = b;
    b = old;
    return byte ^ state_[sum];
  }

 private:
  uint8_t state_[256];
  uint8_t i_ = 0;
  uint8_t j_ = 0;
};

// The whole of a short text at once; `output` may be `input`.
void rc4_crypt(std::span<const uint8_t> key, std::span<const uint8_t> input, uint8_t* output);

}  // namespace rip
