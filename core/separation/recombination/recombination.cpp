// The plates of the page being joined: their names, and when the page is complete.
#include "core/separation/recombination/recombination.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "core/colour/color_chain.h"
#include "core/colour/color_settings.h"
#include "core/colour/color_setup.h"
#include "core/colour/named_colors.h"
#include "core/colour/tones/inverted_transfer.h"
#include "core/devices/monitor_output.h"
#include "core/dl/clip_states.h"
#include "core/dl/objects.h"
#include "core/dl/prepare_paint.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/paths/charpath.h"
#include "core/halftone/halftone_state.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/error_text.h"
#include "core/interp/ink_names.h"
#include "core/interp/low_memory.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/string_text.h"
#include "core/interp/syntax/document_pages.h"
#include "core/interp/syntax/next_page.h"
#include "core/pagedev/page_cycle.h"
#include "core/pagedev/runs/run_settings.h"
#include "core/separation/added_colorants.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/joined_objects.h"
#include "core/separation/recombination/joined_page.h"
#include "core/separation/recombination/plate_labels.h"
#include "core/separation/separation_detection.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

namespace {

struct Plate {
  std::string name;
  bool named;                            // by the job
  PlateLabel label = {};                 // of the job's page
  int32_t document = 0;                  // of the job's file
  int32_t colorant;                      // the page's own for it, or kNoColorant
  std::optional<plate_ink> mapped = {};  // the job has its ink printed in these
  process_color equivalent = {};
};

// Where the job is, by its own word.
struct JobPlace {
  int32_t document;
  int32_t pages_begun;
  std::string plate;

  bool operator==(const JobPlace&) const = default;
};

struct HeldPage {
  std::vector<Plate> plates;
  bool open = false;       // the last plate has not had its showpage
  bool composite = false;  // it has no plates
  bool marked = false;
  bool tells_ink = false;            // the last plate does
  std::string_view screen_ink = {};  // what its screen stands for, even if a restore has taken that
  bool in_doubt = false;             // its screens stand for several inks
  bool keeps_ink = false;            // it is a plate even if it is the page's only one
  bool has_colors = false;           // of placed pictures, which tell nothing about the page
  bool negative = false;
  int32_t copies = 0;
  bool complete = false;         // it needs no plates beside those that the job has
  const void* device = nullptr;  // the dictionary of the one that the last plate is painted on
  int32_t deactivate = -1;       // what that says of itself
  std::vector<plate_ink> inks;   // while it is converted
  std::optional<JobPlace> awaits_showpage = {};  // the last plate, which has ended with its device
} page;

// Made and destroyed with the page, while its memory is there.
JoinedObjects* objects;
// What the plates of a document in the job's file have shown so far.
struct Habits {
  int32_t document = 0;
  // Of these the first came before the second on a page.
  std::set<std::pair<std::string, std::string>> order;
  int32_t screened = -1;  // this document has plates that only their screens tell
} habits;
PlateLabels plate_labels;
// It has whole pages, and not one plate.
bool documents_have_pages;
int suspensions;
uint32_t plates_begun;

void update_interception() {
  recombine_intercepting = recombine_active && suspensions == 0 && !page.composite;
}

// ---------------------------------------------------------------- what is gray

// On a plate the ink Black, by itself, is that of the plate, and so is its own.
bool is_ink_of_plate(const ps_object& names) {
  const bool listed = names.is_array() && names.length == 1;
  const ps_object& name = listed ? names.array[0] : names;
  if (!name.is(PsType::name) && !name.is(PsType::string)) return false;
  const std::string ink = ink_name_text(name);
  return ink == "Black" || ink == sepdetect_page_name() || (!listed && ink == "All");
}

bool is_gray_space(const ps_object& space) {
  const bool parts = space.is_array() && space.length > 0;
  const ps_object& family = parts ? space.array[0] : space;
  const bool inks = is_sys_name(family, sys::Separation) || is_sys_name(family, sys::DeviceN);
  return is_sys_name(family, sys::DeviceGray) || is_sys_name(family, sys::TransparentGray) ||
         is_sys_name(family, sys::CIEBasedA) || is_sys_name(family, sys::CalGray) ||
         (inks && parts && space.length > 1 && is_ink_of_plate(space.array[1]));
}

bool page_tells_ink(std::string_view screen_ink = sepdetect_ink_of_screen()) {
  const std::string_view name = sepdetect_page_name();
  return name.empty() ? !screen_ink.empty() : name != kCompositePage;
}

// Layout programs pass through what they don't understand in pictures that they place on a plate,
// and the black of those is no other ink's.
bool has_own_black(const color_chain_head& head) {
  return head.kind != SpaceKind::device_gray && (page.open ? page.tells_ink : page_tells_ink()) &&
         sepdetect_in_placed_picture();
}

// Images and shadings go by their space, single colours by their values.
bool is_neutral(const color_chain_head& head, int color_type) {
  if (head.grays) return true;
  const float* values = head.values();
  const bool single = color_type <= kStrokeColor;
  const bool has_grays = head.chain && head.chain->gray_kind != SpaceKind::none;
  switch (has_grays ? head.chain->gray_kind : head.kind) {
    case SpaceKind::device_gray:
    case SpaceKind::transparent_gray:
      return true;
    case SpaceKind::device_rgb:
      return single && std::count(values, values + 3, values[0]) == 3;
    case SpaceKind::device_cmyk:
      return single && std::count(values, values + 3, 0.0f) == 3;
    case SpaceKind::indexed:
      return is_gray_space(head.space.array[1]);
    case SpaceKind::separation:
    case SpaceKind::device_n:
      return is_gray_space(head.space);
    default:
      return false;
  }
}

// ---------------------------------------------------------------- plates

JobPlace job_place() {
  return {document_pages.document(), document_pages.begun(), std::string(sepdetect_page_name())};
}

constexpr std::string_view kPerhapsBlack = "Gray";

bool is_process_name(std::string_view name) {
  return std::ranges::count(kProcessPlates, name) > 0;
}

bool has_plate(std::string_view name) {
  return std::ranges::count(page.plates, name, &Plate::name) > 0;
}

// Without one that has not had its showpage.
std::span<Plate> finished_plates() {
  return std::span(page.plates).first(page.plates.size() - page.open);
}

bool stays_a_plate(const Plate& plate) {
  const colorant_set& set = page_colorants(*current_gstate);
  return !is_process_name(plate.name) && plate.colorant >= 0 && set.model == ProcessModel::cmyk;
}

// Process inks find their way as in any other colour.
std::optional<plate_ink> mapped_ink(const colorant_set& set, const std::string& name) {
  const auto mapped = colorant_wanted_in(set, name);
  if (mapped.empty() || is_process_name(name) || set.alternative) return {};
  const bool has_inks = set.model == ProcessModel::cmyk;
  plate_ink ink;
  for (int32_t other : mapped) {
    const std::string_view other_name = colorant_name(set, other);
    const auto process =
        size_t(std::ranges::find(kProcessPlates, other_name) - kProcessPlates.begin());
    if (process < ink.cmyk.size()) {
      ink.cmyk[process] = 1;
    } else if (has_inks && page_colorant(set, other_name) >= 0) {
      ink.spots.push_back(other);
    } else {
      return {};
    }
  }
  return ink;
}

// The job's list may stand in a dictionary that is open only while it paints.
void look_up_spots(Plate& plate) {
  name_record* spots = lookup_name("spots");
  if (const ps_object* list = spots ? dict_stack_lookup(ps_name(spots)) : nullptr)
    recombine_note_custom_colors(*list, plate.name, plate.equivalent);
}

// The plates of a negative are joined as if they were none, since inks add up on paper. Jobs turn
// single marks around, too, and those leave the paper as it is.
bool find_negative() {
  const bool was_negative = page.negative;
  DisplayListUse page_stays;
  if (system_params.ForcePositive || !transfer_is_inverted(*current_gstate, page.negative))
    return system_params.ForcePositive;
  page.negative = page.negative && (page_frame.covered || recombine_on_negative);
  color_setup_changed |= page.negative != was_negative;
  return true;
}

// Traps need objects. So do screened plates under a colour setup, where marks nearly always know
// each other again: their pictures have too many pixels for what little is left.
bool inks_depend_on_others(const colorant_set& set) {
  if (set.model != ProcessModel::cmyk) return true;
  if (trapping_is_active()) return false;
  const auto is_mapped = [&](int32_t ink) {
    return !colorant_entry_lookup(set, colorant_name(set, ink)).empty();
  };
  const ps_object* spaces = dict_lookup(current_gstate->page_device, sys::Preseparation);
  const bool has_spaces = spaces && spaces->is(PsType::dict) && spaces->dict->used > 0;
  const intercept_spaces& current = current_gstate->colour.settings->intercepts;
  return std::ranges::any_of(set.process, is_mapped) ||
         (set.contone() &&
          (has_spaces || !current.for_device(SpaceKind::device_cmyk, false).is(PsType::null)));
}

// Jobs leave out plates that are blank, so a page may begin with an ink that the last one lacks. On
// earlier pages that ink came before one of those.
bool is_out_of_order(const std::string& name) {
  return std::ranges::any_of(page.plates, [&](const Plate& plate) {
    return habits.order.contains({name, plate.name}) && !habits.order.contains({plate.name, name});
  });
}

// The first page may have fewer inks than the others, so that no order tells where it ends, and a
// document may have pages of programs with other orders. But the file may tell, if need be by what
// comes next.
std::optional<bool> is_told_of_next_page(const PlateLabel& label) {
  const Plate& last = page.plates.back();
  const int32_t document = document_pages.document();
  documents_have_pages |= document == last.document;
  if (document != last.document) {
    // Once a page has shown an order that tells more.
    if (!documents_have_pages && habits.order.empty() && document_pages.begun() > 0) {
      const DocumentPages next = pages_at_next();
      documents_have_pages = next.begun() != document_pages.begun() && next.document() == document;
    }
    return documents_have_pages ? std::optional(true) : std::nullopt;
  }
  return plate_labels.tell_next_page(last.label, label);
}

void note_order() {
  for (size_t i = 1; i < page.plates.size(); ++i) {
    for (size_t k = 0; k < i; ++k) habits.order.insert({page.plates[k].name, page.plates[i].name});
  }
}

bool has_screened_plates() {
  return habits.screened == document_pages.document();
}

// Gray pages have screens, too, and pictures on them have others. But two side by side with one
// folio and the screens of different inks are plates, and so are all that follow in their document.
void find_screened_plates(std::string_view ink) {
  if (page.plates.empty() || !sepdetect_page_name().empty() || ink.empty() ||
      page.screen_ink.empty() || page.screen_ink == ink || page.in_doubt ||
      sepdetect_screens_differ()) {
    return;
  }
  const Plate& last = page.plates.back();
  if (last.named || last.document != document_pages.document() ||
      !plate_labels_share_folio(last.label, PlateLabel(document_pages.label(), ink))) {
    return;
  }
  habits.screened = last.document;
  if (!page.tells_ink) recombine_reset();  // a bare plate, taken for a page
}

// `bare`: the plate is shown without a mark, and its screen may be gone.
bool open_plate(bool colored, bool bare) {
  const std::string_view last_ink =
      bare ? sepdetect_last_ink_of_screens() : sepdetect_ink_of_screen();
  if (!colored) find_screened_plates(last_ink);
  const std::string_view ink = bare && has_screened_plates() ? last_ink : sepdetect_ink_of_screen();
  const bool in_doubt = sepdetect_screens_differ();
  const bool tells_ink = page_tells_ink(ink);
  const bool named = !sepdetect_page_name().empty();
  std::string name(named ? sepdetect_page_name() : colored ? "" : ink);
  if (name.empty() || name == kCompositePage || name == "All" || name == "None") name = "Black";
  const PlateLabel label(document_pages.label(), name);
  plate_labels.note(document_pages, named ? name : "");
  // A page whose neighbour has its folio may be of a document that calls all its pages the same.
  const bool has_own_folio =
      !page.plates.empty() && !plate_labels_share_folio(page.plates.back().label, label);
  // A page without a name is no plate of those that have names, and what tells no ink is by itself.
  auto told_otherwise = [&] {
    return named != page.plates.back().named || tells_ink != page.tells_ink;
  };
  if (!page.plates.empty() && (has_plate(name) || (colored && !named) || told_otherwise() ||
                               is_told_of_next_page(label).value_or(is_out_of_order(name)))) {
    if (!output_joined_page_before_mark()) return false;
    if (named) sepdetect_note_separation_name(name);
  }
  if (page.plates.empty() && document_pages.document() != habits.document) {
    if (documents_have_pages) habits = {};  // another program may have written it
    habits.document = document_pages.document();
  }
  if (page.plates.size() == kMostPlates) return raise_error(PsError::limitcheck);
  if (page.plates.empty() && !find_negative()) return false;
  colorant_set& set = *current_gstate->colorants;
  if (!is_process_name(name) && set.model == ProcessModel::cmyk &&
      !colorants_add_plates(set, {&name, 1})) {
    return false;
  }
  if (!objects) {
    objects = new JoinedObjects;
    const bool joins_pixels = inks_depend_on_others(set);
    color_setup_changed |= std::exchange(recombine_joins_pixels, joins_pixels) != joins_pixels;
  }
  const std::optional<plate_ink> mapped = mapped_ink(set, name);
  const int32_t colorant = mapped ? (mapped->spots.empty() ? kNoColorant : mapped->spots[0])
                                  : std::max<int32_t>(painted_colorant(set, name), kNoColorant);
  // Run lines and rasters for a board are screened too, only later.
  const bool screened = !set.contone() || !page_runs.is_plain_raster();
  // Screens tell an ink only as long as there is no colour.
  const bool black = name == "Black",
             undecided = page.plates.empty() && sepdetect_page_name() != name;
  if (!objects->begin_plate(int(page.plates.size()), black, undecided,
                            screened ? colorant : kNoColorant, current_match_tolerance())) {
    return false;
  }
  const auto details = set.inks.find(name);
  if (trapping_is_active() && details != set.inks.end() &&
      details->second.type == ink_details::Type::transparent) {
    objects->keep_plate_apart(int(page.plates.size()));
  }
  ++plates_begun;
  page.plates.push_back(
      {std::move(name), named, label, document_pages.document(), colorant, mapped});
  look_up_spots(page.plates.back());
  recombine_keep_plate();
  page.tells_ink = tells_ink;
  page.screen_ink = last_ink;
  page.in_doubt = in_doubt;
  page.keeps_ink = has_own_folio;
  page.marked = false;
  return page.open = true;
}

// Asked at the plate's end, while the job's definitions are there, and at the page's.
bool find_equivalent(size_t number) {
  Plate plate = page.plates[number];
  look_up_spots(plate);
  const bool stays = plate.mapped || stays_a_plate(plate);
  DisplayListUse page_stays;
  if (stays && (plate.mapped || plate.name != kPerhapsBlack)) {
    job_tells_equivalent(plate.name, plate.equivalent);
  } else if (!process_equivalent(plate.name, plate.equivalent)) {
    return false;
  }
  page.plates[number].equivalent = plate.equivalent;
  if (stays && plate.equivalent.priority != process_color::none)
    colorants_learn_look(*current_gstate->colorants, plate.name, plate.equivalent.cmyk);
  return true;
}

// Black goes by the name that it has on gray devices in jobs that were separated for one. But shops
// have inks of that name: those that somebody describes, or that stand beside other spot inks.
void find_black() {
  const std::span<Plate> plates = finished_plates();
  const auto gray = std::ranges::find(plates, kPerhapsBlack, &Plate::name);
  if (gray == plates.end() || gray->mapped || gray->equivalent.priority != process_color::none ||
      !std::ranges::all_of(plates, [&](const Plate& plate) {
        return &plate == &*gray || (is_process_name(plate.name) && plate.name != "Black");
      })) {
    return;
  }
  colorant_set& set = *current_gstate->colorants;
  colorants_take_plate_back(set, gray->name);
  if (set.model == ProcessModel::cmyk && page_colorant(set, gray->name) >= 0) return;
  gray->name = "Black";
}

bool settle_inks() {
  page.inks.clear();
  for (size_t i = 0; i < finished_plates().size(); ++i) {
    if (!find_equivalent(i)) return false;
  }
  find_black();
  for (const Plate& plate : finished_plates()) {
    if (plate.mapped) {
      page.inks.push_back(*plate.mapped);
    } else if (stays_a_plate(plate)) {
      page.inks.push_back({{plate.colorant}});
    } else if (plate.equivalent.priority != process_color::none) {
      page.inks.push_back({{}, plate.equivalent.cmyk});
    } else if (plate.name == "Black" || plate.name == kPerhapsBlack) {
      page.inks.push_back({{}, {0, 0, 0, 1}});
    } else {
      return raise_error_with_text(PsError::configurationerror, plate.name);
    }
  }
  return true;
}

// The only plate so far, which no name gives an ink.
bool has_shown_gray() {
  return recombine_has_separations() && objects->undecided() && !page.plates[0].named;
}

// Than the plate in progress, on the same raster.
bool is_on_other_device(const gstate_record& state) {
  return page.open && recombine_has_separations() && page.device != state.page_device.pointer &&
         state.device_kind != DeviceKind::null_device;
}

bool forget_order_after_job(int level) {
  if (level <= kServerLevel) {
    habits = {};
    plate_labels = {};
    documents_have_pages = false;
  }
  return true;
}

}  // namespace

void recombine_init() {
  register_restore_hook(forget_order_after_job);
  habits = {};
  plate_labels = {};
  objects = nullptr;  // its memory has gone with the last run
  page = {};
  suspensions = 0;
  recombine_switch(false);
}

void recombine_switch(bool on) {
  recombine_active = on;
  update_interception();
}

RecombinationSuspended::RecombinationSuspended() {
  ++suspensions;
  update_interception();
}

RecombinationSuspended::~RecombinationSuspended() {
  --suspensions;
  update_interception();
}

bool recombine_prepare_paint(int color_type) {
  const color_chain_head* head = current_gstate->colour.heads[color_type];
  const bool pattern = head && head->kind == SpaceKind::pattern;
  if (pattern && !recombine_allows_pattern()) return false;
  const bool has_color = head && !is_neutral(*head, color_type);
  const bool colored = has_color && (pattern || !has_own_black(*head));
  if (!page.open && !open_plate(colored, false)) return false;
  page.has_colors |= has_color;
  if (objects->undecided()) page.in_doubt |= sepdetect_ink_of_screen() != page.plates[0].name;
  if (colored && objects->undecided()) return recombine_go_on_without_plates();
  // A character may be waiting, too, and then there is what is new.
  return objects->make_room(vignette_run_length() + 1 + size_t(announced_objects)) ||
         regain_memory();
}

// What a pattern paints on one plate can't be joined with the others. But the angle of black tells
// little: most pages in gray have it.
bool recombine_allows_pattern() {
  if (!recombine_intercepting) return true;
  if (page.open) {
    const Plate& first = page.plates[0];
    if (page.plates.size() == 1 && (!page.tells_ink || (first.name == "Black" && !first.named)))
      return true;
  } else if (!page_tells_ink() ||
             (sepdetect_page_name().empty() && sepdetect_ink_of_screen() == "Black" &&
              (page.plates.empty() || has_shown_gray()))) {
    return true;
  }
  monitor_printf("%%%%[Error: setpattern disabled while recombining - Aborting page]%%%%\n");
  return raise_error(PsError::configurationerror);
}

bool recombine_place_plate_now() {
  const DeviceKind device = current_gstate->device_kind;
  const bool on_page = device == DeviceKind::page || device == DeviceKind::page_selection;
  return page.open || !page_frame.imposition || !on_page || charpath_collecting ||
         recombine_prepare_paint(kFillColor);
}

int32_t recombine_separation_of(const gstate_record& gstate, int color_type) {
  const color_chain_head& head = *gstate.colour.heads[color_type];
  const bool captured =
      recombine_intercepting && page.open && !has_own_black(head) && is_neutral(head, color_type);
  return captured ? kFirstPlateColorant + int32_t(page.plates.size()) - 1 : -1;
}

bool recombine_is_undecided() {
  return page.open && objects->undecided();
}

bool recombine_is_negative() {
  return page.negative;
}

int32_t recombine_plate_colorant() {
  return page.plates.empty() ? kNoColorant : page.plates.back().colorant;
}

uint32_t recombine_plate_serial() {
  return plates_begun;
}

bool dl_object_is_captured(const dl_object& object) {
  const dl_color_entry& color = *object.color;
  return color.kind == ColorKind::colorants && color.listed > 0 &&
         color.colorants()[color.listed - 1] >= kFirstPlateColorant;
}

AddResult recombine_add_object(dl_object* object, const pixel_box& bounds) {
  return recombine_add_object(object, bounds, {});
}

AddResult recombine_add_object(dl_object* object, const pixel_box& bounds,
                               const dl_shape_description& shape) {
  if (dl_color_is_none(object->color) || !page.open) return AddResult::invisible;
  dl_note_mark(bounds);
  page.marked = true;
  return objects->add(object, bounds, shape);
}

AddResult recombine_add_vignette(std::span<vignette_candidate> members,
                                 const vignette_record& record) {
  if (!page.open) return dl_fill_shape_free(record.outline_trap.edges), AddResult::invisible;
  for (const vignette_candidate& member : members) dl_note_mark(member.bounds);
  page.marked = true;
  return objects->add_vignette(members, record);
}

std::span<const plate_ink> recombine_plate_inks() {
  return page.inks;
}

bool recombine_has_separations() {
  return page.plates.size() > size_t{page.open};
}

bool recombine_can_go_on_without_plates() {
  if (!recombine_active || page.composite) return true;
  return page.plates.size() == 1 && recombine_is_undecided() && !page.plates[0].named &&
         page.plates[0].name == "Black";
}

bool recombine_go_on_without_plates() {
  if (page.composite || !recombine_active) return true;
  if (!end_vignette_run() || !dl_commit_object()) return false;
  RecombinationSuspended straight_to_page;
  const bool done = !objects || objects->put_on_page();  // procedures may have erased the page
  recombine_reset();
  page.composite = true;
  update_interception();
  return done;
}

bool recombine_found_gray_page() {
  return has_shown_gray() && !page.keeps_ink;
}

bool recombine_plate_is_open() {
  return page.open;
}

bool recombine_plate_is_marked() {
  return page.open && page.marked;
}

bool recombine_end_plate(int32_t copies, PlateEnd end) {
  if (!end_vignette_run() || !dl_commit_object()) return false;
  if (!page.open && std::exchange(page.awaits_showpage, {}) == job_place()) return true;
  if (!page.open && !open_plate(false, true)) return false;
  page.open = false;
  page.awaits_showpage.reset();
  if (end == PlateEnd::device_goes) page.awaits_showpage = job_place();
  page.in_doubt |= page.has_colors || sepdetect_screens_differ();
  page.keeps_ink &=
      has_screened_plates() && page.marked && !page.in_doubt && page.plates.back().name != "Black";
  page.copies = copies;
  page.complete = sepdetect_keeps_to_plates(page_colorants(*current_gstate));
  return find_equivalent(page.plates.size() - 1);
}

bool recombine_erase_plate() {
  if (!end_vignette_run() || !dl_commit_object()) return false;
  if (page.open) objects->forget_plate(int(page.plates.size()) - 1);
  recombine_keep_plate();
  page.marked = false;
  return true;
}

void recombine_keep_plate() {
  page.device = current_gstate->page_device.pointer;
  page.deactivate = deactivate_value(current_gstate->page_device);
}

bool recombine_loses_plate(const gstate_record& state) {
  return is_on_other_device(state) &&
         !(page.marked && device_keeps_page(page.deactivate, deactivate_value(state.page_device)));
}

bool recombine_follow_device() {
  if (!is_on_other_device(*current_gstate)) return true;
  if (recombine_loses_plate(*current_gstate)) return recombine_erase_plate();
  return recombine_keep_plate(), true;
}

bool recombine_end_page_steps(bool wanted, int32_t& copies) {
  if (!end_vignette_run(VignetteEvents::skip) || !dl_commit_object()) return false;
  RecombinationSuspended converting;
  DisplayListUse page_stays;
  copies = page.copies;
  note_order();
  if (!wanted) return recombine_reset(), true;
  if (recombine_found_gray_page()) {
    if (page.complete && !page.has_colors) recombine_joined_inks.emplace_back("Black");
    const bool done = objects->put_on_page(page.negative);
    recombine_reset();
    return done;
  }
  if (page.open) objects->forget_plate(int(page.plates.size()) - 1);
  if (!settle_inks() || !objects->finish()) return false;
  std::vector<std::string> names;
  for (const Plate& plate : finished_plates()) names.push_back(plate.name);
  if (page.complete) std::ranges::copy(names, std::back_inserter(recombine_joined_inks));
  const bool done = recombine_convert_page(*objects, names);
  recombine_reset();
  return done;
}

void recombine_reset() {
  delete std::exchange(objects, nullptr);
  color_setup_changed |= page.negative;
  page = {};
  update_interception();
}

}  // namespace rip
