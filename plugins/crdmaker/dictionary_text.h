// A rendering dictionary as PostScript, piece by piece. Run, it leaves the dictionary on the stack.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "plugins/crdmaker/table_sampler.h"

namespace rip::plugin::crdmaker {

using Xuid = std::array<int64_t, 8>;
// Refuses a time or a date that is not year/month/day/hour/minute/second.
Xuid crd_set_xuid(int64_t oem_number, const char* time, const CrdProfile& device,
                  const crd_render_style& style);

std::string crd_begin_dictionary(const Xuid& xuid);
// The way from XYZ to a place in the grid. `view` is of the profile that carries the style.
std::string crd_write_body(const crd_profile_view& view, const crd_render_style& style,
                           const Grid& grid);
std::string crd_write_table_head(const crd_table_sampler& sampler);
std::string crd_write_table_entry(crd_table_sampler& sampler);  // its next
// With 0 levels the inks stay continuous.
std::string crd_write_table_tail(size_t outputs, int levels);

}  // namespace rip::plugin::crdmaker
