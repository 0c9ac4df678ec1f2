// Blocks come at one end and go at the other, so none ever moves.
#include "core/pagedev/buffers/held_run_lines.h"

#include <algorithm>

#include "core/boot_settings.h"

namespace rip {

// Copies run lines block by block into one queue, while a second one counts the blocks of each
// line, so that whole lines can be removed at either end. Both queues must change together. A
// deque leaves its other elements in place then, and the links between blocks and the pointers
// that add() has answered rely on that.
const RunBlock* HeldRunLines::add(const RunChain& line) {
  const size_t first = blocks_.size();
  line.for_blocks([&](uint32_t, std::span<const uint32_t> record) {
    RunBlock* before = blocks_.size() > first ? &blocks_.back() : nullptr;
    RunBlock& block = blocks_.emplace_back();
    if (before) before->next = &block;
    block.header = record[0];
    std::ranges::copy(record.subspan(1), block.words);
    return true;
  });
  lines_.push_back(blocks_.size() - first);
  return &blocks_[first];
}

void HeldRunLines::take_back() {
  blocks_.resize(blocks_.size() - lines_.back());
  lines_.pop_back();
}

void HeldRunLines::drop_oldest() {
  blocks_.erase(blocks_.begin(), blocks_.begin() + ptrdiff_t(lines_.front()));
  lines_.pop_front();
}

void HeldRunLines::keep_newest(size_t lines) {
  while (lines_.size() > lines) drop_oldest();
}

bool HeldRunLines::is_full() {
  auto is_unread = [](const RunBlock& block) { return block.is_unread(); };
  // Only the oldest lines can go, so one with an unread block also holds back the lines behind it.
  while (!lines_.empty() &&
         std::none_of(blocks_.begin(), blocks_.begin() + ptrdiff_t(lines_.front()), is_unread)) {
    drop_oldest();
  }
  return blocks_.size() * sizeof(RunBlock) >= boot_settings.band_memory;
}

}  // namespace rip
