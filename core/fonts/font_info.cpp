// What is known of each font beyond its own dictionary: FontInfo in internaldict, by font. Programs
// define a font again with another encoding or size; the record leads back to the first one.
#include <vector>

#include "core/fonts/fonts.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/stack.h"
#include "core/interp/vm_format.h"
#include "memory/hash_chains.h"
#include "memory/vm_pool.h"

namespace rip {
namespace {

bool same_object(const ps_object& a, const ps_object& b) {
  return a.type() == b.type() && a.length == b.length && a.bits == b.bits;
}

// In both the same, or in neither.
bool same_entry(const ps_object& a, const ps_object& b, int name) {
  const ps_object* in_a = dict_lookup(a, name);
  const ps_object* in_b = dict_lookup(b, name);
  return in_a && in_b ? same_object(*in_a, *in_b) : !in_a && !in_b;
}

bool in_both(const ps_object& a, const ps_object& b, int name) {
  return dict_lookup(a, name) && same_entry(a, b, name);
}

bool has_outlines(int32_t type) {
  return type == 1 || type == 2 || type == 4 || type == 5 || type == 42 || type == 111;
}

// What a copy of a font usually changes.
bool may_differ(const ps_object& key) {
  for (int name : {sys::FID, sys::Encoding, sys::FontMatrix, sys::Metrics, sys::Metrics2,
                   sys::OrigFont, sys::ScaleMatrix, sys::WMode}) {
    if (is_sys_name(key, name)) return true;
  }
  return false;
}

bool same_font(const ps_object& known, const ps_object& font) {
  const ps_object* type = dict_lookup(font, sys::FontType);
  if (!type || !type->is(PsType::integer) || !in_both(known, font, sys::FontType)) return false;
  if (in_both(known, font, sys::UniqueID) || in_both(known, font, sys::XUID)) return true;
  if (has_outlines(type->integer)) {
    return same_entry(known, font, sys::sfnts) && same_entry(known, font, sys::CharStrings) &&
           same_entry(known, font, sys::FontBBox) && same_entry(known, font, sys::Private);
  }
  return dict_each(known, [&](const ps_object& key, ps_object& value) {
    bool counts = key.is(PsType::name) && !may_differ(key);
    const ps_object* other = counts ? dict_lookup(font, key) : &value;
    return other && same_object(*other, value);
  });
}

// ---------------------------------------------------------------- finding candidates

// Two fonts can only be the same when they have a mark in common: an identifier, their outlines,
// or, for those made of procedures, one entry of the earlier. Marks lie in local VM, as FontInfo
// does.
struct Mark {
  uint32_t hash;
  int level;
  ps_object font;
  Mark* chained;
  Mark* older;
};
uint32_t mark_hash(const Mark& mark) {
  return mark.hash;
}
HashChains<Mark, &Mark::chained, mark_hash> marks;
Mark* newest_mark;

uint32_t entry_hash(uint32_t hash, const ps_object& key, const ps_object* value) {
  hash = hash_mix(hash, key.bits);
  return value ? hash_mix(hash_mix(hash, value->length), value->bits) : hash;
}

std::vector<uint32_t> identifying_marks(const ps_object& font, bool outlines) {
  std::vector<uint32_t> hashes;
  for (int name : {sys::UniqueID, sys::XUID}) {
    const ps_object* value = dict_lookup(font, name);
    if (value) hashes.push_back(entry_hash(0, sys_name(name), value));
  }
  if (!outlines) return hashes;
  uint32_t hash = 0;
  for (int name : {sys::FontType, sys::sfnts, sys::CharStrings, sys::FontBBox, sys::Private}) {
    hash = entry_hash(hash, sys_name(name), dict_lookup(font, name));
  }
  hashes.push_back(hash);
  return hashes;
}

std::vector<uint32_t> entry_marks(const ps_object& font) {
  std::vector<uint32_t> hashes;
  dict_each(font, [&](const ps_object& key, ps_object& value) {
    if (key.is(PsType::name) && !may_differ(key)) hashes.push_back(entry_hash(0, key, &value));
    return true;
  });
  return hashes;
}

bool add_mark(uint32_t hash, const ps_object& font) {
  Mark* mark = vm_new<Mark>(mm_vm_local);
  if (!mark) return false;
  *mark = {hash, vm->save_level, font, nullptr, newest_mark};
  marks.add(*(newest_mark = mark));
  return true;
}

const Mark* find_same(uint32_t hash, const ps_object& font) {
  return marks.find(
      hash, [&](const Mark& mark) { return mark.hash == hash && same_font(mark.font, font); });
}

// One that no font has yet, if there is one, so that few share it.
uint32_t rare_mark(const std::vector<uint32_t>& hashes) {
  for (uint32_t hash : hashes) {
    if (!marks.find(hash, [&](const Mark& mark) { return mark.hash == hash; })) return hash;
  }
  return hashes.front();
}

// Finds an earlier font that is the same, else null, and leaves the marks that are new.
bool match_font(const ps_object& font, ps_object& earlier) {
  const ps_object* type = dict_lookup(font, sys::FontType);
  if (!type || !type->is(PsType::integer)) return true;
  const bool outlines = has_outlines(type->integer);
  for (uint32_t hash : identifying_marks(font, outlines)) {
    const Mark* same = find_same(hash, font);
    if (!same && !add_mark(hash, font)) return false;
    if (same && earlier.is(PsType::null)) earlier = same->font;
  }
  if (outlines || !earlier.is(PsType::null)) return true;
  const std::vector<uint32_t> hashes = entry_marks(font);
  for (uint32_t hash : hashes) {
    const Mark* same = find_same(hash, font);
    if (same && same->font.dict != font.dict) return earlier = same->font, true;
  }
  return add_mark(rare_mark(hashes), font);
}

bool forget_marks(int level) {
  for (; newest_mark && newest_mark->level > level; newest_mark = newest_mark->older) {
    marks.remove(*newest_mark);
  }
  return true;
}

void fix_marks(ScanState& state) {
  for (const Mark* mark = newest_mark; mark; mark = mark->older) {
    vm_fix_record(state, mark, sizeof *mark);
    fix_object(state, mark->font);
  }
}

// While the font's own file is being run, if only through its eexec filter, it comes from the data
// folder and not from the job.
bool loading_font_file() {
  const ps_object* file = userdict_lookup(sys_name(sys::FontFile));
  if (!file || !file->is(PsType::file)) return false;
  for (int i = 0; i < execution_stack.count(); ++i) {
    const ps_object& entry = *stack_index(i, execution_stack);
    if (entry.is(PsType::file) && same_object(entry, *file)) return true;
  }
  return false;
}

}  // namespace

void font_info_init() {
  marks = decltype(marks)(mm_pool_temp);
  newest_mark = nullptr;
  register_restore_hook(forget_marks);
  register_vm_table(fix_marks);
}

bool font_info_lookup(const ps_object& font, ps_object& base_name, ps_object& base,
                      bool& embedded) {
  const ps_object* record =
      font_entry(font_value(internaldict, sys::FontInfo), original_font(font));
  if (!record || !record->is(PsType::dict)) return false;
  base_name = font_value(*record, sys::BaseFontName);
  base = font_value(*record, sys::BaseFont);
  embedded = font_value(*record, sys::Embedded).integer;
  return base.is(PsType::dict);
}

bool font_info_record(const ps_object& font, const ps_object& key) {
  const ps_object* found = dict_lookup(internaldict, sys::FontInfo);
  if (!found || !found->is(PsType::dict)) return true;  // not before the boot files have run
  const ps_object all = *found;
  if (dict_lookup_checked(all, font)) return true;

  ps_object base_name = key, base = font;
  bool embedded = !loading_font_file();
  ps_object earlier = ps_null();
  if (!match_font(font, earlier)) return false;
  const ps_object* known = earlier.is(PsType::dict) ? dict_lookup_checked(all, earlier) : nullptr;
  if (known && known->is(PsType::dict)) {
    const ps_object* name = dict_lookup(*known, sys::BaseFontName);
    const ps_object* first = dict_lookup(*known, sys::BaseFont);
    if (name && first) {
      base_name = *name;
      base = *first;
      embedded = true;
    }
  }
  VmMode local(false);
  ps_object record;
  return dict_create(4, record) && dict_insert_name(record, sys::BaseFontName, base_name) &&
         dict_insert_name(record, sys::BaseFont, base) &&
         dict_insert_name(record, sys::Embedded, ps_boolean(embedded)) &&
         dict_insert_name(record, sys::FontName, key) && dict_insert(all, font, record);
}

}  // namespace rip
