// PostScript VM: a swept pool with save levels. Nothing in the program collects it; it is freed by
// returning to a level.
//
// Its objects have no headers, and a reference may be to any part of one. So each grain lives or
// dies by itself, and whoever refers to something fixes all of its grains.
#pragma once

#include "memory/sweep_pool.h"

namespace rip {

class VmPool final : public SweepPool {
 public:
  static constexpr int kMaximumLevel = 32;
  static constexpr size_t kGrain = 16;

  // The two points are where the inline functions of mm.h allocate.
  VmPool(Arena& arena, VmPoint& object_point, VmPoint& string_point);
  ~VmPool() override;

  // How a run of PostScript objects is scanned, which only the interpreter knows.
  void set_object_scan(ScanArea scan) { format_.scan = scan; }

  // Later allocations belong to this level, until a restore to a lower one frees them.
  void save(int level);
  void restore(int level);

  size_t free_size() const override;
  std::string description() const override;

  double benefit() override { return 0; }
  void grey(Trace& trace, Segment& segment) override;
  void fix(ScanState& state, Segment& segment, void*& reference) override;

 private:
  Shelf& current_shelf(Kind kind) override { return levels_[level_][kind]; }
  Shelf& shelf_of(const Segment& segment) override {
    return levels_[segment.level][kind_of(segment)];
  }
  Segment* new_segment(Kind kind, size_t size) override;
  bool condemns(const Pool& other) const override;

  std::array<std::array<Shelf, 2>, kMaximumLevel + 1> levels_;  // objects and strings
  int level_ = 0;
};

// For the scan of PostScript objects; addresses outside the VM are passed over. The first keeps
// objects, which will be scanned in their turn, or bytes among the strings. The second keeps a
// record that must not be read as objects, and answers true when it is the first to: the caller
// then fixes what the record refers to.
void vm_fix_grains(ScanState& state, const void* base, size_t size);
bool vm_fix_record(ScanState& state, const void* base, size_t size);

}  // namespace rip
