// The folder of pending measurements, and its files.
#include "tools/calmeter/pending.h"

#include <algorithm>

#include "platform/files.h"
#include "tools/calmeter/configuration.h"

namespace rip {
namespace {

// Reads the records of printed targets that wait to be measured, and lists or empties the folder
// that holds them. The listing and the purge share one helper, which takes a missing folder for an
// empty one. Parsing touches no files: it is given the text of a record and answers with a whole
// record or with nothing.
constexpr size_t kMostPending = 999;

// A RIP that has never printed a target has no such folder.
bool list_files(const std::string& caldata, std::vector<std::string>& names) {
  // The folder's name is joined on as it stands, so `caldata` must end with a slash. An empty one
  // would point into the working directory.
  if (caldata.empty()) return false;
  const platform::Error error = platform::list_folder(
      caldata + "trgetpnd/", [&](std::string_view name) { names.emplace_back(name); });
  return error == platform::Error::none || error == platform::Error::not_found;
}

}  // namespace

std::optional<PendingInfo> parse_pending_info(std::string_view text) {
  FwCfgNode root;
  const FwCfgNode* record = parse_record(text, "PendingInfo", root);
  if (!record || record->type != FwCfgNode::Type::dictionary) return {};
  auto get = [&](const char* key, auto& value) { return FwCfgGenericFind(*record, key, value); };
  PendingInfo info;
  // "CalmeterType" alone may be absent, which leaves the simple type. If it is there but can't be
  // read, the record is refused.
  if (!get("MappedTargetName", info.mapped_target_name) ||
      !get("NegativePrint", info.negative_print) ||
      (FwCfgNodeFind(*record, "CalmeterType") && !get("CalmeterType", info.calmeter_type))) {
    return {};
  }
  if (info.calmeter_type == PendingInfo::kSimple) return info;
  // The lengths of the lists are not compared here; target_strips and offer_systems do that before
  // they index them.
  const bool whole = info.calmeter_type == PendingInfo::kWithSystems &&
                     get("Device", info.device) && get("Profile", info.profile) &&
                     get("ColorSpace", info.colorants) && !info.colorants.empty() &&
                     get("MeasurementSystems", info.systems) &&
                     get("DefaultMeasurementSystem", info.default_system) &&
                     get("MeasurementFilters", info.filters);
  return whole ? std::optional(std::move(info)) : std::nullopt;
}

bool is_plain_file_name(std::string_view name) {
  // The length of 2 is given because the text would otherwise end at its NUL, and only the slash
  // would be looked for.
  return !name.empty() && name != "." && name != ".." &&
         name.find_first_of(std::string_view("/\0", 2)) == name.npos;
}

bool list_pending(const std::string& caldata, std::vector<std::string>& names, Operator& op) {
  if (!list_files(caldata, names)) return op.fail(Failure::pending_list, "Unknown system error");
  // 999 files still pass, 1000 do not.
  if (names.size() > kMostPending) {
    return op.fail(Failure::pending_list_full,
                   "Measurement list full - please purge the pending target list");
  }
  // "Target2" before "Target10".
  std::ranges::stable_sort(names, {}, &std::string::size);
  return !names.empty() || op.fail(Failure::pending_file, "No pending measurements to take");
}

bool purge_pending_command(const std::string& caldata, Operator& op) {
  // To decline is no failure.
  if (!op.confirm("Purge Pending Measurements List ?", true)) return true;
  std::vector<std::string> names;
  bool purged = list_files(caldata, names);
  for (const std::string& name : names) {
    // One file that can't be deleted doesn't keep the others; it only turns the result to false.
    purged &= platform::delete_file(caldata + "trgetpnd/" + name) == platform::Error::none;
  }
  return purged || op.fail(Failure::pending_list, "Error purging pending measurement list");
}

}  // namespace rip
