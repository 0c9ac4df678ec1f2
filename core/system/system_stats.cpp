// `currentsystemstats` and `setsystemstats`.
#include <algorithm>

#include "core/dl/vignettes/vignette.h"
#include "core/graphics/painting_stats.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip {

// Keeps one set of painting statistics and hands them to PostScript programs as a dictionary.
// Tables pair dictionary keys with members of the shared record, so one loop for integers and one
// for reals can copy the numbers out. currentsystemstats ends the vignette run, then fills a new
// dictionary from the tables; setsystemstats puts the record back to its initial state.
system_stats_record system_stats;

namespace {

using Stats = system_stats_record;

struct Counter {
  sys::Number key;
  uint32_t Stats::*value;
};
struct Area {
  sys::Number key;
  double Stats::*value;
};

// One name serves as both key and member: FIELD(Fills) becomes { sys::Fills, &Stats::Fills }. A
// new entry therefore needs the same name in both places.
#define FIELD(name) \
  { sys::name, &Stats::name }

constexpr Counter kCounters[] = {FIELD(Fills),
                                 FIELD(CharFills),
                                 FIELD(Type1CharFills),
                                 FIELD(PatternFills),
                                 FIELD(RectFills),
                                 FIELD(CharRectFills),
                                 FIELD(PatternRectFills),
                                 FIELD(Strokes),
                                 FIELD(CharStrokes),
                                 FIELD(PatternStrokes),
                                 FIELD(Images),
                                 FIELD(RotatedImages),
                                 FIELD(CharImages),
                                 FIELD(PatternImages),
                                 FIELD(Masks),
                                 FIELD(RotatedMasks),
                                 FIELD(CharMasks),
                                 FIELD(PatternMasks),
                                 FIELD(Chars),
                                 FIELD(CharChars),
                                 FIELD(PatternChars),
                                 FIELD(Clips),
                                 FIELD(PatternClips),
                                 FIELD(ClipNestMax),
                                 FIELD(ClipNestTotal),
                                 FIELD(StateChanges),
                                 FIELD(ClipChanges),
                                 FIELD(PatternChanges),
                                 FIELD(ScreenChanges),
                                 FIELD(DLObjects),
                                 FIELD(PatternObjects),
                                 FIELD(Vignettes)};
constexpr Area kAreas[] = {FIELD(FillArea),        FIELD(RectFillArea), FIELD(CharArea),
                           FIELD(ImageArea),       FIELD(MaskArea),     FIELD(RotatedImageArea),
                           FIELD(RotatedMaskArea), FIELD(ClipArea)};
constexpr Counter kSizes[] = {FIELD(MaskBytes),          FIELD(MaskBytesMax),
                              FIELD(MaskPixels),         FIELD(MaskPixelsMax),
                              FIELD(ImageBytes),         FIELD(ImageBytesMax),
                              FIELD(ImagePixels),        FIELD(ImagePixelsMax),
                              FIELD(RotatedMaskBytes),   FIELD(RotatedMaskBytesMax),
                              FIELD(RotatedMaskPixels),  FIELD(RotatedMaskPixelsMax),
                              FIELD(RotatedImageBytes),  FIELD(RotatedImageBytesMax),
                              FIELD(RotatedImagePixels), FIELD(RotatedImagePixelsMax)};

#undef FIELD

// N is deduced from the array, so kCounters and kSizes can differ in length. The first failed
// insertion ends the loop and makes the result false.
template <size_t N>
bool add_counters(const ps_object& dict, const Counter (&counters)[N]) {
  return std::all_of(counters, counters + N, [&](const Counter& counter) {
    // The dictionary takes signed integers, so a larger count is held at the limit: 3000000000 is
    // reported as 2147483647, where a bare cast would give -1294967296.
    uint32_t value = std::min<uint32_t>(system_stats.*counter.value, INT32_MAX);
    return dict_insert_name(dict, counter.key, ps_integer(static_cast<int32_t>(value)));
  });
}

bool add_areas(const ps_object& dict) {
  return std::all_of(std::begin(kAreas), std::end(kAreas), [&](const Area& area) {
    return dict_insert_name(dict, area.key, ps_real(system_stats.*area.value));
  });
}

}  // namespace

namespace op {

bool currentsystemstats() {
  // Has to come before the counters are read, so that whatever ending the run adds to them is part
  // of the answer.
  if (!end_vignette_run()) return false;
  ps_object dict;
  // The tables hold 32 counters, 8 areas and 16 sizes, 56 keys together, which fit in 63. With
  // RecordStats off the caller still gets a dictionary, but an empty one.
  if (!dict_create(vm->user.RecordStats ? 63 : 0, dict)) return false;
  if (vm->user.RecordStats &&
      !(add_counters(dict, kCounters) && add_areas(dict) && add_counters(dict, kSizes))) {
    return false;
  }
  return push_operand(dict);
}

bool setsystemstats() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  // Null is the one operand accepted: a caller can clear the numbers but not load its own. Both
  // checks precede the reset, so a rejected call changes nothing.
  if (!operand(0).is(PsType::null)) return raise_error(PsError::typecheck);
  system_stats = {};
  pop_operands(1);
  return true;
}

}  // namespace op
}  // namespace rip
