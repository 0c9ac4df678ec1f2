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

constexpr size_t kParts = 3;            // of a colour in RGB
constexpr int32_t kMostRows = 1 << 20;  // no scan has more

bool is_gray(const auto* color) {
  return color[0] == color[1] && color[0] == color[2];
}

bool may_be_gray(const image_args& args) {
  const float* decode = args.decode.get();
  return args.kind == ImageKind::image && args.space_kind == SpaceKind::device_rgb &&
         args.sources && args.width > 0 && args.height > 0 && args.height <= kMostRows &&
         int64_t{args.width} * args.components <= kMostSamplesInRow &&
         std::equal(decode, decode + 4, decode + 2);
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
  if (base != SpaceKind::device_rgb || !colors.is(PsType::string) || colors.length % kParts != 0)
    return true;
  for (size_t i = 0; i < colors.length; i += kParts) {
    if (!is_gray(colors.string + i)) return true;
  }
  VmMode local(false);
  ps_object gray, grays;
  if (!make_array(4, gray) || !make_string(colors.length / kParts, grays)) return false;
  for (size_t i = 0; i < grays.length; ++i) grays.string[i] = colors.string[i * kParts];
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
  args.components = args.source_count = 1;
  args.space_kind = SpaceKind::device_gray;
  args.space = ps_null();
  return true;
}

bool SamplesAhead::read(const image_args& args) {
  layout_ = args;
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
  for (size_t x = 0; x < width && layout_.components == kParts; ++x) {
    if (!is_gray(samples + x * kParts)) return false;
  }
  LowMemoryMode quiet(kSpareMemoryOnly);
  auto gray = pool_array<uint8_t>(mm_pool_temp, (width * size_t(layout_.bits) + 7) / 8);
  if (!gray) return false;
  unpacker_.split(0, layout_.bits, gray.get());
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
  if (gray_ || layout_.source_count > 1 || layout_.components == 1) {
    for (int32_t i = 0; i < (gray_ ? 1 : layout_.source_count); ++i) {
      std::copy_n(gray.get(), gray_bytes, row + size_t(i) * gray_bytes);
    }
    return DataRead::done;
  }
  uint16_t* samples = unpacker_.samples();
  for (size_t i = 0; i < kParts; ++i) {
    unpack_samples(layout_.bits, gray.get(), width, samples + i, kParts);
  }
  pack_samples(layout_.bits, samples, width * kParts, row);
  return DataRead::done;
}

}  // namespace rip
