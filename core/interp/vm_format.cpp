// What each type of object keeps alive. Objects that are reached wait for their own turn, so no
// depth of arrays or dictionaries makes this recurse.
#include "core/interp/vm_format.h"

#include <algorithm>
#include <vector>

#include "core/devices/files/file_lists.h"
#include "core/devices/filters/filter.h"
#include "core/graphics/gstate.h"
#include "core/interp/dict.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "memory/vm_pool.h"

namespace rip {
namespace {

// Filled by register_vm_table and walked as part of the roots.
std::vector<VmTableScan> tables;

void fix_file(ScanState& state, const file_record* file) {
  // Follows a filter down to the files beneath it, for as long as vm_fix_record reports a record
  // that still has to be followed.
  for (; file && vm_fix_record(state, file, sizeof *file); file = file->underlying) {
    // The size is signed; a negative one would become enormous in the cast.
    if (file->buffer_size > 0) vm_fix_grains(state, file->buffer, size_t(file->buffer_size));
    vm_fix_grains(state, file->name, file_name_room(*file));
    fix_object(state, file->stream_dict);
  }
}

}  // namespace

void fix_name(ScanState& state, const name_record& name) {
  // The characters lie directly behind the record.
  vm_fix_record(state, &name, sizeof name + name.length);
}

// Keeps the body in two parts: the fields before link as a record, and everything from link on as
// a run of objects. The slots are not visited here but when ps_object_scan reaches them.
void fix_dict(ScanState& state, dict_body* dict) {
  constexpr size_t kHead = offsetof(dict_body, link);
  if (!vm_fix_record(state, dict, kHead)) return;
  vm_fix_grains(state, &dict->link, sizeof *dict - kHead + dict->capacity * sizeof(dict_slot));
}

void fix_gstate_fields(ScanState& state, const gstate_record& gstate) {
  gstate_each_object(gstate, [&](const ps_object& object) { fix_object(state, object); });
  const gstate_text& text = gstate.text;
  // The six objects below count only while the text set-up is valid.
  if (!text.setup_valid) return;
  for (const ps_object* object : {&text.glyph_font, &text.encoding, &text.char_strings,
                                  &text.metrics, &text.metrics2, &text.cdevproc}) {
    fix_object(state, *object);
  }
}

void fix_gstate(ScanState& state, const gstate_record& gstate) {
  if (vm_fix_record(state, &gstate, sizeof gstate)) fix_gstate_fields(state, gstate);
}

void fix_object(ScanState& state, const ps_object& object) {
  switch (object.type()) {
    case PsType::name:
      return fix_name(state, *object.name);
    case PsType::string:
      return vm_fix_grains(state, object.string, object.length);
    case PsType::array:
    case PsType::packed_array:
      // Keeps just the elements this object spans; what they refer to is found when they are
      // scanned themselves.
      return vm_fix_grains(state, object.array, object.length * sizeof(ps_object));
    case PsType::dict:
      return fix_dict(state, object.dict);
    case PsType::file:
      return fix_file(state, object.file);
    case PsType::gstate:
      return fix_gstate(state, *object.gstate);
    case PsType::long_string:
      if (!vm_fix_record(state, object.longstring, sizeof(long_string))) return;
      return vm_fix_grains(state, object.longstring->bytes, object.longstring->length);
    case PsType::operator_:
      if (!vm_fix_record(state, object.op, sizeof(operator_entry))) return;
      return fix_name(state, *object.op->name);
    default:
      return;
  }
}

bool ps_object_scan(ScanState& state, void* base, void* limit) {
  // The range must be a whole number of objects, since the loop ends only on meeting limit
  // exactly.
  for (auto* object = static_cast<ps_object*>(base); object != limit; ++object) {
    fix_object(state, *object);
  }
  return true;
}

bool ps_vm_roots_scan(ScanState& state) {
  fix_name_table(state);
  fix_save_levels(state);
  fix_idioms(state);
  for (VmTableScan scan : tables) scan(state);
  // Has to come before the walk over the file lists, which would otherwise keep these filters
  // alive.
  forget_closed_filters(-1);  // kept only to be used again
  for (const file_record* file : file_lists) {
    for (; file; file = file->next) fix_file(state, file);
  }
  return gstates_forall([&](gstate_record& gstate) {
    // The result is ignored on purpose: the fields must be followed even where the record itself
    // needs no keeping.
    vm_fix_record(state, &gstate, sizeof gstate);  // those of the stack lie in no VM
    fix_gstate_fields(state, gstate);
    return true;
  });
}

void register_vm_table(VmTableScan scan) {
  // A scan registered again is not added twice.
  if (std::ranges::find(tables, scan) == tables.end()) tables.push_back(scan);
}

void vm_format_init() {
  // Tables must therefore be registered after this call, or they are forgotten.
  tables.clear();  // those of an earlier run
  for (mm_pool* pool : {mm_vm_local, mm_vm_global}) pool->vm->set_object_scan(ps_object_scan);
}

}  // namespace rip
