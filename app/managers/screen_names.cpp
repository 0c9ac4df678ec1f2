// The list of screen names, its files, and what it holds when there are none.
#include "app/managers/screen_names.h"

#include <algorithm>

#include "app/shell/settings_files.h"

namespace rip {
namespace {

// Finds the list of screens for a device and looks up names in it. ScreenNameListLoad tries the
// set's own file, the factory's file for that set and the common file, and falls back to a
// built-in list that it then writes as the common file. The lookups take a list that the caller
// holds and return views into it, so the list has to outlive them. Screens from plug-ins are
// gathered in plugin_screens and join the special screens, which loading switches on.
const std::string kScreensFile = "ConfigDIR/Screen Names";

constexpr ConfigKey kScreenKeys[] = {
    RIP_KEY(ScreenName, internal, "/InternalName"), RIP_KEY(ScreenName, external, "/ExternalName"),
    RIP_KEY(ScreenName, type, "/Type"), RIP_KEY(ScreenName, enabled, "/Enabled")};
constexpr FwCfgRecordDescriptor kScreenRecord = {"Screening", kScreenKeys};
constexpr const FwCfgRecordDescriptor& kScreenList = kConfigList<ScreenName, kScreenRecord>;

ScreenNameList plugin_screens;  // the newest first

// The order matters: ScreenNameUsable falls back to the first enabled entry, which is Round in the
// built-in list.
ScreenNameList dot_shapes() {
  ScreenNameList list;
  for (const char* name : {"Round", "Euclidean", "Elliptical1", "Elliptical2", "EllipticalQ1",
                           "EllipticalQ2", "Line"}) {
    list.push_back({name, name, "SpotFunction", true});
  }
  list.push_back({"Line90", "Line 90", "SpotFunction", true});
  for (const char* name : {"Square1", "Square2", "EllipticalP", "Rhomboid"}) {
    list.push_back({name, name, "SpotFunction", true});
  }
  list.push_back({"HexChain", "Hexachrome Chain", "SpotFunction", true});
  return list;
}

// Disabled in files, and enabled in every list that is loaded for use.
ScreenNameList special_screens() {
  // The fourth field is left out, so `enabled` keeps its default, false.
  ScreenNameList list = {{"TDS-A", "TDS Super F", "Threshold"},
                         {"TDS-B", "TDS Fine", "Threshold"},
                         {"TDS-C", "TDS Medium", "Threshold"},
                         {"TDS-D", "TDS Coarse", "Threshold"},
                         {"TDS-E", "TDS Super C", "Threshold"},
                         {"Tds-a6", "Hex TDS Super F", "Threshold"},
                         {"Tds-b6", "Hex TDS Fine", "Threshold"},
                         {"Tds-c6", "Hex TDS Medium", "Threshold"},
                         {"Tds-d6", "Hex TDS Coarse", "Threshold"},
                         {"Tds-e6", "Hex TDS Super C", "Threshold"},
                         {"TMS Euclidean", "TMS Euclidean", "SpotFunction"},
                         {"TMS Elliptical1", "TMS Elliptical1", "SpotFunction"},
                         {"TCS", "TCS", "SpotFunction"}};
  list.insert(list.end(), plugin_screens.begin(), plugin_screens.end());
  return list;
}

ScreenNameList default_list() {
  ScreenNameList list = dot_shapes();
  std::ranges::copy(special_screens(), std::back_inserter(list));
  return list;
}

bool read_list(const std::string& name, ScreenNameList& list) {
  return LoadSettings(name, kScreenList, list, "while loading Screen Names");
}

void write_list(const ScreenNameList& list) {
  SaveSettings(kScreensFile, kScreenList, &list, "while saving Screen Names");
}

// `which` picks the name to compare, the internal or the external one. Of duplicates, the first in
// the list is found.
const ScreenName* find(const ScreenNameList& list, ConfigName ScreenName::*which,
                       std::string_view name) {
  auto found =
      std::ranges::find_if(list, [&](const ScreenName& entry) { return entry.*which == name; });
  return found == list.end() ? nullptr : &*found;
}

const ScreenName* enabled_entry(const ScreenNameList& list, size_t n) {
  // n counts down at enabled entries only, since && skips the step for the others. With entries
  // on, off, on and n = 1, the first takes n to 0, the second doesn't count, and the third is
  // found.
  auto found = std::ranges::find_if(
      list, [&](const ScreenName& entry) { return entry.enabled && n-- == 0; });
  return found == list.end() ? nullptr : &*found;
}

std::string_view name_of(const ScreenName* entry, ConfigName ScreenName::*which) {
  return entry ? std::string_view(entry->*which) : std::string_view();
}

}  // namespace

void ScreenNameListEnsure() {
  ScreenNameList list;
  if (read_list(kScreensFile, list)) return;
  // The factory's list is preferred to the built-in one, and either is written as the common file.
  write_list(read_list("Factory/" + kScreensFile, list) ? list : default_list());
}

ScreenNameList ScreenNameListLoad(std::string_view set) {
  const std::string own = "ScreenNames/" + std::string(set);
  ScreenNameList list;
  // A set that is no device has the common list, which the defaults must not replace.
  if (!read_list(own, list) && !read_list("Factory/" + own, list) &&
      !read_list(kScreensFile, list)) {
    // Reached only when all three reads have failed, as && stops at the first that succeeds.
    list = default_list();
    write_list(list);
  }
  const ScreenNameList special = special_screens();
  for (ScreenName& entry : list) {
    // Matched by the external name and changed in memory only. An entry "TDS Super F" that its
    // file has as disabled is thus enabled here. Special screens that the list lacks are not
    // added.
    if (find(special, &ScreenName::external, entry.external)) entry.enabled = true;
  }
  return list;
}

std::string_view ScreenNameExternal(const ScreenNameList& list, std::string_view internal) {
  return name_of(find(list, &ScreenName::internal, internal), &ScreenName::external);
}

std::string_view ScreenNameInternal(const ScreenNameList& list, std::string_view external) {
  return name_of(find(list, &ScreenName::external, external), &ScreenName::internal);
}

std::string_view ScreenNameEnabledExternal(const ScreenNameList& list, size_t n) {
  return name_of(enabled_entry(list, n), &ScreenName::external);
}

std::string_view ScreenNameEnabledInternal(const ScreenNameList& list, size_t n) {
  return name_of(enabled_entry(list, n), &ScreenName::internal);
}

std::string_view ScreenNameDisplayText(const ScreenNameList& list, std::string_view internal) {
  const ScreenName* entry = find(list, &ScreenName::internal, internal);
  if (!entry) return "Unknown";
  // Only an enabled entry shows its type, so "Disabled" hides what the type is.
  return entry->enabled ? std::string_view(entry->type) : "Disabled";
}

std::string_view ScreenNameUsable(const ScreenNameList& list, std::string_view internal) {
  const ScreenName* entry = find(list, &ScreenName::internal, internal);
  // A disabled name and an unknown one are treated alike: both give the first enabled entry. If
  // nothing is enabled, the result is empty.
  return name_of(entry && entry->enabled ? entry : enabled_entry(list, 0), &ScreenName::internal);
}

void ScreenNameRegisterPlugin(std::string_view external, std::string_view internal) {
  // `enabled` stays false here as well; loading switches the screen on in lists that have it.
  // Lists loaded earlier don't change.
  plugin_screens.insert(plugin_screens.begin(), {internal, external, "Early Screen"});
}

}  // namespace rip
