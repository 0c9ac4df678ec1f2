// execform: graphics that a program describes once and paints in many places.
#include "core/devices/files/file_record.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/ctm.h"
#include "core/graphics/fill.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Runs a form's paint procedure: the operand is checked and unpacked into a Form, its dictionary
// is marked, and the procedure runs above two pushed graphics states, within the form's matrix and
// box. Both states are undone afterwards, whether or not the painting succeeded. The enumerators
// index what the dictionary match returns, so they keep the order of the rows in kForm.
enum FormKey { kType, kBox, kMatrix, kPaint, kImplementation, kFormKeys };
constexpr std::initializer_list<AllowedType> kArray = {{PsType::array, kReadOnly},
                                                       {PsType::packed_array, kReadOnly}};
constexpr DictKey kForm[] = {
    {sys::FormType, {PsType::integer}, kRequired},
    {sys::BBox, kArray, kRequired},
    {sys::Matrix, kArray, kRequired},
    {sys::PaintProc, {PsType::array, PsType::packed_array, PsType::file}, kRequired},
    {sys::Implementation, {}},
};

struct Form {
  ps_object dict;
  ps_object paint;
  ps_matrix matrix;
  user_rectangle box;
};

bool read_box(const ps_object& array, user_rectangle& box) {
  double corners[4];
  if (array.length != 4) return raise_error(PsError::rangecheck);
  for (int i = 0; i < 4; ++i) {
    if (!number_object_to_double(corners[i], array.array[i])) return false;
  }
  // Corners become origin and size: [10 20 110 70] gives x 10, y 20, width 100 and height 50.
  box = {corners[0], corners[1], corners[2] - corners[0], corners[3] - corners[1]};
  return true;
}

bool read_form(const ps_object& dict, Form& form) {
  const ps_object* value[kFormKeys];
  if (!dict.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(dict)) return raise_error(PsError::invalidaccess);
  if (!dictmatch(dict, kForm, value)) return raise_error(PsError::rangecheck);
  if (value[kType]->integer != 1) return raise_error(PsError::typecheck);
  form.dict = dict;
  form.paint = *value[kPaint];
  form.paint.set_executable(true);
  if (form.paint.is(PsType::file) && !(file_is_live(form.paint) && form.paint.file->is_input())) {
    return raise_error(PsError::ioerror);
  }
  return read_box(*value[kBox], form.box) && object_to_matrix(*value[kMatrix], form.matrix);
}

// Programs see from it that the form has been painted.
bool mark_as_painted(const ps_object& dict) {
  if (dict_lookup(dict, sys::Implementation)) return true;
  // The dictionary may be read-only, so its access is lifted for the insertion and put back even
  // when that fails.
  uint8_t access = dict.dict->header.access();
  dict.dict->header.set_access(kUnlimited);
  bool done = dict_insert_name(dict, sys::Implementation, ps_null());
  dict.dict->header.set_access(access);
  return done;
}

bool paint(const Form& form) {
  // The matrix goes first because the box is in the form's own coordinates.
  concat_ctm(form.matrix);
  return clip_to_rectangles({&form.box, 1}) && push_operand(form.dict) &&
         execute_object(form.paint, true);
}

}  // namespace

bool op::execform() {
  if (!end_vignette_run()) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  Form form;
  if (!read_form(operand(0), form) || !mark_as_painted(form.dict)) return false;
  pop_operands(1);
  // The operand is already popped here, so a failed push puts it back and still answers false.
  if (!gstate_push(PushKind::form)) return push_operand(form.dict) && false;
  // Taken between the two pushes: restoring to this id undoes the gsave and the form push
  // together.
  uint32_t id = current_gstate->id;
  bool done = gstate_push(PushKind::gsave) && paint(form);
  // Restoring may raise an error of its own; the one from painting takes precedence.
  PsError error = pending_error;
  bool restored = gstate_restore_to_id(id);
  if (!done) pending_error = error;
  return restored && done;
}

}  // namespace rip
