// Who needs what. Settings, jobs and pages name others, which lie in files of their own: a page
// setup its colour setup, that its profiles, a queued page its device. This is the one place that
// knows. Whatever an operator removes or gives another name is asked for here first.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "app/managers/page_setup_manager.h"

namespace rip {

// What others need by its name.
struct Thing {
  enum Kind {
    device,
    style,
    cassette,
    calibration_group,
    calibration,
    color_setup,
    trap_set,
    profile,
    rendering_intent,
    page_setup,
  };

  Thing(Kind what, std::string_view called, std::string_view of = {}, std::string_view in = {},
        std::string_view among = {})
      : kind(what), name(called), owner(of), space(in), group(among) {}

  Kind kind;
  std::string name;  // of a style or a cassette: its number
  // Where it has that name: at a device, "Press" or "Curves"; for a trap set the method, and for a
  // profile the folder of its resources.
  std::string owner;
  std::string space, group;  // of colour setups and calibrations

  bool operator==(const Thing&) const = default;
};

struct User {
  enum Kind {
    output_device,
    queued_page,
    flat_page,  // that waits for its flat
    job,
    channel,
    color_setup,
    calibration,
    page_setup,
  };

  Kind kind;
  std::string name;
  std::vector<Thing> needs;
};

// Who can need what, and what happens when that is to go.
struct Need {
  Thing::Kind thing;
  User::Kind user;
  enum Removal { refused, asked } removal;
  const char* text;  // of a refusal: names the thing and its user, or only the latter
};
std::span<const Need> PossibleNeeds();

std::vector<Thing> NeedsOf(const PageSetup& setup);

// False, and the operator knows why, when somebody needs it or he wants it to stay. Page setups are
// those of the list: a window's working copy, or the real one.
bool MayRemove(const Thing& thing, PageSetupManager& list = page_setup_manager);
bool IsNeeded(const Thing& thing);

// At the start: the monitor gets a line for each that has lost something all the same, to a
// restored backup or by hand.
void ReportLostSettings();

}  // namespace rip
