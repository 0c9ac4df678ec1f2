// The files of calibration groups, and the edit of them.
#include "app/managers/calibration_groups.h"

#include <algorithm>
#include <map>
#include <utility>

#include "app/managers/colorant_families.h"
#include "app/managers/needs.h"
#include "app/managers/output_devices.h"
#include "app/managers/page_setup_rules.h"
#include "app/managers/separations_manager.h"
#include "app/shell/operator_side.h"
#include "calibration/record_text.h"
#include "calibration/services.h"
#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"
#include "platform/files.h"

namespace rip {
namespace {

using enum CalibrationFolder;

// Keeps each calibration group in a file of its own and holds an edit back from the originals
// until it is committed. Uncommitted saves go to a working copy in the modified folder, and a
// deletion leaves a marker in the deleted folder. The commit takes the markers first and then the
// working copies, reports names that went or changed to the page setup rules, and drops each
// marker or copy last, so that an interrupted commit can be run again. Checks by page setups read
// only the originals, through a cache of set names.
void report(FwCfgResult result, bool saving, const CalibrationPlace& place) {
  ReportConfigFileError(kToBoth, int32_t(result),
                        message_text("while %(loading%|saving%) calibration group %s for device %s",
                                     int32_t{saving}, place.group, place.owner));
}

bool exists(CalibrationFolder folder, const CalibrationPlace& place) {
  return BootFsFileStatus(FormatCalibrationGroupPath(folder, place));
}

// True when it is gone, also if an earlier attempt has seen to that.
bool remove(CalibrationFolder folder, const CalibrationPlace& place) {
  return BootFsDeleteFile(FormatCalibrationGroupPath(folder, place)) || !exists(folder, place);
}

std::vector<std::string> groups_in(CalibrationFolder folder, const std::string& owner,
                                   const std::string& space) {
  return ListBootFsNames(FormatCalibrationGroupPath(folder, {owner, space, "*"}));
}

// In every colour space: the styles that had one may be gone by now.
std::vector<CalibrationPlace> all_in(CalibrationFolder folder) {
  std::vector<CalibrationPlace> places;
  // Files are found only through the owners and colour families known now; those of an owner no
  // longer listed are neither counted nor committed.
  for (const std::string& owner : CalibrationOwners()) {
    for (const ColorantFamily& family : ColorantFamilies()) {
      for (const std::string& group : groups_in(folder, owner, family.name.text())) {
        places.push_back({owner, family.name.text(), group});
      }
    }
  }
  return places;
}

// Each page setup asks for its set. Hundreds of them lie in one group.
struct KnownGroup {
  // The stamp the file had when `sets` was read. A different stamp makes set_names read the file
  // again.
  ConfigFileStamp file;
  std::vector<std::string> sets;
};
std::map<std::string, KnownGroup> known_groups;  // by their paths

// The reference points into the cache. std::map keeps its entries in place when others are added,
// but a later call for the same path may replace the list, so it should not be held for long.
const std::vector<std::string>& set_names(const CalibrationPlace& place) {
  const std::string path = FormatCalibrationGroupPath(original, place);
  const ConfigFileStamp now = StampOfConfigFile(path);
  KnownGroup& group = known_groups[path];
  if (now != group.file) {
    group = {now, {}};
    // A file that can't be loaded leaves an empty list under this stamp, and is tried again only
    // when the stamp differs.
    for (const calset& set : LoadCalibrationGroup(place, false).value_or(CalibrationGroup())) {
      group.sets.push_back(set.name.text());
    }
  }
  return group.sets;
}

void commit_deletion(const CalibrationPlace& place) {
  // With the original still there the marker stays too, so the deletion remains pending.
  if (!remove(original, place)) return;
  OnCalibrationGroupDeleted(place.owner, place.space, place.group);
  // The marker goes last. After a kill before this line the next commit finds it, counts the
  // missing original as removed and tells the page setups again.
  remove(deleted, place);
}

// Turns the working copy into the original, in two writes if sets were renamed. For a set known as
// "A" that is now "B", the first write holds both names, the page setups are moved from "A" to
// "B", and the second write holds "B" alone.
void commit_working_copy(const CalibrationPlace& place) {
  std::optional<CalibrationGroup> sets = LoadCalibrationGroup(place, true);
  if (!sets) return;
  CalibrationGroup kept, old;
  std::map<std::string, std::string> new_names;
  for (calset& set : *sets) {
    // Taken out of the set, so the original is written without known names; the next edit fills
    // them in again when it first loads the group.
    const ConfigName known = std::exchange(set.known_name, {});
    if (set.status == calset::kDeleted) {
      // Page setups know the set by its name from before the edit, so that name is the one to be
      // replaced by none. A set made during this edit has only its present name.
      OnCalibrationsRenamed(place, {{(known.empty() ? set.name : known).text(), kNoName}});
      continue;
    }
    // The edited states belong to the working copy alone; the original gets the plain ones.
    if (set.status == calset::kEditedCalibrated) set.status = calset::kCalibrated;
    if (set.status == calset::kEditedUncalibrated) set.status = calset::kUncalibrated;
    // Copied before the move below, which leaves `set` without its contents.
    kept.push_back(set);
    if (known.empty() || known == set.name) continue;
    new_names[known.text()] = set.name.text();
    // The entry under the old name carries the new contents, so a page setup that still asks for
    // the old name gets the edited set.
    old.push_back(std::move(set));
    old.back().name = known;
  }
  if (!old.empty()) {
    // Page setups find both while they change over.
    old.insert(old.end(), kept.begin(), kept.end());
    // Returning here or at the second save keeps the working copy, and with it the chance to
    // commit again.
    if (!SaveCalibrationGroup(old, place, true)) return;
    OnCalibrationsRenamed(place, new_names);
  }
  if (!SaveCalibrationGroup(kept, place, true)) return;
  OnCalibrationGroupCreated(place.owner, place.space, place.group);
  // Last, since the working copy is the only record of the renames until both the original and the
  // page setups have them.
  remove(modified, place);
}

}  // namespace

// The colour space comes first, then the folder, the owner and the group: "Default" of "Press" in
// a space "CMYK" has its working copy at "CMYK/Calibration/Modified/Press/Default". Names are
// escaped one by one, so the slashes between them stay separators.
std::string FormatCalibrationGroupPath(CalibrationFolder folder, const CalibrationPlace& place) {
  // Indexed by CalibrationFolder, so the order must be that of the enum.
  constexpr const char* kFolders[] = {"/Calibration/Original/", "/Calibration/Modified/",
                                      "/Calibration/Deleted/"};
  return FwPsPathEscaped(place.space) + kFolders[int(folder)] + FwPsPathEscaped(place.owner) + "/" +
         FwPsPathEscaped(place.group);
}

std::optional<CalibrationGroup> LoadCalibrationGroup(const CalibrationPlace& place,
                                                     bool prefer_working_copy) {
  const CalibrationFolder folder =
      prefer_working_copy && exists(modified, place) ? modified : original;
  // A missing file is an ordinary case and gets no report, unlike one that fails to read below.
  if (!exists(folder, place)) return {};
  const std::string path = FormatCalibrationGroupPath(folder, place);
  CalibrationGroup sets;
  const FwCfgResult result = ReadConfigRecord(path, kCalibrationGroupRecord, &sets);
  if (result == FwCfgResult::ok) {
    // Only a load from the original notes the names. In a working copy a set may already have a
    // new name, and noting that one would lose the rename before the commit sees it.
    const bool begins_edit = prefer_working_copy && folder == original;
    for (calset& set : sets) {
      if (begins_edit) set.known_name = set.name;
    }
    return sets;
  }
  KeepBadConfigFile(path);
  report(result, false, place);
  return {};
}

bool SaveCalibrationGroup(const CalibrationGroup& sets, const CalibrationPlace& place,
                          bool commit) {
  const FwCfgResult result =
      WriteConfigRecord(FormatCalibrationGroupPath(commit ? original : modified, place),
                        kCalibrationGroupRecord, &sets);
  if (result != FwCfgResult::ok) {
    tell_operator(operator_side.beep);
    report(result, true, place);
    return false;
  }
  // Saving a working copy takes back an earlier deletion of the group. A marker left here would
  // make the commit remove the original and report the group as deleted before writing the copy.
  if (!commit) remove(deleted, place);
  return true;
}

// Each step runs only if the one before it succeeded. A refusal by MayRemove leaves everything as
// it was; then the working copy goes, and a marker is written only if there is an original for the
// commit to remove. A group that was never committed is thus gone at once.
bool DeleteCalibrationGroup(const CalibrationPlace& place) {
  return MayRemove({Thing::calibration_group, place.group, place.owner, place.space}) &&
         remove(modified, place) &&
         (!exists(original, place) ||
          write_resource_text(FormatCalibrationGroupPath(deleted, place), ""));
}

bool CalibrationGroupExists(std::string_view owner, std::string_view space,
                            std::string_view group) {
  return group == kNoName ||
         exists(original, {std::string(owner), std::string(space), std::string(group)});
}

bool CalibrationSetInGroup(std::string_view owner, std::string_view space, std::string_view group,
                           std::string_view set) {
  if (group == kNoName || set == kNoName) return true;
  // A group without a readable file has no names here, so the answer is false for each set but
  // "none".
  const auto& sets = set_names({std::string(owner), std::string(space), std::string(group)});
  return std::ranges::count(sets, set) > 0;
}

std::vector<std::string> CalibrationOwners() {
  std::vector<std::string> owners = DeviceNames();
  owners.insert(owners.begin(), {kPressDevice, kCurvesDevice});
  return owners;
}

std::vector<std::string> CalibrationColorSpaces(std::string_view owner) {
  return ListDeviceColorSpaces(owner, StyleCriterion::calibration_family);
}

std::vector<std::string> CalibrationGroupNames(std::string_view owner, std::string_view space) {
  CalibrationPlace place = {std::string(owner), std::string(space)};
  std::vector<std::string> names;
  // Names from both folders are merged, without those marked for deletion. With originals A and B,
  // B marked, and working copies of A and C, the result is A, C and then "Default".
  for (CalibrationFolder folder : {original, modified}) {
    for (const std::string& name : groups_in(folder, place.owner, place.space)) {
      place.group = name;
      if (!std::ranges::count(names, name) && !exists(deleted, place)) names.push_back(name);
    }
  }
  if (!std::ranges::count(names, kDefaultGroup)) names.emplace_back(kDefaultGroup);
  return names;
}

// Normally a group counts once, since saving a working copy drops the marker and a deletion drops
// the working copy.
int CountPendingCalibrationGroups() {
  return int(all_in(deleted).size() + all_in(modified).size());
}

void CommitCalibrationGroups() {
  // Deletions go first: should a group have both a marker and a working copy, the other order
  // would delete the original just written from the copy.
  std::ranges::for_each(all_in(deleted), commit_deletion);
  std::ranges::for_each(all_in(modified), commit_working_copy);
}

void DiscardCalibrationGroups() {
  for (CalibrationFolder folder : {deleted, modified}) {
    // The originals are not touched, so this returns each group to its last committed state.
    for (const CalibrationPlace& place : all_in(folder)) remove(folder, place);
  }
}

void SettlePendingCalibrationGroups() {
  if (CountPendingCalibrationGroups() == 0) return;
  const bool keep = confirm(
      "Some calibration groups have been modified but not saved; do you wish to keep the changes?");
  keep ? CommitCalibrationGroups() : DiscardCalibrationGroups();
}

// By the folders themselves: this runs before any device is known.
void ClearCalibrationFolders() {
  for (const char* folder : {"DevCalibration/", "Modified/", "Deleted/"}) {
    for (const std::string& name : DvFolderFiles(std::string("Config/Devices/") + folder, 2)) {
      // The result is dropped on purpose: a file that can't be deleted doesn't keep the others
      // from going.
      static_cast<void>(platform::delete_file(build_dv_path(name, PathUse::exact)));
    }
  }
}

}  // namespace rip
