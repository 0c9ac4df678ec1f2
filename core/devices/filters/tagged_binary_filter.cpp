// Binary PostScript for lines that act on some bytes. Those come with a mark before them, and
// changed.
#include "core/devices/filters/codecs.h"
#include "core/interp/syntax/joined_jobs.h"

namespace rip {

namespace {

constexpr int kMark = 1, kChange = 64;

class TaggedBinaryDecoder : public FilterCodec {
 public:
  PsError decode(file_record* source, DecodeRun& run) override {
    while (run.count < run.size) {
      int byte = file_getc(source);
      if (byte == kFileEnd || byte == kEndsJob) {
        run.ended = true;
        // Where the whole job is in this form, that ends with it.
        if (byte == kEndsJob && !(source->flags & kFileOfJob)) end_job(source);
        return byte == kFileEnd ? source_ended(source, PsError::none) : PsError::none;
      }
      if (byte == kMark) {
        byte = file_getc(source);
        if (byte == kFileEnd) return source_ended(source, PsError::ioerror);
        byte ^= kChange;
      }
      run.bytes[run.count++] = static_cast<uint8_t>(byte);
    }
    return PsError::none;
  }
};

}  // namespace

FilterCodec* make_tagged_binary_decoder(const ps_object* parameters, PsError& error) {
  return make_plain<TaggedBinaryDecoder>(parameters, error);
}

}  // namespace rip
