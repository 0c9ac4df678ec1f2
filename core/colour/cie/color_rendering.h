// Colour rendering dictionaries, and the link that takes CIE XYZ through one to a device.
#pragma once

#include "core/colour/cie/grid_table.h"
#include "core/colour/cie/parsed_record.h"
#include "core/colour/color_link.h"

namespace rip {

struct color_settings;
class cie_dictionary;

class rendering_record : public parsed_record {
 public:
  bool read(const ps_object& dictionary) override;

  // From a colour setup, which has one for each kind of object.
  bool detected = false;
  // Made of a profile to keep colours as they are, rather than to please.
  bool colorimetric = false;

  cie_points points;
  cie_matrix matrix_pqr, inverse_pqr;
  cie_range range_pqr[3] = {{-0.09f, 2.9f}, {-0.03f, 2.5f}, {-0.13f, 6.7f}};
  ps_object transform_pqr[3];  // compiled by each link, with the points of its source
  cie_matrix matrix_lmn, matrix_abc;
  cie_procedure encode_lmn[3], encode_abc[3];
  cie_range range_lmn[3], range_abc[3];

  // From RenderTable; the space is null without one.
  ps_object output_space = ps_null();
  SpaceKind output_kind = SpaceKind::device_rgb;
  int outputs = 3;
  grid_table table;  // may be empty
  PoolArray<cie_procedure> table_procedures;

 private:
  bool read_origin(const cie_dictionary& dict);
  bool read_adaptation(const cie_dictionary& dict);
  bool read_output_space(const ps_object& named);
  bool read_render_table(const cie_dictionary& dict);
};

// What a dictionary says. Null after raising an error.
Shared<rendering_record> rendering_record_get(const ps_object& dictionary);

// For colours of a space with these points. A dictionary without a RenderTable gives gray where
// that is asked for, else RGB. Null with an error pending.
color_link_ptr crd_link_create(const Shared<rendering_record>& record,
                               const color_settings& settings, const cie_points& source, bool gray,
                               ps_object& output_space);

}  // namespace rip
