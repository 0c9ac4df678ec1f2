// Records of one size for the manager itself. What is freed is handed out again first, and nothing
// goes back before the end.
#pragma once

#include <cstddef>
#include <string>

#include "memory/control_memory.h"

namespace rip {

class UnitPool {
 public:
  UnitPool(ControlMemory& memory, size_t unit_size) : memory_(memory), asked_size_(unit_size) {}
  UnitPool(const UnitPool&) = delete;
  UnitPool& operator=(const UnitPool&) = delete;

  // Null when the system itself has no memory left.
  void* allocate() {
    if (!free_ && !extend()) return nullptr;
    Unit* unit = free_;
    free_ = unit->next;
    memory_.in_use += unit_size();
    return unit;
  }
  void free(void* unit) {
    memory_.in_use -= unit_size();
    add(unit);
  }

  std::string description() const;

 private:
  struct Unit {
    Unit* next;
  };
  static constexpr size_t kExtend = 1008;  // 65 fill a chunk of control memory

  size_t unit_size() const { return (asked_size_ + 7) & ~size_t{7}; }
  void add(void* unit) { free_ = new (unit) Unit{free_}; }
  bool extend();

  ControlMemory& memory_;
  size_t asked_size_;
  Unit* free_ = nullptr;
};

}  // namespace rip
