// The three notations of strings: (text), <68657861> and <~base 85~>.
#pragma once

#include "core/interp/syntax/token_text.h"

namespace rip {

struct file_record;

// Each reads what follows its opening bracket and pushes a string. The text read so far stays in
// `text`, for an error's report.
[[nodiscard]] bool scan_literal_string(file_record* file, TokenText& text, bool escapes);
[[nodiscard]] bool scan_hex_string(file_record* file, TokenText& text);
[[nodiscard]] bool scan_base85_string(file_record* file, TokenText& text);

// Raises what ended the data in the middle of a token; always false.
bool raise_end_of_data(file_record* file);

// Counts the line that ends with this byte, LF or CR. One line ends at CR LF.
void count_line(file_record* file, int byte);

}  // namespace rip
