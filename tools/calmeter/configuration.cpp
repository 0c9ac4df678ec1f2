// Reading and writing "cmconfig", and reading "cmmeas".
#include "tools/calmeter/configuration.h"

#include <algorithm>

#include "framework/config/config_records.h"
#include "framework/data_folders.h"
#include "framework/dv_files.h"
#include "framework/file_system.h"
#include "framework/paths.h"

namespace rip {
namespace {

// Moves the tool's settings between a file and a Configuration, and translates names of
// measurement systems into types. Settings go through one table of keys, so reading the file and
// setting a single key obey the same length limit, and a file that lacks a key changes nothing.
// MeasurementSystems flattens its record into a list of names that is searched from the front.
// Types come from the table below, whose spelling must be met exactly; a name that is not in it
// becomes unknown rather than an error.
constexpr struct TypeName {
  std::string_view name;
  MeasurementType type;
} kTypeNames[] = {
    {"StatusT", MeasurementType::status_t},
    {"Plus Dot", MeasurementType::plus_dot},
    {"Minus Dot", MeasurementType::minus_dot},
    {"L*a*b*", MeasurementType::lab},
    {"XYZ", MeasurementType::xyz},
    {"Yxy", MeasurementType::yxy},
    {"xyY", MeasurementType::xyy},
    {"Reflectance", MeasurementType::reflectance},
    {"Lab(Hunter)", MeasurementType::hunter_lab},
    {"Luv", MeasurementType::luv},
    {"LCh(ab)", MeasurementType::lch_ab},
    {"LCh(uv)", MeasurementType::lch_uv},
    {"LCh(CMC)", MeasurementType::lch_cmc},
    {"Visual", MeasurementType::visual},
};

constexpr FwCfgRecordDescriptor kRecord = {"calmeter", kConfigurationKeys};

// Without the comments between them; false for anything but an array of dictionaries.
bool dictionaries_of(const FwCfgNode* list, std::vector<const FwCfgNode*>& entries) {
  if (!list || list->type != FwCfgNode::Type::array) return false;
  for (const FwCfgNode& member : list->members) {
    if (member.type == FwCfgNode::Type::comment) continue;
    if (member.type != FwCfgNode::Type::dictionary) return false;
    // These point into the tree, so its root must outlive `entries'.
    entries.push_back(&member);
  }
  return true;
}

}  // namespace

MeasurementType measurement_type_named(std::string_view name) {
  const auto* found = std::ranges::find(kTypeNames, name, &TypeName::name);
  return found == std::end(kTypeNames) ? MeasurementType::unknown : found->type;
}

std::vector<std::string> measurement_type_names() {
  std::vector<std::string> names;
  for (const TypeName& one : kTypeNames) names.emplace_back(one.name);
  return names;
}

const FwCfgNode* parse_record(std::string_view text, std::string_view name, FwCfgNode& root) {
  FwCfgError error;
  // The node answered belongs to `root', which the caller must keep as long as the node is used.
  return FwCfgParse(text, root, error) == FwCfgResult::ok ? FwCfgNodeFind(root, name) : nullptr;
}

std::string Configuration::caldata() const {
  std::string folder = dv_folder == "DV" ? FwFindDvFolder() : dv_folder.text();
  // Tested before the path is made absolute, or no folder at all would turn into the startup
  // folder.
  if (folder.empty()) return {};
  if (!FwFileIsAbsolute(folder)) folder = FwStartupDir() + folder;
  return FwFileJoin(folder, "caldata/");
}

bool set_configuration_key(Configuration& configuration, std::string_view name,
                           const std::string& value, Operator& op) {
  const ConfigKey& key = *std::ranges::find(kConfigurationKeys, name, &ConfigKey::key);
  // One byte is left for the closing zero: a field of 1024 takes 1023 characters, and 1024 are
  // refused.
  if (value.size() >= key.size) {
    return op.fail(Failure::configuration, "`%s' > %d bytes", value, int32_t(key.size));
  }
  FwStrNCpy(reinterpret_cast<char*>(&configuration) + key.offset, value, key.size);
  return true;
}

bool read_configuration(const std::string& path, Configuration& configuration, Operator& op) {
  if (!NativeFileExists(path)) return true;
  fwError error;
  FwCfgNode root;
  if (FwCfgError cause; FwCfgParseFile(error, path, root, cause) != FwCfgResult::ok) {
    return op.fail(Failure::configuration_store, "Error reading colorimeter setup");
  }
  const FwCfgNode* record = FwCfgNodeFind(root, kRecord.name);
  if (!record || record->type != FwCfgNode::Type::dictionary) {
    return op.fail(Failure::configuration, "Missing config key %s", kRecord.name);
  }
  // Filled apart from the caller's, which is replaced once all keys have been read.
  Configuration read;
  bool whole = true;
  for (const ConfigKey& key : kConfigurationKeys) {
    std::string value;
    // There is no short cut with &=, so one pass reports all keys that are missing or too long.
    // The names in the file lack the slash: `/Media' is looked up as `Media'.
    whole &= FwCfgGenericFind(*record, key.key + 1, value)
                 ? set_configuration_key(read, key.key, value, op)
                 : op.fail(Failure::configuration, "Missing config key %s", key.key + 1);
  }
  if (whole) configuration = read;
  return whole;
}

bool write_configuration(const std::string& path, const Configuration& configuration,
                         Operator& op) {
  fwError error;
  return FwCfgWrite(error, kRecord, path, &configuration) ||
         op.fail(Failure::saving_configuration, "Failed to save configuration data: %s", path);
}

bool MeasurementSystems::read(std::string_view text) {
  FwCfgNode root;
  std::vector<const FwCfgNode*> entries;
  if (!dictionaries_of(parse_record(text, "MeasurementSystems", root), entries)) return false;
  std::vector<Name> own, others;
  for (const FwCfgNode* entry : entries) {
    std::string system;
    std::vector<const FwCfgNode*> devices;
    if (!FwCfgGenericFind(*entry, "System", system) ||
        !dictionaries_of(FwCfgNodeFind(*entry, "Devices"), devices)) {
      return false;
    }
    // An unfamiliar system is kept as unknown. This must come before its devices, which take their
    // type from own.back().
    own.push_back({"", system, measurement_type_named(system)});
    for (const FwCfgNode* device : devices) {
      std::string instrument;
      std::vector<std::string> systems;
      if (!FwCfgGenericFind(*device, "Device", instrument) ||
          !FwCfgGenericFind(*device, "Systems", systems)) {
        return false;
      }
      for (const std::string& name : systems) others.push_back({instrument, name, own.back().type});
    }
  }
  // The types' own names go first, so they win over an instrument's use of the same name. Until
  // here a fault has left the old list alone.
  names_ = std::move(own);
  names_.insert(names_.end(), others.begin(), others.end());
  return true;
}

MeasurementType MeasurementSystems::measurement_type_for(std::string_view system,
                                                         std::string_view instrument) const {
  // The first match counts. If "StatusT" lists a device `X' with the system `T', then `T' gives
  // status_t for `X', and unknown for `Y' unless another entry fits.
  const auto found = std::ranges::find_if(names_, [&](const Name& name) {
    return name.system == system &&
           (name.instrument.empty() || name.instrument == "Any" || name.instrument == instrument);
  });
  return found == names_.end() ? MeasurementType::unknown : found->type;
}

}  // namespace rip
