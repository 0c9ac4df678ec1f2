// Converting joined objects: in a graphics state of their own, under the screens that they have.
#include "core/separation/recombination/joined_page.h"

#include <algorithm>
#include <bit>
#include <map>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "core/colour/color_chain.h"
#include "core/colour/color_settings.h"
#include "core/colour/color_setup.h"
#include "core/devices/progress_dial.h"
#include "core/dl/clip_states.h"
#include "core/dl/display_list.h"
#include "core/dl/dl_pattern.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/member_collector.h"
#include "core/dl/objects.h"
#include "core/dl/vignettes/vignette_colors.h"
#include "core/graphics/gstate.h"
#include "core/graphics/gstate_tags.h"
#include "core/graphics/protected_call.h"
#include "core/halftone/halftone_install.h"
#include "core/halftone/halftone_table.h"
#include "core/interp/dict.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/inks_below.h"
#include "core/separation/recombination/joined_pictures.h"
#include "core/separation/recombination/joined_pixels.h"
#include "core/separation/recombination/joined_samples.h"
#include "core/separation/recombination/knockouts.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/recombination/repeated_shapes.h"
#include "core/separation/recombination/second_colors.h"
#include "core/separation/separation_detection.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

namespace {

// The job's transfer functions have had their say on the plates.
bool use_plain_transfer() {
  color_settings* settings = color_settings_for_change(*current_gstate);
  if (settings) std::ranges::fill(settings->transfer, tone_setting{});
  return settings != nullptr;
}

// The device may give no dictionary here, or an empty one: that is no error, and the intercepts
// stay as they are. Otherwise the operator takes it from the operand stack, so it has to be pushed
// first.
bool use_intercepts_of_device() {
  const ps_object* intercepts = dict_lookup(current_gstate->page_device, sys::Preseparation);
  if (!intercepts || !intercepts->is(PsType::dict) || intercepts->dict->used == 0) return true;
  return push_operand(*intercepts) && op::setinterceptcolorspace();
}

// Works on a copy of the halftone state and replaces its screen, but also drops the transfer
// functions that come with it, or they could bring back what use_plain_transfer() has removed.
// Both the conversion under each screen and the replay of shadings go through here.
bool use_screen(int32_t screen) {
  halftone_state state = halftone_of(*current_gstate);
  state.screen = screen;
  state.default_transfer = ps_null();
  state.transfers.clear();
  return halftone_state_change(*current_gstate, std::move(state));
}

// Runs once over one page. Colours are first converted in place, screen by screen, and then the
// objects are handed to the display list in their order, so that blends can be judged by their
// final colours. When pixels are to be joined, the objects keep their plate colours and
// join_pixels() takes over instead.
class PageConversion {
 public:
  PageConversion(JoinedObjects& objects, std::span<const std::string> names)
      : joined_(objects),
        objects_(objects.all()),
        names_(names),
        inks_(page_colorants(*current_gstate), names, recombine_plate_inks()) {}

  bool run();

 private:
  bool set_up();
  bool bring_inks_together();
  bool make_plate_color(std::span<const float> tints, PlateSet plates);
  bool make_color(std::span<const float> tints, const ObjectInks& own);
  bool convert_color(const joined_object& joined);
  bool is_for_registration(std::span<const float> tints, const dl_object& object) const;
  bool convert_cell(const ObjectInks& own, PlateSet screened, const dl_pattern& pattern,
                    dl_member_list& cell);
  bool convert_pattern(const joined_object& joined);
  bool convert_under(int32_t screen);
  bool add_to_page(joined_object& joined);
  bool is_whole_vignette(std::span<const joined_object> members);
  bool add_vignette(std::span<joined_object> members);
  bool add_all();
  bool goes_on_as_blend(std::span<const joined_object> members) const;
  void judge_blends();
  bool step();
  bool paint_shading(joined_object& joined);
  std::map<std::pair<int, int32_t>, size_t> screens_of_plates() const;
  bool keeps_screens_as_pixels() const;
  bool use_screens_of_plates();
  bool join_pixels();

  JoinedObjects& joined_;
  std::span<joined_object> objects_;
  const std::span<const std::string> names_;
  JoinedInks inks_;
  // What screens have become in colour. Their inks are kept as long as this.
  using Cell = std::tuple<const dl_pattern*, dl_color_entry*, PlateSet, PlateSet, bool>;
  std::map<Cell, const dl_pattern*> cells_;
  ProgressDial dial_;
  int64_t done_ = 0;
};

bool PageConversion::set_up() {
  color_setup_changed = true;
  if (!op::initgraphics() || !halftone_follow_gstate(current_gstate) || !use_plain_transfer() ||
      !use_intercepts_of_device()) {
    return false;
  }
  std::ranges::fill(current_gstate->colour.overprint, false);
  if (current_gstate->tags) gstate_tags_release(std::exchange(current_gstate->tags, nullptr));
  return std::ranges::all_of(
      std::array{kFillColor, kImageColor, kShadingColor}, [&](int color_type) {
        return set_plates_color_space(*current_gstate, color_type, inks_.plate_count());
      });
}

// Inks that go their own way need less of it.
bool PageConversion::bring_inks_together() {
  if (!color_chain_validate(*current_gstate, kFillColor) ||
      !color_chain_validate(*current_gstate, kImageColor)) {
    return false;
  }
  auto managed = [](int color_type) {
    return current_gstate->colour.heads[color_type]->chain->managed;
  };
  const bool together = managed(kFillColor) || managed(kImageColor) || inks_.shares_inks();
  if (trapping_is_active() && !(recombine_join_repeated_shapes(joined_, inks_) &&
                                recombine_take_knockouts(joined_, inks_, managed(kFillColor)))) {
    return false;
  }
  if (together && !recombine_separate_pictures(joined_)) return false;
  // Cutting pictures ends in finish(), which puts the parts among the held objects. The span from
  // the constructor may be stale by now, so what follows has to use this one.
  objects_ = joined_.all();
  return recombine_settle_second_colors(joined_, together) &&
         (!together || recombine_lend_inks_below(joined_, inks_, managed(kFillColor)));
}

// What goes on like a blend on one plate, or stays as it is there, may be the stripes of a flag.
bool PageConversion::goes_on_as_blend(std::span<const joined_object> members) const {
  constexpr float kSameTint = 0.01f;
  const auto plates = size_t(inks_.plate_count());
  float before[kMostPlates], now[kMostPlates], widest = 0;
  int directions[kMostPlates] = {};
  PlateSet begun = 0;
  for (const joined_object& member : members) {
    if (!dl_object_is_captured(*member.object) || member.object->kind == DlKind::image) return true;
    const ObjectInks inks(member);
    tints_of_color(*inks.color, {now, plates});
    for (PlateSet left = inks.own; left; left &= left - 1) {
      const auto plate = size_t(std::countr_zero(left));
      // `before` has no value for a plate until a member has had ink there; `begun` tells, and the
      // first step counts as 0.
      const float step = begun >> plate & 1 ? now[plate] - before[plate] : 0;
      // Updated also when the step is too small to count. Steps of 0.005 are therefore each taken
      // as level, and don't add up to a direction.
      before[plate] = now[plate];
      if (std::abs(step) < kSameTint) continue;
      const int direction = step > 0 ? 1 : -1;
      if (directions[plate] == -direction) return false;
      directions[plate] = direction;
      widest = std::max(widest, std::abs(step));
    }
    begun |= inks.own;
  }
  return std::ssize(members) >= vm->user.VignetteMinFills ||
         steps_as_blends_do(members.size(), widest);
}

// Has to run while the members still have their plate tints, before convert_under(). Taking the
// mark away makes add_all() put the members on the page one by one. Objects with blend 0 belong to
// none and are passed over.
void PageConversion::judge_blends() {
  for (size_t first = 0, end; first < objects_.size(); first = end) {
    const uint32_t blend = objects_[first].blend;
    for (end = first + 1; end < objects_.size() && objects_[end].blend == blend;) ++end;
    if (blend && !goes_on_as_blend(objects_.subspan(first, end - first)))
      joined_.blend(blend).record.members_marked = false;
  }
}

bool PageConversion::step() {
  constexpr int64_t kObjectsAStep = 1024;
  if (++done_ % kObjectsAStep == 0) dial_.show(done_);
  return !poll_due() || poll();
}

// Plates outside the set are left out of the colour instead of getting level 0. For plates 0b101
// the colour gets two entries, kFirstPlateColorant + 0 and + 2, each with its own tint scaled to a
// plate level.
bool PageConversion::make_plate_color(std::span<const float> tints, PlateSet plates) {
  int32_t colorants[kMostPlates];
  uint16_t levels[kMostPlates];
  int count = 0;
  for (int plate = 0; plate < inks_.plate_count(); ++plate) {
    if (!(plates >> plate & 1)) continue;
    colorants[count] = kFirstPlateColorant + plate;
    levels[count++] = uint16_t(std::lround(tints[size_t(plate)] * kFullPlateByte));
  }
  return dl_color_make(count, colorants, levels, current_dl_color, 0);
}

// In current_dl_color. What overprints has been settled by the plates, also for black.
bool PageConversion::make_color(std::span<const float> tints, const ObjectInks& own) {
  if (recombine_joins_pixels) return make_plate_color(tints, own.own);
  // Put back after the conversion whether or not it worked, which is why the result is kept in
  // `converted` and not returned at once.
  const bool overprints = std::exchange(system_params.Overprint, false);
  const bool converted = set_color_values(*current_gstate, kFillColor, tints.data()) &&
                         color_chain_invoke_single(*current_gstate, kFillColor);
  system_params.Overprint = overprints;
  return converted &&
         inks_.apply_overprint(current_dl_color, own,
                               current_gstate->colour.heads[kFillColor]->chain->managed);
}

bool PageConversion::convert_color(const joined_object& joined) {
  dl_object& object = *joined.object;
  if (object.state->pattern) return convert_pattern(joined);
  const ObjectInks own(joined);
  float tints[kMostPlates];
  const std::span<float> each(tints, size_t(inks_.plate_count()));
  tints_of_color(*own.color, each);
  if (!make_color(tints, own)) return false;
  dl_object_set_color(object, current_dl_color);
  if (is_for_registration(each, object)) object.trap_role = TrapRole::inert;
  return true;
}

// What all plates have in full is there for registration, as what a job paints in All. Of two inks
// that may also be a rich black, but for lines. The four process inks are enough: a white or a
// varnish may go without.
bool PageConversion::is_for_registration(std::span<const float> tints,
                                         const dl_object& object) const {
  // With the four process plates and a fifth, tints of 1, 1, 1, 1, 0 leave no wanted plate
  // missing, so it is true; a 0.99 among the first four is below kFull and makes it false. When
  // the process plates aren't four, all plates but those kept apart are wanted. A page of one
  // plate never passes.
  constexpr float kFull = 0.999f;
  const PlateSet process = inks_.process_plates();
  const PlateSet wanted =
      std::popcount(process) == 4 ? process : inks_.all_plates() & ~joined_.plates_apart();
  PlateSet full = 0;
  for (size_t plate = 0; plate < tints.size(); ++plate)
    full |= PlateSet{tints[plate] > kFull} << plate;
  return (wanted & ~full) == 0 &&
         (tints.size() > 2 || (tints.size() == 2 && object.trap_role == TrapRole::stroke));
}

// Each member has full ink or none on the plates that have the screen, and what the others have.
bool PageConversion::convert_cell(const ObjectInks& own, PlateSet screened,
                                  const dl_pattern& pattern, dl_member_list& cell) {
  float tints[kMostPlates];
  tints_of_color(*own.color, {tints, size_t(inks_.plate_count())});
  for (dl_member_block* block = pattern.cell.first; block; block = block->next) {
    for (const dl_member& member : block->members()) {
      for (int plate = 0; plate < inks_.plate_count(); ++plate) {
        if (screened >> plate & 1) tints[plate] = member.object->color->levels()[0] > 0;
      }
      dl_object* copy = dl_object_alias(mm_pool_dl, *member.object);
      if (!copy || !make_color(tints, own)) return false;
      // The alias still has the pointer to the member's colour but no reference of its own.
      // Without clearing it, setting the new colour could give up one that belongs to the
      // original.
      copy->color = nullptr;
      dl_object_set_color(*copy, current_dl_color);
      if (!dl_members_add(cell, copy, member.bounds)) return false;
      dl_announce_levels(*copy);
    }
  }
  return true;
}

// Gray that was painted as the bitmap of its screen.
bool PageConversion::convert_pattern(const joined_object& joined) {
  dl_object& object = *joined.object;
  const dl_state& state = *object.state;
  const ObjectInks own(joined);
  const PlateSet screened = joined.screened ? joined.screened : own.own;
  // Objects that agree in pattern, colour and plates share one converted cell; a null entry is one
  // that has just been made. The reference stays valid while the cell is filled, as a std::map
  // doesn't move its entries.
  const dl_pattern*& converted = cells_[{state.pattern, own.color, own.own, screened, own.lent}];
  if (!converted) {
    auto pattern = pool_new<dl_pattern>(mm_pool_dl, *state.pattern);
    if (!pattern) return false;
    pattern->cell = {};
    // Colours are compared by address in the key. Holding a reference keeps this one from being
    // freed and its address taken by another colour, which would then find the wrong cell.
    dl_color_addref(own.color);
    if (!convert_cell(own, screened, *state.pattern, pattern->cell)) return false;
    converted = pattern.release();
  }
  object.state = dl_state_for(state.clip, state.screen, converted, state.tags);
  if (recombine_joins_pixels) return object.state;
  dl_color_cursor any;
  dl_color_get_white(any);
  dl_object_set_color(object, any);
  return object.state;
}

// Each screen needs colour chains of its own, so its objects are converted together.
bool PageConversion::convert_under(int32_t screen) {
  if (!use_screen(screen)) return false;
  for (size_t i = 0, count; i < objects_.size(); i += count) {
    const dl_object& object = *objects_[i].object;
    const bool image = object.kind == DlKind::image;
    // A picture takes its partners along, among them the parts that were cut from it, since those
    // are put in behind it as partners. Other kinds go one at a time, so their partners get a turn
    // of their own.
    for (count = 1; image && i + count < objects_.size() && objects_[i + count].partner;) ++count;
    // Passed over are recorded shadings, which add_to_page() replays, and sources that aren't
    // pictures. For a picture and its partners, the first one's screen decides when they are
    // converted.
    if (object.state->screen != screen || object.kind == DlKind::group ||
        !dl_object_is_captured(object) || (objects_[i].is_source && !image)) {
      continue;
    }
    const bool done = image ? image_recombine_object(objects_.subspan(i, count), inks_)
                            : convert_color(objects_[i]);
    if (!done || !step()) return false;
  }
  return true;
}

bool PageConversion::add_to_page(joined_object& joined) {
  dl_object* object = joined.object;
  if (joined.is_source) return dl_object_free(object), step();
  if (!dl_object_is_captured(*object)) {
    return dl_page_add_object(object, joined.bounds) != AddResult::no_memory && step();
  }
  // What is still captured here is a recorded shading. Its replay paints right onto the page with
  // the current graphics state, so trap intent and screen have to be set before it. It counts
  // twice because convert_under() has passed over it.
  current_gstate->trap_intent = object->trap_role != TrapRole::inert;
  const bool done = use_screen(object->state->screen) &&
                    shading_replay(static_cast<dl_group&>(*object), ObjectInks(joined), inks_);
  dl_object_free(object);
  done_ += 2;
  return done;
}

// Not when its ends have turned out to be blank.
bool PageConversion::is_whole_vignette(std::span<const joined_object> members) {
  // Members without ink don't count towards the bounds. If a blend reaches from 0 to 100 and its
  // last stripe, from 90, has become blank, the rest ends at 90, doesn't contain the blend's
  // bounds, and it isn't whole. Members that have all ended in the same colour make no vignette
  // either.
  const joined_blend& blend = joined_.blend(members[0].blend);
  pixel_box bounds = kNoPixels;
  for (const joined_object& member : members) {
    if (!dl_color_is_none(member.object->color)) bounds = unite(bounds, member.bounds);
  }
  auto differs = [&](const joined_object& member) {
    return member.object->color != members[0].object->color;
  };
  return blend.record.members_marked && unite(bounds, blend.bounds) == bounds &&
         std::ranges::any_of(members, differs);
}

bool PageConversion::add_vignette(std::span<joined_object> members) {
  MemberCollector collector;
  for (joined_object& member : members) {
    if ((!dl_color_is_none(member.object->color) && !collector.add(member.object, member.bounds)))
      return false;
  }
  dl_member_list list = collector.take();
  dl_group* group = vignette_make_group(list, joined_.blend(members[0].blend).record);
  done_ += std::ssize(members) - 1;
  return group && dl_page_add_object(group, group->members.bounds) != AddResult::no_memory &&
         step();
}

bool PageConversion::add_all() {
  for (size_t first = 0, end; first < objects_.size(); first = end) {
    const uint32_t blend = objects_[first].blend;
    for (end = first + 1; end < objects_.size() && objects_[end].blend == blend;) ++end;
    const std::span<joined_object> stretch = objects_.subspan(first, end - first);
    const bool done = blend && is_whole_vignette(stretch)
                          ? add_vignette(stretch)
                          : std::ranges::all_of(
                                stretch, [this](joined_object& each) { return add_to_page(each); });
    if (!done) return false;
  }
  return true;
}

// Only now, when its colours need not wait for those of the other plates any more.
bool PageConversion::paint_shading(joined_object& joined) {
  auto& recorded = static_cast<dl_group&>(*joined.object);
  // The collector has to be there before the replay, so that what is painted goes to it and not to
  // the page. Inks made from nothing but the plate count keep the result in plate colours.
  MemberCollector collector;
  if (!shading_replay(recorded, ObjectInks(joined), JoinedInks(inks_.plate_count()))) return false;
  dl_member_list painted = collector.take();
  if (painted.empty()) return dl_color_set_none(recorded.color), true;
  dl_object_free(&recorded);
  joined.object = painted.first->members()[0].object;
  // The object now belongs to `joined`. With the count at 0, freeing the list leaves it alone.
  painted.first->count = 0;
  dl_members_free(painted);
  return true;
}

// By plate and screen, so many objects.
std::map<std::pair<int, int32_t>, size_t> PageConversion::screens_of_plates() const {
  // An object on plates 0 and 2 with screen 7 counts for {0, 7} and for {2, 7}. The map sorts by
  // plate first, and both callers rely on the screens of a plate being neighbours.
  std::map<std::pair<int, int32_t>, size_t> counts;
  for (const joined_object& joined : objects_) {
    if (!dl_object_is_captured(*joined.object)) continue;
    for (PlateSet plates = plates_of_color(*joined.object->color); plates; plates &= plates - 1)
      ++counts[{std::countr_zero(plates), joined.object->state->screen}];
  }
  return counts;
}

// Pictures may have screens of their own, which pixels would lose.
bool PageConversion::keeps_screens_as_pixels() const {
  const auto counts = screens_of_plates();
  const auto same_plate = [](const auto& one, const auto& next) {
    return one.first.first == next.first.first;
  };
  // Two neighbours of the same plate, such as {0, 7} and {0, 9}, mean that a plate has more than
  // one screen. Contone pages have none to lose.
  return page_colorants(*current_gstate).contone() ||
         std::ranges::adjacent_find(counts, same_plate) == counts.end();
}

// Of each plate the one that most of its objects have.
bool PageConversion::use_screens_of_plates() {
  const auto counts = screens_of_plates();
  // Merely holds a state to which take_screen() adds one plate's screen after another. With no
  // captured object there is no state, and that is a success.
  dl_object page = {};
  for (auto at = counts.begin(), next = at; at != counts.end(); at = next) {
    auto commonest = at;
    for (; next != counts.end() && next->first.first == at->first.first; ++next) {
      if (next->second > commonest->second) commonest = next;
    }
    const auto [plate, screen] = commonest->first;
    if (!page.state) page.state = dl_state_for(nullptr, screen);
    if (!page.state || !joined_.take_screen(page, screen, plate)) return false;
  }
  return !page.state || use_screen(page.state->screen);
}

bool PageConversion::join_pixels() {
  if (!use_screens_of_plates()) return false;
  for (joined_object& joined : objects_) {
    dl_object& object = *joined.object;
    if (!dl_object_is_captured(object)) continue;
    object.flags &= uint8_t(~kDlKnockout);
    // Patterns and shadings have to be ordinary objects in plate colours before pixels can be
    // joined. paint_shading() may free the object and put another in its place, so `object` must
    // not be used after it.
    if ((object.state->pattern && !convert_pattern(joined)) ||
        (object.kind == DlKind::group && !paint_shading(joined))) {
      return false;
    }
  }
  return recombine_join_pixels(objects_, inks_, names_);
}

bool PageConversion::run() {
  const int64_t total = 2 * std::ssize(objects_);
  dial_.open("Recombining Separations", total);
  if (!set_up()) return false;
  bool parted = false;
  if (!recombine_joins_pixels && !trapping_is_active() && inks_.shares_inks() &&
      keeps_screens_as_pixels() && !recombine_find_parted_inks(joined_, inks_, false, parted)) {
    return false;
  }
  if (parted && !recombine_turn_to_pixels(objects_)) return false;
  if (recombine_joins_pixels) return join_pixels();
  if (!bring_inks_together()) return false;
  judge_blends();
  std::set<int32_t> screens;
  for (const joined_object& joined : objects_) screens.insert(joined.object->state->screen);
  if (!std::ranges::all_of(screens, [this](int32_t screen) { return convert_under(screen); }) ||
      !add_all()) {
    return false;
  }
  dial_.show(total);
  return true;
}

}  // namespace

bool recombine_convert_page(JoinedObjects& objects, std::span<const std::string> names) {
  // These two last until the return, so painting during the conversion is neither searched for
  // separations nor reported to the hooks again. leave() gets the result in either case, also when
  // the state was never ready.
  DetectionSuspended no_marks;
  HooksSuspended seen_on_the_plates;
  ProtectedState state(0, 0);
  dl_page.has_joined_plates = true;
  return state.leave(state.ready() && PageConversion(objects, names).run());
}

}  // namespace rip
