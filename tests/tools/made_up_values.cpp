// Values for a layout that has no owner. They can be changed as real ones can.
#include "tests/tools/made_up_values.h"

#include <algorithm>
#include <numeric>

#include "framework/gui/canvas.h"
#include "framework/gui/lists.h"
#include "framework/gui/log.h"
#include "framework/gui/pixel_view.h"

namespace rip {
namespace {

constexpr int kRows = 5;

// The getter and the setter share one value on the heap, so it outlives this call, and copies of
// the field go on working with that same value.
FxField holding(FxValue first) {
  const auto value = std::make_shared<FxValue>(std::move(first));
  return {.type = type_of(*value),
          .get = [value] { return *value; },
          .set = [value](const FxValue& next) { *value = next; }};
}

double number_for(const FxControlItem& item) {
  // Equal limits count as no range and give 12.5. Otherwise the middle is taken, so limits of 0
  // and 100 give 50.
  const FxRange range = FxControlRange(item);
  return range.lower == range.upper ? 12.5 : std::midpoint(range.lower, range.upper);
}

void make_up_choices(FxControlItem& item) {
  if (item.entries.empty()) item.entries = {"First choice", "Second choice", "", "Third choice"};
  // Comes after the defaults, since entries[0] needs an entry to be there.
  item.field = holding(item.entries[0]);
}

// The numbers 1 to 5 lie in one vector that the four callbacks share, so a drop changes what
// count, cell and identity tell next. The cell callback also refers to the list item itself, which
// must therefore stay where it is in memory.
void make_up_rows(FxControlItem& list) {
  const auto rows = std::make_shared<std::vector<int>>(kRows);
  std::iota(rows->begin(), rows->end(), 1);
  list.rows.count = [rows] { return int(rows->size()); };
  list.rows.cell = [rows, &list](int row, int column) -> std::string {
    if (size_t(column) < list.widths.size() && list.widths[size_t(column)] < 6) return "*";
    return (column == 0 ? "Row " : "Value ") + std::to_string((*rows)[size_t(row)]);
  };
  list.rows.identity = [rows](int row) { return (*rows)[size_t(row)]; };
  // Puts the selected rows before `row` and keeps their order. Their numbers are collected first,
  // because the partitions change which number stands at which position. With 1 2 3 4 5 and row 0
  // dropped before row 3, the first partition turns the front into 2 3 1 and the second leaves 4
  // 5.
  list.on_drop = [rows](FxControlItem& source, int row) {
    std::vector<int> moved;
    for (const int selected : source.shown.selected) moved.push_back((*rows)[size_t(selected)]);
    const auto is_moved = [&](int number) { return std::ranges::count(moved, number) != 0; };
    std::stable_partition(rows->begin(), rows->begin() + row, std::not_fn(is_moved));
    std::stable_partition(rows->begin() + row, rows->end(), is_moved);
  };
}

void draw_graph(FxControlItem& canvas) {
  FxCanvasFillRect(canvas, 0, 0, 1, 1, FxColour::white);
  FxCanvasLine(canvas, 0, 0, 1, 1, {.colour = FxColour::grey, .dashed = true});
  FxCanvasLine(canvas, 0, 0, 0.4, 0.6, {FxColour::blue, 1});
  FxCanvasLine(canvas, 0.4, 0.6, 1, 1, {FxColour::blue, 1});
  FxCanvasRectangle(canvas, 0, 0, 1, 1, {FxColour::frame});
}

void paint_squares(const FxPixels& pixels) {
  for (int y = 0; y < pixels.area.height; y++) {
    for (int x = 0; x < pixels.area.width; x++) {
      // The area's own offset is added, so that parts painted separately join into one pattern of
      // 32-pixel squares. At (40, 0) bit 32 is set and gives white; at (40, 40) the two cancel
      // out.
      pixels.row(y)[x] = ((pixels.area.x + x) ^ (pixels.area.y + y)) & 32 ? 0xFFFFFF : 0x80C0E0;
    }
  }
}

void make_up_value(FxControlItem& item) {
  switch (item.kind) {
    case FxKind::check:
      item.field = holding(item.index % 2 == 0);
      break;
    case FxKind::integer:
      item.field = holding(*FxValueConvert(float(number_for(item)), FxType::integer, 0));
      break;
    case FxKind::slider:
      // Set before the fall through, so that number_for is asked about a slider that has a range.
      if (item.range.lower == item.range.upper) item.range = {0, 100};
      [[fallthrough]];
    case FxKind::real:
      item.field = holding(float(number_for(item)));
      break;
    case FxKind::label:
      // With a name and a text that ends like a label, it shows a value behind that text.
      if (item.name.empty() || !(item.label.empty() || item.label.ends_with(':'))) break;
      [[fallthrough]];
    case FxKind::text:
    case FxKind::value:
      item.field = holding("Sample");
      break;
    case FxKind::file:
    case FxKind::folder:
      item.field = holding(item.kind == FxKind::file ? "/srv/jobs/sample.ps" : "/srv/jobs/");
      break;
    case FxKind::choice:
    case FxKind::combo:
      return make_up_choices(item);
    case FxKind::list:
      return make_up_rows(item);
    case FxKind::button:
      item.on_activate = [] {};
      break;
    case FxKind::picture:
      if (item.image.empty()) item.image = "information";
      break;
    case FxKind::canvas:
      item.draw = [&item] { draw_graph(item); };
      break;
    case FxKind::log:
      return FxLogAppend(item, "Starting job\nJob completed\n");
    case FxKind::view:
      item.paint = paint_squares;
      item.on_change = [&item](const FxControlEvent&) { FxViewOf(item)->set_extent(4000, 3000); };
      break;
    default:
      break;
  }
}

}  // namespace

// Several callbacks keep the address of their item, so dialog.items must not be moved or
// reallocated while they are in use.
void make_up_values(FxDialogRecord& dialog) {
  for (FxControlItem& item : dialog.items) make_up_value(item);
}

}  // namespace rip
