// Rendering intents and reproduction criteria. Procedures in internaldict choose the dictionaries.
#include "core/colour/rendering_intents.h"

#include <algorithm>

#include "core/colour/color_chain.h"
#include "core/colour/color_refusal.h"
#include "core/colour/color_settings.h"
#include "core/devices/files/file_record.h"
#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/graphics/protected_call.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// By ObjectKind, and then those that are no kind of object.
constexpr int16_t kIntentNames[] = {sys::Picture, sys::Logo, sys::Vignette, sys::NamedColor,
                                    sys::Other,   sys::None, sys::Detect};

// Runs a procedure of internaldict, which must leave the graphics state that it finds the current
// one: its caller goes on with it.
bool run_internal(int name) {
  const ps_object* procedure = dict_lookup(internaldict, name);
  if (!procedure) return raise_error(PsError::undefined);
  const gstate_record* gstate = current_gstate;
  return execute_object(*procedure, true) &&
         (current_gstate == gstate || raise_error(PsError::undefined));
}

// A rendering dictionary that was being generated must not be taken for a whole one later.
void drop_unfinished_rendering() {
  // The clean-up may raise errors of its own; the one that stopped the generation is put back at
  // the end.
  PsError error = pending_error;
  for (int key : {sys::crdstreaminprogress, sys::crdgenstream}) {
    const ps_object* file = dict_lookup(internaldict, key);
    if (file && file->is(PsType::file)) static_cast<void>(file_close_object(*file));
  }
  const ps_object* name = dict_lookup(internaldict, sys::crdfileinprogress);
  // The pushed name is popped here only when deletefile fails, since on success the operator has
  // consumed it.
  if (name && name->is(PsType::string) && push_operand(*name) && !op::deletefile()) pop_operands(1);
  for (int key : {sys::crdstreaminprogress, sys::crdgenstream, sys::crdfileinprogress}) {
    static_cast<void>(dict_remove(internaldict, sys_name(key), false));
  }
  pending_error = error;
}

// Pushes the intent's name, runs the procedure and reads its answer from the top of the stack:
// false or 0 refuses with a rangecheck, anything else accepts, and no answer is a stackunderflow.
// Whatever the procedure left is popped before the answer is judged, so none of it reaches the
// caller.
bool install_rendering(int intent_name) {
  int before = operand_count();
  if (!push_operand(sys_name(intent_name))) return false;
  bool ran = run_internal(sys::setcolorrenderingintent);
  if (!ran) drop_unfinished_rendering();
  bool answered = ran && operand_count() > before;
  bool refused = answered && (operand(0).is(PsType::boolean) || operand(0).is(PsType::integer)) &&
                 operand(0).integer == 0;
  if (operand_count() > before) pop_operands(operand_count() - before);
  if (!ran) return false;
  if (!answered) return raise_error(PsError::stackunderflow);
  return !refused || raise_error(PsError::rangecheck);
}

// In the middle of painting: of all that the procedure does, only the rendering is kept.
bool install_rendering_protected(gstate_record& gstate, int intent_name) {
  DisplayListUse page;
  ProtectedState state(0, 0);
  bool done = state.ready() && install_rendering(intent_name);
  // The current state is the protected one here, while gstate is the one being painted with, so
  // the fields must be copied before the protected state is left.
  const color_settings& chosen = *current_gstate->colour.settings;
  const color_settings& old = *gstate.colour.settings;
  // Equal serials mean the same settings, so nothing has to be copied.
  if (done && chosen.serial != old.serial) {
    color_settings* settings = color_settings_for_change(gstate);
    if ((done = settings != nullptr)) {
      settings->rendering = chosen.rendering;
      settings->rendering_dictionary = chosen.rendering_dictionary;
      settings->relative_white = chosen.relative_white;
      settings->relative_black = chosen.relative_black;
    }
  }
  return state.leave(done);
}

// Each entry must itself be a dictionary with a ProfileDate: another type is a typecheck, a
// missing date a rangecheck. Empty criteria pass.
bool check_criteria(const ps_object& criteria) {
  if (!criteria.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(criteria)) return raise_error(PsError::invalidaccess);
  return dict_each(criteria, [](const ps_object&, const ps_object& entry) {
    if (!entry.is(PsType::dict)) return raise_error(PsError::typecheck);
    return dict_lookup(entry, sys::ProfileDate) || raise_error(PsError::rangecheck);
  });
}

bool make_read_only(const ps_object& dict) {
  // The operator works on the stack, so the dictionary passes through it, and is popped whether or
  // not that succeeds.
  if (!push_operand(dict)) return false;
  bool done = op::readonly();
  pop_operands(1);
  return done;
}

bool store_criteria(const ps_object& criteria) {
  color_settings* settings = color_settings_for_change(*current_gstate);
  if (settings) settings->reproduction_criteria = criteria;
  return settings != nullptr;
}

// Into a copy, since saved graphics states keep the criteria that they had.
bool merge_criteria(const ps_object& old, const ps_object& added) {
  ps_object merged;
  {
    // A global dictionary may not hold local objects, so the copy is global only when both sources
    // are.
    VmMode mode(old.global() && added.global());
    if (!dict_create(static_cast<int>(dict_capacity(old)), merged) || !dict_copy(old, merged)) {
      return false;
    }
  }
  int before = operand_count();
  // The copy is made current first, so that the procedure finds it as the criteria in force, with
  // the additions as its operand.
  if (!store_criteria(merged) || !push_operand(added)) return false;
  bool done = run_internal(sys::setreproductioncriteria);
  if (operand_count() > before) pop_operands(operand_count() - before);
  // What is current now: the procedure may have restored.
  const ps_object& criteria = current_gstate->colour.settings->reproduction_criteria;
  // A failed procedure has its error pending already, and making the dictionary read-only must not
  // overwrite it.
  PsError error = pending_error;
  if (criteria.is(PsType::dict) && !make_read_only(criteria)) return false;
  pending_error = error;
  return done;
}

}  // namespace

int intent_kind_name(ObjectKind kind) {
  // The kinds index kIntentNames directly, so both must keep one order.
  return kIntentNames[static_cast<int>(kind)];
}

void set_object_kind_intent(gstate_record& gstate, int color_type, ObjectKind kind) {
  gstate.colour.object_kind[color_type] = kind;
}

ObjectKind intent_of_object_kind(const gstate_record& gstate, int color_type) {
  // A named colour overrides the kind noted by set_object_kind_intent. Without a built chain the
  // noted kind is given.
  const color_chain_head* head = gstate.colour.heads[color_type];
  bool named = head && head->chain && head->chain->named_color;
  return named ? ObjectKind::named_color : gstate.colour.object_kind[color_type];
}

// With the intent Detect, installs the rendering for the kind of object that the colour type is
// used on. It does nothing under another intent, for a state that is not the current one, or when
// that kind is already rendered.
bool set_intent_for_object_kind(gstate_record& gstate, int color_type) {
  gstate_colour& colour = gstate.colour;
  if (colour.intent != RenderingIntent::detect || &gstate != current_gstate) return true;
  // Only its chain tells whether a colour is a named one.
  const color_chain_head* head = colour.heads[color_type];
  if (head && !space_is_device(head->kind) && !color_chain_validate(gstate, color_type)) {
    return false;
  }
  const ObjectKind kind = intent_of_object_kind(gstate, color_type);
  const std::optional<ObjectKind> before = colour.rendered_kind;
  if (kind == before || colors_are_refused(gstate)) return true;
  colour.rendered_kind = kind;  // first, in case the procedure converts colours itself
  if (install_rendering_protected(gstate, intent_kind_name(kind))) return true;
  // Lets the next object try again, as the kind would otherwise count as rendered.
  if (&gstate == current_gstate) colour.rendered_kind = before;
  return false;
}

namespace op {

bool setcolorrenderingintent() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::name)) return raise_error(PsError::typecheck);
  const int16_t* found = std::ranges::find(kIntentNames, operand(0).name->system_number);
  if (found == std::end(kIntentNames)) return raise_error(PsError::rangecheck);
  // The procedure gets the name pushed anew; the operand itself stays until everything has worked.
  if (!install_rendering(*found)) return false;
  // Asked again, since the procedure may have taken the operand away.
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  auto intent = static_cast<RenderingIntent>(found - kIntentNames);
  gstate_colour& colour = current_gstate->colour;
  // Whether a job has chosen its rendering decides on some intercepts.
  if (intent_is_explicit(intent) != intent_is_explicit(colour.intent) &&
      !color_settings_for_change(*current_gstate)) {
    return false;
  }
  colour.intent = intent;
  // An explicit intent has the number of its object kind, as Logo does; the rest begin as other.
  colour.rendered_kind = intent_is_explicit(intent) ? ObjectKind(intent) : ObjectKind::other;
  pop_operands(1);
  return true;
}

bool currentcolorrenderingintent() {
  return push_operand(sys_name(kIntentNames[static_cast<int>(current_gstate->colour.intent)]));
}

// The first criteria are stored as the job's own dictionary, made read-only; later ones go through
// merge_criteria into a copy. The operand is popped only after success, and only if the procedure
// has left one.
bool setreproductioncriteria() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object added = operand(0), old = current_gstate->colour.settings->reproduction_criteria;
  if (!check_criteria(added)) return false;
  bool done = old.is(PsType::dict) ? merge_criteria(old, added)
                                   : make_read_only(added) && store_criteria(added);
  if (done && operand_count() > 0) pop_operands(1);
  return done;
}

bool currentreproductioncriteria() {
  return push_operand(current_gstate->colour.settings->reproduction_criteria);
}

}  // namespace op
}  // namespace rip
