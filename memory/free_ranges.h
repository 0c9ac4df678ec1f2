// A set of free address ranges. Neighbours grow together as they are added; the lowest and the
// highest range that fits are found in logarithmic time.
#pragma once

#include <cstddef>

#include "memory/unit_pool.h"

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

  AddressRange range() const { return {base, limit}; }
  size_t size() const { return static_cast<size_t>(limit - base); }
};

// Is told what becomes of the ranges of at least a certain size. It must leave the set alone.
class RangeObserver {
 public:
  enum class Change { added, grown, shrunk, gone };

  explicit RangeObserver(size_t minimum) : minimum_(minimum) {}
  // Empty stands for no range.
  void tell(AddressRange before, AddressRange after);

 protected:
  ~RangeObserver() = default;
  virtual void changed(Change change, AddressRange before, AddressRange after) = 0;

 private:
  size_t minimum_;
};

class FreeRanges {
 public:
  explicit FreeRanges(UnitPool& nodes, RangeObserver* observer = nullptr)
      : nodes_(nodes), observer_(observer) {}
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
  char* take_highest(size_t size, bool from_high_end);
  // The lowest that has them, and the lowest of the largest, whole and left where they are.
  AddressRange find_lowest(size_t size) const;
  AddressRange find_largest() const;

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
  void change(FreeRange* node, AddressRange range);
  char* cut_in_general(FreeRange* node, char* block, size_t size);
  char* cut(FreeRange* node, size_t size, bool from_high_end);

  UnitPool& nodes_;
  RangeObserver* observer_;
  FreeRange* root_ = nullptr;
  size_t total_ = 0;
  size_t lost_ = 0;  // free bytes that no node describes
};

}  // namespace rip
