// Screens as parameters, requests and chunks.
#include "core/pagedev/runs/screen_download.h"

#include <algorithm>
#include <numeric>

#include "core/devices/device_stubs.h"
#include "core/halftone/form_files.h"
#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/pagedev/buffers/device_file.h"
#include "core/pagedev/runs/accelerator.h"
#include "core/pagedev/runs/screen_exchange.h"
#include "core/pagedev/runs/screen_info_device.h"

namespace rip {
namespace {

// As the program paints: the two ends are bare and covered, whatever the thresholds are.
size_t paper_pixels(const halftone_form& form, int32_t level) {
  if (level <= 0) return 0;
  return level >= form.top_level() ? form.pixels() : form.paper_pixels(level);
}

uint64_t fingerprint_of(const RunScreen& screen) {
  const halftone_form& form = *screen.form;
  uint64_t sum = 0;
  auto add = [&sum](auto... numbers) {
    ((sum = (sum ^ sum >> 29 ^ uint64_t(numbers)) * 0x9E3779B97F4A7C15 + 1), ...);
  };
  const screen_cell& cell = form.key.cell;
  add(cell.cx, cell.sy, cell.cy, cell.sx, screen.origin.x, screen.origin.y, screen.channel);
  for (size_t i = 0; i < form.pixels(); ++i) add(uint32_t{form.xs()[i]} << 16 | form.ys()[i]);
  for (int32_t level = 0; level <= form.top_level(); ++level) add(paper_pixels(form, level));
  return sum;
}

bool uses_cache_name(const halftone_form& form) {
  return vm->user.UseScreenCacheName && names_cached_screen(form.file_name);
}

std::string spot_name(const halftone_form& form) {
  const std::string& name = uses_cache_name(form) ? form.file_name : form.key.name;
  return name.empty() ? "Unknown" : name.substr(0, 255);
}

bool set_all(device_entry* device, std::initializer_list<device_param> params) {
  return std::ranges::all_of(
      params, [&](const device_param& param) { return accelerator_set_param(device, param); });
}

bool announce(device_entry* device, const RunScreen& screen, std::string_view name, int32_t id,
              bool is_default) {
  return set_all(device, {real_param("ScreenFrequency", float(screen.description.actual_frequency)),
                          real_param("ScreenAngle", float(screen.description.actual_angle)),
                          integer_param("ScreenIndex", screen.index),
                          string_param("ScreenSpotName", name.substr(0, 255)),
                          boolean_param("ScreenDefault", is_default), integer_param("ScreenId", id),
                          integer_param("ScreenColorant", screen.channel)});
}

// The bitmap is one brick of the cell's lattice; a set bit is ink.
class TileChunks {
 public:
  TileChunks(const halftone_form& form, int bits)
      : form_(form),
        top_ink_((1 << bits) - 1),
        row_words_((form.tile.brick_width + 31) / 32),
        words_(pool_array<uint32_t>(mm_pool_temp, kChunkHeaderWords + bitmap_words())) {}

  bool allocated() const { return words_ != nullptr; }
  void clear() { std::fill_n(&words_[kChunkHeaderWords], bitmap_words(), 0); }

  // The pixels that get ink between two tints.
  void add(int32_t from, int32_t to) {
    const size_t tile_row = size_t{form_.tile.row_words} * 32;
    for (size_t place = paper_at(to), end = paper_at(from); place < end; ++place) {
      const size_t bit = form_.bit_of(place), column = bit % tile_row;
      words_[kChunkHeaderWords + bit / tile_row * row_words_ + column / 32] |=
          0x80000000u >> column % 32;
    }
  }

  std::span<const uint8_t> chunk(int32_t phase, int32_t sequence) {
    const uint32_t header[] = {kChunkHeaderWords * 4,  0,
                               uint32_t(sequence),     uint32_t(phase),
                               form_.tile.brick_width, form_.tile.rows,
                               row_words_ * 4,         uint32_t(bitmap_words() * 4)};
    std::ranges::copy(header, words_.get());
    return {reinterpret_cast<const uint8_t*>(words_.get()),
            (kChunkHeaderWords + bitmap_words()) * 4};
  }

 private:
  size_t bitmap_words() const { return size_t{row_words_} * form_.tile.rows; }
  size_t paper_at(int32_t ink) const {
    const int32_t levels = form_.top_level();
    return paper_pixels(form_, levels - (levels * ink + top_ink_ / 2) / top_ink_);
  }

  const halftone_form& form_;
  int32_t top_ink_;
  uint32_t row_words_;
  PoolArray<uint32_t> words_;
};

// First every Nth tint; then, for each of the N steps between two of those, the pixels that have
// got ink by that step in any of the stretches. Together they tell the tint at which each pixel
// does.
bool rle_screen_tiles(ScreenExchange& exchange, TileChunks& chunks, int bits) {
  const int32_t n = chunk_count(bits) / 2;
  for (int32_t k = 0; k < n; ++k) {
    if (k > 0) chunks.add((k - 1) * n, k * n);
    if (!exchange.write(chunks.chunk(1, k * n))) return false;
  }
  chunks.clear();
  for (int32_t step = 0; step < n; ++step) {
    for (int32_t k = 0; step > 0 && k < n; ++k) chunks.add(k * n + step - 1, k * n + step);
    if (!exchange.write(chunks.chunk(2, step))) return false;
  }
  return true;
}

}  // namespace

RunScreen run_screen_of(int32_t screen, const screen_entry& entry, int32_t channel) {
  RunScreen made = {entry.form, entry.description, entry.tile().origin, screen_id_of(screen, entry),
                    channel};
  made.fingerprint = fingerprint_of(made);
  return made;
}

RunScreen plain_run_screen(int32_t channel) {
  form_key key;
  key.cell = {512, 0, 1, 0};
  key.limit_levels(1);
  RunScreen made = {.form = halftone_form_create(key), .channel = channel};
  if (!made.form) return made;
  std::iota(made.form->xs(), made.form->ys(), uint16_t{0});
  made.fingerprint = fingerprint_of(made);
  return made;
}

ScreenSent rle_screen_send(device_entry* receiver, const RunScreen& screen, int bits,
                           bool is_default) {
  const screen_cell& cell = screen.form->key.cell;
  // A receiver knows by it whether it has the screen, and screen numbers come round again.
  const int32_t id = screen.id ? int32_t(screen.fingerprint >> 33) : 0;
  if (!announce(receiver, screen, spot_name(*screen.form), id, is_default) ||
      !set_all(receiver,
               {integer_param("ScreenR1", cell.cx), integer_param("ScreenR2", cell.sy),
                integer_param("ScreenR3", cell.cy), integer_param("ScreenR4", cell.sx),
                integer_param("ScreenPhaseX", -screen.origin.x),
                integer_param("ScreenPhaseY", -screen.origin.y), integer_param("RleBits", bits)})) {
    return ScreenSent::failed;
  }
  TileChunks chunks(*screen.form, bits);
  if (!chunks.allocated()) return ScreenSent::failed;
  ScreenExchange exchange(receiver, screen.index);
  bool wanted = false;
  if (exchange.open(wanted) && (!wanted || rle_screen_tiles(exchange, chunks, bits)) &&
      exchange.close()) {
    return ScreenSent::done;
  }
  if (exchange.found_no_room()) return ScreenSent::no_room;
  static_cast<void>(raise_device_error(exchange.error()));
  return ScreenSent::failed;
}

bool rle_screens_clear_device(device_entry* receiver, int bits) {
  return accelerator_set_param(receiver, integer_param("RleBits", bits)) &&
         (receiver->type->delete_file(receiver, "screendel.all") >= 0 ||
          device_error_to_ps(receiver));
}

bool rle_screen_declare(device_entry* info, const RunScreen& screen, bool is_default,
                        bool by_name) {
  const halftone_form& form = *screen.form;
  const form_key& key = form.key;
  std::string name = spot_name(form);
  // A job's own name for a halftone is no file, whatever it looks like.
  if (!uses_cache_name(form) && (by_name || names_cached_screen(name))) {
    name = (by_name ? "Screens/" : "") + escaped_path_element(name);
  }
  if (!announce(info, screen, name, screen.id, is_default)) return false;
  const int32_t handle = info->type->open_file(info, "", kOpenWrite);
  if (handle < 0) return device_error_to_ps(info);
  if (!names_cached_screen(name)) {
    std::vector<uint32_t> counts(form.maps_levels() ? size_t(key.levels) + 1 : 0);
    for (size_t level = 0; level < counts.size(); ++level) {
      counts[level] = uint32_t(paper_pixels(form, int32_t(level)));
    }
    const LentScreenOrders orders({form.order.get(), 2 * form.pixels()}, counts);
    const std::vector<uint8_t> bytes =
        rle_description_bytes({{key.cell.cx, key.cell.sy, key.cell.cy, key.cell.sx},
                               box_tile_kind(key.cell),
                               key.accurate,
                               key.pixels_per_level,
                               key.multiplier,
                               int32_t(form.pixels()),
                               key.levels,
                               {},
                               system_params.ScreenDotCentered,
                               key.level_divisor,
                               nullptr});
    if (info->type->write_file(info, handle, bytes.data(), int32_t(bytes.size())) < 0) {
      return device_error_to_ps(info);
    }
  }
  return info->type->close_file(info, handle) >= 0 || device_error_to_ps(info);
}

}  // namespace rip
