// The way from a colour space to the colorants of the page, one link after the other.
#include "core/colour/chain_construction.h"

#include <algorithm>
#include <vector>

#include "core/colour/black_generation.h"
#include "core/colour/color_settings.h"
#include "core/colour/special_spaces.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/string_text.h"
#include "core/pagedev/page_device.h"
#include "core/separation/colorant_set.h"

namespace rip {
namespace {

// The space in which the page's process colorants take their values.
SpaceKind process_space(ProcessModel model) {
  switch (model) {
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
    default:
      return SpaceKind::none;
  }
}

class Builder {
 public:
  Builder(const gstate_record& gstate, const color_chain_head& head, color_link_ptr& first)
      : gstate_(gstate),
        page_(page_colorants(gstate)),
        kind_(head.kind),
        ncomps_(head.ncomps),
        space_(head.space),
        tail_(&first) {}

  // To the values of colorants; which ones is then in `colorants`.
  bool to_page(bool image);
  bool to_device_space(SpaceKind to);

  DeviceLinkRequest end() const { return {kind_, colorants_, source_}; }

 private:
  bool append(color_link_ptr link);
  bool convert(SpaceKind to);
  bool enter(const ps_object& space);
  bool leave_special_space();
  bool paint_all();
  bool find_colorants(bool& known);
  bool to_process_colorants(bool image);

  const gstate_record& gstate_;
  const colorant_set& page_;
  SpaceKind kind_;
  int ncomps_;
  ps_object space_;
  SpaceKind source_ = SpaceKind::none;
  color_link_ptr* tail_;
  int links_ = 0;
  std::vector<int32_t> colorants_;
};

bool Builder::append(color_link_ptr link) {
  constexpr int kMostLinks = 16;  // a space can be its own alternative
  if (!link) return false;
  if (++links_ > kMostLinks) return raise_error(PsError::limitcheck);
  kind_ = link->to;
  ncomps_ = link->outputs;
  *tail_ = std::move(link);
  tail_ = &(*tail_)->next;
  return true;
}

bool Builder::convert(SpaceKind to) {
  if (kind_ == SpaceKind::device_rgb && to == SpaceKind::device_cmyk) {
    return append(rgb_to_cmyk_create(*gstate_.colour.settings));
  }
  return append(device_conversion_create(kind_, to));
}

bool Builder::enter(const ps_object& space) {
  space_ = space;
  return color_space_lookup(space, kind_, ncomps_);
}

// One step from a space that is made of another one.
bool Builder::leave_special_space() {
  ps_object next;
  switch (kind_) {
    case SpaceKind::indexed:
      return append(indexed_link_create(space_, next)) && enter(next);
    case SpaceKind::separation:
    case SpaceKind::device_n:
      return append(tint_transform_create(space_, next)) && enter(next);
    case SpaceKind::transparent_gray:
      return convert(SpaceKind::device_gray);
    case SpaceKind::transparent_cmyk:
      return convert(SpaceKind::device_cmyk);
    default:
      return raise_error(PsError::undefined);  // the others need colour management
  }
}

bool Builder::to_device_space(SpaceKind to) {
  while (!space_is_device(kind_)) {
    if (!leave_special_space()) return false;
  }
  return kind_ == to || convert(to);
}

// ---------------------------------------------------------------- spaces that name colorants

// The colorants of the page that the space names. Only if the page has all of them can they be
// painted as they are.
bool Builder::find_colorants(bool& known) {
  const ps_object& names = space_.array[1];
  int count = kind_ == SpaceKind::device_n ? names.length : 1;
  colorants_.clear();
  known = true;
  for (int i = 0; i < count; ++i) {
    const ps_object& name = kind_ == SpaceKind::device_n ? names.array[i] : names;
    if (!name.is(PsType::name) && !name.is(PsType::string)) return raise_error(PsError::typecheck);
    int32_t colorant =
        page_colorant(page_, name.is(PsType::name) ? name.name->text() : string_text(name));
    known = known && colorant != kNoColorant &&
            !(colorant == kColorantAll && kind_ == SpaceKind::device_n);
    colorants_.push_back(colorant);
  }
  return true;
}

// Every colorant of the page, whatever it is called.
bool Builder::paint_all() {
  if (page_device.convert_all_separation != page_device_state::all) {
    bool black = page_device.convert_all_separation == page_device_state::black;
    return append(all_inks_create(black));
  }
  colorants_ = {kColorantAll};
  for (const produced_colorant& colorant : page_.produced) colorants_.push_back(colorant.index);
  std::sort(colorants_.begin() + 1, colorants_.end());
  if (colorants_.size() > kMostComponents) return raise_error(PsError::limitcheck);
  return append(all_colorants_create(static_cast<int>(colorants_.size())));
}

// ---------------------------------------------------------------- the whole way

bool Builder::to_page(bool image) {
  bool whole = true;  // the page has every colorant that the space names
  ps_object alternative;
  while (true) {
    switch (kind_) {
      case SpaceKind::pattern:
        // Without a colour of its own there is nothing that could be painted.
        if (ncomps_ == 0) return true;
        if (!enter(space_.array[1])) return false;
        break;
      case SpaceKind::separation:
      case SpaceKind::device_n:
        if (!find_colorants(whole)) return false;
        // A space that is wrong is wrong on every page.
        if (whole && !tint_transform_create(space_, alternative)) return false;
        if (!whole) {
          if (!leave_special_space()) return false;
        } else if (colorants_[0] == kColorantAll) {
          if (!paint_all()) return false;
          if (kind_ == SpaceKind::device_n) return true;
        } else {
          return true;
        }
        break;
      case SpaceKind::device_gray:
      case SpaceKind::device_rgb:
      case SpaceKind::device_cmyk:
        if (source_ == SpaceKind::none) source_ = kind_;
        return to_process_colorants(image);
      default:
        if (kind_ != SpaceKind::indexed) source_ = kind_;
        if (!leave_special_space()) return false;
    }
  }
}

bool Builder::to_process_colorants(bool image) {
  SpaceKind target = process_space(page_.model);
  if (target == SpaceKind::none) return raise_error(PsError::undefined);
  bool gray = kind_ == SpaceKind::device_gray;
  int32_t black = page_colorant(page_, "Black");
  // Where there is black ink, images in gray leave the others alone: three plates less to paint.
  if (gray && black >= 0 && (target == SpaceKind::rgbk || (image && target != kind_))) {
    colorants_ = {black};
    return convert(SpaceKind::black);
  }
  colorants_ = page_.process;
  return kind_ == target || convert(target);
}

}  // namespace

bool color_chain_construct(const gstate_record& gstate, const color_chain_head& head,
                           color_chain& chain) {
  Builder builder(gstate, head, chain.first);
  if (!builder.to_page(chain.key.use == ColorUse::image)) return false;
  DeviceLinkRequest request = builder.end();
  request.use = chain.key.use;
  chain.end = device_link::create(gstate, request);
  return chain.end != nullptr;
}

bool color_links_construct(const gstate_record& gstate, const color_chain_head& head, SpaceKind to,
                           color_link_ptr& first) {
  return Builder(gstate, head, first).to_device_space(to);
}

}  // namespace rip
