// Lists among the parameters of the page output controller.
#pragma once

#include <span>
#include <string_view>

#include "core/devices/device_stubs.h"

namespace rip {

// Builds parameters whose value is a list of further parameters. `list_param` stores a pointer to
// the entries and copies nothing, so they must outlive the parameter. ColorantParam therefore owns
// the two colour arrays and the dictionary around them, and its `param` hands out a view of the
// whole.
inline device_param list_param(std::string_view name, ParamType type,
                               std::span<device_param> entries) {
  device_param param = named_param(name, type);
  param.value.entries = entries.data();
  param.length = static_cast<int32_t>(entries.size());
  return param;
}

// What the controller is told of a colorant: a dictionary that lies in here.
struct ColorantParam {
  ColorantParam(int32_t number, int32_t channel, std::string_view name, const float (&srgb)[3],
                const float (&cmyk)[4], int32_t special_handling, float neutral_density) {
    for (int i = 0; i < 3; ++i) looks_[i] = real_param("", srgb[i]);
    for (int i = 0; i < 4; ++i) inks_[i] = real_param("", cmyk[i]);
    entries_[0] = integer_param("Colorant", number);
    entries_[1] = string_param("ColorantName", name);
    entries_[2] = integer_param("Channel", channel);
    entries_[3] = list_param("sRGB", ParamType::array, looks_);
    entries_[4] = integer_param("SpecialHandling", special_handling);
    entries_[5] = list_param("CMYK", ParamType::array, inks_);
    entries_[6] = real_param("NeutralDensity", neutral_density);
  }
  // `entries_` points at `looks_` and `inks_` of this very object, so a copied one would still
  // lead into the arrays of the first.
  ColorantParam(const ColorantParam&) = delete;
  ColorantParam& operator=(const ColorantParam&) = delete;

  // Good for as long as this object lives.
  device_param param() { return list_param("Colorant", ParamType::dictionary, entries_); }

 private:
  device_param looks_[3], inks_[4], entries_[7];
};

}  // namespace rip
