// The rules of a colour setup's dialog.
#include "app/managers/editing/color_setup_edit.h"

#include <algorithm>
#include <array>

#include "app/managers/rendering_intents.h"
#include "app/shell/alerts.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"
#include "host/plugins/render_styles.h"

namespace rip {
namespace {

using Names = ColorSetupEdit::Names;

// One intent for pictures and another for all else, under a name of their own.
struct Switching {
  const char *name, *picture, *others;
};
// kNamed and kOwn carry the same name, so the name alone does not tell which pair is meant.
// choose_intent() takes kOwn when the profile lists both of its styles, and kNamed otherwise.
constexpr Switching kNamed = {"(Auto Switching)", "Perceptual", "Relative Colorimetric"};
constexpr Switching kOwn = {"(Auto Switching)", "(->Perceptual)", "(->Relative Colorimetric)"};
constexpr Switching kIcc = {"(ICC Auto Switching)", "(->ICC perceptual)", "(->ICC colorimetric)"};

bool has(const Names& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

// The result is the empty name, not kNoName: empty means that a choice is still due, while kNoName
// is a choice in itself.
void clear_unlisted(ConfigName& name, const Names& names) {
  if (!has(names, name)) name = "";
}

Names none_and(Names names) {
  names.insert(names.begin(), kNoName);
  return names;
}

Names inputs_of(const std::string& space, std::string_view device) {
  Names names = none_and(ListBootFsNames("Interpret" + space + "/*"));
  for (const std::string& link :
       ListBootFsNames("DeviceLink" + space + "/" + FwPsPathEscaped(device) + "/*")) {
    // The mark in front is what is_link() goes by later, so an entry shows by its name alone that
    // it is a device link.
    const std::string marked = kDeviceLinkMark + link;
    // A setup can't hold the name of one that a job has installed under a longer one.
    if (ConfigName(marked) == marked) names.push_back(marked);
  }
  return names;
}

bool is_link(std::string_view input) {
  return input.starts_with(kDeviceLinkMark);
}

Names named_intents(const ConfigName& type) {
  if (type == "TFCS") return RenderingIntentNames();
  Names names = {"Perceptual", "Relative Colorimetric", "Saturation", "Absolute Colorimetric"};
  // For a type other than TSCS the styles are empty, and the erase below then removes all four
  // names, so such a type gets no named intents.
  const Names styles = type == "TSCS" ? RenderStyleNames() : Names();
  std::erase_if(names, [&](const std::string& name) { return !has(styles, name); });
  return names;
}

template <typename Values, typename Text>
std::string valid_line(const char* label, const Values& values, Text text) {
  std::string line;
  for (const auto& value : values) line += (line.empty() ? "" : ", ") + text(value);
  // A profile that lists no values is not restricted in that respect, so the line says "any".
  return translated(label) + (line.empty() ? translated("any") : line) + "\n";
}

}  // namespace

Names RenderStyleNames() {
  Names names;
  for (const RenderStyle& style : render_style_list()) names.push_back(style.name);
  return names;
}

std::string DescribeProfile(const calprofile& profile) {
  constexpr size_t kLongest = 1024;
  auto as_it_is = [](const std::string& text) { return text; };
  auto resolution = [](const ProfileResolution& pair) {
    // Equal values are shown once: 600 and 600 give "600", while 1200 and 600 give "(1200,600)".
    return pair[0] == pair[1] ? FwFormat(FormatMode::local, "%d", pair[0])
                              : FwFormat(FormatMode::local, "(%d,%d)", pair[0], pair[1]);
  };
  auto halftone = [](const calprofile_halftone& one) {
    if (one.frequency == 0) return one.spot_function;
    return FwFormat(FormatMode::local, "%s (%d)", one.spot_function, one.frequency);
  };
  const bool has_name = profile.color_kind != calprofile_color_kind::unknown &&
                        profile.color_kind != calprofile_color_kind::named;
  std::string text = translated("Reference Printer:   ") + profile.device_type.value_or("") + "\n";
  text += translated("Profile Color Space: ");
  text += has_name ? calprofile_space_name(profile.color_kind) : "DeviceN";
  text += "\n\n" + translated("Valid for:\n");
  text += valid_line("  Devices: ", profile.valid_device_types, as_it_is);
  text += valid_line("  Media: ", profile.valid_media_types, as_it_is);
  text += valid_line("  Colorant: ", profile.valid_colorant_types, as_it_is);
  text += valid_line("  Resolutions: ", profile.valid_resolutions, resolution);
  text += valid_line("  Halftones: ", profile.valid_halftones, halftone);
  text += profile.valid_for_comment.value_or("") + "\n\n" + profile.comments.value_or("");
  // The limit applies to the whole text, so a long one loses its end, where the profile's own
  // comments stand.
  return text.substr(0, FwStrWholeCharacters(text, kLongest));
}

// Members are initialised in the order in which the class declares them. The input lists read the
// parameter `device` before it is moved into device_, and profiles_ reads device_ and space_ once
// they are filled. Reordering the fields in the class can break this.
ColorSetupEdit::ColorSetupEdit(const ColorSetup& original, std::string device, std::string space)
    : setup(original),
      cmyk_inputs(inputs_of("CMYK", device)),
      rgb_inputs(inputs_of("RGB", device)),
      emulations(none_and(ListBootFsNames("Emulation/*"))),
      lightings(ListBootFsNames("Lighting/*")),
      device_(std::move(device)),
      space_(std::move(space)),
      profiles_(ListProfileNames(space_, device_, false)) {
  // An ICC setup keeps only ICC profiles. The linear entry is exempt here, and output_profiles()
  // decides whether it is offered.
  std::erase_if(profiles_, [&](const std::string& name) {
    return setup.type == "ICC" && name != kLinearProfile &&
           !IsIccProfileResource(FormatProfilePath(space_, device_, FwPsPathEscaped(name), false));
  });
  clear_unlisted(setup.cmyk_image, cmyk_inputs);
  clear_unlisted(setup.cmyk_other, cmyk_inputs);
  clear_unlisted(setup.rgb, rgb_inputs);
  clear_unlisted(setup.emulating, emulations);
  clear_unlisted(setup.lighting, lightings);
  // This has to follow the clearing of the inputs, because output_profiles() offers the linear
  // entry according to what the inputs hold now.
  clear_unlisted(setup.profile, output_profiles());
  if (!read_profile(setup.profile.text())) setup.profile = "";
  list_intents();
}

// ---------------------------------------------------------------- profiles

bool ColorSetupEdit::has_plain_input() const {
  // A cleared input has the empty name, which is neither kNoName nor a link, so it counts as
  // plain. Until it is chosen again, the linear profile is not offered.
  return std::ranges::any_of(std::array{setup.cmyk_image, setup.cmyk_other, setup.rgb},
                             [](const ConfigName& one) { return one != kNoName && !is_link(one); });
}

// Such colours need no profile behind them.
bool ColorSetupEdit::has_only_links() const {
  // The second half matters when all three inputs are kNoName: there is no plain input then, but
  // no link either, and the result is false.
  return !has_plain_input() &&
         (is_link(setup.cmyk_image) || is_link(setup.cmyk_other) || is_link(setup.rgb));
}

Names ColorSetupEdit::output_profiles() const {
  Names names = profiles_;
  // The linear entry is taken out in any case and comes back, at the front, only when links are
  // the sole inputs.
  if (std::erase(names, kLinearProfile) > 0 && has_only_links()) {
    names.insert(names.begin(), kLinearProfile);
  }
  return names;
}

// An empty name succeeds and leaves no profile loaded. A failed read returns before profile_ and
// description_ are touched, so both still belong to the profile that was loaded before.
bool ColorSetupEdit::read_profile(const std::string& name) {
  std::optional<calprofile> profile;
  if (!name.empty()) {
    calprofile_keep_error("");
    profile =
        calprofile_read(FormatProfilePath(space_, device_, FwPsPathEscaped(name), false), false);
    if (!profile) {
      beep_and_alert(message_text("Reading profile %s failed: %t", name, calprofile_error_text()));
      return false;
    }
  }
  // The description is made while `profile` still holds its contents, which the next line moves
  // away.
  description_ = profile && name != kLinearProfile ? DescribeProfile(*profile) : "";
  profile_ = std::move(profile);
  return true;
}

// A refused name leaves setup.profile as it was, but the lists and the settings that depend on the
// profile are still brought up to date. Where neither branch below applies, an intent survives if
// the new list has it and is empty otherwise.
void ColorSetupEdit::choose_profile(const std::string& name) {
  // Before the lists are made anew, which may lack this pair.
  const bool switches = intent() == kOwn.name;
  if (read_profile(name)) {
    setup.profile = name;
    profile_changed_ = true;
  }
  list_intents();
  if (is_linear()) {
    choose_intent(kNoName);
  } else if (switches && (has_own(kOwn.picture, kOwn.others) || has(intents_, kNamed.picture))) {
    choose_intent(kOwn.name);
  }
  follow_profile();
}

void ColorSetupEdit::follow_profile() {
  if (is_full() && is_linear()) {
    const std::string usual = ColorSetup().lighting.text();
    setup.emulating = kNoName;
    // The default lighting is taken if it is listed or if nothing is listed at all. Otherwise the
    // first one in the list is used.
    setup.lighting = has(lightings, usual) || lightings.empty() ? usual : lightings[0];
  }
  // Until a profile has been chosen in this edit, the stored value stands. Opening a setup
  // therefore does not alter it.
  if (profile_changed_) setup.set_page_to_source_white = is_linear();
}

void ColorSetupEdit::input_changed() {
  // The linear profile goes with links alone. Once an input is plain or cleared, the profile is
  // emptied, so that another has to be chosen.
  if (is_linear() && !has_only_links()) choose_profile("");
  list_intents();
}

// ---------------------------------------------------------------- intents

bool ColorSetupEdit::has_own(std::string_view picture, std::string_view others) const {
  auto lists = [&](std::string_view name) {
    return std::ranges::count(profile_->external_crds, name, &calprofile_external_crd::style) > 0;
  };
  // profile_ has to be tested first, because `lists` dereferences it.
  return profile_ && lists(picture) && lists(others);
}

void ColorSetupEdit::list_intents() {
  // Named intents need measurement data in the profile. With no profile chosen yet they are listed
  // too, going by the type alone.
  const bool generates = !is_linear() && (!profile_ || profile_->measurement_data_present);
  const Names named = generates ? named_intents(setup.type) : Names();
  const bool is_standard = setup.type == "TSCS", switches_own = has_own(kOwn.picture, kOwn.others);
  intents_.clear();
  if (!generates || !has_plain_input()) intents_.emplace_back(kNoName);
  // The named pair is offered only if both of its intents are available and the profile has no
  // pair of its own, so the shared name is not added for both pairs.
  if (is_standard && has(named, kNamed.picture) && has(named, kNamed.others) && !switches_own) {
    intents_.emplace_back(kNamed.name);
  }
  intents_.insert(intents_.end(), named.begin(), named.end());
  if (!is_full() && has_own(kIcc.picture, kIcc.others)) intents_.emplace_back(kIcc.name);
  if (is_standard && switches_own) intents_.emplace_back(kOwn.name);
  for (size_t i = 0; profile_ && i < profile_->external_crds.size(); ++i) {
    // Passing the style through ConfigName gives it the form that the setup stores, so
    // clear_unlisted() can find it again.
    intents_.push_back(ConfigName(profile_->external_crds[i].style).text());
  }
  for (ConfigName* intent : {&setup.picture, &setup.logo, &setup.other}) {
    clear_unlisted(*intent, intents_);
  }
  clear_unlisted(setup.named_color, named_color_intents());
  setup.vignette = kNoName;
}

Names ColorSetupEdit::named_color_intents() const {
  return has(intents_, kNoName) ? intents_ : none_and(intents_);
}

std::string ColorSetupEdit::intent() const {
  for (const Switching& pair : {kIcc, kOwn, kNamed}) {
    // Only pictures and logos are compared. "Perceptual" with "Relative Colorimetric" gives "(Auto
    // Switching)", while "Perceptual" for both gives "Perceptual".
    if (setup.picture == pair.picture && setup.logo == pair.others) return pair.name;
  }
  return setup.picture.text();
}

void ColorSetupEdit::choose_intent(std::string_view name) {
  const Switching* pair = nullptr;
  if (name == kIcc.name) pair = &kIcc;
  if (name == kOwn.name) pair = has_own(kOwn.picture, kOwn.others) ? &kOwn : &kNamed;
  setup.picture = pair ? pair->picture : name;
  // Everything but pictures and vignettes takes the second intent of a pair. Without a pair, all
  // of them take the name itself, which is not checked against the list.
  setup.logo = setup.named_color = setup.other = pair ? pair->others : name;
  setup.vignette = kNoName;
}

}  // namespace rip
