// Decoding samples, and the choice of the way through the colour chain.
#include "core/images/image_colors.h"

#include <algorithm>
#include <cmath>

#include "core/graphics/gstate.h"
#include "core/halftone/tint_levels.h"
#include "core/images/image_expander.h"
#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"

namespace rip {

namespace {

// Stack buffers of a block hold this many values, enough for kColorBlock pixels of up to four
// components. With more components convert_pixels makes its blocks shorter, so that they still
// fit.
constexpr size_t kBlockValues = 4 * kColorBlock;
constexpr float kNotPainted = -1;

// The number of components is a template argument so that the inner loop has a constant length and
// can be unrolled. Tables lie one component after another, `entries` values each, while samples
// and values are interleaved by pixel.
template <size_t kComponents, typename Value>
void look_up_pixels(const Value* tables, size_t entries, const uint16_t* samples, size_t count,
                    Value* values) {
#pragma GCC unroll 4
  for (size_t i = 0; i < count * kComponents; i += kComponents) {
#pragma GCC unroll 4
    for (size_t c = 0; c < kComponents; ++c) values[i + c] = (tables + c * entries)[samples[i + c]];
  }
}

template <typename Value>
void image_lut_apply(const Value* tables, size_t entries, size_t components,
                     const uint16_t* samples, size_t count, Value* values) {
  if (components == 3) return look_up_pixels<3>(tables, entries, samples, count, values);
  if (components == 4) return look_up_pixels<4>(tables, entries, samples, count, values);
  // Any other number of components goes one component at a time: `tables` moves on by one table,
  // and `i` strides over the pixels from that component's place in the first.
  for (size_t c = 0; c < components; ++c, tables += entries) {
    for (size_t i = c; i < count * components; i += components) values[i] = tables[samples[i]];
  }
}

}  // namespace

// Keeps a pointer to `args`, so the record must outlive the converter. To be called before any
// other method, since all of them go through head_ or the tables that are made here.
bool image_color_converter::start(const image_args& args, int32_t screen) {
  args_ = &args;
  inputs_ = size_t(args.components);
  entries_ = size_t{1} << args.bits;
  ranges_ = pool_array<Interval>(mm_pool_temp, inputs_);
  if (!ranges_) return false;
  for (size_t i = 0; i < inputs_; ++i) {
    if (!color_component_range(*current_gstate, args.color_type, int(i), ranges_[i])) return false;
  }
  std::span<const int32_t> outputs;
  if (!color_chain_output_colorants(*current_gstate, args.color_type, outputs)) return false;
  // The reference is counted only after the check below. When that fails head_ goes back to null,
  // or the destructor would give up a reference that was never taken.
  head_ = current_gstate->colour.heads[args.color_type];
  // What has run meanwhile may have set another space.
  if (head_->ncomps != args.components) return head_ = nullptr, raise_error(PsError::rangecheck);
  ++head_->references;

  for (const color_link* link = chain().first.get(); link; link = link->next.get()) {
    // Only line work and colour runs can leave pixels unpainted, and only if some link of the
    // chain starts from a transparent space. For other images this stays false.
    transparent_ |= args.is_coded() && space_is_transparent(link->from);
  }
  tops_ = pool_array<uint16_t>(mm_pool_temp, std::max<size_t>(outputs.size(), 1));
  if (!tops_) return false;
  // kUnpaintedLevel is 0xffff and needs two bytes, so a transparent image is wide even where no
  // colorant has more than 255 levels.
  wide_ = transparent_;
  for (size_t i = 0; i < outputs.size(); ++i) {
    tops_[i] = max_tint_level(screen, outputs[i]);
    wide_ |= tops_[i] > UINT8_MAX;
  }
  return build_decode_tables();
}

// False only for a chain without links, with levels that fit a byte, while TableBasedColor is on.
bool image_color_converter::runs_procedures() const {
  return chain().first || wide_ || !system_params.TableBasedColor;
}

bool image_color_converter::separable() const {
  return color_chain_device_is_identity(chain());
}

// One table for each component, with its decoded value for every possible sample. Decode is thus
// worked out once for each sample value and not for each pixel.
bool image_color_converter::build_decode_tables() {
  decoded_ = pool_array<float>(mm_pool_temp, inputs_ * entries_);
  if (!decoded_) return false;
  bool marks = space_is_transparent(head_->kind);
  for (size_t c = 0; c < inputs_; ++c) {
    double low = args_->decode[2 * c], high = args_->decode[2 * c + 1];
    for (size_t i = 0; i < entries_; ++i) {
      // The last entry maps exactly to the high end: with 8 bits and Decode [1 0], sample 0 gives
      // 1 and sample 255 gives 1 + 255 * (0 - 1) / 255 = 0. There are at least two entries, so the
      // divisor is not 0.
      double value = low + double(i) * (high - low) / double(entries_ - 1);
      // -1 has to get past the clipping, which could move it into the component's range;
      // mark_unpainted later looks for exactly this value.
      bool unpainted = marks && value == kNotPainted;
      decoded_[c * entries_ + i] = unpainted ? kNotPainted : float(clip(value, ranges_[c]));
    }
  }
  return true;
}

// ---------------------------------------------------------------- lookups

image_color_converter::Lookup image_color_converter::image_lookup_mode(bool tiny) const {
  constexpr int64_t kWorthAGrid = 8192;  // pixels
  const image_args& args = *args_;
  if (args.is_coded() || args.color_type != kImageColor || !color_chain_is_complex(chain())) {
    return Lookup::none;
  }
  // Remembering exact colours is on offer only while all samples of a pixel take fewer than 128
  // bits: ten components of 12 bits make 120 and qualify, eleven make 132 and don't.
  Lookup exact = args.components * args.bits < 128 ? Lookup::each_once : Lookup::none;
  // Conditions for either way over a grid of colours. An image that fails one of them still gets
  // its exact colours.
  if (inputs_ < 2 || inputs_ > image_color_cache::kMostDithered || args.bits < 4 ||
      !args.is_picture() || !system_params.TableBasedColor) {
    return exact;
  }
  for (size_t c = 0; c < inputs_; ++c) {
    // How far one step of the sample moves the value. If that is less than a level of the grid, as
    // when Decode covers a small part of the range, neighbouring samples would fall together, so
    // the exact way is kept. The negated test refuses an empty range too, by which
    // build_quantised_tables would divide.
    double step = std::abs(args.decode[2 * c + 1] - args.decode[2 * c]) / double(entries_ - 1);
    double range = ranges_[c].high - ranges_[c].low;
    if (!(range > 0) || step < range / kImageLookupLevels) return exact;
  }
  int64_t pixels = int64_t{args.width} * args.height;
  if (tiny && system_params.FasterImageColor) return pixels >= kWorthAGrid ? Lookup::dither : exact;
  // Interpolation has to earn back its grid, and the pixels asked for grow with the corners of a
  // cell: three components need (8 + 1) * 8192 = 73728 pixels, four need (16 + 1) * 8192 = 139264.
  // An image of 300 by 300 pays with three but not with four.
  bool pays = inputs_ <= image_color_cache::kMostInterpolated &&
              pixels >= ((int64_t{1} << inputs_) + 1) * kWorthAGrid;
  return pays ? Lookup::interpolation : exact;
}

// Turns each decoded value into its place in the component's range, from 0 to kImageLookupLevels,
// rounded to the nearest. Must follow put_zero_on_grid, as it divides by the ranges which that
// adjusts.
bool image_color_converter::build_quantised_tables() {
  quantised_ = pool_array<uint16_t>(mm_pool_temp, inputs_ * entries_);
  if (!quantised_) return false;
  for (size_t i = 0; i < inputs_ * entries_; ++i) {
    // The tables lie end to end, so the quotient is the component.
    const Interval& range = ranges_[i / entries_];
    double place = clip((decoded_[i] - range.low) / (range.high - range.low), {0, 1});
    quantised_[i] = static_cast<uint16_t>(place * kImageLookupLevels + 0.5);
  }
  return true;
}

// Gray and white of Lab lie at 0, and would get dots between two points of the grid.
void image_color_converter::put_zero_on_grid() {
  constexpr double kSteps = kImageLookupLevels / 256;
  for (Interval& range : std::span(ranges_.get(), inputs_)) {
    if (range.low >= 0 || range.high <= 0) continue;
    // Only the high end moves, and only upwards, so the values decoded earlier stay inside. If
    // kSteps were 100, a range of -128 to 127 would have 0 at step 50.2; that is rounded down to
    // 50, and high becomes -128 + 100 * 128 / 50 = 128, which puts 0 exactly on step 50. With no
    // whole step below 0 the range is left alone.
    const double steps_below = std::floor(kSteps * -range.low / (range.high - range.low));
    if (steps_below > 0) range.high = range.low - kSteps * range.low / steps_below;
  }
}

// Comes after start, whose ranges and tops it hands to the cache. The ranges are adjusted first,
// so that the cache and the quantised tables work from the same ones.
bool image_color_converter::choose_lookup(bool tiny) {
  lookup_ = image_lookup_mode(tiny);
  if (lookup_ == Lookup::none) return true;
  put_zero_on_grid();
  // The base class is private, so the conversion has to be made here, where it is accessible, and
  // not inside emplace. Through it the cache can call convert for exact colours.
  ExactColors& exact = *this;
  cache_.emplace(exact, std::span(ranges_.get(), inputs_),
                 std::span(tops_.get(), colorants().size()));
  return lookup_ == Lookup::each_once || build_quantised_tables();
}

// ---------------------------------------------------------------- converting

// Shadings run no data procedures, and their head keeps track of how they overprint.
bool image_color_converter::convert(const float* values, uint16_t* levels, int count) {
  if (args_->color_type == kImageColor) {
    return color_chain_convert_block(chain(), values, levels, count, true);
  }
  return color_chain_invoke_block(*current_gstate, args_->color_type, values, levels, count);
}

// A colour that is -1 throughout paints nothing. Single inks stay out where the page has them as
// they are.
bool image_color_converter::mark_unpainted(const float* values, uint16_t* levels) {
  // Links are run again for this one pixel just to see where it turns transparent; the levels from
  // convert stand unless they are overwritten here. The two buffers take turns, so that a link
  // never writes over the values it reads.
  float buffers[2][kMostComponents];
  color_marks marks;
  int turn = 0;
  for (color_link* link = chain().first.get(); link; link = link->next.get(), turn ^= 1) {
    // Tested before every link, since a colour may come to be -1 throughout only after earlier
    // links have converted it.
    if (space_is_transparent(link->from) &&
        std::count(values, values + link->inputs, kNotPainted) == link->inputs) {
      std::fill_n(levels, colorants().size(), kUnpaintedLevel);
      return true;
    }
    if (!link->convert(values, buffers[turn], marks)) return false;
    values = buffers[turn];
  }
  // Bit i of the marks belongs to the colorant in place i, which is used only where the output has
  // exactly four colorants.
  for (size_t i = 0; colorants().size() == 4 && i < 4; ++i) {
    if (marks.unpainted >> i & 1) levels[i] = kUnpaintedLevel;
  }
  return true;
}

// `count` times the number of components must not exceed kBlockValues, the size of the buffers;
// convert_pixels sees to that.
bool image_color_converter::convert_block(const uint16_t* samples, uint16_t* levels, int count) {
  if (lookup_ == Lookup::dither || lookup_ == Lookup::interpolation) {
    uint16_t inputs[kBlockValues];
    image_lut_apply(quantised_.get(), entries_, inputs_, samples, size_t(count), inputs);
    return lookup_ == Lookup::dither ? cache_->dither(inputs, levels, count)
                                     : cache_->interpolate(inputs, levels, count);
  }
  float values[kBlockValues];
  image_lut_apply(decoded_.get(), entries_, inputs_, samples, size_t(count), values);
  // The raw samples go along with their decoded values, unlike on the grid ways above, which pass
  // on quantised values alone.
  if (cache_) return cache_->remember(samples, args_->bits, values, levels, count);
  if (!convert(values, levels, count)) return false;
  // A transparent image is always a coded one, for which image_lookup_mode gives none. So there is
  // no cache then, and no pixel leaves by the returns above without being marked.
  for (size_t i = 0; transparent_ && i < size_t(count); ++i) {
    if (!mark_unpainted(values + i * inputs_, levels + i * colorants().size())) return false;
  }
  return true;
}

bool image_color_converter::convert_pixels(const uint16_t* samples, uint16_t* levels,
                                           int32_t count) {
  // Three components would allow 4/3 of kColorBlock and are held to one; eight get half of it.
  auto most = static_cast<int32_t>(std::min<size_t>(kBlockValues / inputs_, kColorBlock));
  for (int32_t now; count > 0; count -= now) {
    now = std::min(count, most);
    // Polling after each block keeps a long row from holding everything else up. A failed poll
    // ends the conversion just as a colour error does.
    if (!convert_block(samples, levels, now) || (poll_due() && !poll())) return false;
    samples += size_t(now) * inputs_;
    levels += size_t(now) * colorants().size();
  }
  return true;
}

}  // namespace rip
