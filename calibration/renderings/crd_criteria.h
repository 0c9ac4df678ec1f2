// What a rendering dictionary is to be made of, as PostScript states it: the parameters of the
// device that makes them, which are also the keys of a reproduction criterion.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "core/devices/device.h"
#include "framework/config/config_fields.h"
#include "host/plugins/render_styles.h"

namespace rip {

// It owns no memory: a device's private data is dropped without a word.
struct CrdCriteria {
  using Text = ConfigText<256>;
  struct Property {
    ConfigName key;  // without its '/'
    double value;
  };

  Text color_space = "DeviceCMYK", device_name, profile;
  Text emulation, lighting = "Graphic Arts D50";
  Text style = "Perceptual";
  Text black_generation = "From Profile";
  float maximum_ink = 4;
  float override_rg = 0, override_by = 0, override_ld = 0;
  float analyse_x = 0, analyse_y = 0, analyse_z = 0;
  std::array<Property, 64> properties = {};  // over the style's defaults
  size_t property_count = 0;

  // Paths of resources. That of the emulation is empty for none.
  std::string profile_path() const;
  std::string emulation_path() const;
  std::string lighting_path() const;

  // The style's record.
  std::vector<uint32_t> config_for(const RenderStyle& style) const;

  ParamResult set(const device_param& param);
  // Their texts are this record's, and the entries of `Properties` are put into `entries`.
  std::vector<device_param> params(std::vector<device_param>& entries) const;
};

}  // namespace rip
