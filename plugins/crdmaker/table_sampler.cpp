// Sampling a transform on a grid.
#include "plugins/crdmaker/table_sampler.h"

#include <algorithm>
#include <numeric>

#include "plugins/crdmaker/ink_limit.h"
#include "plugins/crdmaker/refusal.h"

namespace rip::plugin::crdmaker {
namespace {

// Walks a grid over L*a*b* and turns each of its points into the bytes of a table entry.
// `table_sizes` refuses impossible sizes, `crd_table_sampler_new` prepares the corrections and the
// grid, and each `crd_table_next` converts one point and moves on. A proof converts twice: what
// the style's device reaches is the colour that the proofer has to print.
constexpr int64_t kLongestString = 65535, kMostStrings = 1024;

uint8_t byte_of(double value) {
  return uint8_t(255 * std::clamp(value, 0.0, 1.0) + 0.5);
}

// Rounding must not take the sum over the limit: those that have gained most give way.
TableEntry four_inks(const Inks& inks, double limit) {
  TableEntry entry;
  std::ranges::transform(inks, entry.begin(), byte_of);
  const auto gain = [&](size_t ink) {
    // An ink at 0 can't be chosen, or its byte would wrap round to 255.
    return entry[ink] ? entry[ink] - 255 * inks[ink] : -HUGE_VAL;
  };
  // Four inks of 0.5 under a limit of 2 round to 128 each, 512 in all; two of them drop to 127 to
  // make 510. The 0.001 allows for inexact products.
  while (std::accumulate(entry.begin(), entry.end(), 0) > 255 * limit + 0.001) {
    --entry[std::ranges::max(std::array<size_t, 4>{0, 1, 2, 3}, {}, gain)];
  }
  return entry;
}

}  // namespace

TableSizes table_sizes(const CrdProfile& profile, size_t outputs) {
  const auto [l, a, b] = profile.table_size;
  require(std::min({l, a, b}) >= 2, "the profile's RenderTableSize is missing, or below 2");
  // Each step of L* becomes a string of a * b entries. With four outputs, 128 by 128 would take
  // 65536 bytes, one too many.
  require(l <= kMostStrings && std::max(a, b) <= kLongestString &&
              a * b * int64_t(outputs) <= kLongestString,
          "the profile's RenderTableSize is too large");
  return {int(l), int(a), int(b)};
}

// The sampler keeps pointers to both transforms, which must outlive it.
crd_table_sampler crd_table_sampler_new(crd_transform& style, crd_transform* proofer,
                                        const TableSizes& sizes, const crd_request& request) {
  const Settings& settings = style.settings;
  const Overrides overrides({50, style.mapping.axis.a, style.mapping.axis.b},
                            {settings.ld_range * request.manual_override_ld,
                             settings.rg_range * request.manual_override_rg,
                             settings.by_range * request.manual_override_by},
                            style.kind == TransformKind::plain ? style.mapping.white.l : 100);
  const Landmarks marks = find_landmarks(style, overrides);
  // In a proof the limit is that of the emulated device.
  crd_table_sampler sampler = {
      &style, proofer, overrides,
      settings.crd_type == 2 ? planned_grid(sizes, marks) : even_grid(sizes),
      proofer ? kNoInkLimit : request.maximum_ink};
  std::ranges::transform(sampler.grid, sampler.values.begin(), axis_values);
  return sampler;
}

TableEntry crd_table_next(crd_table_sampler& sampler) {
  auto& [l, a, b] = sampler.position;
  const auto& values = sampler.values;
  const Lab colour = sampler.overrides.apply({values[0][l], values[1][a], values[2][b]});
  Separation separation = crd_convert(*sampler.style, colour);
  // A mapping is made with a column for each pair of a* and b*, so it has to move on once for each
  // entry, in step with the position.
  crd_mapping_next_column(sampler.style->mapping);
  if (sampler.proofer) {
    separation = crd_convert(*sampler.proofer, separation.reached);
    crd_mapping_next_column(sampler.proofer->mapping);
  }
  // After the last entry l equals the number of L* values, which is what `complete` looks for.
  // Another call would then read past the end.
  if (++b == values[2].size()) b = 0, ++a;
  if (a == values[1].size()) a = 0, ++l;

  const Inks& inks = separation.inks;
  if (sampler.outputs() == 4) return four_inks(inks, sampler.maximum_ink);
  // Red, green and blue are what the inks leave: no ink gives 255.
  return {byte_of(1 - inks[0]), byte_of(1 - inks[1]), byte_of(1 - inks[2])};
}

}  // namespace rip::plugin::crdmaker
