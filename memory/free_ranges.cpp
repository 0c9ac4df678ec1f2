// The tree behind a set of free ranges. Each node knows the largest range below it, so that a
// search never enters a subtree in vain.
#include "memory/free_ranges.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "memory/footing.h"

namespace rip {

void RangeObserver::tell(AddressRange before, AddressRange after) {
  const bool counted = before && before.size() >= minimum_;
  const bool counts = after && after.size() >= minimum_;
  if (counted && counts) {
    changed(after.size() > before.size() ? Change::grown : Change::shrunk, before, after);
  } else if (counted || counts) {
    changed(counts ? Change::added : Change::gone, before, after);
  }
}

namespace {

size_t largest_in(const FreeRange* tree) {
  return tree ? tree->largest : 0;
}

size_t largest_below(const FreeRange* node) {
  return std::max(node->size(), std::max(largest_in(node->left), largest_in(node->right)));
}

// A fixed random number for each node. The one with the greater number stands above the other,
// which keeps the tree about as flat as chance would make it, whatever the order of use.
uint64_t rank(const FreeRange* node) {
  uint64_t bits = reinterpret_cast<uintptr_t>(node);
  bits = (bits ^ (bits >> 33)) * 0xFF51AFD7ED558CCD;
  return (bits ^ (bits >> 33)) * 0xC4CEB9FE1A85EC53;
}

// Puts `largest` right in a node that has changed and in those above it that this concerns.
void refresh_upwards(FreeRange* node) {
  while (node) {
    const size_t largest = largest_below(node);
    if (largest == node->largest) return;
    node->largest = largest;
    node = node->parent;
  }
}

// The range nearest to one end that has room.
FreeRange* find_fit(FreeRange* node, size_t size, FreeRange* FreeRange::*near,
                    FreeRange* FreeRange::*far) {
  if (largest_in(node) < size) return nullptr;
  for (;;) {
    if (largest_in(node->*near) >= size) {
      node = node->*near;
    } else if (node->size() >= size) {
      return node;
    } else {
      node = node->*far;
    }
  }
}

}  // namespace

// Puts `node`, which may be null, where `old` hangs.
void FreeRanges::replace(const FreeRange* old, FreeRange* node) {
  FreeRange* parent = old->parent;
  (!parent ? root_ : parent->left == old ? parent->left : parent->right) = node;
  if (node) node->parent = parent;
}

// Swaps a node with its parent, whose `largest` is put right.
void FreeRanges::rotate_up(FreeRange* node) {
  FreeRange* parent = node->parent;
  replace(parent, node);
  const bool was_left = parent->left == node;
  FreeRange*& inner = was_left ? node->right : node->left;
  (was_left ? parent->left : parent->right) = inner;
  if (inner) inner->parent = parent;
  inner = parent;
  parent->parent = node;
  parent->largest = largest_below(parent);
}

void FreeRanges::link(FreeRange* node, FreeRange* parent) {
  (!parent ? root_ : node->base < parent->base ? parent->left : parent->right) = node;
  while (node->parent && rank(node) > rank(node->parent)) rotate_up(node);
  node->largest = largest_below(node);
  refresh_upwards(node->parent);
}

void FreeRanges::unlink(FreeRange* node) {
  FreeRange* top = node->parent;
  while (node->left && node->right) {
    rotate_up(rank(node->left) > rank(node->right) ? node->left : node->right);
  }
  replace(node, node->left ? node->left : node->right);
  FreeRange* above = node->parent;
  for (; above != top; above = above->parent) above->largest = largest_below(above);
  refresh_upwards(top);
  if (observer_) observer_->tell(node->range(), {});
  nodes_.free(node);
}

// For another range that lies between the same neighbours.
inline void FreeRanges::change(FreeRange* node, AddressRange range) {
  if (observer_) observer_->tell(node->range(), range);
  node->base = range.base;
  node->limit = range.limit;
  refresh_upwards(node);
}

AddressRange FreeRanges::insert(char* base, char* limit) {
  FreeRange* below = nullptr;
  FreeRange* above = nullptr;
  FreeRange* deepest = nullptr;
  for (FreeRange* node = root_; node;) {
    deepest = node;
    if (base < node->base) {
      above = node;
      node = node->left;
    } else {
      below = node;
      node = node->right;
    }
  }
  if ((below && below->limit > base) || (above && above->base < limit)) {
    memory_fault("memory is freed that is free already");
  }
  const size_t size = static_cast<size_t>(limit - base);
  const bool joins_below = below && below->limit == base;
  const bool joins_above = above && above->base == limit;
  total_ += size;
  if (joins_below || joins_above) {
    const AddressRange whole = {joins_below ? below->base : base,
                                joins_above ? above->limit : limit};
    FreeRange* grows = joins_below ? below : above;
    if (joins_below && joins_above) {
      if (above->size() > below->size()) grows = above;
      unlink(grows == above ? below : above);
    }
    change(grows, whole);
    return whole;
  }
  auto* node = static_cast<FreeRange*>(nodes_.allocate());
  if (!node) {
    total_ -= size;
    lost_ += size;
    return {};
  }
  *node = {base, limit, size, nullptr, nullptr, deepest};
  link(node, deepest);
  if (observer_) observer_->tell({}, node->range());
  return {base, limit};
}

void FreeRanges::remove(char* base, char* limit) {
  FreeRange* node = root_;
  while (node && !(base >= node->base && base < node->limit)) {
    node = base < node->base ? node->left : node->right;
  }
  if (!node || limit > node->limit) memory_fault("memory is taken that is not free");
  cut_in_general(node, base, static_cast<size_t>(limit - base));
}

// The node keeps the larger of the two parts that are left.
[[gnu::noinline]] char* FreeRanges::cut_in_general(FreeRange* node, char* block, size_t size) {
  AddressRange stays = {node->base, block}, other = {block + size, node->limit};
  if (other.size() > stays.size()) std::swap(stays, other);
  total_ -= node->size() - stays.size();
  stays ? change(node, stays) : unlink(node);
  if (other) insert(other.base, other.limit);
  return block;
}

// Takes bytes off one end of a range.
[[gnu::always_inline]] inline char* FreeRanges::cut(FreeRange* node, size_t size,
                                                    bool from_high_end) {
  char* block = from_high_end ? node->limit - size : node->base;
  if (size == node->size() || observer_) return cut_in_general(node, block, size);
  total_ -= size;
  (from_high_end ? node->limit : node->base) = from_high_end ? block : block + size;
  refresh_upwards(node);
  return block;
}

char* FreeRanges::take_lowest(size_t size, bool from_high_end) {
  FreeRange* node = find_fit(root_, size, &FreeRange::left, &FreeRange::right);
  return node ? cut(node, size, from_high_end) : nullptr;
}

char* FreeRanges::take_highest(size_t size, bool from_high_end) {
  FreeRange* node = find_fit(root_, size, &FreeRange::right, &FreeRange::left);
  return node ? cut(node, size, from_high_end) : nullptr;
}

AddressRange FreeRanges::find_lowest(size_t size) const {
  const FreeRange* node =
      find_fit(root_, std::max(size, size_t{1}), &FreeRange::left, &FreeRange::right);
  return node ? node->range() : AddressRange{};
}

AddressRange FreeRanges::find_largest() const {
  return find_lowest(largest_in(root_));
}

AddressRange FreeRanges::at_or_after(const char* address) const {
  const FreeRange* found = nullptr;
  for (const FreeRange* node = root_; node;) {
    if (node->limit > address) {
      found = node;
      node = node->left;
    } else {
      node = node->right;
    }
  }
  return found ? AddressRange{found->base, found->limit} : AddressRange{};
}

void FreeRanges::clear() {
  // Leaf by leaf, without putting right what is about to go.
  for (FreeRange* node = root_; node;) {
    if (FreeRange*& child = node->left ? node->left : node->right) {
      node = std::exchange(child, nullptr);
      continue;
    }
    if (observer_) observer_->tell(node->range(), {});
    nodes_.free(std::exchange(node, node->parent));
  }
  root_ = nullptr;
  total_ = 0;
  lost_ = 0;
}

}  // namespace rip
