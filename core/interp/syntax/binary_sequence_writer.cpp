// Encoding binary object sequences. The size is found first, so that the body is built in place.
#include <bit>
#include <cstring>

#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/string_text.h"
#include "core/interp/syntax/binary_data.h"
#include "core/interp/syntax/binary_sequences.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Offsets in the body are 32 bits wide, and this bound of 134217728 bytes leaves them ample room.
// The test comes once for each object, before its text is added, so the last text may still carry
// the size past it.
constexpr uint64_t kLargestBody = uint64_t{1} << 27;

// Adds what the object takes in the body.
bool add_size(const ps_object& object, int depth, uint64_t& size) {
  // The outermost object has depth 0. An array that contains itself ends here at depth 51; write
  // has no such test and relies on this walk having gone first.
  if (depth > kDeepestSequence) return raise_error(PsError::limitcheck);
  size += kSequenceObjectSize;
  // Arrays that hold each other many times over reach this before they have been walked through.
  if (size > kLargestBody) return raise_error(PsError::limitcheck);
  switch (object.type()) {
    case PsType::integer:
    case PsType::real:
    case PsType::boolean:
    case PsType::mark:
    case PsType::null:
      return true;
    case PsType::name:
      size += object.name->length;
      return true;
    case PsType::string:
      if (!readable(object)) return raise_error(PsError::invalidaccess);
      size += object.length;
      return true;
    case PsType::array:
      if (!readable(object)) return raise_error(PsError::invalidaccess);
      for (int i = 0; i < object.length; ++i) {
        if (!add_size(object.array[i], depth + 1, size)) return false;
      }
      return true;
    // A type refused here would come out of write as a null object.
    default:
      return raise_error(PsError::typecheck);
  }
}

// Fills the body from both ends, and needs the exact size that add_size found for the same object.
// An array of 1 and (abc) takes 8 + 8 + 8 + 3 = 27 bytes: the array at 0, its elements at 8 and
// 16, the text at 24, so the two ends meet without a gap.
class SequenceWriter {
 public:
  SequenceWriter(uint8_t* body, uint64_t size, bool big_endian)
      : body_(body), next_text_(static_cast<uint32_t>(size)), big_endian_(big_endian) {}

  void write(const ps_object& object, int tag, uint32_t offset);
  // Low bytes go first, or last if big-endian: 0x1234 in two bytes puts 0x34 at place[1], then
  // 0x12 at place[0]. The header uses this too.
  void store(uint8_t* place, uint32_t value, int size) const {
    for (int i = 0; i < size; ++i) {
      place[big_endian_ ? size - 1 - i : i] = static_cast<uint8_t>(value >> 8 * i);
    }
  }

 private:
  // Returns the offset of the text from the start of the body. An empty text takes no room and
  // gets the offset of the text written before it, or the end of the body.
  uint32_t write_text(std::string_view text) {
    next_text_ -= static_cast<uint32_t>(text.size());
    if (!text.empty()) std::memcpy(body_ + next_text_, text.data(), text.size());
    return next_text_;
  }

  uint8_t* body_;
  uint32_t next_array_ = kSequenceObjectSize;  // arrays grow upwards behind the top-level object
  uint32_t next_text_;                         // texts downwards from the end
  bool big_endian_;
};

void SequenceWriter::write(const ps_object& object, int tag, uint32_t offset) {
  SequenceType type = SequenceType::null;
  size_t length = 0;
  uint32_t value = 0;
  switch (object.type()) {
    case PsType::integer:
      type = SequenceType::integer;
      value = static_cast<uint32_t>(object.integer);
      break;
    case PsType::real:
      type = SequenceType::real;
      value = std::bit_cast<uint32_t>(object.real);
      break;
    case PsType::boolean:
      type = SequenceType::boolean;
      value = object.integer != 0;
      break;
    case PsType::mark:
      type = SequenceType::mark;
      break;
    case PsType::name:
      type = SequenceType::name;
      length = object.name->length;
      value = write_text(object.name->text());
      break;
    case PsType::string:
      type = SequenceType::string;
      length = object.length;
      value = write_text(string_text(object));
      break;
    case PsType::array:
      type = SequenceType::array;
      length = object.length;
      // The whole block is reserved before any element is written, so the elements stay side by
      // side. With two elements at 8, an array inside them starts at 24.
      value = next_array_;
      next_array_ += object.length * kSequenceObjectSize;
      for (uint32_t i = 0; i < object.length; ++i) {
        write(object.array[i], 0, value + i * kSequenceObjectSize);
      }
      break;
    default:
      break;
  }
  uint8_t* place = body_ + offset;
  // The top bit marks an executable object: an executable array gives 9 + 128 = 137.
  place[0] = static_cast<uint8_t>(static_cast<int>(type) | (object.executable() ? 0x80 : 0));
  place[1] = static_cast<uint8_t>(tag);
  store(place + 2, static_cast<uint32_t>(length), 2);
  store(place + 4, value, 4);
}

}  // namespace

bool write_binary_sequence(const ps_object& object, int tag, file_record* file) {
  constexpr uint64_t kShortBody = 65532;  // the first that needs the longer header
  uint64_t size = 0;
  if (!add_size(object, 0, size)) return false;
  PoolArray<uint8_t> body = pool_array<uint8_t>(mm_pool_temp, size);
  if (!body) return raise_error(PsError::VMerror);
  // Format 1 is big-endian and starts with 128, format 2 is little-endian and starts with 129.
  bool big_endian = vm->object_format % 2 == 1;
  SequenceWriter writer(body.get(), size, big_endian);
  writer.write(object, tag, 0);

  uint8_t header[8] = {static_cast<uint8_t>(127 + vm->object_format)};
  // The length counts the header as well: 65531 + 4 = 65535 still fits in two bytes.
  size_t header_size = size < kShortBody ? 4 : 8;
  if (header_size == 4) {
    header[1] = 1;
    writer.store(header + 2, static_cast<uint32_t>(size + header_size), 2);
  } else {
    // The second byte stays 0, which tells this header from the short one; the count of top-level
    // objects moves here.
    writer.store(header + 2, 1, 2);
    writer.store(header + 4, static_cast<uint32_t>(size + header_size), 4);
  }
  auto text = [](const uint8_t* bytes, size_t count) {
    return std::string_view(reinterpret_cast<const char*>(bytes), count);
  };
  // The body isn't tried once the header has failed, and last_error is asked only after a failed
  // write.
  return (file_write(file, text(header, header_size)) &&
          file_write(file, text(body.get(), size))) ||
         file->methods->last_error(file);
}

}  // namespace rip
