// The operators that choose a device and describe it.
#include <cmath>
#include <utility>

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/graphics/imposition.h"
#include "core/graphics/page_frame.h"
#include "core/halftone/halftone_install.h"
#include "core/interp/access.h"
#include "core/interp/dict.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/document_pages.h"
#include "core/pagedev/band_geometry.h"
#include "core/pagedev/page_cycle.h"
#include "core/pagedev/page_device.h"
#include "core/pagedev/page_range.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/trapping/trap_zones.h"

namespace rip {

namespace {

uint32_t installations;  // of page devices; each has its serial
int requests;            // of setpagedevice in progress

void set_dict_access(uint8_t access) {
  current_gstate->page_device.dict->header.set_access(access);
}

// ---------------------------------------------------------------- setpagedevice

// Where the device of a request that kept the page has the one whose raster it paints on.
ps_object installed_key() {
  name_record* name = cache_name("InstalledDevice");
  return name ? ps_name(name) : ps_null();
}

ps_object installed_dictionary(const ps_object& device) {
  const ps_object* installed = dict_lookup_checked(device, installed_key());
  return installed && installed->is(PsType::dict) ? *installed : device;
}

// Every request changes a dictionary of its own: saved graphics states keep the one that they had.
bool copy_device_dictionary() {
  ps_object& device = current_gstate->page_device;
  int entries = 1;
  dict_each(device, [&](const ps_object&, ps_object&) { return ++entries > 0; });
  ps_object copy;
  if (!dict_create(entries, copy) || !dict_copy(device, copy)) return false;
  bool noted = page_device.keep_page
                   ? dict_insert(copy, installed_key(), installed_dictionary(device))
                   : dict_remove(copy, installed_key(), false);
  if (noted) device = copy;
  return noted;
}

// Merges a request by running the procedure of internaldict.
bool run_request(const ps_object& request) {
  ps_object* procedure = dict_lookup(rip::internaldict, sys::setpagedevice);
  if (!procedure) return raise_error(PsError::undefined);
  ps_object merge = *procedure;
  int operands = operand_count(), dictionaries = dictionary_stack.count();
  if (!push_operand(request)) return false;
  if (execute_object(merge, true)) return true;
  clear_stacks_to(operands, dictionaries);
  return push_operand(request) && false;  // the error handler finds the operand where it was
}

// Files that hold many letters ask for both sides of the paper again before each, so that none
// begins on the back of another. Programs that repeat the paper's size with each page mean nothing
// by it.
void begin_sheet_for_request(const ps_object& request) {
  name_record* duplex = cache_name("Duplex");
  if (duplex && dict_lookup(request, ps_name(duplex))) begin_sheet();
}

bool setpagedevice_core(const ps_object& request) {
  const PageForRequest page = page_for_request(request);
  page_device.keep_page = page != PageForRequest::ends;
  if (!page_device.keep_page) {
    if (!end_page_for_request(request)) return false;
    begin_sheet_for_request(request);
  }
  VmMode local(false);
  if (!copy_device_dictionary()) return false;
  set_dict_access(kUnlimited);
  bool done = run_request(request);
  set_dict_access(kReadOnly);
  if (!done || !recombine_has_separations()) return done;
  if (page == PageForRequest::goes_on) return recombine_keep_plate(), true;
  return recombine_erase_plate() && go_to_begun_place();
}

// Puts back the state that was pushed for a request that failed. The error stands.
void undo_request(gstate_record* before) {
  PsError error = pending_error;
  page_frame.serial = 0;  // whatever was installed since, the old device is installed again
  if (!gstate_restore(*before, RestoreHow::pop)) {
    set_device_kind(DeviceKind::null_device);
  }
  pending_error = error;
}

// The job's EndPage procedure may have restored the state away, and its record may be in use again.
bool is_stacked(const gstate_record* wanted, uint32_t id) {
  const gstate_record* record = saved_gstate;
  while (record && record != wanted) record = record->next;
  return record && record->id == id;
}

bool run_guarded_request(const ps_object& request) {
  bool guarded = vm->save_level > 0;
  if (guarded && !gstate_push(PushKind::setpagedevice)) return false;
  gstate_record* before = saved_gstate;
  uint32_t id = before ? before->id : 0;
  ++requests;
  bool done = setpagedevice_core(request);
  --requests;
  page_device.keep_page = false;
  if (!guarded) return done;
  if (done && saved_gstate == before) {
    gstate_discard_saved();
  } else if (!done && is_stacked(before, id)) {
    undo_request(before);
  }
  return done;
}

// A device that insists on its settings takes only requests that insist more.
bool overruled(const ps_object& request) {
  const ps_object* own = dict_lookup(current_gstate->page_device, sys::Override);
  if (!own || !own->is(PsType::integer)) return false;
  const ps_object* asked = dict_lookup(request, sys::Override);
  return !asked || !asked->is(PsType::integer) || asked->integer <= own->integer;
}

// ---------------------------------------------------------------- pagedevice

struct Installation {
  bool new_colorants;
  ps_matrix matrix;
  int32_t width;
  int32_t height;
  ps_object procedure;
};

bool read_installation(Installation& wanted) {
  if (operand_count() < 5) return raise_error(PsError::stackunderflow);
  wanted.procedure = operand(0);
  const ps_object &height = operand(1), &width = operand(2);
  if (!height.is(PsType::integer) || !width.is(PsType::integer) || !wanted.procedure.is_array() ||
      !wanted.procedure.executable() || !operand(4).is(PsType::boolean)) {
    return raise_error(PsError::typecheck);
  }
  if (!may_execute(wanted.procedure)) {
    return raise_error(PsError::invalidaccess);
  }
  if (!object_to_matrix(operand(3), wanted.matrix)) return false;
  matrix_clean(wanted.matrix);
  wanted.matrix.tx = std::round(wanted.matrix.tx);
  wanted.matrix.ty = std::round(wanted.matrix.ty);
  wanted.width = width.integer;
  wanted.height = height.integer;
  wanted.new_colorants = operand(4).integer;
  return (wanted.width >= 1 && wanted.height >= 1) || raise_error(PsError::rangecheck);
}

double rotation_of(const ps_matrix& matrix) {
  double degrees = 90 - std::atan2(matrix.a, matrix.b) * 180 / M_PI;
  return std::abs(degrees - std::round(degrees)) < 1e-5 ? std::round(degrees) : degrees;
}

// What a request that keeps the page in progress leaves alone.
bool install_raster(Installation& wanted) {
  page_device.page_count = 0;
  if (!page_device_apply(wanted.new_colorants)) return false;
  if (page_device.insert_sheet) wanted.width = wanted.height = 0;
  gstate_record& gstate = *current_gstate;
  if (!band_params_setup(wanted.width, wanted.height, rasters_of(*gstate.colorants))) return false;
  gstate.device.serial = page_frame.serial = ++installations;
  imposition.page_base = gstate.device.page_base = {};
  drop_page_clip();
  gstate.device.width = wanted.width;
  gstate.device.height = wanted.height;
  gstate.device.rotation = static_cast<float>(rotation_of(wanted.matrix));
  return true;
}

bool reinstall_raster(gstate_record& gstate) {
  device_state& device = gstate.device;
  page_frame.serial = device.serial;  // which procedures that run meanwhile must not install again
  if (!page_device_apply(false)) return false;
  set_current_page_skipped(!page_range.selected());
  page_device.page_count = 0;
  imposition.page_base = device.page_base;
  drop_page_clip();
  clip_reevaluate();
  if (!band_params_setup(device.width, device.height, rasters_of(*gstate.colorants))) return false;
  // The page output controller learns again who the page is.
  ps_object* procedure = dict_lookup(rip::internaldict, sys::resetpagedevice);
  return !procedure || (push_boolean(false) && execute_object(*procedure, true));
}

}  // namespace

bool page_device_reinstall(gstate_record& gstate) {
  if (gstate.page_device.is(PsType::null)) return true;
  VmMode local(false);
  const ps_object own = std::exchange(gstate.page_device, installed_dictionary(gstate.page_device));
  bool done = reinstall_raster(gstate);
  gstate.page_device = own;
  if (done && erasepage_core(false, false)) return true;
  page_frame.serial = 0;  // whoever comes back to the device installs it anew
  return false;
}

bool in_setpagedevice() {
  return requests > 0;
}

namespace op {

bool setpagedevice() {
  if (!end_vignette_run()) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  ps_object request = operand(0);
  if (!request.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (dl_page.users) return raise_error(PsError::undefinedresult);  // in the middle of a render
  pop_operands(1);
  ps_object& device = current_gstate->page_device;
  if (device.is(PsType::null)) {
    device = request;
    set_dict_access(kReadOnly);
    return true;
  }
  if (overruled(request)) {
    begin_sheet_for_request(request);
    return return_to_begun_page();
  }
  if (dict_lookup(request, sys::PageSize)) document_pages.note_own_page();
  // While it lies here, no restore in the job's procedures takes it away.
  if (!push_object(request, temporary_stack)) return false;
  bool done = run_guarded_request(request);
  pop_object(temporary_stack);
  return done;
}

bool currentpagedevice() {
  const gstate_record& gstate = *current_gstate;
  bool page = gstate.device_kind == DeviceKind::page ||
              gstate.device_kind == DeviceKind::page_selection || in_setpagedevice();
  if (!page || gstate.page_device.is(PsType::null)) {
    ps_object none;
    if (!dict_create(0, none)) return false;
    none.dict->header.set_access(kReadOnly);
    return push_operand(none);
  }
  if (!push_operand(gstate.page_device)) return false;
  ps_object* procedure = dict_lookup(rip::internaldict, sys::callbackcurrentpagedevice);
  if (in_setpagedevice() || !procedure) return true;
  set_dict_access(kUnlimited);
  bool done = execute_object(*procedure, true);
  set_dict_access(kReadOnly);
  return done;
}

// boolean matrix width height procedure: what setpagedevice has come to.
bool pagedevice() {
  if (page_device.keep_page) {
    if (!end_vignette_run()) return false;
  } else {
    vignette_discard_candidates();
  }
  Installation wanted;
  if (!read_installation(wanted)) return false;
  if (!page_device.keep_page && !install_raster(wanted)) return false;
  pop_operands(5);
  trapzone_list_free();
  // A page that is kept doesn't begin again.
  if (page_device.keep_page && !trap_default_zone_renew()) return false;
  current_gstate->device_object = wanted.procedure;
  set_current_page_skipped(!page_range.selected());
  set_device_kind(page_range.given() ? DeviceKind::page_selection : DeviceKind::page);
  if (page_device.keep_page) {
    if (!set_default_matrix(current_gstate->device.matrix, false)) return false;
  } else {
    if (!set_default_matrix(wanted.matrix, true)) return raise_error(PsError::undefinedresult);
    if (!reinstall_current_halftone(current_gstate)) return false;
  }
  return init_clip();
}

// Drivers mirror and turn the pages of a job in Install.
bool keepinstalledmatrix() {
  const ps_matrix installed = current_gstate->ctm;
  if (!initmatrix_core()) return false;
  ps_matrix undo, matrix;
  // On a sheet each page has a place of its own.
  if (installed == current_gstate->ctm || page_frame.imposition) return true;
  if (!matrix_inverse(installed, undo) || !matrix_inverse(current_gstate->ctm, undo)) {
    return raise_error(PsError::undefinedresult);
  }
  matrix_mult(installed, undo, matrix);
  matrix_mult(matrix, current_gstate->device.default_matrix, matrix);
  return set_default_matrix(matrix, false);
}

bool nulldevice() {
  if (!end_vignette_run()) return false;
  set_device_kind(DeviceKind::null_device);
  return initmatrix_core() && init_clip();
}

bool pagebbox() {
  if (!end_vignette_run()) return false;
  const pixel_box& marked = dl_page.marked;
  if (marked.x2 < marked.x1) return raise_error(PsError::nocurrentpoint);
  ps_matrix inverse;
  if (!matrix_inverse(current_gstate->device.default_matrix, inverse)) {
    return raise_error(PsError::undefinedresult);
  }
  ps_point lower = transform_point({double(marked.x1), marked.y2 + 1.0}, inverse);
  ps_point upper = transform_point({marked.x2 + 1.0, double(marked.y1)}, inverse);
  return push_real(lower.x) && push_real(lower.y) && push_real(upper.x) && push_real(upper.y);
}

}  // namespace op

}  // namespace rip
