// The plug-in's questions and answers. Nothing that it hands over is trusted: a number that is
// nobody's is refused, and one refusal loses the zone.
#include <algorithm>
#include <cmath>
#include <limits>
#include <ranges>
#include <utility>
#include <vector>

#include "core/dl/display_list.h"
#include "core/separation/trapping/object_outlines.h"
#include "core/separation/trapping/zone_run.h"
#include "framework/integers.h"

namespace rip {

namespace {

// Some callbacks have no context, so none goes by it.
zone_run* run;

// The result goes through the run's check, so a failure is known to the run as well as to the
// caller. Answers are chained with &&, so that the first failure keeps the later ones from being
// worked out.
int32_t answer(bool succeeded) {
  return run->check(succeeded);
}

template <typename Place, typename Value>
int32_t answer(Place* place, Value value) {
  // A null place is a failure and nothing is written. The value is worked out before this test, so
  // whatever it reads must have been checked by the caller.
  if (place) *place = static_cast<Place>(value);
  return answer(place != nullptr);
}

// The colour of what takes no part in the zone at hand.
constexpr TrapColour kInertNumber = std::numeric_limits<TrapColour>::max();

// ---------------------------------------------------------------- memory, errors, time

void* trapcb_alloc(size_t size) {
  // Blocks belong to the memory of the run at hand, and trapcb_realloc and trapcb_free look for
  // them there. A block must not be carried over to another run.
  return run->memory.allocate(size);
}

void* trapcb_realloc(void* block, size_t size) {
  return run->memory.reallocate(block, size);
}

// What has gone wrong on this side came first, and tells more.
void trapcb_error(int32_t kind, int32_t number) {
  // A kind out of this range is ignored and does not fail the run.
  if (kind < kTrapNoMemory || kind > kTrapInternal) return;
  // This is set before the look at pending_error, so the run fails even where an earlier error is
  // kept.
  run->failed = true;
  if (pending_error != PsError::none) return;
  if (kind == kTrapNoMemory) raise_error(PsError::VMerror);
  if (kind == kTrapInterrupt) raise_error(PsError::interrupt);
  if (kind == kTrapTimeout) raise_error(PsError::timeout);
  if (kind == kTrapInternal) raise_trapping_error(number);
}

// Here 0 means to go on, unlike the other callbacks, where 0 is a failure. A timeout gives -2 and
// any other stop gives -1.
int32_t trapcb_poll() {
  if (run->check(trapping_goes_on())) return 0;
  return pending_error == PsError::timeout ? -2 : -1;
}

void fill_in_services(trap_callback_table& table) {
  table.trapcb_alloc = trapcb_alloc;
  // The text and number that come with this variant are dropped, and it shares the plain
  // allocation.
  table.trapcb_alloc_at = [](size_t size, const char*, int32_t) { return trapcb_alloc(size); };
  table.trapcb_realloc = trapcb_realloc;
  table.trapcb_realloc_at = [](void* block, size_t size, const char*, int32_t) {
    return trapcb_realloc(block, size);
  };
  table.trapcb_free = [](void* block) { run->memory.free(block); };
  table.trapcb_error = trapcb_error;
  table.trapcb_poll = trapcb_poll;
}

// ---------------------------------------------------------------- traps

int32_t trapcb_select_object(void*, TrapObject number) {
  trap_object* object = run->objects.object(number);
  if (object) run->painter.select(*object);
  // The exchange yields the old value while storing the larger one, so an object counts only when
  // it goes beyond all before it. With furthest at 7, selecting 9 counts once, and going back to 8
  // does not count.
  if (std::exchange(run->furthest, std::max(run->furthest, number)) < number) run->count_object();
  return answer(object && trapping_goes_on());
}

int32_t trapcb_newpath(void*) {
  run->painter.newpath();
  return answer(trapping_goes_on());
}

void fill_in_output(trap_callback_table& table) {
  table.trapcb_select_object = trapcb_select_object;
  // The beginning of a trap does no more than start a new path; its number is not used.
  table.trapcb_trap_begin = [](void* context, int32_t) { return trapcb_newpath(context); };
  table.trapcb_newpath = trapcb_newpath;
  table.trapcb_moveto = [](void*, double x, double y) {
    return answer(run->painter.moveto({x, y}));
  };
  table.trapcb_lineto = [](void*, double x, double y) {
    return answer(run->painter.lineto({x, y}));
  };
  table.trapcb_curveto = [](void*, double x1, double y1, double x2, double y2, double x, double y) {
    return answer(run->painter.curveto({x1, y1}, {x2, y2}, {x, y}));
  };
  table.trapcb_closepath = [](void*) { return answer(run->painter.closepath()); };
  table.trapcb_stroke = [](void*, float width) { return answer(run->painter.stroke(width)); };
  table.trapcb_fill = [](void*) { return answer(run->painter.fill(kFillNonzero)); };
  table.trapcb_eofill = [](void*) { return answer(run->painter.fill(kFillEvenOdd)); };
  table.trapcb_clip = [](void*) { return answer(run->painter.clip(kFillNonzero)); };
  table.trapcb_eoclip = [](void*) { return answer(run->painter.clip(kFillEvenOdd)); };
  table.trapcb_clipsave = [](void*) { return answer(run->painter.clipsave()); };
  table.trapcb_cliprestore = [](void*) { return answer(run->painter.cliprestore()); };
  table.trapcb_debug_mark = [](void*, int32_t kind) {
    // A mark for debugging can't be refused: the comma drops what the painter returns and the
    // answer is a success.
    return run->painter.set_debug_mark(kind), answer(true);
  };
  table.trapcb_set_trap_color = [](void*, const SpreadColor* colour) {
    // The pointer is tested first, since the painter is given what it points to.
    return answer(colour && run->painter.set_colour(*colour));
  };
}

// ---------------------------------------------------------------- objects and glyphs

int32_t answer_box(const pixel_box& box, double* x1, double* y1, double* x2, double* y2) {
  // The scale turns pixels into the plug-in's units. A pixel_box includes its last pixels, so the
  // far edges need 1 more: pixels 3 to 7 at a scale of 0.5 reach from 1.5 to 4.
  const auto [x, y] = run->scale;
  return answer(x1, box.x1 * x) && answer(y1, box.y1 * y) && answer(x2, (box.x2 + 1) * x) &&
         answer(y2, (box.y2 + 1) * y);
}

int32_t trapcb_glyph_bbox(TrapGlyph number, double* box) {
  const trap_glyph* glyph = run->objects.glyph(number);
  // Both pointers are checked on the left, because the right side reads the glyph and counts on
  // from box.
  return answer(glyph && box) && answer_box(glyph->box, box, box + 1, box + 2, box + 3);
}

int32_t trapcb_glyph_outline(TrapGlyph number, double dx, double dy) {
  trap_glyph* glyph = run->objects.glyph(number);
  // The outline is made on demand, so make_outline has to succeed before the outline is sent.
  return answer(glyph && run->objects.make_outline(*glyph) &&
                run->send_outline(glyph->outline, {dx, dy}));
}

int32_t trapcb_glyph_value(TrapGlyph number, float* size) {
  const trap_glyph* glyph = run->objects.glyph(number);
  return answer(glyph) && answer(size, glyph->size);
}

int32_t trapcb_object_set_prim(void*, TrapObject number, TrapPrimitive primitive) {
  trap_object* object = run->objects.object(number);
  if (object) object->primitive = primitive;
  // Number 0 passes even if no object has it; any other unknown number is a failure.
  return answer(object || number == 0);
}

int32_t trapcb_object_bbox(void*, TrapObject number, double* x1, double* y1, double* x2,
                           double* y2) {
  const trap_object* object = run->objects.object(number);
  return answer(object) && answer_box(object->box, x1, y1, x2, y2);
}

// The pixels within the zone's reach that have a point in common with it; false for none.
bool pixels_at(const double* box, pixel_box& pixels) {
  // The slack brings in pixels that touch the box only at an edge. A box from 10 to 20 pixels
  // begins at floor(9.999) = 9 and ends at floor(20.001) = 20.
  constexpr double kRounding = 1e-3;
  auto pixel = [](double v) { return integer_from_double<int32_t>(std::floor(v)); };
  const auto [x, y] = run->scale;
  pixels = {pixel(box[0] / x - kRounding), pixel(box[1] / y - kRounding),
            pixel(box[2] / x + kRounding), pixel(box[3] / y + kRounding)};
  return intersect(pixels, run->reach, pixels);
}

int32_t trapcb_find_object(void*, const double* box, TrapObject after, TrapPrimitive* found) {
  // NaN is refused here, before pixels_at turns the numbers into integers.
  if (!box || std::any_of(box, box + 4, [](double v) { return std::isnan(v); }))
    return answer(false);
  pixel_box pixels;
  std::span<const uint32_t> numbers;
  // A box out of reach leaves numbers empty, which ends in the answer 0 below and not in a
  // failure. Only a failed search of the tree is one.
  if (pixels_at(box, pixels) && !run->objects.tree().find(pixels, numbers)) return answer(false);
  // The search relies on numbers in rising order. It starts behind the object given, so a caller
  // can go through all hits by passing the last one's number. Objects without a primitive are
  // passed over.
  for (auto next = std::ranges::upper_bound(numbers, after); next != numbers.end(); ++next) {
    if (const TrapPrimitive primitive = run->objects.object(*next)->primitive) {
      return answer(found, primitive);
    }
  }
  return answer(found, 0);
}

// Looks down from object `from` to object `last` for the topmost one with a primitive that covers
// the point. The return value carries more than success: the density of a varied object in
// hundredths, and 100000 if a pattern was met on the way.
int32_t trapcb_object_at_point(void*, TrapObject from, TrapObject last, double x, double y,
                               TrapPrimitive* found) {
  // A null `found` is refused at the start because its old value is read further down, before the
  // answer is written.
  if (!run->objects.object(from) || !found || std::isnan(x) || std::isnan(y)) return answer(false);
  const int32_t column = device_pixel(x / run->scale.x), row = device_pixel(y / run->scale.y);
  const pixel_box pixel = {column, row, column, row};
  std::span<const uint32_t> numbers;
  if (!run->objects.tree().find(pixel, numbers)) return answer(false);
  int32_t pattern = 0;
  // Higher numbers come first, so the first object that covers the pixel is the one to report.
  for (const uint32_t number : numbers | std::views::reverse) {
    if (number > from || number < last) continue;
    trap_object& object = *run->objects.object(number);
    if (!object.primitive) {
      ShapeSample shape;  // with the gaps between the marks
      if (!object.first().state->pattern) continue;
      if (!sample_shape(object.pieces, pixel, shape)) return answer(false);
      // The sample is of a single pixel, so its first row tells whether the shape covers it. The
      // search goes on beneath the pattern, since an object without a primitive can't be the
      // answer.
      if (shape.rows.front().pixels() > 0) pattern = 100'000;
      continue;
    }
    for (const dl_member& piece : object.pieces) {
      // A background covers every pixel, so object_covers is not asked about it.
      bool covers = object.is_background();
      if (!covers && !object_covers(*piece.object, column, row, covers)) return answer(false);
      if (!covers) continue;
      float density = 0;
      // What the caller has put in `found`, less 1, is an argument to find_density, so it must be
      // set before the call.
      if (object.is_varied() && !run->objects.find_density(object, pixel, density, *found - 1))
        return answer(false);
      // With a density of 0.75 under a pattern, 75 and 100000 are added to the plain answer. A
      // caller must take these apart before it reads the density.
      return answer(found, object.primitive) + int32_t(100 * density) + pattern;
    }
  }
  return answer(found, 0);
}

int32_t trapcb_density_below(void*, TrapObject number, float* density) {
  trap_object* object = run->objects.object(number);
  // A varied object is asked for the density within its whole box, any other for the density below
  // it.
  return answer(object && density &&
                (object->is_varied() ? run->objects.find_density(*object, object->box, *density)
                                     : run->objects.find_density_below(*object, *density)));
}

int32_t trapcb_common_color(void*, TrapObject number, TrapColour* colour) {
  trap_object* picture = run->objects.object(number);
  // The common colour is read only after find_common_colour has succeeded, and only objects that
  // are varied have one to give.
  return answer(picture && picture->is_varied() && run->objects.find_common_colour(*picture)) &&
         answer(colour, picture->common_colour);
}

void fill_in_objects(trap_callback_table& table) {
  table.trapcb_glyph_bbox = trapcb_glyph_bbox;
  table.trapcb_glyph_outline = trapcb_glyph_outline;
  table.trapcb_glyph_value = trapcb_glyph_value;
  table.trapcb_object_index = [](void*, TrapObject number) {
    // This does not go through answer, so an unknown number yields 0 without failing the run.
    return run->objects.object(number) ? static_cast<int32_t>(number) : 0;
  };
  table.trapcb_object_set_prim = trapcb_object_set_prim;
  table.trapcb_find_object = trapcb_find_object;
  table.trapcb_object_bbox = trapcb_object_bbox;
  table.trapcb_object_at_point = trapcb_object_at_point;
  table.trapcb_density_below = trapcb_density_below;
  table.trapcb_common_color = trapcb_common_color;
  table.trapcb_object_color = [](void*, TrapObject number, TrapColour* colour) -> int32_t {
    const trap_object* object = run->objects.object(number);
    // Fine objects get the number that colour_of turns into the inert colour, whatever their own
    // colour is. That test comes first, so it also wins over objects that are as drawn.
    return answer(object) && answer(colour, object->is_fine             ? kInertNumber
                                            : run->is_as_drawn(*object) ? object->common_colour
                                                                        : object->colour);
  };
}

// ---------------------------------------------------------------- inks

template <typename Place, typename Question>
int32_t answer_about_ink(int32_t separation, Place* place, Question&& question) {
  const std::vector<trap_ink>& inks = run->objects.inks();
  // The range is checked before the question is put, so the questions may use the separation as an
  // index without a test of their own.
  return answer(separation >= 0 && separation < std::ssize(inks)) &&
         answer(place, question(inks[size_t(separation)]));
}

trap_settings::OfColorant details_of(const trap_ink& ink) {
  const auto found = run->settings.colorants.find(ink.name);
  // A colorant without settings of its own gets an empty record, whose missing values make the
  // callers fall back on those of the whole zone's record.
  return found == run->settings.colorants.end() ? trap_settings::OfColorant() : found->second;
}

bool is_black(const trap_ink& ink, float tint) {
  return ink.is_black(tint, run->settings.record);
}

void fill_in_inks(trap_callback_table& table) {
  using Ink = const trap_ink&;
  table.trapcb_separation_count = [](void*, int32_t* count) {
    return answer(count, run->objects.inks().size());
  };
  table.trapcb_tint_density = [](void*, int32_t i, float tint, float* density) {
    return answer_about_ink(i, density, [&](Ink ink) { return ink.density_of(tint); });
  };
  table.trapcb_density_tint = [](void*, int32_t i, float density, float* tint) {
    return answer_about_ink(i, tint, [&](Ink ink) { return ink.tint_of(density); });
  };
  table.trapcb_tint_is_black = [](void*, int32_t i, float tint, int32_t* flag) {
    return answer_about_ink(i, flag, [&](Ink ink) { return is_black(ink, tint); });
  };
  table.trapcb_separation_step_limit = [](void*, int32_t i, float* limit) {
    return answer_about_ink(i, limit, [](Ink ink) {
      return details_of(ink).step_limit.value_or(run->settings.record.step_limit);
    });
  };
  table.trapcb_separation_color_scaling = [](void*, int32_t i, float* scaling) {
    return answer_about_ink(i, scaling, [](Ink ink) {
      return details_of(ink).color_scaling.value_or(run->settings.record.trap_color_scaling);
    });
  };
}

// ---------------------------------------------------------------- colours

// That of images and vignettes.
constexpr trap_colour kNullColour = {{}, kNoDensity, false, false};
// It has no tints, so find_ink finds nothing in it. This is why has_black and is_white look at
// `inert` first.
constexpr trap_colour kInertColour = {{}, 0, false, true};

// The null colour is told from others by its address, so callers must pass on this pointer or a
// reference to it, never a copy.
const trap_colour* colour_of(TrapColour number) {
  if (number == kInertNumber) return &kInertColour;
  return number ? run->objects.colour(number) : &kNullColour;
}

// The first separation of the colour that passes the test, or -1.
template <typename Test>
int32_t find_ink(const trap_colour& colour, Test&& test) {
  // Tints and inks go by the same index, so a colour may not have more tints than there are inks.
  for (size_t i = 0; i < colour.tints.size(); ++i) {
    if (test(run->objects.inks()[i], colour.tints[i])) return static_cast<int32_t>(i);
  }
  return -1;
}

bool has_black(const trap_colour& colour) {
  return colour.inert || find_ink(colour, is_black) >= 0;
}

bool is_white(const trap_colour& colour) {
  // The null colour is never white, since its density says nothing about what an image has in it.
  return colour.inert ||
         (&colour != &kNullColour && colour.density < run->settings.record.white_density_limit);
}

bool has_opaque(const trap_colour& colour) {
  // The null colour has no tints to test, so a single opaque ink among all the inks is enough.
  if (&colour == &kNullColour)
    return std::ranges::any_of(run->objects.inks(), &trap_ink::is_opaque);
  return find_ink(colour, [](auto& ink, float tint) { return ink.covers(tint); }) >= 0;
}

// Tints of such inks hide no trap, but on the edges of others they are seen.
bool lacks_opaque(const trap_colour& colour) {
  // A tint of 0.04 of an opaque ink is still taken as none, while one of 0.06 counts. Except for
  // the null colour, this is therefore not simply the opposite of has_opaque, which asks whether
  // the tint covers.
  constexpr float kTrace = 0.05f;
  if (&colour == &kNullColour) return !has_opaque(colour);
  return find_ink(colour, [](auto& ink, float tint) { return tint > kTrace && ink.is_opaque(); }) <
         0;
}

bool has_nontransparent(const trap_colour& colour) {
  return find_ink(colour,
                  [](auto& ink, float tint) { return tint > 0 && !ink.is_transparent(); }) >= 0;
}

bool only_transparent(const trap_colour& colour) {
  // Colours without tints would pass the search, so the null and inert ones are ruled out first. A
  // tint of 0 counts here, unlike in has_nontransparent: an ink that is present but leaves no
  // colour still matters.
  return &colour != &kNullColour && !colour.inert && find_ink(colour, [](auto& ink, float tint) {
                                                       return tint >= 0 && !ink.is_transparent();
                                                     }) < 0;
}

template <auto kQuestion, typename Place>
int32_t about_colour(void*, TrapColour number, Place* place) {
  const trap_colour* colour = colour_of(number);
  // std::invoke lets the question be either a function or a member of trap_colour, such as its
  // density.
  return answer(colour) && answer(place, std::invoke(kQuestion, *colour));
}

// Any answer above 0 is a success, so it can tell what the flag has no room for.
int32_t trapcb_color_knocks_out(void*, TrapColour number, int32_t* flag) {
  constexpr int32_t kSparesLayers = 1, kIsJoined = 2, kOnlySpotInks = 4, kMerges = 8, kHasRim = 16,
                    kIsOfPicture = 32;
  const trap_colour* colour = colour_of(number);
  if (!colour || !answer(flag, colour->overprints)) return answer(false);
  const auto is_process = [](auto& ink, float tint) { return tint > 0 && ink.process; };
  // The flags are powers of two added to 1, so a caller subtracts 1 to read them. A colour with a
  // process ink that merges and has a rim, on plates that are not joined, gives 1 + 8 + 16 = 25. A
  // colour without tints counts as one of only spot inks.
  return 1 + kSparesLayers * colour->spares_layers + kIsJoined * dl_page.has_joined_plates +
         kOnlySpotInks * (find_ink(*colour, is_process) < 0) + kMerges * colour->merges +
         kHasRim * colour->has_rim + kIsOfPicture * colour->is_of_picture;
}

int32_t trapcb_colors_equal(void*, TrapColour one, TrapColour other, int32_t* flag) {
  const trap_colour *a = colour_of(one), *b = colour_of(other);
  return answer(a && b) &&
         answer(flag, a->overprints == b->overprints && std::ranges::equal(a->tints, b->tints));
}

// Two black inks, such as those of texts in two languages, don't make each other richer.
int32_t trapcb_color_is_super_black(void*, TrapColour number, int32_t* flag, int32_t* black) {
  const trap_colour* colour = colour_of(number);
  const auto is_other = [](auto& ink, float tint) { return tint > 0 && !is_black(ink, tint); };
  // The index of the black ink is written first, as the flag is derived from it; a null `black`
  // ends the chain before it is read. Without a black ink the index is -1 and the flag 0.
  return answer(colour) && answer(black, find_ink(*colour, is_black)) &&
         answer(flag, *black >= 0 && find_ink(*colour, is_other) >= 0);
}

int32_t trapcb_color_value(void*, TrapColour number, int32_t separation, float* tint,
                           int32_t* present) {
  const trap_colour* colour = colour_of(number);
  auto value = [&](const trap_ink&) {
    // Colours without tints, such as the null one, report each ink as absent. The index is good
    // because answer_about_ink checks the separation before it calls this.
    return colour->tints.empty() ? SpreadColor::kAbsent : colour->tints[size_t(separation)];
  };
  // The tint is read back for `present`, so it must have been written by then. A tint of 0 is
  // present, a negative one is not.
  return answer(colour) && answer_about_ink(separation, tint, value) && answer(present, *tint >= 0);
}

void fill_in_colours(trap_callback_table& table) {
  table.trapcb_color_is_black = about_colour<has_black>;
  table.trapcb_color_is_white = about_colour<is_white>;
  table.trapcb_color_density = about_colour<&trap_colour::density>;
  table.trapcb_colors_equal = trapcb_colors_equal;
  table.trapcb_color_lacks_opaque = about_colour<lacks_opaque>;
  table.trapcb_color_has_nontransparent = about_colour<has_nontransparent>;
  table.trapcb_color_knocks_out = trapcb_color_knocks_out;
  table.trapcb_color_has_opaque = about_colour<has_opaque>;
  table.trapcb_color_only_transparent = about_colour<only_transparent>;
  table.trapcb_color_is_super_black = trapcb_color_is_super_black;
  table.trapcb_color_value = trapcb_color_value;
}

}  // namespace

// There is one run for all callbacks, and they use it without a test for null. This object and its
// zone_run must therefore outlive every call, and a second object at the same time would take over
// the first one's callbacks.
TrapCallbacks::TrapCallbacks(zone_run& of) {
  run = &of;
}

TrapCallbacks::~TrapCallbacks() {
  run = nullptr;
}

const trap_callback_table& TrapCallbacks::table() {
  // The table is built once, at the first call, and serves every zone, because its functions find
  // the zone through `run`. Entries that none of the fill_in functions sets stay null.
  static const trap_callback_table kTable = [] {
    trap_callback_table table = {};
    fill_in_services(table);
    fill_in_output(table);
    fill_in_objects(table);
    fill_in_inks(table);
    fill_in_colours(table);
    return table;
  }();
  return kTable;
}

}  // namespace rip
