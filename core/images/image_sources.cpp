// Reading data sources, several of them in step.
#include "core/images/image_sources.h"

#include <algorithm>

#include "core/devices/files/file_progress.h"
#include "core/devices/files/file_record.h"
#include "core/images/block_coding.h"
#include "core/interp/access.h"
#include "core/interp/error_text.h"
#include "core/interp/execution_stack.h"
#include "core/interp/stack.h"

namespace rip {

namespace {

// From level 2 on, a file's own bytes are the image data. Below that a file goes the way of a
// procedure in image_source_next(): it is executed and has to leave a string or an input file on
// the operand stack.
bool is_data_file(const ps_object& source) {
  return source.is(PsType::file) && vm->language_level >= 2;
}

// Fewer bytes only at the end of the data.
bool read_file(const ps_object& object, size_t wanted, uint8_t* to, size_t& size) {
  file_record* file = object.file;
  for (size = 0; size < wanted && file_is_live(object);) {
    uint8_t* bytes;
    int32_t count;
    if (!file_get_bytes(file, int32_t(std::min<size_t>(wanted - size, INT32_MAX)), bytes, count)) {
      // Without the error flag this is just the end of the data: the answer is true and `size`
      // says how much came.
      return !(file->flags & kFileIoError) || file->methods->last_error(file);
    }
    // The bytes are copied out before progress is noted, since `bytes` isn't to be relied on after
    // that.
    std::memcpy(to + size, bytes, size_t(count));
    size += size_t(count);
    if (!progress_note_file_read(file)) return false;
  }
  return true;
}

// Whether somebody has tried to read the file that the picture stands in beyond its end, if it was
// sent to be printed.
bool job_file_has_ended() {
  // Goes from the top of the stack down, so that the innermost file of the job decides.
  for (const ps_object* entry = execution_stack.next; entry-- > execution_stack.base;) {
    if (!entry->is(PsType::file) || !(entry->file->flags & kFileOfJob)) continue;
    return !file_is_live(*entry) || (entry->file->flags & kFileEof);
  }
  return false;
}

}  // namespace

bool image_check_source(const ps_object& source) {
  if (source.is(PsType::operator_) || source.is(PsType::name)) {
    return source.executable() || raise_error(PsError::typecheck);
  }
  if (!source.is(PsType::string) && !source.is(PsType::file) && !source.is_array()) {
    return raise_error(PsError::typecheck);
  }
  if (source.access() == kNoAccess && !superexec_active) return raise_error(PsError::invalidaccess);
  if (!source.is(PsType::file)) return true;
  if (!file_is_live(source) || !source.file->is_input()) return raise_error(PsError::ioerror);
  // So this is more than a check: it can move the file on, and has to come before the first data
  // are read.
  file_skip_line_feed(source.file);
  return true;
}

bool ImageSources::open(std::span<const ps_object> sources) {
  sources_ = pool_array<Source>(mm_pool_temp, sources.size());
  if (!sources_) return false;
  // Noted before anything is read, so that read() can tell an end that came during this image from
  // an earlier one.
  file_had_ended_ = job_file_has_ended();
  count_ = sources.size();
  for (size_t i = 0; i < count_; ++i) sources_[i].object = sources[i];
  return true;
}

// Only from a file does it take as much as is wanted.
DataRead ImageSources::image_source_next(Source& source, size_t wanted, size_t& size,
                                         bool& from_file) {
  auto fail = [](PsError error) { return raise_error(error), DataRead::failed; };
  if (source.object.is(PsType::string)) {
    // A string starts again from its first byte each time, which is how it is read over and over
    // without a copy.
    source.next = source.object.string;
    size = source.object.length;
    return DataRead::done;
  }
  if (!source.object.executable()) return fail(PsError::typecheck);
  if (!execute_object(source.object, true)) return DataRead::failed;
  if (operand_count() < 1) return fail(PsError::stackunderflow);
  ps_object given = operand(0);
  if (given.is(PsType::string)) {
    size = given.length;
    if (!source.copy.resize(size)) return DataRead::failed;
    std::copy_n(given.string, size, source.copy.data());
  } else if (given.is(PsType::file) && given.file->is_input()) {
    from_file = true;
    if (!source.copy.resize(wanted) || !read_file(given, wanted, source.copy.data(), size)) {
      return DataRead::failed;
    }
  } else {
    return fail(PsError::typecheck);
  }
  // The operand goes only after its bytes have been copied. Its count is taken anew, so that a
  // stack found empty by now is left alone.
  pop_operands(std::min(operand_count(), 1));
  source.next = source.copy.data();
  return DataRead::done;
}

DataRead ImageSources::next_chunks(size_t wanted) {
  if ((poll_due() && !poll()) || !check_interrupt()) return DataRead::failed;
  for (size_t i = 0; i < count_; ++i) {
    size_t size = 0;
    bool from_file = false;
    DataRead result = image_source_next(sources_[i], wanted, size, from_file);
    if (result != DataRead::done) return result;
    // The first source sets the size for the rest. If 300 bytes are wanted and its procedure gives
    // 100, each of the others has to give 100 too: a file with fewer ends the data, a string of
    // another length is a rangecheck. Nothing at all from the first is the end as well.
    if (i == 0) wanted = size;
    if (wanted == 0 || (size != wanted && from_file)) return DataRead::ended;
    if (size != wanted) return raise_error(PsError::rangecheck), DataRead::failed;
  }
  left_ = wanted;
  return DataRead::done;
}

DataRead ImageSources::read_files(size_t size, uint8_t* to) {
  if (poll_due() && !poll()) return DataRead::failed;
  for (size_t i = 0; i < count_; ++i) {
    size_t got;
    // Each file gives its whole stretch before the next one is read, so a file that stands for
    // several sources gives their stretches one after the other.
    if (!read_file(sources_[i].object, size, to + i * size, got)) return DataRead::failed;
    if (got < size) return DataRead::ended;
  }
  return DataRead::done;
}

// To the language a picture without all of its data is no error.
DataRead ImageSources::read(size_t size, uint8_t* to) {
  const DataRead result = read_data(size, to);
  // An error only if the job's file came to its end since open(); any other end is passed on as it
  // is.
  if (result != DataRead::ended || file_had_ended_ || !job_file_has_ended()) return result;
  raise_error_with_text(PsError::ioerror, "the file has lost its end");
  return DataRead::failed;
}

DataRead ImageSources::read_data(size_t size, uint8_t* to) {
  if (count_ == 0) {
    if (native_.size() < size) return DataRead::ended;
    std::copy_n(native_.begin(), size, to);
    native_ = native_.subspan(size);
    return DataRead::done;
  }
  // The first source speaks for all: read_files() takes every object for a file, so the kinds must
  // not be mixed.
  if (is_data_file(sources_[0].object)) return read_files(size, to);
  for (size_t filled = 0; filled < size;) {
    // What is left of a chunk serves the next call. With rows of 100 bytes and a procedure that
    // gives 250, the third row takes the last 50 and then asks for 50 more.
    DataRead result = left_ ? DataRead::done : next_chunks(size - filled);
    if (result != DataRead::done) return result;
    size_t part = std::min(left_, size - filled), made = part;
    // A short string stands for a whole row at once.
    const ps_object& first = sources_[0].object;
    // `part` equals the length only when the string is at its start. For 3 bytes and a row of 10,
    // `made` is 9; the next round takes 1 byte and leaves 2 for the row after.
    if (first.is(PsType::string) && part == first.length) made = (size - filled) / part * part;
    for (size_t i = 0; i < count_; ++i) {
      repeat_pixel(to + i * size + filled, made, sources_[i].next, part);
      sources_[i].next += part;
    }
    left_ -= part;
    filled += made;
  }
  return DataRead::done;
}

}  // namespace rip
