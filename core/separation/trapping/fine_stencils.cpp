// Counting specks, and painting them with the inks of their ground.
#include "core/separation/trapping/fine_stencils.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "core/graphics/page_frame.h"
#include "core/separation/trapping/object_outlines.h"

namespace rip {

namespace {

// Squares of the picture, and how many runs of pixels begin or end in each.
class Specks {
 public:
  Specks(const pixel_box& box, double trap)
      : box_(box), trap_(trap), side_(static_cast<int32_t>(std::clamp(8 * trap, 8.0, 512.0))) {
    columns_ = (box.x2 - box.x1) / side_ + 1;
    rows_ = (box.y2 - box.y1) / side_ + 1;
  }

  bool count(const dl_object& stencil) {
    if (!counts_.resize(size_t(columns_) * size_t(rows_))) return false;
    std::ranges::fill(counts_, 0);
    return for_runs_of_object(stencil, box_, [this](int32_t y, int32_t x1, int32_t x2) {
      uint32_t* row = &counts_[size_t((y - box_.y1) / side_) * size_t(columns_)];
      ++row[(x1 - box_.x1) / side_];
      ++row[(x2 - box_.x1) / side_];
      ++runs_;
    });
  }

  // How many traps there is room for in a run of pixels and the gap behind it, on the average.
  static constexpr double kFilled = 4, kFine = 8, kWithGaps = 32;

  bool are_fine() const {
    constexpr int64_t kFewRuns = 10'000;  // their outline costs little
    return runs_ > kFewRuns && lie_close(double(runs_), box_, kFine);
  }

  // Calls `each` with the parts near a box where runs have room for so few.
  template <typename Each>
  bool for_parts(double traps_a_run, const pixel_box& near, Each&& each) const {
    pixel_box both;
    if (!intersect(near, box_, both)) return true;
    for (int32_t row = (both.y1 - box_.y1) / side_; row <= (both.y2 - box_.y1) / side_; ++row) {
      pixel_box part = kNoPixels;
      for (int32_t column = (both.x1 - box_.x1) / side_; column <= (both.x2 - box_.x1) / side_;
           ++column) {
        const int32_t x = box_.x1 + column * side_, y = box_.y1 + row * side_;
        pixel_box square = {x, y, x + side_ - 1, y + side_ - 1};
        intersect(square, box_, square);
        const uint32_t ends = counts_[size_t(row) * size_t(columns_) + size_t(column)];
        if (lie_close(ends / 2.0, square, traps_a_run)) {
          part = unite(part, square);
        } else if (part != kNoPixels && !each(std::exchange(part, kNoPixels))) {
          return false;
        }
      }
      if (part != kNoPixels && !each(part)) return false;
    }
    return true;
  }

 private:
  bool lie_close(double runs, const pixel_box& box, double traps_a_run) const {
    return runs * traps_a_run * trap_ > pixels_in(box);
  }

  pixel_box box_;
  double trap_;  // its width in pixels
  int32_t side_, columns_, rows_;
  GrowingArray<uint32_t, 64> counts_;
  int64_t runs_ = 0;
};

// What has one colour, and a shape that can be a clip.
bool is_plain(const trap_object& object, const trap_colour* colour) {
  const DlKind kind = object.first().kind;
  return colour && !colour->overprints && !colour->inert && object.pieces.size() == 1 &&
         (object.is_background() || kind == DlKind::rect || kind == DlKind::fill);
}

bool covers(const trap_object& object, const pixel_box& box) {
  const dl_object& first = object.first();
  if (object.is_background()) return true;
  pixel_box both;
  return first.kind == DlKind::rect && !first.state->clip->shapes() &&
         intersect(object.box, box, both) && both == box;
}

class SpeckTraps {
 public:
  SpeckTraps(zone_run& run, trap_object& stencil, const Specks& specks)
      : run_(run),
        stencil_(stencil),
        specks_(specks),
        colour_(*run.objects.colour(stencil.colour)) {}

  bool make() {
    if (colour_.inert || colour_.overprints) return true;
    run_.painter.select(stencil_);
    std::span<const uint32_t> found;
    if (!run_.objects.tree().find(stencil_.box, found)) return false;
    GrowingArray<trap_object*, 16> grounds;  // the top one first
    constexpr double kMostLayers = 64;
    double left = kMostLayers * pixels_in(stencil_.box);
    const auto own = std::ranges::lower_bound(found, run_.objects.number_of(stencil_));
    for (auto at = own; at != found.begin();) {
      trap_object& ground = *run_.objects.object(*--at);
      pixel_box both;
      if (intersect(ground.box, stencil_.box, both)) left -= pixels_in(both);
      if (left < 0 || !is_plain(ground, run_.objects.colour(ground.colour))) {
        return !is_black() || overprint();
      }
      if (!grounds.push(&ground)) return false;
      if (covers(ground, stencil_.box)) break;
    }
    std::ranges::reverse(grounds);
    auto has_lighter_specks = [this](auto* ground) { return takes_specks(colour_of(*ground)); };
    auto is_trapped = [this](auto* ground) { return needs_trap(colour_of(*ground)); };
    return (std::ranges::none_of(grounds, has_lighter_specks) || fill_gaps(grounds)) &&
           (std::ranges::none_of(grounds, is_trapped) || fill_specks(grounds));
  }

 private:
  // Each must be the darker one of the two in some ink.
  bool needs_trap(const trap_colour& ground) const {
    bool ground_has_more = false, specks_have_more = false;
    for (size_t i = 0; i < colour_.tints.size(); ++i) {
      const float below = std::max(ground.tints[i], 0.0f), own = std::max(colour_.tints[i], 0.0f);
      if (below != own && run_.objects.inks()[i].is_opaque()) return false;
      (below > own ? ground_has_more : specks_have_more) |= below != own;
    }
    return ground_has_more && specks_have_more;
  }

  const trap_colour& colour_of(const trap_object& ground) const {
    return *run_.objects.colour(ground.colour);
  }
  bool takes_specks(const trap_colour& ground) const {
    return needs_trap(ground) && ground.density > colour_.density;
  }

  // Nothing is seen under black. But an opaque ink that is printed later would hide it.
  bool is_black() const {
    const std::vector<trap_ink>& inks = run_.objects.inks();
    bool black = false;
    for (size_t i = 0; i < inks.size(); ++i) {
      black |= inks[i].is_black(colour_.tints[i], run_.settings.record);
    }
    return black && std::ranges::none_of(inks, &trap_ink::is_opaque);
  }

  // Whatever lies below goes on under the specks.
  bool overprint() {
    std::vector<float> tints(colour_.tints.begin(), colour_.tints.end());
    std::ranges::replace(tints, 0.0f, SpreadColor::kAbsent);
    run_.painter.set_colour(tints, true);
    return run_.painter.replace_selected() &&
           run_.painter.paint_again(stencil_, run_.objects.all()[0], stencil_.box);
  }

  // Also where there is no trap: the ground may hide another that has one.
  bool fill_gaps(std::span<trap_object* const> grounds) {
    const trap_object& page = run_.objects.all()[0];
    return std::ranges::all_of(grounds, [&](const trap_object* ground) {
      const trap_colour& own = colour_of(*ground);
      const trap_colour* specks = takes_specks(own) ? &colour_ : nullptr;
      return ground->is_background() ||
             specks_.for_parts(Specks::kFilled, ground->box, [&](const pixel_box& part) {
               return paint(*ground, own, specks, page, part);
             });
    });
  }

  // In another ink than black, large specks would show what is added to them.
  bool fill_specks(std::span<trap_object* const> grounds) {
    TrapPainter& painter = run_.painter;
    if (!painter.clipsave() || (!is_black() && !clip_to_parts_with_gaps())) return false;
    return std::ranges::all_of(grounds,
                               [this](const trap_object* ground) {
                                 const trap_colour& below = colour_of(*ground);
                                 const bool adds = needs_trap(below) && !takes_specks(below);
                                 return paint(stencil_, colour_, adds ? &below : nullptr, *ground,
                                              stencil_.box);
                               }) &&
           painter.cliprestore();
  }

  bool clip_to_parts_with_gaps() {
    TrapPainter& painter = run_.painter;
    painter.newpath();
    auto place = [this](int32_t x, int32_t y) {
      return ps_point{(x + 0.5) * run_.scale.x, (y + 0.5) * run_.scale.y};
    };
    return specks_.for_parts(Specks::kWithGaps, stencil_.box, [&](const pixel_box& part) {
      return painter.moveto(place(part.x1, part.y1)) && painter.lineto(place(part.x2, part.y1)) &&
             painter.lineto(place(part.x2, part.y2)) && painter.lineto(place(part.x1, part.y2)) &&
             painter.closepath();
    }) && painter.clip(kFillNonzero);
  }

  // In its own colour, or with the inks of another as well.
  bool paint(const trap_object& shape, const trap_colour& own, const trap_colour* added,
             const trap_object& within, const pixel_box& box) {
    std::vector<float> tints(own.tints.begin(), own.tints.end());
    for (size_t i = 0; added && i < tints.size(); ++i) {
      tints[i] = std::max(tints[i], added->tints[i]);
    }
    run_.painter.set_colour(tints, false);
    return run_.painter.paint_again(shape, within, box);
  }

  zone_run& run_;
  trap_object& stencil_;
  const Specks& specks_;
  const trap_colour& colour_;
};

}  // namespace

bool trap_fine_stencil(zone_run& run, trap_object& object, bool& is_fine) {
  is_fine = false;
  if (object.first().kind != DlKind::stencil || object.pieces.size() > 1 || !object.colour)
    return true;
  Specks specks(object.box, run.settings.record.trap_width * page_frame.resolution_x / 72);
  if (!specks.count(object.first())) return false;
  is_fine = specks.are_fine();
  return !is_fine || SpeckTraps(run, object, specks).make();
}

}  // namespace rip
