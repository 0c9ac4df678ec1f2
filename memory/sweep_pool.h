// A pool whose objects are freed by the collector, where they lie: mark and sweep. Until a segment
// is condemned for the first time it costs nothing but its frontier.
#pragma once

#include <array>

#include "memory/arena.h"
#include "memory/mm.h"

namespace rip {

class Description;

// How the collector finds its way through objects.
struct ObjectFormat {
  size_t alignment;  // the grain: a power of two from 8 to a page
  ScanArea scan;
  void* (*skip)(void* object);  // the address behind it
};

class SweepPool : public Pool {
 public:
  // By the references that they hold; never in one segment.
  enum Kind { objects, strings, ambiguous_objects, weak_objects, kKinds };

  SweepPool(Arena& arena, const ObjectFormat& format);
  ~SweepPool() override;

  // Null when the arena has no more. The format must be able to read the object by the next trace.
  void* allocate(Kind kind, size_t size);

  size_t size() const { return size_; }
  virtual size_t free_size() const;
  std::string description() const override;

  bool collected() const override { return true; }
  double benefit() override;
  bool act() override;
  void flip() override;
  bool whiten(Trace& trace, Segment& segment) override;
  void grey(Trace& trace, Segment& segment) override;
  void blacken(Segment& segment) override;
  bool scan(ScanState& state, Segment& segment) override;
  void fix(ScanState& state, Segment& segment, void*& reference) override;
  void reclaim(Trace& trace, Segment& segment) override;

 protected:
  // Segments of one kind that allocation chooses from.
  struct Shelf {
    SegmentList segments;
    size_t most_free = 0;  // none of them has more room than this in one piece
  };
  // Where allocation of one kind goes on.
  struct Attached {
    VmPoint* point;
    Segment* segment = nullptr;
  };

  virtual Shelf& current_shelf(Kind kind) { return shelves_[kind]; }
  virtual Shelf& shelf_of(const Segment& segment) { return shelves_[kind_of(segment)]; }
  virtual Segment* new_segment(Kind kind, size_t size);
  // Whether a collection of this pool has to condemn the other too.
  virtual bool condemns(const Pool& other) const { return &other == this; }

  static Kind kind_of(const Segment& segment);
  size_t grain_of(const Segment& segment, const void* address) const {
    return static_cast<size_t>(static_cast<const char*>(address) - segment.base) >> grain_shift_;
  }
  // Leaves the rest of the attached range to whoever finds it large enough.
  void detach(Kind kind);
  void free_segments(Shelf& shelf);
  size_t free_in(const Shelf& shelf) const;
  // False when the reference is no reason to keep anything that is white.
  bool reaches_white(ScanState& state, Segment& segment, void*& reference) const;
  void make_grey(ScanState& state, Segment& segment, size_t grain) const;

  void describe_group(Description& out, const Segment& segment) const;
  static const char* const kLegend;

  ObjectFormat format_;
  int grain_shift_;
  std::array<Attached, kKinds> attached_;

 private:
  char* address_of(const Segment& segment, size_t grain) const {
    return segment.base + (grain << grain_shift_);
  }
  size_t grain_behind(const Segment& segment, size_t grain) const;  // the object that begins there
  size_t room(const Segment& segment) const;
  bool is_allocated(const Segment& segment, size_t grain) const;
  bool attach(Kind kind, Segment& segment, size_t size);
  bool segment_with_room(Kind kind, size_t size);
  void free_segment(Shelf& shelf, Segment& segment);
  bool make_group(Segment& segment);
  template <typename Function>
  bool for_objects(const Segment& segment, Function each) const;
  void forget_inner_greys(Segment& segment) const;
  char map_sign(const Segment& segment, size_t grain) const;

  std::array<VmPoint, kKinds> points_;
  std::array<Shelf, kKinds> shelves_;
  size_t size_ = 0;
  size_t last_reclaimed_ = 0;  // the size after a collection last gave a segment back
};

}  // namespace rip
