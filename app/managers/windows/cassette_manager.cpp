// The Cassette Manager, and the dialog of one cassette.
#include <algorithm>
#include <utility>

#include "app/managers/cassettes.h"
#include "app/managers/editing/same_record.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/manager_window.h"
#include "app/managers/windows/managers.h"
#include "app/managers/windows/output_pause.h"
#include "app/managers/windows/shown_unit.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/current_device.h"

namespace rip {
namespace {

// Lets the operator edit, add, copy and remove cassettes on a private copy of the global
// cassette_manager. Each change goes into the copy, and the numbers of changed or added cassettes
// are collected beside it. On commit, cassettes that were not touched are first refreshed from the
// live list; then the copy takes the global's place and is saved, and the former state returns if
// saving fails. RunCassetteManager fills in the caller's request only after the window was
// confirmed.
bool RunCassetteEdit(Cassette& original, CassetteManager& manager, bool is_new) {
  ConfigName units = manager.edit_units;
  auto bind = [&](Form& form, Cassette& cassette) {
    if (is_new) FxDialogSetTitle(form, "New Cassette");
    FxControlSetReadOnly(form["/Number"], !is_new);
    ShownUnit(form, "units", units, kInches).convert({"/Width", "/Remaining"});
    for (const char* key : {"/Width", "/Remaining"}) {
      FxControlItem& length = form[key];
      // A new cassette's length of 0 is shown as not given yet; for an existing one, 0 is a real
      // value.
      FxControlSetUnset(length, is_new && FxValueNumber(length.field.get()) == 0);
      form.on_change(key, [&length] {
        if (length.has(kFxUnset)) length.field.set(0.0f);
      });
    }
    form.on_ok = [&] {
      // The check runs twice to find the control at fault. What is refused even with a new
      // cassette's number replaced by 0 is put down to the name; what only the real number brings
      // goes to the number.
      Cassette same_name = cassette;
      same_name.number = is_new ? 0 : cassette.number;
      if (const char* fault = manager.refusal(same_name, is_new))
        return form.refuse("/Name", fault);
      const char* fault = manager.refusal(cassette, is_new);
      return !fault || form.refuse("/Number", fault);
    };
  };
  if (!edit_record("cassette_edit", kCassetteRecord, original, bind)) return false;
  // The unit is kept for the next dialog only when this one was confirmed.
  manager.edit_units = units;
  return true;
}

class CassetteManagerWindow final : public ManagerWindow {
 public:
  explicit CassetteManagerWindow(CassetteManagerRequest& request);

  void answer() {
    request_.cassette = selected_row() == kNoRow ? 0 : at(selected_row()).number;
    request_.selected = was_selected();
  }

 private:
  int count() const override { return int(copy_.cassettes.size()); }
  std::string cell(int row, int column) const override;
  // A current cassette that was in use when the window opened stays locked until it closes, even
  // if the output ends sooner.
  bool may_edit(int row) const override { return !(was_busy_ && is_current(row)); }
  bool may_remove(std::span<const int> rows) const override {
    return std::ranges::none_of(rows, [this](int row) { return is_current(row); });
  }
  bool may_select() const override { return request_.may_select; }

  std::optional<Thing> thing(int row) const override {
    return Thing{Thing::cassette, std::to_string(at(row).number)};
  }
  void edit(int row) override;
  int add() override { return add_like({}); }
  int copy(int row) override { return add_like(at(row)); }
  bool remove(int row) override;
  bool commit() override;

  const Cassette& at(int row) const { return copy_.cassettes[size_t(row)]; }
  bool is_current(int row) const { return row != kNoRow && at(row).number == copy_.current; }
  // find() points into the vector, so the distance from its start is the row.
  int row_of_number(int32_t number) {
    const Cassette* found = copy_.find(number);
    return found ? int(found - copy_.cassettes.data()) : kNoRow;
  }
  int add_like(const Cassette& model);
  void note_manual(bool cut);

  CassetteManagerRequest& request_;
  // Members are initialised in this order: the pause begins before the busy count is read and the
  // copy made, and it lasts as long as the window. unit_ comes last because it refers to
  // copy_.units.
  const OutputPause pause_;
  const bool was_busy_ = GetOutputBusyCount() > 0;
  CassetteManager copy_ = cassette_manager;
  std::vector<int32_t> edited_;  // the numbers of those that the operator has changed
  const ShownUnit unit_{form_, "units", copy_.units, kInches};
};

CassetteManagerWindow::CassetteManagerWindow(CassetteManagerRequest& request)
    : ManagerWindow("cassette_manager", request), request_(request) {
  for (const char* button : {"fed", "cut"}) {
    form_.enable_when(button, [this] {
      return is_current(selected_row()) && !was_busy_ && GetOutputBusyCount() == 0;
    });
  }
  form_.on_press("fed", [this] { note_manual(false); });
  form_.on_press("cut", [this] { note_manual(true); });
  unit_.keep_up(list_);
  show_rows(row_of_number(request.cassette));
}

std::string CassetteManagerWindow::cell(int row, int column) const {
  const Cassette& cassette = at(row);
  if (column == 0) return is_current(row) ? ">" : "";
  if (column <= 2) return (column == 1 ? cassette.name : cassette.media_type).text();
  return FxValueText(float((column == 3 ? cassette.width : cassette.remaining) * unit_.factor()),
                     2);
}

void CassetteManagerWindow::edit(int row) {
  Cassette cassette = at(row);
  // OK without a change must not mark the cassette as edited, or commit would overwrite the live
  // record with this older copy.
  if (!RunCassetteEdit(cassette, copy_, false) ||
      IsSameRecord(kCassetteRecord, &cassette, &at(row))) {
    return;
  }
  copy_.put(cassette);
  edited_.push_back(cassette.number);
  changed_ = true;
}

int CassetteManagerWindow::add_like(const Cassette& model) {
  const int32_t proposed = copy_.free_number();
  // What remains is not taken over from the model, so a copy starts without it.
  Cassette cassette = {
      .number = proposed, .width = model.width, .name = model.name, .media_type = model.media_type};
  if (!RunCassetteEdit(cassette, copy_, true)) return kNoRow;
  copy_.put(cassette);
  // This is the number that was proposed, not the one typed: with 7 proposed and 40 entered, 7 is
  // kept.
  copy_.last_new = proposed;
  edited_.push_back(cassette.number);
  changed_ = true;
  return row_of_number(cassette.number);
}

bool CassetteManagerWindow::remove(int row) {
  // Nothing needs to be noted for commit: it only refreshes cassettes that it still finds in the
  // copy, so a removed one does not come back.
  copy_.cassettes.erase(copy_.cassettes.begin() + row);
  return changed_ = true;
}

void CassetteManagerWindow::note_manual(bool cut) {
  // The buttons work only on the current cassette's row, so find() has a result here.
  if (!ManualMediaDone(*copy_.find(copy_.current), cut)) return;
  edited_.push_back(copy_.current);
  FxControlListChanged(list_);
  changed_ = true;
}

bool CassetteManagerWindow::commit() {
  // A page that was on its way, or one that does not wait in a queue, has used media meanwhile.
  for (const Cassette& live : cassette_manager.cassettes) {
    Cassette* own = copy_.find(live.number);
    // An edited cassette keeps the operator's whole record, including what remains; the others
    // take over the live one.
    if (own && !std::ranges::count(edited_, live.number)) *own = live;
  }
  copy_.current = cassette_manager.current;
  // The copy is put in place first because SaveCassetteManager takes no argument; the old state is
  // held for the case that it fails.
  const CassetteManager before = std::exchange(cassette_manager, copy_);
  if (cassette_manager.current > 0) RefreshCassetteFromDevice(true, GetCassette(0));
  const bool saved = SaveCassetteManager();
  if (!saved) cassette_manager = before;
  ShellChanged(ShellChange::media);
  return saved;
}

}  // namespace

bool RunCassetteManager(CassetteManagerRequest& request) {
  CassetteManagerWindow window(request);
  if (!window.run()) return false;
  window.answer();
  return true;
}

void DoCassetteManager() {
  CassetteManagerRequest request = {{}, GetCurrentCassetteNumber()};
  RunCassetteManager(request);
}

}  // namespace rip
