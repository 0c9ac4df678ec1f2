// The separations of a style, and its screens.
#include <algorithm>

#include "app/managers/colorant_families.h"
#include "app/managers/device_prefs.h"
#include "app/managers/editing/move_rows.h"
#include "app/managers/editing/resolution_lists.h"
#include "app/managers/editing/style_rows.h"
#include "app/managers/output_devices.h"
#include "app/managers/screen_names.h"
#include "app/managers/windows/screen_choice.h"
#include "app/managers/windows/shown_unit.h"
#include "app/managers/windows/style_dialogs.h"
#include "app/shell/preferences.h"
#include "framework/blanks.h"
#include "framework/gui/lists.h"

namespace rip {
namespace {

constexpr const char* kPrintChoices[] = {"No", "Yes", "Not Blank"};
constexpr int32_t kFewestLevels = 128, kMostLevels = 65536;

struct AngleSet {
  const char* text;
  float angles[4];
};
constexpr AngleSet kAngleSets[] = {{"15.0,  75.0,  0.0,  45.0", {15, 75, 0, 45}},
                                   {"0.0,  60.0,  15.0,  30.0", {0, 60, 15, 30}},
                                   {"7.5,  67.5,  22.5,  37.5", {7.5, 67.5, 22.5, 37.5}}};

// Without `fewest_levels` the number of levels is not offered.
bool RunScreeningOptionsDialog(PrecisionScreening& original, int32_t gray_levels,
                               std::optional<int32_t> fewest_levels) {
  auto bind = [&](Form& form, PrecisionScreening& options) {
    Names sets;
    for (const AngleSet& set : kAngleSets) sets.push_back(set.text);
    auto chosen_set = [&options]() -> std::string {
      for (const AngleSet& set : kAngleSets) {
        if (std::ranges::equal(set.angles, options.angles)) return set.text;
      }
      return {};
    };
    form.pick_name(
        "angles", [sets] { return sets; }, chosen_set,
        [sets, &options](const std::string& text) {
          std::ranges::copy(kAngleSets[row_of(sets, text)].angles, options.angles);
        });
    show_as_percent(form, {"/ScreenZeroAdjust", "/ScreenFrequencyDeviation"});
    FxControlItem& limit = form["/LimitScreenLevel"];
    for (int32_t levels = fewest_levels.value_or(kFewestLevels); levels <= kMostLevels;
         levels *= 2) {
      limit.entries.push_back(std::to_string(levels));
    }
    FxControlEnable(limit, fewest_levels.has_value());
    form.on_ok = [&] {
      return !fewest_levels || gray_levels <= options.limit_screen_level ||
             form.refuse(limit.name,
                         "Cannot have screen levels limit lower than gray levels limit");
    };
  };
  return edit_record("screening_options", kPrecisionScreeningRecord, original, bind);
}

class EditStyleDialog {
 public:
  EditStyleDialog(const SeparationStyle& original, std::string_view device);
  std::optional<SeparationStyle> run() {
    return run_dialog(form_) ? std::optional(style_) : std::nullopt;
  }

 private:
  bool is_screened() const { return style_.summary.screened; }
  // Such a screen has neither angle nor ruling.
  bool is_threshold() const {
    return style_.override_dot_shape && is_threshold_screen(screens_, style_.dot_shape);
  }

  void bind_rows();
  std::string row_cell(int row, int column) const;
  void bind_selected_row();
  void show_selected_row();
  void bind_switches();
  void bind_screens();
  void bind_rulings(std::string_view device);
  std::string shown_resolution(int row) const;
  void edit_precision();
  bool check_rows();
  bool check_rulings();

  SeparationStyle style_;
  const ScreenNameList screens_;
  const ResolutionList resolutions_;
  StyleColorant others_ = MakeOthersColorant();
  // What the controls below the two lists edit.
  StyleColorant row_;
  float ruling_ = 0;
  ConfigFlag angles_before_recombine_ = style_.override_angles;
  Form form_{is_screened() ? "screened_style" : "contone_style", kSeparationStyleRecord, &style_};
  FxControlItem& rows_ = form_["separations"];
  std::optional<ShownUnit> resolution_unit_, ruling_unit_;
};

EditStyleDialog::EditStyleDialog(const SeparationStyle& original, std::string_view device)
    : style_(original),
      screens_(ScreenNameListLoad(device)),
      resolutions_(VerticalResolutions(*GetDeviceConfig(device))) {
  const StyleSummary& summary = style_.summary;
  FxDialogSetTitle(form_, message_text("Edit Style for '%s' - %t - %t%{ -> %t%}",
                                       int32_t{!summary.device_family.empty()}, summary.name,
                                       ColorSpaceDisplayName(summary.family), summary.format_name,
                                       ColorSpaceDisplayName(summary.device_family)));
  bind_rows();
  bind_selected_row();
  bind_switches();
  if (is_screened()) {
    bind_screens();
    bind_rulings(device);
  }
  form_.on_ok = [this] { return check_rows() && (!is_screened() || check_rulings()); };
}

// ---------------------------------------------------------------- separations

std::string EditStyleDialog::row_cell(int row, int column) const {
  const StyleColorant& colorant = style_.colorants[size_t(row)];
  if (column == 0) {
    return colorant.flags & StyleColorant::kSpot ? colorant.name.text() : translated(colorant.name);
  }
  if (column == 1) return translated(kPrintChoices[std::clamp(colorant.print, 0, 2)]);
  if (column == 3 || !is_screened()) return translated(colorant.ink_type);
  return is_threshold() ? "" : FxValueText(colorant.angle, 1);
}

void EditStyleDialog::bind_rows() {
  rows_.rows = {.count = [this] { return int(style_.colorants.size()); },
                .cell = [this](int row, int column) { return row_cell(row, column); }};
  rows_.accepts_drop = [this](const FxControlItem& source, int before) {
    return &source == &rows_ && RowDropPlace(style_, rows_.shown.selected, before);
  };
  rows_.on_drop = [this](FxControlItem&, int before) {
    const std::vector<int> rows = FxListSelection(rows_);
    const int place = *RowDropPlace(style_, rows, before);
    move_rows(style_.colorants, rows, place);
    FxListSelect(rows_, moved_rows(rows, place));
  };
  form_.enable_when("new", [this] { return CanAddSpotRow(style_); });
  form_.on_press("new", [this] {
    FxControlListChanged(rows_);
    FxListSelect(rows_, {AddSpotRow(style_, others_)});
    FxControlFocus(form_["name"]);
  });
  form_.enable_when("delete", [this] { return CanDeleteRows(style_, FxListSelection(rows_)); });
  form_.on_press("delete", [this] {
    DeleteSpotRows(style_, FxListSelection(rows_), others_);
    FxControlListChanged(rows_);
    FxListSelect(rows_, {});
  });
}

void EditStyleDialog::show_selected_row() {
  const int row = FxListSelectedRow(rows_);
  row_ = row < 0 ? StyleColorant() : style_.colorants[size_t(row)];
  FxControlSetReadOnly(form_["name"], !(row_.flags & StyleColorant::kRenamable));
  for (const char* item : {"name", "print", "ink"}) FxControlEnable(form_[item], row >= 0);
  if (is_screened()) FxControlEnable(form_["angle"], row >= 0 && !is_threshold());
}

void EditStyleDialog::bind_selected_row() {
  form_["name"].field = FxFieldOf(row_.name);
  form_["print"].field = FxFieldOf(row_.print);
  form_["print"].entries.assign(std::begin(kPrintChoices), std::end(kPrintChoices));
  form_["ink"].field = FxFieldOf(row_.ink_type);
  if (is_screened()) form_["angle"].field = FxFieldOf(row_.angle);
  for (const char* item : {"name", "print", "ink", "angle"}) {
    if (!form_.find(item)) continue;
    form_.on_change(item, [this] {
      row_.name = without_blanks_around(row_.name);  // no ink has any, and nobody would see them
      style_.colorants[size_t(FxListSelectedRow(rows_))] = row_;
      FxControlListChanged(rows_);
    });
  }
  form_.always([this] { show_selected_row(); });
}

void EditStyleDialog::bind_switches() {
  const ConfigText<64>& family = style_.summary.family;
  FxControlEnable(form_["/UsingLevel1SpotColors"], family != "DeviceGray" && family != "DeviceRGB");
  form_.enable_when("/RecombineSeparations", [this] { return !style_.reject_preseparated; });
  if (!is_screened()) return;
  // The plates of such a job all have the same angle.
  form_.on_change("/RecombineSeparations", [this] {
    if (style_.recombine) angles_before_recombine_ = style_.override_angles;
    style_.override_angles = style_.recombine || angles_before_recombine_;
  });
}

// ---------------------------------------------------------------- screens

void EditStyleDialog::edit_precision() {
  PrecisionScreening precision = style_.precision;
  std::optional<int32_t> fewest;
  if (style_.extra_grays) {
    fewest = kFewestLevels;
    while (*fewest < style_.limit_gray_level && *fewest < kMostLevels) *fewest *= 2;
    precision.limit_screen_level = std::max(precision.limit_screen_level, *fewest);
  }
  if (RunScreeningOptionsDialog(precision, style_.limit_gray_level, fewest)) {
    style_.precision = precision;
  }
}

void EditStyleDialog::bind_screens() {
  auto list_anew = [this] {
    FxControlListChanged(rows_);
    FxControlListChanged(form_["rulings"]);
  };
  offer_screens(form_, "/DefaultDotShape", screens_, style_.dot_shape, list_anew);
  form_.on_change("/OverrideDotShape", list_anew);
  if (GetFeatureLevel() > 0) style_.accurate_screens = false;
  for (const char* item : {"/OverrideFrequency", "frequencies", "/ScreenRotate"}) {
    form_.enable_when(item, [this] { return !is_threshold(); });
  }
  form_.enable_when("/OverrideScreenAngles", [this] { return !is_threshold(); });
  form_.enable_when("/LimitGrayLevel", [this] { return style_.extra_grays; });
  form_.enable_when("/AccurateScreens",
                    [this] { return !is_threshold() && GetFeatureLevel() <= 0; });
  form_.enable_when("precision", [this] { return !is_threshold() && style_.accurate_screens; });
  form_.on_press("precision", [this] { edit_precision(); });
}

std::string EditStyleDialog::shown_resolution(int row) const {
  if (row < 0) return {};
  const ResolutionEntry& entry = resolutions_[size_t(row)];
  const double factor = resolution_unit_->factor();
  if (entry.is_any()) return translated("Any");
  if (entry.is_discrete()) return FwFormat(FormatMode::local, "%.1f", entry.low * factor);
  return FwFormat(FormatMode::local, "%.1f - %.1f", entry.low * factor, entry.high * factor);
}

void EditStyleDialog::bind_rulings(std::string_view device) {
  FxControlItem& list = form_["rulings"];
  resolution_unit_.emplace(form_, "/ResolutionUnits", style_.resolution_units, kDpi);
  ruling_unit_.emplace(form_, "/ScreenFrequencyUnits", style_.frequency_units, kLpi);
  auto ruling_at = [this](int row) -> float& {
    return style_.frequencies[resolutions_[size_t(row)].index];
  };
  list.rows.count = [this] { return is_threshold() ? 0 : int(resolutions_.size()); };
  list.rows.cell = [=, this](int row, int column) {
    return column == 0 ? shown_resolution(row)
                       : FxValueText(float(ruling_at(row) * ruling_unit_->factor()), 2);
  };
  FxControlShow(form_["/ResolutionUnits"], resolutions_.size() > 1 || !resolutions_[0].is_any());
  form_.show_text("resolution",
                  [this, &list] { return shown_resolution(FxListSelectedRow(list)); });
  form_["frequency"].field = FxFieldOf(ruling_);
  ruling_unit_->convert({"frequency"});
  form_.on_change("frequency", [=, this, &list] {
    ruling_at(FxListSelectedRow(list)) = ruling_;
    FxControlListChanged(list);
  });
  form_.always([=, this, &list] {
    const int row = FxListSelectedRow(list);
    ruling_ = row < 0 ? 0 : ruling_at(row);
    FxControlEnable(form_["frequency"], row >= 0);
  });
  resolution_unit_->keep_up(list);
  ruling_unit_->keep_up(list);
  const float current = LoadDeviceUserPrefs(device).y_resolution;
  const auto holder =
      std::ranges::find_if(resolutions_, [&](auto& one) { return one.takes(current); });
  FxListSelect(list, {holder == resolutions_.end() ? 0 : int(holder - resolutions_.begin())});
}

// ---------------------------------------------------------------- OK

bool EditStyleDialog::check_rows() {
  const std::optional<StyleRowFault> fault = CheckStyleRows(style_);
  if (!fault) return true;
  if (fault->field == StyleRowFault::kNone) return beep_and_alert(fault->message), false;
  FxListSelect(rows_, {fault->row});
  FxDialogRefresh(form_);
  return form_.refuse(fault->field == StyleRowFault::kName ? "name" : "angle", fault->message);
}

bool EditStyleDialog::check_rulings() {
  constexpr double kSlack = 1e-6;  // for a bound that was typed in another unit
  for (int row = 0; row < FxListRowCount(form_["rulings"]); ++row) {
    const double ruling = style_.frequencies[resolutions_[size_t(row)].index];
    if (ruling * (1 + kSlack) >= kLowestRuling && ruling * (1 - kSlack) <= kHighestRuling) continue;
    FxListSelect(form_["rulings"], {row});
    FxDialogRefresh(form_);
    const double factor = ruling_unit_->factor();
    return form_.refuse("frequency",
                        message_text("Frequency out of range: it should be between %.1f and %.1f",
                                     kLowestRuling * factor, kHighestRuling * factor));
  }
  return true;
}

}  // namespace

bool RunEditStyleDialog(SeparationStyle& style, std::string_view device) {
  const std::optional<SeparationStyle> edited = EditStyleDialog(style, device).run();
  if (edited) style = *edited;
  return edited.has_value();
}

}  // namespace rip
