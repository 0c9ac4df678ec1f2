// Asking the character cache what it holds, and limiting it.
#include "core/fonts/character_cache.h"
#include "core/graphics/user_paths/user_path_cache.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"

namespace rip::op {

// Programs ask for the limits of the character cache here and set them, with numbers passed on the
// operand stack. The limits live in two places: MaxFontCache in system_params, the item sizes in
// vm->user. A setter stores values and pops operands only after its checks have passed, so a
// refused call changes no limit. flushcache alone touches what is cached, and it empties the user
// path cache along with the fonts.
bool cachestatus() {
  cache_status status = character_cache_status();
  return push_integer(status.bytes) && push_integer(system_params.MaxFontCache) &&
         push_integer(status.matrices) && push_integer(status.matrix_limit) &&
         push_integer(status.glyphs) && push_integer(status.glyph_limit) &&
         push_integer(vm->user.MaxFontItem);
}

// What is not given gets the language's own defaults; a size beyond three numbers is ignored.
bool setcacheparams() {
  constexpr int32_t kLower = 256, kUpper = 32768;
  int count = operands_above_mark();
  if (count < 0) return raise_error(PsError::unmatchedmark);
  int32_t lower = kLower, upper = kUpper, size = system_params.MaxFontCache;
  // A lone number is the upper limit, not the lower: mark 5000 gives 256 and 5000, mark 100 5000
  // gives both.
  if (count == 1 && !get_int_operand(upper)) return false;
  if (count >= 2 && !get_int_operands(lower, upper)) return false;
  if (count >= 3) {
    if (!operand(2).is(PsType::integer)) return raise_error(PsError::typecheck);
    size = operand(2).integer;
  }
  // One more than the count, so that the mark goes too, with whatever lay between it and the three
  // numbers used.
  pop_operands(count + 1);
  vm->user.MinFontCompress = lower;
  vm->user.MaxFontItem = upper;
  system_params.MaxFontCache = size;
  return true;
}

bool currentcacheparams() {
  return push_operand(ps_mark()) && push_integer(system_params.MaxFontCache) &&
         push_integer(vm->user.MinFontCompress) && push_integer(vm->user.MaxFontItem);
}

bool setcachelimit() {
  int32_t limit;
  if (!get_int_operand(limit)) return false;
  if (limit < 0) return raise_error(PsError::rangecheck);
  vm->user.MaxFontItem = limit;
  pop_operands(1);
  return true;
}

// False from within a character that is being cached.
bool flushcache() {
  bool may_flush = CharacterCacheLock::count == 0;
  if (may_flush) {
    (void)font_cache_purge();
    (void)upath_cache_purge();
  }
  return push_boolean(may_flush);
}

}  // namespace rip::op
