// Making and freeing lists of members.
#include "core/dl/member_collector.h"

#include <utility>

#include "core/dl/objects.h"

namespace rip {

namespace {

// Gathers display-list objects in lists of growing blocks, and keeps track of which collector
// receives them. Collectors form a stack through `outer_`, with `newest` on top, so they must go
// in the reverse order of their making. What `take` hands out belongs to the caller; the
// destructor frees the rest with its objects.
MemberCollector* newest;

size_t block_size(uint32_t capacity) {
  return sizeof(dl_member_block) + capacity * sizeof(dl_member);
}

// Most lists are short, and a few have millions of members.
bool add_block(dl_member_list& list, const pixel_box& bounds) {
  constexpr uint32_t kMostInBlock = 64;
  // Capacities run 2, 4, 8 and so on up to 64, and stay there.
  const uint32_t capacity = list.last ? std::min(2 * list.last->capacity, kMostInBlock) : 2;
  void* memory = mm_alloc(mm_pool_dl, block_size(capacity));
  if (!memory) return false;
  auto* block = new (memory) dl_member_block{nullptr, bounds, 0, capacity};
  (list.last ? list.last->next : list.first) = block;
  list.last = block;
  return true;
}

}  // namespace

MemberCollector::MemberCollector(Blends blends)
    : outer_(std::exchange(newest, this)), blends_(blends) {}

MemberCollector::~MemberCollector() {
  newest = outer_;
  dl_members_free(list_);
}

MemberCollector* MemberCollector::current() {
  return newest;
}

bool dl_members_add(dl_member_list& list, dl_object* object, const pixel_box& bounds) {
  if ((!list.last || list.last->count == list.last->capacity) && !add_block(list, bounds)) {
    return false;
  }
  dl_member_block& block = *list.last;
  // Raised first, because members() spans `count` entries and back() must be the new one.
  ++block.count;
  block.members().back() = {object, bounds};
  block.bounds = unite(block.bounds, bounds);
  list.bounds = unite(list.bounds, bounds);
  return true;
}

bool MemberCollector::add(dl_object* object, const pixel_box& bounds) {
  if (!dl_members_add(list_, object, bounds)) return false;
  dl_announce_levels(*object);
  return true;
}

dl_member_list MemberCollector::take() {
  return std::exchange(list_, {});
}

void dl_members_free(dl_member_list& list) {
  // The list is emptied before anything is freed, so it can be used again afterwards.
  for (dl_member_block* block = std::exchange(list, {}).first; block;) {
    for (dl_member& member : block->members()) dl_object_free(member.object);
    dl_member_block* done = std::exchange(block, block->next);
    mm_free(mm_pool_dl, done, block_size(done->capacity));
  }
}

}  // namespace rip
