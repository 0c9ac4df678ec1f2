// From a slot's dictionary to its pixels on the sheet.
#include "core/pagedev/slots/placed_slot.h"

#include <algorithm>
#include <span>

#include "core/interp/errors.h"
#include "core/pagedev/output/page_parameters.h"
#include "framework/format.h"

namespace rip {
namespace {

// Takes one slot from its request to pixels in the bands of the sheet. prepare() must come first:
// it opens the source, checks it against the sheet, works out the placement and the plane
// mappings, and closes the source again. paint() then goes through the mappings for the band's
// plane and fetches rows through image_row(), which opens the source and turns planes when they
// are first needed. strip_release() may drop these at any time between bands, because geometry,
// placement and mappings stay. Failures go through flat_context::fail, which keeps the text for
// the job.
constexpr const char* kTileDevice = "raster-rdwr-flat";

// Where the sheet has both, gray is an ink of its own.
bool takes_colorant(std::span<const ColorantName> sheet, std::string_view to,
                    std::string_view from) {
  // Black and gray stand in for each other only if the sheet lacks the slot's own name: Gray goes
  // into Black on a sheet with Black alone, but only into Gray on a sheet that has both.
  auto is_black = [](std::string_view name) { return name == "Black" || name == "Gray"; };
  return to == from ||
         (is_black(to) && is_black(from) && !std::ranges::count(sheet, from, &ColorantName::name));
}

// Single channels go anywhere but into pixels of several; the others only where they lie alike.
bool interleavings_agree(int32_t sheet, int32_t slot) {
  // Styles 1 and 3 go together and so do 2 and 2, but 2 goes with neither 1 nor 3.
  return sheet == slot || (sheet != 2 && slot != 2 && (sheet == 1 || slot == 1));
}

// A raster with a single plane holds all its colorants there, so several of them can give the same
// plane.
int32_t plane_of(const ColorantName& colorant, const RasterGeometry& raster) {
  return raster.planes() == 1 ? 0 : colorant.index;
}

// The window is what the slot asks for, as far as the page with its margins and the sheet go.
AxisExtents slot_extents(int64_t image, int64_t before, int64_t after, MarginPolicy policy,
                         int64_t asked, int64_t room) {
  // Margins below 0 cut the image, but not for a slot that ignores them.
  const int64_t full = std::max(before + image + after, policy == MarginPolicy::ignore ? image : 0);
  // An image of 1000 with margins of 50 is 1100 in full; asked for 500 with room for 400, it gets
  // 400. A negative value asks for all, and a slot that starts beyond the sheet has negative room
  // and ends up with a window of 0.
  const int64_t window = std::min(asked >= 0 ? std::min(asked, full) : full, room);
  return {image, std::max<int64_t>(window, 0), before, after};
}

}  // namespace

bool flat_context::fail(std::string text) {
  error_string = std::move(text);
  // An error that is already pending is kept, though the text is replaced.
  return pending_error == PsError::none ? raise_error(PsError::ioerror) : false;
}

device_entry* raster_reader(const std::string& name) {
  device_entry* device = device_find(name);
  return device && device->type && device->mounted() ? device : nullptr;
}

// ---------------------------------------------------------------- before the first band

bool PlacedSlot::open_source() {
  // The slot number is added as the last value, so each text must have its %d for the slot at the
  // end.
  auto fail = [&](const char* text, const auto&... values) {
    return flat_.fail(FwFormat(FormatMode::plain, text, values..., number_));
  };
  if (slot_.device.empty()) return fail("raster reader device for slot %d not specified");
  device_entry* device = raster_reader(slot_.device);
  if (!device) {
    return fail("unable to load raster reader device (%s) for slot %d", slot_.device.c_str());
  }
  if (slot_.filename.empty()) return fail("no /Filename specified for slot %d");
  source_ = std::make_unique<StoredRaster>();
  if (!source_->open(device, slot_.filename)) {
    return fail("Unable to open source (%s) for slot %d", slot_.filename.c_str());
  }
  // A file that is opened again may have become another one.
  const bool first = geometry_.width == 0;
  // The description has to be read before the geometry can be compared. On a later opening it must
  // be the same, as the window and the plane mappings were worked out from it.
  if (!source_->read_description() || !(first || source_->geometry() == geometry_)) {
    return fail("unable to get pgbheader for slot %d");
  }
  geometry_ = source_->geometry();
  // One empty place for each plane, filled by turn() on demand. strip_release() clears them, so
  // each opening has to make them again.
  turned_.resize(size_t(geometry_.planes()));
  return true;
}

bool PlacedSlot::suits_sheet() {
  const RasterGeometry& sheet = flat_.sheet;
  const bool agree = interleavings_agree(sheet.interleaving, geometry_.interleaving);
  // The whole format must match only where the interleavings agree. Otherwise just the bits are
  // compared, so that the message below can name the interleaving as the cause.
  if (sheet.format.bits_per_component != geometry_.format.bits_per_component ||
      (agree && sheet.format != geometry_.format)) {
    return flat_.fail("slot and background rasters have different (color) depths");
  }
  return agree || flat_.fail("slot and background rasters have different interleaving styles");
}

bool PlacedSlot::is_turned() const {
  return slot_.orientation == SlotOrientation::rotate90 ||
         slot_.orientation == SlotOrientation::rotate270;
}

// Places the page along its own columns and rows first, then assigns these to the sheet's axes. It
// needs the source open for the margins in its header.
void PlacedSlot::slot_place() {
  const RasterGeometry& sheet = flat_.sheet;
  const PageHeader& page = source_->page().header;
  across_.origin = pixels_of(slot_.x, sheet.x_resolution);
  down_.origin = pixels_of(slot_.y, sheet.y_resolution);
  int64_t room_for_columns = sheet.width - across_.origin;
  int64_t room_for_rows = sheet.height - down_.origin;
  // After a quarter turn the page's columns run down the sheet: on one of 3000 by 2000 with the
  // slot at its corner, the columns have room for 2000 and the rows for 3000.
  if (is_turned()) std::swap(room_for_columns, room_for_rows);
  auto asked = [](float points, double resolution) {
    return points > 0 ? pixels_of(points, resolution) : -1;
  };
  const axis_placement columns = place_on_axis(
      slot_extents(geometry_.width, page.left_margin, page.right_margin, slot_.margins,
                   asked(slot_.width, geometry_.x_resolution), room_for_columns),
      slot_.margins, slot_.horizontal);
  const axis_placement rows = place_on_axis(
      slot_extents(geometry_.height, page.top_margin, page.bottom_margin, slot_.margins,
                   asked(slot_.height, geometry_.y_resolution), room_for_rows),
      slot_.margins, slot_.vertical);
  // In the page's own coordinates, before any turn or reversal, because it selects pixels from the
  // source.
  window_ = {columns.cut_before, rows.cut_before, columns.shown, rows.shown};
  const bool upside_down = slot_.orientation == SlotOrientation::rotate180;
  // Turned by 90 degrees against the clock, the page's left edge lies at the bottom, so its
  // columns run up the sheet. Turned by 270, its top lies at the right, so its rows run from right
  // to left.
  across_.backwards = upside_down || slot_.orientation == SlotOrientation::rotate270;
  down_.backwards = upside_down || slot_.orientation == SlotOrientation::rotate90;
  across_.placed = is_turned() ? rows : columns;
  down_.placed = is_turned() ? columns : rows;
  for (SheetAxis* axis : {&across_, &down_}) {
    // Makes the gaps count in the sheet's direction: upside down, a gap at the page's left is one
    // at the right on the sheet.
    if (axis->backwards) axis->placed = axis->placed.reversed();
  }
}

bool PlacedSlot::slot_map_colorants() {
  const auto own = colorant_name_map_build(source_->page().header.colorants);
  const auto sheets = colorant_name_map_build(flat_.page.header.colorants);
  auto add = [&](int32_t to, int32_t from) {
    auto same = [&](const PlaneMapping& one) { return one.to == to && one.from == from; };
    // Planes outside either raster are left out, and so are repeats, which would paint the same
    // pixels twice. kKnockedOut is let through as a source.
    if (to >= 0 && to < flat_.sheet.planes() && from >= PlaneMapping::kKnockedOut &&
        from < geometry_.planes() && std::ranges::none_of(channel_map_, same)) {
      channel_map_.push_back({to, from});
    }
  };
  // With one channel on each side there is no choice, so neither the names nor the Color matter.
  if (source_->page().header.num_channels == 1 && flat_.page.header.num_channels == 1) {
    add(0, 0);
    return true;
  }
  const bool by_names = slot_.color == "Composite";
  for (const ColorantName& from : own) {
    for (const ColorantName& to : sheets) {
      // "Composite" matches each of the slot's colorants by its own name. Any other Color sends
      // them all to that one: a slot with just Black and the Color Cyan prints in cyan.
      if (!takes_colorant(sheets, to.name, by_names ? from.name : slot_.color)) continue;
      add(plane_of(to, flat_.sheet), plane_of(from, geometry_));
    }
  }
  if (channel_map_.empty()) return false;
  // Each plane that gets nothing from the slot is cleared under it: with Color Black on separate
  // planes for cyan, magenta, yellow and black, the first three are.
  for (int32_t plane = 0; slot_.knockout && !by_names && plane < flat_.sheet.planes(); ++plane) {
    if (!std::ranges::count(channel_map_, plane, &PlaneMapping::to)) {
      add(plane, PlaneMapping::kKnockedOut);
    }
  }
  return true;
}

bool PlacedSlot::prepare() {
  if (!open_source() || !suits_sheet()) return false;
  slot_place();
  if (!slot_map_colorants()) {
    const char* text = slot_.color.empty() ? "no /Color specified for slot %d"
                                           : "unable to map slot %d raster onto background raster";
    return flat_.fail(FwFormat(FormatMode::plain, text, number_));
  }
  // Sources are not held open between preparing and painting; image_row() opens this one again
  // when a band needs it.
  strip_release();
  return true;
}

// ---------------------------------------------------------------- painting

bool PlacedSlot::reaches(int64_t top, int64_t count) const {
  // There is no test for the right edge, as a slot beyond it has no room and so an empty window.
  // Rows run from top up to, but not including, top + count.
  return window_.width > 0 && window_.height > 0 && across_.end() > 0 && down_.end() > top &&
         down_.origin < top + count;
}

void PlacedSlot::strip_release() {
  turned_.clear();
  source_.reset();
}

bool PlacedSlot::turn(int32_t plane) {
  auto& turned = turned_[size_t(plane)];
  turned = std::make_unique<TurnedPlane>(geometry_.format, window_, flat_.tile_memory);
  if (turned->needs_file()) {
    device_entry* device = raster_reader(kTileDevice);
    if (!device) return flat_.fail("unable to find raster-rdwr-flat to write slot tiles to");
    // The plane is part of the name so that planes turned at the same time don't share a file:
    // slot 3 writes "slot3", then "slot3-1".
    std::string name = FwFormat(FormatMode::plain, "slot%d", number_);
    if (plane > 0) name += "-" + std::to_string(plane);
    if (!turned->open_tile_file(device, name)) {
      return flat_.fail("unable to open file to store tiles");
    }
  }
  return turned->slot_rotate(*source_, plane);
}

// `y` counts from the top of the image as it lies on the sheet.
const uint32_t* PlacedSlot::image_row(int32_t plane, int64_t y) {
  if (!source_ && !open_source()) return nullptr;
  // With 200 rows shown, row 0 on the sheet is row 199 of the image.
  if (down_.backwards) y = down_.placed.shown - 1 - y;
  // Source rows are counted from the top of the page, so the window's offset is added. A turned
  // plane was made from the window alone and counts from 0.
  if (!is_turned()) return source_->row(plane, window_.y + y);
  if (!turned_[size_t(plane)] && !turn(plane)) return nullptr;
  return turned_[size_t(plane)]->row(y);
}

void PlacedSlot::clear(uint32_t* row, int64_t from, int64_t to) const {
  // Only the left needs clipping: slot_extents() has kept the window within the sheet's right
  // edge.
  from = std::max<int64_t>(from, 0);
  row_clear(row, from, to - from, flat_.sheet.format, flat_.sheet.light);
}

bool PlacedSlot::paint_plane(const SheetRows& band, int32_t plane) {
  const int64_t left = across_.image_start(), right = left + across_.placed.shown;
  // If the image starts at -20 and is 100 wide, 20 pixels are hidden and 80 are painted from the
  // sheet's column 0. Mirrored, the hidden ones are the last of the source, so the run still
  // begins at its first pixel and is only shorter.
  const int64_t hidden = std::max<int64_t>(-left, 0);  // by the sheet's left edge
  const RowRun run = {.to = left + hidden,
                      .from = (is_turned() ? 0 : window_.x) + (across_.backwards ? 0 : hidden),
                      .count = across_.placed.shown - hidden,
                      .mirrored = across_.backwards};
  const int64_t end = std::min(down_.end(), band.top + band.count);
  for (int64_t y = std::max(down_.origin, band.top); y < end; ++y) {
    uint32_t* row = band.rows.row(y - band.top);
    const int64_t image_y = y - down_.image_start();
    // A knocked-out plane has no image in any row, so it is cleared over the whole width of the
    // slot.
    const bool has_image =
        plane != PlaneMapping::kKnockedOut && image_y >= 0 && image_y < down_.placed.shown;
    // Overwriting also blanks the gaps around the image; adding leaves the background there as it
    // is.
    if (slot_.operation == RowOperation::overwrite) {
      clear(row, across_.origin, has_image ? left : right);
      clear(row, right, across_.end());
    }
    // Tested before image_row(), so that a source is not opened or turned for rows that show
    // nothing of it.
    if (!has_image || run.count <= 0) continue;
    const uint32_t* pixels = image_row(plane, image_y);
    if (!pixels) return false;
    row_combine(row, pixels, run, slot_.operation, flat_.sheet.format);
  }
  return true;
}

bool PlacedSlot::paint(const SheetRows& band) {
  // Several mappings may lead to the band's plane, and they are painted in the order they were
  // added. The first failure ends it.
  return std::ranges::all_of(channel_map_, [&](const PlaneMapping& mapping) {
    return mapping.to != band.plane || paint_plane(band, mapping.from);
  });
}

}  // namespace rip
