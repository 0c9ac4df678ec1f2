// The cipher of `eexec`, in hexadecimal.
#include "plugins/crdmaker/crd_writer.h"

#include "plugins/crdmaker/refusal.h"

namespace rip::plugin::crdmaker {

// Text is enciphered into a staged string as it is written, and each write() or attach() moves as
// much as fits into the caller's buffer. The rest waits there for the next buffer.
CrdWriter::CrdWriter() : staged_("currentfile eexec\n") {
  write("crd:");  // four bytes that the interpreter drops
}

void CrdWriter::attach(std::span<char> buffer) {
  if (full()) length_ = 0;
  require(buffer.size() > length_, "there is no room for the text");
  output_ = buffer;
  move_staged();
}

void CrdWriter::write(std::string_view plain) {
  for (char byte : plain) {
    const uint8_t cipher = uint8_t(byte) ^ uint8_t(key_ >> 8);
    // The sum is at most 255 + 65535, so the product still fits 32 bits before it is cut to 16.
    key_ = uint16_t((uint32_t(cipher) + key_) * 52845 + 22719);
    append_hex(staged_, cipher);
  }
  move_staged();
}

void CrdWriter::move_staged() {
  const size_t count = staged_.copy(output_.data() + length_, output_.size() - length_);
  staged_.erase(0, count);
  length_ += count;
}

}  // namespace rip::plugin::crdmaker
