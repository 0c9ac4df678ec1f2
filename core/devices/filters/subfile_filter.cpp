// A section of a file as a file of its own, up to a marker, a count or the end; and the filter that
// changes nothing.
#include <algorithm>
#include <string>
#include <vector>

#include "core/devices/filters/codecs.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"

namespace rip {

namespace {

// How the data ends: after `count` bytes when there is no marker; else before the first marker, or
// with `count` above 0 behind that many of them.
class SubFileDecoder : public FilterCodec {
 public:
  SubFileDecoder(int32_t count, std::string_view marker)
      : count_(count), bytes_only_(marker.empty() && count > 0), marker_(marker) {}

  int32_t buffer_size() const override {
    return std::max<int32_t>(4096, static_cast<int32_t>(marker_.size()));
  }
  // Up to a marker there is often a figure, which may begin as another job does.
  bool takes_data() const override { return marker_.empty(); }

  PsError decode(file_record* source, DecodeRun& run) override {
    if (!marker_.empty()) return decode_to_marker(source, run);
    int32_t wanted = bytes_only_ ? std::min(run.size, count_) : run.size;
    uint8_t* bytes;
    int32_t got;
    if (wanted > 0 && !file_get_bytes(source, wanted, bytes, got)) {
      run.ended = true;
      return source_ended(source, PsError::none);
    }
    if (wanted > 0) {
      std::memcpy(run.bytes, bytes, static_cast<size_t>(got));
      run.count = got;
    }
    if (bytes_only_) {
      count_ -= run.count;
      run.ended = count_ == 0;
    }
    return PsError::none;
  }

 private:
  // Where the marker could go on after a byte that does not fit, so that no byte is read twice.
  void prepare() {
    if (!shorter_.empty()) return;
    shorter_.assign(marker_.size() + 1, 0);
    for (size_t i = 1, length = 0; i < marker_.size(); ++i) {
      while (length > 0 && marker_[i] != marker_[length]) length = shorter_[length];
      if (marker_[i] == marker_[length]) ++length;
      shorter_[i + 1] = length;
    }
  }

  // What may be the start of the marker is delivered only once it turns out not to be.
  PsError decode_to_marker(file_record* source, DecodeRun& run) {
    prepare();
    while (run.count + static_cast<int32_t>(marker_.size()) <= run.size) {
      int byte = file_getc(source);
      if (byte == kFileEnd) {
        put(run, matched_);
        matched_ = 0;
        run.ended = true;
        return source_ended(source, PsError::none);
      }
      char character = static_cast<char>(byte);
      while (matched_ > 0 && character != marker_[matched_]) {
        put(run, matched_ - shorter_[matched_]);
        matched_ = shorter_[matched_];
      }
      if (character != marker_[matched_]) {
        run.bytes[run.count++] = static_cast<uint8_t>(byte);
      } else if (++matched_ == marker_.size()) {
        matched_ = 0;
        run.ended = count_ <= 1;
        if (count_ > 0) put(run, marker_.size());
        if (run.ended) return PsError::none;
        --count_;
      }
    }
    return PsError::none;
  }

  void put(DecodeRun& run, size_t length) {
    std::memcpy(run.bytes + run.count, marker_.data(), length);
    run.count += static_cast<int32_t>(length);
  }

  int32_t count_;
  bool bytes_only_;
  std::string marker_;  // a copy: the job may write over its string
  std::vector<size_t> shorter_;
  size_t matched_ = 0;
};

// EODCount and EODString come as operands, from a dictionary, or both ways.
bool subfile_init(file_record* file, const ps_object* parameters, int* consumed) {
  const ps_object* count = nullptr;
  const ps_object* marker = nullptr;
  const ps_object* dict = parameters;
  if (!parameters) {
    if (operand_count() < 3) return set_filter_error(file, PsError::stackunderflow);
    if (operand(1).is(PsType::dict)) {
      dict = &operand(1);
      *consumed = 1;
    } else {
      if (operand_count() < 4) return set_filter_error(file, PsError::stackunderflow);
      marker = &operand(1);
      count = &operand(2);
      *consumed = 2;
      if (operand_count() > 4 && operand(3).is(PsType::dict)) {
        dict = &operand(3);
        *consumed = 3;
      }
    }
  }
  if (dict) {
    if (!readable(*dict)) return set_filter_error(file, PsError::invalidaccess);
    constexpr DictKey kKeys[] = {{sys::EODCount, {PsType::integer}},
                                 {sys::EODString, {{PsType::string, kReadOnly}}}};
    const ps_object* values[std::size(kKeys)];
    if (!dictmatch(*dict, kKeys, values)) return set_filter_error(file, pending_error);
    if (!count) count = values[0];
    if (!marker) marker = values[1];
    if (!filter_read_close_option(file, *dict)) return false;
    file->stream_dict = *dict;
  }
  if (!count || !marker) return set_filter_error(file, PsError::undefined);
  if (!count->is(PsType::integer) || !marker->is(PsType::string)) {
    return set_filter_error(file, PsError::typecheck);
  }
  if (!readable(*marker)) return set_filter_error(file, PsError::invalidaccess);
  if (count->integer < 0) return set_filter_error(file, PsError::rangecheck);
  auto* codec = new (std::nothrow) SubFileDecoder(count->integer, string_text(*marker));
  return codec ? filter_install(file, codec) : set_filter_error(file, PsError::VMerror);
}

class NullEncoder : public FilterCodec {
 public:
  PsError encode(file_record* target, EncodeRun& run) override {
    for (int32_t i = 0; i < run.count; ++i) {
      if (!file_putc(run.bytes[i], target)) return target_failed(target);
    }
    return PsError::none;
  }
};

}  // namespace

const file_methods subfile_methods = [] {
  file_methods methods = decode_filter_methods;
  methods.init = subfile_init;
  return methods;
}();

FilterCodec* make_null_encoder(const ps_object* parameters, PsError& error) {
  return make_plain<NullEncoder>(parameters, error);
}

}  // namespace rip
