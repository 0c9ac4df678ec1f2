// What calmeter asks of an instrument plug-in: a library NAME.i32 in the folder calmeter.d, with
//
//   RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameter);
//
// which answers 0, or anything else for a failure. All calls come on one thread. From `open` on,
// `context` is kInstrumentContextSize bytes that belong to the instrument, and are zeros at first.
#pragma once

#include "host/plugins/plugin.h"

namespace rip {

constexpr size_t kInstrumentContextSize = 256;

// In the order in which they come, with what `parameter` points to.
enum class InstrumentSelector : int16_t {
  initialise = 29,  // a word that nobody reads
  start = 30,       // the same
  describe = 601,   // const InstrumentDescriptor*: gets the list, which lasts
  open = 600,       // InstrumentOpening
  // For each strip:
  begin_strip = 602,  // InstrumentStripSet
  next_patch = 606,   // the patch's name itself. After a failure the strip may begin again with it
  read_patch = 603,   // InstrumentReading; again every 5 ms until that is complete
  end_strip = 604,    // int32_t: 1 when no other follows
  close = 605,        // nothing
};

// A list ends with one that has no name, the lists of texts with a null.
struct InstrumentDescriptor {
  const char* name;
  const char* const* types;  // of measurement
  intptr_t spare;
  const char* const* filters;  // one for each component of a reading: visual, then cyan to yellow
};

struct InstrumentOpening {
  const char* instrument;
  const char* channel;  // such as "COM1"
  // This call and any later one that fails may leave its reason here.
  const char** error_text;
};

// All strips of the target, whichever of them are read. Lengths are in the target's units.
struct InstrumentStripSet {
  static constexpr size_t kMostStrips = 256;

  int64_t zero[2];
  const char* target;
  int32_t patches[kMostStrips];
  float hundred[kMostStrips];
  float gaps[kMostStrips];  // from patch to patch, less the width
  float widths[kMostStrips];
  char labels[kMostStrips][8];  // the channel's name, filled up with blanks
  int32_t strips;
};
static_assert(sizeof(InstrumentStripSet) == 6176 && offsetof(InstrumentStripSet, labels) == 4120);

struct InstrumentReading {
  double components[4];  // by filter, or the three of a colour
  int32_t complete;
  int32_t spare;
};
static_assert(sizeof(InstrumentReading) == 40);

}  // namespace rip
