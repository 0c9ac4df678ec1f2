// Decoding binary object sequences. Every offset and length in them is the sender's claim.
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

// Decodes a binary object sequence from a file into one executable array on the operand stack. The
// header is read first, then the whole body into memory; decode_elements walks the top-level array
// and goes down through decode and decode_array into the arrays inside it. Offsets count from the
// start of the body. The two order marks and the budget of objects are shared by the whole
// descent, and the first failure ends it with nothing pushed.
constexpr uint32_t kLongestName = 127;

class SequenceReader {
 public:
  // After a first byte of 128 or 130 numbers are read high byte first, after any other low byte
  // first.
  SequenceReader(int first, file_record* file)
      : first_(first), big_endian_(first == 128 || first == 130), file_(file) {}

  bool read();

 private:
  struct Source {  // an object as it lies in the body
    SequenceType type;
    bool executable;
    bool unused;  // must be 0
    uint16_t length;
    uint32_t value;
  };

  bool read_header();
  bool decode_elements(uint64_t offset, const ps_object& array, int depth);
  bool decode(const Source& source, ps_object& object, int depth);
  bool decode_real(const Source& source, ps_object& object);
  bool decode_name(const Source& source, ps_object& object);
  bool decode_name_text(const Source& source, name_record*& name);
  bool evaluate_name(ps_object& object);
  bool decode_string(const Source& source, ps_object& object);
  bool decode_array(const Source& source, ps_object& object, int depth);

  // Texts lie behind the arrays: the nearer the end, the earlier they are referred to.
  bool check_text_order(uint64_t offset);
  bool check_array_order(uint64_t offset);

  Source object_at(uint64_t offset) const;
  bool fail(PsError error, const char* detail);
  bool fail(const char* detail) { return fail(PsError::syntaxerror, detail); }

  int first_;
  bool big_endian_;
  file_record* file_;
  uint32_t count_ = 0;  // objects of the top-level array
  uint64_t size_ = 0;   // of the whole sequence
  uint64_t body_size_ = 0;
  PoolArray<uint8_t> body_;
  // The highest offset at which an array starts, or at first the end of the top-level array. It
  // may not pass `text_mark_`, the lowest offset of a text so far, which begins at the end of the
  // body.
  uint64_t array_mark_ = 0;
  uint64_t text_mark_ = 0;
  // Arrays may overlap, so that a small sequence could stand for an endless number of objects.
  uint64_t objects_left_ = 0;
};

bool SequenceReader::fail(PsError error, const char* detail) {
  std::string text = "bin obj seq, type " + std::to_string(first_) + ", elements " +
                     std::to_string(count_) + ", size " + std::to_string(size_);
  if (*detail) text = text + ", " + detail;
  return raise_binary_error(file_, error, text);
}

SequenceReader::Source SequenceReader::object_at(uint64_t offset) const {
  const uint8_t* bytes = body_.get() + offset;
  return {static_cast<SequenceType>(bytes[0] & 0x7f), (bytes[0] & 0x80) != 0, bytes[1] != 0,
          load_u16(bytes + 2, big_endian_), load_u32(bytes + 4, big_endian_)};
}

bool SequenceReader::read_header() {
  uint8_t bytes[7];
  // Includes the first byte of the token, which was taken before this; so does `size_`.
  uint64_t header_size = 4;
  bool complete = read_bytes(file_, bytes, 1);
  // A zero here announces the long header, with 16 bits of count and 32 of size instead of 8 and
  // 16.
  if (complete && bytes[0]) {
    complete = read_bytes(file_, bytes + 1, 2);
    count_ = bytes[0];
    size_ = complete ? load_u16(bytes + 1, big_endian_) : 0;
  } else if (complete) {
    complete = read_bytes(file_, bytes + 1, 6);
    header_size = 8;
    count_ = complete ? load_u16(bytes + 1, big_endian_) : 0;
    size_ = complete ? load_u32(bytes + 3, big_endian_) : 0;
  }
  if (!complete) {
    return raise_binary_error(file_, PsError::syntaxerror, "binary token, type 159");
  }
  body_size_ = size_ > header_size ? size_ - header_size : 0;
  // A sequence of 30 bytes with the short header has a body of 26: two objects of 8 bytes fit,
  // four don't.
  if (body_size_ == 0 || body_size_ < uint64_t{count_} * kSequenceObjectSize) {
    return fail("sequence too short");
  }
  return true;
}

bool SequenceReader::read() {
  if (!read_header()) return false;
  // Nothing is decoded until the body is in memory, so a bad object leaves the file behind the
  // sequence, not inside it.
  if (!read_claimed_bytes(file_, body_size_, body_)) return fail("premature end");
  array_mark_ = uint64_t{count_} * kSequenceObjectSize;
  text_mark_ = body_size_;
  // Each object decoded uses up one, even when several arrays refer to the same bytes. A body of
  // 26 bytes allows 65562.
  objects_left_ = body_size_ + 65536;
  ps_object array;
  if (!make_array(count_, array)) return fail(PsError::VMerror, "vmerror(olist)");
  if (!decode_elements(0, array, 0)) return false;
  array.set_executable(true);
  return push_operand(array);
}

// The caller has made sure that all objects of the array lie inside the body.
bool SequenceReader::decode_elements(uint64_t offset, const ps_object& array, int depth) {
  for (int i = 0; i < array.length; ++i, offset += kSequenceObjectSize) {
    ps_object element;
    if (!decode(object_at(offset), element, depth)) return false;
    // The value fetched for an immediate name may lie in local VM, and an array in global VM can't
    // hold it.
    if (!may_hold(vm->global, element)) return raise_error(PsError::invalidaccess);
    store_element(array.array[i], element, array.flags);
  }
  return true;
}

bool SequenceReader::decode(const Source& source, ps_object& object, int depth) {
  bool plain = source.length == 0;  // for types that have no length
  if (source.unused) return fail("non-zero unused field");
  // At zero the counter wraps round, which doesn't matter, since this failure ends the whole
  // sequence.
  if (objects_left_-- == 0) return fail(PsError::limitcheck, "");
  switch (source.type) {
    case SequenceType::null:
    case SequenceType::mark:
      if (!plain || source.value) return fail("non-zero unused field");
      object = source.type == SequenceType::null ? ps_null() : ps_mark();
      break;
    case SequenceType::integer:
      if (!plain) return fail("non-zero unused field");
      object = ps_integer(static_cast<int32_t>(source.value));
      break;
    case SequenceType::boolean:
      if (!plain) return fail("non-zero unused field");
      if (source.value > 1) return fail("bad boolean value");
      object = ps_boolean(source.value);
      break;
    case SequenceType::real:
      if (!decode_real(source, object)) return false;
      break;
    case SequenceType::name:
      return decode_name(source, object);
    case SequenceType::immediate_name:
      // The fetched value keeps its own executable attribute; the one in the sequence goes no
      // further than the name.
      return decode_name(source, object) && evaluate_name(object);
    case SequenceType::string:
      return decode_string(source, object);
    case SequenceType::array:
      return decode_array(source, object, depth);
    default:
      return fail("bad type");
  }
  object.set_executable(source.executable);
  return true;
}

bool SequenceReader::decode_real(const Source& source, ps_object& object) {
  if (source.length > 31) return fail("bad fixed scale");
  // The length is the number of fraction bits here; zero stands for the bit pattern of a float.
  if (source.length) {
    object = fixed_point(static_cast<int32_t>(source.value), source.length);
    return true;
  }
  return real_from_bits(source.value, object) || fail(PsError::undefinedresult, "illegal float");
}

bool SequenceReader::decode_name(const Source& source, ps_object& object) {
  constexpr uint16_t kSystemName = 0xffff;
  name_record* name = nullptr;
  if (source.length == kSystemName) {
    bool known =
        source.value < kNumberedNames && system_name(static_cast<int>(source.value))->characters;
    if (!known) return raise_unknown_name(true, static_cast<int>(source.value));
    name = system_name(static_cast<int>(source.value));
  } else if (source.length == 0) {
    return raise_unknown_name(false, static_cast<int>(source.value));
  } else if (source.length > INT16_MAX) {
    // Together with the limit in decode_name_text: lengths of 1 to 127 are taken, 128 to 32767
    // raise limitcheck, 32768 to 65534 are a syntax error, and 65535 has been dealt with above.
    return fail("bad name length");
  } else if (!decode_name_text(source, name)) {
    return false;
  }
  object = ps_name(name, source.executable);
  return true;
}

bool SequenceReader::decode_name_text(const Source& source, name_record*& name) {
  if (source.length > kLongestName) return fail(PsError::limitcheck, "");
  // Added in 64 bits: in 32, offset 4294967290 with length 10 would wrap round to 4 and pass.
  if (uint64_t{source.value} + source.length > body_size_) return fail("name string out of bounds");
  if (!check_text_order(source.value)) return false;
  name = cache_name({reinterpret_cast<const char*>(body_.get()) + source.value, source.length});
  return name || fail(PsError::VMerror, "vmerror(ncache)");
}

// The value that the name has now takes its place.
bool SequenceReader::evaluate_name(ps_object& object) {
  // Goes from the top of the dictionary stack down, so the topmost definition wins.
  for (int i = 0; i < dictionary_stack.count(); ++i) {
    // Cleared so that a lookup that failed can be told from a name that just isn't in this
    // dictionary.
    pending_error = PsError::none;
    const ps_object* value = dict_lookup_checked(*stack_index(i, dictionary_stack), object);
    if (value) {
      object = *value;
      return true;
    }
    if (pending_error != PsError::none) return false;
  }
  current_object = object;
  current_object.set_executable(true);
  return raise_error(PsError::undefined);
}

bool SequenceReader::decode_string(const Source& source, ps_object& object) {
  if (uint64_t{source.value} + source.length > body_size_) return fail("string out of bounds");
  if (!check_text_order(source.value)) return false;
  const char* text = reinterpret_cast<const char*>(body_.get()) + source.value;
  if (!make_string(text, source.length, object)) return fail(PsError::VMerror, "vmerror(string)");
  object.set_executable(source.executable);
  return true;
}

bool SequenceReader::decode_array(const Source& source, ps_object& object, int depth) {
  if (source.value % kSequenceObjectSize) return fail("bad array offset");
  if (uint64_t{source.value} + uint64_t{source.length} * kSequenceObjectSize > body_size_) {
    return fail("array out of bounds");
  }
  if (!check_array_order(source.value)) return false;
  // An array may contain itself: the object at offset 0 can claim an array of length 1 at offset
  // 0. The depth limit ends such a descent, and the budget is compared before memory is taken for
  // the elements.
  if (depth == kDeepestSequence || source.length > objects_left_) {
    return fail(PsError::limitcheck, "");
  }
  if (!make_array(source.length, object)) return fail(PsError::VMerror, "vmerror(array)");
  if (!decode_elements(source.value, object, depth + 1)) return false;
  object.set_executable(source.executable);
  return true;
}

// With two top-level objects the array mark starts at 16. A string at 20 lowers the text mark to
// 20; an array at 24 then fails, while one at 16 passes.
bool SequenceReader::check_text_order(uint64_t offset) {
  if (offset < text_mark_) text_mark_ = offset;
  return text_mark_ >= array_mark_ || fail("arrays/strings out of order");
}

bool SequenceReader::check_array_order(uint64_t offset) {
  if (offset > array_mark_) array_mark_ = offset;
  return array_mark_ <= text_mark_ || fail("arrays/strings out of order");
}

}  // namespace

bool read_binary_sequence(int first, file_record* file) {
  return SequenceReader(first, file).read();
}

}  // namespace rip
