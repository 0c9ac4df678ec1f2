// Functions given by samples on a regular grid, with straight lines between them.
#include <cmath>

#include "core/colour/functions/function_types.h"
#include "core/devices/files/file_record.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"

namespace rip {
namespace {

// The corners of a grid cell are 2 to this power.
constexpr int kMostInputs = 12;
// Counts single values, outputs included. It also keeps each grid size within int.
constexpr uint64_t kMostSamples = uint64_t{1} << 28;

// Maps each input through Encode to a place on the grid, interpolates between the samples around
// it, and maps the result through Decode to the output. read fills the fields in a fixed order,
// since the later ones depend on the grid sizes.
class Sampled : public ps_function {
 public:
  bool evaluate(const double* in, double* out, Side) override;
  bool find_break(int input, Interval where, FunctionBreak& found) override;

 private:
  bool read(const FunctionSource& source) override;
  bool read_sizes(const ps_object& size);
  bool read_encode(const ps_object* encode);
  bool read_decode(const ps_object* decode);
  bool read_samples(const ps_object& data);
  template <typename NextByte>
  bool unpack(NextByte next_byte);

  // Only the first inputs entries are set. read refuses more than kMostInputs before this array
  // and encode_ are written.
  int sizes_[kMostInputs];
  Interval encode_[kMostInputs];
  PoolArray<Interval> decode_;
  int bits_ = 8;
  size_t sample_count_ = 0;
  PoolArray<uint32_t> samples_;  // outputs side by side, then along the first input
};

// The corners of the cell that the inputs lie in are halved along one input after the other, until
// a single value is left.
bool Sampled::evaluate(const double* in, double* out, Side) {
  double fractions[kMostInputs];
  size_t corners[1 << kMostInputs];  // where the samples lie
  double values[1 << kMostInputs];
  size_t count = 1, stride = static_cast<size_t>(outputs);
  int used = 0;
  corners[0] = 0;
  // The stride is the distance between neighbours along the current input. It is updated after i
  // has moved on, hence i - 1. With 3 outputs and sizes 4 and 5, it is 3 for the first input and
  // 12 for the second.
  for (int i = 0; i < inputs; ++i, stride *= static_cast<size_t>(sizes_[i - 1])) {
    Interval limits = domain()[i];
    // interpolate would divide by zero.
    if (limits.low == limits.high) return raise_error(PsError::undefinedresult);
    double place = interpolate(clip(in[i], limits), limits, encode_[i]);
    // Encode may point beyond the grid, so the place is clipped again after the mapping.
    place = clip(place, {0, sizes_[i] - 1.0});
    double whole = std::floor(place);
    for (size_t c = 0; c < count; ++c) corners[c] += static_cast<size_t>(whole) * stride;
    // Exactly on a sample no neighbour is needed. This also keeps the last sample of a row from
    // reaching for one beyond the grid.
    if (place == whole) continue;
    // The new half repeats the corners so far, one sample further along this input. Inputs that
    // lie on a sample add no half, so used may be less than inputs.
    for (size_t c = 0; c < count; ++c) corners[count + c] = corners[c] + stride;
    count *= 2;
    fractions[used++] = place - whole;
  }
  for (int output = 0; output < outputs; ++output) {
    const uint32_t* samples = samples_.get() + output;
    for (size_t c = 0; c < count; ++c) values[c] = samples[corners[c]];
    size_t left = count;
    // The halves are merged in the reverse of the order in which they were added. Values 0, 10,
    // 20, 30 with fractions 0.5 and 0.25 become 5 and 15 with the 0.25, then 10 with the 0.5.
    for (int i = used; i-- > 0;) {
      left /= 2;
      for (size_t c = 0; c < left; ++c) values[c] += (values[left + c] - values[c]) * fractions[i];
    }
    // The largest sample, 255 for 8 bits, lands on the upper end of Decode.
    out[output] = interpolate(values[0], {0, std::ldexp(1.0, bits_) - 1}, decode_[output]);
  }
  clip_outputs(out);
  return true;
}

// The function has kinks at the samples, and stops changing where the grid ends.
bool Sampled::find_break(int input, Interval where, FunctionBreak& found) {
  Interval limits = domain()[input], encode = encode_[input];
  if (limits.low == limits.high) return raise_error(PsError::undefined);
  // If both ends of Encode are the same, the input has no influence, and report couldn't map a
  // sample back to a position.
  if (break_at_domain_end(where, limits, found) || encode.low == encode.high) return true;
  double from = interpolate(where.low, limits, encode),
         to = interpolate(where.high, limits, encode);
  // Encode may run downwards. Only the search is turned round; report still maps through the
  // original direction.
  if (from > to) std::swap(from, to);
  // What lies at an end of the interval, to single precision, is not inside it.
  auto report = [&](double sample, FunctionBreak::Kind kind) {
    double position = interpolate(sample, encode, limits);
    if (float(position) == float(where.low) || float(position) == float(where.high)) return false;
    found = {kind, position};
    return true;
  };
  double last = sizes_[input] - 1;
  // The ends of the grid go first, because the function becomes constant beyond them.
  for (double end : {0.0, last}) {
    if (from < end && end < to && report(end, FunctionBreak::jump)) return true;
  }
  // The samples strictly inside both the interval and the grid. From 2.3 to 7 on a grid of 10
  // samples, low is 3 and high is 6.
  double low = std::max(std::floor(from) + 1, 1.0), high = std::min(std::ceil(to), last) - 1;
  while (low <= high) {
    double middle = std::floor((low + high) / 2);
    if (report(middle, FunctionBreak::kink)) return true;
    // The middle sample rounds to an end of the interval, so the search goes on towards the end
    // that is further away. With from 2.3, to 7 and middle 4, it continues at 5.
    if (middle - from < to - middle) {
      low = middle + 1;
    } else {
      high = middle - 1;
    }
  }
  return true;
}

// ---------------------------------------------------------------- reading

bool Sampled::read(const FunctionSource& source) {
  enum { kSize, kBits, kOrder, kEncode, kDecode, kData, kKeyCount };
  static constexpr DictKey kKeys[kKeyCount] = {
      {sys::Size,
       {{PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}, PsType::integer},
       kRequired},
      {sys::BitsPerSample, {PsType::integer}, kRequired},
      {sys::Order, {PsType::integer}},
      {sys::Encode, kArrayValue},
      {sys::Decode, kArrayValue},
      {sys::DataSource, {{PsType::string, kReadOnly}, PsType::file}},
  };
  const ps_object* value[kKeyCount];
  if (!dictmatch(source.dict, kKeys, value)) return false;
  // The samples are one run of bits that doesn't tell how many outputs there are, so Range is
  // needed.
  if (outputs == 0) return raise_error(PsError::typecheck);
  if (inputs > kMostInputs) return raise_error(PsError::limitcheck);
  // The samples of a stream are its own contents, and a DataSource in its dictionary is not used.
  // The key is therefore optional for dictmatch and asked for here only when there is no stream.
  const ps_object* data = source.stream.is(PsType::null) ? value[kData] : &source.stream;
  if (!data) return raise_error(PsError::undefined);
  bits_ = value[kBits]->integer;
  bool width_fits = bits_ == 1 || bits_ == 2 || bits_ == 4 || bits_ == 8 || bits_ == 12 ||
                    bits_ == 16 || bits_ == 24 || bits_ == 32;
  // Cubic interpolation may be asked for; linear is what there is.
  int32_t order = value[kOrder] ? value[kOrder]->integer : 1;
  if (!width_fits || (order != 1 && order != 3)) return raise_error(PsError::rangecheck);
  // The sizes come first: the default Encode and the number of samples are made from them.
  return read_sizes(*value[kSize]) && read_encode(value[kEncode]) && read_decode(value[kDecode]) &&
         read_samples(*data);
}

bool Sampled::read_sizes(const ps_object& size) {
  // A plain number will do for Size when there is one input.
  if (!size.is_array() && inputs != 1) return raise_error(PsError::typecheck);
  if (size.is_array() && size.length != inputs) return raise_error(PsError::rangecheck);
  uint64_t count = static_cast<uint64_t>(outputs);
  for (int i = 0; i < inputs; ++i) {
    const ps_object& number = size.is_array() ? size.array[i] : size;
    if (!number.is_number()) return raise_error(PsError::typecheck);
    double samples = number_value(number);
    // Written with a negation so that what is no number fails as well.
    if (!(samples >= 1)) return raise_error(PsError::rangecheck);
    if (samples > kMostSamples) return raise_error(PsError::limitcheck);
    sizes_[i] = static_cast<int>(samples);
    count *= static_cast<uint64_t>(sizes_[i]);
    // Checked after each input, so the product can't overflow: it is at most 2^28 before the next
    // size, itself at most 2^28, multiplies it.
    if (count > kMostSamples) return raise_error(PsError::limitcheck);
  }
  sample_count_ = count;
  return true;
}

bool Sampled::read_encode(const ps_object* encode) {
  PoolArray<Interval> given;
  if (encode && encode->length != 2 * inputs) return raise_error(PsError::rangecheck);
  if (encode && !read_intervals(*encode, given)) return false;
  // By default the domain covers the whole grid: 0 to 4 for 5 samples.
  for (int i = 0; i < inputs; ++i) encode_[i] = given ? given[i] : Interval{0, sizes_[i] - 1.0};
  return true;
}

bool Sampled::read_decode(const ps_object* decode) {
  if (decode && decode->length != 2 * outputs) return raise_error(PsError::rangecheck);
  if (decode) return read_intervals(*decode, decode_);
  // Decode defaults to Range, which read has made sure is there.
  decode_ = pool_array<Interval>(mm_pool_temp, range().size());
  if (decode_) std::copy(range().begin(), range().end(), decode_.get());
  return decode_ != nullptr;
}

bool Sampled::read_samples(const ps_object& data) {
  if (data.is(PsType::string)) {
    // Asked before the memory is: the size is the job's claim, the string is there.
    if (data.length < (sample_count_ * static_cast<size_t>(bits_) + 7) / 8) {
      return raise_error(PsError::rangecheck);
    }
    const uint8_t* byte = data.string;
    // A byte widened to int is never negative, so unpack's test for the end of data applies only
    // to files. The length check above has made sure that the string lasts.
    return unpack([&byte] { return int{*byte++}; });
  }
  file_record* file;
  return rewind_source(data, file) && unpack([file] { return file_getc(file); });
}

// The samples are one run of bits, the highest bit of each byte first.
template <typename NextByte>
bool Sampled::unpack(NextByte next_byte) {
  samples_ = pool_array<uint32_t>(mm_pool_temp, sample_count_);
  if (!samples_) return false;
  uint64_t held = 0;
  int held_bits = 0;
  for (size_t i = 0; i < sample_count_; ++i) {
    // Fewer than bits_ bits are left here, so at most 39 are needed at once and 64 are enough.
    // Older bits remain above them until the mask drops them.
    for (; held_bits < bits_; held_bits += 8) {
      int byte = next_byte();
      if (byte < 0) return raise_error(PsError::ioerror);
      held = held << 8 | static_cast<uint64_t>(byte);
    }
    held_bits -= bits_;
    // With 12 bits, the bytes AB CD give ABC and leave the 4 bits of D. The next byte, EF,
    // completes DEF. Rows are not padded to whole bytes.
    samples_[i] = static_cast<uint32_t>(held >> held_bits & ((uint64_t{1} << bits_) - 1));
  }
  return true;
}

}  // namespace

function_ptr sampled_function_create() {
  return function_ptr(new Sampled);
}

}  // namespace rip
