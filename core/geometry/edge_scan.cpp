// Scan conversion for callers that are not in a hurry.
#include "core/geometry/edge_scan.h"

namespace rip {

bool scan_edge_list(const edge_list& list, FillFlags rule, const pixel_box& box, SpanCallback span,
                    void* argument) {
  EdgeScan scan(list, rule, box);
  return scan.run([&](int32_t y, int32_t x1, int32_t x2) { return span(argument, y, x1, x2); });
}

}  // namespace rip
