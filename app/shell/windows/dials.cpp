// One layout makes all dials; each shows the lines that it has a use for.
#include "app/shell/windows/dials.h"

#include <cmath>
#include <utility>

#include "app/shell/output/current_device.h"
#include "app/shell/windows/figures.h"
#include "app/shell/windows/output_controller.h"
#include "app/shell/windows/shell_window.h"
#include "app/shell/windows/views.h"
#include "framework/gui/canvas.h"

namespace rip {
namespace {

enum Kind { kRead = 0, kOutput = 4, kThroughput = 5, kPaint = 6, kPublishing = 8, kRendering = 9 };
enum Value { kDone, kBuffered, kTotal };
constexpr int kReducesRoam = 3;

struct DialWording {
  const char *position, *title, *label;
};
constexpr DialWording kWordings[] = {
    {"ReadDial", "Read Dial", "Reading from:"},
    {"HalftoneDial", "Halftone Dial", "Precision Screening:"},
    {"TrappingDial", "Trapping Dial", "Trapping:"},
    {"RecombineDial", "Recombine Dial", "Recombine:"},
    {"OutputDial", "Output Dial", "Sending image to printer:"},
    {},
    {"PaintDial", "Paint Dial", "Painting to Disk:"},
    {"ReduceRoamDial", "Reduce Roam Dial", "Reducing Roam:"},
    {"PublishingDial", "Input Manager Dial", "Channel:"},
    {"CRDGenDial", "Color Rendering Dial", "Generating Color Rendering:"},
};

// Beside the Input Controller. The job is not read while something else is done for it, so the
// later dial may cover the lower lines of the first. Where a page is reduced its view comes up.
FxRect first_place(int kind) {
  return {950, kind == kRead ? 470 : kind == kReductionDial ? 100 : 570};
}

void draw_bar(FxControlItem& canvas, double share) {
  FxCanvasFillRect(canvas, 0, 0, 1, 1, FxColour::white);
  if (share > 0) FxCanvasFillRect(canvas, 0, 0, share, 1, FxColour::grey);
  FxCanvasRectangle(canvas, 0, 0, 1, 1, {FxColour::frame});
}

struct Dial : ShellWindow {
  explicit Dial(const ProgressSlot& first);
  double share() const { return ShareOf(slot.values[kDone], slot.values[kTotal]); }
  ProgressSlot slot;
};

Dial::Dial(const ProgressSlot& first)
    : ShellWindow("dial", first_place(first.index), kWordings[first.index].position), slot(first) {
  const int kind = slot.index;
  const bool has_share = kind != kRead && kind != kOutput && kind != kPublishing;
  const bool reduces_preview = kind == kReductionDial && slot.kind != kReducesRoam;
  FxDialogSetTitle(*this, reduces_preview ? "Reduce Preview Dial" : kWordings[kind].title);
  FxControlSetLabel((*this)["name"], reduces_preview ? "Reducing Preview:" : kWordings[kind].label);
  if (kind == kOutput) FxControlSetLabel((*this)["time"], "RIP time:");
  show_text("name", [this, kind] {
    if (kind == kOutput) return shown_device(GetCurrentDeviceName());
    return kind == kPaint || kind == kRendering ? slot.document : slot.title;
  });
  show_text("time", [this] { return FormatElapsed(slot.elapsed); });
  show_text("bytes", [this] { return FormatBytesRead(slot.values[kDone], slot.values[kTotal]); });
  show_text("percentage", [this] { return std::to_string(std::lround(100 * share())) + "%"; });
  show_text("job", [this] { return slot.document; });
  (*this)["bar"].draw = [this] { draw_bar((*this)["bar"], share()); };
  (*this)["page"].draw = [this] { DrawPageInProgress((*this)["page"], slot); };
  on_press("abort", StopReduction);
  on_close = [] {};

  FxControlShow((*this)["bytes"], kind == kRead);
  FxControlShow((*this)["job"], kind == kRead);
  FxControlShow((*this)["percentage"], has_share);
  FxControlShow((*this)["page"], kind == kOutput);
  FxControlShow((*this)["abort"], kind == kReductionDial);
  FxControlShow((*this)["kill"], kind != kReductionDial && kind != kPublishing);
  show_when("bar", [=, this] { return has_share || (kind == kRead && slot.values[kTotal] > 0); });
}

Dial* dials[std::size(kWordings)];

}  // namespace

void OpenDial(const ProgressSlot& slot) {
  if (slot.index == kThroughput) return ShowReportProgress(&slot);
  delete std::exchange(dials[slot.index], new Dial(slot));
  dials[slot.index]->show(true);
}

void UpdateDial(const ProgressSlot& slot) {
  if (slot.index == kThroughput) return ShowReportProgress(&slot);
  if (Dial* dial = dials[slot.index]) {
    dial->slot = slot;
    dial->refresh();
  }
}

void CloseDial(const ProgressSlot& slot) {
  if (slot.index == kThroughput) return ShowReportProgress(nullptr);
  delete std::exchange(dials[slot.index], nullptr);
}

void DrawPageInProgress(FxControlItem& canvas, const ProgressSlot& slot) {
  const auto [width, height] = DialPageShape();
  const double x = (1 - width) / 2, y = (1 - height) / 2;
  const double done = ShareOf(slot.values[kDone], slot.values[kTotal]);
  const double buffered = std::min(ShareOf(slot.values[kBuffered], slot.values[kTotal]), 1 - done);
  FxCanvasFillRect(canvas, x, y, width, height, FxColour::white);
  if (done > 0) FxCanvasFillRect(canvas, x, y, width, done * height, FxColour::dark_grey);
  if (buffered > 0) {
    FxCanvasFillRect(canvas, x, y + done * height, width, buffered * height, FxColour::light_grey);
  }
  FxCanvasRectangle(canvas, x, y, width, height, {FxColour::frame});
}

}  // namespace rip
