// The pool that can do nothing.
#include "memory/pool.h"

#include "memory/arena.h"
#include "memory/footing.h"

namespace rip {

namespace {

// Keeps a pool on its arena's list while it lives, and ends the program when act, scan or the like
// is called without an override.
constexpr const char* kUnreachable = "unreachable statement";

}  // namespace

Pool::Pool(Arena& arena) : arena_(arena) {
  // Until the derived constructor begins, virtual calls made through the list reach these
  // defaults.
  arena_.pools.add_last(this);
}

Pool::~Pool() {
  arena_.pools.remove(this);
}

std::string Pool::description() const {
  return "  No class-specific description available.\n";
}

bool Pool::act() {
  // No value is returned after this, so memory_fault must not come back.
  memory_fault(kUnreachable);
}
bool Pool::whiten(Trace&, Segment&) {
  memory_fault(kUnreachable);
}
void Pool::grey(Trace&, Segment&) {
  memory_fault(kUnreachable);
}
void Pool::blacken(Segment&) {
  memory_fault(kUnreachable);
}
bool Pool::scan(ScanState&, Segment&) {
  memory_fault(kUnreachable);
}
void Pool::fix(ScanState&, Segment&, void*&) {
  memory_fault(kUnreachable);
}
void Pool::reclaim(Trace&, Segment&) {
  memory_fault(kUnreachable);
}

}  // namespace rip
