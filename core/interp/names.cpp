// The name table: system names are born in it, others are made in global VM and leave with the job.
#include "core/interp/names.h"

#include <algorithm>

#include "core/interp/errors.h"
#include "core/interp/vm.h"
#include "memory/mm.h"

namespace rip {
namespace {

constexpr size_t kLongestName = 127;
constexpr unsigned kBuckets = 2048;

name_record* buckets[kBuckets];
uint32_t next_serial;

unsigned bucket_of(std::string_view text) {
  uint32_t hash = static_cast<uint32_t>(text.size());
  for (unsigned char c : text) hash += (uint32_t{c} << (hash & 3)) + c;
  return hash % kBuckets;
}

name_record* find_in_chain(std::string_view text, unsigned bucket) {
  for (name_record* name = buckets[bucket]; name; name = name->next) {
    if (name->text() == text) return name;
  }
  return nullptr;
}

void link_name(name_record* name, unsigned bucket) {
  name->next = buckets[bucket];
  buckets[bucket] = name;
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
#undef NAME
#undef GAP
};

void name_table_init() {
  std::fill(std::begin(buckets), std::end(buckets), nullptr);
  next_serial = sys::kCount;
}

void system_names_register() {
  for (name_record& name : system_names) {
    name.cache_dict = name.restore_dict = nullptr;
    name.cache_value = nullptr;
    name.next_cached = nullptr;
    name.restore_clears = false;
    if (!name.characters) continue;
    unsigned bucket = bucket_of(name.text());
    // `realtype` stands there twice, so that the type numbers run on; the first one is the name.
    if (!find_in_chain(name.text(), bucket)) link_name(&name, bucket);
  }
  constexpr int kUserPath[] = {sys::setbbox, sys::moveto,  sys::rmoveto,   sys::lineto,
                               sys::rlineto, sys::curveto, sys::rcurveto,  sys::arc,
                               sys::arcn,    sys::arct,    sys::closepath, sys::ucache};
  for (uint8_t code = 0; code < std::size(kUserPath); ++code) {
    system_names[kUserPath[code]].user_path_code = code;
  }
}

name_record* lookup_name(std::string_view text) {
  if (text.size() > kLongestName) {
    raise_error(PsError::limitcheck);
    return nullptr;
  }
  return find_in_chain(text, bucket_of(text));
}

name_record* cache_name(std::string_view text) {
  if (text.size() > kLongestName) {
    raise_error(PsError::limitcheck);
    return nullptr;
  }
  unsigned bucket = bucket_of(text);
  if (name_record* known = find_in_chain(text, bucket)) return known;

  auto* name = static_cast<name_record*>(
      mm_vm_alloc_string(mm_vm_global, sizeof(name_record) + text.size()));
  if (!name) return nullptr;
  char* characters = reinterpret_cast<char*>(name + 1);
  std::copy(text.begin(), text.end(), characters);
  *name = system_record(-1, {characters, text.size()}, 0);
  name->save_level = static_cast<int16_t>(vm->save_level);
  name->serial = next_serial++;
  link_name(name, bucket);
  return name;
}

void purge_names(int level) {
  next_serial = sys::kCount;  // so that a job finds the same serials whatever ran before it
  for (name_record*& head : buckets) {
    while (head && head->save_level > level) head = head->next;
    for (name_record* name = head; name; name = name->next) {
      next_serial = std::max(next_serial, name->serial + 1);
      name->cache_dict = name->restore_clears ? nullptr : name->restore_dict;
      if (name->restore_clears) name->cache_value = nullptr;
    }
  }
}

}  // namespace rip
