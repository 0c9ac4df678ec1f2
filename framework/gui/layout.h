// The layout of a window as its file gives it: one control a line, nested by indentation.
// resources/dialogs/README.md has the notation.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

enum class FxKind : int32_t {
  // Plug-ins know these by number.
  check = 0,
  integer = 1,
  real = 2,
  text = 3,
  choice = 4,
  file = 5,
  folder = 6,
  label = 7,
  button = 8,
  list = 9,
  combo = 10,
  picture = 11,
  value = 12,  // has no control, unless it has a label
  slider = 13,
  canvas = 14,

  log,
  view,
  space,
  rule,

  // These hold other lines.
  dialog,
  group,
  row,
  column,
  grid,
  toolbar,
  buttons,
};

constexpr bool is_container(FxKind kind) {
  return kind >= FxKind::dialog;
}

enum FxFlags : uint32_t {
  // Plug-ins know these by number.
  kFxHidden = 0x1,
  kFxDisabled = 0x2,
  kFxMustExist = 0x4,
  kFxDisplayOnly = 0x8,  // the owner is told of a new value, and stores it or not
  kFxChecksRanges = 0x10,
  kFxBlankWhenDisabled = 0x20,
  kFxRaw = 0x80,  // values and entries are not translated
  kFxFitMask = 0x300,
  kFxMayBeEmpty = 0x400,
  kFxUnset = 0x800,  // has no value, and shows none

  kFxReadOnly = 0x1000,
  kFxMultiple = 0x2000,
  kFxDraggable = 0x4000,
  kFxStretch = 0x8000,
  kFxDefault = 0x10000,
  kFxFirstFocus = 0x20000,
  kFxInverted = 0x40000,
  kFxNumbers = 0x80000,  // an integer is the entry's number as it reads, not its row
  kFxMasked = 0x100000,
  kFxKeepsRoom = 0x200000,  // while it is hidden
  kFxWraps = 0x400000,
  kFxCentred = 0x800000,
  kFxTakesInput = 0x1000000,
  kFxMainWindow = 0x2000000,
  kFxPassive = 0x4000000,  // a window that never takes the keyboard
  kFxHeading = 0x8000000,
};

// Where a cell that is too long for its column loses characters.
enum class FxFit { end = 0, start = 1, middle = 2, none = 3 };
constexpr int kFxFitShift = 8;

enum class FxComboMode { list = 1, typing = 2, field = 3 };

struct FxRange {
  double lower = 0, upper = 0;  // equal bounds mean no range
};

struct FxLayoutLine {
  bool has(uint32_t flag) const { return (flags & flag) != 0; }
  FxFit fit() const { return FxFit((flags & kFxFitMask) >> kFxFitShift); }

  FxKind kind = FxKind::dialog;
  int parent = -1;  // the line that holds this one
  uint32_t flags = 0;
  std::string name;
  std::string label;  // in US English like all texts here, with '&' before its mnemonic
  std::string unit;
  std::string button;  // of a file or folder
  std::string tip;
  std::string image;     // the name of a picture
  std::string position;  // the name under which a window's place is remembered
  std::vector<std::string> columns;
  std::vector<std::string> entries;  // of a choice that has always the same
  std::vector<int> widths;           // of the columns, in characters
  int width = 0;                     // in characters; 0 leaves it to the kit
  int lines = 0;
  int across = 2;  // controls in each row of a grid
  int decimals = 2;
  FxComboMode mode = FxComboMode::typing;
  FxRange range;
};

// The first line is the dialog's own, and every line stands behind the one that holds it.
using FxLayout = std::vector<FxLayoutLine>;

// False, with "FILE:LINE: what is wrong", for a text that is no layout.
bool FxLayoutParse(std::string_view text, std::string_view file, FxLayout& layout,
                   std::string& message);
bool FxLayoutLoad(const std::string& path, FxLayout& layout, std::string& message);

// The line of the button "ok" or "cancel", in the dialog itself.
FxLayoutLine FxClosingButton(std::string_view name);

}  // namespace rip
