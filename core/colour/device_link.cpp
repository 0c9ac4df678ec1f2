// The end of a colour chain.
#include "core/colour/device_link.h"

#include <algorithm>

#include "core/dl/dl_color.h"
#include "core/graphics/gstate.h"
#include "core/interp/system_params.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"

namespace rip {

std::unique_ptr<device_link> device_link::create(const gstate_record& gstate,
                                                 const DeviceLinkRequest& request) {
  std::unique_ptr<device_link> link(
      new device_link(request.kind, request.source, static_cast<int>(request.colorants.size())));
  if (!link || !link->set_colorants(request.colorants)) return nullptr;
  for (int i = 0; i < link->inputs_; ++i) {
    if (colorant_name(page_colorants(gstate), request.colorants[i]) == "Black") link->black_ = i;
  }
  for (int i = 0; i < link->outputs_; ++i) {
    bool from_gray = request.source == SpaceKind::device_gray;
    if (!link->tones_[i].set(gstate, request.kind, link->colorants_[i], from_gray)) return nullptr;
  }
  return link;
}

// Of values for the same colorant the last one counts, and no ink at all counts only alone.
bool device_link::set_colorants(std::span<const int32_t> colorants) {
  size_t count = std::max<size_t>(colorants.size(), 1);
  colorants_ = pool_array<int32_t>(mm_pool_color, count);
  order_ = pool_array<int32_t>(mm_pool_color, count);
  tones_ = pool_array<tone_table>(mm_pool_color, count);
  if (!colorants_ || !order_ || !tones_) return false;
  for (int i = 0; i < inputs_; ++i) order_[i] = i;
  std::stable_sort(order_.get(), order_.get() + inputs_,
                   [&](int32_t a, int32_t b) { return colorants[a] < colorants[b]; });
  for (int i = 0; i < inputs_; ++i) {
    int32_t colorant = colorants[order_[i]];
    if (outputs_ > 0 &&
        (colorants_[outputs_ - 1] == colorant || colorants_[outputs_ - 1] == kColorantNone)) {
      --outputs_;
    }
    colorants_[outputs_] = colorant;
    order_[outputs_++] = order_[i];
  }
  return true;
}

// Marks the outputs that leave alone what lies below. False when the colour covers everything.
bool device_link::overprinted(const float* values, color_marks marks, bool mode, bool* kept) const {
  const user_params& user = vm->user;
  if (!system_params.Overprint) return false;
  float no_ink = space_is_additive(kind_) ? 1 : 0;
  bool black = user.OverprintBlack && black_ >= 0 && values[black_] == 1 - no_ink;
  if (!marks.overprint && !black) return false;
  bool gray = source_ == SpaceKind::device_gray;
  bool lacking = mode && (gray ? user.OverprintGray : source_ != SpaceKind::none);
  bool all_blank = true;
  int count = 0;
  for (int i = 0; i < outputs_; ++i) {
    int32_t input = order_[i];
    bool blank = values[input] == no_ink;
    bool unpainted = inputs_ == 4 && (marks.unpainted >> input & 1);
    all_blank = all_blank && blank;
    kept[i] = (black && input != black_ && (blank || !user.OverprintBlackOnly)) ||
              (marks.overprint && blank && (lacking || unpainted));
    count += kept[i];
  }
  // White covers what lies below, unless it is asked not to.
  return !(all_blank && !user.OverprintWhite && (count == outputs_ || (gray && mode)));
}

bool device_link::make_color(const float* values, color_marks marks, bool overprint_mode) {
  if (outputs_ == 0) {
    dl_color_release(current_dl_color);
    dl_color_get_none(current_dl_color);
    return true;
  }
  bool kept[kMostComponents] = {};
  int32_t colorants[kMostComponents];
  uint16_t levels[kMostComponents];
  bool overprint = overprinted(values, marks, overprint_mode, kept);
  int painted = 0;
  for (int i = 0; i < outputs_; ++i) {
    if (overprint && kept[i]) continue;
    colorants[painted] = colorants_[i];
    if (!tones_[i].level(values[order_[i]], levels[painted++])) return false;
  }
  if (painted == 0) colorants[painted++] = kColorantNone;
  return dl_color_make(painted, colorants, levels, current_dl_color,
                       static_cast<uint8_t>(overprint ? 0 : kColorKnockout));
}

bool device_link::convert_block(const float* values, uint16_t* levels, int count) {
  for (int i = 0; i < outputs_; ++i) {
    tone_table& tones = tones_[i];
    if (!tones.complete()) return false;
    const float* in = values + order_[i];
    uint16_t* out = levels + i;
    for (int c = 0; c < count; ++c, in += inputs_, out += outputs_) *out = tones[*in];
  }
  return true;
}

}  // namespace rip
