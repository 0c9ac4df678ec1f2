// Finding shadings on one axis, and carrying tables from the stretch of one to that of another.
#include "core/separation/recombination/joined_axes.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "core/dl/shading/sample_tree.h"
#include "core/dl/shading/shfill_record.h"
#include "core/separation/recombination/joined_inks.h"
#include "core/separation/recombination/recombination.h"

namespace rip {

namespace {

// Takes a run of objects, picks out those that are axial shadings, and gathers around a starting
// one the later ones on its line. Each piece of such a row then gets, for plates that it lacks, a
// table made from the others where they overlap it. Places are measured along the axis of the
// first piece, 0 at its start and 1 at its end, and each piece turns them into inputs of its own
// domain. The plates of the pieces are read before any are added, so what one is lent isn't passed
// on as its own.
constexpr double kSameCut = 1e-5;  // in lengths of the first axis
constexpr size_t kMostJoined = 256;

struct Piece {
  joined_object* joined;
  shading_info* info;
  const shading_axis* axis;
  std::span<const shading_table> tables;  // its own
  PlateSet plates;
  Interval span = {0, 1};  // along the first one's axis

  // Goes from a place on the common line to an input of this piece, and place_of() goes back. With
  // a span of 0.5 to 1 and a domain of 0 to 2, place 0.75 lies halfway and gives 1.
  double t_at(double place) const {
    return std::lerp(info->domain[0].low, info->domain[0].high,
                     (place - span.low) / (span.high - span.low));
  }
  double place_of(double t) const {
    const Interval domain = info->domain[0];
    return std::lerp(span.low, span.high, (t - domain.low) / (domain.high - domain.low));
  }
};

bool read_piece(joined_object& joined, Piece& piece) {
  // One with a second colour is turned down, so a piece that was given ink isn't joined again.
  if (joined.object->kind != DlKind::group || joined.color2 ||
      !dl_object_is_captured(*joined.object))
    return false;
  const auto& group = static_cast<const dl_group&>(*joined.object);
  const dl_object& first = *group.members.first->members()[0].object;
  shading_info& info = *group.info;
  // An empty domain is refused here and an axis without length below, since later steps divide by
  // both.
  if (info.type != 2 || first.kind != DlKind::shfill || info.domain[0].low >= info.domain[0].high)
    return false;
  piece = {&joined, &info, &static_cast<const shfill_record&>(first).axis, info.tables,
           plates_of_color(*group.color)};
  return length(piece.axis->ends[1] - piece.axis->ends[0]) > 0;
}

// Whether the second lies on the line of the first. Sets its span.
bool shading_join_axial_pair(const Piece& first, Piece& second) {
  if (first.joined->object->state->clip != second.joined->object->state->clip ||
      !matrices_agree(first.info->ctm, second.info->ctm, first.info->bounds) ||
      first.info->anti_alias != second.info->anti_alias) {
    return false;
  }
  const ps_point origin = first.axis->ends[0], along = first.axis->ends[1] - origin;
  double places[2];
  for (int i = 0; i < 2; ++i) {
    const ps_point end = second.axis->ends[i] - origin;
    // The cross product over the squared length is the distance from the line in lengths of the
    // first axis. On an axis from (0, 0) to (100, 0), an end at (50, 0.0005) gives 0.05 against a
    // limit of 0.1, and its place is 0.5.
    if (std::abs(cross(along, end)) >= kSameCut * dot(along, along)) return false;
    places[i] = dot(along, end) / dot(along, along);
  }
  second.span = {places[0], places[1]};
  // An axis that runs the other way has its second place below its first, so it fails here.
  return places[1] - places[0] > kSameCut;
}

// One colour beyond an end can't go with a gradient there.
bool extend_alike(std::span<const Piece> pieces, Interval all) {
  for (int end = 0; end < 2; ++end) {
    auto is_outermost = [&](const Piece& piece) {
      return (end ? all.high - piece.span.high : piece.span.low - all.low) <= kSameCut;
    };
    // Some piece reaches this end, as `all` was made from these spans, so the search has a result.
    // A piece that stops further in must not extend on this side, or it would run over its
    // neighbours.
    const bool extends = std::ranges::find_if(pieces, is_outermost)->axis->extend[end];
    for (const Piece& piece : pieces) {
      if (piece.axis->extend[end] != (extends && is_outermost(piece))) return false;
    }
  }
  return true;
}

// Appends what `from` has within `where`, by the inputs of `to`. Without a piece there is no ink.
void shading_sample_tree_rebase(const Piece* from, int plate, Interval where, const Piece& to,
                                std::vector<tree_sample>& samples) {
  const sample_tree* tree = from ? shading_table_of(from->tables, plate) : nullptr;
  auto add = [&](double place, double tint) {
    const double t = to.t_at(place);
    // Rounding could put a position just before the last one, so it is held there. Two samples at
    // one position make a jump of the tint.
    samples.push_back({samples.empty() ? t : std::max(t, samples.back().position), {tint}});
  };
  if (!tree) return add(where.low, 0), add(where.high, 0);
  const double low = from->t_at(where.low), high = from->t_at(where.high);
  add(where.low, shading_sample_lookup(*tree, &low, Side::upper));
  for (const tree_sample& sample : tree->samples()) {
    if (sample.position > low && sample.position < high)
      add(from->place_of(sample.position), sample.tint);
  }
  for (Side side : {Side::lower, Side::upper})
    add(where.high, shading_sample_lookup(*tree, &high, side));
}

// Where several overlap, the last lies on top.
const sample_tree* table_within(const Piece& own, int plate, std::span<const Piece*> others) {
  std::vector<double> cuts = {own.span.low, own.span.high};
  for (const Piece* other : others) {
    for (double end : {other->span.low, other->span.high}) {
      // An end within the tolerance of a cut already there is left out, as it would make a stretch
      // of almost no length.
      if (std::ranges::none_of(cuts,
                               [end](double cut) { return std::abs(cut - end) <= kSameCut; }) &&
          end > own.span.low && end < own.span.high) {
        cuts.push_back(end);
      }
    }
  }
  std::ranges::sort(cuts);
  std::vector<tree_sample> samples;
  for (size_t i = 1; i < cuts.size(); ++i) {
    // The middle is clear of the ends, where the tolerance would matter. In a piece of 0 to 1,
    // others of 0 to 0.5 and 0.4 to 1 give cuts at 0, 0.4, 0.5 and 1, and at 0.45 the later object
    // wins.
    const double middle = (cuts[i - 1] + cuts[i]) / 2;
    const Piece* top = nullptr;
    for (const Piece* other : others) {
      if (other->span.low < middle && middle < other->span.high) top = other;
    }
    shading_sample_tree_rebase(top, plate, {cuts[i - 1], cuts[i]}, own, samples);
  }
  return sample_tree_make(samples, 0);
}

bool take_tables(const Piece& own, std::span<const Piece> pieces) {
  PlateSet lacking = 0;
  for (const Piece& other : pieces) lacking |= other.plates & ~own.plates;
  // Takes the lowest plate and clears its bit each time. Own plates 0001 beside 0011 and 0100
  // leave 0110, so plate 1 is done first, then plate 2.
  for (; lacking; lacking &= lacking - 1) {
    const int plate = std::countr_zero(lacking);
    std::vector<const Piece*> others;
    for (const Piece& other : pieces) {
      if ((other.plates >> plate & 1) && other.span.low < own.span.high - kSameCut &&
          other.span.high > own.span.low + kSameCut) {
        others.push_back(&other);
        own.info->smoothness = std::min(own.info->smoothness, other.info->smoothness);
      }
    }
    if (others.empty()) continue;
    const shading_table table = {kFirstPlateColorant + plate, table_within(own, plate, others)};
    if (!table.tree || !shading_info_add_tables(*own.info, {&table, 1})) return false;
    const double most = shading_sample_range_max(*table.tree, own.info->domain[0]);
    // Rounded up, so that a faint tint doesn't become level 0 in the colour.
    const auto level = static_cast<uint16_t>(std::ceil(most * kFullPlateInk));
    dl_color_cursor ink;
    if (!dl_color_make(1, &table.colorant, &level, ink, 0)) return false;
    if (!own.joined->color2) dl_color_assign(own.joined->color2, own.joined->object->color);
    const bool merged = dl_color_merge_override(own.joined->color2, ink.entry);
    dl_color_release(ink);
    if (!merged) return false;
    own.joined->lent = true;
  }
  return true;
}

// Those on the line of the first object, up to another one that lies on them.
bool gather(std::span<joined_object> objects, std::vector<Piece>& pieces) {
  pieces.resize(1);
  if (!read_piece(objects[0], pieces[0])) return false;
  Interval all = {0, 1};
  for (joined_object& next : objects.subspan(1, std::min(objects.size() - 1, kMostJoined))) {
    pixel_box common;
    if (Piece piece; read_piece(next, piece) && shading_join_axial_pair(pieces[0], piece)) {
      all = {std::min(all.low, piece.span.low), std::max(all.high, piece.span.high)};
      pieces.push_back(piece);
    } else if (intersect(next.bounds, objects[0].bounds, common)) {
      // One that lies apart from the first is passed over, but one that can't join and meets its
      // bounds ends the search, as the order of painting counts between them.
      break;
    }
  }
  return pieces.size() > 1 && extend_alike(pieces, all);
}

}  // namespace

bool shading_join_axial_groups(std::span<joined_object> objects) {
  std::vector<Piece> pieces;
  std::vector<bool> joined(objects.size());
  for (size_t i = 0; i < objects.size(); ++i) {
    if (joined[i] || !gather(objects.subspan(i), pieces)) continue;
    for (const Piece& piece : pieces) {
      // A piece that has been joined doesn't start a row of its own. Its index comes from its
      // address, since gather() works on the same array.
      joined[size_t(piece.joined - objects.data())] = true;
      if (!shading_poll() || !take_tables(piece, pieces)) return false;
    }
  }
  return true;
}

}  // namespace rip
