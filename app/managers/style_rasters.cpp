// From a raster format and its colorant families to page device keys.
#include "app/managers/style_rasters.h"

#include <algorithm>
#include <span>

#include "app/managers/colorant_families.h"
#include "app/managers/colorant_selection.h"
#include "app/managers/separations_manager.h"
#include "framework/ps_strings.h"

namespace rip {
namespace {

// A PostScript array of strings in the order of the colorants. Just the first of a colorant's
// names is used, as in looks_of(), so that both refer to an ink alike.
std::string names_of(std::span<const Colorant> colorants) {
  std::string text = "[";
  for (const Colorant& colorant : colorants) text += PutPsString(colorant.names[0]);
  return text + "]";
}

std::string looks_of(std::span<const Colorant> colorants) {
  std::string text = "<<";
  for (const Colorant& colorant : colorants) {
    text += PutPsString(colorant.names[0]) + "[";
    for (float light : colorant.srgb) {
      // Rounded to thousandths and written as a quotient of integers, so no decimal point has to
      // be formatted: 0.25 becomes "250 1000 div".
      text += std::to_string(int(std::clamp(light, 0.0f, 1.0f) * 1000 + 0.5f)) + " 1000 div ";
    }
    text += "]";
  }
  return text + ">>";
}

// Works on its own copy, from which the blanks are taken, so a default procedure that is merely
// spaced differently still counts as saying nothing.
bool says_nothing(std::string procedure) {
  std::erase(procedure, ' ');
  return procedure == DeviceRasterFormat().procedure;
}

// For inks that nobody tells how to use. Those of the usual process take their parts; without them
// all colours are shades of the darkest.
std::string usual_conversions(std::span<const Colorant> inks) {
  constexpr std::string_view kProcess[] = {"Cyan", "Magenta", "Yellow", "Black"};
  // Gives the ink's position, or `count` if no ink has that name; the tests below rely on this.
  auto find = [&](std::string_view name) {
    return std::ranges::find(inks, name, [](const Colorant& ink) { return ink.names[0]; }) -
           inks.begin();
  };
  const auto count = std::ssize(inks);
  if (std::ranges::all_of(kProcess, [&](std::string_view name) { return find(name) < count; })) {
    std::string cmyk;
    for (std::ptrdiff_t ink = 0; ink < count; ++ink) {
      const auto place = std::ranges::find(kProcess, inks[size_t(ink)].names[0]) - kProcess;
      // C, M, Y and K lie on the stack, and each ink written puts them one deeper. If Orange comes
      // before Cyan, Orange writes "0" and Cyan, ink 1 at place 0, fetches its part with "4
      // index".
      cmyk += place < 4 ? std::to_string(ink + 3 - place) + " index " : "0 ";
    }
    // Brings the four original parts back above the new inks and drops them. For five inks this is
    // "9 -4 roll" and four pops.
    cmyk += std::to_string(count + 4) + " -4 roll pop pop pop pop";
    // Three procedures, for gray, RGB and CMYK input. The first two turn their colour into C, M, Y
    // and K, as the shared part expects: gray gives only black, RGB gives complements and no
    // black.
    return "{{1 exch sub 0 0 0 4 -1 roll " + cmyk + "}{3 {1 exch sub 3 1 roll} repeat 0 " + cmyk +
           "}{" + cmyk + "}}cvlit";
  }
  const auto black = find("Black"), gray = find("Gray");
  // Black if there is one, else Gray, else the first ink.
  const auto dark = black < count ? black : gray < count ? gray : 0;
  std::string shade;
  for (std::ptrdiff_t ink = 0; ink < count; ++ink) {
    // The shade is on top of the stack. Inks before the dark one put their zero beneath it, later
    // ones above: with the second of three inks dark, "0 exch 0" turns t into 0 t 0.
    if (ink != dark) shade += ink < dark ? "0 exch " : "0 ";
  }
  // Gray is inverted; RGB is weighted to a lightness and then inverted. For CMYK the weighted C, M
  // and Y are added to K and held at 1: three parts of .5 with K .8 make 1.3, so 1.
  return "{{1 exch sub " + shade + "}{.11 mul exch .59 mul add exch .3 mul add 1 exch sub " +
         shade + "}{4 1 roll .11 mul exch .59 mul add exch .3 mul add add dup 1 gt {pop 1} if " +
         shade + "}}cvlit";
}

std::string page_colours(const ColorantSelection& selection, const OutputStyle& output,
                         std::string_view family) {
  const bool own = output.kind > kSeparations && output.format.space == "DeviceN";
  // A family with process colorants of its own is named directly as the colour model and needs
  // neither inks, conversions nor looks. A DeviceN output format goes past this, because its own
  // inks must be listed.
  if (!own && !DefaultProcessColorants(family).empty()) {
    return "/ProcessColorModel /" + std::string(family) +
           " /ProcessInks null /CustomConversions ([]) /ColorantLooks 0 dict ";
  }
  // The inks and the procedure must come from the same source, the output format or the style's
  // family, since the procedure has to leave one value for each ink.
  const ColorantDeviceType inks =
      selection.colorants(own ? std::string_view(output.format.family_name) : family);
  const std::string procedure = own ? output.format.procedure : inks.custom_conversions.text();
  return "/ProcessColorModel /DeviceN /ProcessInks " + names_of(inks.colorants) +
         " /CustomConversions " +
         PutPsString(says_nothing(procedure) ? usual_conversions(inks.colorants) : procedure) +
         " /ColorantLooks " + looks_of(inks.colorants) + " ";
}

std::string rasters(const ColorantSelection& selection, const DeviceRasterFormat& format) {
  if (format.arrangement < 2) return "/RasterDetails null ";
  std::vector<Colorant> channels = DefaultProcessColorants(format.space, format.colorants);
  // A space without default colorants takes its channels from the format's family in the device's
  // selection.
  if (channels.empty()) channels = selection.colorants(format.family_name).colorants;
  return "/RasterDetails << /ColorModel " + PutPsString(format.space) + " cvn /Colorants " +
         names_of(channels) + " /LeftOut [] >> ";
}

}  // namespace

// The style's summary gives family and output style; the selection turns these into one output,
// from which both the page colours and the rasters are made, so that they agree.
std::string StyleRasters(std::string_view device, int32_t id) {
  const StyleSummary* style = FindSeparationStyle(device, id);
  const std::optional<ColorantSelection> selection = ColorantSelectionForDevice(device);
  if (!style || !selection) return {};
  // A plug-in may no longer have the format.
  const OutputStyle output =
      selection->SelectOutputStyle(style->family, style->output_style).value_or(OutputStyle());
  return "<< " + page_colours(*selection, output, style->family) +
         rasters(*selection, output.format) + ">>";
}

}  // namespace rip
