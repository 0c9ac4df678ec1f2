// The end of a colour chain.
#include "core/colour/device_link.h"

#include <algorithm>

#include "core/colour/plate_mixture.h"
#include "core/colour/tones/inverted_transfer.h"
#include "core/dl/dl_color.h"
#include "core/graphics/gstate.h"
#include "core/interp/error_text.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"

namespace rip {

namespace {

// All colorants are those that aren't background.
bool check_background(const colorant_set& page, std::span<const int32_t> colorants,
                      bool& background) {
  // Leaves background as the caller set it, which is false for a new link.
  if (colorants.empty() || colorants[0] == kColorantAll) return true;
  auto count = std::ranges::count_if(
      colorants, [&](int32_t colorant) { return colorant_is_background(page, colorant); });
  background = count > 0;
  // Either none or all of the colorants may be background; with one of three the call fails with a
  // rangecheck.
  return !background || count == std::ssize(colorants) ||
         raise_error_with_text(PsError::rangecheck,
                               "mixture of background and non-background colors not allowed");
}

// Whether what the transfer functions make has to be turned around. Output that is to come out
// positive undoes those that make a negative.
bool find_negative(const gstate_record& gstate, const DeviceLinkRequest& request, bool& negative) {
  bool undone = false;
  if (system_params.ForcePositive && !transfer_is_inverted(gstate, undone)) return false;
  // The plates of a separated job are turned around when they have been joined.
  const bool captured = !request.colorants.empty() && request.colorants[0] >= kFirstPlateColorant;
  // Each of the three conditions turns the result around, so two of them cancel out: a negative
  // job whose transfer functions are undone gives false, and a request that is inverted as well
  // gives true again.
  negative = (undone != (vm->user.NegativeJob && !captured)) != request.inverted;
  return true;
}

}  // namespace

// The inks come first, since the outputs that the later steps use are known only after them. A
// failure at any step frees the half-made link, and the class's operator new returns null rather
// than throwing, hence the test of link.
std::unique_ptr<device_link> device_link::create(const gstate_record& gstate,
                                                 const DeviceLinkRequest& request) {
  std::unique_ptr<device_link> link(new device_link(request));
  if (!link || !link->inks_.set(page_colorants(gstate), request)) return nullptr;
  std::span<const int32_t> colorants = link->colorants();
  if (!check_background(page_colorants(gstate), colorants, link->background_)) return nullptr;
  link->tones_ = pool_array<tone_table>(mm_pool_color, std::max<size_t>(colorants.size(), 1));
  bool negative;
  if (!link->tones_ || !find_negative(gstate, request, negative)) return nullptr;
  for (size_t i = 0; i < colorants.size(); ++i) {
    // The tone table is given both the colorant that the job named and the one on the page; they
    // can differ where a name was looked up on an alternative page.
    int32_t colorant = request.colorants[size_t(link->inks_.input_of(int(i)))];
    if (!link->tones_[i].set(gstate, request, negative, colorant, colorants[i])) return nullptr;
  }
  return link;
}

void device_link::keep_black(float* values) const {
  bool light_alone = kind_ == SpaceKind::device_gray || kind_ == SpaceKind::device_rgb;
  if (!tracks_black_ || (!light_alone && inks_.black() < 0)) return;
  std::fill_n(values, inks_.inputs(), 0.0f);
  if (!light_alone) values[inks_.black()] = 1;
}

bool device_link::make_color(const float* values, const overprinting& overprint) {
  std::span<const int32_t> outputs = colorants();
  if (outputs.empty()) {
    dl_color_release(current_dl_color);
    dl_color_get_none(current_dl_color);
    return true;
  }
  bool listed = overprint.combined || use_ == ColorUse::shading;
  int32_t colorants[kMostComponents];
  uint16_t levels[kMostComponents];
  int painted = 0;
  // Starting at the end of the list means that nothing is skipped, and the list is attached to the
  // finished colour instead. Otherwise the loop walks both in step, which works because both
  // ascend: outputs 1 2 3 4 with 2 and 3 listed leave 1 and 4.
  auto left_out = listed ? overprint.list().end() : overprint.list().begin();
  for (int i = 0; i < std::ssize(outputs); ++i) {
    if (left_out != overprint.list().end() && *left_out == outputs[i]) {
      ++left_out;
      continue;
    }
    colorants[painted] = outputs[i];
    if (!tones_[i].level(values[inks_.input_of(i)], levels[painted++])) return false;
  }
  if (painted == 0) colorants[painted++] = kColorantNone;
  auto flags = static_cast<uint8_t>(overprint.in_force ? 0 : kColorKnockout);
  // Replaces the knockout flag rather than adding to it.
  if (background_) flags = kColorNoMark;
  if (!dl_color_make(painted, colorants, levels, current_dl_color, flags)) return false;
  // Comes after dl_color_make, because the list is set on the colour just made.
  return !listed || overprint.count == 0 ||
         dl_color_set_overprint(overprint.combined ? OverprintList::keep : OverprintList::drop,
                                OverprintMerge::replace, overprint.count, overprint.colorants,
                                current_dl_color);
}

// Goes through the block one output at a time. With four inputs and four outputs, output 1 taking
// value 2 reads values 2, 6, 10 and writes levels 1, 5, 9. Overprinting plays no part here, so
// every output gets a level.
bool device_link::convert_block(const float* values, uint16_t* levels, int count, bool as_fills) {
  const size_t inputs = size_t(inks_.inputs()), outputs = colorants().size();
  for (size_t i = 0; i < outputs; ++i) {
    const float* in = values + inks_.input_of(int(i));
    if (!tones_[i].levels(in, inputs, levels + i, outputs, size_t(count), as_fills)) return false;
  }
  return true;
}

}  // namespace rip
