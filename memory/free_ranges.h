// A set of free address ranges. Neighbours grow together as they are added; the lowest and the
// highest range that fits are found in logarithmic time.
#pragma once

#include <cstddef>

#include "memory/control_memory.h"

namespace rip {

struct AddressRange {
  char* base = nullptr;
  char* limit = nullptr;

  size_t size() const { return static_cast<size_t>(limit - base); }
  explicit operator bool() const { return base != limit; }
};

// One free range: a node of a tree ordered by address.
struct FreeRange {
  char* base;
  char* limit;
  size_t largest;  // size of the largest range in this subtree, this one included
  FreeRange* left;
  FreeRange* right;
  FreeRange* parent;

  size_t size() const { return static_cast<size_t>(limit - base); }
};

// Where the sets of one arena take their nodes from.
class FreeRangeNodes {
 public:
  explicit FreeRangeNodes(ControlMemory& memory) : memory_(memory) {}

  FreeRange* take();  // null when the system itself has no memory left
  // Takes back a node with all that hangs below it, which is taken apart when it is used again.
  void give_back(FreeRange* tree);

 private:
  ControlMemory& memory_;
  FreeRange* free_ = nullptr;  // chained by `parent`
};

class FreeRanges {
 public:
  explicit FreeRanges(FreeRangeNodes& nodes) : nodes_(nodes) {}
  ~FreeRanges() { clear(); }
  FreeRanges(const FreeRanges&) = delete;
  FreeRanges& operator=(const FreeRanges&) = delete;

  // Adds a range and answers the whole free range that it is now part of. Memory that is free
  // already ends the program. When no node can be had the range is lost and the answer is empty.
  AddressRange insert(char* base, char* limit);
  // Removes part of a single free range.
  void remove(char* base, char* limit);

  // Cuts `size` bytes out of the lowest or the highest range that has them, at its low or its high
  // end. Null when none has.
  char* take_lowest(size_t size, bool from_high_end);
  char* take_highest(size_t size);

  // The first range that ends above `address`; empty when there is none.
  AddressRange at_or_after(const char* address) const;

  size_t total() const { return total_; }
  size_t lost() const { return lost_; }
  void clear();

 private:
  void replace(const FreeRange* old, FreeRange* node);
  void rotate_up(FreeRange* node);
  void link(FreeRange* node, FreeRange* parent);
  void unlink(FreeRange* node);
  char* cut(FreeRange* node, size_t size, bool from_high_end);

  FreeRangeNodes& nodes_;
  FreeRange* root_ = nullptr;
  size_t total_ = 0;
  size_t lost_ = 0;  // free bytes that no node describes
};

}  // namespace rip
