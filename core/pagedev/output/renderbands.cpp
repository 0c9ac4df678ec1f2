// The operator with which a page procedure sends the page on its way.
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/gstate.h"
#include "core/host_services.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/pagedev/output/finished_page.h"
#include "core/pagedev/output/page_output.h"
#include "core/pagedev/output/page_render.h"
#include "core/pagedev/output/plate_choice.h"
#include "core/pagedev/page_device.h"
#include "core/separation/colorant_set.h"
#include "core/separation/trapping/trapped_page.h"

namespace rip {

namespace {

// Carries out the operator that renders and delivers the page a given number of times. It checks
// its operand, closes what is still open in the display list, has the page trapped and only then
// chooses the plates. Each copy gets its numbers before it is rendered, and leaves after that; a
// failure at any step ends the operator.
bool render_copy(const PagePlates& plates, bool last) {
  WholePage page;
  return page_output_set("PageNumber", next_page_number()) &&
         page_output_set("JobNumber", page_job_number()) &&
         render_page(plates, last ? PageRender::last : PageRender::copy) &&
         (page.leave() || raise_error(PsError::ioerror));
}

}  // namespace

// count: renders and delivers the page so many times.
bool op::renderbands() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  int32_t count = operand(0).integer;
  pop_operands(1);
  if (count <= 0) return true;
  // All that makes the page has been read by now.
  if (job_has_changed && job_has_changed()) return raise_error(PsError::ioerror);
  if (!end_vignette_run() || !dl_commit_object()) return false;
  const bool bare = !dl_page.has_marks && !dl_page_is_marked();
  // Declared outside the loop, so that it lasts until the final copy has left.
  TrappedPage trapped;
  if (!trapped.make()) return false;
  PagePlates plates;
  if (!plates_for_output(*current_gstate->colorants, plates)) return false;
  const bool left_out = plates.plates.empty();
  // count is lowered before the body: for 3 copies it reads 2, 1 and 0, so just the third can be
  // the last.
  while (count-- > 0) {
    if (left_out) {
      // A page without plates still uses up a number for each copy.
      next_page_number();
    } else if (!render_copy(plates, count == 0 && !page_device.page_stays)) {
      return false;
    }
  }
  if (host_services.page_shown) host_services.page_shown(bare, left_out);
  return true;
}

}  // namespace rip
