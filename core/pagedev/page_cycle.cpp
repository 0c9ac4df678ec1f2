// showpage, copypage, erasepage and what the device's procedures have to say about them.
#include "core/pagedev/page_cycle.h"

#include <algorithm>
#include <optional>

#include "core/colour/color_chain.h"
#include "core/colour/color_settings.h"
#include "core/colour/color_setup.h"
#include "core/colour/tones/inverted_transfer.h"
#include "core/devices/emulators/emulators.h"
#include "core/devices/files/file_record.h"
#include "core/devices/monitor_output.h"
#include "core/dl/clip_states.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/prepare_paint.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/ctm.h"
#include "core/graphics/fill.h"
#include "core/graphics/gstate.h"
#include "core/graphics/imposition.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/protected_call.h"
#include "core/halftone/halftone_state.h"
#include "core/halftone/halftone_table.h"
#include "core/halftone/tint_levels.h"
#include "core/host_services.h"
#include "core/interp/dict.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/internal_operators.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/operators/bind.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/document_pages.h"
#include "core/pagedev/band_geometry.h"
#include "core/pagedev/like_devices.h"
#include "core/pagedev/output/page_output.h"
#include "core/pagedev/page_device.h"
#include "core/pagedev/page_range.h"
#include "core/pagedev/runs/run_settings.h"
#include "core/seams/pdf.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/separation_detection.h"
#include "core/separation/trapping/trap_zones.h"

namespace rip {

namespace {

// Why EndPage and the page procedure run.
enum class PageReason : int32_t { showpage = 0, copypage = 1, deactivation = 2 };

bool page_procedure;  // in progress
uint32_t pages_output;

// What BeginPage has left, for the further plates of a joined page, and for requests that are
// passed over.
struct BegunPlace {
  ps_matrix matrix, default_matrix;
  clip_state clip;  // with a reference to its chain; without one it does not count
};
std::optional<BegunPlace> begun_place;

// Sets a variable for as long as it lives.
template <typename T>
class During {
 public:
  During(T& variable, T value) : variable_(variable), saved_(variable) { variable = value; }
  ~During() { variable_ = saved_; }
  During(const During&) = delete;
  During& operator=(const During&) = delete;

 private:
  T& variable_;
  T saved_;
};

// The procedures of the page setup's device. Null before a job stands on it.
struct SetupProcedures {
  const ps_object* begin_page;
  const ps_object* end_page;
};
std::optional<SetupProcedures> setup_procedures;

// What the page setup's procedures paint are no marks of the job. Those that the job has installed
// paint its own numbers and forms. But no colour of theirs tells whether the page is a plate: marks
// of registration lie on all.
class PageProcedure {
 public:
  PageProcedure(bool is_jobs, DlObjectFlag of_setup)
      : flags_(dl_context_flags,
               static_cast<uint8_t>(dl_context_flags | (is_jobs ? kDlOwnPagePaint : of_setup))) {}

 private:
  During<uint8_t> flags_;
  DetectionSuspended suspended_;
  RecombinationSuspended not_captured_;
};

bool on_page() {
  return current_gstate->device_kind != DeviceKind::null_device;
}

void go_to_page() {
  set_device_kind(page_range.given() ? DeviceKind::page_selection : DeviceKind::page);
}

const ps_object* device_value(int system_name) {
  const ps_object& device = current_gstate->page_device;
  return device.is(PsType::dict) ? dict_lookup(device, system_name) : nullptr;
}

// ---------------------------------------------------------------- EndPage and the page procedure

bool page_is_marked(uint8_t ignored = kDlBegun) {
  return dl_page.has_contents || dl_page_is_marked(ignored);
}

// The EndPage procedures in progress. One may install another device or show a page of its own,
// such as a cover. It is not called for those as well, or that would never end.
struct RunningEndPage {
  const ps_object* body;
  PageReason reason;
  const RunningEndPage* outer;
};
const RunningEndPage* running_end_page;

const RunningEndPage* find_running(const ps_object& procedure) {
  const RunningEndPage* run = running_end_page;
  while (run && run->body != procedure.array) run = run->outer;
  return run;
}

// What EndPage paints behind initgraphics belongs to the sheet, whichever of its pages are
// selected.
class SheetMarks {
 public:
  explicit SheetMarks(bool wanted) : wanted_(page_frame.takes_sheet_marks, wanted) {}
  ~SheetMarks() {
    if (current_gstate->device_kind == DeviceKind::page) go_to_page();
  }

 private:
  During<bool> wanted_;
};

// Whether the page is to be output. An error is the job's, and the page stays as it is.
bool run_end_page(PageReason reason, bool sheet_marks, bool& output) {
  output = reason != PageReason::deactivation;
  const ps_object* procedure = device_value(sys::EndPage);
  if (!procedure) return true;
  if (const RunningEndPage* run = find_running(*procedure)) {
    // The page that is being shown goes out before its device does.
    output |= run->reason != PageReason::deactivation && page_is_marked();
    return true;
  }
  const RunningEndPage run = {procedure->array, reason, running_end_page};
  During running(running_end_page, &run);
  const int operands = operand_count(), dictionaries = dictionary_stack.count();
  {
    During imposed(page_frame.imposition, false);
    const bool is_jobs = setup_procedures && procedure->array != setup_procedures->end_page;
    PageProcedure context(is_jobs, kDlEndPagePaint);
    SheetMarks sheet(sheet_marks);
    RestoresPass pass;  // to what BeginPage has saved
    if (!push_integer(page_device.page_count) || !push_integer(static_cast<int32_t>(reason)) ||
        !execute_object(*procedure, true)) {
      return false;
    }
  }
  if (operand_count() <= operands || dictionary_stack.count() < dictionaries) {
    return raise_error(PsError::undefined);
  }
  const ps_object answer = operand(0);
  clear_stacks_to(operands, dictionaries);
  output = answer.integer;
  return answer.is(PsType::boolean) || raise_error(PsError::typecheck);
}

// An EndPage procedure that installs another device lets the page go out by that.
bool went_out_since(uint32_t before) {
  return pages_output != before && !page_is_marked();
}

int32_t page_copy_count() {
  const ps_object* copies = device_value(sys::NumCopies);
  for (int i = 0; !(copies && copies->is(PsType::integer)) && i < dictionary_stack.count(); ++i) {
    copies = dict_lookup(*stack_index(i, dictionary_stack), sys::numbercopies);
    if (copies) break;
  }
  if (!copies) return 0;
  // Some programs define a procedure that leaves the number.
  if (copies->is_array() && copies->length == 1) copies = copies->array;
  return copies->is(PsType::integer) ? std::max(copies->integer, 0) : 1;
}

bool output_page(PageReason reason, int32_t copies) {
  ++pages_output;
  During running(page_procedure, true);
  During stays(page_device.page_stays, reason == PageReason::copypage);
  VmMode local(false);
  return push_integer(copies) && execute_object(current_gstate->device_object, true);
}

// What EndPage has kept for others that come on the same sheet.
enum class KeptPages { none, outside_range, some_selected };
KeptPages sheet = KeptPages::none;
int32_t sheet_copies = 0;  // as of the last of them: at its end the job has taken back its #copies

struct PageEnd {
  PageReason reason;
  int event;           // that hooks hear of
  int32_t copies;      // of the device that the page was painted for
  bool shows = false;  // whatever EndPage answers
};

bool end_page_of_sheet(const PageEnd& end, bool& output) {
  const uint32_t before = pages_output;
  // Outside the selected pages one may still end the sheet of some that are. Then the sheet gets
  // its marks, but not the number of this page.
  const bool selected = page_range.selected();
  const bool ends_sheet = !selected && sheet == KeptPages::some_selected;
  page_settle_ground();
  if (!run_end_page(end.reason, ends_sheet, output) || !end_dl_hook_page(end.event)) return false;
  if (end.reason != PageReason::showpage || output) {
    sheet = KeptPages::none;
  } else {
    sheet = std::max(sheet, selected ? KeptPages::some_selected : KeptPages::outside_range);
    sheet_copies = end.copies;
  }
  if (!(output || end.shows) || end.copies == 0 || went_out_since(before)) return true;
  if (selected || ends_sheet) return output_page(end.reason, end.copies);
  next_page_number();  // those behind it keep theirs, and their sides of the paper
  if (host_services.page_skipped) host_services.page_skipped(page_raster);
  return true;
}

// The end of every page. `output`: what EndPage has said.
bool end_page(const PageEnd& end, bool& output) {
  const bool ended = end_page_of_sheet(end, output);
  if (sheet == KeptPages::none) recombine_joined_inks.clear();
  return ended;
}

// ---------------------------------------------------------------- BeginPage

enum class NextPage { after_showpage = 0, after_copypage = 1, new_device = 3 };

// On an imposed page BeginPage places the job's page: what it does to the matrix and the clip holds
// for every graphics state.
bool place_page() {
  gstate_record& gstate = *current_gstate;
  ps_matrix base;
  matrix_mult(gstate.ctm, gstate.device.inverse_matrix, base);
  matrix_clean(base);
  imposition.page_base = gstate.device.page_base = base;
  drop_page_clip();
  imposition.clip_chain = gstate.clip.chain;
  gstate.clip.chain = nullptr;
  clip_reevaluate();
  return gstates_retransform(base, gstate.device.serial) || raise_error(PsError::undefinedresult);
}

bool run_begin_page(NextPage next) {
  const ps_object* procedure = device_value(sys::BeginPage);
  if (!procedure) return true;
  bool imposed = page_frame.imposition;
  // It begins with the whole sheet, not with the place of the page before.
  During no_imposition(page_frame.imposition, false);
  if (imposed) {
    ++imposition.page_stamp;
    if (next == NextPage::new_device && !initmatrix_core()) return false;
    if (!init_clip()) return false;
  }
  const bool is_jobs = setup_procedures && procedure->array != setup_procedures->begin_page;
  PageProcedure context(is_jobs, kDlBeginPagePaint);
  RestoresPass pass;
  return push_integer(page_device.page_count) && execute_object(*procedure, true) &&
         end_vignette_run();
}

// An imposed page is placed for every graphics state. A device that comes back by a restore runs
// BeginPage on what the job had made of the state, which is nothing that plates begin with.
void note_begun_place(const ps_matrix& ctm_before, bool clipped_before) {
  if (begun_place) clip_chain_release(begun_place->clip.chain);
  begun_place.reset();
  const gstate_record& gstate = *current_gstate;
  ps_matrix matrix = gstate.ctm, undo;
  if (page_frame.imposition || !matrix_inverse(ctm_before, undo)) return;
  const bool moved_before = ctm_before != gstate.device.default_matrix;
  if (moved_before) {
    if (gstate.ctm == ctm_before) return;
    matrix_mult(gstate.ctm, undo, matrix);
    matrix_mult(matrix, gstate.device.default_matrix, matrix);
  }
  begun_place = {matrix, gstate.device.default_matrix, gstate.clip};
  if (moved_before || clipped_before) begun_place->clip.chain = nullptr;
  clip_chain_addref(begun_place->clip.chain);
}

bool start_next_page(NextPage next, bool ended) {
  const ps_matrix ctm = current_gstate->ctm;
  const bool clipped = current_gstate->clip.chain;
  if (!run_begin_page(next) || !trap_default_zone_renew()) return false;
  note_begun_place(ctm, clipped);
  if (!page_frame.imposition) return true;
  return place_page() && dl_mark_bands() && (ended || erasepage_core(true, false));
}

// What follows a letter in its file would be taken for another job if its filter were closed.
bool reads_printer_language() {
  const file_record* file = find_current_file().file;
  const device_type* type = file && file->device ? file->device->type : nullptr;
  return type == &pcl_device_type || type == &hpgl_device_type || type == &escp_device_type;
}

// Outside the selected pages nothing is output; after the last one the rest of the job is not read,
// if this is where the job has ended a page.
bool count_page_of_range(bool by_showpage) {
  if (!page_range.given()) return true;
  page_range.next_page();
  set_current_page_skipped(!page_range.selected());
  if (!page_range.finished() || !by_showpage || reads_printer_language()) return true;
  return op::currentfile() && op::closefile();
}

bool initgraphics_for_sheet() {
  During no_imposition(page_frame.imposition, false);
  return op::initgraphics();
}

// ---------------------------------------------------------------- pages of several plates

bool drop_page() {
  return dl_page_reset(dl_page.render_band_count, dl_page.render_band_lines,
                       dl_page.bands_per_dl_band, PageReset::new_geometry);
}

void drop_joined_page() {
  const PsError error = pending_error;
  monitor_printf("%%%%[ Warning: Recombined page dropped ]%%%%\n");
  (void)drop_page();
  pending_error = error;
}

bool find_negative(bool& negative) {
  DisplayListUse page_stays;  // whatever the functions do
  return page_is_negative(*current_gstate, negative);
}

// As it would have been erased when the last plate was shown. Before the next mark, which is now,
// the job may have turned the transfer functions around for a single picture.
bool erase_joined_page() {
  bool negative;
  if (!find_negative(negative)) return false;
  if (negative == recombine_on_negative) return erasepage_core(false, true);
  During turned(vm->user.NegativeJob, !vm->user.NegativeJob);
  color_setup_changed = true;
  const bool done = erasepage_core(false, true);
  color_setup_changed = true;
  page_frame.negative = !page_frame.negative;  // those of the job have made the paper
  return done;
}

// The job has gone on to the next page's first mark, and has set what that needs.
bool use_tones_of_setup() {
  std::ranges::fill(current_gstate->colour.overprint, false);
  color_setup_changed = true;
  color_settings* settings = color_settings_for_change(*current_gstate);
  if (!settings) return false;
  std::ranges::fill(settings->transfer, tone_setting{});
  const gstate_record* state = saved_gstate;
  while (state && !halftone_of(*state).source.of_setup) state = state->next;
  if (state) settings->halftone = state->colour.settings->halftone;
  return true;
}

// `output`: what EndPage has said.
bool end_joined_page(bool& output) {
  int32_t copies;
  if (!recombine_end_page_steps(page_range.selected(), copies)) return drop_joined_page(), false;
  RecombinationSuspended hooks_paint_on_it;
  if (!op::initgraphics() || !use_tones_of_setup() ||
      !end_page({PageReason::showpage, sys::showpage, copies}, output) ||
      !initgraphics_for_sheet() || (output && !erase_joined_page())) {
    return false;
  }
  ++page_device.page_count;
  return true;
}

// Plates wait for others while the job is on the null device, which keeps all that belongs to the
// page that it was chosen on.
bool has_joined_page() {
  return recombine_has_separations() &&
         (on_page() || current_gstate->device.serial == page_frame.serial);
}

// Where the job does not expect a page to end, so its graphics state stays as it is. Its plates
// must lie on each other, so only a page that is imposed can be placed anew.
bool output_joined_page(bool begin_next) {
  auto begin = [](bool ended) {
    return page_frame.imposition
               ? start_next_page(NextPage::after_showpage, ended)
               : run_begin_page(NextPage::after_showpage) && trap_default_zone_renew();
  };
  // Asked before there is a state to leave: that may install the device again, which ends the page
  // that is just being joined, and so on without end.
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  ProtectedState state(0, 0);
  if (state.ready() && !on_page()) go_to_page();
  bool output;
  return state.leave(state.ready() && end_joined_page(output) && count_page_of_range(false) &&
                     (!begin_next || begin(output)));
}

bool end_plate(PlateEnd end) {
  return end_dl_hook_page(sys::showpage) && recombine_end_plate(page_copy_count(), end);
}

bool show_plate() {
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  if (!end_plate(PlateEnd::showpage) || !find_negative(recombine_on_negative)) return false;
  sepdetect_clear_separation_name();
  sepdetect_reset_page();
  return op::initgraphics() && go_to_begun_place();
}

// boolean: the job has ended well, so the plates that it has shown go out. A page that needs no
// others does so in any case.
bool endrecombination() {
  bool well;
  if (!pop_boolean(well)) return false;
  // A sheet with a page that has broken off is no good, whatever else is on it.
  const bool page_is_begun = page_frame.imposition && (dl_page.covered || !dl_bands_unchanged());
  if (!well && page_is_begun) sheet = KeptPages::none;
  if (well || recombine_found_gray_page()) {
    if (has_joined_page()) return output_joined_page(false);
    if (on_page()) return true;
  }
  if (!recombine_has_separations() && !recombine_plate_is_open()) return true;
  const ps_object* error = recorded_error("errorname");
  if (!well && error && error_named(*error) == PsError::VMerror) {
    monitor_printf("%%%%[ Error: Cannot partial paint when recombining ]%%%%\n");
  }
  if (!recombine_has_separations()) return drop_page();  // it has not been shown
  drop_joined_page();
  return true;
}

// boolean: the page output controller makes the copies that it is told of.
bool makescopies() {
  bool makes = false;
  return page_output_get_boolean("MultipleCopies", makes) && push_boolean(makes);
}

// boolean: the job has shown a page, which may wait for others on its sheet.
bool hasshown() {
  return push_boolean(page_device.page_count > 0);
}

// ---------------------------------------------------------------- showpage and copypage

bool showpage_core() {
  if (!on_page()) return true;
  if (recombine_is_intercepting()) return show_plate();
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  bool output;
  if (!end_page({PageReason::showpage, sys::showpage, page_copy_count()}, output)) return false;
  recombine_reset();  // the next page may have plates, also on this sheet
  if (!count_page_of_range(true) || !initgraphics_for_sheet()) return false;
  if (output && !erasepage_core(false, true)) return false;
  ++page_device.page_count;
  return start_next_page(NextPage::after_showpage, output);
}

bool copypage_core() {
  if (!on_page()) return true;
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  const bool clears = vm->language_level >= 3;
  const PageReason reason = clears ? PageReason::showpage : PageReason::copypage;
  bool output;
  if (!end_page({reason, sys::copypage, page_copy_count()}, output)) return false;
  if (clears && !count_page_of_range(true)) return false;
  if (clears && output) {
    if (!erasepage_core(false, true)) return false;
    ++page_device.page_count;
  }
  return start_next_page(NextPage::after_copypage, output);
}

// On an imposed page the next one is placed elsewhere, so the page ends as with showpage, but the
// graphics state survives.
bool copypage_imposed() {
  if (!gstate_push(PushKind::copypage)) return false;
  gstate_record* before = saved_gstate;
  return showpage_core() && gstate_restore(*before, RestoreHow::pop);
}

// ---------------------------------------------------------------- devices that go

// True when a device with this value leaves the page of the one in force as it is.
bool page_goes_on(int32_t incoming) {
  return (page_is_marked() || recombine_plate_is_marked()) &&
         device_keeps_page(deactivate_value(current_gstate->page_device), incoming);
}

// A plate that its device leaves behind is shown, as it would be as a page of its own.
bool shows_plate(bool may_show) {
  return may_show && on_page() && system_params.AutoShowpage && recombine_plate_is_marked();
}

bool is_joined_further(const ps_object& next_device) {
  return recombine_is_intercepting() && is_like_device(current_gstate->page_device, next_device);
}

bool end_plate_with_device() {
  if (!end_plate(PlateEnd::device_goes)) return false;
  sepdetect_reset_page();
  return true;
}

// Some procedures answer true to everything. That makes no page of a bare one, nor, behind a job,
// of one that has only been begun.
bool end_deactivated_page(bool may_show, bool behind_job = false) {
  if (!on_page()) return !has_joined_page() || output_joined_page(false);
  if ((shows_plate(may_show) && !recombine_end_plate(page_copy_count(), PlateEnd::device_goes)) ||
      (recombine_has_separations() && !output_joined_page(false))) {
    return false;
  }
  // Nobody means to lose the last of the pages that share sheets.
  const bool shows_sheet = behind_job && page_frame.imposition && sheet != KeptPages::none;
  const bool shows = system_params.AutoShowpage &&
                     (shows_sheet ? page_is_marked(kDlBackground) : may_show && page_is_marked());
  bool output;
  const bool wanted = sheet != KeptPages::none || (!behind_job && page_is_marked());
  const int32_t copies = !wanted ? 0 : behind_job ? sheet_copies : page_copy_count();
  return end_page({PageReason::deactivation, sys::showpage, copies, shows}, output);
}

// boolean: BeginPage has cut out a place on the sheet. An empty one only hides the page.
bool hasplace() {
  const clip_record* clip = imposition.clip_chain;
  return push_boolean(on_page() && clip && !(clip->flags & kClipEmpty));
}

// For languages whose files hold many letters.
bool beginsheet() {
  begin_sheet();
  return true;
}

// boolean: something lies on the page since beginletter.
bool ismarked() {
  return end_vignette_run() && push_boolean(dl_page.letter_marked);
}

}  // namespace

bool page_cycle_init() {
  begun_place.reset();  // its clip has gone with the last run
  setup_procedures.reset();
  return define_internal_operator<endrecombination>("endrecombination") &&
         define_internal_operator<makescopies>("makescopies") &&
         define_internal_operator<hasshown>("hasshown") &&
         define_internal_operator<hasplace>("hasplace") &&
         define_internal_operator<beginsheet>("beginsheet") &&
         define_internal_operator<dl_begin_letter>("beginletter") &&
         define_internal_operator<ismarked>("ismarked");
}

void begin_sheet() {
  if (host_services.sheet_begins) host_services.sheet_begins();
}

bool return_to_page() {
  if (on_page() || page_frame.serial == 0 || current_gstate->device.serial != page_frame.serial) {
    return true;
  }
  go_to_page();
  return initmatrix_core() && init_clip();
}

bool end_last_page() {
  return return_to_page() && end_vignette_run() && end_deactivated_page(false, true);
}

bool note_setup_procedures() {
  const ps_object* procedures[] = {device_value(sys::BeginPage), device_value(sys::EndPage)};
  for (const ps_object* procedure : procedures) {
    // Jobs redefine operators, and pages may end while they do.
    ps_object bound = procedure ? *procedure : ps_null();
    if (bound.is_array() && !bind_procedure(bound)) return false;
  }
  auto body = [](const ps_object* procedure) { return procedure ? procedure->array : nullptr; };
  setup_procedures = {body(procedures[0]), body(procedures[1])};
  return true;
}

void leave_page_device() {
  setup_procedures.reset();
  for (gstate_record* state = current_gstate; state; state = state->next) {
    state->device_kind = DeviceKind::null_device;
  }
  select_device_operations(DeviceKind::null_device);
  page_frame.serial = 0;
  sheet = KeptPages::none;
  recombine_joined_inks.clear();
  vignette_discard_candidates();
  const bool is_left = dl_page.bands && (dl_page_has_objects() || dl_page_is_rendered_in_parts());
  if (is_left && !dl_page.users && !drop_page()) pending_error = PsError::none;
}

bool output_joined_page_before_mark() {
  return output_joined_page(true);
}

bool go_to_begun_place() {
  if (!begun_place) return true;
  if (begun_place->clip.chain) {
    clip_state& clip = current_gstate->clip;
    clip_chain_addref(begun_place->clip.chain);
    clip_chain_release(clip.chain);
    begun_place->clip.clipsaves = clip.clipsaves;
    clip = begun_place->clip;
    gstate_forget_dl_references(*current_gstate);  // no walk has reached the records meanwhile
  }
  ps_matrix matrix = begun_place->matrix, undo;
  const ps_matrix& before = begun_place->default_matrix;
  const ps_matrix& now = current_gstate->device.default_matrix;
  if (now != before && matrix_inverse(before, undo)) {  // a request has turned the page
    matrix_mult(matrix, undo, matrix);
    matrix_mult(matrix, now, matrix);
  }
  return set_matrix_core(matrix, false);
}

int32_t deactivate_value(const ps_object& device) {
  const ps_object* value = device.is(PsType::dict) ? dict_lookup(device, sys::Deactivate) : nullptr;
  return value && value->is(PsType::integer) ? value->integer : -1;
}

PageForRequest page_for_request(const ps_object& request) {
  const ps_object& device = current_gstate->page_device;
  if (page_goes_on(deactivate_value(dict_lookup(request, sys::Deactivate) ? request : device)))
    return PageForRequest::goes_on;
  return recombine_has_separations() && is_joined_further(request) ? PageForRequest::next_plate
                                                                   : PageForRequest::ends;
}

bool end_page_for_request(const ps_object& request) {
  return end_deactivated_page(deactivate_value(request) != -2);
}

device_transition deactivate_page_device(const gstate_record& incoming) {
  device_transition transition;
  transition.to_page_device = incoming.device_kind == DeviceKind::page ||
                              incoming.device_kind == DeviceKind::page_selection;
  transition.serials_differ = page_frame.serial != incoming.device.serial;
  if (!transition.to_page_device) return transition;
  if (!transition.serials_differ) {
    // Further plates have been painted on the raster of the first, each with a device of its own.
    transition.shows_plate = recombine_is_intercepting() && recombine_loses_plate(incoming) &&
                             shows_plate(deactivate_value(incoming.page_device) != -2);
    return transition;
  }
  int32_t value = deactivate_value(incoming.page_device);
  transition.no_auto_showpage = value == -2;
  const bool goes_on = page_goes_on(value);
  const bool shows = !goes_on && shows_plate(value != -2);
  transition.keep_device = on_page() && (goes_on || ((shows || recombine_has_separations()) &&
                                                     is_joined_further(incoming.page_device)));
  transition.shows_plate = transition.keep_device && shows;
  transition.must_deactivate = !transition.keep_device;
  return transition;
}

bool end_page_on_deactivation(const device_transition& transition) {
  if (transition.must_deactivate) return end_deactivated_page(!transition.no_auto_showpage);
  if (transition.shows_plate) return end_plate_with_device();
  // A null device that was chosen on another page has nothing of what its plates need.
  return transition.keep_device || !transition.serials_differ || !has_joined_page() ||
         output_joined_page(false);
}

bool begin_page_after_device_change(const device_transition& transition) {
  if (recombine_is_intercepting() && !recombine_follow_device()) return false;
  return !transition.must_deactivate || !on_page() || start_next_page(NextPage::new_device, false);
}

bool return_to_begun_page() {
  if (!op::initgraphics() || !dl_commit_object()) return false;
  if ((page_is_marked() || recombine_plate_is_marked()) && !op::erasepage()) return false;
  // BeginPage may itself run a file that asks for a page, such as a letterhead.
  const bool is_begun = on_page() && !(dl_context_flags & kDlBegun);
  return !is_begun || go_to_begun_place();
}

bool in_page_procedure() {
  return page_procedure;
}

// ---------------------------------------------------------------- erasing

namespace {

// Bare paper is the constant colour that bands are recognised as blank by, and so is a page without
// a colour, which would be taken for one that goes on in its page buffer. Full ink holds for all
// plates: those of spot colours must be negative, too.
void recognise_constant(dl_color_cursor& color, int32_t screen) {
  ColorWalk walk;
  int32_t colorant;
  uint16_t level;
  TintClass all = TintClass::paper;
  for (bool first = true;; first = false) {
    const ColorStep step = dl_color_next_colorant(color, walk, colorant, level);
    if (step == ColorStep::extreme) return;
    if (step == ColorStep::none || step == ColorStep::end) break;
    const TintClass own = classify_tint_level(screen, colorant, level);
    if (own == TintClass::tint || (!first && own != all)) return;
    all = own;
  }
  all == TintClass::paper ? dl_color_get_black(color) : dl_color_get_white(color);
}

}  // namespace

bool erase_color_setup(int32_t& screen) {
  if (!on_page()) return true;
  const ps_object* procedure = device_value(sys::EraseColor);
  if (!procedure || procedure->is(PsType::null)) {
    procedure = dict_lookup(internaldict, sys::EraseColor);
  }
  if (!procedure) return raise_error(PsError::unregistered);
  DetectionSuspended no_mark;
  RecombinationSuspended not_captured;
  DisplayListUse half_erased;
  ProtectedState state(0, 0);
  const bool done = state.ready() && page_note_paper() && execute_object(*procedure, true) &&
                    color_chain_invoke_single(*current_gstate, kFillColor);
  screen = screen_of(*current_gstate);
  screen_note_on_page(screen);  // the procedure may have set one of its own
  if (done) recognise_constant(current_dl_color, screen);
  return state.leave(done);
}

namespace {

// After a partial paint the background lies in the page buffer, and has no colour here.
bool is_erased_already(int32_t screen) {
  if (!dl_page.bands || dl_page.covered || !dl_bands_unchanged()) return false;
  const dl_object& background = *dl_page.bands[0].head->object;
  bool screened = background.color->kind == ColorKind::colorants &&
                  (!page_colorants(*current_gstate).contone() || page_runs.run_length);
  if (screened && background.state->screen != screen) return false;
  return background.color == current_dl_color.entry || dl_color_is_none(background.color);
}

// Covers what lies on the page, so that it can still be told apart from what comes after.
bool erase_fill_page() {
  if (!dl_commit_object() || !gstate_push(PushKind::gsave)) return false;
  uint32_t pushed = current_gstate->id;
  RecombinationSuspended below_all_plates;
  During erasing(page_frame.erasing, true);
  During flags(dl_context_flags, static_cast<uint8_t>(dl_context_flags | kDlErasePaint));
  int32_t screen = 0;
  bool done = init_clip() && erase_color_setup(screen);
  if (done && !is_erased_already(screen)) {
    dl_nothing_to_paint = false;
    done = clip_state_prepare() &&
           (dl_nothing_to_paint ||
            (current_dl_state = dl_state_for(current_dl_state->clip, screen))) &&
           device_ops.fill_rectangle(current_gstate->clip.box);
  }
  return gstate_restore_to_id(pushed) && done && dl_mark_bands();
}

void note_page() {
  const pixel_box& page = page_frame.page;
  // A page setup may print all smaller, or turned.
  const ps_matrix& scale = current_gstate->device.default_matrix;
  if (page_frame.imposition) document_pages.note_own_page();  // its place may be turned
  double width = (double(page.x2) - page.x1 + 1) / std::max(std::hypot(scale.a, scale.c), 1e-6),
         height = (double(page.y2) - page.y1 + 1) / std::max(std::hypot(scale.b, scale.d), 1e-6);
  if (std::abs(scale.b) > std::abs(scale.a)) std::swap(width, height);
  document_pages.note_showpage(width, height);
}

}  // namespace

bool erasepage_core(bool imposition, bool ended) {
  if (!end_vignette_run()) return false;
  if (!on_page()) return true;
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  if (!pdfout_end_page(2)) return false;
  if (recombine_is_active() && !find_negative(recombine_on_negative)) return false;
  if (recombine_is_intercepting() && recombine_has_separations()) return recombine_erase_plate();
  if (ended) sepdetect_reset_page();
  if (page_device.keep_page || imposition) {
    return (!recombine_is_intercepting() || recombine_erase_plate()) && erase_fill_page();
  }
  return dl_page_reset(dl_page.render_band_count, dl_page.render_band_lines,
                       dl_page.bands_per_dl_band, PageReset::new_page);
}

// ---------------------------------------------------------------- operators

namespace op {

bool showpage() {
  note_page();
  sepdetect_clear_separation_name();
  return end_vignette_run() && pdfout_end_page(0) && showpage_core();
}

bool copypage() {
  note_page();
  if (vm->language_level >= 3) sepdetect_clear_separation_name();
  return end_vignette_run() && pdfout_end_page(1) &&
         (page_frame.imposition || recombine_is_intercepting() ? copypage_imposed()
                                                               : copypage_core());
}

bool erasepage() {
  bool request = in_setpagedevice();
  return end_dl_hook_page(sys::erasepage) &&
         erasepage_core(!request && page_frame.imposition, request);
}

// The first page of a device that setpagedevice has installed.
bool beginpage() {
  return page_device.keep_page || !on_page() || start_next_page(NextPage::new_device, false);
}

}  // namespace op

}  // namespace rip
