// What binary tokens are made of: bytes in either order, numbers, and the text of their errors.
#pragma once

#include <cstdint>
#include <string>

#include "core/interp/errors.h"
#include "core/interp/object.h"
#include "memory/mm.h"

namespace rip {

struct file_record;

inline uint32_t load_u32(const uint8_t* bytes, bool big_endian) {
  return big_endian ? uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3]
                    : uint32_t{bytes[3]} << 24 | bytes[2] << 16 | bytes[1] << 8 | bytes[0];
}
inline uint16_t load_u16(const uint8_t* bytes, bool big_endian) {
  return static_cast<uint16_t>(big_endian ? bytes[0] << 8 | bytes[1] : bytes[1] << 8 | bytes[0]);
}

// False for an infinity or a NaN.
[[nodiscard]] bool real_from_bits(uint32_t bits, ps_object& real);
// An integer when there are no fraction bits.
ps_object fixed_point(int32_t value, int fraction_bits);

// False when the data ends before that; nothing is raised.
[[nodiscard]] bool read_bytes(file_record* file, uint8_t* bytes, size_t count);
// The same for a size that the data claims: memory is taken as the bytes arrive.
[[nodiscard]] bool read_claimed_bytes(file_record* file, size_t count, PoolArray<uint8_t>& bytes);

// Raises the error with this text as the offending command. When the data ended because of a
// failure, that is raised instead.
bool raise_binary_error(file_record* file, PsError error, const std::string& text);

}  // namespace rip
