// Heads and their chains, and colours on their way through them.
#include "core/colour/color_chain.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "core/colour/chain_construction.h"
#include "core/colour/cie/cie_space.h"
#include "core/colour/cie/icc_based.h"
#include "core/colour/color_settings.h"
#include "core/colour/color_setup.h"
#include "core/colour/rendering_intents.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/ink_names.h"
#include "core/interp/low_memory.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/recombination/undecided_page.h"
#include "core/separation/separation_detection.h"

namespace rip {
namespace {

// Chains that were used last, whoever still refers to them. Jobs switch between a few colour spaces
// all the time.
constexpr size_t kRecentChains = 16;
// Kept in order of last use, front first; an entry that isn't null holds a reference of its own,
// so a chain outlives the heads that used it.
color_chain* recent_chains[kRecentChains];

// Goes into the key of a chain, so raising it makes the chains built before it mismatch at their
// next validation, without having to find them.
uint32_t setup_serial;  // of what is true for all graphics states

// Takes a null slot, too. The slot is cleared before the count drops, so it never points to a
// chain that is gone.
void chain_release(color_chain*& slot) {
  color_chain* chain = slot;
  slot = nullptr;
  if (chain && --chain->references == 0) PoolDelete<color_chain>{mm_pool_color}(chain);
}

// Counts up before it releases: if the slot already holds this very chain as its last owner, the
// other order would delete what is about to be stored.
void share_chain(color_chain*& slot, color_chain* chain) {
  ++chain->references;
  chain_release(slot);
  slot = chain;
}

// Keeps a chain while colours run through it: what links run may set another colour.
class ChainInUse {
 public:
  explicit ChainInUse(color_chain* chain) : chain_(chain) { ++chain_->references; }
  ~ChainInUse() { chain_release(chain_); }
  ChainInUse(const ChainInUse&) = delete;
  ChainInUse& operator=(const ChainInUse&) = delete;

 private:
  color_chain* chain_;
};

// Images are picked out first; the comparison then leans on the order of the colour types, with
// those from kShadingColor on counting as shadings.
ColorUse use_of(int color_type) {
  if (color_type == kImageColor) return ColorUse::image;
  return color_type >= kShadingColor ? ColorUse::shading : ColorUse::paint;
}

// Gathers what a chain was built from, so equal keys mean that one chain serves both. The
// component values are left out: setting another colour in the same space keeps the chain. The
// head must exist.
chain_key key_for(const gstate_record& gstate, int color_type) {
  const color_chain_head& head = *gstate.colour.heads[color_type];
  // -1 stands for no interception. Only with a separation captured is it asked whether the page is
  // undecided.
  const int32_t captured =
      recombine_is_intercepting() ? recombine_separation_of(gstate, color_type) : -1;
  return {head.kind,
          use_of(color_type),
          head.fingerprint,
          gstate.colour.settings->serial,
          page_colorants(gstate).serial,
          setup_serial,
          captured,
          captured >= 0 && recombine_is_undecided(),
          !sepdetect_named_plate(page_colorants(gstate)).empty() && sepdetect_in_placed_picture(),
          head.grays};
}

// Gives a borrowed pointer; the caller has to take its own reference with share_chain(). With
// ReuseColorChains off nothing is found here, but a head still goes on using the chain it already
// has.
color_chain* find_recent(const chain_key& key) {
  if (!system_params.ReuseColorChains) return nullptr;
  auto found = std::find_if(std::begin(recent_chains), std::end(recent_chains),
                            [&](color_chain* chain) { return chain && chain->key == key; });
  if (found == std::end(recent_chains)) return nullptr;
  // Moves the hit to the front and the ones before it back by one: A B C with a hit on C becomes C
  // A B.
  std::rotate(recent_chains, found, found + 1);
  return recent_chains[0];
}

// The last entry, the one unused for longest, is turned to the front, and share_chain() then
// releases it in favour of the new chain. An empty entry there is filled in the same way.
void remember(color_chain* chain) {
  std::rotate(recent_chains, std::end(recent_chains) - 1, std::end(recent_chains));
  share_chain(recent_chains[0], chain);
}

// Without links the values go straight to the end of the chain, which takes 0 to 1.
Interval range_in(const color_chain& chain, int component) {
  return chain.first ? chain.first->range(component) : Interval{0, 1};
}

// One gray tells, whatever form the profile has.
bool find_gray_kind(gstate_record& gstate, const color_chain_head& head, color_chain& chain) {
  // Other spaces leave gray_kind as it is, and that is no failure.
  if (!space_is_cie(head.kind) && head.kind != SpaceKind::icc_based) return true;
  // The test colours below only mean a medium gray where components run from 0 to 1, so a space
  // with another range, such as -100 to 100, is passed over.
  for (int i = 0; i < head.ncomps; ++i) {
    const Interval range = range_in(chain, i);
    if (range.low != 0 || range.high != 1) return true;
  }
  // Four components are taken as inks, so their gray is black ink alone; one or three take .25 for
  // each.
  constexpr float kGray[] = {.25f, .25f, .25f}, kGrayInk[] = {0, 0, 0, .75f};
  constexpr float kNearly = 0.02f;
  const int count = head.ncomps;
  const std::span<const float> gray = {count == 4 ? kGrayInk : kGray, size_t(count)};
  float light[3];
  SpaceKind to = SpaceKind::device_rgb;
  // Runs through links made just for this, not through `chain`, which is still being built and
  // serves here only for its ranges.
  if (!color_convert(gstate, head.space, gray, to, light)) return false;
  // Results of .50 .51 .505 lie .01 apart and count as gray; .50 .53 .51 lie .03 apart and do not.
  const auto [least, most] = std::minmax({light[0], light[1], light[2]});
  if (most - least <= kNearly) chain.gray_kind = device_space_of(count);
  return true;
}

// Until the chain is complete it belongs to the local pointer, so a failure deletes it and leaves
// the head with the chain it had.
bool build_chain(gstate_record& gstate, int color_type, const chain_key& key) {
  auto chain = pool_new<color_chain>(mm_pool_color);
  if (!chain) return false;
  chain->key = key;
  if (!color_chain_construct(gstate, *gstate.colour.heads[color_type], *chain) ||
      (recombine_is_active() &&
       !find_gray_kind(gstate, *gstate.colour.heads[color_type], *chain))) {
    return false;
  }
  // Other graphics states may share this head and keep their old chain, so the head is made unique
  // before its chain is exchanged. Ownership then passes from the local pointer to the head, and
  // remember() adds the reference of the list.
  color_chain_head*& slot = gstate.colour.heads[color_type];
  if (!color_chain_head_make_unique(slot)) return false;
  chain_release(slot->chain);
  slot->chain = chain.release();
  remember(slot->chain);
  return true;
}

// After a restore chains may refer to what is no more, and the parameters are others.
bool forget_after_restore(int level) {
  // Chains that heads still hold are not released here; the new serial makes validation replace
  // them when they are next wanted.
  ++setup_serial;
  for (color_chain*& chain : recent_chains) chain_release(chain);
  parsed_records_restore(level);
  job_profiles_restore(level);
  return true;
}

// Level 0 comes in the middle of allocations, level 1 only between operators.
bool purge_for_memory(int level) {
  bool freed = converted_colors::purge(level > 0);
  // The purge of parsed records stands on the left so that it runs even when the converted colours
  // have already freed something.
  return (level > 0 && parsed_records_purge()) || freed;
}

// Head and component values share one block, with the values right behind the struct. The values
// start at 0, which set_initial_color() builds on.
color_chain_head* new_head(SpaceKind kind, int ncomps) {
  size_t size = sizeof(color_chain_head) + static_cast<size_t>(ncomps) * sizeof(float);
  void* block = mm_sac_alloc(mm_pool_color, size);
  if (!block) return nullptr;
  auto* head = new (block) color_chain_head;
  head->kind = kind;
  head->ncomps = static_cast<uint16_t>(ncomps);
  std::fill_n(head->values(), ncomps, 0.0f);
  return head;
}

}  // namespace

// Empties the list without releasing its entries, so this belongs to the start, before a chain has
// been remembered.
void color_chains_init() {
  register_restore_hook(forget_after_restore);
  std::fill(std::begin(recent_chains), std::end(recent_chains), nullptr);
  converted_colors::init();
  parsed_records_init();
  job_profiles_init();
  set_purge_action(PurgeAction::color_caches, purge_for_memory);
}

// ---------------------------------------------------------------- heads

bool color_chain_head_make_unique(color_chain_head*& slot) {
  // A head is shared until somebody wants to change it, and this must come before such a change.
  // On failure the slot keeps the shared head. Pointers to the old head or its values no longer
  // lead to what the slot holds once a copy was made.
  if (slot->references == 1) return true;
  color_chain_head* copy = new_head(slot->kind, slot->ncomps);
  if (!copy) return false;
  // Assigning the struct does not reach the values behind it, so they are copied on their own.
  std::copy_n(slot->values(), slot->ncomps, copy->values());
  *copy = *slot;
  // The assignment has also copied the count of the old head, which is wrong for a copy with one
  // owner.
  copy->references = 1;
  // The record belongs to one head, which deletes it on release; two heads with the same pointer
  // would delete it twice. The copy starts without one.
  copy->op_record = nullptr;
  // The chain, unlike the record, is shared, so the copy counts as one more user.
  if (copy->chain) ++copy->chain->references;
  --slot->references;
  slot = copy;
  return true;
}

// The last reference also gives up the chain and deletes the overprint record. The size of the
// block is worked out again from ncomps, so that must not change during the life of a head.
void color_chain_head_release(color_chain_head*& slot) {
  color_chain_head* head = slot;
  slot = nullptr;
  if (!head || --head->references > 0) return;
  chain_release(head->chain);
  if (head->op_record) PoolDelete<overprinting>{mm_pool_color}(head->op_record);
  mm_sac_free(mm_pool_color, head, sizeof(color_chain_head) + head->ncomps * sizeof(float));
}

// Brings the head a chain that fits the state as it is now: its own if the key still matches, else
// a recent one, else a new one. Afterwards the slot may hold another head, so callers fetch it
// again.
bool color_chain_validate(gstate_record& gstate, int color_type) {
  // Must come before the key is made, or the key would carry the old serial and match a chain of
  // the old setup.
  if (color_setup_changed) {
    color_setup_changed = false;
    ++setup_serial;
  }
  color_chain_head*& slot = gstate.colour.heads[color_type];
  if (!slot) return raise_error(PsError::undefined);
  chain_key key = key_for(gstate, color_type);
  if (slot->chain && slot->chain->key == key) return true;
  color_chain* recent = find_recent(key);
  if (!recent) return build_chain(gstate, color_type, key);
  // The list keeps `recent` alive meanwhile. Without a head of its own, this state would exchange
  // the chain for the others that share the head.
  if (!color_chain_head_make_unique(slot)) return false;
  share_chain(slot->chain, recent);
  return true;
}

// ---------------------------------------------------------------- setting spaces and colours

namespace {

// The device space that a CIE-based one stands for, if it does.
SpaceKind taken_for(const color_chain_head& head) {
  // Reads the chain only for kinds that can stand for another, so a head of a device space may
  // come here without one.
  bool may = head.kind <= SpaceKind::cie_based_defg || head.kind == SpaceKind::icc_based;
  return may && head.chain->base_kind != SpaceKind::none ? head.chain->base_kind : head.kind;
}

// All components are 0 so far. Unless the space is a device space the head has its chain.
void set_initial_color(color_chain_head& head) {
  float* values = head.values();
  // Goes by the space stood for: an ICC-based space taken for CMYK starts as 0 0 0 1, like CMYK
  // itself.
  const SpaceKind kind = taken_for(head);
  if (kind == SpaceKind::device_cmyk || kind == SpaceKind::transparent_cmyk) {
    values[3] = 1;
  } else if (kind == SpaceKind::separation || kind == SpaceKind::device_n) {
    // Tints start at full ink.
    std::fill_n(values, head.ncomps, 1.0f);
  } else if (space_is_cie(kind) || kind == SpaceKind::icc_based) {
    // 0 where the range allows it, else the nearest limit: a range of .2 to 1 starts at .2, one of
    // -100 to 100 at 0.
    for (int i = 0; i < head.ncomps; ++i) values[i] = float(clip(0, range_in(*head.chain, i)));
  }
  // Colours of device spaces themselves show by their values that they are black.
  head.initial_black = (space_is_device(kind) && kind != head.kind) ||
                       kind == SpaceKind::cal_gray || kind == SpaceKind::cal_rgb;
}

// Rests on the order of SpaceKind: kinds from transparent_gray on have no ranges of their own. For
// those and for tints, 0 to 1 holds and no chain has to be built to learn it.
bool has_own_ranges(const color_chain_head& head) {
  return !space_takes_tints(head.kind) && head.kind < SpaceKind::transparent_gray;
}

}  // namespace

// The new head is complete before the old one is released, so a failure leaves the current space.
// No chain is built here; that waits until validation.
bool set_device_color_space(gstate_record& gstate, int color_type, SpaceKind kind) {
  int ncomps = device_components(kind);
  color_chain_head* head = new_head(kind, ncomps);
  if (!head) return false;
  set_initial_color(*head);
  color_chain_head_release(gstate.colour.heads[color_type]);
  gstate.colour.heads[color_type] = head;
  return true;
}

// Leaves out set_initial_color(), so the tints stay at 0 instead of the full ink that a DeviceN
// space set by a job starts with.
bool set_plates_color_space(gstate_record& gstate, int color_type, int plates) {
  color_chain_head* head = new_head(SpaceKind::device_n, plates);
  if (!head) return false;
  color_chain_head_release(gstate.colour.heads[color_type]);
  gstate.colour.heads[color_type] = head;
  return true;
}

bool set_color_space(gstate_record& gstate, int color_type, const ps_object& space) {
  SpaceKind kind;
  int ncomps;
  if (!color_space_lookup(space, kind, ncomps)) return false;
  color_chain_head* head = new_head(kind, ncomps);
  if (!head) return false;
  head->space = space;
  // Made from the contents, so the same space set again from another array can find its chain.
  // Device spaces are told apart by their kind alone.
  if (!space_is_device(kind)) head->fingerprint = contents_fingerprint(space);
  // Validation works on the slot of the graphics state, so the new head has to be in place first.
  // The old one is held back until all has succeeded, and returns if the chain can't be built.
  color_chain_head* before = gstate.colour.heads[color_type];
  gstate.colour.heads[color_type] = head;
  if (space_is_device(kind) || color_chain_validate(gstate, color_type)) {
    // Fetched from the slot again, since validation may have put another head there. Spaces that
    // are not device spaces need the chain by now for their ranges.
    set_initial_color(*gstate.colour.heads[color_type]);
    color_chain_head_release(before);
    return true;
  }
  color_chain_head_release(gstate.colour.heads[color_type]);
  gstate.colour.heads[color_type] = before;
  return false;
}

bool color_component_range(gstate_record& gstate, int color_type, int component, Interval& range) {
  range = {0, 1};
  if (!has_own_ranges(*gstate.colour.heads[color_type])) return true;
  if (!color_chain_validate(gstate, color_type)) return false;
  const color_chain_head& head = *gstate.colour.heads[color_type];
  // A space taken for a device space keeps the 0 to 1 from above, whatever its own ranges say.
  if (taken_for(head) == head.kind) range = range_in(*head.chain, component);
  return true;
}

bool base_space_component_range(gstate_record& gstate, int color_type, int component,
                                Interval& range) {
  if (!color_chain_validate(gstate, color_type)) return false;
  // The first link leads into the base space, so the range its components may have is that of the
  // second link's input. With no second link they go to the end of the chain, in 0 to 1.
  const color_link* first = gstate.colour.heads[color_type]->chain->first.get();
  range = first && first->next ? first->next->range(component) : Interval{0, 1};
  return true;
}

bool set_color_values(gstate_record& gstate, int color_type, const float* values) {
  color_chain_head*& slot = gstate.colour.heads[color_type];
  // Ranges come from the chain, so it is validated before the head is made unique and written to.
  // Device colours skip this and can be set without a chain.
  const bool ranged = has_own_ranges(*slot);
  if (ranged && !color_chain_validate(gstate, color_type)) return false;
  if (!color_chain_head_make_unique(slot)) return false;
  float* own = slot->values();
  if (ranged && taken_for(*slot) == slot->kind) {
    for (int i = 0; i < slot->ncomps; ++i)
      own[i] = float(clip(values[i], range_in(*slot->chain, i)));
    // An index is cut, not rounded, after clipping: 2.7 looks up entry 2.
    if (slot->kind == SpaceKind::indexed) own[0] = std::trunc(own[0]);
  } else {
    std::transform(values, values + slot->ncomps, own, unit_value);
  }
  // Both describe the colour that was there before; a colour set explicitly is no longer the
  // initial black, even with the same values.
  slot->unpainted_mask = 0;
  slot->initial_black = false;
  return true;
}

// ---------------------------------------------------------------- converting colours

namespace {

bool names_colorants(SpaceKind kind) {
  return kind == SpaceKind::separation || kind == SpaceKind::device_n;
}

// `trace` is what counts as no ink.
bool is_neutral(SpaceKind kind, const float* values, float trace) {
  // RGB and CMY are neutral if all three are close to the first, so with a trace of .02, .50 .51
  // .50 is. CMYK needs its first three near 0, RGBK near 1, and the fourth doesn't matter. Named
  // colorants never count as neutral, other kinds always do.
  auto first_three_are = [=](float wanted) {
    return std::all_of(values, values + 3,
                       [=](float value) { return std::fabs(value - wanted) <= trace; });
  };
  if (kind == SpaceKind::device_rgb || kind == SpaceKind::cmy) return first_three_are(values[0]);
  if (kind == SpaceKind::device_cmyk) return first_three_are(0);
  if (kind == SpaceKind::rgbk) return first_three_are(1);
  return !names_colorants(kind);
}

// Carries one colour through the links, on a copy of the given values, so links that set another
// colour can't change it on the way. `values` points into the object itself: a copy of the object
// would go on pointing at the first one's buffers.
struct ColorInTransit {
  color_marks marks;
  bool colored = false;  // before a link has hidden it; known only while detection watches
  float trace;           // of an ink that counts as none
  float* values = buffers[0];
  float buffers[2][kMostComponents];

  // Expects count to be no more than kMostComponents.
  ColorInTransit(const float* given, int count, color_marks marks, float trace = 0)
      : marks(marks), trace(trace) {
    std::copy_n(given, count, buffers[0]);
  }
  // Without links it succeeds and the values stay as given. After a failure they are those from
  // before the failing link.
  bool pass(color_link* link) {
    for (; link; link = link->next.get()) {
      // Picks the buffer that `values` is not in, so a link never writes over its own input.
      float* out = buffers[values == buffers[0]];
      // Looked at before the conversion, since a link to gray loses the hue and one from named
      // colorants loses the names. Once found, colour stays noted for the rest of the way.
      if (sepdetect_watch && (link->to == SpaceKind::device_gray || names_colorants(link->from))) {
        colored = colored || !is_neutral(link->from, values, trace);
      }
      if (!link->convert(values, out, marks)) return false;
      values = out;
    }
    return true;
  }
};

// `color` is as it was set.
bool decide_as_set(const color_chain& chain, ColorInTransit& color, bool mode,
                   overprinting& decision) {
  // The colour runs to the end of the as_set chain, where the decision is made in the colorants of
  // that end; overprint_as_set() then puts it in terms of the real ones.
  if (!color.pass(chain.as_set->first.get())) return false;
  chain.as_set->end.overprint_decide(color.values, color.marks, mode, decision);
  overprint_as_set(chain, decision);
  return true;
}

// Images and shadings go by their space, since most of their colours never pass here.
bool has_only_grays(const color_chain& chain) {
  // An indexed space says nothing by itself, so the link after it, which starts from the base
  // space, is asked. With no link left, the end of the chain tells.
  const color_link* link = chain.first.get();
  if (link && link->from == SpaceKind::indexed) link = link->next.get();
  const SpaceKind kind = link ? link->from : chain.end->kind();
  return !chain.as_set &&
         (chain.key.grays || kind == SpaceKind::device_gray || kind == SpaceKind::transparent_gray);
}

// The kind is tested first, since only a Separation space has the name of its ink as element 1 of
// its array.
bool belongs_to_plate(const color_chain_head& head) {
  return head.kind == SpaceKind::separation &&
         sepdetect_is_ink_of_plate(ink_name_text(head.space.array[1]));
}

void note_for_detection(const color_chain& chain, const ColorInTransit& color) {
  const device_link& end = *chain.end;
  // Nothing is painted on any plate, so there is nothing to learn. The test for an empty list
  // guards the look at the first colorant here and below.
  if (end.colorants().empty() || end.colorants()[0] == kColorantNone) return;
  const bool many = chain.key.use != ColorUse::paint;
  if (!many && end.colorants()[0] == kColorantAll && sepdetect_screen_tells_plate()) {
    return sepdetect_note_registration();
  }
  // Colour counts if a link has hidden it, if it is still there at the end, or if an image or
  // shading comes from a space that can hold more than grays.
  if (color.colored || !is_neutral(end.kind(), color.values, color.trace) ||
      (many && !has_only_grays(chain))) {
    return sepdetect_note_setcolor();
  }
  // The last input is the black of CMYK or the only value of a gray; in neutral RGB it is as good
  // as the others.
  const float gray = color.values[end.inks().inputs() - 1];
  // Tells whether the paint is a tint: with a trace of .01, .5 is one, 0 and 1 are not. Images and
  // shadings always count as tints.
  sepdetect_note_paint(many || (gray > color.trace && gray < 1 - color.trace));
}

// Replaces what the links have made of black. Without links for black the end adjusts the values
// itself; otherwise pure black ink, 0 0 0 1, takes the separate way.
bool keep_black(const color_chain& chain, ColorInTransit& color) {
  if (!chain.black) return chain.end->keep_black(color.values), true;
  std::fill_n(color.values, 3, 0.0f);
  color.values[3] = 1;
  return color.pass(chain.black.get());
}

// Some programs never write a component as 0: black is 0.003 0.003 0.003 in the EPS files of
// LibreOffice. Less than a step of eight bits from black is black, with all that holds for it.
bool is_meant_as_black(const color_chain_head& head) {
  // 1/255 is about .0039, so .003 counts as black and .004 does not. All three components have to
  // be below it.
  constexpr float kStep = 1.0f / 255;
  return head.kind == SpaceKind::device_rgb && head.chain->key.use == ColorUse::paint &&
         std::all_of(head.values(), head.values() + 3, [](float value) { return value < kStep; });
}

// On a page that a job has named as the plate of an ink.
bool is_meant_as_gray(const color_chain_head& head) {
  return head.kind == SpaceKind::device_rgb && head.chain->key.use == ColorUse::paint &&
         gray_is_ink_of_plate() && is_gray_on_plate(head.kind, head.values());
}

// Turns the colour of a head into the current display list colour, without looking at kept ones.
// The caller has to hold the chain, since the links may set another colour and so take the head's
// reference away.
bool make_color(const color_chain_head& head, color_marks marks, bool mode) {
  color_chain& chain = *head.chain;
  constexpr float kBlack[3] = {};
  const float* values = is_meant_as_black(head) ? kBlack : head.values();
  float grays[3];
  if (is_meant_as_gray(head)) {
    // Takes the first component for all three, so .50 .505 .50 becomes an exact gray. If the
    // colour was meant as black, `values` already points to zeros and the result stays black.
    std::fill_n(grays, 3, values[0]);
    values = grays;
  }
  // Asked before links run, which may set another colour.
  const bool is_of_plate = sepdetect_watch && belongs_to_plate(head);
  ColorInTransit color(values, head.ncomps, marks, chain.end->inks().trace());
  overprinting overprint;
  // Overprinting is decided on the colour as it was set, in a transit of its own, so that `color`
  // still starts from the given values.
  if (chain.as_set && (marks.overprint || vm->user.OverprintBlack)) {
    ColorInTransit as_set(values, head.ncomps, marks);
    if (!decide_as_set(chain, as_set, mode, overprint)) return false;
  }
  if (!color.pass(chain.first.get())) return false;
  // Comes after the links and before detection and overprinting, so both of these judge the black
  // that is really painted.
  if (color.marks.black && !keep_black(chain, color)) return false;
  if (sepdetect_watch && !is_of_plate) note_for_detection(chain, color);
  if (!chain.as_set) chain.end->inks().overprint_decide(color.values, color.marks, mode, overprint);
  if (!chain.end->make_color(color.values, overprint)) return false;
  if (chain.of_spot) current_dl_color.color_flags |= kColorOfSpot;
  return true;
}

// The ink of the plate goes behind the colorants of the page. It is made anew, since what the other
// chain runs may throw away the page, and its colours with it.
bool add_color_on_page(gstate_record& gstate, int color_type) {
  // Plate and level are copied out at once, because the inner call below writes a new colour into
  // the same entry. A colour that lists nothing gives no colorant and level 0.
  const dl_color_entry& captured = *current_dl_color.entry;
  const bool inked = captured.listed > 0;
  const int32_t plate = inked ? int32_t{captured.colorants()[0]} : int32_t{kColorantNone};
  const uint16_t level = inked ? captured.levels()[0] : 0;
  {
    // Lives just for the inner call. It has to be gone before the validation at the end, which
    // gives the head the chain for capturing again.
    AsOnPage as_on_page;
    if (!color_chain_invoke_single(gstate, color_type)) return false;
  }
  dl_color_cursor ink;
  const bool done = dl_color_make(1, &plate, &level, ink, 0) &&
                    dl_color_merge_disjoint(current_dl_color.entry, ink.entry);
  // Released whether or not the merge succeeded, which is why the outcome waits in `done`.
  dl_color_release(ink);
  return done && color_chain_validate(gstate, color_type);
}

// What is left in the record are the colorants that every colour overprints.
bool record_overprint(const color_chain& chain, const gstate_colour& colour, const float* values,
                      int ncomps, int count, overprinting& record) {
  const color_marks marks = {colour.overprint[0]};
  const bool mode = colour.overprint_mode;
  // Each colour narrows the record: from 0 1 3, a colour that overprints 1 3 and then one that
  // overprints only 3 leave 3. Once a colour does not overprint at all, the rest need not be run.
  for (int i = 0; i < count && record.in_force; ++i, values += ncomps) {
    ColorInTransit color(values, ncomps, marks);
    overprinting own;
    if (chain.as_set) {
      if (!decide_as_set(chain, color, mode, own)) return false;
    } else {
      if (!color.pass(chain.first.get())) return false;
      chain.end->inks().overprint_decide(color.values, color.marks, mode, own);
    }
    // The search needs the colorants in own.list() in ascending order.
    auto painted = [&](int32_t colorant) {
      return !std::ranges::binary_search(own.list(), colorant);
    };
    int32_t* end = std::remove_if(record.colorants, record.colorants + record.count, painted);
    record.count = static_cast<int>(end - record.colorants);
    record.in_force = own.in_force;
    // Stays set once one colour has set it, while in_force follows the latest colour.
    record.combined = record.combined || own.combined;
  }
  return true;
}

// Needs a head with an overprint record; color_chain_invoke_block() checks that.
bool note_block(gstate_record& gstate, int color_type, const float* values, int count) {
  const color_chain_head& head = *gstate.colour.heads[color_type];
  // A copy, since what the links run may set another space.
  overprinting record = *head.op_record;
  if (!record_overprint(*head.chain, gstate.colour, values, head.ncomps, count, record)) {
    return false;
  }
  // Looked up anew, since the links may have replaced the head. The result is dropped if there is
  // no record left to take it.
  const color_chain_head* now = current_gstate->colour.heads[color_type];
  if (now && now->op_record) *now->op_record = record;
  return true;
}

}  // namespace

// A colorant of the real output is overprinted if the decision said so, or if the as_set device
// doesn't have it at all. With as_set colorants 0 1 2 3, of which 1 2 overprint, and real ones 0 1
// 2 3 7, the result is 1 2 7.
void overprint_as_set(const color_chain& chain, overprinting& decision) {
  if (!decision.in_force) return;
  // A copy, because the list in `decision` is rewritten while the old one is still searched.
  const overprinting as_set = decision;
  decision.combined = true;
  decision.count = 0;
  for (int32_t colorant : chain.end->colorants()) {
    if (std::ranges::binary_search(as_set.list(), colorant) ||
        !std::ranges::binary_search(chain.as_set->end.colorants(), colorant)) {
      decision.colorants[decision.count++] = colorant;
    }
  }
}

bool color_chain_prepare(gstate_record& gstate, int color_type) {
  // The intent is settled first, so that the chain is validated for the state this leaves.
  if ((gstate.colour.intent == RenderingIntent::detect &&
       !set_intent_for_object_kind(gstate, color_type)) ||
      !color_chain_validate(gstate, color_type)) {
    return false;
  }
  const color_chain& chain = *gstate.colour.heads[color_type]->chain;
  // Both flags are only ever raised here. color_flag_on_spots() reads the second, so a chain must
  // be prepared before it is asked.
  black_is_computed = black_is_computed || (chain.makes_inks && !chain.of_spot) || chain.as_set;
  spot_is_computed = spot_is_computed || chain.of_spot;
  return true;
}

namespace {

// Looks among the colours the chain has kept before it runs any link. The key holds what besides
// the chain decides the result: values, marks, overprint mode and whether detection watches.
bool convert_current(gstate_record& gstate, int color_type) {
  const gstate_colour& colour = gstate.colour;
  const color_chain_head& head = *colour.heads[color_type];
  color_chain& chain = *head.chain;
  converted_colors::Key key;
  key.marks = {colour.overprint[color_type == kStrokeColor], head.unpainted_mask,
               head.initial_black};
  key.overprint_mode = colour.overprint_mode;
  key.watch = sepdetect_watch;
  // The key has room for kMostValues; colours with more components are made anew each time.
  bool keep = head.ncomps <= converted_colors::kMostValues;
  if (keep) {
    std::copy_n(head.values(), head.ncomps, key.values);
    if (chain.converted.find(key)) return true;
  }
  // From here links may replace the head and drop its reference to the chain. The key was filled
  // before, so keeping the colour afterwards needs only the chain.
  ChainInUse in_use(&chain);
  if (!make_color(head, key.marks, key.overprint_mode)) return false;
  if (chain.key.undecided && !add_color_on_page(gstate, color_type)) return false;
  // Reached only when every step has succeeded, so no half-made colour is kept.
  if (keep) chain.converted.keep(key);
  return true;
}

}  // namespace

bool color_chain_invoke_single(gstate_record& gstate, int color_type) {
  if (!color_chain_prepare(gstate, color_type) || !convert_current(gstate, color_type))
    return false;
  // Added outside the kept colours, since it depends on whether a spot colour has been seen by
  // now, which may have changed since the colour was kept.
  if (!(current_dl_color.color_flags & kColorKnockout))
    current_dl_color.color_flags |= color_flag_on_spots(*gstate.colour.heads[color_type]->chain);
  return true;
}

// Spot colours themselves cover others, unless somebody wants it otherwise.
uint8_t color_flag_on_spots(const color_chain& chain) {
  const bool overprints = !chain.of_spot || vm->user.TransformedSpotOverprint;
  return spot_is_computed && overprints ? kColorOnSpots : 0;
}

// `values` holds ncomps floats for each colour, `levels` has to have room for one level per
// colorant of the end and colour.
bool color_chain_invoke_block(gstate_record& gstate, int color_type, const float* values,
                              uint16_t* levels, int count) {
  if (!color_chain_prepare(gstate, color_type)) return false;
  const color_chain_head& head = *gstate.colour.heads[color_type];
  color_chain& chain = *head.chain;
  // Noting runs links, too, so the chain is held before that, and the head is not used after it.
  ChainInUse in_use(&chain);
  bool noted = head.op_record && color_type != kImageColor;
  if (noted && !note_block(gstate, color_type, values, count)) return false;
  return color_chain_convert_block(chain, values, levels, count, false);
}

bool color_chain_convert_block(color_chain& chain, const float* values, uint16_t* levels, int count,
                               bool as_fills) {
  if (!chain.first) return chain.end->convert_block(values, levels, count, as_fills);
  // As many colours at a time as the buffers hold.
  float buffers[2][4 * kColorBlock];
  // Sets how many colours fit at once: links with 8 outputs allow half as many as those with 4.
  // Inputs don't count, since the first link reads directly from the caller's values. A link must
  // not have more outputs than one buffer holds.
  int widest = 4;
  for (color_link* link = chain.first.get(); link; link = link->next.get()) {
    widest = std::max(widest, link->outputs);
  }
  int most = static_cast<int>(std::size(buffers[0])) / widest;
  while (count > 0) {
    int now = std::min(count, most);
    const float* in = values;
    int turn = 0;
    // The buffers take turns, so each link reads what the one before wrote and fills the other.
    for (color_link* link = chain.first.get(); link; link = link->next.get(), turn ^= 1) {
      if (!link->convert_block(in, buffers[turn], now)) return false;
      in = buffers[turn];
    }
    if (!chain.end->convert_block(in, levels, now, as_fills)) return false;
    // Input advances by the components of the first link, output by the colorants of the end; the
    // two strides are independent.
    values += now * chain.first->inputs;
    levels += static_cast<size_t>(now) * chain.end->colorants().size();
    count -= now;
  }
  return true;
}

namespace {

// Builds links for this one colour and drops them afterwards; neither the head's chain nor the
// kept colours are touched.
bool convert_to_device(const gstate_record& gstate, const color_chain_head& head,
                       const float* given, SpaceKind& to, float* values) {
  ColorInTransit color(given, head.ncomps, {});
  color_link_ptr first;
  if (!color_links_construct(gstate, head, to, first) || !color.pass(first.get())) return false;
  // The number of components follows `to` as it stands after the links were made.
  std::copy_n(color.values, device_components(to), values);
  return true;
}

const color_link* after_transparency(const color_link* link) {
  return link && space_is_transparent(link->from) ? link->next.get() : link;
}

}  // namespace

// True if each component goes unchanged in place to its colorant: inputs 0 1 2 3 for colorants 0 1
// 2 3 will do, 3 0 1 2 will not, nor will fewer inputs than colorants.
bool color_chain_device_is_identity(const color_chain& chain) {
  const colorant_link& inks = chain.end->inks();
  if (after_transparency(chain.first.get()) || size_t(inks.inputs()) != inks.colorants().size()) {
    return false;
  }
  for (int i = 0; i < inks.inputs(); ++i) {
    if (inks.input_of(i) != i) return false;
  }
  return true;
}

// A single link from one device space to another is simple; Indexed over RGB to CMYK takes two
// links and is complex.
bool color_chain_is_complex(const color_chain& chain) {
  const color_link* link = after_transparency(chain.first.get());
  // A page of house inks has its own procedure for colours of a device, too.
  return link && (link->next || !space_is_device(link->from) || link->to == SpaceKind::device_n);
}

bool color_chain_output_colorants(gstate_record& gstate, int color_type,
                                  std::span<const int32_t>& colorants) {
  if (!color_chain_prepare(gstate, color_type)) return false;
  // The span looks into the chain, so it holds only as long as the chain does.
  colorants = gstate.colour.heads[color_type]->chain->end->colorants();
  return true;
}

bool color_chain_convert_current(gstate_record& gstate, int color_type, SpaceKind to,
                                 float* values) {
  const color_chain_head& head = *gstate.colour.heads[color_type];
  int ncomps = device_components(to);
  // Starts with black in the wanted space, 0 0 0 1 for CMYK and zeros otherwise. A pattern has no
  // colour to convert and leaves it at that.
  std::fill_n(values, ncomps, 0.0f);
  if (to == SpaceKind::device_cmyk) values[3] = 1;
  if (head.kind == SpaceKind::pattern) return true;
  return convert_to_device(gstate, head, head.values(), to, values);
}

bool color_convert(gstate_record& gstate, const ps_object& space, std::span<const float> color,
                   SpaceKind& to, float* values) {
  // Lives on the stack without values behind it, so values() must not be used on it; the colour is
  // handed on separately.
  color_chain_head head;
  int components;
  if (!color_space_lookup(space, head.kind, components)) return false;
  if (components != std::ssize(color)) return raise_error(PsError::rangecheck);
  head.ncomps = static_cast<uint16_t>(components);
  head.space = space;
  return convert_to_device(gstate, head, color.data(), to, values);
}

bool gray_is_ink_of_plate() {
  return sepdetect_gray_is_ink();
}

bool is_gray_on_plate(SpaceKind kind, const float* values) {
  // Wide enough for grays that were rounded: .50 .51 .505 passes, .50 .52 .50 does not. In CMYK
  // the first three may be up to this far from 0.
  constexpr float kNear = 0.0125f;
  return (kind == SpaceKind::device_rgb || kind == SpaceKind::device_cmyk) &&
         is_neutral(kind, values, kNear);
}

}  // namespace rip
