// Pages that are stored smaller than they were painted: each pixel is the mean of a square of them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "framework/plugin_records.h"

namespace rip {

// The same page in the size that it has afterwards. Its samples have 8 bits.
void reduce_page(PageHeader& page, int32_t factor);

// One band of the page as it was described before, whose height is a multiple of the factor.
void reduce_band(const PageHeader& page, int32_t factor, std::span<const uint8_t> band,
                 std::vector<uint8_t>& reduced);

}  // namespace rip
