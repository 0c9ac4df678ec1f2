// The dialog of roam colours.
#include "app/shell/windows/roam_colour_dialog.h"

#include <algorithm>

#include "app/managers/windows/form.h"
#include "app/shell/alerts.h"
#include "app/shell/views/roam_colours.h"
#include "framework/gui/lists.h"

namespace rip {
namespace {

// Lets the user set the colour in which each colorant of a page is shown. ChangeRoamColor copies
// the linked list into a vector, runs the dialog on the copies and writes the colours back after
// OK. In the dialog the selected row decides which copy is edited; the three number fields and the
// list of named colours both write to its srgb_equivalent and then have the list redrawn.
constexpr const char* kFields[] = {"red", "green", "blue"};
constexpr int kDecimals = 3;

struct ColourDialog : Form {
  ColourDialog(std::vector<PageColorant>& colorants, const std::vector<RoamColor>& colours);

  // Without a selection, one that is nobody's.
  PageColorant& selected() {
    const int row = FxListSelectedRow((*this)["list"]);
    return row < 0 ? none : colorants[size_t(row)];
  }
  std::string cell(const PageColorant& colorant, int column) const;
  void choose(const std::string& name);
  void take_value(FxControlItem& item, size_t part, double value);

  // Both are references, so the copies and the colour table have to outlive the dialog.
  std::vector<PageColorant>& colorants;
  const std::vector<RoamColor>& colours;
  PageColorant none = {};
};

std::string ColourDialog::cell(const PageColorant& colorant, int column) const {
  // Column 0 is the name, columns 1 to 3 are the parts, so column 2 shows srgb_equivalent[1], and
  // the last is the name of the matching colour.
  if (column == 0) return colorant.name;
  if (column > 3) return MatchingRoamColor(colorant, colours);
  return FxValueText(colorant.srgb_equivalent[column - 1], kDecimals);
}

void ColourDialog::choose(const std::string& name) {
  const auto colour =
      std::ranges::find_if(colours, [&](const RoamColor& one) { return one.name == name; });
  // The pick list also offers kOtherRoamColor. A name that no entry of the table bears leaves the
  // colorant as it is.
  if (colour == colours.end()) return;
  std::ranges::copy(std::array{colour->red, colour->green, colour->blue},
                    selected().srgb_equivalent);
  FxControlListChanged((*this)["list"]);
}

// Refused at once: the next click may select another colorant.
void ColourDialog::take_value(FxControlItem& item, size_t part, double value) {
  // Both ends are allowed. A refused value does not reach the colorant, which keeps its last good
  // one.
  if (value < 0 || value > 1) {
    FxControlRefuse(item, message_text("Value out of range: It should be between %.*f and %.*f",
                                       kDecimals, 0.0, kDecimals, 1.0));
    return;
  }
  selected().srgb_equivalent[part] = float(value);
  FxControlListChanged((*this)["list"]);
}

ColourDialog::ColourDialog(std::vector<PageColorant>& all, const std::vector<RoamColor>& table)
    : Form("roam_colour"), colorants(all), colours(table) {
  FxControlItem& list = (*this)["list"];
  list.rows = {
      .count = [this] { return int(colorants.size()); },
      .cell = [this](int row, int column) { return cell(colorants[size_t(row)], column); }};
  if (!colorants.empty()) FxListSelect(list, {0});
  enable_when("colorant", [&list] { return FxListSelectedRow(list) >= 0; });
  show_text("name", [this] { return selected().name; });
  // The place of a name in kFields is also the index into srgb_equivalent, so the two orders have
  // to agree.
  for (size_t i = 0; i < std::size(kFields); ++i) {
    FxControlItem& item = (*this)[kFields[i]];
    // The field has no setter: typed values come in through on_change, where take_value checks
    // them.
    item.field = {FxType::real, [this, i] { return FxValue(selected().srgb_equivalent[i]); }};
    item.on_change = [this, i, &item](const FxControlEvent& event) {
      if (!event.quiet) take_value(item, i, FxValueNumber(event.value));
    };
  }
  Names names;
  for (const RoamColor& colour : colours) {
    // A name that stands in the table more than once is offered once, and choose takes the first
    // entry of that name.
    if (row_of(names, colour.name) < 0) names.push_back(colour.name.text());
  }
  names.push_back(kOtherRoamColor);
  pick_name(
      "colour", [names] { return names; },
      [this] { return MatchingRoamColor(selected(), colours); },
      [this](const std::string& name) { choose(name); }, translated);
}

}  // namespace

bool ChangeRoamColor(PageColorant* list) {
  std::vector<PageColorant> copies;
  for (const PageColorant* one = list; one; one = one->next) copies.push_back(*one);
  const auto colours = RoamColorsFor(copies);
  if (!colours) {
    alert("Fail to load system roam color table.");
    return false;
  }
  ColourDialog dialog(copies, *colours);
  if (!run_dialog(dialog)) return false;
  for (PageColorant* one = list; one; one = one->next) {
    // The result needs no test for the end: the copies were made from this very list, and the
    // dialog changes no names.
    const auto edited = std::ranges::find_if(
        copies, [&](const PageColorant& copy) { return std::string_view(copy.name) == one->name; });
    std::ranges::copy(edited->srgb_equivalent, one->srgb_equivalent);
  }
  return true;
}

}  // namespace rip
