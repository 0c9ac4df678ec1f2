// What every pool is to its arena and to the collector.
#pragma once

#include <string>

#include "memory/segment.h"

namespace rip {

class Arena;
struct ScanState;
struct Trace;

// The collector's calls end the program unless a class has them: it never makes them for a segment
// that holds no references and has not been condemned.
class Pool {
 public:
  virtual ~Pool();
  Pool(const Pool&) = delete;
  Pool& operator=(const Pool&) = delete;

  Arena& arena() const { return arena_; }
  virtual std::string description() const;

  // Whether what it holds is freed by the collector, and whether that moves it.
  virtual bool collected() const { return false; }
  virtual bool moves() const { return false; }
  // How much it would help to collect it now, from 0 to 1.
  virtual double benefit() { return 0; }
  // Collects it. False when that failed; nothing has been freed then.
  [[nodiscard]] virtual bool act();

  // A trace begins: what has been set aside for allocation is taken back.
  virtual void flip() {}
  // Condemns all objects of the segment. False when there is no memory for that.
  [[nodiscard]] virtual bool whiten(Trace& trace, Segment& segment);
  // The segment may refer to condemned objects.
  virtual void grey(Trace& trace, Segment& segment);
  // It was grey, and turns out not to.
  virtual void blacken(Segment& segment);
  // Fixes the references in its grey objects, or in all when it is not condemned.
  [[nodiscard]] virtual bool scan(ScanState& state, Segment& segment);
  // A reference into a condemned segment has been found.
  virtual void fix(ScanState& state, Segment& segment, void*& reference);
  // Frees the objects that are still white.
  virtual void reclaim(Trace& trace, Segment& segment);

  Links<Pool> in_arena;

 protected:
  explicit Pool(Arena& arena);

  Arena& arena_;
};

}  // namespace rip
