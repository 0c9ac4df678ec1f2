// Collections of pools of linked nodes.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>

#include "memory/sweep_pool.h"
#include "memory/trace.h"

namespace rip {
namespace {

// Its links follow it.
struct Node {
  uint32_t count;
  uint32_t number;

  // The links start right behind the header, so a node with two links takes 8 + 2 * 8 = 24 bytes
  // on a 64-bit machine; the sizes that the tests expect rest on this.
  std::span<void*> links() { return {reinterpret_cast<void**>(this + 1), count}; }
  size_t size() const { return sizeof(Node) + count * sizeof(void*); }
};

int failures_to_come = 0;

void* skip_node(void* node) {
  return static_cast<char*>(node) + static_cast<Node*>(node)->size();
}

bool scan_nodes(ScanState& state, void* base, void* limit) {
  // Counts one failure down per scan; the test against zero comes first, so that the count never
  // falls below it.
  if (failures_to_come > 0 && failures_to_come--) return false;
  for (; base < limit; base = skip_node(base)) {
    trace_scan_area(state, static_cast<Node*>(base)->links());
  }
  return true;
}

constexpr ObjectFormat kNodes = {8, scan_nodes, skip_node};

class CollectorTest : public testing::Test {
 protected:
  Node* make(std::vector<void*> links, SweepPool::Kind kind = SweepPool::objects) {
    void* memory = pool.allocate(kind, sizeof(Node) + links.size() * sizeof(void*));
    Node* node = new (memory) Node{uint32_t(links.size()), ++made};
    std::ranges::copy(links, node->links().begin());
    return node;
  }
  size_t in_use() const { return pool.size() - pool.free_size(); }
  size_t left_after_collection() {
    EXPECT_TRUE(mm_collect(pool));
    return in_use();
  }
  // Empties the queue, but for the messages that it answers.
  std::vector<Message*> finalized() {
    // The messages found are the caller's to discard, and until then they keep their objects
    // alive. last_sizes is stale until this has run after a collection.
    std::vector<Message*> found;
    while (Message* message = arena->messages.take()) {
      if (message->kind() == Message::Kind::Finalized) {
        found.push_back(message);
      } else {
        last_sizes = message->sizes();
        arena->messages.discard(message);
      }
    }
    return found;
  }

  // Declared before the pool, which refers to it, so that it is destroyed after the pool.
  std::unique_ptr<Arena> arena = Arena::create(size_t{256} << 20);
  SweepPool pool{*arena, kNodes};
  uint32_t made = 0;
  Message::Sizes last_sizes = {};
};

// What the nodes should hold, kept apart from them.
struct Model {
  struct Entry {
    uint32_t number;
    SweepPool::Kind kind;
    std::vector<void*> links;
  };
  std::map<void*, Entry> nodes;

  // Works through a list that starts with the roots; an address enters reached once, so cycles
  // come to an end. Strings and weak objects are kept but lead no further. In surviving weak
  // objects, links to what was lost become null, while the words of strings stay as they are,
  // since a collection must not touch plain data.
  void keep_only_what_is_reached(std::vector<void*> waiting) {
    std::set<void*> reached;
    while (!waiting.empty()) {
      void* node = waiting.back();
      waiting.pop_back();
      if (!node || !reached.insert(node).second) continue;
      const Entry& entry = nodes.at(node);
      if (entry.kind != SweepPool::objects) continue;
      waiting.insert(waiting.end(), entry.links.begin(), entry.links.end());
    }
    std::erase_if(nodes, [&](const auto& node) { return !reached.contains(node.first); });
    for (auto& [node, entry] : nodes) {
      if (entry.kind != SweepPool::weak_objects) continue;
      std::ranges::replace_if(
          entry.links, [&](void* to) { return !reached.contains(to); }, nullptr);
    }
  }
};

TEST_F(CollectorTest, aChangingGraphLosesJustWhatIsOutOfReach) {
  std::minstd_rand random;
  Model model;
  std::vector<void*> table(40);
  Root root(*arena, Rank::exact, table);
  size_t early_size = 0;
  for (int round = 0; round < 150; ++round) {
    std::vector<void*> all;
    for (auto& node : model.nodes) all.push_back(node.first);
    for (int i = 0; i < 300; ++i) {
      constexpr SweepPool::Kind kKinds[] = {SweepPool::objects, SweepPool::objects,
                                            SweepPool::strings, SweepPool::weak_objects};
      const SweepPool::Kind kind = kKinds[random() % 4];
      std::vector<void*> links(random() % 100 ? random() % 12 : random() % 1500);
      all.push_back(make(links, kind));
      // The insertion fails if the pool hands out the address of a node that the model still
      // holds.
      ASSERT_TRUE(model.nodes.insert({all.back(), {made, kind, links}}).second);
    }
    for (int i = 0; i < 500; ++i) {
      auto* node = static_cast<Node*>(all[random() % all.size()]);
      if (node->count == 0) continue;
      const size_t link = random() % std::min(node->count, 3u);
      node->links()[link] = model.nodes[node].links[link] = all[random() % all.size()];
    }
    for (int i = 0; i < 20; ++i) table[random() % table.size()] = all[random() % all.size()];

    const size_t condemned = pool.size();
    ASSERT_TRUE(mm_collect(pool));
    model.keep_only_what_is_reached(table);
    size_t live = 0;
    for (auto& [address, entry] : model.nodes) {
      auto* node = static_cast<Node*>(address);
      ASSERT_EQ(node->number, entry.number);
      ASSERT_TRUE(std::ranges::equal(node->links(), entry.links));
      live += node->size();
    }
    ASSERT_EQ(in_use(), live);
    finalized();
    ASSERT_EQ(last_sizes.live, live);
    ASSERT_EQ(last_sizes.condemned, condemned);
    if (round < 50) early_size = std::max(early_size, condemned);
    // Garbage that escaped collection, or free space that is not used again, would let the pool
    // grow with the rounds; the largest size of the first 50 sets the measure.
    ASSERT_LE(condemned, 2 * early_size);
  }
  std::ranges::fill(table, nullptr);
  ASSERT_TRUE(mm_collect(pool));
  EXPECT_EQ(pool.size(), 0u);
}

// Five of the six pairs are held, each through another kind of root. A pair takes 16 + 8 = 24
// bytes; the sixth is lost, and the weak root over held sees its word become null.
TEST_F(CollectorTest, everyKindOfRootKeepsWhatItRefersTo) {
  void* held[6];
  for (void*& node : held) node = make({make({})});
  Root function(*arena, Rank::exact, [&](ScanState& state) {
    trace_fix(state, held[0]);
    return true;
  });
  Root table(*arena, Rank::late, std::span(held + 1, 1));
  // With the mask 1, a word whose low bit is set is no reference, so this root does not keep
  // held[5].
  void* tagged[] = {held[2], static_cast<char*>(held[5]) + 1};
  Root masked(*arena, Rank::exact, tagged, 1);
  auto scan_stack = [](ScanState& state, void*, void* stack, size_t words) {
    trace_scan_area(state, {static_cast<void**>(stack), words});
    return true;
  };
  Root thread(*arena, Rank::ambiguous, scan_stack, nullptr, held + 3, 1);
  // Laid out as a node with one link, so that scan_nodes gets from the start to the limit in a
  // single step of 16 bytes.
  struct {
    Node head;
    void* link;
  } outside = {{1, 0}, held[4]};
  Root area(*arena, Rank::exact, scan_nodes, &outside, &outside + 1);
  Root weak(*arena, Rank::weak, held);
  EXPECT_EQ(left_after_collection(), 5 * 24u);
  EXPECT_EQ(std::ranges::find(held, nullptr), held + 5);
}

TEST_F(CollectorTest, anAmbiguousWordKeepsOnlyAnObjectThatItPointsAt) {
  for (SweepPool::Kind kind : {SweepPool::objects, SweepPool::strings}) {
    Node* kept = make({nullptr}, kind);
    char* dead = reinterpret_cast<char*>(make({kept, kept, kept}, kind));
    // Besides the start of kept, these words point into dead, at its end (8 + 3 * 8 = 32) and out
    // of the arena. Just the exact start keeps an object, which leaves this node of 48 bytes and
    // kept with 16.
    void* word = make({kept, dead + 1, dead + 16, dead + 32, &kind}, SweepPool::ambiguous_objects);
    Root root(*arena, Rank::exact, std::span(&word, 1));
    EXPECT_EQ(left_after_collection(), 48u + 16u);
  }
}

TEST_F(CollectorTest, anotherPoolHoldsObjectsAndIsLeftAlone) {
  SweepPool other(*arena, kNodes);
  Node* strong = new (other.allocate(SweepPool::objects, 16)) Node{1, 0};
  Node* weak = new (other.allocate(SweepPool::weak_objects, 24)) Node{2, 0};
  void* late = weak->links()[0] = make({});
  strong->links()[0] = make({});
  weak->links()[1] = make({});
  Root root(*arena, Rank::late, std::span(&late, 1));
  // late and the node behind strong survive, 8 bytes each. The third is known to a weak object
  // alone, so its link is cleared, although the pool of that weak object is not being collected.
  EXPECT_EQ(left_after_collection(), 16u);
  EXPECT_EQ(weak->links()[0], late);
  EXPECT_EQ(weak->links()[1], nullptr);
  finalized();
  EXPECT_EQ(last_sizes.not_condemned, other.size());
}

TEST_F(CollectorTest, guardedObjectsArePostedOnceAndLiveUntilTheyAreDiscarded) {
  Node* first = make({nullptr});
  Node* second = make({first, make({})});
  first->links()[0] = second;
  ASSERT_TRUE(arena->messages.guard(first) && arena->messages.guard(second));
  void* held = first;
  Root root(*arena, Rank::exact, std::span(&held, 1));
  EXPECT_EQ(left_after_collection(), 48u);
  EXPECT_TRUE(finalized().empty());

  held = nullptr;
  // The cycle and the empty node, 16 + 24 + 8 bytes, now live through the messages. Taking a
  // message off the queue does not end that; discarding it does.
  EXPECT_EQ(left_after_collection(), 48u);
  const std::vector<Message*> messages = finalized();
  ASSERT_EQ(messages.size(), 2u);
  EXPECT_EQ(messages[1]->finalized(), second);
  EXPECT_DEATH(messages[0]->sizes(), "only TraceEnd has sizes");
  EXPECT_EQ(left_after_collection(), 48u);
  for (Message* message : messages) arena->messages.discard(message);
  EXPECT_EQ(left_after_collection(), 0u);
  EXPECT_TRUE(finalized().empty());
}

TEST_F(CollectorTest, aScanMayFailOnceAndTwoFailuresFreeNothing) {
  void* held = make({make({})});
  make({});
  Root root(*arena, Rank::exact, std::span(&held, 1));
  // One failure is made good by another try, a second makes the collection fail with nothing
  // freed: 24 + 8 bytes, and 8 more from the node made afterwards, are in use. The last collection
  // shows that a failed one leaves the arena usable.
  failures_to_come = 2;
  EXPECT_FALSE(mm_collect(pool));
  make({});
  EXPECT_EQ(in_use(), 40u);
  failures_to_come = 1;
  EXPECT_EQ(left_after_collection(), 24u);
}

TEST_F(CollectorTest, aTraceStepByStep) {
  void* held = make({make({})});
  void* read_later = make({});
  make({nullptr});
  Root root(*arena, Rank::exact, std::span(&held, 1));
  std::unique_ptr<Trace> trace = trace_create(*arena);
  EXPECT_FALSE(trace_create(*arena));
  EXPECT_FALSE(mm_collect(pool));
  ASSERT_TRUE(trace_add_white(*trace, *arena->segment_of(held)) && trace_start(*trace, 0.5, 0));
  // One character stands for 8 bytes, in order of address: the child of held, held itself with +
  // at its start since the root scan has reached it, read_later, and 16 bytes of garbage.
  EXPECT_NE(pool.description().find("\n  -+----  "), std::string::npos);
  EXPECT_EQ(trace->rate, 2049u);
  // No root knows read_later; without this call the running trace would reclaim it, and
  // reclaimed_size would be 24 instead of 16.
  trace_scan_single_reference(*trace, Rank::exact, read_later);
  ASSERT_TRUE(trace_finish(*trace));
  EXPECT_NE(pool.description().find("\n  ....    "), std::string::npos);
  EXPECT_EQ(trace->reclaimed_size, 16u);
  EXPECT_EQ(trace->root_scans.counts.preserved_objects, 1u);
  EXPECT_EQ(trace->segment_scans.counts.scanned_size, 32u);
}

// Marking that recursed along the links would need 200000 nested calls here.
TEST_F(CollectorTest, aLongChainNeedsNoStack) {
  void* head = nullptr;
  for (int i = 0; i < 200000; ++i) head = make({head});
  Root root(*arena, Rank::exact, std::span(&head, 1));
  EXPECT_EQ(pool.benefit(), 1.0);
  EXPECT_EQ(left_after_collection(), 200000 * 16u);
}

TEST_F(CollectorTest, zonesWrapAndLocationsAge) {
  auto zones = [&](uintptr_t first, uintptr_t count) {
    auto at = [&](uintptr_t zone) { return reinterpret_cast<char*>(zone << arena->zone_shift()); };
    return zone_set_of_segment(*arena, {at(first), at(first + count), nullptr});
  };
  // Zones count modulo 32: 62 to 65 become 30, 31, 0 and 1. In the next line, 5 to 35 leave out
  // zone 4 alone.
  EXPECT_EQ(zones(62, 4), 0xC0000003);
  EXPECT_EQ(zones(5, 31), ~ZoneSet{0x10});
  EXPECT_EQ(zones(5, 40), kAllZones);

  LocationHistory history;
  for (ZoneSet moved = 1; moved <= 32; moved *= 2) history.age(moved);
  EXPECT_EQ(history.moved_since(6), 0u);
  // After six moves, those since time 4 are the fifth and sixth, 16 + 32. For time 1 the first
  // move is counted too, 63 rather than 62, so an old time may be given more zones than have moved
  // since.
  EXPECT_EQ(history.moved_since(4), 48u);
  EXPECT_EQ(history.moved_since(1), 63u);
}

}  // namespace
}  // namespace rip
