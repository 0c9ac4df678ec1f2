// The store of parsed records.
#include "core/colour/cie/parsed_record.h"

#include <algorithm>
#include <vector>

#include "core/colour/color_space.h"
#include "core/interp/access.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

struct Entry {
  uint64_t fingerprint;
  bool global;  // what a global graphics state refers to must not stand for a local twin
  parsed_record* record;
};

constexpr ptrdiff_t kMostKept = 32;
std::vector<Entry> entries;  // the last used at the end

// Tables are large, and a page may change its rendering for each object. So read-only dictionaries,
// as resources are, aren't looked through again until a restore, when others may take their place.
struct Known {
  ps_object dictionary;
  parsed_record* record;
};
std::vector<Known> known;

template <typename Condition>
bool drop_if(Condition condition) {
  known.clear();
  return std::erase_if(entries, [&](const Entry& entry) {
           if (!condition(*entry.record)) return false;
           entry.record->release();
           return true;
         }) > 0;
}

bool is_spare(const parsed_record& record) {
  return !record.is_shared() && record.can_be_read_again();
}

void make_room() {
  ptrdiff_t excess = std::ssize(entries) - kMostKept;
  drop_if([&](const parsed_record& record) { return is_spare(record) && excess-- >= 0; });
}

}  // namespace

void parsed_record::refer_to(const ps_object& object) {
  if (object.type() < PsType::name) return;
  while (level_ < vm->save_level && mm_vm_is_newer(level_ / 2, object.pointer)) level_ += 2;
}

Shared<parsed_record> parsed_record_get(const ps_object& object,
                                        const std::function<parsed_record*()>& create) {
  const bool is_constant = object.is(PsType::dict) && !writable(object);
  const auto is_same = [&](const Known& one) { return one.dictionary.bits == object.bits; };
  if (is_constant) {
    const auto same = std::ranges::find_if(known, is_same);
    if (same != known.end()) return Shared<parsed_record>(same->record);
  }
  const uint64_t fingerprint = contents_fingerprint(object);
  auto found = std::ranges::find_if(entries, [&](const Entry& entry) {
    return entry.fingerprint == fingerprint && entry.global == object.global();
  });
  if (found != entries.end()) {
    std::rotate(found, found + 1, entries.end());
    if (std::ssize(known) > kMostKept) known.clear();
    if (is_constant) known.push_back({object, entries.back().record});
    return Shared<parsed_record>(entries.back().record);
  }
  make_room();
  Shared<parsed_record> record(create());
  if (!record || !record->read(object)) return {};
  record->add_reference();
  entries.push_back({fingerprint, object.global(), record.get()});
  return record;
}

void parsed_records_init() {
  known.clear();
  entries.clear();
}

void parsed_records_restore(int level) {
  drop_if([level](const parsed_record& record) { return !record.outlives_restore(level); });
}

bool parsed_records_purge() {
  return drop_if(is_spare);
}

}  // namespace rip
