// From the marks of a page to its plates.
#include "core/pagedev/output/plate_choice.h"

#include <algorithm>

#include "core/devices/monitor_output.h"
#include "core/dl/colorant_marks.h"
#include "core/dl/display_list.h"
#include "core/interp/error_text.h"
#include "core/interp/vm.h"
#include "core/pagedev/band_geometry.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/separation_detection.h"

namespace rip {

namespace {

bool is_marked(const colorant_set& set, int32_t colorant) {
  return set.marked_in_parts.contains(colorant) ||
         dl_colorant_marked_in_list(colorant, kDlBeginPagePaint | kDlEndPagePaint);
}

// Then each plate is wanted, for a wedge perhaps.
bool is_marked_in_all_alone(const colorant_set& set) {
  return is_marked(set, kColorantAll) &&
         std::ranges::none_of(set.produced, [&](const produced_colorant& colorant) {
           return is_marked(set, colorant.index);
         });
}

// Marks of registration need no further plate. But somebody may have set text in their colour, and
// takes it for black.
bool is_needed(const colorant_set& set, const produced_colorant& colorant) {
  return is_marked(set, colorant.index) ||
         (colorant.name == "Black" && is_marked(set, kColorantAll));
}

bool may_be_omitted(const colorant_set& set, const produced_colorant& colorant) {
  if (!recombine_joined_inks.empty() && colorant.type == ColorantType::process &&
      !std::ranges::count(recombine_joined_inks, colorant.name)) {
    return true;
  }
  return std::ranges::any_of(set.omit, [&](const std::string& name) {
    return name == "All" || name == colorant.name ||
           (name == "ExtraSpot" && colorant.type == ColorantType::extra_spot);
  });
}

// To a gray page by BeginPage or EndPage, in a spot ink that is wanted on every page. Colour bars
// and crop marks in process inks are no reason for three more plates.
bool is_added_by_device(const colorant_set& set, const produced_colorant& colorant) {
  return colorant.type != ColorantType::process && !may_be_omitted(set, colorant) &&
         (set.marked_by_device_in_parts.contains(colorant.index) ||
          dl_colorant_marked_by_procedure(colorant.index,
                                          kDlBeginPagePaint | kDlEndPagePaint | kDlOwnPagePaint));
}

// By the job's own, which may paint a form in colour below a gray number.
bool is_added_by_job(const colorant_set& set, const produced_colorant& colorant) {
  return sepdetect_page_name().empty() && is_marked(set, colorant.index) &&
         dl_colorant_marked_by_procedure(colorant.index, kDlOwnPagePaint);
}

bool is_omitted(const colorant_set& set, const Plate& plate) {
  bool omissible = false;
  for (const auto* inks : {&plate.colorants, &plate.shown}) {
    for (const produced_colorant& colorant : *inks) {
      if (colorant.index == kNoColorant) continue;
      if (plate.own != kNoColorant && plate.own != colorant.index) continue;
      const bool may = may_be_omitted(set, colorant);
      omissible = omissible || may;
      if (colorant_is_background(set, colorant.index)) continue;
      if (!may || is_needed(set, colorant)) return false;
    }
  }
  return omissible;
}

// The Black plate becomes that of the ink, unless the device is told not to print that one.
void stand_in(const colorant_set& set, Plate& plate, std::string_view ink) {
  produced_colorant& colorant = plate.colorants[0];
  const int32_t gray = colorant.index;
  auto own = std::ranges::find(set.produced, ink, &produced_colorant::name);
  if (own != set.produced.end()) {
    colorant = *own;
  } else {
    colorant = {std::string(ink), gray, ColorantType::extra_spot};
  }
  colorant.index = gray;
  plate.detected = true;
  plate.omitted = own == set.produced.end() && page_colorant(set, ink) != kNoColorant;
}

// People paint a film in the ink that it is for, and in gray what belongs to it.
void add_own_ink(const colorant_set& set, Plate& plate, const produced_colorant& own) {
  plate.sheet = is_marked(set, plate.colorants[0].index);
  if (!plate.sheet) plate.colorants.clear();
  plate.colorants.push_back(own);
}

void keep_gray_alone(const colorant_set& set, PagePlates& page) {
  const std::string_view detected = sepdetect_detected_colorant();
  const std::string_view ink = colorant_printed_in(set, detected);
  const int32_t black = colorant_set_lookup_index(set, "Black");
  const auto own = std::ranges::find(set.produced, detected, &produced_colorant::name);
  const bool has_own =
      own != set.produced.end() && own->type != ColorantType::process && is_marked(set, own->index);
  if (has_own && dl_page_is_rendered_in_parts()) return;
  auto is_gray = [&](const Plate& plate) { return plate.colorants[0].index == black; };
  // A letterhead or an underbase comes once for a page, and not for a blank one.
  const bool is_whole_page = (detected.empty() || detected == "Black") &&
                             std::ranges::none_of(page.plates, [&](const Plate& plate) {
                               return is_gray(plate) && is_omitted(set, plate);
                             });
  // The gray of another ink's page is wanted even where black ink isn't.
  if (std::ranges::none_of(page.plates, is_gray) && !ink.empty() && black >= 0 &&
      !dl_page_is_rendered_in_parts()) {
    page.plates.push_back({int32_t(page.plates.size()), "Black", {standard_colorant(set, black)}});
  }
  for (Plate& plate : page.plates) {
    if (!is_gray(plate)) {
      const produced_colorant& colorant = plate.colorants[0];
      plate.omitted =
          !is_whole_page || !(is_added_by_device(set, colorant) || is_added_by_job(set, colorant));
    } else if (!ink.empty()) {
      stand_in(set, plate, ink);
      if (has_own) add_own_ink(set, plate, *own);
    }
  }
}

bool check_places(const Plate& plate) {
  const pixel_box& marked = dl_page.marked;
  for (const produced_colorant& colorant : plate.colorants) {
    const int64_t x = colorant.place.x;
    const bool left = x < 0 && marked.x1 + x < 0;
    const bool right = x > 0 && marked.x2 + x >= page_raster.width;
    if (marked.x1 > marked.x2 || !(left || right)) continue;
    return raise_error_with_text(PsError::rangecheck, "separation " + colorant.name + " too far " +
                                                          (left ? "left" : "right"));
  }
  return true;
}

bool check_wanted(const colorant_set& set) {
  const std::string_view ink = sepdetect_detected_colorant();
  const bool rejects = set.rejects_preseparated || vm->user.RejectPreseparatedJobs;
  if (!rejects || recombine_is_active() || ink.empty() || ink == kCompositePage || ink == "Black") {
    return true;
  }
  monitor_printf("%%%%[ Error: Preseparated jobs are rejected ]%%%%\n");
  return raise_error(PsError::configurationerror);
}

void report_monochrome(std::span<const Plate> plates) {
  std::string names;
  for (const Plate& plate : plates) names += (names.empty() ? "" : ", ") + plate.name;
  monitor_printf("%%%%[ Monochrome page: only %s %s output ]%%%%\n", names.c_str(),
                 plates.size() == 1 ? "is" : "are");
}

// Readers know a plate of gray for another ink by this name.
void report_detected_preseparated(std::span<Plate> plates, bool alone) {
  const auto plate = std::ranges::find_if(plates, &Plate::detected);
  if (plate == plates.end()) return report_monochrome(plates);
  monitor_printf("%%%%[ Detected preseparated page: %s ]%%%%\n", plate->colorants[0].name.c_str());
  plate->name = alone && !plate->sheet ? "Separations-1" : plate->colorants[0].name;
}

}  // namespace

PagePlates omit_blank_colorants(const colorant_set& colorants) {
  PagePlates page = plates_of(colorants);
  if (sepdetect_single_separation(colorants)) keep_gray_alone(colorants, page);
  if (is_marked_in_all_alone(colorants)) return page;
  for (Plate& plate : page.plates) plate.omitted = plate.omitted || is_omitted(colorants, plate);
  return page;
}

bool plates_for_output(const colorant_set& colorants, PagePlates& plates) {
  if (!check_wanted(colorants)) return false;
  plates = omit_blank_colorants(colorants);
  std::erase_if(plates.plates, [](const Plate& plate) { return plate.omitted; });
  report_aborted_autoseparation();
  const auto has_form = [&](const Plate& plate) {
    return plate.colorants[0].name != "Black" && is_added_by_job(colorants, plate.colorants[0]);
  };
  if (sepdetect_single_separation(colorants) && !plates.plates.empty() &&
      std::ranges::none_of(plates.plates, has_form)) {
    report_detected_preseparated(plates.plates, !colorants.prints_gray);
  }
  if (!std::ranges::all_of(plates.plates, check_places)) return false;
  lay_into_rasters(colorants, plates);
  return true;
}

void note_marks_of_part(colorant_set& colorants) {
  for (const produced_colorant& colorant : colorants.produced) {
    if (is_added_by_device(colorants, colorant)) {
      colorants.marked_by_device_in_parts.insert(colorant.index);
    }
  }
  if (colorants.omit.empty()) return;
  for (const produced_colorant& colorant : colorants.produced) {
    if (is_marked(colorants, colorant.index)) colorants.marked_in_parts.insert(colorant.index);
  }
  if (is_marked(colorants, kColorantAll)) colorants.marked_in_parts.insert(kColorantAll);
}

}  // namespace rip
