// CCITTFaxEncode: bilevel rows as facsimile machines code them, Groups 3 and 4.
#include <algorithm>
#include <bit>
#include <cstdlib>

#include "core/devices/filters/ccitt_params.h"
#include "core/devices/filters/codecs.h"
#include "framework/fax_codes.h"

namespace rip {

namespace {

// Turns packed pixel rows into CCITT fax codes, one row for each full buffer. A row first becomes
// a list of colour changes, which is coded as plain run lengths or relative to the list of the row
// above; the two lists then swap places, so that this row is the reference for the next. Codes
// gather in `held_` and leave as whole bytes, and odd bits carry over between calls until an
// alignment or the end pads them.
class CcittEncoder : public FilterCodec {
 public:
  explicit CcittEncoder(const CcittParams& params) : params_(params) {}
  bool allocate() { return row_.allocate(params_.columns) && above_.allocate(params_.columns); }

  int32_t buffer_size() const override { return params_.row_bytes(); }

  PsError encode(file_record* target, EncodeRun& run) override {
    target_ = target;
    if (run.count == buffer_size()) {
      encode_row(run.bytes);
    } else if (run.last && run.count > 0) {
      return PsError::ioerror;  // half a row
    } else {
      // Too little for a row: nothing is coded, and all of it is reported as left over.
      run.left = run.count;
    }
    if (run.last) finish();
    return good_ ? PsError::none : target_failed(target);
  }

 private:
  void put(uint32_t bits, int length) {
    // Fewer than 8 bits wait here between calls, so even a code of 13 fits in the 32; bits already
    // written drop out at the top.
    held_ = held_ << length | bits;
    for (count_ += length; count_ >= 8; count_ -= 8) {
      if (good_) good_ = file_putc(static_cast<int>(held_ >> (count_ - 8) & 0xff), target_);
    }
  }
  void put(FaxCode code) { put(code.bits, code.length); }
  // Zeros until `length` more bits end at a whole byte.
  void align_before(int length) { put(0, (16 - count_ - length % 8) % 8); }

  void encode_row(const uint8_t* pixels) {
    find_changes(pixels);
    bool one_dimensional = params_.k == 0 || (params_.k > 0 && rows_since_ == 0);
    if (params_.end_of_line) {
      // With 3 bits waiting and a code of 12, (16 - 3 - 4) % 8 gives 1 zero, and the code ends at
      // bit 16.
      if (params_.byte_align) align_before(kEndOfLine.length);
      put(kEndOfLine);
    }
    if (params_.k > 0) {
      put(one_dimensional, 1);
      // With k = 4 the count runs 0, 1, 2, 3, so one row in four can be read without the row
      // above.
      rows_since_ = (rows_since_ + 1) % params_.k;
    }
    if (one_dimensional) {
      encode_runs();
    } else {
      encode_changes();
    }
    if (params_.byte_align && !params_.end_of_line) align_before(0);
    std::swap(row_, above_);
  }

  void finish() {
    int lines = params_.end_of_block ? (params_.k < 0 ? 2 : 6) : 0;
    for (int i = 0; i < lines; ++i) {
      put(kEndOfLine);
      if (params_.k > 0) put(1, 1);
    }
    align_before(0);
  }

  void find_changes(const uint8_t* pixels) {
    row_.start();
    const uint8_t white = params_.black_is_1 ? 0 : 0xff;
    int last = 0;  // the pixel before
    for (int32_t at = 0; at < params_.row_bytes(); ++at) {
      int byte = pixels[at] ^ white;
      // A bit is set where a pixel differs from its left neighbour, across bytes too: 0x3c after
      // white gives 0x22, changes at 2 and 6.
      unsigned edges = static_cast<unsigned>(byte ^ (byte >> 1 | last << 7));
      last = byte & 1;
      while (edges != 0) {
        int bit = 8 - std::bit_width(edges);
        // The last byte may hold more than the row.
        if (8 * at + bit < params_.columns) row_.add(8 * at + bit);
        edges ^= 0x80u >> bit;
      }
    }
    row_.finish(params_.columns);
  }

  void put_run(bool black, int32_t length) {
    // A run of 5000 goes out as 2560, 2432 and 8. The last code is sent even for 0, since only a
    // code below 64 ends a run.
    for (int32_t i = 0; i < length / 2560; ++i) put(kLongMakeUp[12]);
    const int32_t rest = length % 2560;
    if (rest >= 1792) {
      put(kLongMakeUp[(rest - 1792) / 64]);
    } else if (rest >= 64) {
      put((black ? kBlackMakeUp : kWhiteMakeUp)[rest / 64 - 1]);
    }
    put((black ? kBlackRuns : kWhiteRuns)[rest % 64]);
  }

  void encode_runs() {
    int32_t from = 0;
    bool black = false;
    // A row that begins black has its first change at 0, hence a white run of 0 in front.
    for (const int32_t* change = row_.changes(); from < params_.columns; ++change) {
      put_run(black, *change - from);
      from = *change;
      black = !black;
    }
  }

  void encode_changes() {
    const int32_t columns = params_.columns;
    const int32_t* change = row_.changes();
    const int32_t* above = above_.changes();  // the next one to the same colour
    int32_t at = -1;
    bool black = false;
    while (at < columns) {
      while (*above <= at && *above < columns) above += 2;
      int32_t distance = change[0] - above[0];
      if (above[1] < change[0]) {
        put(kPassMode);
        at = above[1];
      } else if (std::abs(distance) <= 3) {
        put(kVerticalMode[distance + 3]);
        at = *change++;
        black = !black;
        // The colour has turned, so the index above must change parity. It steps back because a
        // change to the left of the one just used may still lie beyond `at`; the loop above skips
        // it if not.
        above += above == above_.changes() ? 1 : -1;
      } else {
        put(kHorizontalMode);
        // Before the first pixel `at` is -1, which must not lengthen the run by one.
        put_run(black, change[0] - std::max(at, 0));
        put_run(!black, change[1] - change[0]);
        at = change[1];
        change += 2;
      }
    }
  }

  CcittParams params_;
  file_record* target_ = nullptr;
  bool good_ = true;
  uint32_t held_ = 0;
  int count_ = 0;
  int32_t rows_since_ = 0;  // since the last one-dimensional row
  CcittRow row_, above_;
};

}  // namespace

FilterCodec* make_ccitt_encoder(const ps_object* dict, PsError& error) {
  CcittParams params;
  if (!read_ccitt_params(dict, params, error)) return nullptr;
  auto* codec = new (std::nothrow) CcittEncoder(params);
  if (codec && codec->allocate()) return codec;
  delete codec;
  error = PsError::VMerror;
  return nullptr;
}

}  // namespace rip
