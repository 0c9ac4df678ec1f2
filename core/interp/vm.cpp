// Allocation in PostScript VM, and the copies that are made before anything older than the current
// save level is overwritten.
#include "core/interp/vm.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/graphics/gstate.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm_format.h"
#include "memory/mm.h"
#include "memory/vm_pool.h"

namespace rip {

// What was overwritten, with the old contents behind it.
struct saved_slots {
  // Newest first. Every slot changed at one level hangs in the chain of the same save record.
  saved_slots* next;
  enum Kind : uint32_t { objects, dict, gstate } kind;
  uint32_t count;  // objects
  void* place;

  template <typename T>
  T* copies() {
    // add_saved_slots allocates header and copies as one block, so the old contents begin right
    // behind the header.
    return reinterpret_cast<T*>(this + 1);
  }
};

// Levels are even, so 64 levels need 32 records.
save_record save_records[kHighestLevel / 2];

namespace {

vm_context live_context;
// A function-local static is constructed on first use, so a hook may be registered even while
// other static objects are being initialised.
std::vector<RestoreHook>& restore_hooks() {
  static std::vector<RestoreHook> hooks;
  return hooks;
}

// The save whose restore puts back what is overwritten now.
int record_of(bool global) {
  // At save level 6 this is 2, the record of the save made at level 4. Global VM stops at 1, the
  // save around the job. At level 0 there is no record and the result is -1, so nothing may be
  // saved there.
  int newest = vm->save_level / 2 - 1;
  return global ? std::min(newest, 1) : newest;
}

saved_slots* add_saved_slots(saved_slots::Kind kind, void* place, size_t count, size_t bytes,
                             bool global) {
  mm_pool* pool = global ? mm_vm_global : mm_vm_local;
  // The block is allocated as a string although it contains objects; fix_saved therefore has to
  // show the collector what the copies refer to.
  auto* saved = static_cast<saved_slots*>(mm_vm_alloc_string(pool, sizeof(saved_slots) + bytes));
  if (!saved) return nullptr;
  // A reference to the head, so that assigning it below puts the new entry in front.
  saved_slots*& head = save_records[record_of(global)].context.saved;
  *saved = {head, kind, static_cast<uint32_t>(count), place};
  head = saved;
  return saved;
}

// The part of a dictionary that a restore puts back; how often it stands on the stack is not in it.
struct saved_dict {
  uint32_t used;
  // Pads `used` to 16 bytes, so that link starts on a whole object counted from the start of the
  // copy, which the pointer arithmetic in fix_saved relies on.
  uint32_t reserved[3];
  ps_object link;
  ps_object header;
};

}  // namespace

vm_context* vm = &live_context;

void vm_context_init() {
  live_context = vm_context{};
  internaldict = ps_null();  // that of an earlier run is gone
  restore_hooks().clear();   // and so is all that these kept
  for (save_record& record : save_records) record = save_record{};
  live_context.object_format = 2;
  // These three are copied once, so system_params must have its values before this runs.
  live_context.language_level = system_params.LanguageLevel;
  live_context.color_extension = system_params.ColorExtension;
  live_context.composite_fonts = system_params.CompositeFonts;
  for (ps_object& object : live_context.standard_files) object = ps_null();
  for (ps_object& object : live_context.hooks.objects) object = ps_null();
  for (float& real : live_context.hooks.reals) real = -1.0f;
}

// Written past the saving of old values: a restore selects a VM itself.
void font_directory_follow_vm() {
  // Until internaldict exists there is no directory to choose from, and a change of VM mode leaves
  // systemdict alone.
  if (!internaldict.is(PsType::dict)) return;
  const ps_object* directory =
      dict_lookup(internaldict, vm->global ? sys::GlobalFontDirectory : sys::FontDirectory);
  ps_object* entry = directory ? dict_lookup(systemdict, sys::FontDirectory) : nullptr;
  if (entry) *entry = *directory;
}

ps_object* vm_alloc_objects(size_t count) {
  mm_pool* pool = vm->global ? mm_vm_global : mm_vm_local;
  return static_cast<ps_object*>(mm_vm_alloc_objects(pool, count * sizeof(ps_object)));
}

uint8_t* vm_alloc_bytes(size_t count) {
  return static_cast<uint8_t*>(mm_vm_alloc_string(vm->global ? mm_vm_global : mm_vm_local, count));
}

bool make_array(size_t length, ps_object& array) {
  if (length > 0xffff) return raise_error(PsError::limitcheck);
  // Built in a local object and handed over at the end, so a failure leaves the caller's object as
  // it was.
  ps_object result = ps_simple(ps_tag(PsType::array, kUnlimited));
  result.flags = vm_flags(vm->global);
  result.length = static_cast<uint16_t>(length);
  if (length) {
    result.array = vm_alloc_objects(length);
    if (!result.array) return false;
    ps_object element = ps_null();
    // The nulls carry the array's own stamp. With a lower one, the first write to the new array
    // would copy them needlessly.
    element.set_level(result.level());
    std::fill_n(result.array, length, element);
  }
  array = result;
  return true;
}

bool make_string(size_t length, ps_object& string) {
  if (length > 0xffff) return raise_error(PsError::limitcheck);
  ps_object result = ps_simple(ps_tag(PsType::string, kUnlimited));
  result.flags = vm_flags(vm->global);
  result.length = static_cast<uint16_t>(length);
  if (length) {
    result.string = vm_alloc_bytes(length);
    if (!result.string) return false;
    std::memset(result.string, 0, length);
  }
  string = result;
  return true;
}

bool make_string(const char* text, size_t length, ps_object& string) {
  if (!make_string(length, string)) return false;
  if (length) std::memcpy(string.string, text, length);
  return true;
}

// Splits the range into runs of elements older than the current level and copies each run as one
// entry. At level 4, stamps 2 2 4 2 give a run of two and a run of one; the 4 is skipped.
bool save_objects_before_write(ps_object* first, size_t count, bool global) {
  int level = vm->save_level;
  // For global objects inside a job this stamp is above every level, so the test below passes over
  // them from then on.
  int stamp = vm_flags(global) & ps_object::kLevelMask;
  ps_object* end = first + count;
  while (first != end) {
    if (first->level() >= level) {
      ++first;
      continue;
    }
    ps_object* run = first;
    while (first != end && first->level() < level) ++first;
    size_t length = static_cast<size_t>(first - run);
    size_t bytes = length * sizeof(ps_object);
    saved_slots* saved = add_saved_slots(saved_slots::objects, run, length, bytes, global);
    // Runs handled before the failure stay saved and stamped, which agrees with what a restore
    // will put back.
    if (!saved) return false;
    std::memcpy(saved->copies<ps_object>(), run, bytes);
    // Stamped only after the copy is taken: the copy keeps the old stamp, and a restore brings
    // that back too.
    for (ps_object* object = run; object != first; ++object) object->set_level(stamp);
  }
  return true;
}

// Copies the whole table whatever the number of entries in use. It tests no stamp itself, so every
// call adds another copy.
bool save_dict_before_write(dict_body* body) {
  bool global = body->header.global();
  size_t slots = body->capacity * sizeof(dict_slot);
  saved_slots* saved =
      add_saved_slots(saved_slots::dict, body, 0, sizeof(saved_dict) + slots, global);
  if (!saved) return false;
  auto* copy = saved->copies<saved_dict>();
  *copy = {body->used, {}, body->link, body->header};
  std::memcpy(copy + 1, body->slots(), slots);
  // Must follow the copying, which has to take the old flags.
  body->header.flags = body->link.flags = vm_flags(global);
  return true;
}

bool save_gstate_before_write(gstate_record* gstate, bool global) {
  constexpr size_t kSize = sizeof(gstate_record);
  saved_slots* saved = add_saved_slots(saved_slots::gstate, gstate, 1, kSize, global);
  if (!saved) return false;
  // The memory is raw, so a record is constructed in it before gstate_copy assigns to it.
  auto* copy = new (saved->copies<void>()) gstate_record;
  if (!gstate_copy(*copy, *gstate)) {
    // Takes the entry off the chain again, or a restore would put back a copy that was never
    // completed.
    save_records[record_of(global)].context.saved = saved->next;
    return false;
  }
  static_cast<gstate_identity&>(*copy) = *gstate;
  // Reached only when the copy is complete; after a failure the object keeps its old stamp.
  gstate->save_level = vm_flags(global) & ps_object::kLevelMask;
  return true;
}

namespace {

void put_back(saved_slots& saved) {
  std::memcpy(saved.place, saved.copies<ps_object>(), saved.count * sizeof(ps_object));
}

void put_back_dict(saved_slots& saved) {
  auto* body = static_cast<dict_body*>(saved.place);
  auto* copy = saved.copies<saved_dict>();
  body->used = copy->used;
  // No copy of free_end was kept, and its present value belongs to the contents being replaced, so
  // it is reset.
  body->free_end = 0;
  body->link = copy->link;
  body->header = copy->header;
  // The capacity is not in the copy either: it must still be the one the body had when it was
  // saved.
  std::memcpy(body->slots(), copy + 1, body->capacity * sizeof(dict_slot));
}

void put_back_gstate(saved_slots& saved, int target) {
  auto* gstate = static_cast<gstate_record*>(saved.place);
  auto* copy = saved.copies<gstate_record>();
  // The object itself is about to be freed with its VM, so only what the copy holds is released.
  if (mm_vm_is_newer(target / 2, gstate)) return gstate_free(*copy);
  // What the object holds now must be released before the assignment overwrites it.
  gstate_free(*gstate);
  copy->next = gstate->next;  // the list of such objects has gone on
  *gstate = *copy;
  // While it lay here no walk over the graphics states reached it.
  gstate_forget_dl_references(*gstate);
  gstate_text_forget_cache(gstate->text);
}

}  // namespace

// Undoes one save. A restore from save level 6 to 2 has to call it for 4 and then for 2, so that
// the oldest contents are written last.
void put_back_saved_slots(int level, int target) {
  saved_slots*& head = save_records[level / 2].context.saved;
  for (saved_slots* saved = head; saved; saved = saved->next) {
    switch (saved->kind) {
      case saved_slots::objects:
        put_back(*saved);
        break;
      case saved_slots::dict:
        put_back_dict(*saved);
        break;
      case saved_slots::gstate:
        put_back_gstate(*saved, target);
        break;
    }
  }
  // The entries lie in VM that a restore may free, so the record must not go on pointing to them.
  head = nullptr;
}

namespace {

// The old contents, and the place that they will be written to.
void fix_saved(ScanState& state, saved_slots& saved) {
  auto keep_copies = [&](size_t bytes) { vm_fix_record(state, &saved, sizeof saved + bytes); };
  if (saved.kind == saved_slots::gstate) {
    keep_copies(sizeof(gstate_record));
    // The place is kept as well as the copy, since a restore writes there even if nothing else
    // refers to it any more.
    fix_gstate(state, *static_cast<gstate_record*>(saved.place));
    return fix_gstate_fields(state, *saved.copies<gstate_record>());
  }
  ps_object* first = saved.copies<ps_object>();
  ps_object* end = first + saved.count;
  if (saved.kind == saved_slots::dict) {
    auto* body = static_cast<dict_body*>(saved.place);
    fix_dict(state, body);
    first = &saved.copies<saved_dict>()->link;
    // Link and header, then two objects for each slot: a capacity of 10 makes 22.
    end = first + 2 + 2 * body->capacity;
  } else {
    vm_fix_grains(state, saved.place, saved.count * sizeof(ps_object));
  }
  // Measured from the start of the copies, so for a dictionary the words before link are counted
  // too.
  keep_copies(static_cast<size_t>(end - saved.copies<ps_object>()) * sizeof(ps_object));
  ps_object_scan(state, first, end);
}

void fix_context(ScanState& state, const vm_context& context) {
  for (const ps_object& file : context.standard_files) fix_object(state, file);
  for (const ps_object& hook : context.hooks.objects) fix_object(state, hook);
  // The parameters that are objects. Another one added to the context needs a place here, or
  // nothing in this walk keeps its memory.
  for (const ps_object* parameter : {&context.user.TransferFunction, &context.pdf.PageRange,
                                     &context.pdf.OwnerPasswords, &context.pdf.UserPasswords}) {
    fix_object(state, *parameter);
  }
}

}  // namespace

void fix_save_levels(ScanState& state) {
  fix_context(state, *vm);
  // Only records of saves still in force: at save level 6 those of 0, 2 and 4.
  for (int level = 0; level < vm->save_level; level += 2) {
    const vm_context& context = save_records[level / 2].context;
    fix_context(state, context);
    for (saved_slots* saved = context.saved; saved; saved = saved->next) fix_saved(state, *saved);
  }
}

void register_restore_hook(RestoreHook hook) {
  // A hook registered twice still runs once.
  if (std::find(restore_hooks().begin(), restore_hooks().end(), hook) == restore_hooks().end()) {
    restore_hooks().push_back(hook);
  }
}

bool run_restore_hooks(int level) {
  for (RestoreHook hook : restore_hooks()) {
    // The first failure stops the rest; hooks that ran before it are not undone.
    if (!hook(level)) return false;
  }
  return true;
}

}  // namespace rip
