// Trap sets: the operator's named trapping preferences, a file of them for each method. The
// procedures that set up a job read the files themselves. Widths are points.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "framework/config/config_resources.h"

namespace rip {

constexpr const char* kTrapMethods[] = {kNoName, "settrap (Quark)", "Edgeward", "Seamfold"};
// The last is no value of `image_placement`: see `set_placement`.
constexpr const char* kTrapPlacements[] = {"Normal", "Spread", "Choke", "Center", "None"};
constexpr const char* kTrapHighlightColors[] = {"Red", "Green"};
// What is offered for a set that has no name yet.
constexpr const char* kNewTrapSetName = "NewTrap";

// Those that have no sets; also as the operator reads them.
bool IsBuiltInTrapMethod(std::string_view name);

struct TrapPrefs {
  ConfigName name;
  ConfigName method;
  float trap_width = 0.216f;
  ConfigName units = "inches";  // in which the widths are shown
  float black_width = 0.36f;
  float image_trap_width = 0.216f;
  float small_text_threshold = 12;
  float small_text_trap_width = 0.144f;
  float width_ratio_limit = 0.25f;
  float step_limit = 0.1f;
  float color_scaling = 1;
  float sliding_limit = 0.9f;
  ConfigFlag auto_choke_super_black = true;
  ConfigFlag image_internal_trapping = false;
  ConfigName image_placement = "Normal";
  ConfigFlag image_to_object_trapping = true;
  ConfigName text_to_image_rule = "Normal";
  ConfigFlag highlight_traps = false;
  ConfigName highlight_color = "Red";

  // One of kTrapPlacements. "None" keeps the placement for when it is wanted again.
  std::string placement() const;
  void set_placement(std::string_view choice);
};
// One set, and a file of them.
extern const FwCfgRecordDescriptor kTrapPrefsRecord, kTrapSetsRecord;

// The sets of one method while they are edited. What is refused is said to the operator.
struct TrapSets {
  std::string method;
  std::vector<TrapPrefs> sets = {};
  bool in_page_setup = false;  // opened from a page setup's dialog: no set may lose its name
  bool changed = false;

  const TrapPrefs* find(std::string_view name) const;
  // Neither has a name, nor is it in the list before `add`.
  TrapPrefs new_set() const;
  TrapPrefs copy_of(size_t index) const;

  bool may_rename(size_t index) const;  // says nothing
  // What is wrong with a name for a set that has been called `previous` so far; or null.
  const char* name_refusal(std::string_view name, std::string_view previous) const;

  bool add(const TrapPrefs& set, std::string_view copied_from = {});
  bool replace(size_t index, const TrapPrefs& set);  // also to rename it
  bool remove(size_t index);

 private:
  bool CanChangeTrappingPrefs(std::string_view name) const;
};

bool HasTrapSets(std::string_view method);
// Nothing for a method that has no sets. A file that can't be read is reported, and stays as
// NAME.bad; the sets before the fault are there.
std::optional<TrapSets> LoadTrapSets(std::string_view method);
bool SaveTrapSets(const TrapSets& list);

}  // namespace rip
