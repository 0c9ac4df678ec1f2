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

constexpr int32_t kMostRows = 1 << 20;  // no scan has more

bool may_be_gray(const image_args& args) {
  const float* decode = args.decode.get();
  return args.kind == ImageKind::image &&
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
  if (base != SpaceKind::device_rgb && base != SpaceKind::device_cmyk) return true;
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
    grays.string[i] = coding.has_black ? uint8_t(~own) : own;
  }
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
    const bool on_page = device == DeviceKind::page || device == DeviceKind::page_selection;
    if (!begun_ && !(on_page && gray_is_ink_of_plate())) return true;
    if (args.space_kind == SpaceKind::indexed) return leave_gray_palette(args);
    if (!may_be_gray(args)) return true;
  }
  if (!std::exchange(begun_, true)) {
    // Data procedures find the operands gone, as they would later.
    const int count = args.operand_count;
    for (int i = 0; i < count; ++i) {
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
  if (!gray_ || holds_mask) return true;
  if (coding_.has_black) {
    for (int i = 0; i < 2; ++i) args.decode[i] = 1 - args.decode[i];
  }
  args.components = args.source_count = 1;
  args.space_kind = SpaceKind::device_gray;
  args.space = ps_null();
  return true;
}

bool SamplesAhead::read(const image_args& args) {
  layout_ = args;
  const bool is_inverted = args.decode && args.decode[0] != 0;
  coding_ = GrayInColor(args.space_kind, is_inverted ? (1 << layout_.bits) - 1 : 0);
  const size_t bytes = layout_.bytes(layout_.width);
  row_ = pool_array<uint8_t>(mm_pool_temp, bytes * size_t(layout_.source_count));
  if (!row_ || !unpacker_.allocate(layout_.width, layout_.components, layout_.bits) ||
      !sources_.open({args.sources, size_t(layout_.source_count)})) {
    return false;
  }
  for (int32_t i = 0; i < layout_.height; ++i) {
    const DataRead result = sources_.read(bytes, row_.get());
    if (result == DataRead::failed) return false;
    if (result == DataRead::ended) break;
    if (!keep_gray()) return has_colored_ = true;
    if ((poll_due() && !poll()) || !check_interrupt()) return false;
  }
  return gray_ = true;
}

// Where memory is short the picture stays in colour.
bool SamplesAhead::keep_gray() {
  const auto width = size_t(layout_.width);
  unpacker_.run(RowSources(layout_, row_.get()).all(), layout_.width);
  const uint16_t* samples = unpacker_.samples();
  for (size_t x = 0; x < width && layout_.components > 1; ++x) {
    if (!coding_.is_gray(samples + x * coding_.parts)) return false;
  }
  LowMemoryMode quiet(kSpareMemoryOnly);
  auto gray = pool_array<uint8_t>(mm_pool_temp, (width * size_t(layout_.bits) + 7) / 8);
  if (!gray) return false;
  unpacker_.split(layout_.components > 1 ? int32_t(coding_.own) : 0, layout_.bits, gray.get());
  grays_.push_back(std::move(gray));
  return true;
}

DataRead SamplesAhead::read_row(uint8_t* row) {
  const size_t bytes = layout_.bytes(layout_.width);
  const auto width = size_t(layout_.width);
  if (given_ == grays_.size()) {
    if (gray_) return DataRead::ended;
    if (!std::exchange(has_colored_, false)) return sources_.read(bytes, row);
    std::copy_n(row_.get(), bytes * size_t(layout_.source_count), row);
    return DataRead::done;
  }
  const PoolArray<uint8_t> gray = std::move(grays_[given_++]);
  const size_t gray_bytes = (width * size_t(layout_.bits) + 7) / 8;
  const size_t parts = layout_.components > 1 ? coding_.parts : 1;
  const auto has_gray = [&](size_t part) {
    return parts == 1 || !coding_.has_black || part == coding_.own;
  };
  if (gray_ || layout_.source_count > 1 || parts == 1) {
    for (size_t i = 0; i < (gray_ ? 1 : size_t(layout_.source_count)); ++i) {
      uint8_t* source = row + i * gray_bytes;
      if (gray_ || has_gray(i))
        std::copy_n(gray.get(), gray_bytes, source);
      else
        std::fill_n(source, gray_bytes, coding_.no_ink ? 0xff : 0);
    }
    return DataRead::done;
  }
  uint16_t* samples = unpacker_.samples();
  std::fill_n(samples, width * parts, coding_.no_ink);
  for (size_t i = 0; i < parts; ++i) {
    if (has_gray(i)) unpack_samples(layout_.bits, gray.get(), width, samples + i, int(parts));
  }
  pack_samples(layout_.bits, samples, width * parts, row);
  return DataRead::done;
}

}  // namespace rip
