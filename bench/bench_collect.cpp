// What a collection costs for each object: the same, however many there are and however they lie.
#include <cstdlib>
#include <random>
#include <string>

#include "bench/bench.h"
#include "memory/sweep_pool.h"
#include "memory/trace.h"

namespace rip {
namespace {

// Times whole collections of a pool of two-pointer links, which hang as a chain from one exact
// root. The chain is collected alone, then with garbage made before each collection, then with
// random cross links. Results are divided by the number of live links, so the two sizes can be
// compared.
struct Link {
  void* next;
  void* other;
};

constexpr ObjectFormat kLinks = {
    sizeof(Link),
    [](ScanState& state, void* base, void* limit) {
      trace_scan_area(state, {static_cast<void**>(base), static_cast<void**>(limit)});
      return true;
    },
    [](void* link) -> void* { return static_cast<Link*>(link) + 1; }};

void measure(size_t count) {
  std::unique_ptr<Arena> arena = Arena::create(size_t{1} << 30);
  SweepPool pool(*arena, kLinks);
  auto make = [&](void* next) {
    return new (pool.allocate(SweepPool::objects, sizeof(Link))) Link{next, nullptr};
  };
  auto collect = [&] {
    if (!mm_collect(pool)) std::abort();
    // Messages would otherwise pile up from run to run.
    arena->messages.discard(arena->messages.take());
  };
  auto row = [&](const char* what) { return std::to_string(count) + " links, " + what; };

  void* head = nullptr;
  Root root(*arena, Rank::exact, std::span(&head, 1));
  std::vector<Link*> links;
  for (size_t i = 0; i < count; ++i) {
    head = links.emplace_back(make(head));
    // Nothing points to this link, so dead ones are made in between the live ones.
    make(nullptr);
  }
  collect();
  bench(row("a chain").c_str(), count, collect);
  bench(row("and as many made between them").c_str(), count, [&] {
    for (size_t i = 0; i < count; ++i) make(nullptr);
    collect();
  });
  std::minstd_rand random;
  for (Link* link : links) link->other = links[random() % count];
  bench(row("crossed at random").c_str(), count, collect);
}

}  // namespace
}  // namespace rip

int main() {
  rip::measure(100000);
  rip::measure(1000000);
}
