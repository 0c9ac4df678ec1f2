// Stems, alignment zones, and the points that follow them.
#include "core/fonts/type1/glyph_hints.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "core/devices/monitor_output.h"
#include "core/interp/dict.h"
#include "core/interp/names.h"
#include "core/interp/operands.h"

namespace rip {
namespace {

// Moves the points of a glyph so that its stems cover whole pixels. The constructor reads scales,
// usual widths and alignment zones from the font; each declared stem is then fitted at once, to a
// zone if it can be, else to the pixel grid. Points take the displacement of the stem edge they
// belong to, and that edge is remembered, so stems declared later join it. Clearing the stems
// leaves the remembered edges in place, so hints must be declared before the points they are to
// move.
constexpr int kNear = 4;  // units from a zone within which a stem still goes with it

// Values of a job's own numbers may be of any size.
int32_t whole(double value) {
  // The limit keeps the cast defined and leaves room for one addition: position plus width is at
  // most 2e9, which still fits in 32 bits.
  return static_cast<int32_t>(std::clamp(value, -1e9, 1e9));
}
double rounded(double value) {
  return std::round(value);
}

// The private values of a font. A value of the wrong type ends the reading: those after it keep
// their defaults.
class PrivateValues {
 public:
  explicit PrivateValues(const ps_object& font) {
    const ps_object* own = font.is(PsType::dict) ? dict_lookup(font, sys::Private) : nullptr;
    if (own && own->is(PsType::dict)) own_ = *own;
  }
  bool usable() const { return own_.is(PsType::dict) && sound_; }

  // Values beyond `room` are ignored. A bad element makes the count 0, so what was already written
  // to `values` doesn't count.
  int numbers(int name, double* values, int room) {
    const ps_object* array = find(name);
    if (!array) return 0;
    if (!array->is_array()) return fail();
    int count = std::min<int>(array->length, room);
    for (int i = 0; i < count; ++i) {
      if (!number(array->array[i], values[i])) return fail();
    }
    return count;
  }
  double value(int name, double standard) {
    const ps_object* object = find(name);
    double result = standard;
    if (object && !number(*object, result)) fail();
    return result;
  }
  bool flag(int name) {
    const ps_object* object = find(name);
    if (object && !object->is(PsType::boolean)) fail();
    return object && object->is(PsType::boolean) && object->integer;
  }

 private:
  // Once a value has failed, nothing is found any more; this is how all later reads fall back to
  // their defaults.
  const ps_object* find(int name) const { return usable() ? dict_lookup(own_, name) : nullptr; }
  int fail() {
    sound_ = false;
    return 0;
  }
  static bool number(const ps_object& object, double& value) {
    if (object.is(PsType::integer)) return value = object.integer, true;
    if (object.is(PsType::real)) return value = object.real, true;
    return false;
  }

  ps_object own_ = ps_null();
  bool sound_ = true;
};

}  // namespace

GlyphHints::GlyphHints(const gstate_text& font) {
  const ps_matrix& m = font.font_to_device;
  // Vertical stems have their width along x, so their scale is the length of the transformed x
  // unit; horizontal stems take that of y.
  axes_[kVertical].scale = std::hypot(m.a, m.b);
  axes_[kHorizontal].scale = std::hypot(m.c, m.d);
  for (AxisData& axis : axes_) axis.pixel = axis.scale > 0 ? 1 / axis.scale : 0;
  read_font(font);
}

// ---------------------------------------------------------------- the font

void GlyphHints::read_font(const gstate_text& font) {
  // 14 and 10 values make at most 7 and 5 zones, which just fill the 12 places of zones_.
  constexpr int kBlues = 14, kOthers = 10;
  PrivateValues values(font.glyph_font);
  double blues[kBlues], others[kOthers], family_blues[kBlues], family_others[kOthers];
  int blue_count = values.numbers(sys::BlueValues, blues, kBlues);
  int other_count = values.numbers(sys::OtherBlues, others, kOthers);
  int family_blue_count = values.numbers(sys::FamilyBlues, family_blues, kBlues);
  int family_other_count = values.numbers(sys::FamilyOtherBlues, family_others, kOthers);
  blue_scale_ = values.value(sys::BlueScale, blue_scale_);
  blue_shift_ = whole(values.value(sys::BlueShift, blue_shift_));
  blue_fuzz_ = whole(values.value(sys::BlueFuzz, blue_fuzz_));
  AxisData& rows = axes_[kHorizontal];
  AxisData& columns = axes_[kVertical];
  auto read_widths = [&](AxisData& axis, int standard, int snap) {
    axis.width_count = values.numbers(standard, axis.widths, 1);
    // A standard width of 0 is dropped, and the snap widths then start at index 0. With a standard
    // width they fill at most 1 + 12 = 13 places.
    if (axis.width_count && axis.widths[0] == 0) axis.width_count = 0;
    constexpr int kSnaps = 12;
    axis.width_count += values.numbers(snap, axis.widths + axis.width_count, kSnaps);
  };
  read_widths(rows, sys::StdHW, sys::StemSnapH);
  read_widths(columns, sys::StdVW, sys::StemSnapV);
  force_bold_ = values.flag(sys::ForceBold);
  // One value of the wrong type leaves the font without zones, as its numbers may be incomplete.
  if (!values.usable()) return;

  // Faces of one family share zones that differ by less than a pixel. An odd last value has no
  // zone.
  auto add_zones = [&](const double* own, int count, const double* family, int family_count,
                       bool others_only) {
    for (int i = 0; i + 1 < count; i += 2) {
      const double* pair = own + i;
      if (i + 1 < family_count) {
        double difference = (own[i] - own[i + 1]) - (family[i] - family[i + 1]);
        if (std::fabs(difference * rows.scale) < 1) pair = family + i;
      }
      // The first pair of BlueValues is the baseline zone, which catches the bottoms of stems; the
      // later pairs catch tops. All pairs of OtherBlues catch bottoms.
      zones_[zone_count_++] = {!others_only && i > 0, std::trunc(pair[0]), std::trunc(pair[1])};
    }
  };
  add_zones(blues, blue_count, family_blues, family_blue_count, false);
  add_zones(others, other_count, family_others, family_other_count, true);
}

// ---------------------------------------------------------------- stems

void GlyphHints::set_origin(int32_t x, int32_t y) {
  const AxisData& rows = axes_[kHorizontal];
  origin_x_ = x;
  // Rounded to a whole pixel, so that adding it to fitted heights keeps them on the grid. The x
  // origin isn't rounded; it goes into the stem positions before they are fitted.
  origin_y_ = rounded(y * rows.scale) * rows.pixel;
}

void GlyphHints::add(Axis axis, int32_t position, int32_t width) {
  if (count_ >= kStems) {
    const char* kind = axis == kHorizontal ? "HStem" : "VStem";
    // count_ grows even when the stem isn't kept. add_three relies on that to see that one of its
    // stems is missing, and loops over stems must stop at kStems.
    monitor_write_string(std::string(kind) + ": Too many hints: " + std::to_string(count_++) +
                         " >= " + std::to_string(kStems) + "\n");
    return;
  }
  int64_t low = int64_t{position} + (axis == kVertical ? origin_x_ : 0);
  // A negative width reaches down from the position: 100 with -20 becomes a stem from 80 to 100.
  if (width < 0) low += width;
  Stem& stem = stems_[count_++];
  stem = {axis, whole(static_cast<double>(low)), whole(std::fabs(static_cast<double>(width))), 0, 0,
          false};
  fit(stem);
}

// Gaps between three stems that are equal stay so. Some fonts give the hint to stems with other
// gaps, or that lie in one another; their difference stays, too.
void GlyphHints::add_three(Axis axis, const int32_t (&pairs)[6]) {
  for (int i = 0; i < 6; i += 2) add(axis, pairs[i], pairs[i + 1]);
  if (count_ > kStems) return;
  Stem* three[3] = {&stems_[count_ - 3], &stems_[count_ - 2], &stems_[count_ - 1]};
  // Only pointers are sorted. The stems keep their order of declaration, by which apply_mask finds
  // them.
  std::sort(three, three + 3, [](Stem* a, Stem* b) { return a->position < b->position; });
  double gaps[2], fitted[2];
  for (int i = 0; i < 2; ++i) {
    gaps[i] = three[i + 1]->position - (double(three[i]->position) + three[i]->width);
    fitted[i] = gaps[i] + three[i + 1]->low - three[i]->high;
  }
  // With designed gaps of 80 and 80 and fitted ones of 78 and 85, the difference is 7; the third
  // stem moves down by 7 and both gaps are 78. Its two edges move together, so its width stays.
  double difference = std::trunc(fitted[1] - std::trunc(fitted[0]) - (gaps[1] - gaps[0]));
  three[2]->low -= difference;
  three[2]->high -= difference;
}

void GlyphHints::apply_mask(uint8_t bits, int first) {
  for (int i = first; i < std::min({first + 8, count_, kStems}); ++i) {
    // The shift binds tighter than the `&`: bits 0xA0 enable stems `first` and `first` + 2 and
    // disable the other six.
    stems_[i].disabled = !(bits & 0x80 >> (i - first));
  }
}

void GlyphHints::fit(Stem& stem) {
  const AxisData& axis = axes_[stem.axis];
  // A usual width replaces the stem's own only when less than a pixel away; the first in the list
  // also at exactly one pixel. At 0.05 pixels per unit a stem of 76 takes a usual width of 84,
  // which is 4.2 pixels, rounded to 4 or 80 units: `change` is 4.
  double width = stem.width, nearest = axis.pixel;
  for (int i = 0; i < axis.width_count; ++i) {
    double distance = std::fabs(axis.widths[i] - stem.width);
    if (distance < nearest || (i == 0 && distance == nearest)) {
      nearest = distance;
      width = axis.widths[i];
    }
  }
  double least = stem.axis == kVertical && force_bold_ ? 2 : 1;
  double pixels = std::max(rounded(width * axis.scale), least);
  double change = rounded(pixels * axis.pixel - stem.width);
  if (stem.axis == kHorizontal && fit_to_zone(stem, change)) return;
  // Half of the change goes to each side before the low edge is rounded, so the stem stays near
  // its old centre. With position 100 and change 4, 98 units are 4.9 pixels, rounded to 5: low is
  // 0 and high is 4.
  stem.low = rounded((stem.position - change / 2) * axis.scale) * axis.pixel - stem.position;
  stem.high = stem.low + change;
  join_edges(stem);
}

// A match within the fuzz wins at once; one within kNear is only kept in case no better zone
// follows. In a top zone from 700 to 712, a stem 30 wide with its top at 710 matches, being 2 from
// an edge. With its top at 706 it is 6 from both edges, more than kNear, and doesn't.
const GlyphHints::Zone* GlyphHints::zone_of(double low, double high, double width) const {
  const Zone* near = nullptr;
  for (int i = 0; i < zone_count_; ++i) {
    const Zone& zone = zones_[i];
    double bottom = zone.bottom_edge, top = zone.top_edge;
    if (zone.top) {
      if (bottom - blue_fuzz_ <= high && high <= top + blue_fuzz_ && low < bottom - blue_fuzz_) {
        double edge = std::min(high - bottom, top - high);
        if (edge <= kNear && edge <= width / 3) return &zone;
      } else if (bottom - kNear <= high && high <= top + kNear && low < bottom - kNear) {
        near = &zone;
      }
    } else if (bottom - blue_fuzz_ <= low && low <= top + blue_fuzz_ && high > top + blue_fuzz_) {
      return &zone;
    } else if (bottom - kNear <= low && low <= top + kNear && high > top + kNear) {
      near = &zone;
    }
  }
  return near;
}

// Flat edges of a zone fall on the same pixel. Round ones go over it by a pixel or not at all.
bool GlyphHints::fit_to_zone(Stem& stem, double width_change) {
  const AxisData& axis = axes_[kHorizontal];
  double low = stem.position, high = low + stem.width;
  const Zone* zone = zone_of(low, high, stem.width);
  if (!zone) return false;
  double flat = zone->top ? zone->bottom_edge : zone->top_edge;
  double outwards = zone->top ? 1 : -1;
  double overshoot = zone->top ? high - flat : flat - low;
  double shift = rounded(flat * axis.scale) * axis.pixel - flat;
  if (overshoot > 0) {
    // At small scales the overshoot is taken away: with a flat edge at 700 and 0.03 pixels per
    // unit, a top at 710 comes down to 700. At 0.05 a pixel is 20 units, and the overshoot of 10
    // is widened to a full pixel, which puts the top at 720.
    if (axis.scale < blue_scale_) {
      shift -= outwards * overshoot;
    } else if (overshoot >= blue_shift_ && overshoot < axis.pixel) {
      shift += outwards * (axis.pixel - overshoot);
    }
  }
  stem.low = zone->top ? shift - width_change : shift;
  stem.high = zone->top ? shift : shift + width_change;
  return true;
}

// If one edge is known, the whole stem moves with it and keeps its fitted width. If both are, each
// goes to its own remembered place and the width follows from them.
void GlyphHints::join_edges(Stem& stem) {
  const AxisData& axis = axes_[stem.axis];
  const auto* low = axis.low_edges.find(stem.position, axis.pixel);
  const auto* high = axis.high_edges.find(stem.position + stem.width, axis.pixel);
  if (low) {
    double move = low->edge + low->displacement - (stem.position + stem.low);
    stem.low += move;
    if (!high) stem.high += move;
  }
  if (high) {
    double move = high->edge + high->displacement - (stem.position + stem.width + stem.high);
    stem.high += move;
    if (!low) stem.low += move;
  }
}

const GlyphHints::EdgeMemory::Entry* GlyphHints::EdgeMemory::find(int32_t edge,
                                                                  double pixel) const {
  constexpr double kFarthest = 11;
  // The reach is about half a pixel, but distances of 11 units or more never match: a pixel of 5
  // units gives a limit of 3, one of 20 units gives 11.
  double nearest = std::min(1 + std::trunc(pixel / 2), kFarthest);
  const Entry* found = nullptr;
  for (int i = 0; i < count; ++i) {
    double distance = std::fabs(double(entries[i].edge) - edge);
    if (distance >= nearest) continue;
    nearest = distance;
    found = &entries[i];
  }
  return found;
}

void GlyphHints::EdgeMemory::remember(int32_t edge, double displacement) {
  for (int i = 0; i < count; ++i) {
    // The first displacement of an edge stands, as points have already been moved by it.
    if (entries[i].edge == edge) return;
  }
  // When full, the edge number picks the entry to overwrite. The unsigned cast keeps the index in
  // range for negative edges.
  int place = count < kEdges ? count++ : static_cast<int>(static_cast<uint32_t>(edge) % kEdges);
  entries[place] = {edge, displacement};
}

// ---------------------------------------------------------------- points

double GlyphHints::displacement(const Stem& stem, int32_t at) {
  AxisData& axis = axes_[stem.axis];
  // The half of the stem in which the point lies decides which edge it follows. Only here are
  // edges remembered, so a stem without points leaves no trace.
  bool low = at < stem.position + stem.width / 2;
  double moved = low ? stem.low : stem.high;
  (low ? axis.low_edges : axis.high_edges)
      .remember(low ? stem.position : stem.position + stem.width, moved);
  return moved;
}

GlyphHints::Fitted GlyphHints::fitted(int32_t x, int32_t y) {
  const Stem* chosen[2] = {};
  bool inside[2] = {};
  int64_t at[2];
  constexpr int kMargin[2] = {8, 10};
  at[kHorizontal] = y;
  at[kVertical] = int64_t{x} + origin_x_;
  // For each axis the first stem that contains the point is final. Until one is found, the first
  // stem within the margin stands in. In a dot section no stem is chosen and the point only gets
  // the origin.
  for (int i = 0; i < std::min(count_, kStems) && !in_dot_; ++i) {
    const Stem& stem = stems_[i];
    if (inside[stem.axis] || stem.disabled) continue;
    int64_t from = stem.position, to = from + stem.width, p = at[stem.axis];
    inside[stem.axis] = from <= p && p <= to;
    bool near = from - kMargin[stem.axis] <= p && p <= to + kMargin[stem.axis];
    if (inside[stem.axis] || (near && !chosen[stem.axis])) chosen[stem.axis] = &stem;
  }
  Fitted point;
  double dx = 0, dy = 0;
  if (chosen[kVertical]) dx = displacement(*chosen[kVertical], whole(double(at[kVertical])));
  if (chosen[kHorizontal]) dy = displacement(*chosen[kHorizontal], y);
  point.x = double(at[kVertical]) + rounded(dx);
  point.y = y + rounded(dy + origin_y_);
  point.x_hinted = chosen[kVertical];
  return point;
}

void GlyphHints::map_point(int32_t& x, int32_t& y) {
  last_ = fitted(x, y);
  x = whole(last_.x);
  y = whole(last_.y);
}

// Tangents that were upright stay so.
void GlyphHints::map_curve(int32_t (&x)[3], int32_t (&y)[3]) {
  double pixel = axes_[kVertical].pixel;
  auto align = [pixel](Fitted& point, const Fitted& to) {
    bool close = std::fabs(point.x - to.x) < pixel;
    if (close) point.x = to.x;
    return close;
  };
  Fitted p[3];
  for (int i = 0; i < 3; ++i) p[i] = fitted(x[i], y[i]);
  if (last_.x_hinted) {
    align(p[0], last_);
    // `align` moves the point as well as testing it. The second control point prefers the end of
    // the curve and falls back on the start.
    if (!(p[2].x_hinted && align(p[1], p[2]))) align(p[1], last_);
  } else if (p[2].x_hinted && align(p[1], p[2])) {
    align(p[0], p[2]);
  }
  for (int i = 0; i < 3; ++i) {
    x[i] = whole(p[i].x);
    y[i] = whole(p[i].y);
  }
  last_ = p[2];
}

double GlyphHints::pixels(double units, bool along_x) const {
  return std::fabs(units) * axes_[along_x ? kVertical : kHorizontal].scale;
}

bool GlyphHints::flex_is_flat(int32_t x0, int32_t y0, int32_t middle_x, int32_t middle_y,
                              int32_t x1, int32_t y1, int32_t height) const {
  constexpr double kHundredths = 100;
  if (y0 == y1) {
    // With `height` 50 at 0.05 pixels per unit, a middle 8 units off is 40 hundredths of a pixel,
    // so the flex becomes a line. A flex whose ends share neither x nor y stays a curve.
    return height >= std::fabs(double(y0) - middle_y) * axes_[kHorizontal].scale * kHundredths;
  }
  if (x0 == x1) {
    return height >= std::fabs(double(x0) - middle_x) * axes_[kVertical].scale * kHundredths;
  }
  return false;
}

}  // namespace rip
