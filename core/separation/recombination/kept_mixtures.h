// The levels that the tints of plates come to in the current graphics state.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "core/images/color_cache.h"

namespace rip {

class KeptMixtures {
 public:
  KeptMixtures(int color_type, size_t plates) : color_type_(color_type), plates_(plates) {}

  // For each colour a tint for each plate, and as many levels as the chain has colorants. Where
  // there are keys, colours with the same one are the same. False after an error.
  [[nodiscard]] bool convert(std::span<const KeptColors::Key> keys, std::span<const float> tints,
                             std::span<uint16_t> levels);

 private:
  bool convert_all(std::span<const float> tints, std::span<uint16_t> levels);

  const int color_type_;
  const size_t plates_;
  // Scans of film have few colours, and photographs many pixels alike.
  std::optional<KeptColors> known_;
  std::vector<size_t> new_;  // colours that are not known
  std::vector<float> new_tints_;
  std::vector<uint16_t> new_levels_;
  int32_t strange_rows_ = 0, rows_to_skip_ = 0;
};

}  // namespace rip
