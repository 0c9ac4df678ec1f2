// A colour setup while it is being edited: the profiles and intents that go with each other.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "app/managers/color_setups.h"
#include "calibration/calprofile.h"

namespace rip {

constexpr const char* kLinearProfile = "Linear";

// What the operator is told of an output profile.
std::string DescribeProfile(const calprofile& profile);

std::vector<std::string> RenderStyleNames();

class ColorSetupEdit {
 public:
  using Names = std::vector<std::string>;

  // What it names and is not there any more is cleared, so that the operator is asked for it.
  ColorSetupEdit(const ColorSetup& original, std::string device, std::string space);

  bool is_full() const { return setup.type == "TFCS"; }
  bool is_linear() const { return setup.profile == kLinearProfile; }

  Names output_profiles() const;
  // One that can't be read is refused with an alert.
  void choose_profile(const std::string& name);
  const std::string& description() const { return description_; }
  void input_changed();

  const Names& intents() const { return intents_; }
  Names named_color_intents() const;
  // The one choice that stands for them all, in the compact form.
  std::string intent() const;
  void choose_intent(std::string_view name);

  ColorSetup setup;
  // But for the last, they begin with "(None)".
  const Names cmyk_inputs, rgb_inputs, emulations, lightings;

 private:
  bool read_profile(const std::string& name);
  void follow_profile();
  void list_intents();
  bool has_own(std::string_view picture, std::string_view others) const;
  bool has_plain_input() const;
  bool has_only_links() const;

  std::string device_, space_;
  Names profiles_, intents_;
  std::optional<calprofile> profile_;
  std::string description_;
  bool profile_changed_ = false;
};

}  // namespace rip
