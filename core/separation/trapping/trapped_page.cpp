// Trapping every zone, and putting the page together again.
#include "core/separation/trapping/trapped_page.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>

#include "core/colour/tones/inverted_transfer.h"
#include "core/devices/monitor_output.h"
#include "core/dl/objects.h"
#include "core/dl/prepare_paint.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/separation/trapping/object_outlines.h"
#include "core/separation/trapping/trapping.h"
#include "core/separation/trapping/zone_run.h"

namespace rip {

namespace {

bool is_enabled(const trap_zone& zone) {
  return zone.settings.record.enabled;
}

// Zones are told apart by address, so a choke has to point to the very element of areas_.all()
// that is asked about.
bool is_choked_in(const trap_object& object, const zone_area& area) {
  const trap_choke* choke = object.chokes;
  while (choke && choke->area != &area) choke = choke->next;
  return choke;
}

// Joined plates go out under the tones of the page setup, so only their paper tells. Elsewhere a
// picture that fills the page may have been turned around by itself.
bool find_negative(bool& negative) {
  if (dl_page.has_joined_plates) return negative = page_paper_is_full(), true;
  // The job may have restored its functions by now.
  if (!page_is_negative(*current_gstate, negative)) return false;
  // Full paper counts here only together with marks_on_ink. A page already found negative stays
  // so.
  negative = negative || (page_frame.marks_on_ink && page_paper_is_full());
  return true;
}

// Hangs objects and traps into the new bands in painting order, so add has to be called from the
// lowest object to the highest, and finish once more after the last. For each object the edges
// that cut it are found first; then come the inks that go on inside these edges, its pieces, its
// fills and its traps. Veils that follow each other are gathered, and traps they hide are painted
// again before the next object that isn't one.
class TrappedBands {
 public:
  // Members are initialised in the order of their declaration, and negative_ is worked out from
  // inks_, so inks_ has to stay declared ahead of it.
  TrappedBands(TrapStore& store, ZoneAreas& areas, TrapObjects& objects, dl_band* bands)
      : store_(store),
        areas_(areas),
        objects_(objects),
        inks_(objects.inks()),
        bands_(bands),
        negative_(std::ranges::any_of(inks_, &trap_ink::negative)) {}

  bool add(trap_object& object) {
    // Traps brought back must lie above the veils but below this object, so they are added before
    // anything of it.
    if (!object.is_veil && !finish()) return false;
    // The order counts: the first call sets chokes_above_ and spared_, the second uses up spared_,
    // the third works inside chokes_above_.
    if (!find_chokes_above(object) || !add_spared_inks(object) || !add_taken_inks(object)) {
      return false;
    }
    // make gives the first piece of object 0 to dl_new_bands, so the background skips one piece
    // here.
    for (const dl_member& piece : object.pieces.subspan(object.is_background())) {
      const bool done = object.underbase == kAllInks ? add_underbase(piece)
                        : object.chokes              ? add_where_not_choked(object, piece)
                                                     : add(piece);
      if (!done) return false;
    }
    if (object.is_veil) {
      veiled_ = unite(veiled_, object.box);
      replaced_ |= inks_touched(object.first(), inks_);
      // Numbers rise with each call, so this ends up as the highest veil of the run, the border
      // between what is covered and what lies above.
      last_veil_ = objects_.number_of(object);
    }
    // Painted after the pieces, hence over them. chokes_above_ is still set, so these marks are
    // cut like the object itself; it is cleared only then.
    const bool done = add(object.fills) && add(object.traps) && add(object.speck_traps);
    chokes_above_ = nullptr;
    return done && trapping_goes_on();
  }

  // A soft shadow, which may come in strips, has its ink to itself. So it takes the traps away that
  // gray lettering on it has with the colours below both. They are added to it once more.
  bool finish() {
    // Both are emptied ahead of the early exits, so the next run of veils starts from nothing.
    const pixel_box veiled = std::exchange(veiled_, kNoPixels);
    const InkSet replaced = std::exchange(replaced_, 0);
    return negative_ || replaced == 0 || add_traps_under(veiled, replaced);
  }

 private:
  // Pieces, fills and marks come through here to be cut. What must not be cut has chokes_above_
  // set to null for a while, or goes straight to add_to_bands.
  bool add(const dl_member& member) {
    return chokes_above_ ? add_outside_of_chokes(member) : add_to_bands(member);
  }

  bool add_to_bands(const dl_member& member) {
    return dl_bands_add_object(bands_, store_.pool(), member.object, member.bounds) !=
           AddResult::no_memory;
  }

  bool add(const trap_marks& marks) {
    for (const trap_mark* mark = marks.first; mark; mark = mark->next) {
      if (!add(*mark)) return false;
    }
    return true;
  }

  bool add_within(const dl_member& piece, const trap_clip& clip) {
    if (clip.empty()) return true;
    // The new state goes to an alias, so the page's own object keeps its clip.
    dl_object* part = dl_object_alias(store_.pool(), *piece.object);
    return part && (part->state = clip.state_like(store_, part->state)) && add({part, clip.box});
  }

  // White that it has of other plates would cover the traps below. What is white on its own ones is
  // there to be seen.
  bool add_underbase(const dl_member& piece) {
    std::vector<float> tints(inks_.size());
    tints_of_object(*piece.object, inks_, tints);
    const bool has_ink = std::ranges::any_of(tints, [](float tint) { return tint > 0; });
    // With white, no process ink, at 1 and the rest at 0, only white is left. With 0 in each ink
    // just the process inks are removed, so the piece still clears the white plate. Absent inks
    // have a negative tint and aren't asked for.
    return add_without(piece, inks_that(inks_.size(), [&](size_t i) {
                         return tints[i] == 0 && (has_ink || inks_[i].process);
                       }));
  }

  bool add_without(const dl_member& piece, InkSet inks) {
    dl_object* part = dl_object_alias(store_.pool(), *piece.object);
    if (!part) return false;
    dl_color_cursor color;
    dl_color_cursor_from_slot(part->color, color);
    for (size_t i = 0; i < inks_.size(); ++i) {
      // A colour that fails halfway belongs to no object yet, so the cursor releases it here; a
      // finished one goes to store_.keep.
      if (has_ink(inks, i) && !dl_color_remove_colorant(color, inks_[i].colorant)) {
        return dl_color_release(color), false;
      }
    }
    part->color = color.entry;
    return store_.keep(color.entry) && add({part, piece.bounds});
  }

  // Where an object gives way the picture below goes on, but nothing that overprints that: its
  // shadow or a panel would eat lettering, and so would the dots of a tone. Varnish that it
  // overprints does.
  bool find_chokes_above(const trap_object& object) {
    constexpr float kHairline = 0.5f;  // nobody sees where it ends
    const dl_object& first = object.first();
    const trap_colour* colour = objects_.colour(object.colour);
    // Veils, fine objects and those in an overprinting colour go on to be cut. The others leave
    // chokes_above_ null, which means painted whole.
    if (!object.is_veil && !object.is_fine && (!colour || !colour->overprints)) return true;
    if (!object.is_fine && first.trap_role == TrapRole::stroke && first.trap_size <= kHairline) {
      return true;
    }
    std::span<const uint32_t> near;
    if (!objects_.tree().find(object.box, near)) return false;
    const InkSet own = inks_touched(first, inks_);
    InkSet spared = 0;
    std::vector<const dl_object*> choked;
    pixel_box box = kNoPixels;
    // This search needs the tree's numbers in rising order. Higher numbers are painted later, so
    // they lie above the object.
    const auto above = std::ranges::upper_bound(near, objects_.number_of(object));
    for (const uint32_t number : std::span(above, near.end())) {
      const trap_object& other = *objects_.object(number);
      const trap_colour* upper = objects_.colour(other.colour);
      if (!other.chokes || !upper || upper->overprints) continue;
      if (object.is_fine && other.is_fine) continue;  // its marks have all of its pixels
      // Splits the object's inks by what the upper one does to them. If a letter clears the cyan
      // of a shadow but keeps its black, false gives cyan, so the letter is cut out of the shadow,
      // and true gives black, which is spared and painted there uncut.
      const auto inks_that_it = [&](bool keeps) {
        return inks_that(inks_.size(), [&](size_t i) {
          return has_ink(own, i) && keeps_ink_below(other.first(), inks_[i]) == keeps;
        });
      };
      if (inks_that_it(false) == 0) continue;
      spared |= inks_that_it(true);
      for (const dl_member& piece : other.pieces) choked.push_back(piece.object);
      box = unite(box, other.box);
    }
    // A blend can't be parted into its inks.
    if (choked.empty() || (spared && object.is_varied())) return true;
    // Crosses all over a map are one object, and each letter below needs little of it. The lines of
    // a panel may have the same above.
    intersect(box, object.box, box);
    // New edges are needed only for other pieces, or when the box reaches out of the last one. If
    // that went from 0 to 100 and the new one goes from 20 to 60, uniting them changes nothing and
    // the old edges serve again.
    if (choked != choked_ || unite(choke_box_, box) != choke_box_) {
      if (!edges_of_objects(choked, box, choke_edges_) || !store_.keep(choke_edges_)) return false;
      choked_ = std::move(choked);
      choke_box_ = box;
    }
    chokes_above_ = choke_edges_;
    spared_ = spared;
    return true;
  }

  bool add_spared_inks(const trap_object& object) {
    const InkSet spared = std::exchange(spared_, 0);
    if (spared == 0) return true;
    // add_without ends in add, which would cut these copies too while chokes_above_ is set. It is
    // put back for the pieces that follow.
    edge_list* const edges = std::exchange(chokes_above_, nullptr);
    const bool done = std::ranges::all_of(
        object.pieces, [&](const dl_member& piece) { return add_without(piece, ~spared); });
    chokes_above_ = edges;
    return done;
  }

  // Blends have a clip for each member.
  bool add_outside_of_chokes(const dl_member& member) {
    // Members come back here through add, so groups within groups are cut as well.
    if (member.object->kind == DlKind::group) {
      dl_member_list& list = static_cast<dl_group*>(member.object)->members;
      for (dl_member_block* block = list.first; block; block = block->next) {
        if (!std::ranges::all_of(block->members(), [this](auto& each) { return add(each); }))
          return false;
      }
      return true;
    }
    dl_object* part = dl_object_alias(store_.pool(), *member.object);
    if (!part) return false;
    // Objects can share a state, so a copy is changed. The local one ends with this call, hence
    // store_.copy below.
    dl_state state = *part->state;
    trap_clip clip = {state.clip->box, state.clip->shapes()};
    // The true keeps what is outside the edges; add_taken_inks passes false to stay inside them.
    if (!clip.add(store_, *chokes_above_, kFillNonzero, true)) return false;
    state.clip = clip.shapes;
    // Not add, which would come back here without end.
    return (part->state = store_.copy(state)) && add_to_bands({part, member.bounds});
  }

  // What a panel or shadow takes away of the picture doesn't come back under its lettering, though
  // only some of the picture has it.
  bool add_taken_inks(trap_object& object) {
    constexpr float kTrace = 0.05f;
    if (!chokes_above_) return true;
    if (object.is_varied() && !objects_.find_common_colour(object)) return false;
    const std::span own =
        objects_.colour(object.is_varied() ? object.common_colour : object.colour)->tints;
    std::span<const uint32_t> near;
    if (!objects_.tree().find(object.box, near)) return false;
    std::vector<float> tints(inks_.size(), SpreadColor::kAbsent);
    for (const uint32_t number : std::vector(near.begin(), near.end())) {  // others are asked for
      trap_object& below = *objects_.object(number);
      // Numbers rise, so everything from here on lies above the object.
      if (&below == &object) break;
      if (!below.is_varied() || below.is_veil || below.is_inert()) continue;
      if (!objects_.find_common_colour(below)) return false;
      const std::span common = objects_.colour(below.common_colour)->tints;
      for (size_t i = 0; i < tints.size(); ++i) {
        // Taken is an ink that the object sets lower than the picture's common tint, or lower than
        // a trace. Own 0 over a common 0 counts, as 0 is below 0.05; own 0.3 over 0.2 doesn't.
        const bool is_taken = own[i] >= 0 && own[i] < std::max(common[i], kTrace);
        if (is_taken && !keeps_ink_below(object.first(), inks_[i])) tints[i] = own[i];
      }
    }
    if (std::ranges::all_of(tints, [](float tint) { return tint < 0; })) return true;
    dl_color_cursor color;
    dl_color_get_none(color);
    if (!color_of_tints(inks_, tints, true, object.first().state->screen, color) ||
        !store_.keep(color.entry)) {
      return false;
    }
    return std::ranges::all_of(object.pieces, [&](const dl_member& piece) {
      trap_clip clip = {piece.bounds, piece.object->state->clip->shapes()};
      dl_object* part;
      if (object.is_varied()) {
        // For a varied object the chokes themselves are filled in the one colour, within the clip
        // of the piece. The header copied from the piece brings its kind along, so that is set to
        // fill.
        dl_fill all = {*piece.object, chokes_above_, kFillNonzero};
        all.kind = DlKind::fill;
        part = store_.copy(all);
      } else {
        part = dl_object_alias(store_.pool(), *piece.object);
        if (!clip.add(store_, *chokes_above_, kFillNonzero, false)) return false;
      }
      if (!part || !(part->state = clip.state_like(store_, part->state))) return false;
      part->color = color.entry;
      part->flags = color.color_flags | (part->flags & (kDlBeginPagePaint | kDlEndPagePaint));
      // These parts lie inside the chokes, so add would cut them away.
      return add_to_bands({part, piece.bounds});
    });
  }

  // Tints nearer than this count as one: 0.500 and 0.504 do, 0.50 and 0.51 don't.
  static constexpr float kSame = 0.005f;

  // Around all objects of a colour, with their traps.
  using ColourPlaces = std::map<TrapColour, pixel_box>;

  bool add_traps_under(const pixel_box& veiled, InkSet replaced) {
    std::span<const uint32_t> near;
    if (!objects_.tree().find(veiled, near)) return false;
    // Near objects up to the last veil are the covered ones, and the rest of the span lies above.
    // Only traps on the covered ones are looked at again.
    const std::span covered(near.begin(), std::ranges::upper_bound(near, last_veil_));
    const ColourPlaces above =
        colours_above(veiled, replaced, covered, near.subspan(covered.size()));
    if (above.empty()) return true;
    for (uint32_t number : covered) {
      const trap_object& below = *objects_.object(number);
      for (const trap_marks* marks : {&below.traps, &below.speck_traps}) {
        for (const trap_mark* mark = marks->first; mark; mark = mark->next) {
          pixel_box box;
          if (intersect(mark->bounds, veiled, box) &&
              !add_once_more({mark->object, box}, below, replaced, above)) {
            return false;
          }
        }
      }
    }
    return true;
  }

  ColourPlaces colours_above(const pixel_box& veiled, InkSet replaced,
                             std::span<const uint32_t> covered, std::span<const uint32_t> others) {
    const pixel_box& page = objects_.all()[0].box;
    const auto reach_of = [&](const pixel_box& box) {
      return reach_of_traps(box, widest_trap(), page);
    };
    ColourPlaces above;
    for (uint32_t number : others) {
      const trap_object& object = *objects_.object(number);
      pixel_box& place = above.try_emplace(object.colour, kNoPixels).first->second;
      place = unite(place, object.box);
    }
    // A trap may reach beyond the object whose ink it has, so each place grows by the widest trap.
    for (auto& [colour, place] : above) place = reach_of(place);
    // A trap may be that of one which the shadow covers, too, and doesn't only touch.
    const int32_t x = page.x2 / 2, y = page.y2 / 2, touch = x - reach_of({x, y, x, y}).x1;
    std::set<TrapColour> below;
    for (uint32_t number : covered) {
      const trap_object& object = *objects_.object(number);
      pixel_box both;
      // touch is how many pixels a trap reaches from the middle of the page. If that is 5, an
      // overlap from 10 to 15 merely touches, while one from 10 to 16 counts if it is high enough
      // too.
      if (intersect(object.box, veiled, both) && both.x2 - both.x1 > touch &&
          both.y2 - both.y1 > touch) {
        below.insert(object.colour);
      }
    }
    // Where a covered object has the same tints in the replaced inks, the trap could be its own,
    // so the colour is dropped.
    std::erase_if(above, [&](const auto& place) {
      return std::ranges::any_of(
          below, [&](TrapColour colour) { return has_same_inks(colour, place.first, replaced); });
    });
    return above;
  }

  bool has_same_inks(TrapColour a, TrapColour b, InkSet inks) const {
    const trap_colour *first = objects_.colour(a), *second = objects_.colour(b);
    if (!first || !second) return false;
    for (size_t i = 0; i < inks_.size(); ++i) {
      if (has_ink(inks, i) && std::abs(first->tints[i] - second->tints[i]) >= kSame) return false;
    }
    return true;
  }

  // Only the inks that come from one of those above.
  bool add_once_more(const dl_member& trap, const trap_object& receiver, InkSet replaced,
                     const ColourPlaces& above) {
    std::vector<float> tints(inks_.size());
    tints_of_object(*trap.object, inks_, tints);
    const trap_colour* ground = objects_.colour(receiver.colour);
    for (size_t i = 0; i < tints.size(); ++i) {
      const float own = ground ? std::max(ground->tints[i], 0.0f) : 0;
      // Keeps just what the trap adds to its ground. For black 0.6 and cyan 0.4 on a ground of
      // cyan 0.4, with black replaced, black stays and cyan becomes absent.
      if (!has_ink(replaced, i) || tints[i] <= own + kSame) tints[i] = SpreadColor::kAbsent;
    }
    if (std::ranges::all_of(tints, [](float tint) { return tint < 0; })) return true;
    pixel_box near = kNoPixels, box;
    for (const auto& [number, place] : above) {
      const trap_colour* colour = objects_.colour(number);
      // An absent ink matches any tint, so only the inks left in the trap decide which colour it
      // came from.
      const auto is_same = [](float trap, float own) {
        return trap < 0 || std::abs(trap - own) < kSame;
      };
      if (colour && !colour->inert && std::ranges::equal(tints, colour->tints, is_same)) {
        near = unite(near, place);
      }
    }
    if (!intersect(trap.bounds, near, box)) return true;
    dl_object* mark = dl_object_alias(store_.pool(), *trap.object);
    dl_color_cursor color;
    dl_color_get_none(color);
    // Absent inks aren't listed in the new colour, and keep_unlisted leaves them as they are
    // below.
    if (!mark || !color_of_tints(inks_, tints, true, mark->state->screen, color) ||
        !dl_color_set_overprint(OverprintList::keep_unlisted, OverprintMerge::replace, 0, nullptr,
                                color)) {
      return false;
    }
    mark->color = color.entry;
    mark->flags &= ~kDlKnockout;
    return store_.keep(color.entry) && add({mark, box});
  }

  // Its fills stand for it only in the zones that they came from.
  bool add_where_not_choked(const trap_object& object, const dl_member& piece) {
    const trap_clip own = {piece.bounds, piece.object->state->clip->shapes()};
    for (const zone_area& area : areas_.all()) {
      if (is_choked_in(object, area)) continue;
      // Cutting narrows the clip, so each zone starts from a fresh copy. If the object gives way
      // in zone A but not in B, the piece is added within B and outside both, and its fills stand
      // for it in A.
      trap_clip clip = own;
      if (!areas_.cut_to(area, clip) || !add_within(piece, clip)) return false;
    }
    trap_clip rest = own;
    return areas_.cut_to_rest(rest) && add_within(piece, rest);
  }

  TrapStore& store_;
  ZoneAreas& areas_;
  TrapObjects& objects_;
  const std::vector<trap_ink>& inks_;
  dl_band* bands_;
  const bool negative_;
  edge_list* chokes_above_ = nullptr;     // of the object at hand
  InkSet spared_ = 0;                     // of its inks, those that go on there
  std::vector<const dl_object*> choked_;  // the last ones
  edge_list* choke_edges_ = nullptr;      // of these,
  pixel_box choke_box_ = kNoPixels;       // within this
  // Veils that have just been added, one behind the other.
  pixel_box veiled_ = kNoPixels;
  // While this is 0 no traps are due, and last_veil_ isn't read.
  InkSet replaced_ = 0;
  uint32_t last_veil_ = 0;
};

}  // namespace

// The body runs before store_ is destroyed, whose pool the new bands come from, so the page has
// its own back in time. This object has to live until output is over.
TrappedPage::~TrappedPage() {
  if (own_bands_) dl_page.bands = own_bands_;
}

bool TrappedPage::make() {
  const device_state& device = current_gstate->device;
  if (!trapping_is_active() || std::ranges::none_of(trap_zones(), is_enabled) || !dl_page.bands ||
      device.width < 1) {
    return true;
  }
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  if (std::ranges::any_of(trap_zones(), [](const trap_zone& zone) {
        return is_enabled(zone) && zone.settings.highlight != TrapHighlight::none;
      })) {
    monitor_printf("%%%%[ Warning: The page shows its traps, for Highlight traps is on ]%%%%\n");
  }
  DisplayListUse use;
  bool negative;
  if (!find_negative(negative)) return false;
  const pixel_box page = {0, 0, device.width - 1, device.height - 1};
  if (!store_.create()) return false;
  ZoneAreas areas(store_);
  TrapObjects objects(store_, page_colorants(*current_gstate), negative);
  if (!areas.make(page) || !objects.collect(page)) return false;
  // Every enabled zone runs before the first object is added, because find_chokes_above asks
  // objects higher up for chokes that a later zone may still give them.
  for (const zone_area& area : areas.all()) {
    if (is_enabled(*area.zone) && !trap_zone_run(objects, store_, areas, area)) return false;
  }

  auto has_changed = [](const trap_object& object) {
    return object.chokes || object.traps.first || object.speck_traps.first;
  };
  // Without chokes or traps the page keeps its own bands, and the destructor has nothing to put
  // back.
  if (std::ranges::none_of(objects.all(), has_changed)) return true;
  dl_band* bands = dl_new_bands(store_.pool(), &objects.all()[0].first());
  if (!bands) return false;
  TrappedBands trapped(store_, areas, objects, bands);
  for (trap_object& object : objects.all()) {
    if (!trapped.add(object)) return false;
  }
  // No further object comes to end a run of veils at the top of the page.
  if (!trapped.finish()) return false;
  // The swap waits until everything that can fail is done, so after an error the page still has
  // its own bands.
  own_bands_ = std::exchange(dl_page.bands, bands);
  return true;
}

}  // namespace rip
