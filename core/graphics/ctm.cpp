// The current transformation matrix and what is derived from it.
#include "core/graphics/ctm.h"

#include "core/dl/device_operations.h"
#include "core/graphics/gstate.h"
#include "core/graphics/imposition.h"
#include "core/graphics/page_frame.h"
#include "core/interp/vm.h"

namespace rip {

// Sets the current transformation matrix and keeps its inverse at hand. set_matrix_core() and
// concat_ctm() write the matrix and call ctm_replaced(), whose marks make ctm_inverse() check its
// stored result. For an imposed page, matrix_on_page() puts the page's base matrix in front of the
// device's, and ctm_visible() takes it out again. Whatever writes the CTM directly must set
// ctm_changes as well, or ctm_inverse() returns the old inverse.
uint32_t ctm_changes = kAllChanged;

namespace {

ps_matrix inverted_ctm;  // the CTM that `inverse` belongs to
ps_matrix inverse;
bool inverse_valid = false;

void ctm_replaced() {
  ctm_changes = kAllChanged;
  gstate_text_ctm_changed(current_gstate->text);
}

// A pair of elements whose bit in `kind` is clear is not compared: bit 1 is for a and d, bit 2 for
// b and c.
bool same_linear_part(const ps_matrix& m, const ps_matrix& n) {
  return m.kind == n.kind && (!(m.kind & 1) || (m.a == n.a && m.d == n.d)) &&
         (!(m.kind & 2) || (m.b == n.b && m.c == n.c));
}

}  // namespace

bool matrix_on_page(const ps_matrix& matrix, const ps_matrix& device, const ps_matrix& page_base,
                    ps_matrix& placed) {
  ps_matrix m;
  if (!matrix_inverse(device, m)) return false;
  // If matrix and device both scale by 2 and the base moves by 100, m is the identity, then the
  // move, and `placed` scales by 2 and moves by 200.
  matrix_mult(matrix, m, m);
  matrix_mult(m, page_base, m);
  matrix_mult(m, device, placed);
  matrix_clean(placed);
  return true;
}

bool set_matrix_core(const ps_matrix& matrix, bool through_page_base) {
  gstate_record& gstate = *current_gstate;
  if (through_page_base) {
    if (!matrix_on_page(matrix, gstate.device.matrix, imposition.page_base, gstate.ctm))
      return false;
  } else {
    gstate.ctm = matrix;
  }
  ctm_replaced();
  return true;
}

void concat_ctm(const ps_matrix& matrix) {
  // The new matrix acts first and the old CTM after it, as PostScript's concat demands.
  matrix_mult(matrix, current_gstate->ctm, current_gstate->ctm);
  ctm_replaced();
}

bool set_default_matrix(const ps_matrix& matrix, bool also_device) {
  device_state& device = current_gstate->device;
  if (also_device) {
    // The inverse comes first, so that a matrix without one leaves device.matrix and the default
    // as they were.
    if (!matrix_inverse(matrix, device.inverse_matrix)) return false;
    device.matrix = matrix;
  }
  device.default_matrix = matrix;
  return initmatrix_core();
}

bool initmatrix_core() {
  ps_matrix matrix;
  if (current_gstate->device_kind != DeviceKind::null_device) {
    matrix = current_gstate->device.default_matrix;
  }
  if (page_frame.takes_sheet_marks && current_gstate->device_kind == DeviceKind::page_selection) {
    set_device_kind(DeviceKind::page);
  }
  return set_matrix_core(matrix, page_base_applies());
}

bool page_base_applies() {
  return page_frame.imposition && !current_gstate->text.in_character &&
         !paints_into_cell(*current_gstate);
}

const ps_matrix* ctm_visible(const ps_matrix& ctm, ps_matrix& buffer) {
  if (!page_base_applies()) return &ctm;
  const ps_matrix& device = current_gstate->device.matrix;
  ps_matrix base;
  // An imposed CTM ends in base times device. Multiplying by the inverse of that product and then
  // by the device leaves the base out.
  matrix_mult(imposition.page_base, device, base);
  if (!matrix_inverse(base, base)) return nullptr;
  matrix_mult(ctm, base, buffer);
  matrix_mult(buffer, device, buffer);
  matrix_clean(buffer);
  return &buffer;
}

const ps_matrix* resolution_factor_apply(const ps_matrix& matrix, ps_matrix& buffer, bool forward) {
  double factor = vm->user.ResolutionFactor;
  if (!forward) factor = 1 / factor;
  matrix_mult(matrix, make_matrix(factor, 0, 0, factor, 0, 0), buffer);
  matrix_clean(buffer);
  return &buffer;
}

const ps_matrix* ctm_inverse() {
  if (ctm_changes == 0) return &inverse;
  const ps_matrix& ctm = current_gstate->ctm;
  // Setting a matrix marks everything as changed even if the numbers are the same; comparing them
  // here saves a new inversion.
  if ((ctm_changes & kLinearChanged) && !same_linear_part(ctm, inverted_ctm)) inverse_valid = false;
  if (ctm.tx != inverted_ctm.tx || ctm.ty != inverted_ctm.ty) inverse_valid = false;
  if (!inverse_valid && !matrix_inverse(ctm, inverse)) {
    ctm_changes = kAllChanged;  // asked again, it is tried again
    return nullptr;
  }
  inverse_valid = true;
  inverted_ctm = ctm;
  ctm_changes = 0;
  return &inverse;
}

}  // namespace rip
