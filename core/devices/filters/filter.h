// Filters: files whose bytes are decoded from another file, or encoded into one.
//
// A codec turns bytes into bytes and knows nothing of buffers, ungetc or closing; those are the
// same for all filters and lie in filter.cpp. A decoder stops exactly at its own end mark, because
// what follows in the source is the job's next line.
#pragma once

#include <cstring>
#include <new>
#include <span>

#include "core/devices/files/file_record.h"

namespace rip {

struct DecodeRun {
  uint8_t* bytes;  // where to write; may be set to memory of the decoder's, with a byte before it
  int32_t size;    // at most
  int32_t count = 0;
  bool ended = false;  // the data ends with this run
};

struct EncodeRun {
  uint8_t* bytes;  // may be overwritten
  int32_t count;
  bool last;         // write the end mark too
  int32_t left = 0;  // bytes at the end that wait for more
};

// Lives in the temporary pool. Errors are answered, never raised; a decoder that fails may have
// written bytes before, which are delivered first.
class FilterCodec {
 public:
  FilterCodec() = default;
  virtual ~FilterCodec() = default;
  FilterCodec(const FilterCodec&) = delete;
  FilterCodec& operator=(const FilterCodec&) = delete;

  virtual int32_t buffer_size() const { return 4096; }
  // An encoder that says no keeps what it gets until it is given a target.
  virtual bool needs_target() const { return true; }
  // A decoder that says no takes other jobs that begin in its source for its own.
  virtual bool takes_data() const { return true; }
  virtual PsError decode(file_record* source, DecodeRun& run);
  virtual PsError encode(file_record* target, EncodeRun& run);

  static void* operator new(size_t size, const std::nothrow_t&) noexcept;
  static void operator delete(void* block, const std::nothrow_t&) noexcept;
  static void operator delete(void* block, size_t size);
};

// What a read of -1 from the source means for a decoder: its failure, or `at_end`.
inline PsError source_ended(const file_record* source, PsError at_end) {
  if (!(source->flags & kFileIoError)) return at_end;
  return source->error_code == PsError::none ? PsError::ioerror : source->error_code;
}

// The same for a write that the target refused.
inline PsError target_failed(const file_record* target) {
  return target->error_code == PsError::none ? PsError::ioerror : target->error_code;
}

// Makes a codec from the parameter dictionary, which may be null. On failure it answers null, with
// the error in `error` or pending.
using FilterMaker = FilterCodec* (*)(const ps_object* parameters, PsError& error);

// A codec without parameters of its own.
template <typename Codec>
FilterCodec* make_plain(const ps_object* /*parameters*/, PsError& error) {
  FilterCodec* codec = new (std::nothrow) Codec;
  if (!codec) error = PsError::VMerror;
  return codec;
}

struct filter_table_entry {
  std::string_view name;
  uint32_t flags;  // the direction and what the decoder is
  const file_methods* methods;
  FilterMaker make;
};

const filter_table_entry* filter_table_find(std::string_view name);

extern const file_methods decode_filter_methods;
extern const file_methods encode_filter_methods;
int filter_decode_fill(file_record* file);
bool filter_encode_flush(int byte, file_record* file);
bool filter_flushfile(file_record* file);
bool filter_close(file_record* file);
void filter_dispose(file_record* file);
bool filter_last_error(file_record* file);
bool filter_reset(file_record* file);
bool filter_set_position(file_record* file, int64_t position);

// A record for the filter, open and without a source; a closed one again where there is one. Null
// with VMerror pending.
[[nodiscard]] file_record* filter_record_alloc(const filter_table_entry& entry);
[[nodiscard]] file_record* filter_record_make(std::string_view name, uint32_t flags,
                                              const file_methods& methods);
// Links it into the list that restore walks; the filter exists from here on.
void filter_record_publish(file_record* file);

// Filters over filters are served by calls within calls, so a chain has an end.
constexpr int kLongestChain = 100;

// Puts a codec into a fresh record and gives it its buffer.
[[nodiscard]] bool filter_install(file_record* file, FilterCodec* codec);
// Attaches the source or target: a file, a string or a procedure.
[[nodiscard]] bool filter_set_source(file_record* file, const ps_object& source);
void filter_attach(file_record* file, file_record* underlying);
void filter_detach(file_record* file);
// Before a restore to `level`: procedures whose strings are about to go get back what is theirs.
bool procedure_buffers_above(int level);
[[nodiscard]] bool hand_over_newer_buffers(int level);
void drop_procedure_buffers(int level);
void forget_procedure_buffers();  // when PostScript VM starts anew
// Those of the levels above, which were kept to be used again.
void forget_closed_filters(int level);

// While a codec or a procedure runs for a file, that can be neither closed nor restored away.
class Busy {
 public:
  explicit Busy(file_record* file) : file_(file), outer_(file->flags & kFileBusy) {
    file->flags |= kFileBusy;
  }
  ~Busy() { file_->flags = (file_->flags & ~kFileBusy) | outer_; }
  Busy(const Busy&) = delete;
  Busy& operator=(const Busy&) = delete;

 private:
  file_record* file_;
  uint32_t outer_;
};

// For init methods: the dictionary below the filter's name, when there is one and a source below
// it.
[[nodiscard]] bool filter_take_dict(file_record* file, const ps_object* parameters, int* consumed,
                                    const ps_object*& dict);
bool filter_read_close_option(file_record* file, const ps_object& dict);
bool set_filter_error(file_record* file, PsError error);
// What the record keeps, as an error that can be raised: a run that it ended may be long over.
PsError filter_error_to_raise(const file_record* file);

// The file underneath, or null when it has been closed and used for something else.
inline file_record* underlying_file(const file_record* file) {
  file_record* below = file->underlying;
  bool same = below && ((below->generation ^ file->underlying_generation) & kGenerationMask) == 0;
  return same ? below : nullptr;
}

}  // namespace rip
