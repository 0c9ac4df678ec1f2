// ThroughPut Info: what a page in the queues is, and how it is to be output.
#pragma once

#include <cstdint>
#include <optional>

namespace rip {

void RunThroughPutInfoDialog(uint32_t page);
std::optional<uint32_t> PageInInfoDialog();

}  // namespace rip
