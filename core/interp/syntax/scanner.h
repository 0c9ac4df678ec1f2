// From bytes to objects: reads one token of a program and pushes it onto the operand stack.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>

namespace rip {

struct file_record;

enum class Scanned {
  failed,   // with an error pending
  nothing,  // the data has ended
  token,
  sequence,  // to be executed at once: a binary object sequence, or the action of a comment
};

// `for_execution` tells that the token is executed, not handed to a program: only then are comments
// acted upon and binary object sequences executed.
Scanned scan_token(file_record* file, bool for_execution);

// From a string: starts at `position` and moves it behind the token. `line` counts on, from 1.
Scanned scan_string_token(const uint8_t* bytes, size_t length, size_t& position, int32_t& line);

// How bytes take part in tokens, whatever the language level.
enum CharacterClass : uint8_t {
  kWhiteSpace = 0x01,
  kDelimiter = 0x02,
  kTokenEnd = 0x08,  // white space, delimiters, and what may be
  kLineEnd = 0x10,
  // Drivers end a job, and often begin it, with the byte that does so on a serial line, or with
  // commands to the printer, and some systems end a text with another. In the job's own file they
  // are white space where no other job begins (joined_jobs.h), and elsewhere part of names.
  kSerialEnd = 0x20,
};

struct CharacterClasses {
  uint8_t classes[256] = {};

  constexpr CharacterClasses() {
    for (int c : {0, 9, 10, 12, 13, 32}) classes[c] = kWhiteSpace | kTokenEnd;
    for (int c : {'(', ')', '<', '>', '[', ']', '{', '}', '/', '%'}) {
      classes[c] = kDelimiter | kTokenEnd;
    }
    for (int c : {4, 26, 27}) classes[c] = kSerialEnd | kTokenEnd;
    classes[10] |= kLineEnd;
    classes[13] |= kLineEnd;
  }
  constexpr uint8_t operator[](int byte) const { return classes[byte]; }
};
inline constexpr CharacterClasses character_classes;

}  // namespace rip
