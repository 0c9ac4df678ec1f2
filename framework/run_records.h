// Run lines and the screens that go with them, as the program and plug-ins share them.
//
// A line is a stream of 32-bit words, cut into blocks. It is read from left to right as moves and
// runs; a later run covers an earlier one. A run holds ink as rasters do: 0 is paper.
// docs/run-length.md has the whole format.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace rip {

// The low six bits of a word.
enum RunWord : uint32_t {
  kRunLong = 0,      // length << 16 | ink, which is aligned with bit 15
  kRunPacked = 1,    // count << 8; short runs follow
  kRunPosition = 2,  // x << 8
  kRunScreen = 3,    // index << 8
  kRunHeader = 4,    // of a block: bytes << 16, these four included | kRunUnread
  kRunEnd = 5,
  kRunFiller = 6,
  kRunReplay = 8,       // slot << 24
  kRunStore = 9,        // slot << 24 | count << 8; short runs follow, and are kept in the slot
  kRunShortColor = 11,  // count << 29, then channels of three bits
  kRunLongColor = 12,   // count << 20 | first channel << 10; words of three channels follow
  kRunParameters = 13,  // version << 16 | slot << 12 | count << 8; so many words follow
  kRunCombine = 14,     // as kRunShortColor: the channels where the larger ink stays
};
constexpr uint32_t kRunKindBits = 63;
constexpr uint32_t kRunUnread = 0x100, kRunUnreadBits = 0xFF00;
constexpr uint32_t kRunKeepsOthers = 0x80;  // of a colour: channels that it doesn't name stay
constexpr uint32_t kRunSentBefore = 0x80;   // of parameters: those of that version, without words
constexpr uint32_t kRunFirstColor = 0x80A6000B;  // what a line begins with: channels 0 to 3

// How the first run that begins in a word of a row of colours gets its length; bits 30 and 31.
enum RunLengthCode : uint32_t { kSameLength, kOneLonger, kLengthFollows, kOneShorter };

constexpr int32_t kRunLongest = 65535;
constexpr int32_t kRunWidest = 1 << 24;
constexpr int32_t kRunNoScreen = 0xFFFFFF;  // all indexes are below it
constexpr size_t kRunDataWords = 257;
constexpr size_t kRunBlockWords = kRunDataWords + 2;  // with its link and its header

// A block as plug-ins get it.
struct RunBlock {
  const RunBlock* next;  // of the same line, or null
  mutable uint32_t header;
  uint32_t words[kRunDataWords];

  size_t count() const { return (header >> 16) / 4 - 1; }
  // From any thread, once the plug-in is done with it. When all of a line are, it may go.
  void release() const { std::atomic_ref(header) &= ~kRunUnreadBits; }
  bool is_unread() const { return std::atomic_ref(header) & kRunUnreadBits; }
};

// What a screen can be rebuilt from.
struct rle_screen_description {
  int32_t cell[4];  // it repeats at (cell[0], cell[1]) and at (-cell[3], cell[2]), y downwards
  int32_t tile_kind;
  int32_t accurate;
  double pixels_per_level;
  int32_t multiplier;
  int32_t pixels;
  int32_t levels;
  const uint16_t* orders[2];  // x and y of every pixel, the first to turn to paper first
  int32_t dot_centered;
  int32_t level_divisor;
  // Of a threshold screen: how many pixels are paper at each level, from 0 on. Else null.
  const uint32_t* paper_pixels;
};

struct rle_screen_record {
  const rle_screen_record* next;
  int32_t index;  // in the screen words of its runs
  float frequency;
  float angle;
  int32_t id;
  int32_t colorant;                    // the channel
  rle_screen_description description;  // zeros when the name is that of a file under "Screens/"
  char name[256];
};

}  // namespace rip
