// The file that keeps the queues.
#include "app/shell/output/throughput_file.h"

#include <charconv>

#include "app/shell/output/page_files.h"
#include "framework/config/config_files.h"
#include "platform/contents.h"

namespace rip {
namespace {

std::string path() {
  return PageBufferFolder() + "CNTL";
}

// False only for a value of the wrong kind.
template <typename Value>
bool read_if_there(const FwCfgNode& record, std::string_view key, Value& value) {
  const FwCfgNode* node = FwCfgNodeFind(record, key);
  return !node || FwCfgGenericConvert(*node, value);
}

void append_list(std::string& text, const char* key, const std::vector<uint32_t>& numbers) {
  text = text + "\t/" + key + " [";
  for (uint32_t number : numbers) {
    char digits[12] = {' '};
    text.append(digits, std::to_chars(digits + 1, std::end(digits), number).ptr);
  }
  text += " ]\r\n";
}

}  // namespace

bool ReadThroughputTree(const FwCfgNode& root, ThroughputFile& state) {
  const FwCfgNode* record = FwCfgNodeFind(root, "ThroughPut");
  ThroughputSettings settings = state.settings;
  auto mode = static_cast<int32_t>(settings.delete_mode);
  std::vector<int32_t> active, held, owed, failed, removed;
  ThroughputLogMark log;
  if (!record || !read_if_there(*record, "OutputDisabled", settings.output_disabled) ||
      !read_if_there(*record, "Visible", settings.visible) ||
      !read_if_there(*record, "DeleteMode", mode) || !read_if_there(*record, "Active", active) ||
      !read_if_there(*record, "Held", held) || !read_if_there(*record, "Owed", owed) ||
      !read_if_there(*record, "Failed", failed) || !read_if_there(*record, "Removed", removed) ||
      !read_if_there(*record, "Log", log.id) ||
      !read_if_there(*record, "LogRecords", log.records)) {
    return false;
  }
  if (mode >= 0 && mode <= 2) settings.delete_mode = static_cast<DeleteMode>(mode);
  state = {settings,
           {active.begin(), active.end()},
           {held.begin(), held.end()},
           {owed.begin(), owed.end()},
           {failed.begin(), failed.end()},
           {removed.begin(), removed.end()},
           log};
  return true;
}

bool ReadThroughputFile(ThroughputFile& state) {
  fwError error;
  FwCfgNode root;
  FwCfgError cause;
  return FwCfgParseFile(error, path(), root, cause) == FwCfgResult::ok &&
         ReadThroughputTree(root, state);
}

// Not through a tree: it may list hundreds of thousands.
bool WriteThroughputFile(const ThroughputFile& state) {
  auto flag = [](bool on) { return std::string(on ? "true" : "false"); };
  std::string text = "/ThroughPut <<\r\n\t/OutputDisabled " + flag(state.settings.output_disabled) +
                     "\r\n\t/Visible " + flag(state.settings.visible) + "\r\n\t/DeleteMode " +
                     std::to_string(static_cast<int>(state.settings.delete_mode)) + "\r\n";
  append_list(text, "Active", state.active);
  append_list(text, "Held", state.held);
  if (!state.owed.empty()) append_list(text, "Owed", state.owed);
  if (!state.failed.empty()) append_list(text, "Failed", state.failed);
  if (!state.removed.empty()) append_list(text, "Removed", state.removed);
  text += "\t/Log " + std::to_string(state.log.id) + "\r\n\t/LogRecords " +
          std::to_string(state.log.records) + "\r\n>>\r\n";
  return platform::replace_contents(path(), text) == platform::Error::none;
}

}  // namespace rip
