// From gray and CMYK to the bytes of each kind of device.
#include "plugins/trapper/graphics/colour.h"

#include "framework/integers.h"
#include "plugins/trapper/graphics/gstate.h"

namespace rip::plugin::trapper {
namespace {

// A product that should be whole may come out a hair below; truncating that would cost a level.
uint8_t truncated(double value) {
  // Keeps the current colour in every form a device may want, and sends it on through the transfer
  // functions. A setter fills the bytes for gray, RGB and CMYK at once; GPS_sync_color then picks
  // those of the device's native space and looks them up in tables of 256 samples. Changing a
  // function goes through a private copy and syncs again, since the same colour may now give other
  // device bytes. The state is stored before the device is told, so it stays changed even if the
  // device refuses.
  return integer_from_double<uint8_t>(value + 1e-9);
}

GPS_sampled_function sampled(GPS_function function) {
  GPS_sampled_function result = {function, {}};
  for (size_t i = 0; i < 256; i++) result.table[i] = GPS_color_byte(function(double(i) / 255));
  return result;
}

// Compares the samples, not the function, so any function whose table maps each byte to itself is
// replaced by GPS_identity_function. GPS_transfer_is_identity relies on this, as it compares only
// pointers.
GPS_sampled_function sampled_transfer(GPS_function function) {
  GPS_sampled_function result = sampled(function);
  bool identity = true;
  for (size_t i = 0; i < 256; i++) identity = identity && result.table[i] == i;
  if (identity) result.function = GPS_identity_function;
  return result;
}

// Other graphics states may hold the same functions; writing without make_private would change
// their colours too.
GPS_color_functions& copy_color_functions() {
  return gstate().color.functions.make_private();
}

std::optional<GPS_device_color> transferred(const GPS_color& color, ColourSpace native_space) {
  const auto& [red, green, blue, gray] = color.functions->transfer;
  const GPS_device_color& in = color.bytes;
  switch (native_space) {
    case ColourSpace::gray:
      return GPS_device_color{.gray = gray.table[in.gray]};
    case ColourSpace::rgb:
      return GPS_device_color{
          .red = red.table[in.red], .green = green.table[in.green], .blue = blue.table[in.blue]};
    case ColourSpace::cmyk:
      // A gray stays pure black ink on a CMYK device, whatever the colour transfers do to white.
      // Gray 0.5 has black 128, and ink(128) is 255 - table[127], again 128 with the identity.
      if (color.space == ColourSpace::gray) return GPS_device_color{.black = gray.ink(in.black)};
      [[fallthrough]];
    case ColourSpace::cmyk_and_extra:
    case ColourSpace::cmyk_and_object:
      return GPS_device_color{.cyan = red.ink(in.cyan),
                              .magenta = green.ink(in.magenta),
                              .yellow = blue.ink(in.yellow),
                              .black = gray.ink(in.black)};
  }
  return {};
}

int GPS_apply_color(ColourSpace space, const GPS_device_color& bytes) {
  gstate().color.space = space;
  gstate().color.bytes = bytes;
  return GPS_sync_color();
}

}  // namespace

double GPS_identity_function(double value) {
  return value;
}

uint8_t GPS_color_byte(double value) {
  return truncated(value * 255);
}

// Needs a device in the graphics state. The functions must be in place before GPSsetgray, which
// already looks up the transfer tables on its way to the device.
void GPS_init_color() {
  GPS_color& color = gstate().color;
  color.functions = make_ref<GPS_color_functions>();
  color.screens = make_ref<GPS_halftone_screens>();
  color.functions->transfer.fill(sampled(GPS_identity_function));
  color.functions->black_generation = sampled([](double) { return 0.0; });
  color.functions->undercolor_removal = color.functions->black_generation;
  GPSsetgray(0);
}

int GPS_sync_color() {
  const GPS_color& color = gstate().color;
  GPS_device& device = *gstate().device;
  // Nothing is sent while the device only measures; the colour stays in the graphics state.
  if (device.busy) return 0;
  if (!device.set_level(color.level / 255.0)) return GPS_set_error(GPSdeviceerror);
  const std::optional<GPS_device_color> native = transferred(color, device.native_space);
  if (native) return GPS_device_result(device.set_color(*native));
  gps_message("GPS_sync_color: invalid device native color space.\n");
  return GPS_set_error(GPSrangecheck);
}

int GPSsetgray(double gray) {
  // Truncated, where the CMYK inks are rounded: gray 0.5 gives 127 and black 128, but an ink of
  // 0.5 gives 128.
  const uint8_t g = GPS_color_byte(gray);
  return GPS_apply_color(ColourSpace::gray,
                         {.gray = g, .red = g, .green = g, .blue = g, .black = uint8_t(255 - g)});
}

int GPSsetcmykcolor(double cyan, double magenta, double yellow, double black) {
  const auto rounded = [](double ink) { return truncated(0.5 + ink * 255); };
  const auto light = [](double ink) { return uint8_t(255 - truncated(ink)); };
  const uint8_t c = rounded(cyan), m = rounded(magenta), y = rounded(yellow), k = rounded(black);
  // The light values come from the rounded inks, with black added to each. Full cyan alone gives
  // gray 255 - 76 = 179, red 0, and green and blue 255. The order must match the fields of
  // GPS_device_color.
  return GPS_apply_color(ColourSpace::cmyk, {light(k + 0.3 * c + 0.59 * m + 0.11 * y), light(c + k),
                                             light(m + k), light(y + k), c, m, y, k});
}

int GPS_set_level(double level) {
  gstate().color.level = GPS_color_byte(level);
  GPS_device& device = *gstate().device;
  // The device gets the exact level here, but a later GPS_sync_color sends the stored byte: 0.5 is
  // kept as 127 and comes back as 127 / 255.
  return GPS_device_result(device.busy || device.set_level(level));
}

int GPSsetcolortransfer(GPS_function red, GPS_function green, GPS_function blue,
                        GPS_function gray) {
  copy_color_functions().transfer = {sampled_transfer(red), sampled_transfer(green),
                                     sampled_transfer(blue), sampled_transfer(gray)};
  return GPS_sync_color();
}

int GPSsetblackgeneration(GPS_function function) {
  copy_color_functions().black_generation = sampled(function);
  return GPS_sync_color();
}

int GPSsetundercolorremoval(GPS_function function) {
  copy_color_functions().undercolor_removal = sampled(function);
  return GPS_sync_color();
}

bool GPS_transfer_is_identity(ColourSpace space) {
  const std::span<const GPS_sampled_function> all = gstate().color.functions->transfer;
  return std::ranges::all_of(
      space == ColourSpace::gray ? all.last(1) : all,
      [](const GPS_sampled_function& each) { return each.function == GPS_identity_function; });
}

}  // namespace rip::plugin::trapper
