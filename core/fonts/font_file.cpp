// Reading a font's file straight from its device.
#include "core/fonts/font_file.h"

#include "core/devices/device.h"
#include "core/devices/files/file_record.h"
#include "core/interp/dict.h"
#include "core/interp/names.h"

namespace rip {
namespace {

// Opens a font's file by device and name for a single task and closes it again, so no handle
// outlives a call. take_from fills the three fields from a font dictionary; size and read then
// each pass their work as a function to with_open_file. Offsets count from start, the position of
// the font's data within the file.
template <typename Use>
bool with_open_file(const FontFile& file, Use&& use) {
  device_entry* device = device_find(file.device);
  if (!device || !device->type) return raise_error(PsError::ioerror);
  int32_t handle = device->type->open_file(device, file.name.c_str(), kOpenRead);
  if (handle < 0) return device_error_to_ps(device);
  bool done = use(device, handle);
  bool closed = device->type->close_file(device, handle) >= 0;
  // A failed close raises its own error only if the work succeeded; otherwise the first error
  // stands.
  return done && (closed || device_error_to_ps(device));
}

}  // namespace

bool FontFile::take_from(const ps_object& font) {
  const ps_object* file = dict_lookup(font, sys::FontFile);
  const ps_object* offset = dict_lookup(font, sys::FontOffset);
  if (!file || !file->is(PsType::file)) return raise_error(PsError::invalidfont);
  const file_record& record = *file->file;
  // The object carries the generation in its length; a mismatch means the record now serves
  // another file.
  bool reused = ((file->length ^ record.generation) & kGenerationMask) != 0;
  if (reused || !(record.flags & kFileReal) || !record.device) return raise_error(PsError::ioerror);
  if (!offset || !offset->is(PsType::integer) || offset->integer < 0) {
    return raise_error(PsError::invalidfont);
  }
  *this = {record.device->name, std::string(record.text()), offset->integer};
  return true;
}

bool FontFile::size(uint64_t& bytes) const {
  return with_open_file(*this, [&](device_entry* on, int32_t handle) {
    int64_t total;
    if (!on->type->bytes_file(on, handle, &total, Bytes::total)) return device_error_to_ps(on);
    // A start beyond the end gives 0: total 1000 with start 1200 would otherwise wrap to a huge
    // unsigned number.
    bytes = static_cast<uint64_t>(std::max<int64_t>(total - start, 0));
    return total <= UINT32_MAX || raise_error(PsError::limitcheck);
  });
}

bool FontFile::read(uint64_t offset, size_t count, Fragment& fragment) const {
  constexpr size_t kLargestRead = 1 << 20;
  uint8_t* to = fragment.make_copy(count);
  bool done = to && with_open_file(*this, [&](device_entry* on, int32_t handle) {
                int64_t position = start + static_cast<int64_t>(offset);
                if (!on->type->seek_file(on, handle, &position, Whence::start))
                  return device_error_to_ps(on);
                for (size_t at = 0; at < count;) {
                  // The cap keeps the count within int32_t; 2.5 MiB takes at least three rounds,
                  // more if the device returns less than was asked.
                  auto wanted = static_cast<int32_t>(std::min(count - at, kLargestRead));
                  int32_t got = on->type->read_file(on, handle, to + at, wanted);
                  // Zero means that the file ended before count bytes had come, which is an error
                  // here and would otherwise loop forever.
                  if (got <= 0)
                    return got < 0 ? device_error_to_ps(on) : raise_error(PsError::ioerror);
                  at += static_cast<size_t>(got);
                }
                return true;
              });
  if (!done) fragment.bytes = {};
  return done;
}

}  // namespace rip
