// First fit over blocks that follow one another without gaps. Freeing only marks a block; the walk
// of the next allocation joins free neighbours.
//
// In words: start fence, bytes of the page, blocks, an end block of size 0, the page's words less
// these four, end fence.
#include "framework/simpmem.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "framework/control.h"

namespace rip {
namespace {

constexpr uint32_t kStartFence = 0xFE7CE053, kEndFence = 0xFE7CE945, kBlockFence = 0xFE7CE142;
constexpr uint32_t kFree = 0xFE7CE246, kUsed = 0xFE7CE355;
constexpr size_t kHeaderWords = 3, kFenceWords = 4, kFewestWords = 11;
constexpr size_t kMostBytes = 0xFFFFFFFC;

struct Block {
  uint32_t* payload() { return reinterpret_cast<uint32_t*>(this + 1); }
  Block* behind(size_t words) { return reinterpret_cast<Block*>(payload() + words); }

  uint32_t fence;
  uint32_t size;  // of the payload, in words
  uint32_t state;
};

struct Page {
  Block* first = nullptr;  // null for what is no page
  size_t words = 0;
};

unsigned long number(const void* address) {
  return reinterpret_cast<uintptr_t>(address);
}
unsigned long number(size_t value) {
  return value;
}

// Answers null, for the failing function to end with.
template <typename... Arguments>
std::nullptr_t report(const char* text, Arguments... arguments) {
  std::string line(size_t(std::snprintf(nullptr, 0, text, "-", arguments...)), ' ');
  std::snprintf(line.data(), line.size() + 1, text, "-", arguments...);
  FcControlWarn(line);
  return nullptr;
}

Page checkPage(void* page, size_t bytes) {
  if (!page) return {};
  if (number(page) % 4 != 0) {
    return {report("checkPage !X! (%s) simpmem page start address:0x%lX is badly aligned\n",
                   number(page))};
  }
  bytes = std::min(bytes, kMostBytes);
  const size_t count = bytes / 4;
  if (count < kFewestWords) return {};
  auto* words = static_cast<uint32_t*>(page);
  if (words[0] != kStartFence) {
    return {report("checkPage !X! (%s) simpmem page where's the start fence:0x%lX (S):0x%lX\n",
                   number(page), number(words[0]))};
  }
  if (words[1] != bytes) {
    return {report(
        "checkPage !X! (%s) simpmem page was passed pageBytes:0x%lX != saved pageBytes:0x%lX\n",
        number(bytes), number(words[1]))};
  }
  if (words[2] != kBlockFence) {
    return {report("checkPage !X! (%s) simpmem page first block fence:0x%lX corrupted(B):0x%lX\n",
                   number(words + 2), number(words[2]))};
  }
  if (words[count - 1] != kEndFence) {
    return {report("checkPage !X! (%s) simpmem page tail fence:0x%lX corrupted(E):0x%lX\n",
                   number(words + count - 1), number(words[count - 1]))};
  }
  if (words[count - 2] != count - kFenceWords) {
    return {report("checkPage !X! (%s) simpmem page calc pagewords:%d != saved pagewords:%d\n",
                   int(count - kFenceWords), int(words[count - 2]))};
  }
  return {reinterpret_cast<Block*>(words + 2), count - kFenceWords};
}

// Where the end block stands.
unsigned long last_header(const Page& page) {
  return number(page.first) + (page.words - kHeaderWords) * 4;
}

// The block behind this one, or null.
Block* checkBlock(const Page& page, Block* block) {
  const unsigned long at = number(block);
  if (at < number(page.first) || at > last_header(page)) {
    return report("checkBlock !X! (%s) simpmem block:0x%lX  is not in page:0x%lX--0x%lX\n", at,
                  number(page.first), last_header(page));
  }
  if (block->fence != kBlockFence) {
    return report("checkBlock !X! (%s) bad simpmem block:0x%lX  where's the fence? (B):0x%lX\n", at,
                  number(block->fence));
  }
  if (block->state != kFree && block->state != kUsed) {
    return report("checkBlock !X! (%s) bad simpmem block:0x%lX  corrupted(F/U):0x%lX\n", at,
                  number(block->state));
  }
  if (block->size == 0 || at + (kHeaderWords + block->size) * 4 > last_header(page)) {
    return report("checkBlock !X! (%s) bad simpmem block:0x%lX  unreasonable(z):%ld\n", at,
                  long(block->size));
  }
  Block* next = block->behind(block->size);
  if (next->fence != kBlockFence) {
    return report("checkBlock !X! (%s) bad simpmem block:0x%lX  corrupted(..B):0x%lX\n", at,
                  number(next->fence));
  }
  return next;
}

// Takes the front of a free block, or all of it where the rest would hold nothing.
void* take(Block* block, size_t need) {
  if (block->size > need + kHeaderWords) {
    *block->behind(need) = {kBlockFence, uint32_t(block->size - need - kHeaderWords), kFree};
    block->size = uint32_t(need);
  }
  block->state = kUsed;
  return block->payload();
}

}  // namespace

size_t simpMformat(void* page, size_t page_bytes, bool zero_fill) {
  const size_t bytes = std::min(page_bytes, kMostBytes), count = bytes / 4;
  if (!page) {
    report("simpMformat !X! (%s) simpmem page start address:0x%lX is NULL\n", number(page));
  } else if (number(page) % 4 != 0) {
    report("simpMformat !X! (%s) simpmem page start address:0x%lX is badly aligned\n",
           number(page));
  } else if (count < kFewestWords) {
    report("simpMformat !X! (%s) simpmem page smaller than 0x%lX words (%d bytes).\n",
           number(kFewestWords), int(kFewestWords * 4));
  } else {
    auto* words = static_cast<uint32_t*>(page);
    words[0] = kStartFence;
    words[1] = uint32_t(bytes);
    words[count - 2] = uint32_t(count - kFenceWords);
    words[count - 1] = kEndFence;
    auto* first = reinterpret_cast<Block*>(words + 2);
    *first = {kBlockFence, uint32_t(count - kFenceWords - 2 * kHeaderWords), kFree};
    *first->behind(first->size) = {kBlockFence, 0, kUsed};
    if (zero_fill) std::memset(words + 2 + kHeaderWords, 0, size_t(first->size) * 4);
    return (count - kFenceWords) * 4;
  }
  return 0;
}

void* simpMalloc(void* page, size_t page_bytes, size_t bytes) {
  const Page checked = checkPage(page, page_bytes);
  if (!checked.first) return report("simpMalloc !X! (%s) not a simpmem page\n");
  if (bytes == 0) return report("simpMalloc !X! (%s) asked for silly size in bytes:%d\n", 0);
  const size_t need = (bytes - 1) / 4 + 1;
  Block* run = nullptr;  // the free blocks just passed, as one
  Block* block = checked.first;
  while (block->size != 0) {
    Block* next = checkBlock(checked, block);
    if (!next)
      return report("simpMalloc !X! (%s) bad block found during alloc:0x%lX.\n", number(block));
    if (block->state == kUsed) {
      run = nullptr;
    } else if (run) {
      run->size += uint32_t(kHeaderWords + block->size);
    } else {
      run = block;
    }
    if (run && run->size >= need) return take(run, need);
    block = next;
  }
  if (number(block) == last_header(checked)) return nullptr;
  return report("simpMalloc !X! (%s) really end of page?:0x%lX  corrupted(E):0x%lX\n",
                number(block), number(block->payload()[1]));
}

int64_t simpMfree(void* page, size_t page_bytes, void* address) {
  const Page checked = checkPage(page, page_bytes);
  const unsigned long at = number(address);
  if (checked.first && (at < number(checked.first + 1) || at > last_header(checked))) return 0;
  Block* block = reinterpret_cast<Block*>(at - sizeof(Block));
  if (!checked.first) {
    report("simpMfree !X! (%s) not a simpmem page:0x%lX\n", number(page));
  } else if (at % 4 != 0) {
    report("simpMfree !X! (%s) address to free:0x%lX is badly aligned\n", at);
  } else if (!checkBlock(checked, block)) {
    report("simpMfree !X! (%s) attempt to free a bad block:0x%lX.\n", number(block));
  } else if (block->state == kFree) {
    report("simpMfree !X! (%s) attempt to free an already free block:0x%lX  (F):0x%lX\n",
           number(block), number(block->state));
  } else {
    block->state = kFree;
    return int64_t(block->size) * 4;
  }
  return -1;
}

}  // namespace rip
