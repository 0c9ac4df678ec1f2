// What is known of each font beyond its own dictionary: FontInfo in internaldict, by font. Programs
// define a font again with another encoding or size; the record leads back to the first one.
#include "core/fonts/fonts.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/stack.h"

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
    const ps_object* other = may_differ(key) ? &value : dict_lookup(font, key);
    return other && same_object(*other, value);
  });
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

bool font_info_record(const ps_object& font, const ps_object& key) {
  const ps_object* found = dict_lookup(internaldict, sys::FontInfo);
  if (!found || !found->is(PsType::dict)) return true;  // not before the boot files have run
  const ps_object all = *found;
  if (dict_lookup_checked(all, font)) return true;

  ps_object base_name = key, base = font;
  bool embedded = !loading_font_file();
  dict_each(all, [&](const ps_object& known, ps_object& record) {
    if (!known.is(PsType::dict) || !record.is(PsType::dict) || !same_font(known, font)) return true;
    const ps_object* name = dict_lookup(record, sys::BaseFontName);
    const ps_object* first = dict_lookup(record, sys::BaseFont);
    if (!name || !first) return true;
    base_name = *name;
    base = *first;
    embedded = true;
    return false;
  });
  VmMode local(false);
  ps_object record;
  return dict_create(4, record) && dict_insert_name(record, sys::BaseFontName, base_name) &&
         dict_insert_name(record, sys::BaseFont, base) &&
         dict_insert_name(record, sys::Embedded, ps_boolean(embedded)) &&
         dict_insert_name(record, sys::FontName, key) && dict_insert(all, font, record);
}

}  // namespace rip
