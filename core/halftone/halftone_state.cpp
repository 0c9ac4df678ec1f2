// Sharing halftones between graphics states.
#include "core/halftone/halftone_state.h"

#include <algorithm>
#include <memory>
#include <unordered_map>

#include "core/colour/color_settings.h"
#include "core/graphics/gstate.h"
#include "core/halftone/form_store.h"
#include "core/halftone/halftone_table.h"
#include "core/halftone/spots/search_cache.h"

namespace rip {
namespace {

// References lie in pools that are dropped whole, so they can't be the owners.
std::unordered_map<const halftone_ref::Shared*, std::unique_ptr<halftone_ref::Shared>> states;

// Set by halftone_lay_ground and compared as a bare address, never followed here. It is null when
// the setup's screen came without a dictionary.
const dict_body* ground;  // the dictionary of the page setup's screen; only to know it by

halftone_state unscreened_state() {
  halftone_state state;
  for (screen_operands& screen : state.source.screens) screen.spot_function = ps_no_function();
  return state;
}

}  // namespace

// The record starts with one reference and adds nothing to the screen's user count, so the caller
// must have counted that use already, through screen_file or screen_retain.
halftone_ref::halftone_ref(halftone_state state) : shared_(new Shared{std::move(state)}) {
  states.emplace(shared_, shared_);
}

halftone_ref::halftone_ref(const halftone_ref& other) : shared_(other.shared_) {
  if (shared_) ++shared_->references;
}

// Copies raise only the record's own count, so the table sees one user for each record, however
// many graphics states share it. The last reference gives that use back before the erase, because
// the screen's number is read from the record.
halftone_ref::~halftone_ref() {
  if (!shared_ || --shared_->references > 0) return;
  screen_release(shared_->state.screen);
  states.erase(shared_);
}

const halftone_state& halftone_ref::operator*() const {
  static const halftone_state unscreened = unscreened_state();
  return shared_ ? shared_->state : unscreened;
}

// Clearing the map frees the records without running ~halftone_ref, so no screen is released for
// them; the table is emptied right after.
void halftone_init() {
  states.clear();
  halftone_table_init();
  form_store_init();
  search_cache_init();
}

const halftone_state& halftone_of(const gstate_record& gstate) {
  return *gstate.colour.settings->halftone;
}

int32_t screen_of(const gstate_record& gstate) {
  return gstate.colour.settings->halftone.screen();
}

// The retain is the use that the new record takes over. If no settings can be had, the local
// reference is the only one, and its destructor gives the use back, so a failure leaves the counts
// as they were.
bool halftone_state_change(gstate_record& gstate, halftone_state state) {
  screen_retain(state.screen);
  halftone_ref halftone(std::move(state));
  color_settings* settings = color_settings_for_change(gstate);
  if (settings) settings->halftone = halftone;
  return settings != nullptr;
}

bool halftone_is_ground(const ps_object& dictionary) {
  return dictionary.dict == ground;
}

bool halftone_lay_ground(gstate_record& gstate) {
  halftone_state state = halftone_of(gstate);
  state.source.of_setup = true;
  state.source.job_frequency = 0;
  const ps_object& dictionary = state.source.dictionary;
  ground = dictionary.is(PsType::dict) ? dictionary.dict : nullptr;
  return halftone_state_change(gstate, std::move(state));
}

// A colorant's own entry wins over its complement's, wherever they stand in the list. For Cyan the
// whole list is searched for Cyan, then for Red, and only then does the default hold.
ps_object halftone_transfer_for_colorant(const halftone_state& state, std::string_view colorant) {
  for (std::string_view name : {colorant, complementary_colorant(colorant)}) {
    for (const auto& [owner, function] : state.transfers) {
      if (owner == name) return function;
    }
  }
  return state.default_transfer;
}

// The `given` objects in `sampled` are not visited, as they serve for recognition only.
// halftone_state_refers_local sees no more than this visits.
void halftone_state_each_object(const halftone_state& state, const ObjectVisitor& each) {
  each(state.source.dictionary);
  each(state.default_transfer);
  for (const screen_operands& screen : state.source.screens) each(screen.spot_function);
  for (const auto& [colorant, transfer] : state.transfers) each(transfer);
}

bool halftone_state_refers_local(const halftone_state& state) {
  bool local = false;
  halftone_state_each_object(state, [&](const ps_object& object) {
    local = local || (object.is_composite() && !object.global());
  });
  return local;
}

}  // namespace rip
