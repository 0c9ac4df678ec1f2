// Binary object sequences: whole structures of objects in one block.
//
// A sequence is a header and a body. The body starts with the objects of the top-level array, 8
// bytes each; the elements of further arrays follow, and the text of strings and names comes last.
#pragma once

#include <cstdint>

#include "core/interp/object.h"

namespace rip {

struct file_record;

// `first` is 128 to 131. Pushes the top-level array, executable.
[[nodiscard]] bool read_binary_sequence(int first, file_record* file);

// Writes the object in the current object format, with the tag in its second byte.
[[nodiscard]] bool write_binary_sequence(const ps_object& object, int tag, file_record* file);

// A name given by a number that stands for none: `undefined` for "system300" or "user5".
bool raise_unknown_name(bool system, int index);

// The byte at the start of an object, without its executable bit.
enum class SequenceType : uint8_t {
  null = 0,
  integer = 1,
  real = 2,
  name = 3,
  boolean = 4,
  string = 5,
  immediate_name = 6,
  array = 9,
  mark = 10,
};

constexpr int kSequenceObjectSize = 8;
constexpr int kDeepestSequence = 50;

}  // namespace rip
