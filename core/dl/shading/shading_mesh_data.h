// The flags, points and colours of a mesh: numbers in an array, or bits in a string or a file.
#pragma once

#include <optional>

#include "core/dl/shading/shading_dict.h"
#include "core/dl/shading/shading_params.h"

namespace rip {

// Everything answers false after an error; data that end too early are a rangecheck.
class shading_data_source {
 public:
  explicit shading_data_source(const shading_params& params) : params_(params) {}

  // Once the parameters say how many values a vertex has.
  [[nodiscard]] bool open(const shading_keys& keys);

  // Before each vertex or patch, which begins a byte.
  [[nodiscard]] bool shading_data_more(bool& more);
  [[nodiscard]] bool shading_read_flag(int32_t& flag);
  [[nodiscard]] bool shading_read_point(ps_point& point);  // in device space
  [[nodiscard]] bool shading_read_color(float* values);

 private:
  bool read_layout(const shading_keys& keys);
  bool open_file();
  bool next_byte(int& byte);
  bool read_bits(int count, uint32_t& value);
  bool next_element(ps_object& element);
  bool shading_read_value(int bits, size_t decode_pair, double& value);
  bool look_up(float index, float* values) const;
  size_t values_given() const { return params_.color_type == kBaseColor ? 1 : params_.values; }

  const shading_params& params_;
  ps_object source_ = ps_null();
  ps_matrix ctm_;
  size_t position_ = 0;  // in an array or a string
  int flag_bits_ = 0, coordinate_bits_ = 0, component_bits_ = 0;
  std::vector<double> decode_;
  uint64_t bits_ = 0;
  int bits_held_ = 0;
};

// For a mesh that is painted twice: data that go by are read into a file that can be rewound. False
// after an error.
[[nodiscard]] bool shading_make_rereadable(ps_object& source);

// The DataSource of a dictionary; null for what has none.
ps_object shading_data_of(const ps_object& dict);

// For one that may have to be painted again: where its data begin, or nothing when they go by.
std::optional<int64_t> shading_data_position(const ps_object& source);
[[nodiscard]] bool shading_set_data_position(const ps_object& source, int64_t position);

// For a mesh that is not painted: data that stand in the job's own text must not be left there.
[[nodiscard]] bool shading_skip_data(const ps_object& source);

}  // namespace rip
