// The current colour, and the functions that it passes on its way to the device.
#pragma once

#include <array>

#include "plugins/trapper/graphics/device.h"

namespace rip::plugin::trapper {

using GPS_function = double (*)(double);

double GPS_identity_function(double value);

struct GPS_sampled_function {
  GPS_function function;  // GPS_identity_function for any transfer function that acts like it
  std::array<uint8_t, 256> table;

  // For an ink, where the table is for light.
  uint8_t ink(uint8_t amount) const { return uint8_t(255 - table[255 - amount]); }
};

// Shared between graphics states until one of them changes it.
struct GPS_color_functions : Shared {
  static constexpr size_t kGray = 3;

  std::array<GPS_sampled_function, 4> transfer;  // red, green, blue, gray
  GPS_sampled_function black_generation;
  GPS_sampled_function undercolor_removal;
};

// The library screens nothing itself.
struct GPS_halftone_screens : Shared {};

struct GPS_color {
  ColourSpace space = ColourSpace::gray;
  GPS_device_color bytes;  // in all spaces, before transfer
  uint8_t level = 255;
  Ref<GPS_color_functions> functions;
  Ref<GPS_halftone_screens> screens;
};

// Of a value from 0 to 1, truncated.
uint8_t GPS_color_byte(double value);

void GPS_init_color();
// Tells the device. All that follow do so by themselves.
int GPS_sync_color();
int GPSsetgray(double gray);
int GPSsetcmykcolor(double cyan, double magenta, double yellow, double black);
int GPS_set_level(double level);
int GPSsetcolortransfer(GPS_function red, GPS_function green, GPS_function blue, GPS_function gray);
int GPSsetblackgeneration(GPS_function function);
int GPSsetundercolorremoval(GPS_function function);

// Whether the transfer functions that colours of this space pass change nothing.
bool GPS_transfer_is_identity(ColourSpace space);

}  // namespace rip::plugin::trapper
