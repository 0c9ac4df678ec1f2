// Run lines as plug-ins get them. Each stays in place until its plug-in is done with it, which may
// be long after the call that has handed it over.
#pragma once

#include <deque>

#include "core/render/run_lines.h"

namespace rip {

class HeldRunLines {
 public:
  // Answers the first block of the copy.
  const RunBlock* add(const RunChain& line);
  void take_back();  // the last one, which the plug-in has refused
  // Where it reports how many lines it is still at work on.
  void keep_newest(size_t lines);
  // Whether the band memory is taken up by lines that it has not released.
  bool is_full();

 private:
  void drop_oldest();

  std::deque<RunBlock> blocks_;
  std::deque<size_t> lines_;  // how many of them each has
};

}  // namespace rip
