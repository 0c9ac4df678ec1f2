// The printer's dialog.
#include "plugins/jetprint/config_dialog.h"

#include <algorithm>

#include "platform/files.h"
#include "plugins/jetprint/paper_choice.h"
#include "plugins/jetprint/port.h"
#include "plugins/support/output_device.h"

namespace rip::plugin::jetprint {
namespace {

// Answers the program's questions about the dialog: how many items it has, how each looks and, for
// the lists, one choice per request. A fixed table holds one row for each item, and the row's
// place gives both the item's number and its key, so both must keep the same order. Giving out the
// items also rebuilds the lists of correction files and printers. Later requests for a choice read
// these stored lists, so an index counts in the list as it was last built.
constexpr int64_t kResource = 9000;
constexpr int32_t kHidden = 1, kDisabled = 2, kNoLabel = -1;
// These count what is found and leave out the fixed first entry of each list. With it, a full list
// of corrections has 16 entries and one of printers 15.
constexpr size_t kMostCorrections = 15, kMostPrinters = 14;

// By their numbers, which are those of their keys' rows from 1.
enum Item : int32_t {
  kCalibration = 1,
  kCorrection,
  kAntiAlias,
  kFirstPaper,
  // One number for each tray's paper lies between: with four trays they are 4 to 7, and the tray
  // itself is 8. The numbers up to kCopies, 12, follow from there.
  kTray = kFirstPaper + kTrays,
  kBin,
  kDestination,
  kPort,
  kCopies,
  kExtension = 19,
};

struct Control {
  DialogItem::Kind kind;
  int32_t control;
  int32_t label = kNoLabel;
  int32_t flags = 0;
  int32_t button = 0;
};

// The rows must stand in the order of Item. A row put in between would shift the numbers and keys
// of those behind it, and choices() would answer for the wrong item.
constexpr Control kControls[] = {
    {DialogItem::kList, 8018, 8017, kHidden | kDisabled},
    {DialogItem::kList, 8014, 8013},
    {DialogItem::kList, 8016, 8015},
    {DialogItem::kList, 8000, 8001},
    {DialogItem::kList, 8008, 8007},
    {DialogItem::kList, 8010, 8009},
    {DialogItem::kList, 8012, 8011},
    {DialogItem::kList, 8003, 8002},
    {DialogItem::kList, 8006, 8005},
    {DialogItem::kList, 6010, 6009},
    {DialogItem::kList, 6012, 6011},
    {DialogItem::kNumber, 9002, 9003, kDisabled},
    {DialogItem::kCheckBox, 9005},
    {DialogItem::kCheckBox, 13002},
    {DialogItem::kCheckBox, 2000, kNoLabel, kHidden | kDisabled},
    {DialogItem::kCheckBox, 9004},
    {DialogItem::kCheckBox, 13003},
    {DialogItem::kText, 6016, 6014},
    {DialogItem::kList, 6018, 6017},
    {DialogItem::kFolder, 6019, kNoLabel, 0, 6020},
};

bool names_device(const DeviceReference* device) {
  return device && device->layout > 0 && device->config;
}

// A name that the record would cut is of no use.
void offer(std::vector<std::string>& list, std::string_view name, size_t most) {
  // The list already holds its fixed entry, so "<=" lets in `most` names besides it. The name must
  // be shorter than the 32 bytes of the field.
  if (list.size() <= most && name.size() < sizeof(JetprintConfig::port)) list.emplace_back(name);
}

bool is_correction_file(std::string_view name) {
  constexpr std::string_view kEnding = ".cor";
  // The name must be longer than the ending, which also keeps substr within it. "A.COR" passes
  // through the second comparison, and ".cor" alone is refused.
  return name.size() > kEnding.size() &&
         std::ranges::equal(name.substr(name.size() - kEnding.size()), kEnding,
                            [](char a, char b) { return a == b || a + ('a' - 'A') == b; });
}

template <class Table>
std::vector<std::string> names_in(const Table& table) {
  std::vector<std::string> names;
  for (const auto& row : table) names.emplace_back(row.name);
  return names;
}

}  // namespace

bool ConfigDialog::describe(DialogBlock& block) {
  if (!names_device(block.device)) return false;
  block.dialog = block.config_class;
  // give_items writes exactly this many entries to block.items and does not check for room.
  block.item_count = int64_t(std::size(kControls));
  block.resource = kResource;
  return true;
}

// The second dialog is for a page that has been rendered: only its copies are still open.
bool ConfigDialog::give_items(const DialogItemsBlock& block, const std::string& own_folder) {
  if (!names_device(block.device)) return false;
  for (int32_t row = 0; row < int32_t(std::size(kControls)); ++row) {
    const Control& control = kControls[row];
    DialogItem& item = block.items[row];
    item = {.number = row + 1,
            .kind = control.kind,
            .flags = control.flags,
            .key = row,
            .control = control.control,
            .browse_control = control.button,
            .label_control = control.label};
    if (block.dialog == 1 && item.number <= kAntiAlias) item.flags |= kDisabled;
    // The table has the copies disabled, so the flags are set anew here and not added to. In any
    // other dialog they stay as in the table.
    if (block.dialog == 1 && item.number == kCopies) item.flags = 0;
  }
  // Keeps the fixed entry "none" and drops what an earlier call found, so that files don't pile up
  // from one opening to the next.
  corrections_.resize(1);
  std::string folder;
  platform::resolve_without_case(own_folder, "Misc", folder);
  // The result of the listing is dropped: without a readable folder the dialog still opens, with
  // the fixed entry to choose.
  static_cast<void>(platform::list_folder(folder, [this](std::string_view name) {
    if (is_correction_file(name)) offer(corrections_, name, kMostCorrections);
  }));
  ports_.resize(1);
  for (const std::string& printer : spooler_printers()) offer(ports_, printer, kMostPrinters);
  return true;
}

ConfigDialog::List ConfigDialog::choices(int64_t item) const {
  // The trays share one table of papers, so their items are answered before the switch.
  if (item >= kFirstPaper && item < kTray) return names_in(kPapers);
  switch (item) {
    case kCorrection:
      return corrections_;
    case kAntiAlias:
      return {"None", "2x2", "3x3", "4x4"};
    case kTray:
      return names_in(kTraySettings);
    case kBin:
      return {std::string(kTopBin), "Left (Face Up)"};
    case kDestination:
      return {std::string(kToPort), std::string(kToFile)};
    case kPort:
      return ports_;
    case kExtension:
      return {"RTL", "PRN"};
  }
  return {};
}

bool ConfigDialog::give_choice(DialogChoiceBlock& block) const {
  const List list = choices(block.item);
  const bool listed = block.index >= 0 && block.index < std::ssize(list);
  const std::string text = listed ? list[size_t(block.index)] : "";
  // On the way in, size is the room in block.text, with one byte for the end: "None" needs 5. On
  // the way out it is the length, here 4. An index outside the list still succeeds with an empty
  // text, while an item without a list fails.
  if (list.empty() || std::ssize(text) >= block.size) return false;
  give_text(text, block.text, size_t(block.size));
  block.size = std::ssize(text);
  return true;
}

}  // namespace rip::plugin::jetprint
