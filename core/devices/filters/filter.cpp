// What all filters share: their buffers, the byte held back, closing and errors.
//
// Each fill delivers the byte that the one before held back, and holds back its own last byte. So
// one ungetc always works; and by the time that the last byte is delivered, the decoder has met
// the end of its data, and the source stands behind it.
#include "core/devices/filters/filter.h"

#include <optional>

#include "core/devices/files/file_lists.h"
#include "core/interp/access.h"
#include "core/interp/names.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/joined_jobs.h"
#include "memory/mm.h"

namespace rip {

PsError FilterCodec::decode(file_record* /*source*/, DecodeRun& /*run*/) {
  return PsError::ioerror;
}
PsError FilterCodec::encode(file_record* /*target*/, EncodeRun& /*run*/) {
  return PsError::ioerror;
}
void* FilterCodec::operator new(size_t size, const std::nothrow_t&) noexcept {
  LowMemoryMode quiet(mm_low_memory_mode | kNoVMerror);
  return mm_alloc(mm_pool_temp, size);
}
void FilterCodec::operator delete(void* /*block*/, const std::nothrow_t&) noexcept {}
void FilterCodec::operator delete(void* block, size_t size) {
  mm_free(mm_pool_temp, block, size);
}

bool set_filter_error(file_record* file, PsError error) {
  file->error_code = error;
  return false;
}

namespace {

enum FillState {
  kFresh = 0,
  kDecoding = 1,  // a byte is held back
  kLastByte = 2,  // ... and it is the last one
  kEnded = 3,
  kFailed = 4,
  kLastByteFailed = 5,  // a byte is held back, and after it comes the failure
};

int mark_failed(file_record* file) {
  file->flags |= kFileIoError;
  file->state = kFailed;
  file->count = 0;
  return kFileEnd;
}

void mark_ended(file_record* file) {
  file->state = kEnded;
  file->flags |= kFileEof;
  if (!(file->flags & kFileKeepOpen)) file->flags &= ~kFileOpen;
}

// The decoder has met its end: the filter closes itself, and what is used up below it.
void close_at_end(file_record* file) {
  file_record* below = underlying_file(file);
  if (file->codec) static_cast<void>(file->methods->close(file));
  if (below && below->open() && (below->flags & kFileEof) && !(below->flags & kFileKeepOpen)) {
    static_cast<void>(below->methods->close(below));
  }
  mark_ended(file);
}

// The byte held back is the only one left. It stays in the record, so that it can be given back
// when the buffer is gone.
int deliver_held_byte(file_record* file) {
  if (file->state == kLastByteFailed) {
    file->state = kFailed;
  } else {
    close_at_end(file);
  }
  file->pointer = &file->held_bytes[1];
  file->count = 0;
  file->last_fill = 1;
  return file->held_bytes[0];
}

}  // namespace

int filter_decode_fill(file_record* file) {
  if (file->flags & kFileBusy) return kFileEnd;
  if (file->state == kEnded) {
    mark_ended(file);
    return kFileEnd;
  }
  if (file->state == kFailed) return mark_failed(file);
  if (file->state == kLastByte || file->state == kLastByteFailed) return deliver_held_byte(file);
  file_record* source = underlying_file(file);
  // A few bytes may decode to more than anybody wants to wait for.
  bool interrupted = poll_due() && !poll();
  if (!source || interrupted) {
    set_filter_error(file, interrupted ? pending_error : PsError::ioerror);
    return mark_failed(file);
  }
  Busy busy(file);
  std::optional<TakingData> taking;
  if (file->codec->takes_data()) taking.emplace(source);
  file_skip_line_feed(source);
  for (;;) {
    DecodeRun run{file->buffer, file->buffer_size};
    PsError error = file->codec->decode(source, run);
    if (error != PsError::none) set_filter_error(file, error);
    // A run that is unwinding can't wait until somebody has taken what there was before.
    if (source_ended(source, error) == PsError::unwinding) {
      set_filter_error(file, PsError::unwinding);
      return mark_failed(file);
    }
    bool ended = run.ended || error != PsError::none || run.count == 0;

    uint8_t* start = run.bytes;
    int32_t count = run.count;
    if (file->state == kDecoding) {
      *--start = file->held_bytes[0];
      ++count;
    }
    if (count == 0) {
      if (error != PsError::none) return mark_failed(file);
      file->flags &= ~kFileBusy;
      close_at_end(file);
      return kFileEnd;
    }
    file->held_bytes[0] = start[count - 1];
    file->state = !ended ? kDecoding : error == PsError::none ? kLastByte : kLastByteFailed;
    if (count > 1) {
      file->pointer = start + 1;
      file->count = count - 2;
      file->last_fill = count - 1;
      return *start;
    }
    if (ended) {
      file->flags &= ~kFileBusy;
      return deliver_held_byte(file);
    }
  }
}

// ---------------------------------------------------------------- encoding

namespace {

bool encode_buffered(file_record* file, bool last) {
  EncodeRun run{file->buffer, buffered_output(file), last};
  if (!file->codec) return false;
  if (run.count == 0 && !last) return true;
  file_record* target = underlying_file(file);
  bool ready = target ? target->open() : !file->codec->needs_target();
  if ((file->flags & kFileBusy) || !ready) {
    return set_filter_error(file, PsError::ioerror);
  }
  Busy busy(file);
  PsError error = file->codec->encode(target, run);
  if (error != PsError::none) return set_filter_error(file, error);
  buffer_start_output(file);
  if (run.left > 0) {
    std::memmove(file->buffer, file->buffer + run.count - run.left, static_cast<size_t>(run.left));
    file->pointer += run.left;
    file->room -= run.left;
  }
  return true;
}

}  // namespace

bool filter_encode_flush(int byte, file_record* file) {
  if (buffer_is_full(file)) return false;
  *file->pointer++ = static_cast<uint8_t>(byte);
  return encode_buffered(file, false);
}

// ---------------------------------------------------------------- methods of both directions

bool filter_flushfile(file_record* file) {
  if (file->is_output()) {
    if (!encode_buffered(file, file->flags & kFileClosing)) return false;
    file_record* target = underlying_file(file);
    Busy busy(file);
    return !target || target->methods->flush_buffer(target) ||
           set_filter_error(file, target_failed(target));
  }
  while (file_getc(file) != kFileEnd) file->count = 0;
  return !(file->flags & kFileIoError);
}

void filter_dispose(file_record* file) {
  delete file->codec;
  file->codec = nullptr;
  if (file->buffer) {
    mm_free(mm_pool_temp, file->buffer - 1, static_cast<size_t>(file->buffer_size) + 1);
  }
  file->buffer = file->pointer = nullptr;
  file->count = file->room = file->last_fill = 0;
}

namespace {

bool close_underlying(file_record* file) {
  Busy busy(file);
  file_record* below = underlying_file(file);
  if (!(file->flags & kFileOwnsUnderlying) || !below || !below->open()) return true;
  bool flushed = !below->is_output() || below->methods->flush_buffer(below);
  bool closed = below->methods->close(below);
  if (!(below->flags & kFileKeepOpen)) below->flags &= ~kFileOpen;
  return flushed && closed;
}

}  // namespace

bool filter_close(file_record* file) {
  if (file->flags & kFileBusy) return false;
  if (!file->codec) return true;
  file->flags |= kFileClosing;
  bool written = !file->is_output() || filter_flushfile(file);
  bool closed = close_underlying(file);
  filter_detach(file);
  filter_dispose(file);
  file->flags = (file->flags | kFileEof) & ~kFileClosing;
  if (!(file->flags & kFileKeepOpen)) file->flags &= ~kFileOpen;
  return written && closed;
}

PsError filter_error_to_raise(const file_record* file) {
  const bool is_over = file->error_code == PsError::unwinding && !run_is_unwinding();
  return file->error_code == PsError::none || is_over ? PsError::ioerror : file->error_code;
}

bool filter_last_error(file_record* file) {
  PsError error = filter_error_to_raise(file);
  file->error_code = PsError::none;
  if (!(file->flags & kFileBusy)) {
    filter_detach(file);
    filter_dispose(file);
    file->flags = (file->flags | kFileEof) & ~kFileOpen;
  }
  return raise_error(error);
}

bool filter_reset(file_record* file) {
  file->flags &= ~kFileEof;
  if (file->is_output()) return buffer_reset(file);
  file->count = file->last_fill = 0;
  return true;
}

// Only a filter that a reusable stream keeps can start again, and only from the beginning.
bool filter_set_position(file_record* file, int64_t position) {
  file_record* below = underlying_file(file);
  if (position != 0 || !file->is_input() || !(file->flags & kFileKeepOpen) || !below) return false;
  if (below->is_filter() && !below->methods->set_position(below, 0)) return false;
  uint32_t owns = file->flags & kFileOwnsUnderlying;
  file->flags &= ~kFileOwnsUnderlying;
  ++below->users;  // it goes on without the filter for a moment
  static_cast<void>(filter_close(file));
  filter_attach(file, below);
  --below->users;
  file->flags = (file->flags & ~(kFileEof | kFileIoError)) | kFileOpen | owns;
  file->error_code = PsError::none;
  const ps_object parameters = file->stream_dict;
  if (file->methods->init(file, &parameters, nullptr)) return true;
  filter_detach(file);
  file->flags = (file->flags | kFileEof) & ~kFileOpen;
  return false;
}

namespace {

bool filter_init(file_record* file, const ps_object* parameters, int* consumed) {
  const ps_object* dict;
  if (!filter_take_dict(file, parameters, consumed, dict)) return false;
  PsError error = PsError::none;
  pending_error = PsError::none;
  FilterCodec* codec = filter_table_find(file->text())->make(dict, error);
  if (!codec) return set_filter_error(file, error == PsError::none ? pending_error : error);
  return filter_install(file, codec);
}

}  // namespace

const file_methods decode_filter_methods = {
    .fill = filter_decode_fill,
    .flush = no_flush,
    .init = filter_init,
    .close = filter_close,
    .dispose = filter_dispose,
    .bytes_available = no_position,
    .reset = filter_reset,
    .position = no_position,
    .set_position = filter_set_position,
    .flush_buffer = filter_flushfile,
    .last_error = filter_last_error,
};

const file_methods encode_filter_methods = {
    .fill = no_fill,
    .flush = filter_encode_flush,
    .init = filter_init,
    .close = filter_close,
    .dispose = filter_dispose,
    .bytes_available = no_position,
    .reset = filter_reset,
    .position = no_position,
    .set_position = no_set_position,
    .flush_buffer = filter_flushfile,
    .last_error = filter_last_error,
};

// ---------------------------------------------------------------- making filters

// The byte that ended a file may be given back to it.
void file_reopen_for_ungetc(file_record* file) {
  if (!file->is_filter() || file->state != kEnded || file->pointer != &file->held_bytes[1]) return;
  file->flags = (file->flags & ~kFileEof) | kFileOpen;
  ++file->count;
  --file->pointer;
}

bool filter_install(file_record* file, FilterCodec* codec) {
  int32_t size = codec->buffer_size();
  LowMemoryMode quiet(mm_low_memory_mode | kNoVMerror);
  void* block = mm_alloc(mm_pool_temp, static_cast<size_t>(size) + 1);
  if (!block) {
    delete codec;
    return set_filter_error(file, PsError::VMerror);
  }
  file->codec = codec;
  file->buffer = static_cast<uint8_t*>(block) + 1;  // the place before it is for the held byte
  file->buffer_size = size;
  file->state = kFresh;
  return buffer_reset(file);
}

bool filter_read_close_option(file_record* file, const ps_object& dict) {
  file->flags &= ~kFileOwnsUnderlying;
  const ps_object* close =
      dict_lookup(dict, file->is_output() ? sys::CloseTarget : sys::CloseSource);
  if (!close) return true;
  if (!close->is(PsType::boolean)) return set_filter_error(file, PsError::typecheck);
  if (close->integer) file->flags |= kFileOwnsUnderlying;
  return true;
}

bool filter_take_dict(file_record* file, const ps_object* parameters, int* consumed,
                      const ps_object*& dict) {
  dict = parameters && parameters->is(PsType::dict) ? parameters : nullptr;
  if (parameters) return !dict || filter_read_close_option(file, *dict);
  // Below the dictionary there must still be a source.
  if (operand_count() < 3 || !operand(1).is(PsType::dict)) return true;
  dict = &operand(1);
  if (!readable(*dict)) return set_filter_error(file, PsError::invalidaccess);
  file->stream_dict = *dict;
  *consumed = 1;
  return filter_read_close_option(file, *dict);
}

}  // namespace rip
