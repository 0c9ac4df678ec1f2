// Finding what shows beside specks, and printing the lighter of the two under the darker.
#include "core/separation/trapping/fine_stencils.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <limits>
#include <unordered_set>
#include <vector>

#include "core/geometry/bit_rows.h"
#include "core/geometry/vectors.h"
#include "core/graphics/page_frame.h"
#include "core/images/image_record.h"
#include "core/render/run_form.h"
#include "core/separation/trapping/engravings.h"
#include "core/separation/trapping/line_crossings.h"
#include "core/separation/trapping/object_outlines.h"
#include "core/separation/trapping/stroke_count.h"

namespace rip {

namespace {

// ---------------------------------------------------------------- pixels

// The ellipse that a trap fills around a pixel.
class Reach {
 public:
  Reach(double x, double y) : x_(whole(x)), y_(whole(y)) {}
  int32_t rows() const { return int32_t(y_); }
  // How many pixels to either side, so many rows away.
  int32_t columns(int32_t row = 0) const {
    constexpr double kHalfPixel = 0.5;
    const double down = row / (y_ + kHalfPixel);
    return int32_t((x_ + kHalfPixel) * std::sqrt(1 - down * down));
  }

 private:
  static double whole(double width) { return std::clamp(std::round(width), 1.0, 1000.0); }

  double x_, y_;
};

const Reach kPixel(1, 1);

// How far the traps of drawn artwork go; thin artwork has narrow ones.
Reach reach_of(const trap_object& object, bool black, const trap_param_record& record) {
  const dl_object& first = object.first();
  float width = black ? record.black_width : record.trap_width;
  if (first.trap_role == TrapRole::stroke) {
    width = std::min(width, first.trap_size * record.trap_width_ratio_limit);
  } else if (first.trap_role == TrapRole::text && first.trap_size < record.small_text_threshold) {
    width = std::min(width, record.small_text_trap_width);
  }
  return {width * page_frame.resolution_x / 72, width * page_frame.resolution_y / 72};
}

// A part of the page, one bit a pixel.
class Pixels {
 public:
  [[nodiscard]] bool clear(const pixel_box& box) {
    box_ = {box.x1 & ~31, box.y1, box.x2 | 31, box.y2};
    words_ = size_t(box_.x2 - box_.x1 + 1) / 32;
    if (!bits_.resize(size_t(box.y2 - box.y1 + 1) * words_)) return false;
    std::ranges::fill(bits_, 0);
    return true;
  }
  // Whole words wide.
  const pixel_box& box() const { return box_; }
  std::span<uint32_t> row(int32_t y) { return {&bits_[size_t(y - box_.y1) * words_], words_}; }
  // What a row has from the word on that holds this column.
  uint32_t* at(int32_t x, int32_t y) { return row(y).data() + (x - box_.x1) / 32; }

 private:
  pixel_box box_ = kNoPixels;
  size_t words_ = 0;
  GrowingArray<uint32_t, 1> bits_;
};

// One pixel further to either side.
void add_neighbours(std::span<const uint32_t> row, std::span<uint32_t> to) {
  const size_t last = row.size() - 1;
  const auto widened = [](uint32_t before, uint32_t word, uint32_t after) {
    return word | word >> 1 | before << 31 | word << 1 | after >> 31;
  };
  for (size_t i = 1; i < last; ++i) to[i] = widened(row[i - 1], row[i], row[i + 1]);
  to[0] = widened(0, row[0], last > 0 ? row[1] : 0);
  if (last > 0) to[last] = widened(row[last - 1], row[last], 0);
}

// Both have the same columns.
bool add_what_is_near(Pixels& pixels, const Reach& reach, Pixels& to) {
  GrowingArray<uint32_t, 256> rows[2];
  for (auto& row : rows) {
    if (!row.resize(pixels.row(pixels.box().y1).size())) return false;
  }
  std::span<uint32_t> row = rows[0], next = rows[1];
  const auto add_row = [&](int32_t y) {
    if (y < to.box().y1 || y > to.box().y2) return;
    std::ranges::transform(row, to.row(y), to.row(y).begin(), std::bit_or());
  };
  // The samples of a large picture have many rows, all alike.
  for (int32_t y = pixels.box().y1, last; y <= pixels.box().y2; y = last + 1) {
    last = y;
    while (last < pixels.box().y2 && std::ranges::equal(pixels.row(y), pixels.row(last + 1))) {
      ++last;
    }
    if (std::ranges::none_of(pixels.row(y), std::identity())) continue;
    std::ranges::copy(pixels.row(y), row.begin());
    int32_t columns = 0;
    for (int32_t away = reach.rows(); away >= 0; --away) {
      for (; columns < reach.columns(away); ++columns) {
        add_neighbours(row, next);
        std::swap(row, next);
      }
      if (away > 0) {
        add_row(y - away);
        add_row(last + away);
      }
    }
    for (; y <= last; ++y) add_row(y);
  }
  return true;
}

// ---------------------------------------------------------------- wide parts

// What a row has from a column on.
uint32_t word_from(std::span<const uint32_t> row, int64_t column) {
  const auto word = [&](int64_t i) { return i >= 0 && i < std::ssize(row) ? row[size_t(i)] : 0; };
  const int64_t first = column >> 5;
  const auto bits = uint32_t(column & 31);
  return bits == 0 ? word(first) : word(first) << bits | word(first + 1) >> (32 - bits);
}

// Calls `step(size)` so that steps from places that the ones before have reached cover a length.
template <typename Step>
void by_steps(int32_t length, Step&& step) {
  for (int32_t covered = 1, size; covered < length; covered += size) {
    size = std::min(covered, length - covered);
    step(size);
  }
}

// What no rectangle of that size within them covers.
void clear_narrow(Pixels& pixels, int32_t width, int32_t height) {
  const int32_t first = pixels.box().y1, last = pixels.box().y2;
  const auto combine = [&](int32_t y, int32_t other, auto how) {
    if (other < first || other > last) {
      if (how(1u, 0u) == 0) std::ranges::fill(pixels.row(y), 0);
    } else {
      std::ranges::transform(pixels.row(y), pixels.row(other), pixels.row(y).begin(), how);
    }
  };
  for (int32_t y = first; y <= last; ++y) {
    const std::span row = pixels.row(y);
    by_steps(width, [&](int32_t step) {
      for (size_t i = 0; i < row.size(); ++i) row[i] &= word_from(row, int64_t(32 * i) + step);
    });
  }
  by_steps(height, [&](int32_t step) {
    for (int32_t y = first; y <= last; ++y) combine(y, y + step, std::bit_and<uint32_t>());
  });
  by_steps(height, [&](int32_t step) {
    for (int32_t y = last; y >= first; --y) combine(y, y - step, std::bit_or<uint32_t>());
  });
  for (int32_t y = first; y <= last; ++y) {
    const std::span row = pixels.row(y);
    by_steps(width, [&](int32_t step) {
      for (size_t i = row.size(); i-- > 0;) row[i] |= word_from(row, int64_t(32 * i) - step);
    });
  }
}

// ---------------------------------------------------------------- traps

// Nothing is seen under it but opaque inks, which may be printed later.
bool is_solid_black(const trap_colour& colour, const zone_run& run) {
  const std::vector<trap_ink>& inks = run.objects.inks();
  bool black = false;
  for (size_t i = 0; i < inks.size(); ++i) {
    if (colour.tints[i] > 0 && inks[i].is_opaque()) return false;
    black |= inks[i].is_black(colour.tints[i], run.settings.record);
  }
  return black;
}

// Its other inks stay back from its edge.
bool is_rich_black(const trap_colour& colour, const zone_run& run) {
  return run.settings.record.auto_choke_super_black && is_solid_black(colour, run) &&
         std::ranges::count_if(colour.tints, [](float tint) { return tint > 0; }) > 1;
}

// Or on anything else that has no one colour.
bool lies_on_picture(zone_run& run, const trap_object& object, bool& on_picture) {
  std::span<const uint32_t> found;
  if (!run.objects.tree().find(object.box, found)) return false;
  on_picture = std::ranges::any_of(found, [&](uint32_t number) {
    return number < run.objects.number_of(object) && run.objects.object(number)->is_varied();
  });
  return true;
}

bool is_made_of_pixels(const dl_object& object) {
  if (object.kind == DlKind::forms) return !form_of(object).form->outline;
  if (object.kind != DlKind::image) return object.kind == DlKind::stencil;
  const image_dl_record& record = *static_cast<const dl_image&>(object).record;
  return record.mask || record.expander.transparent;
}

template <typename Bits>
bool change_pixels(const trap_object& object, Pixels& pixels) {
  const pixel_box& box = pixels.box();
  return std::ranges::all_of(object.pieces, [&](const dl_member& piece) {
    pixel_box both;
    return !intersect(piece.bounds, box, both) ||
           for_runs_of_object(*piece.object, both, [&](int32_t y, int32_t x1, int32_t x2) {
             change_bits<Bits>(pixels.row(y).data(), x1 - box.x1, x2 - box.x1);
           });
  });
}

// Many drivers send a picture in strips, and where these meet is no edge.
bool is_strip_of(const trap_object& stencil, const trap_object& other) {
  return &other == &stencil || (other.colour == stencil.colour && is_made_of_pixels(other.first()));
}

// What becomes of pictures at the edges of an engraving's lines.
enum class AtPictures { nothing, go_on_under, are_spread_over };

// Where both the specks and the gaps are wide enough for more than their usual growth, as round the
// bold name beside a drawing.
struct WideParts {
  Reach growth = kPixel;
  Pixels specks, gaps;
};

class SpeckTraps {
 public:
  // `growth` is for specks and for the gaps between them: the lighter of the two would fill the
  // other, which shows on all but black. Of a tone only the wide parts have traps, such as
  // lettering beside a photograph, or it would have another colour.
  SpeckTraps(zone_run& run, trap_object& stencil, Reach reach, Reach growth, AtPictures at_pictures,
             double dot_width)
      : run_(run),
        stencil_(stencil),
        reach_(reach),
        growth_(growth),
        colour_(*run.objects.colour(stencil.colour)),
        at_pictures_(at_pictures),
        dot_width_(dot_width) {}

  bool make() {
    if (colour_.inert || (only_adds_ && !is_rich_black(colour_, run_))) return true;
    if (!only_adds_ && (goes_on_under() || is_solid_black(colour_, run_))) {
      if (!lies_on_picture(run_, stencil_, on_picture_)) return false;
      if (on_picture_) {
        const bool only_edges = goes_on_under() || is_made_of_pixels(stencil_.first());
        return overprint() &&
               (!only_edges || for_strips([&] { return knock_out_inside() && trap_strip(); }));
      }
    }
    return for_strips([&] { return trap_strip(); });
  }

 private:
  pixel_box around(const pixel_box& box) const {
    return {box.x1 - reach_.columns(), box.y1 - reach_.rows(), box.x2 + reach_.columns(),
            box.y2 + reach_.rows()};
  }

  template <typename Action>
  bool for_strips(Action&& action) {
    constexpr int32_t kRows = 256;
    if (!intersect(around(stencil_.box), run_.reach, box_)) return true;
    for (strip_ = box_; strip_.y1 <= box_.y2; strip_.y1 += kRows) {
      strip_.y2 = std::min(strip_.y1 + kRows - 1, box_.y2);
      if (!action()) return false;
    }
    return true;
  }

  bool is_above(uint32_t number) const { return number > run_.objects.number_of(stencil_); }
  bool is_tone() const { return dot_width_ > 0; }
  bool goes_on_under() const { return at_pictures_ == AtPictures::go_on_under; }

  // Whatever lies below goes on under the specks, but for opaque inks.
  bool overprint() {
    std::vector<float> tints(colour_.tints.begin(), colour_.tints.end());
    const bool only_black = is_rich_black(colour_, run_) && is_made_of_pixels(stencil_.first());
    for (size_t i = 0; i < tints.size(); ++i) {
      const trap_ink& ink = run_.objects.inks()[i];
      const bool is_black = ink.is_black(tints[i], run_.settings.record);
      if (ink.is_opaque()) {
        tints[i] = std::max(tints[i], 0.0f);
      } else if (tints[i] == 0 || (only_black && !is_black)) {
        tints[i] = SpreadColor::kAbsent;
      }
    }
    run_.painter.select(stencil_);
    run_.painter.set_colour(tints,
                            goes_on_under() ? SpreadColor::kOnlyAdds : SpreadColor::kLeavesAbsent);
    return run_.painter.replace_selected() && run_.painter.paint_selected();
  }

  // A picture would be seen through a large black.
  bool knock_out_inside() {
    pixel_box near;
    intersect(around(strip_), box_, near);
    std::span<const uint32_t> found;
    if (!run_.objects.tree().find(near, found) || !specks_.clear(near) || !gaps_.clear(near)) {
      return false;
    }
    for (uint32_t number : found) {
      const trap_object& object = *run_.objects.object(number);
      if (is_strip_of(stencil_, object) && !change_specks<SetBits>(object)) return false;
    }
    for (int32_t y = near.y1; y <= near.y2; ++y) {
      std::ranges::transform(specks_.row(y), gaps_.row(y).begin(), std::bit_not());
    }
    if (!trap_.clear(near) || !add_what_is_near(gaps_, goes_on_under() ? growth_ : reach_, trap_) ||
        !specks_.clear(near) || !change_specks<SetBits>(stencil_)) {
      return false;
    }
    uint32_t inside = 0;
    for (int32_t y = strip_.y1; y <= strip_.y2; ++y) {
      const std::span row = trap_.row(y);
      std::ranges::transform(specks_.row(y), row, row.begin(),
                             [](uint32_t specks, uint32_t edge) { return specks & ~edge; });
      for (uint32_t pixels : row) inside |= pixels;
    }
    run_.painter.select(stencil_);
    run_.painter.set_colour(colour_.tints, SpreadColor::kReplaces);
    return inside == 0 || paint(trap_);
  }

  // The gaps beyond the strip matter as far as their traps come into it, and so do the specks
  // around these.
  bool trap_strip() {
    pixel_box near, around_near;
    intersect(around(strip_), box_, near);
    intersect(around(near), box_, around_near);
    if (!find_wide_parts(near)) return false;
    std::span<const uint32_t> found;
    if (!run_.objects.tree().find(around_near, found) || !specks_.clear(around_near) ||
        !change_specks<SetBits>(stencil_)) {
      return false;
    }
    for (uint32_t number : found) {
      const trap_object& object = *run_.objects.object(number);
      if (is_above(number) && hides(object) && !change_specks<ClearBits>(object)) return false;
    }
    if (!near_.clear(near) || !add_what_is_near(specks_, reach_, near_) || !grown_.clear(near) ||
        (!is_tone() && !add_what_is_near(specks_, growth_, grown_)) ||
        !std::ranges::all_of(
            wider(),
            [&](WideParts& part) { return add_trap(part.specks, part, part.gaps, grown_); }) ||
        !gaps_.clear(near)) {
      return false;
    }
    unseen_ = 0;
    for (int32_t y = near.y1; y <= near.y2; ++y) {
      const std::span gaps = gaps_.row(y), specks = specks_.row(y), beside = near_.row(y);
      for (size_t i = 0; i < gaps.size(); ++i) {
        gaps[i] = ~specks[i];
        unseen_ += std::popcount(beside[i] &= ~specks[i]);
      }
    }
    constexpr size_t kPaper = 1;
    for (; unseen_ > 0 && found.size() > kPaper; found = found.first(found.size() - 1)) {
      if (on_picture_ && !is_above(found.back())) return true;
      trap_object& other = *run_.objects.object(found.back());
      if (&other == &stencil_ || (is_above(found.back()) && !hides(other))) continue;
      if (!trap_with(other, near)) return false;
    }
    if (unseen_ == 0 || !is_rich_black(colour_, run_)) return true;  // paper needs no other trap
    run_.painter.select(stencil_);
    set_trap_under(colour_, std::vector<float>(colour_.tints.size()));
    return trap_in_specks(gaps_, reach_);
  }

  // Of specks and gaps that have such a trap. A slanted line holds smaller squares than its width,
  // and the dots of a halftone grow until they meet.
  int32_t width_for(int32_t trap) const {
    constexpr double kSquare = 0.75, kLargestDot = 3;
    const double ratio = std::max(run_.settings.record.trap_width_ratio_limit, 0.1f);
    return std::max({int32_t(kSquare * trap / ratio), trap, int32_t(kLargestDot * dot_width_)});
  }

  std::span<WideParts> wider() { return std::span(wide_parts_).first(wide_count_); }

  bool find_wide_parts(const pixel_box& near) {
    wide_count_ = 0;
    if (growth_.columns() >= reach_.columns() || is_solid_black(colour_, run_)) return true;
    // Beyond them there is nothing but gaps.
    const int32_t widest = width_for(reach_.columns()), highest = width_for(reach_.rows());
    const pixel_box all = {near.x1 - widest, near.y1 - highest, near.x2 + widest,
                           near.y2 + highest};
    std::span<const uint32_t> found;
    if (!run_.objects.tree().find(all, found) || !whole_.clear(all)) return false;
    for (uint32_t number : found) {
      const trap_object& object = *run_.objects.object(number);
      const bool is_strip = is_strip_of(stencil_, object);
      if (is_strip
              ? !change_pixels<SetBits>(object, whole_)
              : is_above(number) && hides(object) && !change_pixels<ClearBits>(object, whole_)) {
        return false;
      }
    }
    for (const double share : {0.25, 0.5, 0.75, 1.0}) {
      const Reach growth(share * reach_.columns(), share * reach_.rows());
      if (growth.columns() <= growth_.columns()) continue;
      WideParts& part = wide_parts_[wide_count_];
      part.growth = growth;
      const int32_t width = width_for(growth.columns()), height = width_for(growth.rows());
      const auto find = [&](Pixels& parts, uint32_t inverted) {
        if (!wide_.clear(all) || !parts.clear(near)) return false;
        for (int32_t y = all.y1; y <= all.y2; ++y) {
          std::ranges::transform(whole_.row(y), wide_.row(y).begin(),
                                 [&](uint32_t word) { return word ^ inverted; });
        }
        clear_narrow(wide_, width, height);
        for (int32_t y = near.y1; y <= near.y2; ++y) {
          const std::span row = parts.row(y);
          std::copy_n(wide_.at(parts.box().x1, y), row.size(), row.begin());
        }
        return true;
      };
      if (!find(part.specks, 0)) return false;
      uint32_t any = 0;
      for (int32_t y = near.y1; y <= near.y2; ++y) {
        for (uint32_t word : part.specks.row(y)) any |= word;
      }
      if (any == 0) return true;
      if (!find(part.gaps, ~0u)) return false;
      ++wide_count_;
    }
    return true;
  }

  // Of what is there, into these.
  bool add_trap(Pixels& of, const WideParts& part, Pixels& in, Pixels& to) {
    if (!wide_.clear(of.box()) || !add_what_is_near(of, part.growth, wide_)) return false;
    keep(wide_, in);
    for (int32_t y = to.box().y1; y <= to.box().y2; ++y)
      std::ranges::transform(to.row(y), wide_.row(y), to.row(y).begin(), std::bit_or());
    return true;
  }

  bool hides(const trap_object& object) const {
    const trap_colour* colour = run_.objects.colour(object.colour);
    return colour ? !colour->leaves_inks() : !object.is_veil;
  }

  template <typename Bits>
  bool change_specks(const trap_object& object) {
    return change_pixels<Bits>(object, specks_);
  }

  // The inks that go on under another object lie on that, so it must not cover them.
  bool trap_with(trap_object& other, const pixel_box& near) {
    const trap_colour* colour = run_.objects.colour(other.colour);
    // Nothing is seen under an opaque ink.
    const bool is_opaque = has_opaque(colour_);
    const bool in_specks =
        colour &&
        (is_opaque != has_opaque(*colour) ? is_opaque : colour->density <= colour_.density);
    // What grows into an opaque ink is seen: black would close gold lettering.
    const bool eats_opaque = colour && is_opaque != has_opaque(*colour) &&
                             (in_specks ? *colour : colour_).is_as_dark_as_black();
    const bool keeps_tone = is_tone() && !is_above(run_.objects.number_of(other)) &&
                            !(colour && is_solid_black(*colour, run_));
    const bool trapped =
        !eats_opaque &&
        (colour ? !colour->inert &&
                      (in_specks ? set_trap(*colour, colour_) : set_trap(colour_, *colour))
                : at_pictures_ == AtPictures::are_spread_over && set_trap_over_picture());
    run_.painter.select(in_specks || !is_above(run_.objects.number_of(other)) ? stencil_ : other);
    Pixels& beside = trapped && colour && is_solid_black(*colour, run_) ? near_ : grown_;
    const Reach reach = reach_under_specks(other);
    return std::ranges::all_of(other.pieces, [&](const dl_member& piece) {
      pixel_box box;
      if (!intersect(piece.bounds, near, box)) return true;
      bool shows;
      if (!find_shown(*piece.object, box, shows)) return false;
      if (!shows || !trapped) return true;
      if (!in_specks) return trap_beside_specks(beside);
      const bool is_below = !is_above(run_.objects.number_of(other));
      return trap_in_specks(shown_, reach, is_below ? wider() : std::span<WideParts>(), keeps_tone);
    });
  }

  // On all but black, drawn artwork grows as on a drawn panel. What else is as fine as the specks
  // has traps of its own with them.
  Reach reach_under_specks(const trap_object& other) const {
    if (is_solid_black(colour_, run_)) return reach_;
    if (!is_above(run_.objects.number_of(other))) return growth_;
    return is_made_of_pixels(other.first()) ? kPixel : reach_of(other, false, run_.settings.record);
  }

  bool has_opaque(const trap_colour& colour) const {
    const std::vector<trap_ink>& inks = run_.objects.inks();
    return std::ranges::any_of(inks, [&](const trap_ink& ink) {
      return ink.covers(colour.tints[size_t(&ink - inks.data())]);
    });
  }

  // False where they need none: each must have more than the other of some ink. An opaque one would
  // close small gaps.
  bool set_trap(const trap_colour& lighter, const trap_colour& darker) {
    std::vector<float> own(lighter.tints.size()), added(own.size(), SpreadColor::kAbsent);
    bool lighter_has_more = false, darker_has_more = false;
    for (size_t i = 0; i < own.size(); ++i) {
      const float dark = std::max(darker.tints[i], 0.0f);
      own[i] = std::max(lighter.tints[i], 0.0f);
      if (own[i] > dark && run_.objects.inks()[i].is_opaque()) return false;
      if (own[i] > dark) added[i] = own[i];
      (own[i] > dark ? lighter_has_more : darker_has_more) |= own[i] != dark;
    }
    if (is_rich_black(darker, run_) && !is_solid_black(lighter, run_)) {
      set_trap_under(darker, own);
      return true;
    }
    // Of an ink that the darker one leaves alone there may be more below.
    run_.painter.set_colour(
        added, darker.leaves_inks() ? SpreadColor::kOnlyAdds : SpreadColor::kLeavesAbsent);
    return lighter_has_more && darker_has_more && !only_adds_;
  }

  bool set_trap_over_picture() {
    std::vector<float> tints(colour_.tints.begin(), colour_.tints.end());
    std::ranges::replace(tints, 0, SpreadColor::kAbsent);
    run_.painter.set_colour(tints, SpreadColor::kOnlyAdds);
    return true;
  }

  // What lies beside it goes on under its black.
  void set_trap_under(const trap_colour& rich_black, std::vector<float> tints) {
    for (size_t i = 0; i < tints.size(); ++i) {
      const float tint = rich_black.tints[i];
      if (run_.objects.inks()[i].is_black(tint, run_.settings.record)) tints[i] = tint;
    }
    run_.painter.set_colour(tints, SpreadColor::kReplaces);
  }

  // In the gaps that nothing above it has hidden. It `shows` where these are near.
  bool find_shown(const dl_object& object, const pixel_box& box, bool& shows) {
    pixel_box wide;
    intersect(around(box), gaps_.box(), wide);
    shows = false;
    return shown_.clear(wide) &&
           for_runs_of_object(object, box, [&](int32_t y, int32_t x1, int32_t x2) {
             uint32_t* gaps = gaps_.at(shown_.box().x1, y);
             const uint32_t* near = near_.at(shown_.box().x1, y);
             uint32_t* shown = shown_.row(y).data();
             for_words(x1 - shown_.box().x1, x2 - shown_.box().x1, [&](int32_t i, uint32_t mask) {
               const uint32_t found = gaps[i] & mask;
               shown[i] |= found;
               gaps[i] &= ~mask;
               unseen_ -= std::popcount(found & near[i]);
               shows = shows || (found & near[i]);
             });
           });
  }

  bool trap_in_specks(Pixels& beside, const Reach& reach, std::span<WideParts> wider = {},
                      bool only_in_wider = false) {
    if (!trap_.clear(beside.box()) || (!only_in_wider && !add_what_is_near(beside, reach, trap_))) {
      return false;
    }
    for (WideParts& part : wider) {
      keep(beside, part.gaps);
      if (!add_trap(beside, part, part.specks, trap_)) return false;
    }
    keep(trap_, specks_);
    return paint(trap_);
  }

  bool trap_beside_specks(Pixels& beside) {
    keep(shown_, beside);
    return paint(shown_);
  }

  void keep(Pixels& pixels, Pixels& in) {
    for (int32_t y = pixels.box().y1; y <= pixels.box().y2; ++y) {
      const std::span row = pixels.row(y);
      std::ranges::transform(row, std::span(in.at(pixels.box().x1, y), row.size()), row.begin(),
                             std::bit_and());
    }
  }

  bool paint(Pixels& pixels) {
    pixel_box box;
    if (!intersect(pixels.box(), strip_, box)) return true;
    mm_pool* pool = run_.store.pool();
    const int32_t left = pixels.box().x1;
    bitmap_form* form = form_alloc(pool, box.x2 - left + 1, box.y2 - box.y1 + 1);
    if (!form) return false;
    for (int32_t y = box.y1; y <= box.y2; ++y) {
      std::ranges::copy(pixels.row(y), reinterpret_cast<uint32_t*>(form->row(y - box.y1)));
    }
    if (bitmap_form* small = form_compress(pool, *form, form->size / 4)) {
      form_free(pool, form);
      form = small;
    }
    return run_.painter.paint_form(*form, left, box.y1);
  }

  zone_run& run_;
  trap_object& stencil_;
  const Reach reach_, growth_;
  const trap_colour& colour_;
  const AtPictures at_pictures_;
  const double dot_width_;  // of a tone, or 0
  // On a joined page a colour may leave one ink alone, and knock out the others.
  const bool only_adds_ =
      colour_.leaves_inks() && std::ranges::find(colour_.tints, 0) == colour_.tints.end();
  bool on_picture_ = false;  // as a black that overprints whatever lies below

  pixel_box box_ = kNoPixels;  // around the stencil and its traps
  pixel_box strip_ = kNoPixels;
  Pixels specks_;
  Pixels near_;  // what is within reach of specks
  Pixels grown_;
  Pixels gaps_;         // all that is none, until something is seen there: its rows are often alike
  int64_t unseen_ = 0;  // how many of these are near
  Pixels shown_;        // of another object, in these
  std::array<WideParts, 4> wide_parts_;
  size_t wide_count_ = 0;
  Pixels whole_, wide_;
  Pixels trap_;
};

// ---------------------------------------------------------------- solid parts

class SolidParts {
 public:
  SolidParts(zone_run& run, const trap_object& stencil, const Reach& reach)
      : run_(run), stencil_(stencil), reach_(reach) {}

  // Where something lies on them.
  bool add_to(Outline& outline) {
    constexpr int32_t kTile = 512;
    const trap_colour* colour = run_.objects.colour(stencil_.colour);
    pixel_box box, tile;
    if ((colour && colour->leaves_inks()) || !intersect(stencil_.box, run_.reach, box)) return true;
    for (tile.y1 = box.y1; tile.y1 <= box.y2; tile.y1 += kTile) {
      for (tile.x1 = box.x1; tile.x1 <= box.x2; tile.x1 += kTile) {
        // They overlap, for where they meet nothing may show either.
        tile.x2 = std::min(tile.x1 + kTile, box.x2);
        tile.y2 = std::min(tile.y1 + kTile, box.y2);
        if (run_.objects.tree().any(tile, [&](uint32_t number) { return lies_on_it(number); }) &&
            !add(tile, outline)) {
          return false;
        }
      }
    }
    std::span<const uint32_t> near;
    if (!run_.objects.tree().find(stencil_.box, near)) return false;
    if (takes_long(near, outline.size())) outline.clear();
    return true;
  }

 private:
  bool lies_on_it(uint32_t number) const {
    return number > run_.objects.number_of(stencil_) &&
           !is_strip_of(stencil_, *run_.objects.object(number));
  }

  bool is_picture_below(uint32_t number) const {
    return number < run_.objects.number_of(stencil_) && run_.objects.object(number)->is_varied();
  }

  // Each of these is compared with all corners of the outline: with lettering on a texture that
  // takes minutes. Over a picture there are traps without it, too.
  bool takes_long(std::span<const uint32_t> near, size_t corners) const {
    constexpr double kMost = 2e8;
    const auto above = std::ranges::count_if(near, [&](uint32_t each) { return lies_on_it(each); });
    return double(above) * double(corners) > kMost &&
           std::ranges::any_of(near, [&](uint32_t each) { return is_picture_below(each); });
  }

  bool veils(uint32_t number) const {
    const trap_object& object = *run_.objects.object(number);
    const trap_colour* colour = run_.objects.colour(object.colour);
    return number > run_.objects.number_of(stencil_) &&
           (object.is_veil || (colour && colour->leaves_inks()));
  }

  bool add(const pixel_box& tile, Outline& outline) {
    pixel_box around = {tile.x1 - reach_.columns(), tile.y1 - reach_.rows(),
                        tile.x2 + reach_.columns(), tile.y2 + reach_.rows()};
    intersect(around, run_.reach, around);
    std::span<const uint32_t> found;
    if (!run_.objects.tree().find(around, found) || !gaps_.clear(around)) return false;
    for (uint32_t number : found) {
      const trap_object& object = *run_.objects.object(number);
      if (is_strip_of(stencil_, object) && !change_pixels<SetBits>(object, gaps_)) return false;
    }
    // What shows through a shadow or tint is trapped with the picture, as if the stencil weren't
    // there.
    const bool is_veiled =
        std::ranges::any_of(found, [&](uint32_t number) { return veils(number); });
    for (uint32_t number : found) {
      const trap_object& object = *run_.objects.object(number);
      if (is_veiled && is_picture_below(number) && !change_pixels<ClearBits>(object, gaps_)) {
        return false;
      }
    }
    for (int32_t y = around.y1; y <= around.y2; ++y) {
      for (uint32_t& word : gaps_.row(y)) word = ~word;
    }
    if (!near_.clear(around) || !add_what_is_near(gaps_, reach_, near_)) return false;
    mm_pool* pool = run_.store.pool();
    const int32_t left = near_.box().x1;
    bitmap_form* form = form_alloc(pool, tile.x2 - left + 1, tile.y2 - tile.y1 + 1);
    if (!form) return false;
    for (int32_t y = tile.y1; y <= tile.y2; ++y) {
      auto* row = reinterpret_cast<uint32_t*>(form->row(y - tile.y1));
      std::ranges::transform(near_.row(y).first(size_t(tile.x2 - left) / 32 + 1), row,
                             std::bit_not());
      if (tile.x1 > left) change_bits<ClearBits>(row, 0, tile.x1 - left - 1);
    }
    const bool done = outline_of_form(*form, left, tile.y1, outline);
    form_free(pool, form);
    return done;
  }

  zone_run& run_;
  const trap_object& stencil_;
  const Reach reach_;
  Pixels gaps_, near_;
};

// ---------------------------------------------------------------- crowds of lines

bool find_black_line(const zone_run& run, trap_object& object, bool& is_black_line) {
  const trap_colour* colour = run.objects.colour(object.colour);
  is_black_line = false;
  return !colour || colour->overprints || !is_solid_black(*colour, run) ||
         find_line(object, is_black_line);
}

bool find_thin_line(trap_object& object, const Reach& reach, bool& is_thin_line) {
  constexpr float kThin = 6;  // traps
  if (!find_line(object, is_thin_line)) return false;
  if (!is_thin_line) return true;
  PixelPolygons polygons;
  TrapLines lines;
  if (!find_lines(object.pieces[0], polygons, lines)) return false;
  is_thin_line = lines.thickness < kThin * float(reach.columns());
  return true;
}

// The plug-in doesn't learn of such a line, so it would trap a road with the picture on both sides
// of its black casing.
bool lies_alone_on_picture(zone_run& run, const trap_object& line, const Reach& reach,
                           bool& alone) {
  const pixel_box& box = line.box;
  std::span<const uint32_t> near;
  if (!run.objects.tree().find({box.x1 - reach.columns(), box.y1 - reach.rows(),
                                box.x2 + reach.columns(), box.y2 + reach.rows()},
                               near)) {
    return false;
  }
  const auto other = std::ranges::find_if(near.rbegin(), near.rend(), [&](uint32_t number) {
    return run.objects.object(number)->colour != line.colour;
  });
  alone = other != near.rend() && *other < run.objects.number_of(line) &&
          run.objects.object(*other)->is_varied();
  return true;
}

// ---------------------------------------------------------------- engravings on pictures

// The lighter of the two spreads, as it would with outlines. Where those have other rules or opaque
// inks to mind it stays with `nothing`.
bool compare_with_pictures(zone_run& run, const trap_object& object, AtPictures& at_pictures) {
  const trap_colour* colour = run.objects.colour(object.colour);
  const trap_param_record& record = run.settings.record;
  at_pictures = AtPictures::nothing;
  if (!colour || colour->leaves_inks() || record.image_trap_width <= 0 ||
      record.object_to_image_rule != TrapImageRule::normal ||
      std::ranges::any_of(run.objects.inks(), &trap_ink::is_opaque)) {
    return true;
  }
  float density;
  if (!run.objects.find_density_below(object, density)) return false;
  at_pictures = colour->density < density ? AtPictures::are_spread_over : AtPictures::go_on_under;
  return true;
}

// ---------------------------------------------------------------- the choice

// Outlined lettering has as many edges as a scribble, but hides what lies below it.
bool find_specks(const trap_object& object, bool black, const Reach& reach, Specks& specks) {
  specks = {};
  double length;
  if (!length_of_scribble(object.pieces, object.box, length)) return false;
  const bool is_scribble = length >= 1;
  specks.runs = int64_t(length);
  const bool has_pixels = is_made_of_pixels(object.first());
  if (!is_scribble && !has_pixels && !object.is_engraving &&
      (object.pieces.size() > 1 || !is_drawing(object.first()))) {
    return true;
  }
  StrokeCount count;
  const auto take = [&](int32_t y, int32_t x1, int32_t x2) { count.add(y, x1, x2); };
  if (object.is_engraving) {
    if (!for_runs_of_pieces(object.pieces, object.box, take)) return false;
  } else if (!std::ranges::all_of(object.pieces, [&](const dl_member& piece) {
               return for_runs_of_object(*piece.object, piece.bounds, take);
             })) {
    return false;
  }
  const int64_t runs = count.across(), inside = count.inside();
  // What looks like a letter is one, with traps of its own.
  constexpr int64_t kMostStrokesInARow = 12;
  const int64_t rows = object.box.y2 - object.box.y1 + 1;
  if (object.first().kind == DlKind::forms && runs <= kMostStrokesInARow * rows) return true;
  // As wide as so many traps.
  constexpr int32_t kWide = 2;
  constexpr int64_t kMostOutlined = 100'000;  // the outlines of more take seconds
  if (is_scribble) {
    const bool hides = inside >= runs * kWide * reach.columns() && runs < kMostOutlined;
    if (hides) specks = {black ? runs : 0, black};
    if (!black && object.line_width > 0) specks.width = object.line_width;
    return true;
  }
  // A few holes in a photograph and what is cut off at the corners lie between no lines.
  constexpr int64_t kFew = 16;  // times fewer than it has rows and columns
  const int64_t columns = object.box.x2 - object.box.x1 + 1;
  const auto has_few_gaps = [&](int64_t strokes, int64_t lines) {
    return strokes - lines <= lines / kFew;
  };
  const bool is_whole =
      object.is_varied() && has_few_gaps(runs, rows) && has_few_gaps(count.down(), columns);
  const StrokeWidths widths(count, object.box, is_whole, reach.columns(), reach.rows());
  specks.coarse = widths.are_coarse;
  specks.runs = specks.coarse ? runs : std::max(runs, count.down());
  specks.width = widths.mean;
  specks.thin = widths.are_thin;
  specks.are_dots = has_pixels && widths.are_dots;
  if (!has_pixels && !object.is_engraving && !widths.are_engraved) specks = {};
  return true;
}

// A few outlines cost little, and images are trapped with them, too.
bool judge(zone_run& run, const trap_object& object, bool black, const Reach& reach,
           Specks& specks) {
  if (!find_specks(object, black, reach, specks)) return false;
  if (specks.thin && !black && !object.is_varied()) {
    specks.are_fine = true;
  } else if (specks.coarse) {
    constexpr int64_t kFewStairs = 50'000, kMostStairs = 500'000;
    const int64_t stairs = run.stairs + specks.runs;
    specks.are_fine = stairs > kMostStairs;
    if (black && !specks.are_fine && stairs > kFewStairs &&
        !lies_on_picture(run, object, specks.are_fine)) {
      return false;
    }
    if (!specks.are_fine) run.stairs = stairs;
  } else {
    // Or the last logos of a sheet, which come letter by letter, would have no traps.
    constexpr int64_t kFewRuns = 10'000, kMostOfPictures = 200'000;
    int64_t& runs = object.is_varied() ? run.runs_of_pictures : run.runs_of_specks;
    runs += specks.runs;
    specks.are_fine =
        specks.runs > 0 &&
        (object.is_varied() ? specks.runs > kFewRuns || runs > kMostOfPictures : runs > kFewRuns);
  }
  return true;
}

// As strips and tiles do.
bool abut(const pixel_box& a, const pixel_box& b) {
  const auto are_like = [](int32_t one, int32_t other) { return std::abs(one - other) <= 1; };
  const auto follow = [&](int32_t a1, int32_t a2, int32_t b1, int32_t b2) {
    return are_like(a2 + 1, b1) || are_like(b2 + 1, a1);
  };
  return (are_like(a.x1, b.x1) && are_like(a.x2, b.x2) && follow(a.y1, a.y2, b.y1, b.y2)) ||
         (are_like(a.y1, b.y1) && are_like(a.y2, b.y2) && follow(a.x1, a.x2, b.x1, b.x2));
}

bool find_strips(zone_run& run, const trap_object& object, std::vector<uint32_t>& strips) {
  strips = {uint32_t(run.objects.number_of(object))};
  std::unordered_set<uint32_t> known(strips.begin(), strips.end());
  for (size_t i = 0; i < strips.size(); ++i) {
    const pixel_box box = run.objects.object(strips[i])->box;
    std::span<const uint32_t> found;
    if (!run.objects.tree().find({box.x1 - 2, box.y1 - 2, box.x2 + 2, box.y2 + 2}, found))
      return false;
    for (uint32_t number : found) {
      const trap_object& other = *run.objects.object(number);
      if (other.first().kind == object.first().kind && is_strip_of(object, other) &&
          abut(box, other.box) && known.insert(number).second) {
        strips.push_back(number);
      }
    }
  }
  return true;
}

// Strips are judged as one, or the ground would run under the joint of two that are trapped
// differently.
bool judge_with_strips(zone_run& run, const trap_object& object, bool black, const Reach& reach,
                       Specks& specks) {
  if (object.first().kind != DlKind::stencil) return judge(run, object, black, reach, specks);
  if (const auto known = run.strips.extract(uint32_t(run.objects.number_of(object)))) {
    specks = known.mapped();
    return true;
  }
  std::vector<uint32_t> strips;
  if (!find_strips(run, object, strips)) return false;
  trap_object whole = object;
  std::vector<dl_member> pieces;
  for (uint32_t number : strips) {
    const trap_object& strip = *run.objects.object(number);
    pieces.insert(pieces.end(), strip.pieces.begin(), strip.pieces.end());
    whole.box = unite(whole.box, strip.box);
  }
  whole.pieces = pieces;
  if (!judge(run, whole, black, reach, specks)) return false;
  for (uint32_t number : std::span(strips).subspan(1)) run.strips.emplace(number, specks);
  return true;
}

}  // namespace

bool find_crowds_of_lines(zone_run& run, std::span<const uint32_t> objects) {
  LineCrossings black(run.reach), colored(run.reach);
  bool has_picture = false;
  for (uint32_t number : objects) {
    const trap_object& object = *run.objects.object(number);
    if (!object.is_varied() || object.is_inert()) continue;
    has_picture = true;
    for (const dl_member& piece : object.pieces) {
      black.include(piece.bounds);
      colored.include(piece.bounds);
    }
  }
  if (!has_picture) return true;
  size_t colored_lines = 0;
  for (uint32_t number : objects) {
    trap_object& object = *run.objects.object(number);
    const trap_colour* colour = run.objects.colour(object.colour);
    bool is_line = false;
    if (!colour || colour->overprints || colour->inert) continue;
    if (!find_line(object, is_line)) return false;
    const bool is_black = is_solid_black(*colour, run);
    colored_lines += is_line && !is_black;
    if (is_line && !(is_black ? black : colored).add(object)) return false;
  }
  constexpr double kManyBlack = 40'000, kManyColored = 15'000;
  constexpr size_t kManyLines = 80;  // one that crosses itself costs little
  run.black_crowd = black.count() > kManyBlack;
  run.colored_crowd = colored.count() > kManyColored && colored_lines > kManyLines;
  return true;
}

bool trap_fine_stencil(zone_run& run, trap_object& object, bool& is_fine, Outline& solid) {
  is_fine = false;
  const trap_colour* colour = run.objects.colour(object.colour);
  const trap_param_record& record = run.settings.record;
  const bool black = colour && is_solid_black(*colour, run);
  if (black) object.line_width = 0;  // what runs under it doesn't show
  if ((black ? record.black_width : record.trap_width) <= 0) return true;
  const Reach reach = reach_of(object, black, record);
  Specks specks;
  if (!judge_with_strips(run, object, black, reach, specks)) return false;
  is_fine = specks.are_fine;
  if (run.black_crowd && !is_fine) {
    bool is_line;
    if (!find_black_line(run, object, is_line) ||
        (is_line && !lies_alone_on_picture(run, object, reach, is_fine))) {
      return false;
    }
  }
  if (run.colored_crowd && !black && !is_fine) {
    if (!find_thin_line(object, reach, is_fine)) return false;
    if (is_fine) return true;  // next to nothing of it would have traps
  }
  // Pictures are trapped with a colour along outlines, and those of lines cost seconds at most. But
  // a sheet may have many engravings.
  constexpr int64_t kManyEdges = 100'000, kMostEdges = 5'000'000;
  AtPictures at_pictures = AtPictures::nothing;
  if (is_fine && !black && !is_made_of_pixels(object.first()) && specks.runs < kMostEdges) {
    bool on_picture;
    if (!lies_on_picture(run, object, on_picture) ||
        (on_picture && specks.runs > kManyEdges &&
         !compare_with_pictures(run, object, at_pictures))) {
      return false;
    }
    is_fine = !on_picture || at_pictures != AtPictures::nothing;
    if (!is_fine) object.line_width = specks.width;
  }
  if (!is_fine) return black || object.line_width > 0 || find_engraving(run, object);
  // Bitmaps have parts of all widths, and the wide ones have more.
  const double most = is_made_of_pixels(object.first()) && !black ? 0.125 : 1;
  const double growth = std::min(
      most, specks.width * record.trap_width_ratio_limit / std::max(reach.columns(), reach.rows()));
  const Reach grown(growth * reach.columns(), growth * reach.rows());
  const double dot_width = specks.are_dots && !black ? specks.width : 0;
  return (!colour || SpeckTraps(run, object, reach, grown, at_pictures, dot_width).make()) &&
         SolidParts(run, object, reach).add_to(solid);
}

}  // namespace rip
