// Runs of equal bytes as a length and a byte.
#include <algorithm>

#include "core/devices/filters/codecs.h"
#include "core/interp/access.h"
#include "core/interp/stack.h"

namespace rip {

namespace {

constexpr int kEndOfData = 128;

class RunLengthDecoder : public FilterCodec {
 public:
  PsError decode(file_record* source, DecodeRun& run) override {
    // The longest run always fits.
    while (run.count + 128 <= run.size) {
      int length = file_getc(source);
      if (length == kEndOfData || length == kFileEnd) {
        run.ended = true;
        return length == kFileEnd ? source_ended(source, PsError::none) : PsError::none;
      }
      uint8_t* out = run.bytes + run.count;
      if (length > kEndOfData) {
        int byte = file_getc(source);
        if (byte == kFileEnd) return source_ended(source, PsError::ioerror);
        std::memset(out, byte, static_cast<size_t>(257 - length));
        run.count += 257 - length;
        continue;
      }
      for (int32_t left = length + 1; left > 0;) {
        uint8_t* bytes;
        int32_t got;
        if (!file_get_bytes(source, left, bytes, got)) {
          return source_ended(source, PsError::ioerror);
        }
        std::memcpy(run.bytes + run.count, bytes, static_cast<size_t>(got));
        run.count += got;
        left -= got;
      }
    }
    return PsError::none;
  }
};

class RunLengthEncoder : public FilterCodec {
 public:
  explicit RunLengthEncoder(int32_t record) : record_(record) {}

  int32_t buffer_size() const override { return std::max(1024, record_ + 1); }

  PsError encode(file_record* target, EncodeRun& run) override {
    const uint8_t* bytes = run.bytes;
    int32_t left = run.count;
    int32_t record = record_ > 0 ? record_ : left;
    while (left > 0 && (left >= record || run.last)) {
      int32_t size = std::min(left, record);
      if (!encode_record(target, bytes, size)) return target_failed(target);
      bytes += size;
      left -= size;
    }
    run.left = left;
    if (run.last && !file_putc(kEndOfData, target)) return target_failed(target);
    return PsError::none;
  }

 private:
  // No run goes on into the next record, which a printer may want to start with.
  static bool encode_record(file_record* target, const uint8_t* bytes, int32_t size) {
    const uint8_t* end = bytes + size;
    while (bytes < end) {
      const uint8_t* limit = bytes + std::min<ptrdiff_t>(end - bytes, 128);
      const uint8_t* stop = bytes + 1;
      while (stop < limit && *stop == *bytes) ++stop;
      if (stop - bytes > 1) {
        if (!file_putc(static_cast<int>(257 - (stop - bytes)), target)) return false;
        if (!file_putc(*bytes, target)) return false;
        bytes = stop;
        continue;
      }
      while (stop < limit && (stop + 1 == end || *stop != stop[1])) ++stop;
      if (!file_putc(static_cast<int>(stop - bytes - 1), target)) return false;
      for (; bytes < stop; ++bytes) {
        if (!file_putc(*bytes, target)) return false;
      }
    }
    return true;
  }

  int32_t record_;
};

// source recordsize /RunLengthEncode filter, with an optional dictionary below the record size.
bool run_length_init(file_record* file, const ps_object* /*parameters*/, int* consumed) {
  if (operand_count() < 3) return set_filter_error(file, PsError::stackunderflow);
  const ps_object& record = operand(1);
  if (!record.is(PsType::integer)) return set_filter_error(file, PsError::typecheck);
  if (record.integer < 0 || record.integer > 65536) {
    return set_filter_error(file, PsError::rangecheck);
  }
  *consumed = 1;
  if (operand_count() > 3 && operand(2).is(PsType::dict)) {
    const ps_object& dict = operand(2);
    if (!readable(dict)) return set_filter_error(file, PsError::invalidaccess);
    file->stream_dict = dict;
    *consumed = 2;
    if (!filter_read_close_option(file, dict)) return false;
  }
  auto* codec = new (std::nothrow) RunLengthEncoder(record.integer);
  return codec ? filter_install(file, codec) : set_filter_error(file, PsError::VMerror);
}

}  // namespace

const file_methods run_length_encode_methods = [] {
  file_methods methods = encode_filter_methods;
  methods.init = run_length_init;
  return methods;
}();

FilterCodec* make_run_length_decoder(const ps_object* parameters, PsError& error) {
  return make_plain<RunLengthDecoder>(parameters, error);
}

}  // namespace rip
