// From the members of a halftone to an entry for every colorant of the page.
//
// Entries are collected here and filed only when all are there, so a job's procedures may do
// anything in between, this included, and a failure leaves nothing to undo.
#include "core/halftone/halftone_install.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/colour/color_settings.h"
#include "core/colour/tones/calibration_warnings.h"
#include "core/devices/monitor_output.h"
#include "core/graphics/gstate.h"
#include "core/graphics/protected_call.h"
#include "core/halftone/halftone_dictionary.h"
#include "core/halftone/spots/spot_lookup.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/parameters/system_params.h"
#include "core/separation/colorant_set.h"
#include "core/separation/separation_detection.h"

namespace rip {
namespace {

uint32_t parameters_serial;
bool following;  // a screen is being made anew behind the job's back

screen_conditions conditions_of(const gstate_record& gstate, const halftone_source& source) {
  const colorant_set& colorants = page_colorants(gstate);
  const bool asks_angle = !source.of_setup && !source.inherits;
  return {parameters_serial,
          gstate.device.serial,
          colorants.serial,
          colorants.known.size(),
          {gstate.halftone_phase[0], gstate.halftone_phase[1]},
          asks_angle ? sepdetect_plate_of_gray(colorants) : kNoColorant};
}

// The screen of a screen operator that a colorant has.
const screen_operands& component_of(const halftone_source& source, std::string_view colorant) {
  return source.screens[std::min(process_index_of(colorant), 3)];
}

// The last one is that of gray.
halftone_members members_of_screens(const halftone_source& source, const colorant_set& page) {
  halftone_members halftone;
  for (int32_t index : page.process) {
    std::string_view name = colorant_name(page, index);
    if (process_index_of(name) < 4) halftone.members.emplace_back().colorant = name;
  }
  if (halftone.members.empty() || process_index_of(halftone.members.back().colorant) != 3) {
    halftone.members.emplace_back().colorant = kDefaultMember;
  }
  for (halftone_member& member : halftone.members) {
    member.spot.operands = component_of(source, member.colorant);
  }
  return halftone;
}

bool is_special(const made_screen& screen) {
  return screen.form->key.technique != Technique::none;
}

bool store_if_present(const ps_object& dictionary, int key, double value) {
  return !dict_lookup(dictionary, key) || dict_insert_name(dictionary, key, ps_real(value));
}

void inherit(halftone_member& member, const screen_operands& from) {
  if (member.inherit_frequency && from.frequency > 0)
    member.spot.operands.frequency = from.frequency;
  if (member.inherit_angle) member.spot.operands.angle = from.angle;
}

bool make_current(const halftone_ref& halftone) {
  color_settings* settings = color_settings_for_change(*current_gstate);
  if (settings) settings->halftone = halftone;
  return settings != nullptr;
}

class Installation {
 public:
  // `again`: the graphics state has this halftone already.
  Installation(const halftone_source& source, bool again)
      : source_(source),
        again_(again),
        page_(page_colorants(*current_gstate)),
        conditions_(conditions_of(*current_gstate, source)),
        spot_screens_(held_, again ? halftone_of(*current_gstate).sampled
                                   : std::vector<sampled_function>()) {}

  // Runs nothing.
  bool check();
  bool install();

 private:
  bool take_thresholds(halftone_members& halftone);
  bool settle_overrides(bool& ignored);
  bool inherit_from_operator();
  void note_job_screen();
  bool keep_overriding_screen();
  bool make(const halftone_member& member, const std::string& colorant, made_screen& screen);
  bool make_members();
  const halftone_member* linked_member(int32_t index) const;
  bool make_other(int32_t index, const made_screen& fallback);
  bool make_others();
  void add_entry(const made_screen& screen, std::string_view colorant, int32_t index);
  const screen_entry* entry_named(std::string_view colorant) const;
  bool finish_member(const halftone_member& member, const made_screen& screen);
  bool commit();

  halftone_source source_;
  bool again_;
  const colorant_set page_;  // a copy: a procedure may set another page device
  screen_conditions conditions_;
  HeldObjects held_;
  SpotScreens spot_screens_;
  halftone_members given_;
  std::optional<halftone_members>
      replacement_;  // the halftone that the parameters put in its place
  std::vector<screen_entry> entries_;
};

bool Installation::check() {
  for (const screen_operands& screen : source_.screens) {
    if (!held_.hold(screen.spot_function)) return false;
  }
  if (source_.kind != HalftoneKind::dictionary) {
    given_ = members_of_screens(source_, page_);
    return true;
  }
  return held_.hold(source_.dictionary) &&
         halftone_dictionary_read(source_.dictionary, held_, given_);
}

// Also those that will not be used: what follows them in the job's file is the program again.
bool Installation::take_thresholds(halftone_members& halftone) {
  for (halftone_member& member : halftone.members) {
    if (!member.thresholds || !member.thresholds->thresholds.is(PsType::file)) continue;
    // Another member may have the same dictionary.
    const ps_object* stored = dict_lookup(member.thresholds_home, member.thresholds_key);
    ps_object& source = member.thresholds->thresholds;
    if (stored && stored->is(PsType::file)) source = *stored;
    const file_record* before = source.file;
    if (!threshold_source_take(*member.thresholds) || !held_.hold(source)) return false;
    if (source.file != before &&
        !dict_insert_name(member.thresholds_home, member.thresholds_key, source)) {
      return false;
    }
  }
  return true;
}

bool Installation::settle_overrides(bool& ignored) {
  int32_t level = halftone_of(*current_gstate).source.override_level;
  ignored = !again_ && (given_.override_level ? *given_.override_level < level : level > 0);
  source_.override_level = again_ ? level : given_.override_level.value_or(level);
  ps_object replacement = switchscreens_lookup(override_spot_function());
  if (!ignored && !replacement.is(PsType::dict)) return true;
  // Patterns are drawing and not screening, so nothing overrides them.
  for (size_t i = 0; source_.kind != HalftoneKind::dictionary && i < given_.members.size(); ++i) {
    made_screen pattern;
    if (!spot_screens_.make_pattern(given_.members[i].spot, {}, pattern)) return false;
    if (!pattern.form) continue;
    ignored = false;
    return true;
  }
  return ignored || (halftone_dictionary_read(replacement, held_, replacement_.emplace()) &&
                     take_thresholds(*replacement_));
}

bool Installation::inherit_from_operator() {
  if (!source_.inherits || given_.override_level) return true;
  for (halftone_member& member : given_.members) {
    inherit(member, component_of(source_, member.colorant));
    if (!system_params.UseAllSetScreen || member.thresholds || !member.dictionary.is(PsType::dict))
      continue;
    const screen_operands& screen = member.spot.operands;
    if ((member.inherit_frequency &&
         !store_if_present(member.dictionary, sys::Frequency, screen.frequency)) ||
        (member.inherit_angle && !store_if_present(member.dictionary, sys::Angle, screen.angle))) {
      return false;
    }
  }
  return true;
}

// The angle tells which plate a job that was separated before is painting.
void Installation::note_job_screen() {
  if (again_) return;
  if (sepdetect_in_placed_picture()) {
    const halftone_source& of_page = halftone_of(*current_gstate).source;
    source_.job_frequency = of_page.job_frequency;
    source_.job_angle = of_page.job_angle;
    return;
  }
  const halftone_member& gray = given_.halftone_type5_member("Black");
  // Who changes the angle of currentscreen's screens may have been given a dictionary with them.
  const screen_operands& asked =
      source_.inherits ? component_of(source_, "Black") : gray.spot.operands;
  const bool counts =
      vm->save_level > kServerLevel && !source_.of_setup && sepdetect_is_on() && !gray.thresholds;
  source_.job_frequency = counts ? asked.frequency : 0;
  source_.job_angle = asked.angle;
}

bool Installation::keep_overriding_screen() {
  note_job_screen();
  halftone_state state = halftone_of(*current_gstate);
  state.source.job_frequency = source_.job_frequency;
  state.source.job_angle = source_.job_angle;
  return halftone_state_change(*current_gstate, std::move(state));
}

bool Installation::make(const halftone_member& given, const std::string& colorant,
                        made_screen& screen) {
  halftone_member member = given;
  std::string plate = screened_colorant(colorant);
  if (plate != colorant && given_.by_colorant && (given.detect_separation || source_.inherits)) {
    member = given_.halftone_type5_member(plate);
  }
  if (replacement_) {
    halftone_member replaced = std::exchange(member, replacement_->halftone_type5_member(plate));
    if (!replaced.thresholds) inherit(member, replaced.spot.operands);
  }
  screen.halftone_name = member.names.halftone_name;
  screen.for_colorant = !member.names.member.empty();
  if (member.thresholds) return threshold_screen_make(*member.thresholds, member.names, screen);
  return spot_screens_.spot_screen_generate(member.spot, member.names, colorant, screen);
}

void Installation::add_entry(const made_screen& screen, std::string_view colorant, int32_t index) {
  screen_entry& entry = entries_.emplace_back();
  static_cast<made_screen&>(entry) = screen;
  entry.colorant = index;
  entry.colorant_name = colorant;
  // The screen repeats after as many pixels as its cell has, in either direction.
  auto period = static_cast<int32_t>(screen.form->pixels());
  entry.phase = {conditions_.phase[0] % period, conditions_.phase[1] % period};
}

const screen_entry* Installation::entry_named(std::string_view colorant) const {
  auto found = std::ranges::find(entries_, colorant, &screen_entry::colorant_name);
  return found == entries_.end() ? nullptr : &*found;
}

// What a dictionary is told, and what else it asks for.
bool Installation::finish_member(const halftone_member& member, const made_screen& screen) {
  const screen_description& made = screen.description;
  if (screen.form->is_pattern() && !again_) source_.job_frequency = 0;
  if (!member.dictionary.is(PsType::dict)) return true;
  if (!member.thresholds && !screen.form->has_thresholds() &&
      !(store_if_present(member.dictionary, sys::ActualFrequency, made.actual_frequency) &&
        store_if_present(member.dictionary, sys::ActualAngle, made.actual_angle))) {
    return false;
  }
  const ps_object* procedure = dict_lookup(internaldict, sys::DCS);
  if (!procedure || !member.dcs.is(PsType::dict)) return true;
  name_record* key =
      cache_name(given_.by_colorant ? std::string_view(member.colorant) : kDefaultMember);
  return key && push_operand(ps_name(key)) && push_operand(member.dcs) &&
         execute_object(*procedure, true);
}

bool Installation::make_members() {
  for (const halftone_member& member : given_.members) {
    made_screen screen;
    if (!make(member, member.colorant, screen) || !finish_member(member, screen)) return false;
    auto known = std::ranges::find(page_.known, member.colorant, &known_colorant::name);
    int32_t index = known == page_.known.end() ? kNoColorant : int32_t(known - page_.known.begin());
    add_entry(screen, member.colorant,
              member.colorant == kDefaultMember ? kDefaultColorant : index);
  }
  return true;
}

// That of a colorant which is spread over this ink, or of an ink that this colorant stands for.
const halftone_member* Installation::linked_member(int32_t index) const {
  for (const auto& [colorant, mapping] : page_.mappings) {
    if (!std::ranges::count(mapping.inks, index)) continue;
    if (const halftone_member* member = given_.find(colorant)) return member;
  }
  for (int32_t ink : colorant_entry_lookup(page_, colorant_name(page_, index))) {
    if (const halftone_member* member = given_.find(colorant_name(page_, ink))) return member;
  }
  return nullptr;
}

// A colorant of the page that the halftone does not name.
bool Installation::make_other(int32_t index, const made_screen& fallback) {
  const std::string& colorant = page_.known[size_t(index)].name;
  bool is_process = std::ranges::count(page_.process, index);
  halftone_member member = is_process ? given_.halftone_type5_member(colorant) : given_.fallback();
  bool complement = member.colorant == complementary_colorant(colorant) && is_process;
  const halftone_member* linked = complement ? nullptr : linked_member(index);
  // On its plate the job paints gray, and has asked for the angle of that.
  const bool is_plate = index == conditions_.plate;
  if (is_plate && !complement && !linked && !member.detect_separation)
    linked = &given_.halftone_type5_member("Black");
  if (linked) member = *linked;
  made_screen screen = complement || linked ? *entry_named(member.colorant) : fallback;

  bool anew = replacement_ || is_special(screen);
  std::optional<screen_angle> own = colorant_set_screen_angle(page_, colorant);
  std::optional<screen_angle> source = colorant_set_screen_angle(page_, member.colorant);
  // Black may stand for the ink of a plate, and gets its angle when it is made.
  const bool is_alike = !is_plate && source && own && *source == *own;
  if (own && !member.thresholds && !screen.form->is_pattern() && !is_alike) {
    // With the angle of another ink it would print as moire.
    if (!complement && !is_plate && !(source && source->angle == own->angle))
      member.spot.operands.angle = own->angle;
    anew = true;
  }
  if (anew) {
    screen = {};
    if (!make(member, colorant, screen)) return false;
  }
  add_entry(screen, colorant, index);
  return true;
}

bool Installation::make_others() {
  const made_screen fallback = *entry_named(given_.fallback().colorant);
  if (!given_.find(kDefaultMember)) add_entry(fallback, kDefaultMember, kDefaultColorant);
  for (size_t index = 0; index < page_.known.size(); ++index) {
    const std::string& name = page_.known[index].name;
    if (!name.empty() && !entry_named(name) && !make_other(int32_t(index), fallback)) return false;
  }
  return true;
}

bool Installation::commit() {
  halftone_state state = {source_, conditions_, screen_file(std::move(entries_)), ps_null(), {}};
  state.sampled = spot_screens_.sampled();
  for (const halftone_member& member : given_.members) {
    if (member.transfer.is(PsType::null)) continue;
    if (given_.by_colorant && member.colorant != kDefaultMember) {
      state.transfers.emplace_back(member.colorant, member.transfer);
    } else {
      state.default_transfer = member.transfer;
    }
  }
  halftone_ref halftone(std::move(state));
  if (!make_current(halftone)) return false;
  screen_check_calibration(*current_gstate);
  return true;
}

// The page gets the plates that a halftone with Separations names.
bool lay_out_separations(const halftone_members& halftone) {
  if (!colorant_set_clear_separations()) return false;
  for (const halftone_member& member : halftone.members) {
    if (member.colorant == kDefaultMember) continue;
    if (!colorant_set_place(member.colorant, member.placements, member.background)) return false;
  }
  return std::ranges::all_of(halftone.mappings, [](const auto& mapping) {
    return colorant_set_map(mapping.first, mapping.second);
  });
}

bool Installation::install() {
  bool ignored;
  if (!take_thresholds(given_) || !settle_overrides(ignored)) return false;
  if (ignored) return keep_overriding_screen();
  if (!inherit_from_operator()) return false;
  note_job_screen();
  if (!make_members() || !make_others() || !commit()) return false;
  if (!given_.separations || again_) return true;
  // The colorants that this adds need their entries.
  return lay_out_separations(given_) && halftone_follow_gstate(current_gstate);
}

// The screen stays what it is, and is taken for up to date.
bool keep_screen(gstate_record& gstate) {
  monitor_write_string("%%[ Warning: the screen cannot be made anew, and stays as it was ]%%\n");
  halftone_state state = halftone_of(gstate);
  state.conditions = conditions_of(gstate, state.source);
  return halftone_state_change(gstate, std::move(state));
}

enum class Renewal { made, impossible, failed };

// What was right when the job set it must not make a fill or a restore fail. The job may have
// changed the dictionary since, closed the thresholds, or set parameters that no screen can meet.
Renewal renew_screen() {
  Installation installation(halftone_of(*current_gstate).source, true);
  if (!installation.check()) return Renewal::impossible;
  if (installation.install()) return Renewal::made;
  bool unfit = pending_error == PsError::VMerror || pending_error == PsError::limitcheck ||
               pending_error == PsError::ioerror;
  return unfit ? Renewal::impossible : Renewal::failed;
}

// This happens in the middle of painting, so the job's procedures get a graphics state of their
// own.
bool renew_screen_protected() {
  ProtectedState state(0, 0);
  Renewal outcome = state.ready() ? renew_screen() : Renewal::failed;
  const halftone_ref made = current_gstate->colour.settings->halftone;
  if (!state.leave(outcome != Renewal::failed)) return false;
  return outcome == Renewal::made ? make_current(made) : keep_screen(*current_gstate);
}

}  // namespace

bool set_halftone_core(const halftone_source& source, int operands) {
  Installation installation(source, false);
  if (!installation.check()) return false;
  pop_operands(operands);
  return installation.install();
}

bool reinstall_current_halftone(gstate_record* gstate) {
  if (screen_of(*gstate) == 0) return true;
  Installation installation(halftone_of(*gstate).source, true);
  return installation.check() && installation.install();
}

bool halftone_follow_gstate(gstate_record* gstate) {
  const halftone_state& state = halftone_of(*gstate);
  if (state.screen == 0 || state.conditions == conditions_of(*gstate, state.source)) return true;
  // Elsewhere nothing is screened, and the resolution is not the state's own.
  if (gstate->device_kind != DeviceKind::page &&
      gstate->device_kind != DeviceKind::page_selection &&
      gstate->device_kind != DeviceKind::pattern_cell) {
    return true;
  }
  if (std::exchange(following, true)) return true;
  bool done = renew_screen_protected();
  following = false;
  return done;
}

bool halftone_parameters_changed() {
  ++parameters_serial;
  return reinstall_current_halftone(current_gstate);
}

bool halftone_take_from_gstate(uint32_t id) {
  const gstate_record* other = saved_gstate;
  while (other && other->id != id) other = other->next;
  if (!other || &halftone_of(*other) == &halftone_of(*current_gstate)) return true;
  return make_current(other->colour.settings->halftone) && halftone_follow_gstate(current_gstate);
}

}  // namespace rip
