// The records and files of trap sets, and the rules for their names.
#include "app/managers/trap_sets.h"

#include <algorithm>
#include <new>

#include "app/managers/editing/same_record.h"
#include "app/managers/needs.h"
#include "app/shell/alerts.h"
#include "framework/messages.h"

namespace rip {
namespace {

// The same rows serve reading and writing the file and, through kSet, the comparison in replace().
// A new field of TrapPrefs needs a row here to be kept.
constexpr ConfigKey kTrapKeys[] = {
    RIP_KEY(TrapPrefs, name, "/Name"),
    RIP_KEY(TrapPrefs, method, "/TrapMethod"),
    RIP_KEY(TrapPrefs, trap_width, "/TrapWidth", 0, 100),
    RIP_KEY(TrapPrefs, units, "/TrapWidthUnitsName"),
    RIP_KEY(TrapPrefs, black_width, "/BlackWidth", 0, 100),
    RIP_KEY(TrapPrefs, image_trap_width, "/TsnImageTrapWidth", 0, 100),
    RIP_KEY(TrapPrefs, small_text_threshold, "/TsnSmallTextThreshold", 0, 100),
    RIP_KEY(TrapPrefs, small_text_trap_width, "/TsnSmallTextTrapWidth", 0, 100),
    RIP_KEY(TrapPrefs, width_ratio_limit, "/TsnTrapWidthRatioLimit", 0, 100),
    RIP_KEY(TrapPrefs, step_limit, "/StepLimit", 0, 100),
    RIP_KEY(TrapPrefs, color_scaling, "/TrapColorScaling", 0, 1),
    RIP_KEY(TrapPrefs, sliding_limit, "/SlidingTrapLimit", 0, 1),
    RIP_KEY(TrapPrefs, auto_choke_super_black, "/TsnAutoChokeSuperBlack"),
    RIP_KEY(TrapPrefs, image_internal_trapping, "/ImageInternalTrapping"),
    RIP_KEY(TrapPrefs, image_placement, "/ImageTrapPlacement"),
    RIP_KEY(TrapPrefs, image_to_object_trapping, "/ImageToObjectTrapping"),
    RIP_KEY(TrapPrefs, text_to_image_rule, "/TsnTextToImageRule"),
    RIP_KEY(TrapPrefs, highlight_traps, "/HighlightTraps"),
    RIP_KEY(TrapPrefs, highlight_color, "/HighlightColor"),
};
constexpr FwCfgRecordDescriptor kSet = {"TrapPrefs", kTrapKeys};
constexpr const FwCfgRecordDescriptor& kTrapList = kConfigList<TrapPrefs, kSet>;

std::string path_of(std::string_view method) {
  return "Config/Trapping/" + std::string(method);
}

// Null means that nothing speaks against it. With a text this shows the alert and returns false,
// so callers can return its result directly.
bool accepted(const char* refusal) {
  if (refusal) beep_and_alert(refusal);
  return !refusal;
}

void read_sets(TrapSets& list) {
  const FwCfgResult result = ReadConfigRecord(list.method, kTrapList, &list.sets);
  // A method without a file is no error: its list just stays empty.
  if (result == FwCfgResult::ok || FindConfigFile(list.method).empty()) return;
  alert("Error while loading Trap Sets from %s", path_of(list.method));
  KeepBadConfigFile(list.method);
  // The last is the one that the reading has stopped in.
  if (!list.sets.empty()) list.sets.pop_back();
}

}  // namespace

// constinit makes sure that both records are set before any dynamic initialisation, so other
// files' initialisers can use them.
constinit const FwCfgRecordDescriptor kTrapPrefsRecord = kSet;
constinit const FwCfgRecordDescriptor kTrapSetsRecord = kTrapList;

bool IsBuiltInTrapMethod(std::string_view name) {
  return std::ranges::any_of(std::span(kTrapMethods).first(2), [&](const char* method) {
    std::string shown;
    FwMessageTranslate(method, shown);
    // Both the untranslated name and the one shown in the user's language are reserved, so a set
    // can't be confused with a built-in method in either form.
    return name == method || name == shown;
  });
}

// Joins two fields into one choice: "None" stands for the switch being off, whatever placement is
// stored.
std::string TrapPrefs::placement() const {
  return image_to_object_trapping ? image_placement.text() : "None";
}

void TrapPrefs::set_placement(std::string_view choice) {
  image_to_object_trapping = choice != "None";
  // "None" leaves the stored placement alone. After "Center" and then "None", placement() says
  // "None" while image_placement still holds "Center".
  if (image_to_object_trapping) image_placement = choice;
}

// The pointer leads into `sets`, so it is good only until a set is added or removed.
const TrapPrefs* TrapSets::find(std::string_view name) const {
  auto found = std::ranges::find_if(sets, [&](const TrapPrefs& set) { return set.name == name; });
  return found == sets.end() ? nullptr : &*found;
}

TrapPrefs TrapSets::new_set() const {
  TrapPrefs set;
  set.method = method;
  return set;
}

TrapPrefs TrapSets::copy_of(size_t index) const {
  TrapPrefs set = sets[index];
  // The copy must get a name of its own before add(), which refuses an empty one.
  set.name = {};
  return set;
}

// Only answers, without an alert of its own; CanChangeTrappingPrefs() is the one to call when the
// user must be told why.
bool TrapSets::may_rename(size_t index) const {
  return !in_page_setup && !IsNeeded({Thing::trap_set, sets[index].name, method});
}

bool TrapSets::CanChangeTrappingPrefs(std::string_view name) const {
  if (!in_page_setup) return MayRemove({Thing::trap_set, name, method});
  // From a page setup the answer is false for every set, needed or not. The number, 1 for Edgeward
  // and 0 otherwise, picks the manager's name in the message.
  beep_and_alert(message_text(
      "Deleting Trapping Preferences or changing the name of Trapping Preferences from within the "
      "page setup dialog is not supported.\nUse Output -> %(Seamfold%|Edgeward%) Manager to "
      "complete task.",
      int32_t{method == "Edgeward"}));
  return false;
}

// Returns the text of the first rule that is broken, or null if the name will do. The caller shows
// it.
const char* TrapSets::name_refusal(std::string_view name, std::string_view previous) const {
  if (name.find_first_not_of(" \t") == name.npos) return "Please enter a name";
  if (is_reserved_name(name)) {
    return "Names in '()' are reserved for standard settings - please choose a different name";
  }
  if (IsBuiltInTrapMethod(name)) return "This name is reserved - please choose a different name";
  // A set may keep the name it has: with `previous` "Fine", "Fine" passes, but the name of another
  // set is refused. add() passes an empty `previous`, so there any match counts.
  const bool taken = name != previous && find(name);
  return taken ? "This name is already in use - please choose a different name" : nullptr;
}

// `copied_from` only chooses the alert for lack of memory; the set to be added is complete
// already.
bool TrapSets::add(const TrapPrefs& set, std::string_view copied_from) {
  if (!accepted(name_refusal(set.name, ""))) return false;
  try {
    sets.push_back(set);
  } catch (const std::bad_alloc&) {
    if (copied_from.empty()) return accepted("Can't get memory for a new trap set\n");
    alert("Can't get memory for a new copy of \"%s\" trap set\n", copied_from);
    return false;
  }
  // Assigns and returns true at once, as in remove().
  return changed = true;
}

bool TrapSets::replace(size_t index, const TrapPrefs& set) {
  TrapPrefs& old = sets[index];
  if (!accepted(name_refusal(set.name, old.name))) return false;
  // Only a new name needs permission, since others refer to a set by its name. Changed values
  // under the old name go through.
  if (set.name != old.name.text() && !CanChangeTrappingPrefs(old.name)) return false;
  // Must come before the assignment, which would make both equal. `|=` keeps the mark of an
  // earlier change when this one alters nothing.
  changed |= !IsSameRecord(kSet, &old, &set);
  old = set;
  return true;
}

// `index` must be valid, as it is not checked. Later sets move down by one, so indices held for
// them no longer fit.
bool TrapSets::remove(size_t index) {
  if (!CanChangeTrappingPrefs(sets[index].name)) return false;
  sets.erase(sets.begin() + static_cast<ptrdiff_t>(index));
  return changed = true;
}

bool HasTrapSets(std::string_view method) {
  return method == "Edgeward" || method == "Seamfold";
}

// Nothing is returned only for a method that has no trap sets; a missing or unreadable file still
// gives a list. If memory runs out, the user is told and gets what was read until then.
std::optional<TrapSets> LoadTrapSets(std::string_view method) {
  if (!HasTrapSets(method)) return std::nullopt;
  TrapSets list = {std::string(method)};
  try {
    read_sets(list);
  } catch (const std::bad_alloc&) {
    alert("Can't get memory while loading trap sets %s\n", path_of(method));
  }
  return list;
}

// The list is const, so `changed` stays as it was even after a successful save.
bool SaveTrapSets(const TrapSets& list) {
  if (WriteConfigRecord(list.method, kTrapList, &list.sets) == FwCfgResult::ok) return true;
  alert("Error writing Trap set to %s\n", path_of(list.method));
  return false;
}

}  // namespace rip
