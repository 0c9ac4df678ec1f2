// Sizes, times and shares as the operator reads them.
#pragma once

#include <cstdint>
#include <string>

namespace rip {

std::string FormatSize(uint64_t bytes);
std::string FormatElapsed(int64_t seconds);
std::string FormatBytesRead(int64_t bytes, int64_t total);  // 0 for a total that is unknown
double ShareOf(int64_t part, int64_t total);                // from 0 to 1

}  // namespace rip
