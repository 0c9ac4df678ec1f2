// Where a page lies on the media of its device, and what follows from that in its layout.
#pragma once

#include "app/managers/device_config.h"
#include "app/managers/page_setup.h"

namespace rip {

enum Margin { kLeftMargin, kTopMargin, kRightMargin, kBottomMargin };

struct LayoutContext {
  bool is_drum() const { return config->flags & kDeviceIsXFed; }
  double device_width() const { return is_drum() ? config->media_length : config->media_width; }
  double device_length() const { return is_drum() ? config->media_width : config->media_length; }
  bool has(unsigned bits) const { return (placement & bits) == bits; }
  const char* picture() const;
  // Else the operator enters the media.
  bool knows_media() const {
    return !(config->flags & kDeviceHasNoCassettes) || config->media_width > 0 ||
           config->media_length > 0;
  }

  const DeviceConfig* config;
  int32_t cassette = -1;
  int32_t rotation = 0;  // quarter turns
  bool film_saving = false, time_saving = false;
  bool of_page_setup = true;  // else of a page that is made already, and has its size and turn
  unsigned placement = device_media_placement_flags(*config);
  bool fixed_size = false;  // nothing can be changed
  bool offers_page_sizes = true;
};

// The media's size, as far as the device or its cassette tells it. Where neither says anything it
// stays as it was entered.
void FitMediaSize(PageLayout& layout, const LayoutContext& context);
// "Other" keeps the size that is there.
void ChoosePageSize(PageLayout& layout, std::string_view name, const LayoutContext& context);
// Clears what the device has no use for.
void DropUnusedPlacement(PageLayout& layout, const LayoutContext& context);

bool IsMarginComputed(const PageLayout& layout, Margin margin, const LayoutContext& context);
void ComputeMargins(PageLayout& layout, const LayoutContext& context);

}  // namespace rip
