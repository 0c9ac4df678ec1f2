// Binary tokens: numbers, strings, names and arrays of numbers in a few bytes each.
#include "core/interp/syntax/binary_tokens.h"

#include <cstring>

#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/binary_data.h"
#include "core/interp/syntax/binary_sequences.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// How errors call a group of tokens.
enum TokenGroup {
  kBigEndianToken = 155,
  kLittleEndianToken = 156,
  kByteToken = 157,
  kFixedToken = 158,
  kLargeToken = 159,
};

// The number of the group becomes part of the message, as in "binary token, type 157", so changing
// an enumerator changes what a job sees.
bool raise_token_error(file_record* file, TokenGroup group) {
  return raise_binary_error(file, PsError::syntaxerror,
                            "binary token, type " + std::to_string(group));
}

// ---------------------------------------------------------------- numbers

bool read_integer(file_record* file, size_t size, bool big_endian, TokenGroup group) {
  // Room for the largest size; callers pass 4, 2 or 1.
  uint8_t bytes[4];
  if (!read_bytes(file, bytes, size)) return raise_token_error(file, group);
  if (size == 4) return push_integer(static_cast<int32_t>(load_u32(bytes, big_endian)));
  // The signed type carries the sign over: the bytes FF FE, big-endian, load as 65534 and are
  // pushed as -2.
  if (size == 2) return push_integer(static_cast<int16_t>(load_u16(bytes, big_endian)));
  return push_integer(static_cast<int8_t>(bytes[0]));
}

bool read_binary_real(file_record* file, bool big_endian, TokenGroup group) {
  uint8_t bytes[4];
  if (!read_bytes(file, bytes, 4)) return raise_token_error(file, group);
  ps_object real;
  // All four bytes were there, so bits that make no real are an undefinedresult and not a
  // syntaxerror.
  if (!real_from_bits(load_u32(bytes, big_endian), real)) {
    return raise_error(PsError::undefinedresult);
  }
  return push_operand(real);
}

bool read_boolean(file_record* file) {
  uint8_t byte;
  // Only 0 and 1 are booleans; any other byte is treated like a missing one.
  if (!read_bytes(file, &byte, 1) || byte > 1) return raise_token_error(file, kByteToken);
  return push_boolean(byte);
}

// How the numbers of a token lie in its bytes, as its first byte says.
struct Representation {
  bool big_endian;
  int code;

  // The top bit gives the byte order and the other seven the code: 162 is little-endian with code
  // 34, a 16-bit number for which fixed_point gets 2.
  explicit Representation(uint8_t byte) : big_endian(byte < 128), code(byte & 127) {}

  bool is_real() const { return code == 48 || code == 49; }
  bool is_short() const { return code >= 32 && code < 48; }
  // Codes above 49 would also count as four bytes here and as fixed-point numbers in decode, so
  // callers must turn them away first.
  size_t size() const { return is_short() ? 2 : 4; }

  bool decode(const uint8_t* bytes, ps_object& number) const {
    if (is_short()) {
      number = fixed_point(static_cast<int16_t>(load_u16(bytes, big_endian)), code - 32);
      return true;
    }
    // Code 49 is read low byte first whatever the top bit says, as token 140 is; only code 48
    // follows the byte order.
    if (is_real()) return real_from_bits(load_u32(bytes, big_endian && code == 48), number);
    number = fixed_point(static_cast<int32_t>(load_u32(bytes, big_endian)), code);
    return true;
  }
};

bool read_fixed(file_record* file) {
  uint8_t byte, bytes[4];
  if (!read_bytes(file, &byte, 1)) return raise_token_error(file, kFixedToken);
  Representation representation(byte);
  // The bound of 47 keeps the two real codes out, and a bad code fails before any byte of the
  // number is read. For the codes that are left decode can't fail, so the return below loses no
  // error.
  if (representation.code > 47 || !read_bytes(file, bytes, representation.size())) {
    return raise_token_error(file, kFixedToken);
  }
  ps_object number;
  return representation.decode(bytes, number) && push_operand(number);
}

// Long strings report their errors through this too, with their first byte as it stands for
// `code`.
bool raise_array_error(file_record* file, PsError error, int code, int length,
                       const std::string& detail) {
  return raise_binary_error(
      file, error,
      "bin num array, rep=" + std::to_string(code) + ", length=" + std::to_string(length) + detail);
}

bool read_number_array(file_record* file) {
  uint8_t header[3];
  if (!read_bytes(file, header, 3)) return raise_token_error(file, kLargeToken);
  Representation representation(header[0]);
  // The length follows the byte order of the representation in front of it, and lies between 0 and
  // 65535.
  int length = load_u16(header + 1, representation.big_endian);
  // Messages give a 16-bit code without its offset: 34 is shown as rep=2.
  int shown = representation.is_short() ? representation.code - 32 : representation.code;
  auto fail = [&](PsError error, const char* detail) {
    return raise_array_error(file, error, shown, length, detail);
  };
  // Has to come before the first use of size and decode, which accept any code.
  if (representation.code > 49) return fail(PsError::syntaxerror, ", bad representation");

  ps_object array;
  if (!make_array(static_cast<size_t>(length), array)) return false;
  for (int i = 0; i < length; ++i) {
    uint8_t bytes[4];
    // The array is pushed only when complete, so an early end leaves nothing on the operand stack.
    if (!read_bytes(file, bytes, representation.size())) {
      return fail(PsError::syntaxerror, ", premature end");
    }
    ps_object number;
    if (!representation.decode(bytes, number)) return fail(PsError::undefinedresult, "");
    store_element(array.array[i], number, array.flags);
  }
  return push_operand(array);
}

// ---------------------------------------------------------------- strings and names

bool read_string(file_record* file, size_t length_size, bool big_endian, TokenGroup group) {
  uint8_t bytes[2];
  if (!read_bytes(file, bytes, length_size)) return raise_token_error(file, group);
  // A single length byte has no order, so `big_endian` matters only for two.
  size_t length = length_size == 1 ? bytes[0] : load_u16(bytes, big_endian);
  ps_object string;
  if (!make_string(length, string)) return false;
  // The bytes go straight into the new string. Its length is at most 65535, so it can be made
  // before the file has shown that it holds that much.
  if (!read_bytes(file, string.string, length)) return raise_token_error(file, group);
  return push_operand(string);
}

bool read_long_string(file_record* file) {
  uint8_t header[7];
  if (!read_bytes(file, header, 7)) return raise_token_error(file, kLargeToken);
  // Of the first byte only the top bit counts here, and the two bytes behind it are passed over.
  // Lengths from 2147483648 up turn negative, FFFFFFFF into -1, and are refused below.
  int32_t length = static_cast<int32_t>(load_u32(header + 3, header[0] < 128));
  auto fail = [&](const char* detail) {
    return raise_array_error(file, PsError::syntaxerror, header[0], length, detail);
  };
  if (length < 0) return fail(", invalid length");
  PoolArray<uint8_t> bytes;
  // The length is only the file's claim and may be close to 2 GB, so the bytes are read before the
  // string is made.
  if (!read_claimed_bytes(file, static_cast<size_t>(length), bytes)) {
    return fail(", premature end");
  }
  ps_object string;
  if (!make_long_string(static_cast<uint32_t>(length), string)) return false;
  // With no bytes there may be no buffer, and memcpy must not get a null pointer even for a count
  // of 0.
  if (length) std::memcpy(string.longstring->bytes, bytes.get(), static_cast<size_t>(length));
  return push_operand(string);
}

bool read_name(file_record* file, bool system, bool executable) {
  uint8_t index;
  if (!read_bytes(file, &index, 1)) return raise_token_error(file, kByteToken);
  // A user name fails for every index, without a look at the system table; a system name fails
  // where the table has no characters for it.
  if (!system || !system_name(index)->characters) return raise_unknown_name(system, index);
  return push_operand(sys_name(index, executable));
}

}  // namespace

bool raise_unknown_name(bool system, int index) {
  // The name may not be made for lack of memory. A fixed system name then takes its place, so
  // current_object is set in either case before the error is raised.
  name_record* name = cache_name((system ? "system" : "user") + std::to_string(index));
  current_object = name ? ps_name(name, true) : sys_name(sys::unregistered, true);
  return raise_error(PsError::undefined);
}

bool read_binary_token(int first, file_record* file, bool& sequence) {
  // Cleared first, so that it is false for every other token, and set before the sequence is read,
  // so that it holds even when that fails.
  sequence = false;
  switch (first) {
    case 128:
    case 129:
    case 130:
    case 131:
      sequence = true;
      return read_binary_sequence(first, file);
    case 132:
      return read_integer(file, 4, true, kBigEndianToken);
    case 133:
      return read_integer(file, 4, false, kLittleEndianToken);
    case 134:
      return read_integer(file, 2, true, kBigEndianToken);
    case 135:
      return read_integer(file, 2, false, kLittleEndianToken);
    case 136:
      // One byte has no order, so the `false` has no effect here or for token 142.
      return read_integer(file, 1, false, kByteToken);
    case 137:
      return read_fixed(file);
    case 138:
      return read_binary_real(file, true, kBigEndianToken);
    case 139:
      return read_binary_real(file, false, kLittleEndianToken);
    case 140:
      return read_binary_real(file, false, kByteToken);
    case 141:
      return read_boolean(file);
    case 142:
      return read_string(file, 1, false, kByteToken);
    case 143:
      return read_string(file, 2, true, kBigEndianToken);
    case 144:
      return read_string(file, 2, false, kLittleEndianToken);
    case 145:
    case 146:
      // The second token of each pair gives the executable name, the first the literal one.
      return read_name(file, true, first == 146);
    case 147:
    case 148:
      return read_name(file, false, first == 148);
    case 149:
      return read_number_array(file);
    case 150:
      return read_long_string(file);
    // Within the range that callers may pass, these are 151 to 159.
    default:
      return raise_error(PsError::syntaxerror);
  }
}

}  // namespace rip
