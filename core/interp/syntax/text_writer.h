// Writes objects as PostScript text that reads back as what they are.
//
// The text is made in memory: a file may run a procedure, which may change the very objects.
//
// Lines stay within a length, nested arrays and dictionaries are indented, and two tokens are kept
// apart only where they would run together.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/interp/object.h"

namespace rip {

struct text_writer_state;

// Makes the text of one object itself, for a caller that has a form of its own for some types.
using TextHandler = bool (*)(const ps_object& object, text_writer_state& state, std::string& text);

struct text_writer_state {
  std::string text = {};
  int depth_budget = 32;
  int line_length = 255;
  int column = 0;
  int indent_step = 2;        // 0: no layout, only what the syntax needs
  int indent = 0;             // spaces after each line break
  bool break_wanted = true;   // the next token starts a line ...
  bool space_wanted = false;  // ... or has a space before it
  int last_character = -1;
  uint32_t handled_types = 0;  // bit n: type n goes to the handler
  TextHandler handler = nullptr;
  void* argument = nullptr;  // the handler's own
};

[[nodiscard]] bool write_object_text(const ps_object& object, text_writer_state& state);
[[nodiscard]] bool write_dict_entry(const ps_object& key, const ps_object& value,
                                    text_writer_state& state);
[[nodiscard]] bool write_token_text(std::string_view token, text_writer_state& state);
// Without any layout.
[[nodiscard]] bool write_raw_text(std::string_view text, text_writer_state& state);

}  // namespace rip
