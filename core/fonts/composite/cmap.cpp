// Code spaces, mappings and notdef ranges.
#include "core/fonts/composite/cmap.h"

#include "core/fonts/composite/cmap_index.h"
#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"

namespace rip {
namespace {

// Splits text into codes and maps each code to a CID, a character name or bytes. CMap::open must
// succeed first, as it takes the code spaces, mappings and notdef ranges from the CodeMap
// dictionary. A lookup then cuts one code off the text, searches the mappings, and turns to the
// notdef ranges only if those gave nothing. Finding nothing is no error: the result just keeps its
// empty kind. The matrices and the writing mode are read from the dictionary without a CMap
// object.
enum MappingKind { kToCids, kToCharacters };

std::span<const ps_object> elements(const ps_object& array) {
  // Anything but an array counts as empty, which lets the optional notdef ranges be null.
  return {array.array, array.is_array() ? array.length : size_t{0}};
}

const ps_object* code_map_of(const ps_object& cmap) {
  const ps_object* map = cmap.is(PsType::dict) ? dict_lookup(cmap, sys::CodeMap) : nullptr;
  return map && map->is(PsType::dict) ? map : nullptr;
}

// Each byte counts on by itself, from the right.
bool map_to_bytes(const cmap_range& range, const cmap_code& code, cmap_code& mapped) {
  const ps_object& target = *range.target;
  if (target.length > cmap_code::kLongest) return raise_error(PsError::rangecheck);
  mapped.length = target.length;
  std::copy_n(target.string, mapped.length, mapped.bytes);
  for (size_t back = 1; back <= code.length; ++back) {
    auto offset =
        static_cast<uint8_t>(code.bytes[code.length - back] - range.low[code.length - back]);
    if (back <= mapped.length) {
      // There is no carry into the byte to the left: 0xFF and 1 give 0.
      mapped.bytes[mapped.length - back] += offset;
    } else if (offset != 0) {
      // The code differs from low in a byte for which the target has no counterpart, as <2105>
      // would in the example above.
      return raise_error(PsError::rangecheck);
    }
  }
  return true;
}

// How many codes of the range come before it.
int64_t offset_in(const cmap_range& range, const cmap_code& code) {
  int64_t offset = 0;
  for (size_t i = 0; i < code.length; ++i) {
    // Each byte is a digit whose base is the width of its own range, the last one counting
    // fastest. In <2000> to <210F>, code <2103> is 1 * 16 + 3 = 19.
    offset = offset * (range.high[i] - range.low[i] + 1) + code.bytes[i] - range.low[i];
  }
  return offset;
}

bool map_to_character(const cmap_range& range, const cmap_code& code, cmap_result& result) {
  const ps_object* target = range.target;
  if (target->is(PsType::string)) {
    result.kind = cmap_result::Kind::bytes;
    return map_to_bytes(range, code, result.bytes);
  }
  // An array has a name for each code of the range, while a single name serves all of them.
  if (target->is_array()) {
    int64_t offset = offset_in(range, code);
    if (offset >= target->length) return raise_error(PsError::rangecheck);
    target = &target->array[offset];
  }
  if (!target->is(PsType::name)) return raise_error(PsError::typecheck);
  result.kind = cmap_result::Kind::name;
  result.name = target->name;
  return true;
}

bool map_to_cid(const ps_object& first, int64_t offset, cmap_result& result) {
  if (!first.is(PsType::integer)) return raise_error(PsError::typecheck);
  result.kind = cmap_result::Kind::cid;
  // Stops at INT32_MAX instead of wrapping to a negative CID.
  result.cid = static_cast<int32_t>(std::min<int64_t>(first.integer + offset, INT32_MAX));
  return true;
}

}  // namespace

bool CMap::open(const ps_object& cmap) {
  constexpr DictKey kKeys[] = {
      {sys::codespacerangeblock, {PsType::array, PsType::packed_array}, kRequired},
      {sys::mappingblock, {PsType::array, PsType::packed_array}, kRequired},
      {sys::notdefrangeblock, {PsType::array, PsType::packed_array}}};
  const ps_object* map = code_map_of(cmap);
  if (!map) return raise_error(PsError::typecheck);
  // Filled in the order of kKeys; the entry of the optional key may be null.
  const ps_object* values[std::size(kKeys)];
  if (!dictmatch(*map, kKeys, values)) return false;
  codespaces_ = *values[0];
  mappings_ = *values[1];
  notdefs_ = values[2] ? *values[2] : ps_null();
  return true;
}

// Bytes that are no code are passed over as far as the code goes that they seemed to begin.
bool CMap::match_codespace(ByteSpan& text, cmap_code& code, bool& matched) const {
  if (codespaces_.length == 0) return raise_error(PsError::rangecheck);
  size_t shortest = cmap_code::kLongest, seeming = 0;
  matched = false;
  for (const ps_object& block : elements(codespaces_)) {
    if (!block.is_array()) return raise_error(PsError::typecheck);
    for (const ps_object& pair : elements(block)) {
      cmap_range range;
      if (!range.read(pair, 2)) return raise_error(PsError::typecheck);
      // A range of length 0 would match any text without using up a byte.
      if (range.length == 0 || range.length > cmap_code::kLongest) {
        return raise_error(PsError::rangecheck);
      }
      shortest = std::min(shortest, range.length);
      size_t matching = range.matching(text);
      // If several ranges match in part, the last one decides how much is passed over.
      if (matching > 0) seeming = range.length;
      if ((matched = matching == range.length)) break;
    }
    if (matched) break;
  }
  // With a range <8140> to <9FFC>, the text <8120> matches in its first byte only, and both bytes
  // are passed over. Bytes that begin no code go by the shortest length seen. At the end of the
  // text fewer may be left; empty text gives an empty code, so callers must stop there.
  code.length = std::min(seeming ? seeming : shortest, text.size());
  for (size_t i = 0; i < code.length; ++i) code.bytes[i] = text[i];
  text = text.subspan(code.length);
  return true;
}

bool CMap::lookup_mapping(const cmap_code& code, cmap_result& result) const {
  if (mappings_.length == 0) return raise_error(PsError::rangecheck);
  cmap_match match;
  if (!cmap_find_range(mappings_, code, match)) return false;
  // Still a success: the empty kind is what sends lookup on to the notdef ranges.
  if (!match.block) return true;
  // A mapping block begins with the font number and the kind of its targets.
  result.font = match.block[0].integer;
  const int32_t kind = match.block[1].integer;
  if (kind == kToCids) return map_to_cid(*match.range.target, offset_in(match.range, code), result);
  return kind == kToCharacters ? map_to_character(match.range, code, result)
                               : raise_error(PsError::rangecheck);
}

bool CMap::lookup_notdef_ranges(const cmap_code& code, cmap_result& result) const {
  // Font numbers and arrays of ranges alternate, so the blocks are taken in pairs.
  for (std::span blocks = elements(notdefs_); blocks.size() >= 2; blocks = blocks.subspan(2)) {
    if (!blocks[0].is(PsType::integer) || !blocks[1].is_array()) {
      return raise_error(PsError::typecheck);
    }
    for (const ps_object& triple : elements(blocks[1])) {
      cmap_range range;
      if (!range.read(triple, 3)) return raise_error(PsError::typecheck);
      if (!range.has(code)) continue;
      result.font = blocks[0].integer;
      // The offset is 0 because all codes of a notdef range share one CID.
      return map_to_cid(*range.target, 0, result);
    }
  }
  return true;
}

bool CMap::lookup(ByteSpan& text, cmap_code& code, cmap_result& result) const {
  result = {};
  bool matched;
  if (!match_codespace(text, code, matched)) return false;
  // The text has moved on nevertheless, and code holds the bytes passed over.
  if (!matched) return true;
  return lookup_mapping(code, result) &&
         (result.kind != cmap_result::Kind::nothing || lookup_notdef_ranges(code, result));
}

bool CMap::lookup_notdef(const cmap_code& code, cmap_result& result) const {
  result = {};
  // Set beforehand, so that the result is a CID even if no range has the code.
  result.kind = cmap_result::Kind::cid;
  return lookup_notdef_ranges(code, result);
}

bool cmap_get_use_matrix(const ps_object& cmap, size_t font, ps_matrix& matrix, bool& found) {
  const ps_object* map = code_map_of(cmap);
  const ps_object* all = map ? dict_lookup(*map, sys::usematrixblock) : nullptr;
  if (!map || (all && !all->is_array())) return raise_error(PsError::invalidfont);
  // No list, an index past its end and a null entry all mean that the font has no matrix, which is
  // no error.
  found = all && font < all->length && !all->array[font].is(PsType::null);
  return !found || object_to_matrix(all->array[font], matrix);
}

bool cmap_get_wmode(const ps_object& cmap, int32_t& wmode) {
  if (!cmap.is(PsType::dict)) return false;
  const ps_object* own = dict_lookup(cmap, sys::WMode);
  // Without a WMode the caller's value stays as it was, and the answer is still true.
  if (own && own->is(PsType::integer)) wmode = own->integer;
  return !own || own->is(PsType::integer);
}

}  // namespace rip
