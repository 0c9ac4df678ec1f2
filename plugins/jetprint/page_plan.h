// All that is decided about a page before its first byte is sent.
#pragma once

#include "plugins/jetprint/paper_choice.h"
#include "plugins/jetprint/status.h"

namespace rip::plugin::jetprint {

// What the planes of a page hold. Those of the first are the next four.
enum class Inks { composite, cyan, magenta, yellow, black };

// Lengths are in pixels.
struct PagePlan {
  int64_t resolution;
  int64_t width, height;
  int64_t line_bytes;  // of a plane, with its padding
  Inks inks;
  bool is_colour;  // also a separation is, even the black one
  PaperChoice sheet;
  int64_t x, y;  // of the image on the paper
  int64_t left_clip, top_clip;
  int32_t copies;
  bool duplex;

  size_t planes() const { return inks == Inks::composite ? 4 : 1; }
  // What is set by a reset of the printer, which begins a new sheet. It is never 0.
  int64_t sheet_kind() const {
    return (int64_t{copies} * 100 + sheet.tray_code) * 100 + sheet.paper->code;
  }
  // Whether it can follow that page without one.
  bool pairs_with(const PagePlan& first) const {
    return duplex == first.duplex && sheet_kind() == first.sheet_kind();
  }
};

Status plan_page(const PageHeader& page, const JetprintConfig& config, PagePlan& plan);

}  // namespace rip::plugin::jetprint
