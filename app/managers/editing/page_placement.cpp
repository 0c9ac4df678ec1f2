// Media sizes and margins.
#include "app/managers/editing/page_placement.h"

#include <array>
#include <utility>

#include "app/managers/cassettes.h"
#include "app/shell/units.h"

namespace rip {
namespace {

// An axis is 0 along the lines of the page, and 1 across them. A drum takes its media sideways.
float media_along(const PageLayout& layout, int axis, const LayoutContext& context) {
  // The comparison swaps the axes for a drum: axis 0 reads the media's length there, and its width
  // on other devices.
  return (axis == 0) != context.is_drum() ? layout.media_width : layout.media_length;
}

bool is_centred(const PageLayout& layout, int axis) {
  return axis == 0 ? layout.center_on_width : layout.center_on_length;
}

bool has_end(int axis, const LayoutContext& context) {
  // has() asks for all the bits given, so the device must both have the extent and want the margin
  // computed.
  return context.has(axis == 0 ? kHasWidth | kSideMarginComputed : kHasLength | kEndMarginComputed);
}

std::array<float, 2> effective_page_size(const PageLayout& layout, const LayoutContext& context) {
  float width = layout.page_size[0], length = layout.page_size[1];
  if (!context.of_page_setup) return {width, length};
  if (context.rotation % 2 != 0) std::swap(width, length);
  const bool wastes_media = context.is_drum() ? width > length : width < length;
  // The page is turned only if its longer side fits the media: 8 x 11 on a width of 12 becomes 11
  // x 8, but not on a drum, where that shape already counts as the saving one.
  if (context.film_saving && wastes_media && length < layout.media_width) std::swap(width, length);
  const bool too_long = layout.media_length > 0 && length >= layout.media_length;
  // This runs after film saving and can undo it. On a drum, 11 x 8 turned to 8 x 11 above is
  // turned back here if both are on and the length fits.
  if (context.time_saving && width < length && !too_long) std::swap(width, length);
  return {width, length};
}

float media_extent(double of_device, bool is_fixed, float entered) {
  // An entered size survives only if the device states a size, does not fix it, and the entry is
  // not 0. A device value of 0 gives 0 whatever was entered.
  return of_device == 0 || is_fixed || entered == 0 ? float(of_device) : entered;
}

}  // namespace

const char* LayoutContext::picture() const {
  if (is_drum()) return "drum";
  return device_width() == 0 || device_length() == 0 ? "capstan" : "fixed";
}

void FitMediaSize(PageLayout& layout, const LayoutContext& context) {
  if (!context.knows_media()) return;
  const int32_t flags = context.config->flags;
  layout.media_length =
      media_extent(context.device_length(), flags & kDeviceTakesSheets, layout.media_length);
  if (flags & kDeviceHasNoCassettes) {
    layout.media_width =
        media_extent(context.device_width(), flags & kDeviceFixesMediaWidth, layout.media_width);
  } else {
    // With no cassette chosen the width becomes 0, and an entered width is not kept.
    layout.media_width = context.cassette > 0 ? GetCassette(context.cassette).width : 0;
  }
}

void ChoosePageSize(PageLayout& layout, std::string_view name, const LayoutContext& context) {
  layout.paper_type = name;
  // Returning here leaves the media size alone as well.
  if (name == "Other") return;
  layout.page_size[0] = float(GetPageSizeWidth("inches", name));
  layout.page_size[1] = float(GetPageSizeHeight("inches", name));
  FitMediaSize(layout, context);
}

void DropUnusedPlacement(PageLayout& layout, const LayoutContext& context) {
  if (!context.has(kCentresOnWidth)) layout.center_on_width = false;
  if (!context.has(kCentresOnLength)) layout.center_on_length = false;
  if (!context.has(kMediaWidthApplies)) layout.media_width = 0;
  if (!context.has(kMediaLengthApplies)) layout.media_length = 0;
}

bool IsMarginComputed(const PageLayout& layout, Margin margin, const LayoutContext& context) {
  // Opposite margins are two apart in the enum, so left (0) and right (2) both give axis 0.
  const int axis = margin % 2;
  // A right or bottom margin is computed whenever the device has that end; a left or top one only
  // if the page is centred too.
  return has_end(axis, context) && (margin >= kRightMargin || is_centred(layout, axis));
}

void ComputeMargins(PageLayout& layout, const LayoutContext& context) {
  const std::array<float, 2> page = effective_page_size(layout, context);
  for (int axis : {0, 1}) {
    if (!has_end(axis, context)) continue;
    const float media = media_along(layout, axis, context);
    // The near margin has to be set first, since the far one is what remains. For media of 20 and
    // a page of 8, centring gives 6 and 6, while an entered margin of 2 leaves 10.
    if (is_centred(layout, axis)) layout.margins[axis] = (media - page[axis]) / 2;
    layout.margins[axis + 2] = media - (page[axis] + layout.margins[axis]);
  }
}

}  // namespace rip
