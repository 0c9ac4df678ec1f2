// Where the collector begins: references that lie outside the pools.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "memory/segment.h"

namespace rip {

class Arena;
struct ScanState;

// Fixes the references of the objects in [base, limit). False when that could not be done.
using ScanArea = bool (*)(ScanState& state, void* base, void* limit);

// Known to the arena for as long as it lives.
class Root {
 public:
  using Scan = std::function<bool(ScanState& state)>;
  using ScanThread = bool (*)(ScanState& state, void* thread, void* pointer, size_t size);

  // A function that fixes whatever it knows of.
  Root(Arena& arena, Rank rank, Scan scan);
  // A table of addresses. Words that have a bit of the mask are none.
  Root(Arena& arena, Rank rank, std::span<void*> table, uintptr_t mask = 0);
  // What a thread holds, found by whoever knows its stack and registers.
  Root(Arena& arena, Rank rank, ScanThread scan, void* thread, void* pointer, size_t size);
  // Objects of a format.
  Root(Arena& arena, Rank rank, ScanArea scan, void* base, void* limit);
  ~Root();
  Root(const Root&) = delete;
  Root& operator=(const Root&) = delete;

  Rank rank() const { return rank_; }
  [[nodiscard]] bool scan(ScanState& state) const { return scan_(state); }

  Links<Root> in_arena;

 private:
  Arena& arena_;
  Rank rank_;
  Scan scan_;
};

}  // namespace rip
