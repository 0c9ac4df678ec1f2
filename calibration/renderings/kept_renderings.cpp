// A dictionary has a second file of the same name with all that it was made of, and is named after
// that text. The second file is written last, and each of them gets its name only when it is whole.
#include "calibration/renderings/kept_renderings.h"

#include <cstring>

#include "calibration/record_text.h"
#include "calibration/renderings/crd_generation.h"
#include "framework/config/config_records.h"
#include "framework/config/config_text.h"
#include "framework/dv_files.h"
#include "framework/format.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

// Against accidents only. Eight bytes at a time, for each job goes over a megabyte of profile.
std::string checksum(std::string text) {
  uint64_t sum = text.size();
  text.append(sizeof sum - text.size() % sizeof sum, 0);
  for (size_t at = 0; at < text.size(); at += sizeof sum) {
    uint64_t word;
    std::memcpy(&word, &text[at], sizeof word);
    sum = (sum ^ word) * 0x9E3779B97F4A7C15;
    sum ^= sum >> 32;
  }
  return FwFormat(FormatMode::plain, "%08x%08x", uint32_t(sum >> 32), uint32_t(sum));
}

void add_text(FwCfgNode& record, const std::string& key, std::string_view text) {
  FwCfgNodeAdd(record, key, FwCfgNode(FwCfgNode::Type::string, text));
}

// By its contents: dates have whole seconds, and a file may come back with an old one.
void add_source(FwCfgNode& record, const std::string& key, const std::string& path) {
  if (path.empty()) return;
  add_text(record, key, path);
  std::optional<std::string> text = read_record_text(path);
  add_text(record, key + "Checksum", text ? checksum(std::move(*text)) : "");
}

std::string criteria_text(const CrdCriteria& criteria) {
  FwCfgNode root;
  FwCfgNode& record = FwCfgNodeAdd(root, "Criteria", FwCfgNode());
  add_source(record, "Profile", criteria.profile_path());
  add_source(record, "Emulation", criteria.emulation_path());
  add_source(record, "Lighting", criteria.lighting_path());
  add_text(record, "BlackGeneration", criteria.black_generation);
  FwCfgNodeAdd(record, "MaximumInk", FwCfgNode(criteria.maximum_ink));
  FwCfgNodeAdd(record, "ManualOverrideRG", FwCfgNode(criteria.override_rg));
  FwCfgNodeAdd(record, "ManualOverrideBY", FwCfgNode(criteria.override_by));
  FwCfgNodeAdd(record, "ManualOverrideLD", FwCfgNode(criteria.override_ld));
  add_text(record, "RenderingIntentStyle", criteria.style);
  if (const RenderStyle* style = render_style_find(criteria.style)) {
    add_text(record, "Version", style->version);
    FwCfgWriteKeys(FwCfgNodeAdd(record, "Properties", FwCfgNode()), style->config.keys,
                   criteria.config_for(*style).data());
  }
  return FwCfgFormat(root);
}

DeviceError generate(const CrdCriteria& criteria, std::string& text) {
  CrdGeneration generation;
  DeviceError error = generation.crd_generation_start(criteria);
  char buffer[16384];
  for (size_t count = 1; error == DeviceError::none && count > 0; text.append(buffer, count)) {
    error = generation.read(buffer, count);
  }
  return error;
}

}  // namespace

std::string rendering_seal(const std::string& rendering) {
  FwCfgNode root;
  add_text(root, "RenderingChecksum", checksum(rendering));
  return FwCfgFormat(root);
}

DeviceError find_or_make_rendering(const CrdCriteria& criteria, std::string& file) {
  const std::string wanted = criteria_text(criteria), name = checksum(wanted);
  const std::string criteria_file = "RenderingIntentCriteria/" + name;
  file = "colorrenderings/" + name;
  const std::optional<std::string> kept = read_record_text("%os%" + file);
  if (kept && read_record_text("%os%" + criteria_file) == wanted + rendering_seal(*kept)) {
    return DeviceError::none;
  }
  std::string text;
  if (const DeviceError error = generate(criteria, text); error != DeviceError::none) return error;
  if (criteria_text(criteria) != wanted) return crd_refuse("a profile has changed meanwhile");
  if (WriteDvFile(file, text) && WriteDvFile(criteria_file, wanted + rendering_seal(text)))
    return DeviceError::none;
  return crd_refuse("\"" + file + "\" can't be written");
}

}  // namespace rip
