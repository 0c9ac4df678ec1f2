// A page setup while it is being edited: what its device and style offer, and what follows when
// another is chosen.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "app/managers/color_setups.h"
#include "app/managers/device_prefs.h"
#include "app/managers/editing/page_effects.h"
#include "app/managers/editing/page_placement.h"
#include "app/managers/separation_style.h"
#include "calibration/calset.h"

namespace rip {

enum class CurveKind { device = 0, tone = 1, intended_press = 2, actual_press = 3 };
constexpr CurveKind kCurveKinds[] = {CurveKind::device, CurveKind::tone, CurveKind::intended_press,
                                     CurveKind::actual_press};

struct CurveChoice {
  std::string group = kNoName, name = kNoName;
  bool is_gray = false;  // a set of one channel, for the plates of a style that has several
  calset set = {};
};

class PageSetupEdit {
 public:
  // Its device exists. The list has what was chosen for devices earlier, and is not saved yet.
  PageSetupEdit(const PageSetup& original, DeviceUserPrefsList last_choices);

  const DeviceConfig& config() const { return config_; }
  bool has_exposure() const { return has_exposure_; }
  bool has_cassettes() const { return !(config_.flags & kDeviceHasNoCassettes); }
  LayoutContext layout_context() const;
  // Each device comes back as it was left.
  void choose_device(std::string_view device);
  void choose_cassette(int32_t number);

  // None, media saving and time saving, as far as the device or the stored page setup has them.
  int optimization_count() const;
  int optimization() const;
  void choose_optimization(int choice);

  const std::vector<StyleSummary>& styles() const { return styles_; }
  const std::optional<SeparationStyle>& style() const { return style_; }
  // Also reads anew all that is offered.
  void choose_style(int32_t id);
  // Its pages are plates, which get their colour setups and dot gain from the press.
  bool takes_press() const { return takes_press_; }
  std::string color_space() const;
  const std::string& color_setup_owner() const { return color_setup_owner_; }
  const std::vector<ColorSetup>& color_setups() const { return color_setups_; }
  // The output profile of the chosen colour setup; empty when there is none.
  std::string color_profile() const;
  bool takes_intended_press() const { return takes_press_ && color_profile().empty(); }

  // The first is none.
  const std::vector<CurveChoice>& curves(CurveKind kind) const { return curves_[int(kind)]; }
  int chosen_curve(CurveKind kind) const;  // -1 for one that is not offered
  void choose_curve(CurveKind kind, const CurveChoice& choice);
  // Both are for an edit that has a style.
  void list_curves();
  std::string conflicts(CurveKind kind) const;

  // As it is to be stored.
  PageSetup result() const;
  DeviceUserPrefsList last_choices();

  PageSetup setup;  // but for its effects
  PageEffects effects;

 private:
  void enter_device(bool is_other);
  void remember_choices();
  bool has_stored_style() const;
  void list_color_setups();
  void list_usual_curves();
  void offer_stored_curves();

  const PageSetup original_;
  DeviceUserPrefsList last_choices_;
  DeviceConfig config_ = {};
  bool has_exposure_ = false, takes_press_ = false;
  std::vector<StyleSummary> styles_;
  std::optional<SeparationStyle> style_;
  std::string color_setup_owner_;  // empty when it is to follow from the style
  std::vector<ColorSetup> color_setups_;
  std::vector<CurveChoice> curves_[std::size(kCurveKinds)];

  // What devices were left with, beside what their preferences keep.
  std::map<std::string, std::string> color_setup_owners_left_;
  std::map<std::string, PageLayout> layouts_left_;
};

// Without undoing what a style has left in the devices' preferences meanwhile.
bool SaveLastChoices(DeviceUserPrefsList& last_choices);

}  // namespace rip
