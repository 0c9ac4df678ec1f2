// Every kind of root is a function in the end.
#include "memory/roots.h"

#include "memory/arena.h"
#include "memory/trace.h"

namespace rip {

// Reduces each root to one stored function: the other constructors wrap their arguments in a
// lambda and delegate here, where the root joins its arena's list until it is destroyed.
Root::Root(Arena& arena, Rank rank, Scan scan)
    : arena_(arena), rank_(rank), scan_(std::move(scan)) {
  arena_.roots.add_last(this);
}

Root::Root(Arena& arena, Rank rank, std::span<void*> table, uintptr_t mask)
    : Root(arena, rank, [=](ScanState& state) {
        // The lambda copies the span but not its words, so the table must outlive the root.
        trace_scan_area(state, table, mask);
        state.counts.scanned_size += table.size_bytes();
        return true;
      }) {}

Root::Root(Arena& arena, Rank rank, ScanThread scan, void* thread, void* pointer, size_t size)
    : Root(arena, rank, [=](ScanState& state) { return scan(state, thread, pointer, size); }) {}

Root::Root(Arena& arena, Rank rank, ScanArea scan, void* base, void* limit)
    : Root(arena, rank, [=](ScanState& state) {
        // Added before the scan, so an area whose scan fails is counted too.
        state.counts.scanned_size +=
            static_cast<size_t>(static_cast<char*>(limit) - static_cast<char*>(base));
        return scan(state, base, limit);
      }) {}

Root::~Root() {
  arena_.roots.remove(this);
}

}  // namespace rip
