// Page buffers of version 11.
#include "core/pagedev/buffers/old_page_header.h"

#include <algorithm>
#include <string_view>

namespace rip {

namespace {

// Fills in what an old page header lacks, from its colour type and from the output device.
// complete_old_page() takes channels, interleaving and colorant family from a table, then adds a
// colorant for each channel, whose look is found by its name. The number of channels has to be set
// before that, since add_colorants() reads it from the header.
struct Layout {
  int32_t channels;
  int32_t interleaving_style;
  const char* family;  // null where the bits of the samples tell
};
// By the colour type, from 1.
constexpr Layout kLayouts[] = {
    {1, 1, nullptr},     {1, 1, nullptr},      {3, 2, "DeviceRGB"}, {4, 2, "DeviceCMYK"},
    {3, 3, "DeviceRGB"}, {4, 3, "DeviceCMYK"}, {3, 4, "DeviceRGB"}, {4, 4, "DeviceCMYK"},
};

struct Look {
  std::string_view name;
  float srgb[3];
  float cmyk[4];
};
constexpr Look kLooks[] = {
    {"Cyan", {0, 1, 1}, {1, 0, 0, 0}},   {"Magenta", {1, 0, 1}, {0, 1, 0, 0}},
    {"Yellow", {1, 1, 0}, {0, 0, 1, 0}}, {"Black", {0, 0, 0}, {0, 0, 0, 1}},
    {"Gray", {0, 0, 0}, {0, 0, 0, 1}},   {"Red", {1, 0, 0}, {0, 1, 1, 0}},
    {"Green", {0, 1, 0}, {1, 0, 1, 0}},  {"Blue", {0, 0, 1}, {1, 1, 0, 0}},
};

void add_colorant(PageDescription& page, std::string_view name, int32_t channel) {
  PageColorant& colorant = page.add_colorant();
  set_page_text(colorant.name, name);
  colorant.channel = channel;
  // A name that is not among the looks keeps this zero and whatever else the new colorant came
  // with.
  colorant.cmyk_equivalent[3] = 0;
  for (const Look& look : kLooks) {
    if (look.name != name) continue;
    std::copy_n(look.srgb, 3, colorant.srgb_original);
    std::copy_n(look.srgb, 3, colorant.srgb_equivalent);
    std::copy_n(look.cmyk, 4, colorant.cmyk_equivalent);
  }
}

void add_colorants(PageDescription& page) {
  constexpr std::string_view kLight[] = {"Red", "Green", "Blue"};
  constexpr std::string_view kInks[] = {"Cyan", "Magenta", "Yellow", "Black"};
  int32_t channels = page.header.num_channels;
  // A single channel is named by the header, while several are named by their place. The layouts
  // have only 1, 3 or 4 channels, so the index stays inside both lists.
  if (channels == 1) return add_colorant(page, page.header.color_name, 0);
  for (int32_t i = 0; i < channels; ++i)
    add_colorant(page, channels == 3 ? kLight[i] : kInks[i], i);
}

// Of a raster with one channel: whether the sample of the first colorant is the only one.
const char* family_by_bits(const PageHeader& page) {
  const int32_t* bits = page.color_bits;
  // Colour type 1 is gray only if the three other samples have no bits at all, any other type as
  // soon as one of them has none. Bits of 8, 8, 8, 0 are thus DeviceCMYK for type 1 and DeviceGray
  // for type 2.
  bool gray =
      page.color_type == 1 ? !bits[1] && !bits[2] && !bits[3] : !bits[1] || !bits[2] || !bits[3];
  return gray ? "DeviceGray" : "DeviceCMYK";
}

}  // namespace

bool complete_old_page(PageDescription& page, const OutputDevice* device) {
  PageHeader& header = page.header;
  // Refused before anything is changed. Types count from 1, so the range also guards the lookup
  // below.
  if (!device || header.color_type < 1 || header.color_type > int32_t(std::size(kLayouts))) {
    return false;
  }
  set_page_text(page.device_type, device->type);
  set_page_text(page.plugin, device->plugin);
  set_page_text(page.device_address, device->address);
  const Layout& layout = kLayouts[header.color_type - 1];
  header.num_channels = layout.channels;
  header.interleaving_style = layout.interleaving_style;
  set_page_text(header.colorant_family, layout.family ? layout.family : family_by_bits(header));
  header.run_overlap = 1;
  header.num_separations = 1;
  header.raster_format = -1;
  header.raster_depth = header.color_bits[0];
  header.page_header_version = PageHeader::kVersion;
  add_colorants(page);
  return true;
}

}  // namespace rip
