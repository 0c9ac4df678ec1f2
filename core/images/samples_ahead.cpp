// Telling a gray picture by its samples, or by its palette, and holding what a pattern might take.
#include "core/images/samples_ahead.h"

#include <algorithm>
#include <utility>

#include "core/graphics/gstate.h"
#include "core/images/image_rows.h"
#include "core/images/image_store.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "core/interp/vm.h"

namespace rip {

namespace {

// Rows are read before the picture goes on, and held until give hands them to the sinks. look
// decides whether that is needed, lets read run the reader once, and rewrites the arguments as
// gray if no colour came. While reading, take keeps one component of each gray row and stops the
// reader at the first row that it cannot keep. give replays the mask rows, the gray rows and that
// last row, then lets the same reader go on. An indexed picture is judged by its palette, with no
// row read.
constexpr int32_t kMostRows = 1 << 20;  // no scan has more

// Equal samples mean equal colours only if the components share one decode pair, which the last
// test makes sure of. In CMYK one end of the pair has to be 0, because no_ink is taken to be the
// lowest or the highest sample.
bool may_be_gray(const image_args& args) {
  const float* decode = args.decode.get();
  return (args.kind == ImageKind::image || args.kind == ImageKind::masked_image) &&
         !(args.mask && (args.mask->width == 0 || args.mask->height == 0)) &&
         (args.space_kind == SpaceKind::device_rgb ||
          (args.space_kind == SpaceKind::device_cmyk && (decode[0] == 0 || decode[1] == 0))) &&
         args.sources && args.width > 0 && args.height > 0 && args.height <= kMostRows &&
         int64_t{args.width} * args.components <= kMostSamplesInRow &&
         std::equal(decode, decode + 2 * (args.components - 1), decode + 2);
}

// The procedure of its pattern runs before the mask is read, and may give its own pictures the very
// names that those of the mask look up.
bool pattern_may_take_data(const image_args& args) {
  const color_chain_head* head = current_gstate->colour.heads[kFillColor];
  return args.kind == ImageKind::mask && args.sources && !args.sources->is(PsType::string) &&
         head && head->kind == SpaceKind::pattern && args.width > 0 && args.height > 0 &&
         args.height <= kMostRows && args.width <= kMostSamplesInRow;
}

// A palette tells by itself.
bool leave_gray_palette(image_args& args) {
  const ps_object* space = args.space.array;
  SpaceKind base;
  int components;
  if (!color_space_lookup(space[1], base, components)) return false;
  const ps_object colors = space[3];
  // True with args untouched means that the picture stays as it is. False is for errors.
  if (base != SpaceKind::device_rgb && base != SpaceKind::device_cmyk) return true;
  // The decode array of an indexed picture acts on the indexes, not on the palette, so no ink is 0
  // here.
  const GrayInColor coding(base, 0);
  const size_t parts = coding.parts;
  if (!colors.is(PsType::string) || colors.length % parts != 0) return true;
  for (size_t i = 0; i < colors.length; i += parts) {
    if (!coding.is_gray(colors.string + i)) return true;
  }
  VmMode local(false);
  ps_object gray, grays;
  if (!make_array(4, gray) || !make_string(colors.length / parts, grays)) return false;
  for (size_t i = 0; i < grays.length; ++i) {
    const uint8_t own = colors.string[i * parts + coding.own];
    // Black is the reverse of gray: the entry 0 0 0 0x30 becomes 0xcf.
    grays.string[i] = coding.has_black ? uint8_t(~own) : own;
  }
  // The changes go into a new array, so the one that the picture came with stays as it was. The
  // number of entries is unchanged, so the indexes in the samples still fit.
  std::copy_n(space, 4, gray.array);
  gray.array[1] = sys_name(sys::DeviceGray);
  gray.array[3] = grays;
  args.space = gray;
  return push_object(gray, temporary_stack);
}

}  // namespace

bool SamplesAhead::look(ps_stack& stack, image_args& args) {
  const bool holds_mask = pattern_may_take_data(args);
  if (!holds_mask) {
    const DeviceKind device = current_gstate->device_kind;
    const bool on_page = device == DeviceKind::page || device == DeviceKind::page_selection ||
                         device == DeviceKind::pattern_cell;
    // Once rows have been read, the device no longer matters: they are gone from the source and
    // can only come from here.
    if (!begun_ && !(on_page && gray_is_ink_of_plate())) return true;
    if (args.space_kind == SpaceKind::indexed) return leave_gray_palette(args);
    if (!may_be_gray(args)) return true;
  }
  if (!std::exchange(begun_, true)) {
    // Data procedures find the operands gone, as they would later.
    const int count = args.operand_count;
    for (int i = 0; i < count; ++i) {
      // The top operand goes first, so the copies lie in reverse. Copying them back the same way
      // restores the order.
      if (!push_object(*stack_index(i, stack), temporary_stack)) return false;
    }
    pop_objects(count, stack);
    if (!read(args)) return false;
    for (int i = 0; i < count; ++i) {
      if (!push_object(*stack_index(i, temporary_stack), stack)) return false;
    }
    pop_objects(count, temporary_stack);
  }
  args.ahead = this;
  if (gray_ && !holds_mask) leave_colors(args);
  return true;
}

void SamplesAhead::leave_colors(image_args& args) const {
  if (coding_.has_black) {
    // Black counts ink and gray counts light, so the pair 0 1 becomes 1 0. The first pair can
    // serve for black because may_be_gray found the pairs equal.
    for (int i = 0; i < 2; ++i) args.decode[i] = 1 - args.decode[i];
  }
  args.components = args.source_count = 1;
  args.space_kind = SpaceKind::device_gray;
  args.space = ps_null();
  if (args.interleave != MaskInterleave::by_color) return;
  // The mask has been made by now. This is for hooks, which are told the key.
  args.key.components = 1;
  // The one component left takes the range of the one whose samples were kept, which is black in
  // CMYK and red in RGB.
  args.key.ranges[0] = args.key.ranges[coding_.own];
}

bool SamplesAhead::read(const image_args& args) {
  // This has to be a copy. leave_colors changes args, while give and put_colors still need the
  // layout in which the rows were read.
  layout_ = args;
  const SampleLayout& mask = args.mask ? *args.mask : args;
  const bool is_inverted = args.decode && args.decode[0] != 0;
  // With 8 bits and a decode pair of 1 0, no ink is sample 255. With 0 1 it is 0.
  coding_ = GrayInColor(args.space_kind, is_inverted ? (1 << layout_.bits) - 1 : 0);
  mask_.bytes = mask.bytes(mask.width);
  if (!unpacker_.allocate(layout_.width, layout_.components, layout_.bits) ||
      !reader_.open(args, layout_, mask)) {
    return false;
  }
  // The run also fails when take stops it at a colour. A row in colored_ tells that case from an
  // error.
  gray_ = reader_.run(*this, mask_) != DataRead::failed;
  return gray_ || colored_;
}

bool SamplesAhead::KeptMask::take(const uint8_t* row) {
  auto kept = pool_array<uint8_t>(mm_pool_temp, bytes);
  // No coloured row is held at this point, so read reports this as an error.
  if (!kept) return false;
  std::copy_n(row, bytes, kept.get());
  rows.push_back(std::move(kept));
  return true;
}

bool SamplesAhead::take(const uint8_t* row) {
  if (keep_gray(row)) return true;
  const size_t bytes = layout_.bytes(layout_.width) * size_t(layout_.source_count);
  // The reader has already passed this row, so it is held in full. If there is no memory even for
  // that, colored_ stays null and read fails.
  colored_ = pool_array<uint8_t>(mm_pool_temp, bytes);
  if (colored_) std::copy_n(row, bytes, colored_.get());
  return false;
}

// Where memory is short the picture stays in colour.
bool SamplesAhead::keep_gray(const uint8_t* row) {
  const auto width = size_t(layout_.width);
  unpacker_.run(RowSources(layout_, row).all(), layout_.width);
  const uint16_t* samples = unpacker_.samples();
  // A single component needs no test, so the rows of a mask always pass.
  for (size_t x = 0; x < width && layout_.components > 1; ++x) {
    if (!coding_.is_gray(samples + x * coding_.parts)) return false;
  }
  LowMemoryMode quiet(kSpareMemoryOnly);
  // Bits are rounded up to whole bytes: 10 samples of 1 bit take 2.
  auto gray = pool_array<uint8_t>(mm_pool_temp, (width * size_t(layout_.bits) + 7) / 8);
  if (!gray) return false;
  unpacker_.split(layout_.components > 1 ? int32_t(coding_.own) : 0, layout_.bits, gray.get());
  grays_.push_back(std::move(gray));
  return true;
}

bool SamplesAhead::give(RowSink& image_sink, RowSink& mask_sink) {
  const auto go_on = [] { return (!poll_due() || poll()) && check_interrupt(); };
  for (PoolArray<uint8_t>& row : mask_.rows) {
    if (!mask_sink.take(row.get()) || !go_on()) return false;
    // A row is freed as soon as it has been taken, so give can serve only once.
    row.reset();
  }
  // Held rows go out as they are if the picture has become gray or had one component from the
  // start. Otherwise the colour row is built again from each.
  const bool is_whole = gray_ || layout_.components == 1;
  PoolArray<uint8_t> colors;
  if (!is_whole) {
    colors = pool_array<uint8_t>(mm_pool_temp,
                                 layout_.bytes(layout_.width) * size_t(layout_.source_count));
    if (!colors) return false;
  }
  for (PoolArray<uint8_t>& gray : grays_) {
    if (!is_whole) put_colors(gray.get(), colors.get());
    if (!image_sink.take(is_whole ? gray.get() : colors.get()) || !go_on()) return false;
    gray.reset();
  }
  if (gray_) return true;
  // The row that stopped the reading has to come before the reader goes on, or the rows would be
  // out of order.
  return image_sink.take(colored_.get()) && reader_.run(image_sink, mask_sink) != DataRead::failed;
}

// The row as it was read.
void SamplesAhead::put_colors(const uint8_t* gray, uint8_t* row) {
  const auto width = size_t(layout_.width);
  const size_t parts = coding_.parts, gray_bytes = (width * size_t(layout_.bits) + 7) / 8;
  const auto has_gray = [&](size_t part) { return !coding_.has_black || part == coding_.own; };
  // Separate sources lie one after another in the row, gray_bytes for each. If no ink is the
  // highest sample, its bytes are all ones at any depth.
  if (layout_.source_count > 1) {
    for (size_t i = 0; i < parts; ++i) {
      if (has_gray(i))
        std::copy_n(gray, gray_bytes, row + i * gray_bytes);
      else
        std::fill_n(row + i * gray_bytes, gray_bytes, coding_.no_ink ? 0xff : 0);
    }
    return;
  }
  uint16_t* samples = unpacker_.samples();
  std::fill_n(samples, width * parts, coding_.no_ink);
  for (size_t i = 0; i < parts; ++i) {
    // Writing with a step of parts leaves the other samples at no_ink. Where that is 0, black 40
    // gives the pixel 0 0 0 40.
    if (has_gray(i)) unpack_samples(layout_.bits, gray, width, samples + i, int(parts));
  }
  pack_samples(layout_.bits, samples, width * parts, row);
}

}  // namespace rip
