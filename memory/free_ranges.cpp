// The splay tree behind a set of free ranges. Each node knows the largest range below it, so that a
// search never enters a subtree in vain.
#include "memory/free_ranges.h"

#include <algorithm>

#include "memory/fault.h"

namespace rip {

// ---------------------------------------------------------------- nodes

FreeRange* FreeRangeNodes::take() {
  if (!free_) return static_cast<FreeRange*>(memory_.take(sizeof(FreeRange)));
  FreeRange* node = free_;
  free_ = node->parent;
  if (node->left) give_back(node->left);
  if (node->right) give_back(node->right);
  return node;
}

void FreeRangeNodes::give_back(FreeRange* tree) {
  tree->parent = free_;
  free_ = tree;
}

// ---------------------------------------------------------------- the tree

namespace {

size_t largest_in(const FreeRange* tree) {
  return tree ? tree->largest : 0;
}

void refresh(FreeRange* node) {
  node->largest = std::max({node->size(), largest_in(node->left), largest_in(node->right)});
}

}  // namespace

void FreeRanges::rotate_up(FreeRange* node) {
  FreeRange* parent = node->parent;
  FreeRange* above = parent->parent;
  FreeRange*& inner = parent->left == node ? node->right : node->left;
  (parent->left == node ? parent->left : parent->right) = inner;
  if (inner) inner->parent = parent;
  inner = parent;
  parent->parent = node;
  node->parent = above;
  if (above) (above->left == parent ? above->left : above->right) = node;
  refresh(parent);
}

// Brings a node to the root. Whatever stood above it has its `largest` put right on the way.
void FreeRanges::splay(FreeRange* node) {
  while (FreeRange* parent = node->parent) {
    FreeRange* above = parent->parent;
    if (above) rotate_up((above->left == parent) == (parent->left == node) ? parent : node);
    rotate_up(node);
  }
  refresh(node);
  root_ = node;
}

void FreeRanges::unlink_root() {
  FreeRange* node = root_;
  FreeRange* left = node->left;
  FreeRange* right = node->right;
  root_ = left ? left : right;
  if (root_) root_->parent = nullptr;
  if (left && right) {
    FreeRange* highest = left;
    while (highest->right) highest = highest->right;
    splay(highest);
    highest->right = right;
    right->parent = highest;
    refresh(highest);
  }
  node->left = node->right = nullptr;
  nodes_.give_back(node);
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
  FreeRange* node = joins_below ? below : above;
  if (joins_below || joins_above) {
    // Bringing up where the search ended is what keeps later searches short.
    splay(deepest);
    if (joins_below && joins_above) {
      limit = above->limit;
      splay(above);
      unlink_root();
    }
    (joins_below ? node->limit : node->base) = joins_below ? limit : base;
  } else {
    node = nodes_.take();
    if (!node) {
      lost_ += size;
      return {};
    }
    // Where the search ended there is room for a child on this side.
    *node = {base, limit, 0, nullptr, nullptr, deepest};
    if (deepest) (base < deepest->base ? deepest->left : deepest->right) = node;
  }
  total_ += size;
  splay(node);
  return {node->base, node->limit};
}

void FreeRanges::remove(char* base, char* limit) {
  FreeRange* node = root_;
  while (node && !(base >= node->base && base < node->limit)) {
    node = base < node->base ? node->left : node->right;
  }
  if (!node || limit > node->limit) memory_fault("memory is taken that is not free");
  splay(node);
  const AddressRange whole = {node->base, node->limit};
  total_ -= whole.size();
  unlink_root();
  if (whole.base != base) insert(whole.base, base);
  if (limit != whole.limit) insert(limit, whole.limit);
}

// Takes bytes off one end of the root.
char* FreeRanges::cut_root(size_t size, bool from_high_end) {
  FreeRange* node = root_;
  char* block = from_high_end ? node->limit - size : node->base;
  total_ -= size;
  if (size == node->size()) {
    unlink_root();
    return block;
  }
  if (from_high_end) {
    node->limit -= size;
  } else {
    node->base += size;
  }
  refresh(node);
  return block;
}

char* FreeRanges::take_lowest(size_t size, bool from_high_end) {
  FreeRange* node = root_;
  if (largest_in(node) < size) return nullptr;
  for (;;) {
    if (largest_in(node->left) >= size) {
      node = node->left;
    } else if (node->size() >= size) {
      break;
    } else {
      node = node->right;
    }
  }
  if (node != root_) splay(node);
  return cut_root(size, from_high_end);
}

char* FreeRanges::take_highest(size_t size) {
  FreeRange* node = root_;
  if (largest_in(node) < size) return nullptr;
  for (;;) {
    if (largest_in(node->right) >= size) {
      node = node->right;
    } else if (node->size() >= size) {
      break;
    } else {
      node = node->left;
    }
  }
  if (node != root_) splay(node);
  return cut_root(size, true);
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
  if (root_) nodes_.give_back(root_);
  root_ = nullptr;
  total_ = 0;
  lost_ = 0;
}

}  // namespace rip
