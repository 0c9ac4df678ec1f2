// How the program's rows differ from those of a file.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace rip::plugin::tiffout {

enum class RowForm {
  as_in_file,
  words,     // the leftmost pixel is the highest bit of a 32-bit word
  inverted,  // rows of this form consist of whole words, too
};

// Gives rows as the file has them. The program's stay as they are: it may still look at them.
class RowConverter {
 public:
  RowConverter(RowForm form, size_t bytes) : form_(form), bytes_(bytes) {}

  // How much of a row it reads.
  size_t source_bytes() const { return form_ == RowForm::as_in_file ? bytes_ : words() * 4; }
  // Good until the next call.
  const uint8_t* convert(const uint8_t* row);

 private:
  size_t words() const { return (bytes_ + 3) / 4; }

  RowForm form_;
  size_t bytes_;
  std::vector<uint32_t> converted_;
};

}  // namespace rip::plugin::tiffout
