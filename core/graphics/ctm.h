// The current transformation matrix: how it is set, what a job sees of it, and its cached inverse.
#pragma once

#include "core/geometry/matrix.h"

namespace rip {

// What a job sees as `matrix`, on a page that BeginPage has placed so. False when the device matrix
// is singular.
[[nodiscard]] bool matrix_on_page(const ps_matrix& matrix, const ps_matrix& device,
                                  const ps_matrix& page_base, ps_matrix& placed);
// With `through_page_base` the matrix goes through what BeginPage set up on an imposed page. False
// when the device matrix is singular.
[[nodiscard]] bool set_matrix_core(const ps_matrix& matrix, bool through_page_base);
void concat_ctm(const ps_matrix& matrix);
// The default matrix, and with `also_device` the device matrix and its inverse; then initmatrix.
[[nodiscard]] bool set_default_matrix(const ps_matrix& matrix, bool also_device);
[[nodiscard]] bool initmatrix_core();

// True when what a job sees as device space is that of a page placed on an imposed sheet.
bool page_base_applies();
// The CTM as a job sees it then; null when that can't be told. The answer is `ctm`
// itself or `buffer`.
const ps_matrix* ctm_visible(const ps_matrix& ctm, ps_matrix& buffer);
// Scaled by the user parameter ResolutionFactor, or by its inverse when not `forward`.
const ps_matrix* resolution_factor_apply(const ps_matrix& matrix, ps_matrix& buffer, bool forward);

// The inverse of the CTM, kept until the CTM really changes; null when singular.
const ps_matrix* ctm_inverse();

// Whoever writes the CTM directly says so.
enum CtmChange : uint32_t { kLinearChanged = 0x0f, kTranslationChanged = 0x30, kAllChanged = 0x3f };
extern uint32_t ctm_changes;

}  // namespace rip
