// Scans one edge list after the other, in memory that was set aside for them or else from a pool.
#pragma once

#include "core/geometry/edge_scan.h"

namespace rip {

class EdgeScanner {
 public:
  explicit EdgeScanner(mm_pool* pool) : pool_(pool) {}

  // For lists of so many chains. Only as much of it is touched as meet on a row.
  void provide(size_t chains) {
    if (chains > provided_ && own_.reserve(chains)) provided_ = chains;
  }

  // As EdgeScan::run.
  template <typename Emit>
  [[nodiscard]] bool scan(const edge_list& list, FillFlags rule, const pixel_box& box,
                          Emit&& emit) {
    if (list.chain_count > provided_) return EdgeScan(list, rule, box, pool_).run(emit);
    own_.start(list, rule, box);
    return own_.run(emit);
  }

 private:
  mm_pool* pool_;
  EdgeScan own_{kHeap};
  size_t provided_ = 0;
};

}  // namespace rip
