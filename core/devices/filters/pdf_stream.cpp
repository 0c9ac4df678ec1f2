// The streams of PDF files.
#include "core/devices/filters/pdf_stream.h"

#include <zlib.h>

#include <algorithm>
#include <string>

#include "core/devices/device.h"
#include "core/devices/files/file_operands.h"
#include "core/devices/filters/codecs.h"
#include "core/devices/filters/rsd_store.h"
#include "core/interp/dictmatch.h"
#include "core/interp/operators.h"
#include "core/seams/pdf.h"

namespace rip {

namespace {

// Reads a stream's data out of a file and takes in the data of a new stream while working out its
// length and checksum. The decoder delivers the declared number of bytes, then looks for the end
// mark, or copies a separate file whole. The encoder starts without a target and stores what it
// gets. Once the filters above it are closed, length and checksum go into the dictionary. The
// stored bytes are then written out and the target attached, after which further data goes
// straight through and the last run adds the end mark.
constexpr std::string_view kEndMark = "endstream";

// ---------------------------------------------------------------- reading

// The file is shared with whoever reads other objects from it, so that each run first goes back to
// where the last one ended.
class StreamDecoder : public FilterCodec {
 public:
  StreamDecoder(int32_t length, int32_t position)
      : declared_(length > 1 ? length : 0), position_(position) {}
  ~StreamDecoder() override {
    if (named_) static_cast<void>(file_close_object(file_));
  }

  // The data lies in a file of its own and has no end mark.
  void read_named_file(const ps_object& name) {
    named_ = file_open_named(string_text(name), kOpenRead | kOpenFromPostScript, kFileInput, false,
                             false, file_);
    // A file that can't be opened doesn't stop the decoder from being made; the error comes with
    // the first decode.
    failed_ = !named_;
  }

  int32_t buffer_size() const override { return 4096; }

  PsError decode(file_record* source, DecodeRun& run) override {
    if (failed_) return PsError::ioerror;
    if (named_) return copy(file_.file, run.size, run);
    // A source that can't tell or change its position ends the data quietly instead of failing.
    if (!go_back(source)) {
      run.ended = true;
      return PsError::none;
    }
    PsError error = PsError::none;
    if (declared_ > 0) {
      // Once the declared bytes are used up, later runs turn to find_end, so data that goes on
      // past Length is still delivered. An end mark within the declared part counts as data.
      error = copy(source, static_cast<int32_t>(std::min<int64_t>(run.size, declared_)), run);
      declared_ -= run.count;
      // A source that runs out before the declared length is an error, even where copy saw a plain
      // end.
      if (run.ended) error = PsError::ioerror;
    } else {
      error = find_end(source, run);
    }
    // This position lies behind the bytes in `held_` as well, so they are not read again in the
    // next run.
    static_cast<void>(source->methods->position(source, &position_));
    return error;
  }

 private:
  bool go_back(file_record* source) const {
    int64_t now;
    if (!source->methods->position(source, &now)) return false;
    return now == position_ || source->methods->set_position(source, position_);
  }

  static PsError copy(file_record* source, int32_t size, DecodeRun& run) {
    uint8_t* bytes;
    if (!file_get_bytes(source, size, bytes, run.count)) {
      run.ended = true;
      return source_ended(source, PsError::none);
    }
    std::memcpy(run.bytes, bytes, static_cast<size_t>(run.count));
    return PsError::none;
  }

  // The end mark takes the line end before it along.
  static bool may_end(std::string_view text) {
    if (text.starts_with('\r')) text.remove_prefix(1);
    if (text.starts_with('\n')) text.remove_prefix(1);
    return kEndMark.starts_with(text);
  }

  PsError find_end(file_record* source, DecodeRun& run) {
    while (run.count < run.size) {
      int byte = file_getc(source);
      if (byte == kFileEnd) return source_ended(source, PsError::ioerror);
      held_ += static_cast<char>(byte);
      // Bytes are let go from the front one at a time, since a later one may begin the mark. With
      // CR LF `end` and then a space, all six turn out to be data and leave in order.
      while (!may_end(held_)) {
        run.bytes[run.count++] = static_cast<uint8_t>(held_.front());
        held_.erase(0, 1);
        // The run is full, but `held_` may still hold bytes that are plain data. They stay for the
        // next run, which sorts them out after adding one more byte.
        if (run.count == run.size) return PsError::none;
      }
      // Whatever is in `held_` is dropped here, so neither the mark nor its line end reaches the
      // reader.
      if (held_.ends_with(kEndMark)) {
        run.ended = true;
        return PsError::none;
      }
    }
    return PsError::none;
  }

  int64_t declared_;  // bytes that are data whatever they are
  int64_t position_;
  std::string held_;  // what may be the start of the end mark
  bool named_ = false;
  bool failed_ = false;
  ps_object file_{};
};

// ---------------------------------------------------------------- writing

class StreamEncoder : public FilterCodec {
 public:
  // Without this the filter could not be opened before there is a file to write to.
  bool needs_target() const override { return false; }

  PsError encode(file_record* target, EncodeRun& run) override {
    std::span<const uint8_t> bytes(run.bytes, static_cast<size_t>(run.count));
    // Checksum and length cover the data alone; a line end added before the mark counts only in
    // total_length.
    adler = static_cast<uint32_t>(adler32(adler, run.bytes, static_cast<uInt>(run.count)));
    length += run.count;
    // Without a target nothing but data is stored, not even an end mark on the last run.
    if (!target) return collected_.append(bytes);
    bool written = file_write(target, text_of(bytes));
    if (run.last) {
      written = written && (ends_with_line_end || file_write(target, "\n")) &&
                file_write(target, kEndMark) &&
                pdfout_stream_finished(record, total_length(), adler);
    }
    return written ? PsError::none : target_failed(target);
  }

  // With the line end before the end mark.
  int64_t total_length() const { return length + !ends_with_line_end; }

  // Copies the store piece by piece, moving on by the size of the span that each read hands back.
  bool write_collected(file_record* target) {
    bool written = file_write(target, "\nstream\n");
    std::span<uint8_t> bytes;
    for (int64_t at = 0; written && at < collected_.length(); at += std::ssize(bytes)) {
      written = collected_.read(at, bytes) && file_write(target, text_of(bytes));
    }
    return written;
  }

  file_record* record = nullptr;
  int64_t length = 0;
  // Adler-32 starts from 1, not 0.
  uint32_t adler = 1;
  bool ends_with_line_end = false;
  bool indirect_length = false;

 private:
  static std::string_view text_of(std::span<const uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  }

  RsdStore collected_{16384};
};

bool stream_encode_init(file_record* file, const ps_object* parameters, int* consumed) {
  const ps_object* dict;
  if (!filter_take_dict(file, parameters, consumed, dict)) return false;
  // Kept because stream_close_and_record_length later puts Length and Adler32 into this same
  // dictionary.
  if (parameters && dict) file->stream_dict = *dict;
  auto* codec = new (std::nothrow) StreamEncoder;
  if (!codec) return set_filter_error(file, PsError::VMerror);
  codec->record = file;
  return filter_install(file, codec);
}

StreamEncoder* encoder_of(const ps_object& object) {
  file_record* base = filter_base_file(object);
  // The address of the method table tells what kind of codec the file has, and the cast is valid
  // only after this test. For other files the result is null, and the functions below then do
  // nothing or return false.
  return base->methods == &stream_encode_methods ? static_cast<StreamEncoder*>(base->codec)
                                                 : nullptr;
}

}  // namespace

const file_methods stream_encode_methods = [] {
  file_methods methods = encode_filter_methods;
  methods.init = stream_encode_init;
  return methods;
}();

FilterCodec* make_stream_decoder(const ps_object* dict, PsError& error) {
  int32_t length = 0;
  int32_t position = 0;
  const ps_object* name = nullptr;
  if (dict) {
    constexpr DictKey kKeys[] = {{sys::Length, {PsType::integer}, kRequired},
                                 {sys::Position, {PsType::integer}, kRequired},
                                 {sys::Strict, {PsType::boolean}},
                                 {sys::filename, {{PsType::string, kReadOnly}}},
                                 {sys::ConsumeLineEnds, {PsType::boolean}}};
    const ps_object* values[std::size(kKeys)];
    if (!dictmatch(*dict, kKeys, values)) return nullptr;
    // Both keys are required, so their values are used without a null test, unlike `name`.
    length = values[0]->integer;
    position = values[1]->integer;
    name = values[3];
  }
  if (length < 0 || position < 0) {
    error = PsError::rangecheck;
    return nullptr;
  }
  auto* codec = new (std::nothrow) StreamDecoder(length, position);
  if (!codec) error = PsError::VMerror;
  if (codec && name) codec->read_named_file(*name);
  return codec;
}

// ---------------------------------------------------------------- for the PDF writer

file_record* filter_base_file(const ps_object& object) {
  file_record* file = object.file;
  // Stops at the lowest filter, whether a plain file lies below it or, as with a stream still
  // being collected, nothing.
  for (file_record* below = underlying_file(file); below && below->is_filter();
       below = underlying_file(file)) {
    file = below;
  }
  return file;
}

std::span<const sys::Number> stream_decode_param_keys() {
  // Static, so that the span returned stays valid.
  static constexpr sys::Number kKeys[] = {sys::Position, sys::Strict,          sys::StreamDecode,
                                          sys::filename, sys::ConsumeLineEnds, sys::StreamRefCount};
  return kKeys;
}

void stream_set_ends_with_line_end(const ps_object& object, bool ends) {
  if (StreamEncoder* encoder = encoder_of(object)) encoder->ends_with_line_end = ends;
}
void stream_set_indirect_length(const ps_object& object, bool indirect) {
  if (StreamEncoder* encoder = encoder_of(object)) encoder->indirect_length = indirect;
}
bool stream_indirect_length(const ps_object& object) {
  StreamEncoder* encoder = encoder_of(object);
  return encoder && encoder->indirect_length;
}
bool stream_has_data(const ps_object& object) {
  StreamEncoder* encoder = encoder_of(object);
  // Counts only bytes that have reached the bottom encoder, not those still buffered in the
  // filters above.
  return encoder && encoder->length > 0;
}

bool stream_close_and_record_length(ps_object& object) {
  file_record* base = filter_base_file(object);
  // Goes from the top down, so that what each filter writes on closing still finds the next one
  // open. The file below is fetched first, because closing may end the link to it.
  for (file_record* file = object.file; file != base;) {
    file_record* below = underlying_file(file);
    // Without this, closing a filter would close the one under it too, down to the encoder that
    // must stay open.
    file->flags &= ~kFileOwnsUnderlying;
    if (!file->methods->close(file)) return raise_error(PsError::ioerror);
    file = below;
  }
  object = file_object(base, object.global());
  StreamEncoder* encoder = encoder_of(object);
  // The flush brings the last buffered bytes to the encoder; before it, length and checksum would
  // fall short.
  if (!encoder || !base->methods->flush_buffer(base)) return base->methods->last_error(base);
  const ps_object& dict = base->stream_dict;
  // A checksum above 2147483647 is stored as the negative integer with the same bits. The length
  // depends on the line end setting, which must therefore be made before this call.
  return dict.is(PsType::dict) &&
         dict_insert_name(dict, sys::Adler32, ps_integer(static_cast<int32_t>(encoder->adler))) &&
         dict_insert_name(dict, sys::Length,
                          ps_integer(static_cast<int32_t>(encoder->total_length())));
}

bool stream_write_collected(const ps_object& object, file_record* target) {
  StreamEncoder* encoder = encoder_of(object);
  if (!encoder || !encoder->write_collected(target)) return false;
  // Attached only after the stored bytes are out, so that later data follows them.
  filter_attach(filter_base_file(object), target);
  return true;
}

namespace op {

// What a stream was made from, when its dictionary says so.
bool getrealsource() {
  ps_object* object;
  if (!file_operand(1, object)) return false;
  const ps_object& dict = object->file->stream_dict;
  const ps_object* source = dict.is(PsType::dict) ? dict_lookup(dict, sys::RealSource) : nullptr;
  // The operand is replaced in place; without such an entry the file itself stays as the answer.
  if (source) *object = *source;
  return true;
}

}  // namespace op

}  // namespace rip
