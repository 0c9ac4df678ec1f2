// What is known about the page in progress.
#include "core/separation/separation_detection.h"

#include <strings.h>

#include <algorithm>
#include <cmath>
#include <string>

#include "core/devices/files/file_record.h"
#include "core/devices/monitor_output.h"
#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/halftone/halftone_state.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/parameters/screening_params.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/document_pages.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/recombination.h"

namespace rip {

namespace {

struct Marks {
  enum { none, registration, solids, tints } gray = none;
  bool colored = false;
  std::string_view screen_ink;  // what the screen that counts stands for
  std::string mistaken_for;     // the ink that gray was screened as until colour came
};

// Texts, since a restore may take the names away.
std::string pending_name, page_name;
int32_t name_depth = 0;  // of the document that has given it
Marks marks;
// What the screens stand for that the job has set on the page.
struct SetScreens {
  std::string_view last_ink;
  bool differ = false;
} set_screens;
// What screens and chains were told last: the ink of gray, empty for black, and whether the job has
// named it.
std::string gray_ink;
bool gray_is_named = false;
int suspensions;
uint32_t pages = 1;

std::string_view ink_of_gray() {
  std::string_view ink = sepdetect_detected_colorant();
  return marks.colored || ink == kCompositePage || ink == "Black" ? std::string_view() : ink;
}

bool has_plate_of_black(const colorant_set& page) {
  return page.style == SeparationStyle::separations && page.has_plates() &&
         (page.model == ProcessModel::cmyk || page.model == ProcessModel::rgbk) &&
         !page.device_layout;
}

bool may_give_one_plate(const colorant_set& page) {
  return has_plate_of_black(page) && !recombine_is_active();
}

// After every change.
void follow() {
  bool watching = sepdetect_is_on() && !suspensions && !marks.colored;
  sepdetect_watch = watching ? pages : 0;
  const bool is_named = sepdetect_is_on() && !page_name.empty() && !marks.colored;
  if (gray_ink == ink_of_gray() && gray_is_named == is_named) return;
  gray_ink = ink_of_gray();
  gray_is_named = is_named;
  colorant_sets_each([](colorant_set& set) {
    if (!may_give_one_plate(set)) return;
    colorant_set_changed(set);
    sepdetect_ink_changed = true;
  });
}

// Proofs may show the paper of the press, which takes all inks.
bool has_tinted_paper() {
  const dl_color_entry* paper = dl_page.bands ? dl_page.bands[0].head->object->color : nullptr;
  return paper && paper->kind == ColorKind::colorants;
}

// One from the disk, or that the job has kept, as forms are.
bool runs_other_file() {
  const file_record* running = nullptr;
  bool has_job = false;
  for (const ps_object* entry = execution_stack.next; entry-- > execution_stack.base;) {
    if (!entry->is(PsType::file)) continue;
    if (!running) running = entry->file;
    has_job |= (entry->file->flags & kFileOfJob) != 0;
  }
  while (has_job && running->underlying && !(running->flags & kFileReusableStream)) {
    running = running->underlying;
  }
  return has_job && !(running->flags & kFileOfJob);
}

// The descriptions of older printers have these two the other way round, and exactly so.
bool has_older_angle(double angle) {
  constexpr double kCyan = 71.5651, kMagenta = 18.4349, kNear = 0.01;
  const float* detected = system_params.detected_angles;
  return detected[0] == 15 && detected[1] == 75 &&
         (std::abs(angle - kCyan) < kNear || std::abs(angle - kMagenta) < kNear);
}

}  // namespace

std::string_view plate_name_of(std::string_view ink) {
  constexpr std::string_view kProcess = "Process ";
  const std::string_view name = ink.substr(ink.starts_with(kProcess) ? kProcess.size() : 0);
  const auto plate = std::ranges::find_if(kProcessPlates, [&](std::string_view process) {
    return process.size() == name.size() &&
           strncasecmp(process.data(), name.data(), name.size()) == 0;
  });
  return plate != kProcessPlates.end() ? *plate : ink;
}

std::string_view sepdetect_ink_of_screen() {
  const halftone_source& screen = halftone_of(*current_gstate).source;
  if (!system_params.DetectScreenAngles || screen.job_frequency <= 0 ||
      screen.job_frequency <= system_params.MinScreenDetected) {
    return {};
  }
  const double own = screen.job_angle;
  const double angle = screen_angle_normalise(has_older_angle(own) ? 90 - own : own);
  for (size_t i = 0; i < kProcessPlates.size(); ++i) {
    if (system_params.detected_angles[i] == angle) return kProcessPlates[i];
  }
  return {};
}

bool sepdetect_screen_tells_plate() {
  const std::string_view ink = sepdetect_ink_of_screen();
  return page_name.empty() && !ink.empty() && ink != "Black";
}

void sepdetect_note_screen() {
  const std::string_view ink = sepdetect_ink_of_screen();
  if (suspensions || ink.empty()) return;
  set_screens.differ |= !set_screens.last_ink.empty() && set_screens.last_ink != ink;
  set_screens.last_ink = ink;
}

std::string_view sepdetect_last_ink_of_screens() {
  return set_screens.last_ink.empty() ? sepdetect_ink_of_screen() : set_screens.last_ink;
}

bool sepdetect_screens_differ() {
  return set_screens.differ;
}

void sepdetect_note_separation_name(std::string_view name) {
  page_name = pending_name = name;
  follow();
}

// Layout programs pass through what they don't understand in the pictures that they place.
void sepdetect_note_setcolor() {
  if (!sepdetect_watch || !sepdetect_named_plate(page_colorants(*current_gstate)).empty()) return;
  if (marks.gray == Marks::tints) marks.mistaken_for = gray_ink;
  marks.colored = true;
  follow();
}

void sepdetect_note_registration() {
  if (!sepdetect_watch || marks.gray != Marks::none) return;
  marks.gray = Marks::registration;
  marks.screen_ink = sepdetect_ink_of_screen();
  follow();
}

void sepdetect_note_paint(bool tint) {
  auto kind = tint ? Marks::tints : Marks::solids;
  if (!sepdetect_watch || kind <= marks.gray) return;
  marks.gray = kind;
  marks.screen_ink = sepdetect_ink_of_screen();
  follow();
}

void sepdetect_clear_separation_name() {
  pending_name.clear();
}

void sepdetect_forget_marks() {
  marks = {};
  if (++pages == 0) ++pages;
  follow();
}

void sepdetect_reset_page() {
  page_name = pending_name;
  set_screens = {};
  sepdetect_forget_marks();
}

void separation_detection_reset() {
  set_screens = {};
  sepdetect_note_separation_name({});
}

void sepdetect_switch(bool on) {
  const bool unwatched = on && !system_params.DetectSeparation;
  system_params.DetectSeparation = on;
  if (!on) {
    sepdetect_clear_separation_name();
    return sepdetect_reset_page();
  }
  // Nobody knows what colours those were, and their plates must not get lost.
  if (unwatched && (dl_page.has_marks || dl_page_is_marked())) marks.colored = true;
  follow();
}

// Whoever places a file takes showpage from it. Without that the document inside is the job itself.
bool sepdetect_in_placed_picture() {
  if (!document_pages.is_in_document() && !runs_other_file()) return false;
  const ps_object* showpage = dict_stack_lookup(sys_name(sys::showpage));
  return showpage && !showpage->is(PsType::operator_);
}

// Not all who place a file take showpage from it, but a plate that has its name keeps it. What was
// named before any page, as in the header of a wrapper, is no plate yet.
void sepdetect_take_separation_name(std::string_view name) {
  const int32_t depth = document_pages.depth() + runs_other_file();
  const bool is_named = !pending_name.empty() && document_pages.has_begun_page(name_depth);
  if (sepdetect_in_placed_picture() || (is_named && depth > name_depth)) return;
  name_depth = depth;
  sepdetect_note_separation_name(name);
}

DetectionSuspended::DetectionSuspended() {
  ++suspensions;
  follow();
}

DetectionSuspended::~DetectionSuspended() {
  --suspensions;
  follow();
}

bool sepdetect_is_on() {
  return system_params.DetectSeparation || recombine_is_active();
}

std::string_view sepdetect_page_name() {
  return page_name;
}

std::string_view sepdetect_detected_colorant() {
  if (!sepdetect_is_on()) return {};
  if (!page_name.empty()) return page_name;
  return marks.colored ? kCompositePage : marks.screen_ink;
}

std::string_view sepdetect_method_name() {
  if (sepdetect_detected_colorant().empty()) return {};
  if (!page_name.empty()) return "Name";
  return marks.colored ? "Color" : "Screen";
}

std::string_view sepdetect_named_plate(const colorant_set& page) {
  const bool is_plate = system_params.DetectSeparation && may_give_one_plate(page) &&
                        page.model == ProcessModel::cmyk && !marks.colored &&
                        std::ranges::count(kProcessPlates, page_name) > 0;
  return is_plate ? std::string_view(page_name) : std::string_view();
}

bool sepdetect_gray_is_ink() {
  const bool may_be_plate =
      recombine_is_intercepting() || (system_params.DetectSeparation && !marks.colored &&
                                      may_give_one_plate(page_colorants(*current_gstate)));
  return may_be_plate && !suspensions && !page_name.empty() && page_name != kCompositePage &&
         !sepdetect_in_placed_picture();
}

// Marks of registration lie on the plate of any ink.
bool sepdetect_is_ink_of_plate(std::string_view ink) {
  if ((ink != "All" && ink != page_name) || !sepdetect_gray_is_ink()) return false;
  const colorant_set& page = page_colorants(*current_gstate);
  return ink == "All" || (page_colorant(page, ink) != kNoColorant && !page.prints_gray &&
                          colorant_entry_lookup(page, ink).empty());
}

bool sepdetect_keeps_to_plates(const colorant_set& page) {
  return system_params.DetectSeparation && has_plate_of_black(page) && !has_tinted_paper();
}

bool sepdetect_single_separation(const colorant_set& page) {
  return !recombine_is_active() && !marks.colored && page_name != kCompositePage &&
         sepdetect_keeps_to_plates(page);
}

std::string_view sepdetect_printed_as(const colorant_set& page, std::string_view colorant) {
  bool other = colorant == "Black" && !gray_ink.empty() && sepdetect_single_separation(page);
  return other ? colorant_printed_in(page, gray_ink) : colorant;
}

int32_t sepdetect_plate_of_gray(const colorant_set& page) {
  if (recombine_is_active()) return recombine_plate_colorant();
  const bool is_plate = sepdetect_printed_as(page, "Black") != "Black" ||
                        (page_name == "Black" && sepdetect_single_separation(page));
  return is_plate ? page_colorant(page, "Black") : kNoColorant;
}

void report_aborted_autoseparation() {
  if (marks.mistaken_for.empty() || !may_give_one_plate(page_colorants(*current_gstate))) return;
  monitor_printf("%%%%[ Warning: Composite page began as a preseparated page: %s ]%%%%\n",
                 marks.mistaken_for.c_str());
}

}  // namespace rip
