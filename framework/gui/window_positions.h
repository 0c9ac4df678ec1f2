// Where windows stand, and the list by which they find their places again after a restart.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "framework/errors.h"

namespace rip {

struct FxRect {
  bool operator==(const FxRect&) const = default;
  int32_t x = 0, y = 0, width = 0, height = 0;
};

// The numbers are stored.
struct FxPlacement {
  enum Mode : int32_t { kAlwaysNew = 0, kNewThenFollow = 1, kAsGiven = 2 };
  enum Centre : int32_t { kOnDesktop = 0, kOnRelative = 2 };
  enum State : int32_t { kMinimised = 0, kNormal = 1, kMaximised = 2 };
  bool operator==(const FxPlacement&) const = default;

  FxRect rect = {50, 50, 100, 100};  // when neither minimised nor maximised
  int32_t position_mode = kNewThenFollow;
  int32_t size_mode = kNewThenFollow;
  int32_t centre = kOnDesktop;
  int32_t state = kNormal;
  int32_t visible = false;
};

// Where a window goes whose layout has this size, and needs at least that. A new one is centred on
// `around`; one that is not wholly on the screens, on the first of them.
FxRect FxDialogPlaceWindow(const FxPlacement& placement, FxRect natural, FxRect least,
                           FxRect around, std::span<const FxRect> screens);

struct FxPositionFiles {
  std::string own, factory;  // without the first nothing outlasts the run
  void (*report)(const fwError& error, std::string_view context) = nullptr;
};
void set_window_position_files(FxPositionFiles files);

// The kit does this for every layout that has a `position`. For a name that was never saved the
// first sets the defaults, and the second leaves the placement as it is.
void restore_window_position(FxPlacement& placement, std::string_view name);
void restore_dialog_position(FxPlacement& placement, std::string_view name);
void save_window_position(const FxPlacement& placement, std::string_view name);

bool save_window_positions();      // if they have changed
void autosave_window_positions();  // the same, at most every 30 seconds; the pump calls it
void delete_window_positions();    // the factory's hold again
void free_window_positions();

}  // namespace rip
