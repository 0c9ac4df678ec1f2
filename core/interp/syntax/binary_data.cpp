// What binary tokens are made of.
#include "core/interp/syntax/binary_data.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "core/devices/files/file_record.h"
#include "core/interp/run.h"
#include "core/interp/syntax/joined_jobs.h"
#include "core/interp/vm.h"

namespace rip {

// Reads counted runs of bytes from a file, makes number objects and raises errors for decoders of
// binary tokens. read_claimed_bytes fills its growing buffer through read_bytes; both just return
// false on failure, and the caller can then report it with raise_binary_error. A bit pattern whose
// exponent is all ones is refused and leaves `real` untouched.
bool real_from_bits(uint32_t bits, ps_object& real) {
  if ((bits & 0x7f800000) == 0x7f800000) return false;
  real = ps_real(std::bit_cast<float>(bits));
  return true;
}

// Divides by a power of two: 384 with 8 fraction bits gives 1.5.
ps_object fixed_point(int32_t value, int fraction_bits) {
  return fraction_bits ? ps_real(std::ldexp(value, -fraction_bits)) : ps_integer(value);
}

bool read_bytes(file_record* file, uint8_t* bytes, size_t count) {
  const TakingData taking(file);
  while (count > 0) {
    int byte = file_getc(file);  // fills the buffer when there is nothing left in it
    if (byte < 0) return false;
    *bytes++ = static_cast<uint8_t>(byte);
    --count;
    // What the buffer holds is copied in one go. A count below zero would turn into a huge size_t,
    // hence the max.
    size_t ready = std::min(count, static_cast<size_t>(std::max(file->count, 0)));
    if (ready == 0) continue;
    std::memcpy(bytes, file->pointer, ready);
    file->pointer += ready;
    file->count -= static_cast<int32_t>(ready);
    bytes += ready;
    count -= ready;
  }
  return true;
}

bool read_claimed_bytes(file_record* file, size_t count, PoolArray<uint8_t>& bytes) {
  size_t have = 0;
  // The size grows fourfold at most, so a false claim costs little: 200000 bytes are read as 65536
  // and then the other 134464.
  for (size_t size = std::min<size_t>(count, 65536);; size = std::min(count, size * 4)) {
    PoolArray<uint8_t> larger = pool_array<uint8_t>(mm_pool_temp, size);
    if (!larger) return false;
    if (have) std::memcpy(larger.get(), bytes.get(), have);
    if (!read_bytes(file, larger.get() + have, size - have)) return false;
    bytes = std::move(larger);
    have = size;
    if (have == count) return true;
  }
}

bool raise_binary_error(file_record* file, PsError error, const std::string& text) {
  if (file->flags & kFileIoError) return file->methods->last_error(file);
  ps_object command;
  if (!make_string(text.data(), text.size(), command)) return false;
  current_object = command;
  return raise_error(error);
}

}  // namespace rip
