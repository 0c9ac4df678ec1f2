// What the inks of the plates' pixels come to, as objects for the page.
#include "core/separation/recombination/joined_pixels.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "core/colour/color_chain.h"
#include "core/colour/color_settings.h"
#include "core/colour/color_setup.h"
#include "core/colour/rendering_intents.h"
#include "core/dl/clip_states.h"
#include "core/dl/member_collector.h"
#include "core/dl/objects.h"
#include "core/dl/shading/shfill_record.h"
#include "core/geometry/bit_rows.h"
#include "core/geometry/sample_unpack.h"
#include "core/geometry/tile_lattice.h"
#include "core/graphics/gstate.h"
#include "core/halftone/halftone_state.h"
#include "core/halftone/tint_levels.h"
#include "core/images/image_record.h"
#include "core/interp/object_equality.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/kept_mixtures.h"
#include "core/separation/recombination/plate_rasters.h"
#include "core/separation/recombination/recombination.h"

namespace rip {

namespace {

constexpr uint8_t kUntouched = PlateRasters::kUntouched;

// ---------------------------------------------------------------- colours

// What inks become on the page. A pixel has a byte for each plate, and where pictures are converted
// otherwise than the rest, one that tells them.
class InkMixer {
 public:
  InkMixer(const JoinedInks& inks, std::span<const std::string> names, size_t planes,
           bool over_others)
      : inks_(inks),
        over_others_(over_others),
        plates_(names.size()),
        planes_(planes),
        black_plate_(size_t(std::ranges::find(names, "Black") - names.begin())) {}

  [[nodiscard]] bool set_up();
  const std::vector<int32_t>& colorants() const { return colorants_; }
  bool over_others() const { return over_others_; }

  enum Coverage { bare, darkens, covers };
  // Ink of all plates takes the place of what lies below, and that of some darkens it. On bare
  // paper that is the same.
  Coverage coverage(const uint8_t* pixel) const;

  // Pixels behind each other to their levels. False after an error.
  [[nodiscard]] bool convert(std::span<const uint8_t> pixels, std::vector<uint16_t>& levels);

 private:
  bool is_of_picture(const uint8_t* pixel) const {
    return plates_ < planes_ && pixel[plates_] == kFullPlateByte;
  }
  bool is_pure(uint8_t black) const { return pure_black_ != SIZE_MAX && black == kFullPlateByte; }
  bool is_black(const uint8_t* pixel) const;
  bool convert_some(std::span<const uint8_t> pixels, bool of_pictures,
                    std::vector<uint16_t>& levels);

  const JoinedInks& inks_;
  const bool over_others_;  // the page has things below that are none of the plates'
  const size_t plates_, planes_, black_plate_;
  std::vector<int32_t> colorants_;
  std::vector<uint16_t> black_;  // the levels of full black ink alone
  size_t pure_black_ =
      SIZE_MAX;  // the colorant to which that goes as it is, whatever else is there
  KeptMixtures mixtures_[2] = {{kFillColor, plates_}, {kImageColor, plates_}};
  std::vector<size_t> chosen_;  // where those pixels begin
  std::vector<KeptColors::Key> keys_;
  std::vector<float> tints_;
  std::vector<uint16_t> mixed_;
};

bool InkMixer::set_up() {
  tints_.assign(plates_, 0);
  if (black_plate_ < plates_) tints_[black_plate_] = 1;
  const bool overprints = std::exchange(system_params.Overprint, false);
  std::span<const int32_t> colorants;
  set_object_kind_intent(*current_gstate, kImageColor, ObjectKind::picture);
  const bool done = set_color_values(*current_gstate, kFillColor, tints_.data()) &&
                    color_chain_invoke_single(*current_gstate, kFillColor) &&
                    color_chain_output_colorants(*current_gstate, kFillColor, colorants);
  system_params.Overprint = overprints;
  colorants_.assign(colorants.begin(), colorants.end());
  size_t inks = 0;
  for (int32_t colorant : colorants_) {
    const uint16_t paper = max_tint_level(current_dl_state->screen, colorant);
    uint16_t level = paper;
    dl_color_colorant_value(current_dl_color, colorant, level);
    black_.push_back(level);
    inks += level != paper;
  }
  // A proof may show the black of another press, which takes all inks.
  const colorant_set& page = page_colorants(*current_gstate);
  const int32_t black = painted_colorant(page, colorant_printed_in(page, "Black"));
  const auto place = std::ranges::find(colorants_, black) - colorants_.begin();
  if (done && current_gstate->colour.heads[kFillColor]->chain->managed && inks == 1 &&
      place < std::ssize(colorants_) && black_[size_t(place)] == 0) {
    pure_black_ = size_t(place);
  }
  return done;
}

InkMixer::Coverage InkMixer::coverage(const uint8_t* pixel) const {
  bool whole = true, inked = false;
  for (size_t plate = 0; plate < plates_; ++plate) {
    if (!inks_.is_seen(int(plate))) continue;
    whole = whole && pixel[plate] != kUntouched;
    inked = inked || (pixel[plate] != kUntouched && pixel[plate] != 0);
  }
  return whole || (inked && !over_others_) ? covers : inked ? darkens : bare;
}

bool InkMixer::is_black(const uint8_t* pixel) const {
  if (black_plate_ == plates_ || pixel[black_plate_] != kFullPlateByte) return false;
  for (size_t plate = 0; plate < plates_; ++plate) {
    if (plate != black_plate_ && pixel[plate] != 0 && pixel[plate] != kUntouched) return false;
  }
  return true;
}

// Where they are of a picture, or where they are not.
bool InkMixer::convert_some(std::span<const uint8_t> pixels, bool of_pictures,
                            std::vector<uint16_t>& levels) {
  constexpr size_t kMostKeyed = 15;
  const size_t outputs = colorants_.size();
  chosen_.clear();
  for (size_t at = 0; at < pixels.size(); at += planes_) {
    if (is_of_picture(&pixels[at]) == of_pictures) chosen_.push_back(at);
  }
  keys_.assign(plates_ <= kMostKeyed ? chosen_.size() : 0, 0);
  tints_.resize(chosen_.size() * plates_);
  mixed_.resize(chosen_.size() * outputs);
  for (size_t i = 0; i < chosen_.size(); ++i) {
    for (size_t plate = 0; plate < plates_; ++plate) {
      const uint8_t byte = pixels[chosen_[i] + plate];
      const bool apart = byte == kUntouched || (plate == black_plate_ && is_pure(byte));
      const uint8_t ink = apart ? 0 : byte;
      tints_[i * plates_ + plate] = float(ink) / kFullPlateByte;
      if (!keys_.empty()) keys_[i] = keys_[i] << 8 | ink;
    }
  }
  if (!mixtures_[of_pictures].convert(keys_, tints_, mixed_)) return false;
  for (size_t i = 0; i < chosen_.size(); ++i) {
    const uint8_t* pixel = &pixels[chosen_[i]];
    const bool pure = black_plate_ < plates_ && is_pure(pixel[black_plate_]);
    const uint16_t* from = !pure && is_black(pixel) ? black_.data() : &mixed_[i * outputs];
    uint16_t* to = &levels[chosen_[i] / planes_ * outputs];
    for (size_t k = 0; k < outputs; ++k) to[k] = from[k];
    if (pure) to[pure_black_] = 0;
  }
  return true;
}

bool InkMixer::convert(std::span<const uint8_t> pixels, std::vector<uint16_t>& levels) {
  levels.resize(pixels.size() / planes_ * colorants_.size());
  return convert_some(pixels, false, levels) &&
         (planes_ == plates_ || convert_some(pixels, true, levels));
}

// ---------------------------------------------------------------- objects

// How many bytes are the same as the first, up to `count`.
int32_t length_of_run(const uint8_t* bytes, int32_t count) {
  const uint64_t eight = bytes[0] * 0x0101010101010101u;
  int32_t length = 1;
  if (count == 1 || bytes[1] != bytes[0]) return length;  // in photographs
  for (uint64_t word; length + 8 <= count; length += 8) {
    std::memcpy(&word, bytes + length, 8);
    if (word != eight) break;
  }
  while (length < count && bytes[length] == bytes[0]) ++length;
  return length;
}

class PixelJoiner {
 public:
  PixelJoiner(std::span<joined_object> objects, const JoinedInks& inks,
              std::span<const std::string> names, size_t planes)
      : objects_(objects),
        planes_(planes),
        rasters_(objects, planes),
        mixer_(inks, names, planes, rasters_.layers() > 1 || dl_page_has_objects()),
        layers_(rasters_.layers()),
        pixel_(planes) {}

  bool run();

 private:
  static constexpr int32_t kSide = 128;  // of the squares that are looked at together
  static constexpr size_t kMostLooks = 16;

  // Pixels of a row that have the same inks.
  struct Run {
    int32_t y, x1, x2;
    size_t look;  // which of the inks of the square
  };
  // How a square goes onto the page; one with many colours as a part of a picture.
  enum class Square { bare, flat, picture, picture_with_gaps };

  template <typename Each>
  void for_runs(int32_t y, int32_t x1, int32_t x2, Each&& each);
  size_t find_look();
  Square survey(int32_t x1, int32_t x2);
  bool join_layer(size_t layer, const pixel_box& area);
  bool add(dl_object* object, const pixel_box& bounds, std::span<const uint16_t> levels,
           bool darkens);
  bool add_looks();
  bool add_look(size_t look, const pixel_box& bounds, double pixels);
  bool add_picture(const pixel_box& box, Square kind);
  bool add_picture_of(const pixel_box& box, InkMixer::Coverage part, bool gaps);
  bool repeats_last_row(int32_t y, int32_t x1, int32_t x2) const;
  bool fill_picture(image_store_plane& plane, const pixel_box& box, InkMixer::Coverage part);
  bool put_on_page();

  const std::span<joined_object> objects_;
  const size_t planes_;
  PlateRasters rasters_;
  InkMixer mixer_;
  const dl_state* state_ = nullptr;
  std::vector<dl_member_list> layers_;
  dl_member_list* layer_ = nullptr;        // the present one,
  int32_t first_row_ = 0, last_row_ = -1;  // and the part of it that is looked at
  std::vector<uint8_t> pixel_;             // the inks of a run
  std::vector<Run> runs_;                  // of a square
  std::vector<uint8_t> looks_;             // its inks, one behind the other
  std::vector<uint16_t> levels_;
};

// Calls `each` with the run and what it covers; its inks are in pixel_.
template <typename Each>
void PixelJoiner::for_runs(int32_t y, int32_t x1, int32_t x2, Each&& each) {
  const uint8_t* row = rasters_.row(y);
  const size_t size = rasters_.plane_bytes();
  for (int32_t x = x1, length; x <= x2; x += length) {
    length = x2 - x + 1;
    for (size_t plane = 0; plane < planes_; ++plane) {
      const uint8_t* from = row + plane * size + x;
      pixel_[plane] = *from;
      length = length_of_run(from, length);
    }
    each(Run{y, x, x + length - 1, 0}, mixer_.coverage(pixel_.data()));
  }
}

// kMostLooks when there is no room for another.
size_t PixelJoiner::find_look() {
  size_t look = 0;
  for (; look * planes_ < looks_.size(); ++look) {
    if (std::equal(pixel_.begin(), pixel_.end(), &looks_[look * planes_])) return look;
  }
  if (look < kMostLooks) looks_.insert(looks_.end(), pixel_.begin(), pixel_.end());
  return look;
}

PixelJoiner::Square PixelJoiner::survey(int32_t x1, int32_t x2) {
  runs_.clear();
  looks_.clear();
  bool gaps = false, many = false;
  for (int32_t y = first_row_; y <= last_row_; ++y) {
    for_runs(y, x1, x2, [&](Run run, InkMixer::Coverage coverage) {
      gaps |= coverage != InkMixer::covers;
      if (coverage == InkMixer::bare || many) return;
      run.look = find_look();
      many = run.look == kMostLooks;
      runs_.push_back(run);
    });
  }
  if (many) return gaps ? Square::picture_with_gaps : Square::picture;
  return runs_.empty() ? Square::bare : Square::flat;
}

bool PixelJoiner::add(dl_object* object, const pixel_box& bounds, std::span<const uint16_t> levels,
                      bool darkens) {
  if (!object) return false;
  const std::vector<int32_t>& colorants = mixer_.colorants();
  dl_color_cursor color;
  const bool done =
      dl_color_make(int(colorants.size()), colorants.data(), levels.data(), color,
                    darkens ? 0 : kColorKnockout) &&
      (!darkens || dl_color_set_overprint(OverprintList::keep_unlisted, OverprintMerge::replace, 0,
                                          nullptr, color));
  if (done) dl_object_set_color(*object, color);
  dl_color_release(color);
  object->state = state_;
  return done && dl_members_add(*layer_, object, bounds);
}

// A bitmap, unless it has all the pixels around it.
bool PixelJoiner::add_look(size_t look, const pixel_box& bounds, double pixels) {
  const size_t outputs = mixer_.colorants().size();
  const std::span<const uint16_t> levels(&levels_[look * outputs], outputs);
  const bool darkens = mixer_.coverage(&looks_[look * planes_]) == InkMixer::darkens;
  if (pixels == pixels_in(bounds)) return add(dl_new_rect(bounds), bounds, levels, darkens);
  bitmap_form* form = form_alloc(mm_pool_dl, bounds.x2 - bounds.x1 + 1, bounds.y2 - bounds.y1 + 1);
  dl_forms* forms = form ? dl_new_forms(1) : nullptr;
  if (!forms) return false;
  for (const Run& run : runs_) {
    if (run.look != look) continue;
    auto* row = reinterpret_cast<uint32_t*>(form->row(run.y - bounds.y1));
    change_bits<SetBits>(row, run.x1 - bounds.x1, run.x2 - bounds.x1);
  }
  forms->entries[forms->count++] = {form, bounds.x1, bounds.y1};
  return add(forms, bounds, levels, darkens);
}

bool PixelJoiner::add_looks() {
  struct {
    pixel_box bounds = kNoPixels;
    double pixels = 0;
  } extents[kMostLooks];
  for (const Run& run : runs_) {
    auto& [bounds, pixels] = extents[run.look];
    const pixel_box box = {run.x1, run.y, run.x2, run.y};
    bounds = unite(bounds, box);
    pixels += pixels_in(box);
  }
  if (!mixer_.convert(looks_, levels_)) return false;
  for (size_t look = 0; look * planes_ < looks_.size(); ++look) {
    if (!add_look(look, extents[look].bounds, extents[look].pixels)) return false;
  }
  return true;
}

bool PixelJoiner::repeats_last_row(int32_t y, int32_t x1, int32_t x2) const {
  for (size_t plane = 0; plane < planes_; ++plane) {
    const size_t at = plane * rasters_.plane_bytes() + size_t(x1);
    if (std::memcmp(rasters_.row(y) + at, rasters_.row(y - 1) + at, size_t(x2 - x1 + 1)) != 0) {
      return false;
    }
  }
  return true;
}

// Only what covers the page in this way.
bool PixelJoiner::fill_picture(image_store_plane& plane, const pixel_box& box,
                               InkMixer::Coverage part) {
  const size_t outputs = mixer_.colorants().size();
  std::vector<uint16_t> row(size_t(box.x2 - box.x1 + 1) * outputs);
  std::vector<uint8_t> packed(plane.format().bytes(plane.format().width));
  for (int32_t y = box.y1; y <= box.y2; ++y) {
    if (y == box.y1 || !repeats_last_row(y, box.x1, box.x2)) {
      runs_.clear();
      looks_.clear();
      for_runs(y, box.x1, box.x2, [&](const Run& run, InkMixer::Coverage coverage) {
        if (coverage != part) return;
        runs_.push_back(run);
        looks_.insert(looks_.end(), pixel_.begin(), pixel_.end());
      });
      if (!mixer_.convert(looks_, levels_)) return false;
      std::ranges::fill(row, kUnpaintedLevel);
      for (size_t i = 0; i < runs_.size(); ++i) {
        uint16_t* to = &row[size_t(runs_[i].x1 - box.x1) * outputs];
        for (int32_t x = runs_[i].x1; x <= runs_[i].x2; ++x) {
          for (size_t k = 0; k < outputs; ++k) *to++ = levels_[i * outputs + k];
        }
      }
      pack_samples(plane.format().bits, row.data(), row.size(), packed.data());
    }
    if (!plane.write_row(packed.data()) || (poll_due() && !poll())) return false;
  }
  return true;
}

bool PixelJoiner::add_picture_of(const pixel_box& box, InkMixer::Coverage part, bool gaps) {
  const std::vector<int32_t>& colorants = mixer_.colorants();
  const int32_t width = box.x2 - box.x1 + 1, height = box.y2 - box.y1 + 1;
  const bool deep = gaps || any_deep_levels(state_->screen, colorants);
  const PlaneFormat format = {width, height, deep ? 16 : 8, int32_t(colorants.size())};
  auto record = pool_new<image_dl_record>(mm_pool_dl);
  if (!record) return false;
  record->geometry = image_grid_build(make_matrix(1, 0, 0, 1, double(box.x1), double(box.y1)),
                                      width, height, false);
  record->window = {0, 0, width, height};
  record->bounds = box;
  record->one_to_one = true;
  record->stamp = kNotRecombined;
  if (!image_store_add_plane(record->store, 0, format) ||
      !image_expander_create(colorants, 0, record->expander)) {
    return false;
  }
  record->expander.transparent = gaps;
  for (int32_t i = 0; i < record->expander.count; ++i) record->expander.channels[i].sample = i;
  if (!fill_picture(*record->store.planes[0], box, part)) return false;
  image_store_complete(record->store);
  for (int32_t colorant : colorants) form_prepare_levels(state_->screen, colorant);
  dl_image* image = dl_new_image(DlKind::image);
  if (image) image->record = record.release();
  levels_.assign(colorants.size(), 0);
  return add(image, box, levels_, part == InkMixer::darkens);
}

bool PixelJoiner::add_picture(const pixel_box& box, Square kind) {
  const bool gaps = kind == Square::picture_with_gaps;
  return add_picture_of(box, InkMixer::covers, gaps) &&
         (!gaps || !mixer_.over_others() || add_picture_of(box, InkMixer::darkens, gaps));
}

// Squares beside each other make one picture.
bool PixelJoiner::join_layer(size_t layer, const pixel_box& area) {
  layer_ = &layers_[layer];
  first_row_ = area.y1;
  last_row_ = area.y2;
  Square last = Square::bare;
  pixel_box picture = {};
  const auto is_picture = [](Square kind) { return kind > Square::flat; };
  for (int32_t x1 = area.x1 / kSide * kSide; x1 <= area.x2; x1 += kSide) {
    const int32_t x2 = std::min(x1 + kSide, rasters_.raster().width) - 1;
    const Square kind = survey(x1, x2);
    if (kind == Square::flat && !add_looks()) return false;
    if (kind != last && is_picture(last) && !add_picture(picture, last)) return false;
    if (kind != last) picture = {x1, first_row_, x2, last_row_};
    picture.x2 = x2;
    last = kind;
  }
  return !is_picture(last) || add_picture(picture, last);
}

bool PixelJoiner::put_on_page() {
  auto put = [](dl_member_list& layer) {
    for (dl_member_block* block = layer.first; block; block = block->next) {
      for (const dl_member& member : block->members()) {
        if (dl_page_add_object(member.object, member.bounds) == AddResult::no_memory) return false;
      }
      block->count = 0;
    }
    return dl_members_free(layer), true;
  };
  size_t layer = 0;
  if (!put(layers_[0])) return false;
  for (joined_object& joined : objects_) {
    if (dl_object_is_captured(*joined.object)) {
      dl_object_free(joined.object);
    } else if (dl_page_add_object(joined.object, joined.bounds) == AddResult::no_memory ||
               !put(layers_[++layer])) {
      return false;
    }
  }
  return true;
}

bool PixelJoiner::run() {
  const BandRaster& raster = rasters_.raster();
  const pixel_box page = {0, 0, raster.width - 1, raster.height - 1};
  if (!clip_state_use_box(page, halftone_of(*current_gstate).screen) || !mixer_.set_up() ||
      !rasters_.allocate()) {
    return false;
  }
  state_ = current_dl_state;
  const auto join = [this](size_t layer, const pixel_box& area) { return join_layer(layer, area); };
  for (int32_t band = 0; band < raster.band_count(); ++band) {
    if (!rasters_.for_layers(band, join)) return false;
  }
  return put_on_page();
}

// By one more plate, which has ink where pictures are.
bool tell_pictures(std::span<joined_object> objects, int32_t plate) {
  return std::ranges::all_of(objects, [plate](joined_object& joined) {
    dl_object& object = *joined.object;
    if (!dl_object_is_captured(object) || dl_color_is_none(object.color)) return true;
    dl_color_cursor color;
    dl_color_cursor_from_slot(object.color, color);
    const uint16_t ink = object.kind == DlKind::image ? kFullPlateByte : 0;
    const bool done = dl_color_set_colorant_value(color, kFirstPlateColorant + plate, ink);
    if (done) dl_object_set_color(object, color);
    dl_color_release(color);
    return done;
  });
}

// ---------------------------------------------------------------- levels

uint16_t as_byte(uint16_t ink) {
  return uint16_t((ink * kFullPlateByte + kFullPlateInk / 2) / kFullPlateInk);
}

bool use_bytes(dl_color_entry*& color) {
  if (!color || color->kind != ColorKind::colorants) return true;
  int32_t colorants[kMostPlates];
  uint16_t levels[kMostPlates];
  for (int i = 0; i < color->listed; ++i) {
    colorants[i] = color->colorants()[i];
    levels[i] = as_byte(color->levels()[i]);
  }
  dl_color_cursor narrow;
  const bool done = dl_color_make(color->listed, colorants, levels, narrow, 0);
  if (done) dl_color_cursor_set(color, narrow);
  dl_color_release(narrow);
  return done;
}

// Samples stay as they are. Those that are levels themselves get a table.
bool use_bytes(image_expander& expander) {
  image_expander narrow = {.transparent = expander.transparent};
  std::vector<int32_t> colorants;
  int32_t entries = 0;
  for (const ExpanderChannel& channel : expander.all()) {
    colorants.push_back(channel.colorant);
    entries = std::max(entries, channel.table          ? channel.entries
                                : expander.transparent ? kUnpaintedLevel + 1
                                                       : kFullPlateInk + 1);
  }
  if (!image_expander_create(colorants, entries, narrow)) return false;
  for (size_t i = 0; i < colorants.size(); ++i) {
    const ExpanderChannel& from = expander.channels[i];
    ExpanderChannel& to = narrow.channels[i];
    to.plane = from.plane;
    to.sample = from.sample;
    for (int32_t sample = 0; sample < entries; ++sample) {
      const int32_t last = from.table ? from.entries - 1 : sample;
      const uint16_t level = from.level(uint16_t(std::min(sample, last)));
      to.table[sample] = level == kUnpaintedLevel ? level : as_byte(std::min(level, kFullPlateInk));
    }
  }
  std::swap(expander, narrow);
  return image_expander_free(narrow), true;
}

bool use_bytes(dl_object& object) {
  if (object.kind == DlKind::image && !use_bytes(static_cast<dl_image&>(object).record->expander))
    return false;
  if (object.kind == DlKind::group) {
    const auto use_in_corners = [](dl_object& member) {
      return member.kind != DlKind::shfill ||
             std::ranges::all_of(static_cast<shfill_record&>(member).corners,
                                 [](shfill_corner& corner) { return use_bytes(corner.color); });
    };
    if (!static_cast<dl_group&>(object).members.for_members(use_in_corners)) return false;
  }
  return use_bytes(object.color);
}

}  // namespace

bool recombine_turn_to_pixels(std::span<joined_object> objects) {
  recombine_joins_pixels = color_setup_changed = true;
  return std::ranges::all_of(objects, [](joined_object& joined) {
    return !dl_object_is_captured(*joined.object) || use_bytes(*joined.object);
  });
}

bool recombine_join_pixels(std::span<joined_object> objects, const JoinedInks& inks,
                           std::span<const std::string> names) {
  if (objects.empty()) return true;
  const gstate_colour& colour = current_gstate->colour;
  const intercept_spaces& intercepts = colour.settings->intercepts;
  const bool pictures_differ =
      colour.intent == RenderingIntent::detect ||
      !ps_object_equal(intercepts.for_device(SpaceKind::device_cmyk, true),
                       intercepts.for_device(SpaceKind::device_cmyk, false));
  const size_t planes = names.size() + (pictures_differ && names.size() < kMostPlates);
  if (planes > names.size() && !tell_pictures(objects, int32_t(names.size()))) return false;
  return PixelJoiner(objects, inks, names, planes).run();
}

}  // namespace rip
