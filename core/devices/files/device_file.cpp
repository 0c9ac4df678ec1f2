// The methods of files that live on a device.
//
// A file open for both directions has one buffer, which holds either what was read ahead or what is
// to be written. On a change of direction the device is put where the program thinks it is.
#include <cstring>

#include "core/devices/files/file_lists.h"
#include "core/devices/files/file_progress.h"
#include "core/interp/syntax/joined_jobs.h"
#include "memory/mm.h"

namespace rip {

namespace {

// Connects the generic file methods to a device's own read, write and seek calls through one
// buffer for each file. kFileReadData tells which way that buffer is in use: devfile_fill sets it
// after writing out waiting output, and devfile_flush has it cleared by drop_read_ahead before
// storing a byte. Bytes from the device first count as `further`, and show_job decides whether
// reading may go on before devfile_fill takes one from `count`. The device's own position
// therefore differs from the program's, and the methods that report or change a position must
// allow for the buffer.
constexpr int32_t kBufferSize = 16384;
constexpr int32_t kSmallBufferSize = 3072;

device_type& type_of(file_record* file) {
  return *file->device->type;
}

// With kFileReadData set the buffer holds input, so nothing counts as waiting and the buffer is
// merely restarted for output.
bool write_out(file_record* file) {
  int32_t waiting = file->flags & kFileReadData ? 0 : buffered_output(file);
  // A short count is a failure too, and it returns before the buffer is restarted.
  if (waiting > 0 &&
      type_of(file).write_file(file->device, file->handle, file->buffer, waiting) != waiting) {
    return false;
  }
  buffer_start_output(file);
  return true;
}

// Forgets what was read ahead and takes the device back to the first byte of it.
bool drop_read_ahead(file_record* file) {
  int64_t back = -static_cast<int64_t>(file->count);
  if (back != 0 && !type_of(file).seek_file(file->device, file->handle, &back, Whence::current)) {
    return false;
  }
  file->flags &= ~(kFileReadData | kFileEof);
  buffer_start_output(file);
  return true;
}

// A filter that reads the file passes these on; any other failure is an ioerror to it.
void note_job_ending(file_record* file) {
  const DeviceError error = type_of(file).last_error(file->device);
  if (error == DeviceError::interrupt) file->error_code = PsError::interrupt;
  if (error == DeviceError::timeout) file->error_code = PsError::timeout;
}

// Puts the next block behind what the buffer still holds.
bool read_block(file_record* file) {
  // Held bytes move to the front and the read fills the space after them. With 5 held and 0 read,
  // `further` becomes 5 and the call succeeds; the end of the file is flagged only when nothing is
  // held either.
  const int32_t held = file->further;
  if (held > 0) std::memmove(file->buffer, file->pointer, size_t(held));
  const int32_t got = type_of(file).read_file(file->device, file->handle, file->buffer + held,
                                              file->buffer_size - held);
  buffer_reset(file);
  if (got < 0) note_job_ending(file);
  if (got < 0 || got + held == 0) {
    file->flags |= got == 0 ? kFileEof : kFileIoError;
    return false;
  }
  file->further = got + held;
  return true;
}

int devfile_fill(file_record* file) {
  // Once kFileEof is set the device is not asked again until the flag is cleared, as
  // devfile_set_position does.
  if (!file->is_input() || !file->open() || (file->flags & kFileEof)) return kFileEnd;
  if (file->is_output() && !write_out(file)) {
    file->flags |= kFileIoError;
    return kFileEnd;
  }
  // Reads even while some bytes are held, if they are fewer than kTellsJob.
  if (file->further < kTellsJob && !read_block(file)) return kFileEnd;
  if (!show_job(file)) return kFileEnd;
  file->room = 0;  // the next byte written must come through devfile_flush
  file->flags |= kFileReadData;
  --file->count;
  return *file->pointer++;
}

bool devfile_flush(int byte, file_record* file) {
  if (!file->is_output() || !file->open()) return false;
  if ((file->flags & kFileReadData) && !drop_read_ahead(file)) return false;
  // Makes a place for the byte before it is stored; if the write fails, the byte is not taken.
  if (buffer_is_full(file) && !write_out(file)) return false;
  *file->pointer++ = static_cast<uint8_t>(byte);
  bool line_end = byte == '\n' && (file->flags & kFileLineFlush);
  if (file->room > 0 && !line_end) {
    --file->room;
    return true;
  }
  return write_out(file);
}

bool devfile_flush_buffer(file_record* file) {
  if (file->is_output()) {
    return file->flags & kFileReadData ? drop_read_ahead(file) : write_out(file);
  }
  // The source may hold further jobs, so it is read to the end of this one, where a plain file is
  // simply moved to its end.
  if (file->flags & kFileOfJobs) {
    skip_to_job_end(file, Rest::unwanted);
    return !(file->flags & kFileIoError);
  }
  int64_t end = 0;
  file->flags |= kFileEof;
  buffer_reset(file);
  return type_of(file).seek_file(file->device, file->handle, &end, Whence::end) != 0;
}

bool devfile_reset(file_record* file) {
  file->flags &= ~kFileReadData;
  return buffer_reset(file);
}

bool devfile_init(file_record* file, const ps_object* /*parameters*/, int* /*consumed*/) {
  device_type& type = type_of(file);
  int32_t size = type.buffer_size ? type.buffer_size(file->device) : -1;
  // A device without a buffer_size method, or one that answers 1 or less, gets a default size.
  if (size <= 1) {
    size = file->device->flags & kDeviceSmallBuffer ? kSmallBufferSize : kBufferSize;
  }
  void* buffer = mm_alloc(mm_pool_temp, static_cast<size_t>(size));
  if (!buffer) return false;
  file->buffer = static_cast<uint8_t*>(buffer);
  file->buffer_size = size;
  return buffer_reset(file);
}

void devfile_dispose(file_record* file) {
  // The size must be the one allocated, so buffer_size may not change while the buffer lives. The
  // null test lets this be called twice.
  if (file->buffer) mm_free(mm_pool_temp, file->buffer, static_cast<size_t>(file->buffer_size));
  file->buffer = file->pointer = nullptr;
  file->count = file->further = file->room = 0;
}

bool devfile_close(file_record* file) {
  progress_note_file_close(file);
  // Asked before devfile_dispose frees the buffer and clears the counts. If the source goes on,
  // the device's file stays open and only this record is closed.
  const bool goes_on = (file->flags & kFileOfJobs) && keep_for_next_job(file);
  file->flags &= ~kFileOpen;
  devfile_dispose(file);
  if (goes_on) return true;
  file->flags |= kFileBusy;  // the device may poll, and no restore must take the file away
  const bool closed = type_of(file).close_file(file->device, file->handle) >= 0;
  file->flags &= ~kFileBusy;
  return closed;
}

bool devfile_last_error(file_record* file) {
  // The error is fetched before abort_file makes another call to the device.
  device_error_to_ps(file->device);
  if (file->open()) {
    progress_note_file_close(file);
    type_of(file).abort_file(file->device, file->handle);
    devfile_dispose(file);
  }
  file->flags = (file->flags & ~kFileOpen) | kFileEof;
  // False in every case, so that a caller can return it directly as its own failure, as
  // setfileposition does.
  return false;
}

bool devfile_bytes_available(file_record* file, int64_t* count) {
  *count = 0;
  if (file->flags & kFileEof) return true;
  if (!file->is_input()) return false;
  // Refuses while output waits, since the device does not yet have those bytes.
  if (file->is_output() && !(file->flags & kFileReadData) && buffered_output(file) > 0) {
    return false;
  }
  if (!type_of(file).bytes_file(file->device, file->handle, count, Bytes::available)) return false;
  *count += file->count + file->further;
  return true;
}

bool devfile_position(file_record* file, int64_t* position) {
  *position = 0;
  if (!type_of(file).seek_file(file->device, file->handle, position, Whence::current)) return false;
  // With the device at 100, 25 bytes waiting to be written give 125, while 30 in `count` and 10 in
  // `further` give 60.
  bool writing = file->is_output() && !(file->flags & kFileReadData);
  *position += writing ? buffered_output(file) : -file->count - file->further;
  return true;
}

// Positions beyond the end are filled up with zeros.
bool devfile_extend(file_record* file, int64_t from, int64_t to) {
  int64_t end = 0;
  if (!type_of(file).seek_file(file->device, file->handle, &end, Whence::end)) return false;
  static const uint8_t zeros[4096] = {};
  // The seek has left the device at the end, so the writes append. From 1000 to 6000 it takes one
  // block of 4096 and one of 904.
  while (from < to) {
    int32_t size = static_cast<int32_t>(std::min<int64_t>(to - from, sizeof zeros));
    if (type_of(file).write_file(file->device, file->handle, zeros, size) != size) return false;
    from += size;
  }
  return true;
}

// What was read ahead stays until the device has gone there.
bool devfile_set_position(file_record* file, int64_t position) {
  // Waiting output must be written first, as setfileposition does through flush_buffer: it is not
  // in `size`, and the buffer is reset at the end. `before` keeps the device's place, to return
  // there if extending fails.
  int64_t size, before = 0;
  device_type& type = type_of(file);
  if (!type.bytes_file(file->device, file->handle, &size, Bytes::total)) return false;
  if (position <= size) {
    if (!type.seek_file(file->device, file->handle, &position, Whence::start)) return false;
  } else if (!file->is_output() ||
             !type.seek_file(file->device, file->handle, &before, Whence::current)) {
    return false;
  } else if (!devfile_extend(file, size, position)) {
    static_cast<void>(type.seek_file(file->device, file->handle, &before, Whence::start));
    return false;
  }
  file->flags &= ~(kFileEof | kFileReadData);
  return buffer_reset(file);
}

}  // namespace

// All the functions above are local to this code, so callers reach them through file->methods.
const file_methods device_file_methods = {
    .fill = devfile_fill,
    .flush = devfile_flush,
    .init = devfile_init,
    .close = devfile_close,
    .dispose = devfile_dispose,
    .bytes_available = devfile_bytes_available,
    .reset = devfile_reset,
    .position = devfile_position,
    .set_position = devfile_set_position,
    .flush_buffer = devfile_flush_buffer,
    .last_error = devfile_last_error,
};

}  // namespace rip
