// Decoding encoded number strings: a head that says how many numbers follow and how each is
// written.
#include "core/graphics/paths/number_string.h"

#include <bit>
#include <cmath>
#include <span>

#include "core/interp/access.h"
#include "core/interp/errors.h"

namespace rip {

namespace {

// Turns a packed string into doubles. read_number_string checks the access, the head, and the
// count against the length before it allocates, so its loop stays within the string. read_number
// then scales each value, and read_bytes puts its bytes together in the order that the head names.
uint32_t read_bytes(const uint8_t* at, int size, bool low_first) {
  uint32_t value = 0;
  for (int i = 0; i < size; ++i) value = value << 8 | at[low_first ? size - 1 - i : i];
  return value;
}

// Below 32, the representation is the number of fraction bits of a 32-bit integer; from 32 to 47,
// less 32, that of a 16-bit one. With 34, the bytes 0 and 10, high first, give 10 / 4 = 2.5.
double read_number(const uint8_t* at, int representation, bool low_first) {
  if (representation < 32) {
    return std::ldexp(static_cast<int32_t>(read_bytes(at, 4, low_first)), -representation);
  }
  if (representation < 48) {
    return std::ldexp(static_cast<int16_t>(read_bytes(at, 2, low_first)), 32 - representation);
  }
  // Among the floats, 49 means the byte order of the machine, so the order bit of the head counts
  // only for 48.
  bool native_low_first = std::endian::native == std::endian::little;
  return std::bit_cast<float>(
      read_bytes(at, 4, representation == 49 ? native_low_first : low_first));
}

}  // namespace

std::span<const uint8_t> string_bytes(const ps_object& string) {
  if (string.is(PsType::long_string)) return {string.longstring->bytes, string.longstring->length};
  return {string.string, string.length};
}

bool read_number_string(const ps_object& string, size_t group, number_list& numbers) {
  if (!readable(string)) return raise_error(PsError::invalidaccess);
  std::span<const uint8_t> bytes = string_bytes(string);
  if (bytes.size() < 4 || (bytes[0] != kNumbersShortCount && bytes[0] != kNumbersLongCount)) {
    return raise_error(PsError::typecheck);
  }
  bool low_first = bytes[1] & 0x80;
  int representation = bytes[1] & 0x7f;
  if (representation > 49) return raise_error(PsError::typecheck);
  size_t head = bytes[0] == kNumbersLongCount ? 8 : 4;
  if (bytes.size() < head) return raise_error(PsError::typecheck);
  size_t count =
      head == 8 ? read_bytes(&bytes[4], 4, low_first) : read_bytes(&bytes[2], 2, low_first);
  size_t size = representation >= 32 && representation < 48 ? 2 : 4;
  // Dividing the room that is left, rather than multiplying the count, can't overflow. Bytes left
  // over after the last number are allowed.
  if (count % group != 0 || count > (bytes.size() - head) / size) {
    return raise_error(PsError::typecheck);
  }
  numbers.values = pool_array<double>(mm_pool_temp, count);
  if (count > 0 && !numbers.values) return raise_error(PsError::VMerror);
  numbers.count = count;
  for (size_t i = 0; i < count; ++i) {
    numbers.values[i] = read_number(&bytes[head + i * size], representation, low_first);
  }
  return true;
}

}  // namespace rip
