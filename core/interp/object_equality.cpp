// The deep comparison of objects.
#include "core/interp/object_equality.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "core/devices/filters/pdf_stream.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"

namespace rip {
namespace {

// Sizes the memo and bounds the recursion at once: the depth test in ps_object_equal_at keeps
// every index into the memo within 0 to 31.
constexpr int kDeepestPair = 32;

// The pairs that enclose the one in hand, by depth.
struct Pair {
  ps_object a, b;
};
using Memo = Pair[kDeepestPair];

bool ps_object_equal_at(const ps_object& a, const ps_object& b, int depth, Memo& memo);

// The types for which equal bits mean equal values. Names count because they are compared by
// record pointer. A type missing here, such as mark or save, is unequal even to itself in
// ps_object_equal_at.
bool is_simple(const ps_object& object) {
  using enum PsType;
  constexpr PsType kSimple[] = {integer, real, operator_, boolean, null, name, pdf_object};
  return std::ranges::count(kSimple, object.type());
}

// Identity, not equality of contents. The length matters because two arrays may start at the same
// element and end at different ones.
bool is_same(const ps_object& a, const ps_object& b) {
  return a.tag == b.tag && a.length == b.length && a.bits == b.bits;
}

// An object that comes round again must come with the partner that it had. Nothing when it is new.
std::optional<bool> recurs(const ps_object& a, const ps_object& b, int depth, Memo& memo) {
  // Only the slots below the current depth belong to enclosing pairs; later ones may hold
  // leftovers of a sibling. With a = [a] and b = [b], depth 0 stores the pair, and depth 1 finds a
  // again with its partner b, which answers true and ends the recursion.
  for (int outer = 0; outer < depth; ++outer) {
    if (is_same(memo[outer].a, a)) return is_same(memo[outer].b, b);
  }
  memo[depth] = {a, b};
  return {};
}

bool any_key(const ps_object&) {
  return true;
}

// Keys that are not names always count. The decode parameter keys are left out, so streams that
// differ only in those can still be equal.
bool is_streams_own(const ps_object& key) {
  return !key.is(PsType::name) ||
         std::ranges::count(stream_decode_param_keys(), key.name->system_number) == 0;
}

using KeyTest = bool (*)(const ps_object& key);

// The simple values first: that is cheap, and tells most dictionaries apart.
bool entries_equal(const Pair& owners, const Pair& dicts, KeyTest counts, int depth, Memo& memo) {
  // Only the keys of the first dictionary are looked up in the second. The callers have compared
  // the numbers of entries beforehand; without that, surplus entries in the second would go
  // unnoticed. For values that are not simple, this pass compares just the type.
  const bool alike = dict_each(dicts.a, [&](const ps_object& key, const ps_object& value) {
    if (!counts(key)) return true;
    const ps_object* other = dict_lookup_checked(dicts.b, key);
    return other && other->type() == value.type() &&
           (!is_simple(value) || other->bits == value.bits);
  });
  if (!alike) return false;
  // The pair must be in the memo before the second pass descends, or a dictionary that contains
  // itself would run into the depth limit. For streams the owners are the file objects, since it
  // is those that turn up again as values.
  if (const std::optional<bool> known = recurs(owners.a, owners.b, depth, memo)) return *known;
  return dict_each(dicts.a, [&](const ps_object& key, const ps_object& value) {
    if (!counts(key) || is_simple(value)) return true;
    const ps_object* other = dict_lookup_checked(dicts.b, key);
    return other && ps_object_equal_at(value, *other, depth + 1, memo);
  });
}

bool complete(ps_object stream, const ps_object& dict) {
  return dict_lookup(dict, sys::Position) || stream_close_and_record_length(stream);
}

// Counts just what entries_equal will look at; dict_entry_total would include the decode
// parameters.
int own_entries(const ps_object& dict) {
  int count = 0;
  dict_each(dict, [&](const ps_object& key, const ps_object&) {
    count += is_streams_own(key);
    return true;
  });
  return count;
}

bool streams_equal(const ps_object& a, const ps_object& b, int depth, Memo& memo) {
  const Pair dicts = {file_stream_dict(a), file_stream_dict(b)};
  if (!dicts.a.is(PsType::dict) || !dicts.b.is(PsType::dict)) return a.bits == b.bits;
  // Comes before the identity test, so that a stream compared with itself is completed as well.
  if (!complete(a, dicts.a)) return false;
  if (a.bits == b.bits) return true;
  return complete(b, dicts.b) && own_entries(dicts.a) == own_entries(dicts.b) &&
         entries_equal({a, b}, dicts, is_streams_own, depth, memo);
}

// The caller has made sure that the lengths agree, so one index serves both arrays.
bool arrays_equal(const ps_object& a, const ps_object& b, int depth, Memo& memo) {
  if (const std::optional<bool> known = recurs(a, b, depth, memo)) return *known;
  for (int i = 0; i < a.length; ++i) {
    if (!ps_object_equal_at(a.array[i], b.array[i], depth + 1, memo)) return false;
  }
  return true;
}

// The depth is tested first, whatever the type: an integer inside 32 nested arrays sits at depth
// 32 and raises limitcheck. Access and the executable bit are ignored, so a literal and an
// executable name are equal.
bool ps_object_equal_at(const ps_object& a, const ps_object& b, int depth, Memo& memo) {
  if (depth >= kDeepestPair) return raise_error(PsError::limitcheck);
  if (a.type() != b.type()) return false;
  const bool same = a.bits == b.bits;
  switch (a.type()) {
    case PsType::string:
      return a.length == b.length && (!a.length || std::memcmp(a.string, b.string, a.length) == 0);
    case PsType::dict:
      return same || (dict_entry_total(a) == dict_entry_total(b) &&
                      entries_equal({a, b}, {a, b}, any_key, depth, memo));
    case PsType::file:
      return streams_equal(a, b, depth, memo);
    case PsType::array:
    case PsType::packed_array:
      return a.length == b.length && (same || arrays_equal(a, b, depth, memo));
    default:
      return same && is_simple(a);
  }
}

}  // namespace

// The memo needs no initial values, because a comparison goes one level deeper only after recurs
// has filled the slot of its own level.
bool ps_object_equal(const ps_object& a, const ps_object& b) {
  Memo memo;
  return ps_object_equal_at(a, b, 0, memo);
}

uint32_t dict_entry_total(const ps_object& dict) {
  const ps_object& extension = dict.dict->link;
  return dict.dict->used + (extension.is(PsType::dict) ? dict_entry_total(extension) : 0);
}

}  // namespace rip
