// PostScript VM: memory that is only ever freed by returning to a save level.
#pragma once

#include <array>
#include <cstddef>
#include <string>

#include "memory/arena.h"
#include "memory/mm.h"

namespace rip {

class VmPool {
 public:
  static constexpr int kMaximumLevel = 32;

  // The two points are where the inline functions of mm.h allocate.
  VmPool(Arena& arena, VmPoint& objects, VmPoint& strings)
      : arena_(arena), attached_{{{&objects, nullptr}, {&strings, nullptr}}} {}
  ~VmPool();
  VmPool(const VmPool&) = delete;
  VmPool& operator=(const VmPool&) = delete;

  enum Kind { objects, strings };  // never in one segment

  // Allocates from a region that has room, new if need be.
  void* allocate(Kind kind, size_t size);
  // Later allocations belong to this level, until a restore to a lower one frees them.
  void save(int level);
  void restore(int level);

  size_t size() const { return size_; }
  size_t free_size() const;
  std::string description() const;

 private:
  struct Attached {
    VmPoint* point;
    Segment* segment;
  };
  struct Level {
    std::array<SegmentList, 2> segments;
    std::array<size_t, 2> most_free{};  // no segment of the kind has more room than this
  };

  void detach(Kind kind);
  Segment* segment_with_room(Kind kind, size_t size);
  Segment* new_segment(Kind kind, size_t size);

  Arena& arena_;
  std::array<Attached, 2> attached_;
  std::array<Level, kMaximumLevel + 1> levels_;
  int level_ = 0;
  size_t size_ = 0;
};

}  // namespace rip
