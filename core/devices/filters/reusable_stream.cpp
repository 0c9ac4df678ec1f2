// ReusableStreamDecode: reads its whole source once, and from then on is a file that can be read
// and positioned any number of times.
#include "core/devices/filters/reusable_stream.h"

#include "core/devices/filters/codecs.h"
#include "core/devices/filters/rsd_store.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {

namespace {

constexpr int32_t kChunkSize = 16384;
constexpr int32_t kSmallChunkSize = 1024;  // for data that is read here and there

class ReusableStream : public FilterCodec {
 public:
  explicit ReusableStream(int32_t chunk_size) : store(chunk_size) {}

  RsdStore store;
  int64_t next = 0;  // the position behind what is in the buffer
  bool auto_rewind = false;
};

ReusableStream& stream_of(file_record* file) {
  return *static_cast<ReusableStream*>(file->codec);
}

// ---------------------------------------------------------------- methods

// The chunk itself is the buffer.
int reusable_fill(file_record* file) {
  if (!file->codec) return kFileEnd;
  ReusableStream& stream = stream_of(file);
  if (stream.auto_rewind && stream.next == stream.store.length()) stream.next = 0;
  if (stream.next >= stream.store.length()) {
    file->flags |= kFileEof;
    return kFileEnd;
  }
  std::span<uint8_t> bytes;
  if (!stream.store.read(stream.next, bytes)) {
    file->last_fill = 0;  // the last chunk may be gone
    set_filter_error(file, PsError::ioerror);
    file->flags |= kFileIoError;
    return kFileEnd;
  }
  file->pointer = bytes.data();
  file->last_fill = static_cast<int32_t>(bytes.size());
  file->count = file->last_fill - 1;
  stream.next += file->last_fill;
  return *file->pointer++;
}

bool reusable_position(file_record* file, int64_t* position) {
  *position = stream_of(file).next - file->count;
  return true;
}

bool reusable_set_position(file_record* file, int64_t position) {
  ReusableStream& stream = stream_of(file);
  if (position < 0 || position > stream.store.length()) return false;
  stream.next = position;
  file->count = file->last_fill = 0;
  file->flags &= ~kFileEof;
  if (position == stream.store.length() && !stream.auto_rewind) file->flags |= kFileEof;
  return true;
}

bool reusable_reset(file_record* file) {
  return reusable_set_position(file, 0);
}
bool reusable_to_end(file_record* file) {
  return reusable_set_position(file, stream_of(file).store.length());
}

bool reusable_bytes_available(file_record* file, int64_t* count) {
  reusable_position(file, count);
  *count = stream_of(file).store.length() - *count;
  return true;
}

// A job may close it and read it again. Only restore, which takes kFileKeepOpen away, ends it.
bool reusable_close(file_record* file) {
  if (file->flags & kFileKeepOpen) return reusable_to_end(file);
  filter_dispose(file);
  file->flags = (file->flags | kFileEof) & ~kFileOpen;
  return true;
}

// ---------------------------------------------------------------- making one

constexpr DictKey kKeys[] = {
    {sys::Filter, {PsType::name, PsType::array, PsType::packed_array}},
    {sys::DecodeParms, {PsType::dict, PsType::array, PsType::packed_array, PsType::null}},
    {sys::Intent, {PsType::integer}},
    {sys::AsyncRead, {PsType::boolean}},
};

// One filter over the file on top of the operand stack, by way of the operator.
bool push_filter(const ps_object& name, const ps_object* parameters) {
  if (!name.is(PsType::name)) return raise_error(PsError::typecheck);
  if (parameters && !parameters->is(PsType::null)) {
    if (!parameters->is(PsType::dict)) return raise_error(PsError::typecheck);
    if (!push_operand(*parameters)) return false;
  }
  return push_operand(name) && op::filter();
}

// Replaces the source on top of the operand stack by the last of the filters over it. A null object
// stands for none. Copies, since a filter may run procedures that change the dictionary.
bool push_filters(const ps_object filters, const ps_object parameters) {
  if (filters.is(PsType::null)) return true;
  const bool given = !parameters.is(PsType::null);
  if (given && filters.is_array() != parameters.is_array()) {
    return raise_error(PsError::typecheck);
  }
  if (!filters.is_array()) return push_filter(filters, given ? &parameters : nullptr);
  if (given && parameters.length != filters.length) return raise_error(PsError::rangecheck);
  for (int i = 0; i < filters.length; ++i) {
    if (!push_filter(filters.array[i], given ? &parameters.array[i] : nullptr)) return false;
  }
  return true;
}

PsError read_all(file_record* source, RsdStore& store) {
  uint8_t* bytes;
  int32_t count;
  while (file_get_bytes(source, INT32_MAX, bytes, count)) {
    PsError error = store.append({bytes, static_cast<size_t>(count)});
    if (error != PsError::none) return error;
  }
  return source_ended(source, PsError::none);
}

// Leaves the source, with its filters, on top of the operand stack when it succeeds.
bool fill_from(file_record* file, const ps_object& source, const ps_object* const* values,
               ReusableStream& stream) {
  pending_error = PsError::none;
  bool owns = file->flags & kFileOwnsUnderlying;
  auto given = [](const ps_object* value) { return value ? *value : ps_null(); };
  if (!push_operand(source) || !push_filters(given(values[0]), given(values[1])) ||
      !filter_set_source(file, operand(0))) {
    return set_filter_error(file, pending_error);
  }
  file_record* below = file->underlying;
  PsError error = read_all(below, stream.store);
  filter_detach(file);
  file->flags &= ~kFileOwnsUnderlying;
  // What was made for this stream ends with it; the job's own file when it asks or is used up.
  bool of_job = source.is(PsType::file) && below == source.file;
  if (below->open() && (!of_job || owns || (below->flags & kFileEof))) {
    static_cast<void>(below->methods->close(below));
  }
  if (owns && source.is(PsType::file)) static_cast<void>(file_close_object(source));
  return error == PsError::none || set_filter_error(file, error);
}

bool reusable_init(file_record* file, const ps_object* /*parameters*/, int* consumed) {
  const ps_object* dict;
  if (!filter_take_dict(file, nullptr, consumed, dict)) return false;
  const ps_object* values[std::size(kKeys)] = {};
  if (dict && !dictmatch(*dict, kKeys, values)) return set_filter_error(file, pending_error);
  int32_t intent = values[2] ? values[2]->integer : 0;
  if (intent < 0 || intent > 3) return set_filter_error(file, PsError::rangecheck);
  if (operand_count() < *consumed + 2) return set_filter_error(file, PsError::stackunderflow);

  auto* stream = new (std::nothrow) ReusableStream(intent == 3 ? kSmallChunkSize : kChunkSize);
  if (!stream) return set_filter_error(file, PsError::VMerror);
  file->codec = stream;  // restore and errors find it there
  // Whoever reads the data asks for what the dictionary says about it.
  file->stream_dict = dict && may_hold(vm->global, *dict) ? *dict : ps_null();
  const ps_object source = operand(*consumed + 1);
  int before = operand_count();
  bool filled = fill_from(file, source, values, *stream);
  if (operand_count() > before) pop_operands(operand_count() - before);
  if (!filled) return false;
  file->flags |= kFileKeepOpen;
  return reusable_reset(file);
}

}  // namespace

const file_methods reusable_stream_methods = {
    .fill = reusable_fill,
    .flush = [](int, file_record*) { return false; },
    .init = reusable_init,
    .close = reusable_close,
    .dispose = filter_dispose,
    .bytes_available = reusable_bytes_available,
    .reset = reusable_reset,
    .position = reusable_position,
    .set_position = reusable_set_position,
    .flush_buffer = reusable_to_end,
    .last_error = filter_last_error,
};

void reusable_stream_set_auto_rewind(file_record* file) {
  if (file->methods == &reusable_stream_methods && file->codec) stream_of(file).auto_rewind = true;
}

}  // namespace rip
