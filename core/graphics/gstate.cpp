// The stack of graphics states: pushing, restoring, and what walks over all of them.
#include "core/graphics/gstate.h"

#include <new>

#include "core/colour/gstate_color.h"
#include "core/dl/device_operations.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/ctm.h"
#include "core/graphics/gstate_objects.h"
#include "core/graphics/gstate_tags.h"
#include "core/graphics/imposition.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/paths/path_shape.h"
#include "core/halftone/halftone_install.h"
#include "core/interp/errors.h"
#include "core/interp/vm.h"
#include "core/seams/pdf.h"
#include "core/separation/colorant_set.h"
#include "memory/mm.h"

namespace rip {

gstate_record* current_gstate = nullptr;
gstate_record* saved_gstate = nullptr;

namespace {

uint32_t last_id = 0;
int records_in_use = 0;
// Records that a restore has taken off the stack and not freed yet. What it runs meanwhile may drop
// things that they refer to.
gstate_record* discarded = nullptr;

// gsave and grestore come in thousands, at little depth.
constexpr int kSpareRecords = 24;
gstate_record* spare_records = nullptr;

gstate_record* record_alloc() {
  void* block = spare_records;
  if (block) {
    spare_records = spare_records->next;
  } else {
    block = mm_alloc(mm_pool_temp, sizeof(gstate_record));
    if (!block) return nullptr;
  }
  ++records_in_use;
  return new (block) gstate_record;
}

void record_release(gstate_record* record) {
  if (--records_in_use < kSpareRecords) {
    record->next = spare_records;
    spare_records = record;
  } else {
    mm_free(mm_pool_temp, record, sizeof(gstate_record));
  }
}

void free_discarded() {
  while (discarded) {
    gstate_record* record = discarded;
    discarded = record->next;
    gstate_free(*record);
    record_release(record);
  }
}

bool copy_state(gstate_record& to, const gstate_record& from, bool with_path) {
  path_record path;
  if (with_path && !path_copy(path, from.path)) return false;
  gstate_identity identity = to;
  to = from;
  static_cast<gstate_identity&>(to) = identity;
  to.path = path;
  gstate_colour_copy(to.colour, from.colour);
  if (to.colorants) colorant_set_addref(to.colorants);
  clip_chain_addref(to.clip.chain);
  clipsave_chain_addref(to.clip.clipsaves);
  if (to.hooks) hook_tables_addref(to.hooks);
  if (to.tags) gstate_tags_addref(to.tags);
  return true;
}

void keep_device(gstate_record& to, const gstate_record& from) {
  to.device_kind = from.device_kind;
  to.device = from.device;
  if (from.colorants) colorant_set_addref(from.colorants);
  if (to.colorants) colorant_set_release(to.colorants);
  to.colorants = from.colorants;  // those of the raster that goes on
  to.stroke_adjust = from.stroke_adjust;
  to.smoothness = from.smoothness;
}

// What the incoming state takes over from the one that it replaces. The halftone phase belongs to
// the device rather than to the state.
void inherit(gstate_record& to, const gstate_record& from, const device_transition& transition) {
  if (transition.keep_device) keep_device(to, from);
  if (transition.keep_device || !transition.to_page_device || !transition.serials_differ) {
    to.halftone_phase[0] = from.halftone_phase[0];
    to.halftone_phase[1] = from.halftone_phase[1];
  }
}

void discard_down_to(gstate_record& target) {
  while (saved_gstate != &target) {
    gstate_record* record = saved_gstate;
    current_gstate->id = record->id;  // it takes the place of what was pushed on the target
    saved_gstate = record->next;
    record->next = discarded;
    discarded = record;
  }
  current_gstate->next = saved_gstate;
}

bool on_stack(const gstate_record* target) {
  const gstate_record* record = saved_gstate;
  while (record && record != target) record = record->next;
  return record;
}

// The device, halftone and clip of the state that has just become current.
bool settle(const device_transition& transition, bool had_hooks) {
  gstate_record& gstate = *current_gstate;
  const ps_matrix ctm = gstate.ctm;  // procedures of the halftone and the page device may change it
  bool ok = true;
  if (!transition.keep_device) select_device_operations(gstate.device_kind);
  if (transition.keep_device ||
      (page_frame.imposition && gstate.clip.page_stamp != imposition.page_stamp)) {
    clip_reevaluate();
  }
  if (transition.must_deactivate) {
    ok = page_device_reinstall(gstate);
    // Nothing that runs meanwhile should throw the state away; if it does, the page is lost, no
    // more.
    if (current_gstate != &gstate) return raise_error(PsError::undefinedresult);
    if (!ok) {
      gstate.device_kind = DeviceKind::null_device;
      select_device_operations(gstate.device_kind);
    }
  }
  ok = ok && halftone_follow_gstate(&gstate);
  gstate.ctm = ctm;
  ctm_changes = kAllChanged;
  if (had_hooks && !gstate.hooks) dl_hooks_reset();
  return ok;
}

}  // namespace

// ---------------------------------------------------------------- the stack

bool gstate_stack_init() {
  // The memory of an earlier run is gone, and every record with it.
  spare_records = discarded = saved_gstate = nullptr;
  records_in_use = 0;
  last_id = 0;
  ctm_changes = kAllChanged;
  gstate_objects_init();
  dl_hooks_init();
  if (mm_sac_absent(mm_pool_temp)) {
    // A large drawing is copied, filled and stroked in the memory of the last one: fresh pages cost
    // more than what is done in them.
    const mm_sac_class classes[] = {{sizeof(subpath_record), 1 << 15},
                                    {sizeof(path_segment), 1 << 18},
                                    {sizeof(clip_record), 128}};
    if (!mm_sac_create(mm_pool_temp, classes)) return false;
  }
  current_gstate = record_alloc();
  if (!current_gstate) return false;
  current_gstate->id = gstate_next_id();
  current_gstate->kind = PushKind::current;
  return gstate_colour_init(*current_gstate);
}

uint32_t gstate_next_id() {
  return ++last_id;
}

bool gstate_push(PushKind kind) {
  gstate_record* record = record_alloc();
  if (!record) return raise_error(PsError::VMerror);
  // A character procedure begins with an empty path.
  if (!copy_state(*record, *current_gstate, kind != PushKind::character)) {
    record_release(record);
    return false;
  }
  record->id = gstate_next_id();
  record->kind = PushKind::current;
  record->save_level = vm->save_level;
  record->next = saved_gstate = current_gstate;
  saved_gstate->kind = kind;
  current_gstate = record;
  return true;
}

void gstate_discard_saved() {
  gstate_record* record = saved_gstate;
  saved_gstate = current_gstate->next = record->next;
  current_gstate->id = record->id;  // by which the push below it is still known
  gstate_free(*record);
  record_release(record);
}

bool gstate_restore(gstate_record& target, RestoreHow how, const device_transition* given) {
  bool stacked = target.kind != PushKind::object;
  uint32_t id = target.id;
  const bool elsewhere = target.hooks != current_gstate->hooks ||
                         target.tags != current_gstate->tags ||
                         target.device.serial != current_gstate->device.serial ||
                         target.page_device.pointer != current_gstate->page_device.pointer;
  if (elsewhere && !end_vignette_run()) return false;
  device_transition transition = given ? *given : deactivate_page_device(target);
  if (!given && transition.ends_something()) {
    if (!end_page_on_deactivation(transition)) return false;
    // The job's EndPage may have thrown the state away.
    if (stacked && !(on_stack(&target) && target.id == id)) {
      return raise_error(PsError::undefinedresult);
    }
  }

  gstate_record* old = current_gstate;
  const bool had_hooks = old->hooks;
  if (how == RestoreHow::pop) {
    discard_down_to(target);
    inherit(target, *old, transition);
    gstate_free(*old);
    record_release(old);
    current_gstate = &target;
    saved_gstate = target.next;
    target.kind = PushKind::current;
  } else {
    // Copied aside first: without memory for the path nothing has changed.
    gstate_record copy;
    if (!copy_state(copy, target, true)) return false;
    if (how == RestoreHow::unwind) discard_down_to(target);
    inherit(copy, *old, transition);
    gstate_free(*old);
    static_cast<gstate_identity&>(copy) = *old;
    *old = copy;
  }
  bool ok = settle(transition, had_hooks);
  free_discarded();
  return ok && (given || begin_page_after_device_change(transition));
}

gstate_record* gstate_find_pushed(uint32_t id) {
  for (gstate_record* record = current_gstate; record->next; record = record->next) {
    if (record->id == id) return record->next;
    PushKind below = record->next->kind;
    if (below >= PushKind::form && below <= PushKind::character) {
      raise_error(PsError::invalidrestore);
      return nullptr;
    }
  }
  raise_error(PsError::undefinedresult);
  return nullptr;
}

bool gstate_restore_to_id(uint32_t id, const device_transition* transition) {
  gstate_record* target = gstate_find_pushed(id);
  return target && gstate_restore(*target, RestoreHow::pop, transition);
}

// ---------------------------------------------------------------- contents

bool gstate_copy(gstate_record& to, const gstate_record& from) {
  if (!copy_state(to, from, true)) return false;
  // The source may have lain where no walk over the graphics states reaches it.
  gstate_forget_dl_references(to);
  gstate_text_forget_cache(to.text);
  return true;
}

void gstate_free(gstate_record& gstate) {
  path_free(gstate.path.first_subpath);
  path_init(gstate.path);
  clip_chain_release(gstate.clip.chain);
  clipsave_chain_release(gstate.clip.clipsaves);
  gstate.clip = {};
  gstate_colour_release(gstate.colour);
  gstate.colour = {};
  if (gstate.colorants) colorant_set_release(gstate.colorants);
  gstate.colorants = nullptr;
  if (gstate.hooks) hook_tables_release(std::exchange(gstate.hooks, nullptr));
  if (gstate.tags) gstate_tags_release(std::exchange(gstate.tags, nullptr));
}

void gstate_each_object(const gstate_record& gstate, const ObjectVisitor& each) {
  for (const ps_object* object : {&gstate.line.dash_array, &gstate.device_object,
                                  &gstate.page_device, &gstate.text.font, &gstate.text.root_font}) {
    each(*object);
  }
  gstate_colour_each_object(gstate.colour, each);
  hook_tables_each_object(gstate.hooks, each);
  each(gstate_tags_declaration(gstate.tags));
}

bool gstate_refs_global(const gstate_record& gstate) {
  bool global = true;
  gstate_each_object(gstate, [&](const ps_object& object) {
    global = global && (!object.is_composite() || object.global());
  });
  return global;
}

// ---------------------------------------------------------------- all of them

bool gstate_walk(GstateVisitor each, void* argument, bool current_too) {
  for (gstate_record* first : {current_too ? current_gstate : saved_gstate, discarded,
                               gstate_objects_local, gstate_objects_global}) {
    for (gstate_record* record = first; record; record = record->next) {
      if (!each(*record, argument)) return false;
    }
  }
  return pdf_forall_gstates([&](gstate_record& gstate) { return each(gstate, argument); });
}

namespace {

// States share their older clips, which one sweep over all of them passes only once.
uint32_t sweep = 0;

void forget_clip_elements(clip_record* chain) {
  for (; chain && std::exchange(chain->sweep, sweep) != sweep; chain = chain->next) {
    chain->element = nullptr;
  }
}

void forget_clip_elements(clip_state& clip) {
  clip.element = nullptr;
  forget_clip_elements(clip.chain);
  for (clipsave_record* save = clip.clipsaves; save && std::exchange(save->sweep, sweep) != sweep;
       save = save->clip.clipsaves) {
    save->clip.element = nullptr;
    forget_clip_elements(save->clip.chain);
  }
}

void begin_sweep() {
  if (++sweep == 0) sweep = 1;  // 0 is what new records have
}

// Records are shared, so each is stamped once it has moved.
void transform_clips(clip_record* chain, const ps_matrix& matrix) {
  for (; chain && chain->page_stamp != imposition.page_stamp; chain = chain->next) {
    path_transform(chain->path, matrix);
    chain->page_stamp = imposition.page_stamp;
  }
}

}  // namespace

void gstate_forget_dl_references(gstate_record& gstate) {
  begin_sweep();
  forget_clip_elements(gstate.clip);
}

bool gstates_retransform(const ps_matrix& new_base, uint32_t device_serial) {
  begin_sweep();
  ctm_changes = kAllChanged;
  return gstates_forall(
      [&](gstate_record& gstate) {
        if (gstate.device.serial != device_serial) return true;
        ps_matrix from, to;
        matrix_mult(gstate.device.page_base, gstate.device.matrix, from);
        matrix_mult(new_base, gstate.device.matrix, to);
        if (!matrix_inverse(from, from)) return false;
        // By way of what the job sees: where two states are alike, so is what they paint.
        ps_matrix seen;
        matrix_mult(gstate.ctm, from, seen);
        matrix_mult(seen, gstate.device.matrix, seen);
        matrix_clean(seen);
        if (!matrix_on_page(seen, gstate.device.matrix, new_base, gstate.ctm)) return false;
        matrix_mult(from, to, to);
        matrix_clean(to);
        gstate.device.page_base = new_base;
        gstate_text_ctm_changed(gstate.text);
        path_transform(gstate.path, to);
        transform_clips(gstate.clip.chain, to);
        for (clipsave_record* save = gstate.clip.clipsaves; save; save = save->clip.clipsaves) {
          transform_clips(save->clip.chain, to);
        }
        forget_clip_elements(gstate.clip);
        return true;
      },
      false);
}

void gstates_reset_dl_references() {
  begin_sweep();
  gstates_forall([](gstate_record& gstate) {
    forget_clip_elements(gstate.clip);
    return true;
  });
  forget_clip_elements(imposition.clip_chain);
}

void gstates_reset_font_cache_refs() {
  gstates_forall([](gstate_record& gstate) {
    gstate_text_forget_cache(gstate.text);
    return true;
  });
}

}  // namespace rip
