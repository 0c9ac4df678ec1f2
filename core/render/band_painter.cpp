// From an object's colour to drawing operations, and from its geometry to their calls.
#include "core/render/band_painter.h"

#include <algorithm>
#include <cstring>

#include "core/boot_settings.h"
#include "core/dl/shading/shade_piece.h"
#include "core/render/paint_levels.h"
#include "core/render/paint_needs.h"
#include "core/render/paint_one_bit.h"
#include "core/render/paint_tint.h"
#include "core/render/run_form.h"
#include "core/render/run_lines.h"
#include "core/render/spot_ground.h"

namespace rip {

namespace {

constexpr uint8_t kPaperLevel = 0xff;

// The destructor works this size out again to free the row, so it must come out the same as in
// allocate. The painter holds the raster by reference, and its width must not change while the
// painter lives.
size_t scratch_size(const BandRaster& raster) {
  return size_t(row_bytes(raster.width, 1)) + sizeof(uint32_t);
}

}  // namespace

BandPainter::BandPainter(const BandRaster& raster, GoOn go_on, mm_pool* pool, size_t painters)
    : raster_(raster),
      go_on_(std::move(go_on)),
      pool_(pool),
      painters_(painters),
      scanner_(pool),
      mask_(pool),
      hidden_(pool),
      images_(painters) {}

bool BandPainter::allocate() {
  // Every later step that depends on has_runs relies on these lines being there, so they come
  // before the allocations that can end the method early.
  if (has_runs()) runs_.allocate(raster_.lines);
  context_.scratch_row = static_cast<uint32_t*>(alloc_from(pool_, scratch_size(raster_)));
  if (!context_.scratch_row || !mask_.allocate(raster_.width, raster_.lines)) return false;
  // Holding fills back is optional. Without the setting, or with run lines, hidden_ stays
  // unallocated, and holds then answers false for each object.
  return !boot_settings.omit_hidden_fills || has_runs() || hidden_.allocate(raster_.lines);
}

// A painter of cells has none at first.
bool BandPainter::allocate_cell_mask() {
  // The 32 extra columns are for paint_cell, which moves the left edge of its band down to a
  // multiple of 32. A part that starts at x = 70 gets a mask from 64, six columns wider than the
  // part itself.
  return mask_.allocated() || mask_.allocate(raster_.width + 32, raster_.lines);
}

bool BandPainter::provide(const PaintNeeds& needs) {
  scanner_.provide(needs.edge_chains);
  mask_.provide(needs.edge_chains);
  if (needs.image_blocks) images_.provide(size_t(raster_.width), needs);
  if (needs.pattern_depth == 0) return allocate_cell_mask();
  // Made here rather than at the first pattern, so that paint_with_pattern finds it ready and
  // needn't allocate while painting.
  if (!patterns_) patterns_ = std::make_unique<PatternPainter>(*this);
  return allocate_cell_mask() && patterns_->provide(needs);
}

BandPainter::~BandPainter() {
  free_to(pool_, context_.scratch_row, scratch_size(raster_));
}

void BandPainter::start_page() {
  mask_.forget();
  images_.start_page();
  if (patterns_) patterns_->forget();
  // The pattern painter is only emptied, but the ground for spots goes altogether. note_on_spots
  // makes a new one when an object of the new page needs it.
  spots_.reset();
}

bool BandPainter::disk_failed() const {
  // Patterns and the spot ground have painters of their own, whose failures don't show in images_
  // here.
  return images_.failed() || (patterns_ && patterns_->disk_failed()) ||
         (spots_ && spots_->painter().disk_failed());
}

void BandPainter::let_go() {
  context_.tint.hold.release();
  images_.end_band();
  if (patterns_) patterns_->let_go();
  if (spots_) spots_->painter().let_go();
}

void BandPainter::begin(const dl_node* objects, int32_t band, const ColorantPlane& plane,
                        uint8_t* data) {
  int32_t first = band * raster_.lines;
  // The last band may be shorter. With 64 lines a band and a height of 1000, band 15 starts at 960
  // and has min(64, 40) = 40 lines, so band_ ends at 999.
  int32_t lines = std::min(raster_.lines, raster_.height - first);
  // Clip shapes don't depend on the colorants, so the mask is kept while the planes of one band
  // are painted in turn, and dropped only when the lines change.
  if (band_.y1 != first || band_.y2 != first + lines - 1) mask_.forget();
  window_ = band_ = {0, first, raster_.width - 1, first + lines - 1};
  target_ = {FormKind::raster,
             raster_.width,
             lines,
             raster_.bytes_per_row,
             first,
             size_t(raster_.bytes_per_row) * size_t(lines),
             data};
  context_.target = &target_;
  context_.mask = &mask_;
  context_.hidden = &hidden_;
  hidden_.start_band();
  overlapped_ = false;
  // Must be set before erase, which resolves the ground for the colorants of this plane.
  plane_ = plane;
  if (spots_) spots_->start_band(objects, band);
  spot_box_ = kNoPixels;
  objects_ = objects;
  // The first node of the list has to be the erase object, as erase casts it to that kind without
  // a test. That is why paint goes on from objects->next.
  erase(*objects->object);
}

bool BandPainter::paint(const dl_node* objects, int32_t band, const ColorantPlane& plane,
                        uint8_t* data) {
  begin(objects, band, plane, data);
  // Overprinted areas that no later object has settled are settled at the end of the list. The
  // fills still held back are written after that, so nothing may read the raster as finished
  // before the flush.
  if (!paint_objects(objects->next) || (spots_ && !spots_->settle(nullptr))) return false;
  flush();
  // The first object that gets as far as being painted clears blank_, and from then on the plane
  // counts as marked, whatever bytes it wrote.
  marked_ |= !blank_;
  return true;
}

bool BandPainter::paint_objects(const dl_node* first, const dl_node* end) {
  // `end` itself is not painted. Run lines that have stopped end the loop with true, since this is
  // no failure; a refusal by go_on_ gives false.
  for (const dl_node* node = first; node != end && !(context_.runs && runs_.stopped());
       node = node->next) {
    node_ = node;
    // Objects left out of a background plane are passed over before go_on_ is asked, so they cost
    // no poll.
    if (plane_.background && !(node->object->flags & (kDlNoMark | kDlErasePaint))) continue;
    if (!go_on_() || !paint_object(*node)) return false;
  }
  return true;
}

void BandPainter::erase(const dl_object& object) {
  dl_object ground = object;
  // is_negative reads background_, so the ground's own colour has to be in place before the test
  // below, which may replace it by black.
  background_ = static_cast<const dl_erase&>(object).background();
  if (only_spots_ && !is_negative()) {  // a coloured ground is none
    dl_color_cursor paper;
    dl_color_get_black(paper);
    background_ = nullptr;
    dl_color_cursor_set(background_, paper);
  }
  ground.color = background_;
  // Judged by the erase object's own colour, not by the ground's. Without one the raster already
  // holds paint: it is neither blank nor known to be zeros, so marked_ starts out true.
  blank_ = !dl_color_is_none(object.color);
  marked_ = !blank_;
  erased_ = {};
  // The ground is resolved even if nothing is to be erased, because knockouts, shows and the cells
  // of patterns refer to erased_ later.
  if (!resolve(ground, erased_) || !blank_) return;
  if (raster_.one_bit) return erase_one_bit();
  context_.fill = erased_.fill;
  fill_raster(context_, raster_.channels);
  for (int i = 0; i < raster_.channels; ++i) {
    marked_ |= erased_.fill.bytes[i] != 0;
  }
}

void BandPainter::erase_one_bit() {
  std::memset(target_.data, erased_.full_ink() ? 0xff : 0, target_.size);
  marked_ = !erased_.paper();
  // Paper and full ink are plain bytes, which memset has written. Only a level in between has to
  // go through the screen.
  if (erased_.paper() || erased_.full_ink()) return;
  install(erased_, false, false);
  context_.place(band_.y1);
  // Uses the band's own box, since context_.clip is not set until the first object is painted.
  block_dispatch(context_, band_.y1, band_.y2, band_.x1, band_.x2);
}

// ---------------------------------------------------------------- colour

const page_screen& BandPainter::screen_of(const dl_object& object) const {
  // An object without a state gets screen 0. Only the first colorant counts, as a raster of one
  // bit has a single channel.
  return context_.screens->find(object.state ? object.state->screen : 0, plane_.colorants[0]);
}

// False when the object paints nothing in this plane.
bool BandPainter::resolve(const dl_object& object, Paint& paint) const {
  if (dl_color_is_none(object.color)) return false;
  // Where spot colours are painted alone, another object can only remove them: it paints the
  // ground if it knocks out, and nothing if it overprints. The erase object is exempt because
  // erased_ is what it is about to fill in.
  if (only_covers(object) && object.kind != DlKind::erase) {
    paint = erased_;
    return object.flags & kDlKnockout;
  }
  dl_color_cursor color = dl_color_open(object.color);
  if (has_runs()) return resolve_runs(color, object, paint);
  if (!(raster_.one_bit ? resolve_one_bit(color, object, paint)
                        : resolve_levels(color, object, paint))) {
    return false;
  }
  if (only_spots_ && object.flags & kDlOnSpots) {  // one spot colour on another
    paint.merge = true;
    // Sets one bit for each channel, 7 for three of them, so that the spot colour below is
    // combined with rather than replaced. One-bit rasters go by merge, the others by the fill.
    paint.fill.combined = uint8_t((1 << raster_.channels) - 1);
    paint.fill.combine = added_ink();
  }
  return true;
}

// The level that a colour gives a colorant; `top` for those that it lacks.
uint16_t BandPainter::level_or_paper(dl_color_entry* entry, int32_t colorant, uint16_t top) {
  // A failed lookup below goes unchecked and has to leave `level` alone, which is how `top`
  // reaches the caller.
  uint16_t level = top;
  if (entry->kind == ColorKind::white) return 0;
  dl_color_cursor color = dl_color_open(entry);
  dl_color_colorant_value(color, colorant, level);
  return level;
}

bool BandPainter::resolve_one_bit(dl_color_cursor& color, const dl_object& object,
                                  Paint& paint) const {
  int32_t colorant = plane_.colorants[0];
  paint.screen = &screen_of(object);
  // Levels count down towards ink: 0 is full ink and the top level is paper. A colour of kind
  // white therefore starts at full ink.
  paint.level = color.kind() == ColorKind::white ? 0 : paint.screen->top_level;
  if (color.kind() != ColorKind::colorants) return true;
  if (dl_color_colorant_value(color, colorant, paint.level)) {
    paint.merge = dl_color_lookup_colorant(color, colorant);
  } else if (object.kind != DlKind::erase) {
    // The colour lacks this colorant. A knockout puts the ground there, written outright and not
    // merged; an overprint leaves the pixels as they are. An erase object goes on to return true
    // with the level it has.
    paint = erased_;
    paint.merge = false;
    return object.flags & kDlKnockout;
  }
  return true;
}

// The ground is full ink, and what is painted takes ink away. One that is a colour is not.
bool BandPainter::is_negative() const {
  // Slots without a colorant don't count against it. A colorant that the ground lacks reads as
  // 0xff, so a single one makes the answer false.
  return std::ranges::all_of(plane_.colorants, [this](int32_t colorant) {
    return colorant == kNoColorant || level_or_paper(background_, colorant, kPaperLevel) == 0;
  });
}

FillValue::Combine BandPainter::added_ink() const {
  // In a light raster more ink means smaller bytes, otherwise larger ones. On a negative ground
  // paint removes ink, which turns the choice round: a light raster then keeps the larger byte.
  return raster_.light != is_negative() ? FillValue::smaller : FillValue::larger;
}

bool BandPainter::resolve_levels(dl_color_cursor& color, const dl_object& object,
                                 Paint& paint) const {
  FillValue& fill = paint.fill;
  // A raster that isn't light stores ink rather than light: level 0xff becomes byte 0, and level
  // 0x40 becomes 0xbf.
  uint8_t invert = raster_.light ? 0 : 0xff;
  bool seen = false;
  for (int i = 0; i < raster_.channels; ++i) {
    int32_t colorant = plane_.colorants[i];
    uint16_t level = kPaperLevel;
    if (color.kind() == ColorKind::white && colorant != kNoColorant) {
      level = 0;
    } else if (color.kind() == ColorKind::colorants && colorant != kNoColorant) {
      if (dl_color_colorant_value(color, colorant, level)) {
        if (dl_color_lookup_colorant(color, colorant)) {
          fill.combined |= 1 << i;
          fill.combine = added_ink();
        }
      } else if (object.flags & kDlKnockout) {
        // A knockout gives a colorant that the colour lacks the level of the ground, which need
        // not be paper.
        level = level_or_paper(background_, colorant, kPaperLevel);
      } else {
        // The ground changes nothing in whichever way the other channels are combined.
        fill.combined |= 1 << i;
        // The byte that loses each comparison. On a positive ground it is 0 where the larger byte
        // wins, and 0xff in a light raster, where the smaller one does.
        fill.bytes[i] = static_cast<uint8_t>(is_negative() ? 0 : kPaperLevel) ^ invert;
        continue;
      }
    }
    // Skipped by the channels that are left to the ground. If that is every one of them, the
    // object paints nothing in this plane.
    seen = true;
    fill.bytes[i] = static_cast<uint8_t>(level) ^ invert;
  }
  const bool is_light = raster_.light && raster_.channels == 3;
  // The combination is still `keep` here only if no channel asked for added ink, so the combined
  // ones are those that the colour lacks.
  if (is_light && fill.combined && fill.combine == FillValue::keep)
    fill.combine = FillValue::keep_black;
  return seen;
}

bool BandPainter::only_adds(const Paint& paint) const {
  // True only if no pixel can lose ink. For levels each channel must be combined: with four
  // channels that is 15, and a value of 7 means that the fourth is overwritten.
  return raster_.one_bit
             ? paint.merge && !is_negative()
             : !paint.fill.keeps() && paint.fill.combined == (1 << raster_.channels) - 1;
}

// On a blank band whatever is painted as the background stays out.
bool BandPainter::shows(const Paint& paint) const {
  // Once something has been painted, even paper may cover it and has to be written. The exception
  // is paper merged into one-bit pixels, which changes none of them.
  if (!blank_) return !(raster_.one_bit && paint.merge && paint.paper());
  if (raster_.one_bit) {
    // Two papers look alike whatever their screens. Level and screen are compared only if both
    // sides have ink.
    if (paint.paper() || erased_.paper()) return paint.paper() != erased_.paper();
    return paint.level != erased_.level || paint.screen != erased_.screen;
  }
  for (int i = 0; i < raster_.channels; ++i) {
    bool combined = paint.fill.combined >> i & 1;
    if (combined && paint.fill.keeps()) continue;
    if (paint.fill.bytes[i] != erased_.fill.bytes[i]) return true;
  }
  return false;
}

namespace {

// Around what a fill paints; null for other objects.
const pixel_box* fill_box(const dl_object& object) {
  if (object.kind == DlKind::rect) return &static_cast<const dl_rect&>(object).box;
  if (object.kind == DlKind::fill) return &static_cast<const dl_fill&>(object).edges->extents;
  return nullptr;
}

// Whether the next object is a fill that covers enough of this one to make holding it back pay.
bool overlapped(const dl_node& node, const pixel_box& clip, int64_t long_span) {
  const pixel_box* own = fill_box(*node.object);
  // Boxes include their last pixel, so these differences are one less than the pixel counts. They
  // are taken in 64 bits because coordinates far apart would overflow 32.
  if (!own || int64_t{own->x2} - own->x1 < long_span || !node.next) return false;
  const dl_object& next = *node.next->object;
  const pixel_box* over = fill_box(next);
  // The same state means the same clip, so the clip box passed in holds for both objects.
  if (!over || next.state != node.object->state) return false;
  int64_t top = std::max(own->y1, clip.y1), bottom = std::min(own->y2, clip.y2);
  int64_t width =
      int64_t{std::min({own->x2, over->x2, clip.x2})} - std::max({own->x1, over->x1, clip.x1});
  int64_t height = std::min<int64_t>(bottom, over->y2) - std::max<int64_t>(top, over->y1);
  // For example, with a long span of 128 and no clipping: a box of x 0 to 299, y 0 to 99 under one
  // of x 100 to 399, y 40 to 199 shares a width of 199 and a height of 59. As 2 * 59 >= 99, it is
  // worth holding back.
  return width >= long_span && 2 * height >= bottom - top;
}

}  // namespace

// Fills that cover each other are held back, from the first that is covered to the one on top.
bool BandPainter::holds(const dl_node& node, const Paint& paint) {
  if (!hidden_.allocated()) return false;
  // What was found for the previous object is read before it is replaced. If A is covered by B and
  // B by C, all three are held: A and B for what follows them, C for what came before. An
  // unrelated D is not, and paint_object flushes ahead of it.
  bool covers = overlapped_;
  // Pixels that take longer to write than to hold back.
  overlapped_ = overlapped(node, context_.clip, raster_.one_bit ? 2048 : 128);
  // Paint that combines with the pixels below needs them in place, so it can't be deferred.
  bool replaces = raster_.one_bit ? paint.screen && !paint.merge : !paint.fill.combined;
  return (covers || overlapped_) && fill_box(*node.object) && replaces;
}

void BandPainter::install(const Paint& paint, bool masked, bool held) {
  // A painter of cells has no raster to write to. Its paint goes to the sink, and none of the
  // layers below are set up.
  if (output_) {
    output_->select(paint);
    return sink_install(context_, *output_, masked);
  }
  // Layers of the object before must not stay active, since the paths below install only those
  // they need.
  context_.active = 0;
  if (RunLines* lines = context_.runs) {
    lines->select(paint);
    return layer_install(context_, kPaintLayer, lines->layer(masked));
  }
  if (raster_.one_bit && held) {
    layer_install(context_, kPaintLayer,
                  hidden_.screened_paint_layer(context_, *paint.screen, paint.level));
    return layer_install(context_, kHiddenLayer, hidden_fill_layer(masked));
  }
  if (raster_.one_bit) {
    layer_install(context_, kPaintLayer,
                  paint.paper() ? one_bit_paint(false, masked)
                                : screened_paint(context_, *paint.screen, paint.level, masked));
    if (paint.merge) layer_install(context_, kMergeLayer, kOneBitMerge);
    return;
  }
  context_.fill = paint.fill;
  // A held fill is masked once, by the hidden layer as it is recorded. The paint layer that writes
  // it out later must not mask it again.
  layer_install(context_, kPaintLayer, level_paint(context_, raster_.channels, masked && !held));
  if (held) layer_install(context_, kHiddenLayer, hidden_fill_layer(masked));
}

// ---------------------------------------------------------------- geometry

bool BandPainter::paint_object(const dl_node& node) {
  const dl_object& object = *node.object;
  if (object.kind == DlKind::group)
    return paint_members(static_cast<const dl_group&>(object).members);
  if (context_.runs) {
    if (context_.runs->stopped()) return true;
    context_.runs->use_tags(object.state->tags);
  }
  const dl_pattern* pattern = colorless_ ? nullptr : object.state->pattern;
  // A colored pattern brings its own colours, and in a colourless cell the object's colour doesn't
  // count. In both cases the object is neither resolved nor tested for being visible.
  const bool own_color = !colorless_ && (!pattern || pattern->paint_type == PaintType::uncolored);
  Paint paint = {};
  if (own_color && (!resolve(object, paint) ||
                    !(shows(paint) || object.kind == DlKind::piece || has_samples(object)))) {
    return true;
  }
  const dl_clip_element& clip = *object.state->clip;
  // Sets the clip box that the tests for spots, the holding back and the drawing go by, so it has
  // to precede them.
  if (!intersect(clip.box, window_, context_.clip)) return true;
  if (only_spots_ && !output_ && !touches_spots(object)) return true;
  // Overprinting that may take ink from spot colours is noted for later repair. Paint that only
  // adds ink needs none, and like other objects it first settles the areas it overlaps.
  if (object.flags & kDlOnSpots && !(own_color && only_adds(paint)) && !only_spots_ && !output_ &&
      !has_runs()) {
    note_on_spots(object);
  } else if (spots_ && !settle_below(object)) {
    return false;
  }
  const dl_clip_element* shapes = clip.shapes();
  // The mask is prepared for the whole band and not just for this object's clip box, so that later
  // objects can use it again.
  if (shapes && !(allocate_cell_mask() && mask_.prepare(shapes, band_))) return false;
  bool held = !pattern && holds(node, paint);
  // An object that isn't held writes straight to the raster, so the fills held below it have to be
  // there first.
  if (!held) hidden_.flush(context_);
  // Cleared only now: objects that returned above have left the ground untouched, and shows may go
  // on comparing with it.
  blank_ = false;
  if (pattern) return paint_with_pattern(object, paint, shapes);
  install(paint, shapes, held);
  if (own_color && object.kind == DlKind::image) {
    return paint_image(static_cast<const dl_image&>(object), paint, shapes);
  }
  if (own_color && object.kind == DlKind::piece) {
    return paint_piece(static_cast<const shade_piece_record&>(object), paint, shapes);
  }
  return draw_shape(context_, object);
}

namespace {

bool draw_rect(RenderContext& context, const dl_rect& rect) {
  pixel_box box;
  if (!intersect(rect.box, context.clip, box)) return true;
  // The context is placed on the first line before drawing starts there; the spans of a fill do so
  // for each line.
  context.place(box.y1);
  block_dispatch(context, box.y1, box.y2, box.x1, box.x2);
  return true;
}

bool draw_fill(RenderContext& context, const dl_fill& fill, EdgeScanner& scanner) {
  return scanner.scan(*fill.edges, fill.rule, context.clip,
                      [&context](int32_t y, int32_t x1, int32_t x2) {
                        context.place(y);
                        span_dispatch(context, y, x1, x2);
                        return true;
                      });
}

// In the order in which they were shown. Run lines record it, and a poll may end an object in the
// middle of a string: in any other order their bytes would depend on the clock.
bool draw_forms(RenderContext& context, const dl_forms& forms) {
  for (const dl_form_entry& entry : std::span(forms.entries, size_t(forms.count))) {
    // The entries needn't be sorted by position, so one below the clip box is skipped and doesn't
    // end the loop.
    if (entry.y > context.clip.y2) continue;
    draw_form(context, *entry.form, entry.x, entry.y);
  }
  return true;
}

pixel_box forms_bounds(const dl_forms& forms) {
  pixel_box all = kNoPixels;
  for (const auto& [form, x, y] : std::span(forms.entries, size_t(forms.count))) {
    // Boxes include their last pixel: a form 8 wide at x = 10 covers 10 to 17.
    all = unite(all, {x, y, x + form->width - 1, y + form->height - 1});
  }
  return all;
}

}  // namespace

bool BandPainter::draw_shape(RenderContext& context, const dl_object& object) {
  switch (object.kind) {
    case DlKind::rect:
      return draw_rect(context, static_cast<const dl_rect&>(object));
    case DlKind::fill:
      return draw_fill(context, static_cast<const dl_fill&>(object), scanner_);
    case DlKind::forms:
      return draw_forms(context, static_cast<const dl_forms&>(object));
    case DlKind::stencil:
      images_.paint_stencil(context, *static_cast<const dl_image&>(object).record);
      // Painting a stencil returns nothing itself, so its failure has to be asked for afterwards.
      return !images_.failed();
    default:
      return true;
  }
}

bool BandPainter::shape_bounds(const dl_object& object, pixel_box& bounds) const {
  // Valid only once paint_object has set the clip for this object.
  const pixel_box& clip = context_.clip;
  switch (object.kind) {
    case DlKind::rect:
      return intersect(static_cast<const dl_rect&>(object).box, clip, bounds);
    case DlKind::fill:
      return edge_list_bounds(*static_cast<const dl_fill&>(object).edges, clip, bounds);
    case DlKind::forms:
      return intersect(forms_bounds(static_cast<const dl_forms&>(object)), clip, bounds);
    case DlKind::stencil:
    case DlKind::image:
      return intersect(static_cast<const dl_image&>(object).record->bounds, clip, bounds);
    case DlKind::piece: {
      const ps_point* corners = static_cast<const shade_piece_record&>(object).corners;
      return intersect(triangle_bounds(corners[0], corners[1], corners[2]), clip, bounds);
    }
    default:
      return false;
  }
}

// The box of spots grows with what may have any.
bool BandPainter::touches_spots(const dl_object& object) {
  pixel_box area;
  if (!shape_bounds(object, area)) return false;
  // A plain object matters only where spots may lie, and before the first of them the box is
  // empty. One with a pattern may contain spots, so it enlarges the box instead.
  if (only_covers(object) && !object.state->pattern) return intersect(area, spot_box_, area);
  spot_box_ = unite(spot_box_, area);
  return true;
}

void BandPainter::note_on_spots(const dl_object& object) {
  if (!spots_) {
    spots_ = std::make_unique<SpotGround>(*this);
    // Made in the middle of a band, after begin has run, so it has to be told of the band here.
    // The number is exact because y1 was the number times the lines: 960 / 64 = 15.
    spots_->start_band(objects_, band_.y1 / raster_.lines);
  }
  pixel_box area;
  if (shape_bounds(object, area)) spots_->overprinted(object, area);
}

bool BandPainter::settle_below(const dl_object& object) {
  pixel_box area;
  // Nothing needs settling if the object paints no pixels or stays clear of the noted area.
  // Otherwise node_ says how far the list has been painted.
  return !shape_bounds(object, area) || !intersect(area, spots_->area(), area) ||
         spots_->settle(node_);
}

// ---------------------------------------------------------------- groups and patterns

bool BandPainter::paint_members(const dl_member_list& members) {
  return members.for_members_in(window_, [this](dl_object& member) {
    // A member has no next node, so overlapped never finds it covered. node_ still points to the
    // object of the band's list that is being painted.
    return go_on_() && paint_object({&member, nullptr});
  });
}

bool BandPainter::paint_with_pattern(const dl_object& object, const Paint& paint, bool masked) {
  if (!patterns_) patterns_ = std::make_unique<PatternPainter>(*this);
  if (!has_runs() || object.kind != DlKind::forms) return patterns_->paint(object, paint, masked);
  // Each character on its own, for the reason that draw_forms gives.
  const auto& forms = static_cast<const dl_forms&>(object);
  const pixel_box clip = context_.clip;
  dl_forms one = forms;
  one.count = 1;
  for (const dl_form_entry& entry : std::span(forms.entries, size_t(forms.count))) {
    one.entries[0] = entry;
    // Each character starts from the clip box of the whole object, whatever painting the last one
    // left there.
    context_.clip = clip;
    if (!go_on_() || !patterns_->paint(one, paint, masked)) return false;
  }
  return true;
}

// In parts that are no larger than a band, since the clip mask isn't.
bool BandPainter::paint_cell(const BandPainter& other, const dl_pattern& pattern,
                             const pixel_box& window, PaintSink& output) {
  // begin never runs for a painter of cells, so what it and erase would set up is taken from the
  // painter that asks.
  plane_ = other.plane_;
  background_ = other.background_;
  erased_ = other.erased_;
  only_spots_ = other.only_spots_;
  context_.screens = other.context_.screens;
  context_.mask = &mask_;
  output_ = &output;
  // Inherited, so a pattern with colours inside a stencil cell stays colourless too.
  colorless_ = other.colorless_ || pattern.paint_type == PaintType::uncolored;
  for (int32_t y = window.y1; y <= window.y2; y += raster_.lines) {
    for (int32_t x = window.x1; x <= window.x2; x += raster_.width) {
      // With a raster 128 wide, a window of x 0 to 299 is painted in parts from 0, 128 and 256,
      // the last ending at 299.
      window_ = band_ = {x, y, std::min(window.x2, x + raster_.width - 1),
                         std::min(window.y2, y + raster_.lines - 1)};
      // Only the band, which the mask is prepared for, starts at a multiple of 32. window_ keeps
      // the true edge, so no pixel left of it is painted.
      band_.x1 &= ~31;
      mask_.forget();
      if (!paint_members(pattern.cell)) return false;
    }
  }
  return true;
}

}  // namespace rip
