// The lines in which pools describe themselves.
#pragma once

#include <cinttypes>
#include <cstdint>
#include <cstdio>
#include <string>

namespace rip {

// Collects text; numbers are counts in decimal, addresses and sizes that were asked for in
// hexadecimal.
class Description {
 public:
  Description& text(const char* text) {
    text_ += text;
    return *this;
  }
  Description& sign(char sign) {
    text_ += sign;
    return *this;
  }
  Description& count(size_t number) {
    text_ += std::to_string(number);
    return *this;
  }
  Description& hex(size_t number) {
    char digits[17];
    snprintf(digits, sizeof digits, "%016" PRIX64, static_cast<uint64_t>(number));
    text_ += digits;
    return *this;
  }
  Description& address(const void* address) { return hex(reinterpret_cast<uintptr_t>(address)); }
  Description& range(const void* base, const void* limit) {
    return text("[").address(base).text(",").address(limit).text(")");
  }
  std::string take() { return std::move(text_); }

 private:
  std::string text_;
};

}  // namespace rip
