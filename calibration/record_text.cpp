// Files and nodes of calibration records.
#include "calibration/record_text.h"

#include <algorithm>

#include "framework/config/config_resources.h"
#include "framework/dv_files.h"
#include "framework/format.h"
#include "framework/resource_paths.h"
#include "platform/files.h"

namespace rip {

// Reads and writes the files of calibration records and takes simple values out of parsed nodes.
// read_record_text fetches blocks until a short one marks the end or the marker turns up, and
// drops the marker and what follows it; a text without the marker comes back whole. The readers of
// nodes return false and leave their output as it was when the form is wrong.
std::optional<std::string> read_record_text(std::string_view path, std::string_view marker) {
  constexpr size_t kBlock = 8192;
  platform::File file;
  const std::string name = FindConfigFile(path);
  if (name.empty() || platform::open_file(name, platform::kRead, file) != platform::Error::none) {
    return {};
  }
  std::string text;
  for (size_t got = kBlock; got == kBlock;) {
    const size_t before = text.size();
    text.resize(before + kBlock);
    if (before > FwCfgIo::kLargestFile || platform::read_at(file, int64_t(before), &text[before],
                                                            kBlock, got) != platform::Error::none) {
      return {};
    }
    text.resize(before + got);
    if (marker.empty()) continue;
    // Starts a marker's length before the new block, so that a marker split between two blocks is
    // found. With 10 characters and a block at 8192 the search begins at 8182; min keeps the start
    // from going below 0 in the first block.
    const size_t end = text.find(marker, before - std::min(before, marker.size()));
    if (end != text.npos) return text.erase(end);
  }
  return text;
}

bool write_resource_text(std::string_view path, std::string_view text) {
  fwError ignored;
  const std::string file = ResourceFileToWrite(path);
  // The order counts: without a path nothing is created, and the folders must exist before the
  // file is written.
  return !file.empty() && CreateFoldersForPath(file) &&
         FwCfgWriteText(ignored, file, text) == FwCfgResult::ok;
}

std::string parse_failure_text(const FwCfgError& error) {
  if (error.cause == FwCfgResult::ok) return "PSIO read error";
  return FwFormat(FormatMode::plain, "PSIO found syntax error at line %d", error.line);
}

std::vector<const FwCfgNode*> items_of(const FwCfgNode& container) {
  std::vector<const FwCfgNode*> items;
  for (const FwCfgNode& member : container.members) {
    // The pointers lead into the container, which must outlive them unchanged.
    if (member.type != FwCfgNode::Type::comment) items.push_back(&member);
  }
  return items;
}

bool is_name(const FwCfgNode& node, std::string_view name) {
  return node.type == FwCfgNode::Type::name && node.text == name;
}

bool read_string(const FwCfgNode& node, std::string& text) {
  if (node.type == FwCfgNode::Type::string) text = node.text;
  return node.type == FwCfgNode::Type::string;
}

bool read_triple(const FwCfgNode& node, std::array<double, 3>& triple) {
  std::vector<float> numbers;
  if (!FwCfgGenericConvert(node, numbers) || numbers.size() != 3) return false;
  std::ranges::copy(numbers, triple.begin());
  return true;
}

bool read_pairs(const FwCfgNode& node, std::vector<std::array<double, 2>>& pairs) {
  std::vector<float> numbers;
  // The numbers 380 0.5 390 0.6 become two pairs; an odd count fails, and an empty list gives no
  // pairs.
  if (!FwCfgGenericConvert(node, numbers) || numbers.size() % 2) return false;
  pairs.clear();
  for (size_t i = 0; i < numbers.size(); i += 2) pairs.push_back({numbers[i], numbers[i + 1]});
  return true;
}

}  // namespace rip
