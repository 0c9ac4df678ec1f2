// Enciphers a text for `eexec`, and hands it out in buffers of the program's choosing.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace rip::plugin::crdmaker {

inline void append_hex(std::string& text, uint8_t byte) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  text += {kDigits[byte >> 4], kDigits[byte & 15]};
}

class CrdWriter {
 public:
  CrdWriter();

  // Goes on where it was in the buffer, unless that was full.
  void attach(std::span<char> buffer);
  void write(std::string_view plain);

  size_t length() const { return length_; }  // of what is in the buffer
  bool full() const { return length_ == output_.size(); }
  bool has_staged_text() const { return !staged_.empty(); }

 private:
  void move_staged();

  uint16_t key_ = 55665;
  std::string staged_;  // what has not fitted yet
  std::span<char> output_;
  size_t length_ = 0;
};

}  // namespace rip::plugin::crdmaker
