// The way from a colour space to the colorants of the page, one link after the other.
#include "core/colour/chain_construction.h"

#include <algorithm>
#include <vector>

#include "core/colour/cie/cie_space.h"
#include "core/colour/cie/color_rendering.h"
#include "core/colour/cie/icc_based.h"
#include "core/colour/color_settings.h"
#include "core/colour/color_setup.h"
#include "core/colour/named_colors.h"
#include "core/colour/process_inks.h"
#include "core/colour/special_spaces.h"
#include "core/colour/tones/black_generation.h"
#include "core/colour/tones/transfer_link.h"
#include "core/graphics/gstate.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/ink_names.h"
#include "core/interp/names.h"
#include "core/interp/string_text.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/separation_detection.h"

namespace rip {
namespace {

// The space in which the page's process colorants take their values.
SpaceKind process_space(const colorant_set& page) {
  switch (page.model) {
    case ProcessModel::gray:
      return SpaceKind::device_gray;
    case ProcessModel::rgb:
      return SpaceKind::device_rgb;
    case ProcessModel::cmyk:
      return SpaceKind::device_cmyk;
    case ProcessModel::cmy:
      return SpaceKind::cmy;
    case ProcessModel::rgbk:
      return SpaceKind::rgbk;
    case ProcessModel::device_n:
      return page.alternative ? page.alternative->space : SpaceKind::device_n;
    default:
      return SpaceKind::none;
  }
}

// What a proof shows of another press is not separated for that once more: such a space brings the
// rendering that its colours are to have, whatever objects they are on. Null for any other.
const ps_object* rendering_of(const ps_object& space) {
  const bool has_dict = space.is_array() && space.length > 1 && space.array[1].is(PsType::dict);
  return has_dict ? dict_lookup(space.array[1], sys::ColorRendering) : nullptr;
}

enum class Way {
  whole,      // to the page
  as_set,     // to the page as if device colours were not intercepted
  to_device,  // to a device space, for those who ask what the colour is
};

class Builder {
 public:
  Builder(const gstate_record& gstate, const color_chain_head& head, color_link_ptr& first, Way way,
          ColorUse use = ColorUse::paint)
      : gstate_(gstate),
        page_(page_colorants(gstate)),
        way_(way),
        kind_(head.kind),
        ncomps_(head.ncomps),
        space_(head.space),
        first_step_(way != Way::to_device),
        has_grays_(head.grays),
        tail_(&first) {
    end_.use = use;
  }

  // To the values of colorants; `end` then says which.
  bool to_page();
  bool to_device_space(SpaceKind to);
  // While a job is recombined: a neutral colour to the ink of its plate, and all plates to the
  // page.
  bool to_plate(int32_t colorant);
  bool from_plates(bool& managed);

  DeviceLinkRequest end() const;
  SpaceKind kind() const { return kind_; }

  SpaceKind base_kind = SpaceKind::none;
  bool intercepted = false, named_color = false, makes_inks = false, of_spot = false;

 private:
  const color_settings& settings() const { return *gstate_.colour.settings; }
  const ps_object& intercept_of(SpaceKind device) const {
    return settings().intercepts.for_device(device, end_.use == ColorUse::image);
  }
  bool append(color_link_ptr link);
  bool convert(SpaceKind to);
  bool enter(const ps_object& space);
  bool check_head_space();
  bool transfer(SpaceKind device, bool notes_black = false);
  void track_black();
  bool leave_special_space();
  bool take_photoshop_space(SpaceKind device, bool& taken);
  bool choose_rendering();
  bool choose_table();
  bool leave_cie_space();
  bool leave_icc_space();
  bool is_intercepted(SpaceKind device) const;
  bool intercept();
  bool to_alternative_space();
  bool paint_all();
  bool find_colorants(bool& known);
  bool process_inks_to_device_space();
  bool paints_light() const {
    const SpaceKind target = process_space(page_);
    return target == SpaceKind::device_rgb || target == SpaceKind::cmy ||
           target == SpaceKind::device_gray;
  }
  uint8_t process_inks_on_light() const;
  bool names_spots() const;
  std::span<const int32_t> mapping_of(std::string_view colorant) const;
  bool any_mapped() const {
    return std::ranges::any_of(mapped_, [](const auto& inks) { return !inks.empty(); });
  }
  bool only_renamed() const;
  bool share_tints();
  bool leave_named_colorants(bool& arrived);
  bool to_process_colorants();
  bool to_process_space(SpaceKind target);

  const gstate_record& gstate_;
  const colorant_set& page_;
  const Way way_;
  SpaceKind kind_;
  int ncomps_;
  ps_object space_;
  // Nothing has been converted yet, so the colour is still the job's to be intercepted. Looking up
  // an index or the alternative of a spot colour or a profile is no conversion.
  bool first_step_;
  const bool has_grays_;
  bool photoshop_taken_ = false;
  bool shows_inks_ = false;  // as another press prints them, black too
  bool gray_wanted_ = process_space(page_) == SpaceKind::device_gray;
  Shared<rendering_record> rendering_ = settings().rendering;
  DeviceLinkRequest end_ = {SpaceKind::none, {}, SpaceKind::none};
  color_link_ptr* tail_;
  int links_ = 0;
  std::vector<int32_t> colorants_, spot_colorants_;
  // For each of `colorants_`, the inks in which it is produced. Links that are made may run
  // procedures, which can change the page's own lists.
  std::vector<std::vector<int32_t>> mapped_;
};

bool Builder::append(color_link_ptr link) {
  constexpr int kMostLinks = 16;  // a space can be its own alternative
  if (!link) return false;
  if (++links_ > kMostLinks) return raise_error(PsError::limitcheck);
  // The PostScript that is run on the way can change a space that has been looked at.
  if (link->inputs != ncomps_) return raise_error(PsError::rangecheck);
  kind_ = link->to;
  ncomps_ = link->outputs;
  *tail_ = std::move(link);
  tail_ = &(*tail_)->next;
  return true;
}

bool Builder::convert(SpaceKind to) {
  if (kind_ == SpaceKind::device_rgb && to == SpaceKind::device_cmyk) {
    end_.computed = true;
    return append(rgb_to_cmyk_create(settings()));
  }
  return append(device_conversion_create(kind_, to));
}

// The values that have come so far are those of this space.
bool Builder::enter(const ps_object& space) {
  int components;
  space_ = space;
  return color_space_lookup(space, kind_, components) &&
         (components == ncomps_ || raise_error(PsError::rangecheck));
}

// The job may have changed the array since it set it.
bool Builder::check_head_space() {
  const SpaceKind kind = kind_;
  if (!space_.is_array() || space_is_device(kind)) return true;
  return enter(space_) && (kind_ == kind || raise_error(PsError::rangecheck));
}

// Here rather than at the end, with the values taken for those of a device space.
bool Builder::transfer(SpaceKind device, bool notes_black) {
  if (end_.transfer_done) return true;
  end_.transfer_done = true;
  const SpaceKind kind = kind_;
  color_link_ptr link;
  TransferRequest request = {device, end_.source == SpaceKind::device_gray, notes_black};
  if (!transfer_link_create(gstate_, request, link, end_.inverted)) return false;
  if (link && !append(std::move(link))) return false;
  kind_ = kind;
  return true;
}

// Not in blends: they would jump where they reach black.
void Builder::track_black() {
  end_.tracks_black = end_.use != ColorUse::shading && !settings().intercepts.black && !shows_inks_;
}

// One step from a space that is made of another one.
bool Builder::leave_special_space() {
  ps_object next;
  if (kind_ == SpaceKind::indexed) return append(indexed_link_create(space_, next)) && enter(next);
  if (kind_ == SpaceKind::separation || kind_ == SpaceKind::device_n) return to_alternative_space();
  if (space_is_cie(kind_)) return leave_cie_space();
  if (kind_ == SpaceKind::icc_based) return leave_icc_space();
  if (end_.source == SpaceKind::none) end_.source = kind_;
  first_step_ = false;
  if (kind_ == SpaceKind::transparent_gray) return convert(SpaceKind::device_gray);
  if (kind_ == SpaceKind::transparent_cmyk) return convert(SpaceKind::device_cmyk);
  return raise_error(PsError::undefined);
}

bool Builder::to_device_space(SpaceKind to) {
  gray_wanted_ = to == SpaceKind::device_gray;
  if (!check_head_space()) return false;
  while (!space_is_device(kind_)) {
    if (!leave_special_space()) return false;
  }
  return to == SpaceKind::none || kind_ == to || convert(to);
}

// ---------------------------------------------------------------- CIE-based spaces

// Image editors give their pictures a space that says little about them; a setup may know better.
bool Builder::take_photoshop_space(SpaceKind device, bool& taken) {
  const ps_object& substitute = settings().intercepts.for_photoshop(device);
  bool replaceable = kind_ > SpaceKind::cie_table_abcd && kind_ != SpaceKind::cie_based_def;
  taken = replaceable && first_step_ && !photoshop_taken_ && vm->user.PhotoshopInput &&
          !substitute.is(PsType::null) && !intent_is_explicit(gstate_.colour.intent);
  if (!taken) return true;
  photoshop_taken_ = true;
  if (!enter(substitute)) return false;
  base_kind = kind_;
  return true;
}

// A space that was made of a profile can have a second table, for colours that are to be kept as
// they are.
bool Builder::choose_table() {
  const bool has_table = kind_ == SpaceKind::cie_table_abc || kind_ == SpaceKind::cie_table_abcd;
  if (!has_table || !rendering_ || !rendering_->colorimetric) return true;
  const ps_object& dict = space_.array[1];
  const ps_object* other = dict.is(PsType::dict) ? dict_lookup(dict, sys::Colorimetric) : nullptr;
  const SpaceKind kind = kind_;
  return !other || other->is(PsType::null) ||
         (enter(*other) && (kind_ == kind || raise_error(PsError::rangecheck)));
}

bool Builder::leave_cie_space() {
  if (!choose_table()) return false;
  Shared<cie_space> space = cie_space_get(space_, kind_);
  if (!space) return false;
  const SpaceKind device = device_space_of(ncomps_);
  const bool like_device = space->is_like_device_space();
  bool replaced = false;
  if (like_device && !take_photoshop_space(device, replaced)) return false;
  if (replaced) return true;
  const bool as_device = like_device && !vm->user.AdobeCIETransfers && !end_.transfer_done;
  if (as_device && way_ == Way::to_device) return kind_ = device, true;
  if (as_device && first_step_) base_kind = device;
  if (end_.source == SpaceKind::none) end_.source = as_device ? device : kind_;
  end_.computed = true;
  first_step_ = false;
  // Before any procedure has run: the array is the job's.
  ps_object next = space_.array[space_.length - 1];
  if ((as_device && !transfer(device)) || !append(cie_link_create(space, kind_))) return false;
  if (kind_ == SpaceKind::cie_xyz) {
    track_black();
    if (!append(crd_link_create(rendering_, settings(), space->points, gray_wanted_, next)))
      return false;
  }
  return enter(next);
}

bool Builder::leave_icc_space() {
  ps_object next;
  bool converted = first_step_;
  if (!append(iccbased_link_create(space_, converted, next)) || !enter(next)) return false;
  if (first_step_ && space_takes_tints(kind_)) base_kind = kind_;
  first_step_ = first_step_ && !converted;
  return true;
}

// ---------------------------------------------------------------- intercepts

// A space that stands for itself is none. Gray without one of its own goes with black ink.
bool Builder::is_intercepted(SpaceKind device) const {
  if (way_ != Way::whole || !first_step_) return false;
  const ps_object& space = intercept_of(device);
  if (space.is(PsType::null)) {
    return device == SpaceKind::device_gray && is_intercepted(SpaceKind::device_cmyk);
  }
  const ps_object& family = space.is_array() ? space.array[0] : space;
  return family.bits != color_space_object(device).array[0].bits;
}

bool Builder::choose_rendering() {
  const ps_object* own = rendering_of(space_);
  if (own) rendering_ = rendering_record_get(*own);
  shows_inks_ = own;
  return !own || rendering_;
}

bool Builder::intercept() {
  if (intercept_of(kind_).is(PsType::null) && !convert(SpaceKind::device_cmyk)) return false;
  const SpaceKind device = kind_;
  const ps_object space = intercept_of(device);
  intercepted = true;
  first_step_ = false;
  track_black();
  if (!transfer(device, true) || !enter(space) || !choose_rendering()) return false;
  if (base_kind == SpaceKind::none) base_kind = kind_;
  if (!space_is_additive(device) ||
      (kind_ != SpaceKind::separation && kind_ != SpaceKind::device_n)) {
    return true;
  }
  // Light becomes tints.
  kind_ = device;
  return convert(device == SpaceKind::device_gray ? SpaceKind::black : SpaceKind::cmy) &&
         enter(space);
}

// ---------------------------------------------------------------- spaces that name colorants

bool Builder::to_alternative_space() {
  ps_object alternative = space_.array[2], transform = space_.array[3];
  color_link_ptr link = tint_transform_create(kind_, ncomps_, alternative, transform);
  if (!link) return false;
  const ps_object order = settings().intercepts.spaces[intercept_spaces::kNamedColor];
  if (first_step_ && order.length > 0 && !named_color) {
    if (!named_color_lookup(space_, order, named_color, alternative, transform)) return false;
    if (named_color) link = tint_transform_create(kind_, ncomps_, alternative, transform);
  }
  return append(std::move(link)) && enter(alternative);
}

// The colorants of the page that the space names. Only if the page has all of them can they be
// painted as they are.
bool Builder::find_colorants(bool& known) {
  const ps_object& names = space_.array[1];
  colorants_.clear();
  mapped_.clear();
  known = true;
  for (int i = 0; i < ncomps_; ++i) {
    const ps_object& name = kind_ == SpaceKind::device_n ? names.array[i] : names;
    if (!name.is(PsType::name) && !name.is(PsType::string)) return raise_error(PsError::typecheck);
    const std::string text = ink_name_text(name);
    const std::span<const int32_t> inks = mapping_of(text);
    const int32_t colorant =
        inks.empty() ? painted_colorant(page_, text) : colorant_set_lookup_index(page_, text);
    known = known && (colorant != kNoColorant || !inks.empty()) &&
            !(colorant == kColorantAll && kind_ == SpaceKind::device_n) &&
            std::ranges::all_of(inks, [&](int32_t ink) {
              return page_colorant(page_, colorant_name(page_, ink)) != kNoColorant;
            });
    colorants_.push_back(colorant);
    mapped_.emplace_back(inks.begin(), inks.end());
  }
  return true;
}

// What is painted in some of the process inks leaves the others alone, also where a page has light
// in their place.
uint8_t Builder::process_inks_on_light() const {
  if (!paints_light()) return 0;
  const ps_object& names = space_.array[1];
  uint8_t inks = 0;
  for (int i = 0; i < ncomps_; ++i) {
    const std::string text = ink_name_text(kind_ == SpaceKind::device_n ? names.array[i] : names);
    int place = 0;
    while (place < 4 && device_component_name(SpaceKind::device_cmyk, place) != text) ++place;
    if (place == 4) return 0;
    inks |= static_cast<uint8_t>(1 << place);
  }
  return inks;
}

// And nothing else, or what its process inks paint could not be told from that.
bool Builder::names_spots() const {
  constexpr std::string_view kProcess[] = {"Cyan", "Magenta", "Yellow", "Black", "Gray", "All"};
  const ps_object& names = space_.array[1];
  bool found = false;
  for (int i = 0; i < ncomps_; ++i) {
    const std::string name = ink_name_text(kind_ == SpaceKind::device_n ? names.array[i] : names);
    if (std::ranges::count(kProcess, name) > 0) return false;
    found = found || name != "None";
  }
  return found;
}

// The inks in which a job has a colorant produced; none where that is printed as itself.
std::span<const int32_t> Builder::mapping_of(std::string_view colorant) const {
  if (page_.alternative) return {};
  return colorant_entry_lookup(page_, colorant);
}

// Whether spot inks are mapped to nothing but other spot inks, one each. Those print them as their
// own: what overprints takes the place of either.
bool Builder::only_renamed() const {
  auto prints_process_colors = [this](int32_t ink) {
    return std::ranges::any_of(page_.process, [&](int32_t process) {
      const auto inks = mapping_of(colorant_name(page_, process));
      return process == ink || std::ranges::count(inks, ink) > 0;
    });
  };
  return std::ranges::all_of(mapped_, [&](const std::vector<int32_t>& inks) {
    return inks.empty() || (inks.size() == 1 && !prints_process_colors(inks[0]));
  });
}

// From `colorants_` to those that they are mapped to.
bool Builder::share_tints() {
  if (!any_mapped()) return true;
  end_.black_alone = colorants_.size() == 1 && colorant_name(page_, colorants_[0]) == "Black" &&
                     !mapped_[0].empty() && std::ranges::count(mapped_[0], colorants_[0]) == 0;
  std::vector<int32_t> inks;
  std::vector<std::vector<int>> receivers;
  for (size_t i = 0; i < colorants_.size(); ++i) {
    std::vector<int>& places = receivers.emplace_back();
    if (colorants_[i] == kColorantNone) continue;
    for (int32_t ink : mapped_[i].empty() ? std::vector{colorants_[i]} : mapped_[i]) {
      ink = colorant_painted_as(page_, ink);
      const auto place = std::ranges::find(inks, ink) - inks.begin();
      if (place == std::ssize(inks)) inks.push_back(ink);
      places.push_back(int(place));
    }
  }
  if (inks.size() > size_t(kMostComponents)) return raise_error(PsError::limitcheck);
  for (size_t i = 0; i < colorants_.size(); ++i) {
    if (colorant_name(page_, colorants_[i]) != "Black" || receivers[i].size() != 1) continue;
    const int black = receivers[i][0];
    const auto sharing = std::ranges::count_if(receivers, [&](const std::vector<int>& places) {
      return std::ranges::count(places, black) > 0;
    });
    (sharing == 1 ? end_.mapped_black : end_.shared_black) = black;
  }
  colorants_ = std::move(inks);
  return append(shared_tints_create(kind_, std::move(receivers), int(colorants_.size())));
}

// Every colorant of the page, whatever it is called.
bool Builder::paint_all() {
  if (convert_all_separation != AllPaints::every_colorant || page_.alternative) {
    first_step_ = false;  // marks of registration are for the plates, not for the eye
    return append(all_inks_create(convert_all_separation == AllPaints::black));
  }
  colorants_ = {kColorantAll};
  // Those behind the last one listed take the first value, and so do plates that are added later.
  const auto listed =
      static_cast<int32_t>(std::min<size_t>(page_.known.size(), kMostComponents - 1));
  for (int32_t index = 0; index < listed; ++index) {
    if (page_.adds_plates || std::ranges::count(page_.produced, index, &produced_colorant::index)) {
      colorants_.push_back(index);
    }
  }
  return append(all_colorants_create(static_cast<int>(colorants_.size())));
}

// Process inks that a job calls by name are intercepted like the device space that has them.
// Nothing happens for other inks.
bool Builder::process_inks_to_device_space() {
  SpaceKind device = process_space(page_);
  if (device == SpaceKind::cmy) device = SpaceKind::device_cmyk;
  if (device == SpaceKind::rgbk) device = SpaceKind::device_rgb;
  if (vm->user.AdobeProcessSeparations || !space_is_device(device) || !is_intercepted(device) ||
      intercept_of(device).is(PsType::null)) {
    return true;
  }
  std::vector<int> places;
  for (int32_t colorant : colorants_) {
    int place = 0;
    while (device_component_name(device, place) != colorant_name(page_, colorant)) {
      if (++place == device_components(device)) return true;
    }
    places.push_back(place);
  }
  return append(process_remap_create(kind_, places, device));
}

// `arrived`: the values are those of `colorants_` now.
bool Builder::leave_named_colorants(bool& arrived) {
  bool known;
  arrived = false;
  if (!find_colorants(known)) return false;
  // A plate has no others beside it for the process inks of a picture that is placed on it.
  const bool is_on_plate = !sepdetect_named_plate(page_).empty();
  of_spot = of_spot || ((!known || !only_renamed()) && names_spots());
  if (!known || (is_on_plate && std::ranges::any_of(colorants_, [&](int32_t ink) {
                   return std::ranges::count(page_.process, ink) > 0;
                 }))) {
    bool spot = vm->user.TransformedSpotOverprint && links_ == 0;
    if (spot) spot_colorants_ = colorants_;
    end_.named_inks = process_inks_on_light();
    makes_inks = true;
    return to_alternative_space();
  }
  // A space that is wrong is wrong on every page.
  if (!tint_transform_create(kind_, ncomps_, space_.array[2], space_.array[3])) return false;
  if (colorants_[0] == kColorantAll) {
    if (!paint_all()) return false;
  } else if (!share_tints() || !process_inks_to_device_space()) {
    return false;
  }
  arrived = !space_is_device(kind_);
  return true;
}

// ---------------------------------------------------------------- the whole way

bool Builder::to_page() {
  if (!check_head_space() || (has_grays_ && !to_device_space(SpaceKind::device_gray))) return false;
  for (bool arrived = false; !arrived;) {
    bool done;
    if (kind_ == SpaceKind::pattern) {
      // Without a colour of its own there is nothing that could be painted.
      if (ncomps_ == 0) return true;
      done = enter(space_.array[1]);
    } else if (kind_ == SpaceKind::separation || kind_ == SpaceKind::device_n) {
      done = leave_named_colorants(arrived);
    } else if (space_is_device(kind_)) {
      if (end_.source == SpaceKind::none) end_.source = kind_;
      arrived = !is_intercepted(kind_);
      done = arrived ? to_process_colorants() : intercept();
    } else {
      done = leave_special_space();
    }
    if (!done) return false;
  }
  return true;
}

bool Builder::to_process_colorants() {
  const SpaceKind target = process_space(page_);
  if (target == SpaceKind::none) return raise_error(PsError::undefined);
  colorants_ = page_.alternative ? page_.alternative->colorants : page_.process;
  mapped_.clear();
  // Where gray is a plate of its own, the ink of that is mapped.
  const bool is_plate = !sepdetect_page_name().empty() && sepdetect_single_separation(page_);
  for (int32_t& colorant : colorants_) {
    colorant = colorant_painted_as(page_, colorant);
    const auto inks =
        is_plate ? std::span<const int32_t>() : mapping_of(colorant_name(page_, colorant));
    mapped_.emplace_back(inks.begin(), inks.end());
  }
  if (target == SpaceKind::device_n) {
    return transfer(kind_) && append(custom_conversion_create(gstate_.page_device, page_, kind_));
  }
  const int32_t black = painted_colorant(page_, "Black");
  const bool image = end_.use == ColorUse::image;
  // Where there is black ink, images in gray leave the others alone: three plates less to paint.
  // Not where one that overprints is to replace them.
  if (kind_ == SpaceKind::device_gray && black >= 0 &&
      (target == SpaceKind::rgbk || (image && target != kind_ && vm->user.OverprintProcess))) {
    const auto inks = is_plate ? std::span<const int32_t>() : mapping_of("Black");
    mapped_.assign(1, std::vector<int32_t>(inks.begin(), inks.end()));
    colorants_ = {black};
    return convert(SpaceKind::black) && share_tints();
  }
  if (any_mapped()) return to_process_space(target) && share_tints();
  if (kind_ == SpaceKind::device_gray && image && paints_light() && !end_.named_inks) {
    end_.named_inks = DeviceLinkRequest::kBlackInk;
  }
  return to_process_space(target);
}

bool Builder::to_process_space(SpaceKind target) {
  const bool gray = kind_ == SpaceKind::device_gray;
  if (kind_ != target && !convert(target)) return false;
  const std::string_view ink = way_ == Way::whole ? sepdetect_named_plate(page_) : "";
  if (gray || ink.empty() || ink == "Black") return true;
  int place = 3;
  while (place >= 0 && device_component_name(SpaceKind::device_cmyk, place) != ink) --place;
  // Programs paint plates in black, too. But what they place on one has black of its own.
  const bool is_placed = sepdetect_in_placed_picture();
  if (is_placed) end_.tracks_black = false;
  return append(ink_of_plate_create(place, end_.use == ColorUse::paint && !is_placed));
}

bool Builder::to_plate(int32_t colorant) {
  if (!check_head_space() || (kind_ == SpaceKind::indexed && !leave_special_space())) return false;
  colorants_ = {colorant};
  end_.inverted = recombine_is_negative();
  if (kind_ == SpaceKind::separation || kind_ == SpaceKind::device_n) return true;
  if (!to_device_space(SpaceKind::device_gray)) return false;
  end_.source = SpaceKind::device_gray;
  return true;
}

bool Builder::from_plates(bool& managed) {
  const std::span<const plate_ink> plates = recombine_plate_inks();
  if (end_.use == ColorUse::shading && recombine_joins_pixels) {
    for (int32_t i = 0; i < std::ssize(plates); ++i) colorants_.push_back(kFirstPlateColorant + i);
    return true;
  }
  color_chain_head cmyk;
  cmyk.kind = SpaceKind::device_cmyk;
  cmyk.ncomps = 4;
  color_link_ptr links;
  Builder process(gstate_, cmyk, links, Way::whole, end_.use);
  if (!process.to_page()) return false;
  managed = process.intercepted;
  end_ = process.end_;
  end_.inverted = end_.inverted != recombine_is_negative();
  colorants_ = process.colorants_;
  for (int32_t spot : spots_of_plates(plates)) {  // process inks may be printed in one, too
    if (!std::ranges::count(colorants_, spot)) colorants_.push_back(spot);
  }
  return append(
      plate_mixture_create(plates, std::move(links), process.kind_, process.ncomps_, colorants_));
}

DeviceLinkRequest Builder::end() const {
  DeviceLinkRequest request = end_;
  request.kind = kind_;
  request.colorants = colorants_;
  request.transformed_spot = spot_colorants_;
  return request;
}

bool construct_overprint_chain(const gstate_record& gstate, const color_chain_head& head,
                               color_chain& chain) {
  chain.as_set = pool_new<overprint_chain>(mm_pool_color);
  if (!chain.as_set) return false;
  Builder builder(gstate, head, chain.as_set->first, Way::as_set, chain.key.use);
  return builder.to_page() && chain.as_set->end.set(page_colorants(gstate), builder.end());
}

// Black that stays black ink alone is that of the press which a proof shows.
bool construct_black_chain(const gstate_record& gstate, const DeviceLinkRequest& end,
                           color_chain& chain) {
  const intercept_spaces& intercepts = gstate.colour.settings->intercepts;
  if (!end.tracks_black || !rendering_of(intercepts.for_device(SpaceKind::device_cmyk, false))) {
    return true;
  }
  color_chain_head cmyk;
  cmyk.kind = SpaceKind::device_cmyk;
  cmyk.ncomps = 4;
  Builder builder(gstate, cmyk, chain.black, Way::whole);
  if (!builder.to_page()) return false;
  if (!std::ranges::equal(builder.end().colorants, end.colorants)) chain.black.reset();
  return true;
}

}  // namespace

bool color_chain_construct(const gstate_record& gstate, const color_chain_head& head,
                           color_chain& chain) {
  Builder builder(gstate, head, chain.first, Way::whole, chain.key.use);
  const bool joined = head.kind == SpaceKind::device_n && head.space.is(PsType::null);
  const bool built = joined                    ? builder.from_plates(chain.managed)
                     : chain.key.captured >= 0 ? builder.to_plate(chain.key.captured)
                                               : builder.to_page();
  if (!built) return false;
  chain.base_kind = builder.base_kind;
  chain.named_color = builder.named_color;
  chain.makes_inks = builder.makes_inks;
  chain.of_spot = builder.of_spot;
  chain.end = device_link::create(gstate, builder.end());
  return chain.end && construct_black_chain(gstate, builder.end(), chain) &&
         (!builder.intercepted || construct_overprint_chain(gstate, head, chain));
}

bool color_links_construct(const gstate_record& gstate, const color_chain_head& head, SpaceKind& to,
                           color_link_ptr& first) {
  Builder builder(gstate, head, first, Way::to_device);
  if (!builder.to_device_space(to)) return false;
  to = builder.kind();
  return true;
}

}  // namespace rip
