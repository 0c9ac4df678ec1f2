// The name table: system names are born in it, others are made in global VM and leave with the job.
#include "core/interp/names.h"

#include <algorithm>
#include <bit>
#include <utility>
#include <vector>

#include "core/interp/errors.h"
#include "core/interp/vm.h"
#include "core/interp/vm_format.h"
#include "memory/mm.h"

namespace rip {
namespace {

// Keeps one record for each text in a hash table with chains, so that names can be compared by
// pointer. name_table_init must come first, as chain_of needs buckets; system_names_register then
// links the static records. cache_name adds records at the current save level, and purge_names
// unlinks those made above the level it is given. fit_table sizes the buckets by next_serial, both
// after growth and after a purge.
constexpr size_t kLongestName = 127;
constexpr size_t kFewestBuckets = 4096;

std::vector<name_record*> buckets;  // a power of two of them
uint32_t next_serial;               // also about how many names there are

// Answers the head of the chain itself, for link_name to change; the reference is stale once
// fit_table has replaced the buckets. The shift mixes high bits into the low ones, as the mask
// keeps just 12 bits for 4096 buckets.
name_record*& chain_of(std::string_view text) {
  uint32_t hash = 2166136261u;
  for (unsigned char c : text) hash = (hash ^ c) * 16777619u;
  return buckets[(hash ^ hash >> 15) & (buckets.size() - 1)];
}

name_record* find_in_chain(std::string_view text, name_record* chain) {
  while (chain && chain->text() != text) chain = chain->next;
  return chain;
}

void link_name(name_record* name, name_record*& chain) {
  name->next = chain;
  chain = name;
}

void fit_table() {
  size_t size = std::max(kFewestBuckets, std::bit_ceil(size_t{next_serial}));
  if (size == buckets.size()) return;
  // The new table is in place before the loop runs, so chain_of already goes by the new size. A
  // next_serial of 4097 gives 8192 buckets.
  for (name_record* name : std::exchange(buckets, std::vector<name_record*>(size))) {
    while (name) {
      name_record* moved = std::exchange(name, name->next);
      link_name(moved, chain_of(moved->text()));
    }
  }
}

constexpr name_record system_record(int number, std::string_view text, uint16_t flags) {
  name_record name{};
  name.length = static_cast<uint8_t>(text.size());
  name.user_path_code = 0xff;
  name.flags = flags;
  name.system_number = static_cast<int16_t>(number);
  name.serial = static_cast<uint32_t>(number);
  name.characters = text.data();
  return name;
}

}  // namespace

name_record system_names[sys::kCount] = {
#define NAME(identifier, text, flags) system_record(sys::identifier, text, flags),
#define GAP(number) name_record{},
#include "core/interp/system_names.def"
};

void name_table_init() {
  buckets.assign(kFewestBuckets, nullptr);
  // System names have their own numbers as serials, so the others begin behind them.
  next_serial = sys::kCount;
}

void system_names_register() {
  for (name_record& name : system_names) {
    name.cache_dict = name.restore_dict = nullptr;
    name.cache_value = nullptr;
    name.next_cached = nullptr;
    name.restore_clears = false;
    if (!name.characters) continue;
    name_record*& chain = chain_of(name.text());
    // `realtype` stands there twice, so that the type numbers run on; the first one is the name.
    if (!find_in_chain(name.text(), chain)) link_name(&name, chain);
  }
  constexpr int kUserPath[] = {sys::setbbox, sys::moveto,  sys::rmoveto,   sys::lineto,
                               sys::rlineto, sys::curveto, sys::rcurveto,  sys::arc,
                               sys::arcn,    sys::arct,    sys::closepath, sys::ucache};
  // The place in the list is the code: setbbox has 0, ucache 11.
  for (uint8_t code = 0; code < std::size(kUserPath); ++code) {
    system_names[kUserPath[code]].user_path_code = code;
  }
}

name_record* lookup_name(std::string_view text) {
  if (text.size() > kLongestName) {
    raise_error(PsError::limitcheck);
    return nullptr;
  }
  // Null from here raises no error: there is just no such name.
  return find_in_chain(text, chain_of(text));
}

name_record* cache_name(std::string_view text) {
  if (text.size() > kLongestName) {
    raise_error(PsError::limitcheck);
    return nullptr;
  }
  if (name_record* known = find_in_chain(text, chain_of(text))) return known;

  auto* name = static_cast<name_record*>(
      mm_vm_alloc_string(mm_vm_global, sizeof(name_record) + text.size()));
  if (!name) return nullptr;
  // The characters follow the record in the same block, without a terminating zero.
  char* characters = reinterpret_cast<char*>(name + 1);
  std::copy(text.begin(), text.end(), characters);
  *name = system_record(-1, {characters, text.size()}, 0);
  name->save_level = static_cast<int16_t>(vm->save_level);
  // Replaces the serial that system_record has made of -1.
  name->serial = next_serial++;
  link_name(name, chain_of(text));
  if (next_serial > buckets.size()) fit_table();
  return name;
}

void purge_names(int level) {
  next_serial = sys::kCount;  // so that a job finds the same serials whatever ran before it
  for (name_record*& head : buckets) {
    for (name_record** link = &head; *link;) {
      name_record* name = *link;
      // The record is only unlinked, and still read for that, so its memory must not be gone yet.
      if (name->save_level > level) {
        *link = name->next;
        continue;
      }
      link = &name->next;
      next_serial = std::max(next_serial, name->serial + 1);
      // Without restore_clears the value stays; if restore_dict is null, it then counts as defined
      // in several places or unknown.
      name->cache_dict = name->restore_clears ? nullptr : name->restore_dict;
      if (name->restore_clears) name->cache_value = nullptr;
    }
  }
  // This can shrink the table: 16384 buckets become 4096 when next_serial has fallen to 3000.
  fit_table();
}

void fix_name_table(ScanState& state) {
  for (const name_record* name : buckets) {
    for (; name; name = name->next) {
      fix_name(state, *name);
      // Gets null for a name without a cached dictionary.
      fix_dict(state, name->cache_dict);
      fix_dict(state, name->restore_dict);
    }
  }
}

}  // namespace rip
