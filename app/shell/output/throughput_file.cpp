// The file that keeps the queues.
#include "app/shell/output/throughput_file.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <sstream>

#include "app/shell/monitor.h"
#include "app/shell/output/page_files.h"
#include "framework/config/config_files.h"
#include "framework/dv_files.h"
#include "platform/contents.h"

namespace rip {
namespace {

std::string path() {
  return PageBufferFolder() + "CNTL";
}

// Each key has a line. A wrong word in one, or a missing end, costs no page its place.
FwCfgNode salvaged(const std::string& text) {
  FwCfgNode record(FwCfgNode::Type::dictionary);
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    FwCfgNode key;
    FwCfgError ignored;
    if (FwCfgParse(line, key, ignored) != FwCfgResult::ok) continue;
    std::ranges::move(key.members, std::back_inserter(record.members));
  }
  FwCfgNode root;
  FwCfgNodeAdd(root, "ThroughPut", std::move(record));
  return root;
}

void append_list(std::string& text, const char* key, const std::vector<uint32_t>& numbers) {
  text = text + "\t/" + key + " [";
  for (uint32_t number : numbers) {
    char digits[12] = {' '};
    text.append(digits, std::to_chars(digits + 1, std::end(digits), number).ptr);
  }
  text += " ]\r\n";
}

std::string text_of_lists(const ThroughputFile& state) {
  std::string text;
  append_list(text, "Active", state.active);
  append_list(text, "Held", state.held);
  if (!state.owed.empty()) append_list(text, "Owed", state.owed);
  if (!state.failed.empty()) append_list(text, "Failed", state.failed);
  if (!state.removed.empty()) append_list(text, "Removed", state.removed);
  return text + "\t/Log ";
}

}  // namespace

std::string_view ReadThroughputTree(const FwCfgNode& root, ThroughputFile& state) {
  constexpr std::string_view kRecord = "ThroughPut";
  const FwCfgNode* record = FwCfgNodeFind(root, kRecord);
  if (!record) return kRecord;
  std::string_view wrong;
  const auto read = [&](std::string_view key, auto& value) {
    auto found = value;
    const FwCfgNode* node = FwCfgNodeFind(*record, key);
    if (!node) return;
    if (FwCfgGenericConvert(*node, found)) {
      value = std::move(found);
    } else if (wrong.empty()) {
      wrong = key;
    }
  };
  const auto read_list = [&](std::string_view key, std::vector<uint32_t>& pages) {
    std::vector<int32_t> numbers(pages.begin(), pages.end());
    read(key, numbers);
    pages.assign(numbers.begin(), numbers.end());
  };
  auto mode = static_cast<int32_t>(state.settings.delete_mode);
  read("OutputDisabled", state.settings.output_disabled);
  read("Visible", state.settings.visible);
  read("DeleteMode", mode);
  if (mode >= 0 && mode <= 2) state.settings.delete_mode = static_cast<DeleteMode>(mode);
  read_list("Active", state.active);
  read_list("Held", state.held);
  read_list("Owed", state.owed);
  read_list("Failed", state.failed);
  read_list("Removed", state.removed);
  read("Log", state.log.id);
  read("LogRecords", state.log.records);
  return wrong;
}

bool ReadThroughputFile(ThroughputFile& state) {
  if (!NativeFileExists(path())) return false;
  fwError error;
  std::string text;
  FwCfgNode root;
  FwCfgError cause;
  bool sound = FwCfgReadText(error, path(), text) == FwCfgResult::ok;
  sound = sound && FwCfgParse(text, root, cause) == FwCfgResult::ok;
  if (!sound) root = salvaged(text);
  const std::string_view wrong = ReadThroughputTree(root, state);
  if (sound && wrong.empty()) return true;
  gui_monitor_printf("The file of the queues is damaged, at \"%s\": %s is kept as CNTL.bad.\n",
                     sound ? std::string(wrong) : "line " + std::to_string(cause.line), path());
  FwCfgSetAside(path());
  // Some of the lists can't tell a page that waits for another try from one that somebody holds:
  // then the pages themselves tell.
  if (text.find(text_of_lists(state)) == text.npos) {
    state = {.settings = state.settings, .removed = std::move(state.removed)};
  }
  return true;
}

// Not through a tree: it may list hundreds of thousands.
bool WriteThroughputFile(const ThroughputFile& state) {
  auto flag = [](bool on) { return std::string(on ? "true" : "false"); };
  std::string text = "/ThroughPut <<\r\n\t/OutputDisabled " + flag(state.settings.output_disabled) +
                     "\r\n\t/Visible " + flag(state.settings.visible) + "\r\n\t/DeleteMode " +
                     std::to_string(static_cast<int>(state.settings.delete_mode)) + "\r\n";
  text += text_of_lists(state) + std::to_string(state.log.id) + "\r\n\t/LogRecords " +
          std::to_string(state.log.records) + "\r\n>>\r\n";
  return platform::replace_contents(path(), text) == platform::Error::none;
}

}  // namespace rip
