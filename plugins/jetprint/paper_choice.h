// Which paper a page is printed on, and from which tray.
#pragma once

#include <optional>
#include <string_view>

#include "plugins/jetprint/jetprint_config.h"

namespace rip::plugin::jetprint {

// In hundredths of an inch.
struct Extent {
  int64_t width, height;
};

struct Paper {
  std::string_view name;
  Extent size;
  int code;  // PCL's
};

// A tray with the last holds sheets that no page is printed on.
inline constexpr Paper kPapers[] = {
    {"ISO A5", {585, 827}, 25},   {"JIS B5", {717, 1012}, 45}, {"Executive", {725, 1050}, 1},
    {"Letter", {850, 1100}, 2},   {"ISO A4", {827, 1169}, 26}, {"JIS B4", {1012, 1433}, 46},
    {"ISO A3", {1169, 1654}, 27}, {"Legal", {850, 1400}, 3},   {"Ledger", {1100, 1700}, 6},
    {"Separator", {-1, -1}, 0},
};

struct Tray {
  std::string_view name;
  int code;  // PCL's
};

// With the first the printer chooses; the others are in the order of the configuration.
inline constexpr Tray kTraySettings[1 + kTrays] = {{"Auto Select", 7},
                                                   {"Manual Feed Tray", 2},
                                                   {"Main Tray", 1},
                                                   {"Optional Tray 1", 5},
                                                   {"Optional Tray 2", 20}};

struct PaperChoice {
  const Paper* paper;
  int tray_code;
  bool turned = false;  // the image lies across it

  Extent size() const {  // as the image sees it
    return turned ? Extent{paper->size.height, paper->size.width} : paper->size;
  }
};

// An image is turned where it fits no paper otherwise, or a smaller one so. Nothing when it fits
// none, or none in the trays that may be used.
std::optional<PaperChoice> choose_paper(Extent image, const JetprintConfig& config);

}  // namespace rip::plugin::jetprint
