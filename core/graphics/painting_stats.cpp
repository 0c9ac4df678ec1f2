// Counting what is painted, by the kind of device that it goes to.
#include "core/graphics/painting_stats.h"

#include <algorithm>

#include "core/dl/device_operations.h"
#include "core/geometry/bitmap_form.h"
#include "core/graphics/clip.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Sorts painting events by the kind of device that is current when they are reported, and adds
// them to the shared system_stats record. Most counting functions ask current_target, which
// answers `nothing` while RecordStats is false, so the callers need not test the parameter. A page
// takes areas and image sizes besides the counts; characters and pattern cells take counts alone.
// State changes and clip nesting are counted whatever the device is, and test the parameter
// themselves.
enum class Target { nothing, page, character, pattern };

Target current_target() {
  if (!vm->user.RecordStats) return Target::nothing;
  switch (current_gstate->device_kind) {
    case DeviceKind::page:
      return Target::page;
    case DeviceKind::page_selection:
      // Painting on a page that is skipped leaves the figures as they were.
      return current_page_skipped() ? Target::nothing : Target::page;
    case DeviceKind::character_cache:
      return Target::character;
    case DeviceKind::pattern_cell:
    case DeviceKind::pattern_variant:
      return Target::pattern;
    default:
      return Target::nothing;
  }
}

void add_area(double& total, double width, double height) {
  // A sum or product that overflows to infinity is brought down to this finite limit, where the
  // total then stays.
  total = std::min(total + width * height, 1.7976931348e+308);
}

// Counts one more where it is painted, and answers whether that is the page.
bool count_on_page(uint32_t& page, uint32_t& character, uint32_t& pattern) {
  const Target target = current_target();
  if (target == Target::page) ++page;
  if (target == Target::character) ++character;
  if (target == Target::pattern) ++pattern;
  return target == Target::page;
}

}  // namespace

void stats_count_rectfill(const pixel_box& box) {
  system_stats_record& s = system_stats;
  if (!count_on_page(s.RectFills, s.CharRectFills, s.PatternRectFills)) return;
  // Widened before subtracting: a box from -2,000,000,000 to 2,000,000,000 is 4,000,000,000 wide,
  // which an int32_t cannot hold.
  add_area(s.RectFillArea, static_cast<double>(box.x2) - box.x1,
           static_cast<double>(box.y2) - box.y1);
}

void stats_count_fill(path_record& path) {
  system_stats_record& s = system_stats;
  // Returning here spares characters and patterns the work of finding the path's box.
  if (!count_on_page(s.Fills, s.CharFills, s.PatternFills)) return;
  const ps_box& box = path_bbox(path, kBboxLanguage);
  add_area(s.FillArea, box.x2 - box.x1, box.y2 - box.y1);
}

void stats_count_stroke() {
  count_on_page(system_stats.Strokes, system_stats.CharStrokes, system_stats.PatternStrokes);
}

void stats_count_character(const bitmap_form& form) {
  system_stats_record& s = system_stats;
  if (count_on_page(s.Chars, s.CharChars, s.PatternChars)) {
    add_area(s.CharArea, form.width, form.height);
  }
}

void stats_count_image(const ImageFigures& image) {
  if (current_target() != Target::page) return;
  system_stats_record& s = system_stats;
  struct Group {
    // References, so that the row picked below changes the record itself.
    uint32_t &count, &bytes, &most_bytes, &pixels, &most_pixels;
    double& area;
  };
  const Group groups[] = {
      {s.Images, s.ImageBytes, s.ImageBytesMax, s.ImagePixels, s.ImagePixelsMax, s.ImageArea},
      {s.Masks, s.MaskBytes, s.MaskBytesMax, s.MaskPixels, s.MaskPixelsMax, s.MaskArea},
      {s.RotatedImages, s.RotatedImageBytes, s.RotatedImageBytesMax, s.RotatedImagePixels,
       s.RotatedImagePixelsMax, s.RotatedImageArea},
      {s.RotatedMasks, s.RotatedMaskBytes, s.RotatedMaskBytesMax, s.RotatedMaskPixels,
       s.RotatedMaskPixelsMax, s.RotatedMaskArea},
  };
  auto add = [](double amount, uint32_t& sum, uint32_t& most) {
    // Added up as a double and held at UINT32_MAX, since converting a larger double to uint32_t is
    // undefined: 4,294,967,000 and 1,000 more give 4,294,967,295.
    sum = static_cast<uint32_t>(std::min<double>(sum + amount, UINT32_MAX));
    // The old maximum is the lower bound: with 80 so far, 50 leaves 80 and 120 becomes the new
    // one.
    most = static_cast<uint32_t>(std::clamp<double>(amount, most, UINT32_MAX));
  };
  // The rows must keep this order: a rotated image that is no mask has index 2, a rotated mask 3.
  const Group& group = groups[2 * image.rotated + image.mask];
  ++group.count;
  add(image.bytes, group.bytes, group.most_bytes);
  add(image.pixels, group.pixels, group.most_pixels);
  add_area(group.area, image.width, image.height);
}

void stats_count_cell_image(bool mask) {
  Target target = current_target();
  if (target == Target::character) ++(mask ? system_stats.CharMasks : system_stats.CharImages);
  if (target == Target::pattern) ++(mask ? system_stats.PatternMasks : system_stats.PatternImages);
}

void stats_count_object() {
  Target target = current_target();
  if (target == Target::page) ++system_stats.DLObjects;
  if (target == Target::pattern) ++system_stats.PatternObjects;
}

void stats_count_state(bool clip_changed, bool pattern_changed) {
  if (!vm->user.RecordStats) return;
  ++system_stats.StateChanges;
  if (clip_changed) ++system_stats.ClipChanges;
  if (pattern_changed) ++system_stats.PatternChanges;
}

void stats_count_clip(const pixel_box& box, uint32_t nesting) {
  if (!vm->user.RecordStats) return;
  // Before the device is asked, so clips set for a character count here too, though they have no
  // counter of their own below.
  system_stats.ClipNestMax = std::max(system_stats.ClipNestMax, nesting);
  system_stats.ClipNestTotal += nesting;
  Target target = current_target();
  if (target == Target::page) {
    ++system_stats.Clips;
    add_area(system_stats.ClipArea, static_cast<double>(box.x2) - box.x1,
             static_cast<double>(box.y2) - box.y1);
  } else if (target == Target::pattern) {
    ++system_stats.PatternClips;
  }
}

}  // namespace rip
