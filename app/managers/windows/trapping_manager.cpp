// The managers of the two trapping methods, and the dialogs of their sets.
#include "app/managers/trap_sets.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/manager_window.h"
#include "app/managers/windows/managers.h"
#include "app/managers/windows/shown_unit.h"
#include "app/shell/units.h"

namespace rip {
namespace {

// Less of the colour is more of a reduction.
FxField density_reduction(float& scaling) {
  return with_range(
      {.type = FxType::real,
       .get = [&scaling] { return FxValue(float((1 - double{scaling}) * 100)); },
       .set =
           [&scaling](const FxValue& value) { scaling = float(1 - FxValueNumber(value) / 100); }},
      0, 100);
}

void bind_set(Form& form, TrapPrefs& set) {
  const Names placements(std::begin(kTrapPlacements), std::end(kTrapPlacements));
  const ShownUnit unit(form, "/TrapWidthUnitsName", set.units, kPoints);
  unit.convert({"/TrapWidth"});
  show_as_percent(form, {"/StepLimit", "/SlidingTrapLimit"});
  form["/TrapColorScaling"].field = density_reduction(set.color_scaling);
  form.pick_name(
      "placement", [placements] { return placements; }, [&set] { return set.placement(); },
      [&set](const std::string& choice) { set.set_placement(choice); }, translated);
  if (set.method == "Edgeward") {
    form.on_change("/StepLimit", [&set] { set.step_limit = std::min(set.step_limit, 1.0f); });
    return;
  }
  unit.convert({"/BlackWidth", "/TsnImageTrapWidth", "/TsnSmallTextTrapWidth"});
  show_as_percent(form, {"/TsnTrapWidthRatioLimit"});
  form["/TsnTextToImageRule"].entries = placements;
  form.enable_when("/HighlightColor", [&set] { return set.highlight_traps; });
}

bool EditTrapSet(TrapPrefs& original, const TrapSets& list, bool may_rename) {
  const char* layout = original.method == "Edgeward" ? "edgeward_set" : "seamfold_set";
  return edit_record(layout, kTrapPrefsRecord, original, [&](Form& form, TrapPrefs& set) {
    if (set.name.empty()) set.name = translated(kNewTrapSetName);
    FxControlEnable(form["/Name"], may_rename);
    bind_set(form, set);
    form.on_ok = [&] {
      const char* fault = list.name_refusal(set.name, original.name);
      return !fault || form.refuse("/Name", fault);
    };
  });
}

class TrappingManagerWindow final : public ManagerWindow {
 public:
  explicit TrappingManagerWindow(TrapSets sets)
      : ManagerWindow("trapping_manager"), sets_(std::move(sets)) {
    FxDialogSetTitle(form_, sets_.method == "Edgeward" ? "Edgeward Manager" : "Seamfold Manager");
    form_.always([this] { changed_ = sets_.changed; });
  }

 private:
  int count() const override { return int(sets_.sets.size()); }
  std::string cell(int row, int column) const override {
    TrapPrefs set = sets_.sets[size_t(row)];
    if (column == 0) return set.name.text();
    RepairUnitName(set.units, kPoints.stored);
    return FwFormat(FormatMode::local, "%.4f ", ConvertUnits(set.trap_width, "points", set.units)) +
           translated(set.units);
  }

  std::optional<Thing> thing(int) const override { return {}; }  // the list asks by itself
  void edit(int row) override {
    TrapPrefs set = sets_.sets[size_t(row)];
    if (EditTrapSet(set, sets_, sets_.may_rename(size_t(row)))) sets_.replace(size_t(row), set);
  }
  int add() override { return append(sets_.new_set(), ""); }
  int copy(int row) override { return append(sets_.copy_of(size_t(row)), cell(row, 0)); }
  bool remove(int row) override {
    removed_ = row;
    return sets_.remove(size_t(row));
  }
  void after_removal() override { show_rows(std::min(removed_, count() - 1)); }
  bool commit() override { return SaveTrapSets(sets_); }

  int append(TrapPrefs set, const std::string& model) {
    return EditTrapSet(set, sets_, true) && sets_.add(set, model) ? count() - 1 : kNoRow;
  }

  TrapSets sets_;
  int removed_ = kNoRow;
};

}  // namespace

bool RunTrappingManager(std::string_view method, bool in_page_setup) {
  std::optional<TrapSets> sets = LoadTrapSets(method);
  if (!sets) return false;
  sets->in_page_setup = in_page_setup;
  return TrappingManagerWindow(std::move(*sets)).run();
}

void DoEdgewardManager() {
  RunTrappingManager("Edgeward");
}

void DoSeamfoldManager() {
  RunTrappingManager("Seamfold");
}

}  // namespace rip
