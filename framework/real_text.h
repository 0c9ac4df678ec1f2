// Real numbers as text and back, the same in every locale.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace rip {

struct RealStyle {
  char conversion = 'g';  // as printf has them: e, E, f, g or G
  int precision = 6;
  bool alternate = false;  // keep the decimal point and g's trailing zeros
  char plus = 0;           // shown where a negative number has its minus
};

// Halves are rounded away from zero. Magnitudes below the smallest normal single-precision number
// print as zero, and what prints as zero has no minus.
std::string real_to_text(double value, const RealStyle& style = {});

// Reads a decimal number ("-1.5", ".5", "1.", "1e-5") from the start of the text. Answers how many
// bytes it took, 0 when there is no number. Beyond the range the value is infinite or 0.
size_t read_real(std::string_view text, double& value);

}  // namespace rip
