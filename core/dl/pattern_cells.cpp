// Recording cells: what a PaintProc paints, a shading, or the bitmap of a screen.
#include "core/dl/pattern_cells.h"

#include <cmath>

#include "core/colour/color_chain.h"
#include "core/colour/color_settings.h"
#include "core/colour/plate_mixture.h"
#include "core/dl/clip_states.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/member_collector.h"
#include "core/dl/objects.h"
#include "core/dl/shading/shading_paint.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/graphics/imposition.h"
#include "core/graphics/patterns/pattern_dict.h"
#include "core/graphics/protected_call.h"
#include "core/halftone/tint_levels.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/seams/pdf.h"
#include "core/separation/colorant_set.h"
#include "core/separation/recombination/recombination.h"
#include "memory/hash_chains.h"

namespace rip {

namespace {

// ---------------------------------------------------------------- the cells of the page

struct CellKey {
  // Screens have null here, so they can't match the key of a pattern that happens to share their
  // serial and variant.
  const void* dict;    // null for a screen
  int32_t serial;      // of the pattern, or the screen's number
  uint32_t variant;    // the imposed page; for a screen, what decides its two colours
  uint32_t plate = 0;  // of a job being recombined, that has it in its own ink

  bool operator==(const CellKey&) const = default;
};

// Lives in the display-list pool. The address of `pattern` is handed out to callers, so a cell is
// not moved or freed by itself while the pool lasts.
struct KeptCell {
  CellKey key;
  dl_pattern pattern;
  KeptCell* next;
};

// The dictionary is left out, which is harmless: equal keys still get equal hashes, and find_cell
// compares the whole key.
uint32_t key_hash(const CellKey& key) {
  return hash_mix(hash_mix(hash_mix(0, uint32_t(key.serial)), key.variant), key.plate);
}
uint32_t cell_hash(const KeptCell& cell) {
  return key_hash(cell.key);
}

using CellTable = HashChains<KeptCell, &KeptCell::next, cell_hash>;
CellTable kept_cells;
// How many calls of pattern_build_cell are painting at this moment, one inside the other.
int cells_in_progress;

KeptCell* find_cell(const CellKey& key) {
  return kept_cells.find(key_hash(key), [&](const KeptCell& cell) { return cell.key == key; });
}

// The objects that refer to an older cell with the same key go on doing so.
const dl_pattern* keep_cell(const CellKey& key, const dl_pattern& pattern) {
  // Allocated before the older cell is taken out, so that a failure leaves the table as it was.
  KeptCell* cell = pool_new<KeptCell>(mm_pool_dl, key, pattern, nullptr).release();
  if (!cell) return nullptr;
  // Only unlinked, not freed, and done before adding, so the table holds one cell for a key.
  if (KeptCell* older = find_cell(key)) kept_cells.remove(*older);
  kept_cells.add(*cell);
  return &cell->pattern;
}

// Takes the pattern's own tiles into its overlap, unless they are painted only once, as a brick.
// False when the painter could not get through a page of them.
bool count_tiles(dl_pattern& pattern) {
  // The overlap tells how many layers may lie over one pixel. A cell of 200 by 200 pixels on a
  // lattice of area 10000 gives 40000 / 10000 = 4; with inner patterns of overlap 2 it becomes 8.
  // Gaps between tiles don't lower it, since the ratio is at least 1.
  constexpr double kMostOverlap = 256, kMostInBrick = 1 << 18, kClosestRows = 1e-3;
  const tile_lattice& lattice = pattern.lattice;
  const double pixels = pixels_in(pattern.cell.bounds);
  const double overlap = pattern.overlap * std::max(pixels / lattice.area(), 1.0);
  // A brick within this size keeps the overlap of its inner patterns. Its own tiles count only
  // against the wider limit of 262144.
  if (lattice.brick() && pixels <= 1 << 28) return overlap <= kMostInBrick;
  pattern.overlap = overlap;
  // Area divided by the length of the x step is the distance between rows, which must be at least
  // a thousandth of a pixel. With a step of (100, 0) the area must reach 0.1.
  return overlap <= kMostOverlap &&
         lattice.area() >= kClosestRows * std::hypot(lattice.x_step.x, lattice.x_step.y);
}

// Settles depth and overlap from the recorded members, then checks the limits. Inner patterns are
// finished before the objects that use them are recorded, so one level of looking is enough.
bool finish_cell(dl_pattern& pattern) {
  pattern.cell.for_members([&](const dl_object& member) {
    const dl_pattern* inner = member.state->pattern;
    if (!inner) return true;
    // An object painted with a pattern of depth 2 makes this one at least 3 deep.
    pattern.depth = std::max(pattern.depth, inner->depth + 1);
    pattern.overlap = std::max(pattern.overlap, inner->overlap);
    return true;
  });
  // The overlap of the inner patterns must be known by now, because count_tiles multiplies it.
  // Shadings don't repeat, and an empty cell has nothing to count.
  if (pattern.depth <= kDeepestPattern &&
      (!pattern.repeats || pattern.cell.empty() || count_tiles(pattern))) {
    return true;
  }
  // A refused pattern is not kept, so its members are given back here.
  dl_members_free(pattern.cell);
  return raise_error(PsError::limitcheck);
}

// ---------------------------------------------------------------- pattern dictionaries

// A job may have stored any graphics state there, and the pattern may have been made for another
// device. So what tells where painting goes is taken from the present one.
bool adopt_state(const gstate_record& stored, const pattern_keys& keys) {
  const gstate_record& present = *current_gstate;
  gstate_record state;
  if (!gstate_copy(state, stored)) return false;
  // The present set gains its reference before the stored one loses its own. If both are the same
  // set, its count can't drop to zero in between.
  if (present.colorants) colorant_set_addref(present.colorants);
  if (state.colorants) colorant_set_release(state.colorants);
  state.colorants = present.colorants;
  hook_tables_addref(present.hooks);
  hook_tables_release(std::exchange(state.hooks, present.hooks));
  state.page_device = present.page_device;
  state.device.serial = present.device.serial;
  state.device_kind = DeviceKind::page;  // for which its screen is brought up to date
  state.clip.page_stamp = imposition.page_stamp;
  // A shading is clipped by init_clip below, so its device must reach as far as the larger of the
  // two: widths of 600 and 800 give 800.
  if (keys.is_shading) {
    state.device.width = std::max(state.device.width, present.device.width);
    state.device.height = std::max(state.device.height, present.device.height);
  }
  const device_transition none;
  // The local copy is freed whether or not this succeeds.
  const bool done = gstate_restore(state, RestoreHow::copy, &none);
  gstate_free(state);
  if (!done) return false;
  gstate_record& cell = *current_gstate;
  // The cell's own device kind is set only now, after the restore has run with that of the page.
  // An uncoloured cell starts out in DeviceGray; the real colour is converted by pattern_for_color
  // for the object that uses the cell.
  const bool uncolored = keys.paint_type == PaintType::uncolored;
  cell.device_kind = uncolored ? DeviceKind::pattern_variant : DeviceKind::pattern_cell;
  select_device_operations(cell.device_kind);
  gstate_text_ctm_changed(cell.text);
  return (!keys.is_shading || init_clip()) && (!uncolored || gstate_colour_init_devicegray(cell));
}

// A pattern that was made for an earlier page of the sheet goes with the page.
bool moved_matrix(const pattern_implementation& values, ps_matrix& to_device) {
  // False means that the stored matrix stays in use, not that an error occurred; `to_device` is
  // then not to be read.
  const device_state& device = current_gstate->device;
  const ps_matrix& made_for = values.gstate.gstate->device.page_base;
  ps_matrix from, to;
  if (!values.imposed || !page_base_applies() || made_for == imposition.page_base ||
      !is_matrix_object(values.matrix_in_default)) {
    return false;
  }
  // The pattern's matrix goes through the default matrix, then back out of the page it was made
  // for, then onto the present one. If the two pages differ by a shift of 300 and the device
  // matrix is the identity, the pattern moves by 300.
  matrix_mult(made_for, device.matrix, from);
  matrix_mult(imposition.page_base, device.matrix, to);
  if (!matrix_inverse(from, from) || !object_to_matrix(values.matrix_in_default, to_device)) {
    return false;
  }
  for (const ps_matrix& next : {device.default_matrix, from, to}) {
    matrix_mult(to_device, next, to_device);
  }
  return true;
}

// What the procedure leaves would lie above the operands of the operator that paints. After an
// error it stays, to be reported, unless memory has run out.
bool run_paint_procedure(const ps_object& dict, const ps_object& procedure) {
  // Both depths are noted first, so that only the surplus is removed. With 3 operands before and 5
  // after, two are popped; if the procedure took some away, the difference is negative and none
  // are.
  const int operands = operand_count(), dictionaries = dictionary_stack.count();
  const bool done = push_operand(dict) && call_protected(procedure, 1, 0);
  const ps_object* error = done ? nullptr : recorded_error("errorname");
  const bool out_of_memory = error && error_named(*error) == PsError::VMerror;
  if (done || out_of_memory) pop_operands(std::max(operand_count() - operands, 0));
  while (out_of_memory && dictionary_stack.count() > dictionaries && op::end()) continue;
  return done;
}

// Paints the content between the begin and end calls for PDF output. Active hooks get the same
// steps as a callback, together with the state outside the cell.
bool paint_cell(const ps_object& dict, const pattern_keys& keys,
                const pattern_implementation& values, const gstate_record& outside) {
  auto paint = [&] {
    if (!pdfout_pattern_begin(dict)) return false;
    bool done = keys.is_shading ? shading_paint(keys.content, {.pattern = true})
                                : run_paint_procedure(dict, keys.content);
    done = done && end_vignette_run();
    // Called even after a failure, hence its place before `done`: the pending object must not stay
    // behind for the painting outside. The end call below stands first for the same reason.
    done = dl_commit_object() && done;
    return pdfout_pattern_end() && done;
  };
  if (!dl_hooks_active()) return paint();
  return run_dl_hooks_for_pattern({dict, values.serial, values.matrix_in_default, outside}, paint);
}

bool pattern_build_cell(const ps_object& dict, pattern_implementation values, dl_pattern& pattern) {
  pattern_keys keys;
  if (!pattern_keys_read(dict, keys)) return raise_error(PsError::undefined);
  // Steps that span no area can't tile a plane, and count_tiles divides by this area.
  if (!keys.is_shading && values.lattice.area() == 0) return raise_error(PsError::undefinedresult);
  // A pattern whose procedure paints with the pattern itself is not in the table yet, so each use
  // would begin another cell. This count ends that recursion, before finish_cell could see any
  // depth.
  if (cells_in_progress == kDeepestPattern) return raise_error(PsError::limitcheck);
  // What is still open belongs to the painting outside. It has to be committed before the
  // collector exists, or it would land in the cell.
  if (!end_vignette_run() || !dl_commit_object()) return false;

  ps_matrix to_device;
  // This and `outside` are taken before the protected state begins and adopt_state changes the
  // device.
  const bool moved = moved_matrix(values, to_device);
  const gstate_record& outside = *current_gstate;
  MemberCollector collector(MemberCollector::kBlendsAreFound);
  ProtectedState state(0, 0);
  // No return may come before the matching decrement, or the limit would shrink for the rest of
  // the run.
  ++cells_in_progress;
  const bool painted = state.ready() && adopt_state(*values.gstate.gstate, keys) &&
                       (!moved || pattern_cell_enter(keys, to_device, values)) &&
                       paint_cell(dict, keys, values, outside);
  // The run is ended after a failure as well, then with its events skipped, so that it doesn't
  // reach beyond the cell.
  const bool ended = end_vignette_run(painted ? VignetteEvents::run : VignetteEvents::skip);
  --cells_in_progress;
  if (!state.leave(painted && ended)) return false;
  pattern = {keys.paint_type, !keys.is_shading, 1, values.lattice, collector.take()};
  return finish_cell(pattern);
}

// The object is taken by value, since the caller's lies in the graphics state, which building the
// cell changes.
const dl_pattern* pattern_for_dict(const ps_object dict) {
  pattern_implementation values;
  if (!pattern_implementation_read(dict, values)) return raise_error(PsError::undefined), nullptr;
  const CellKey key = {dict.dict, values.serial, imposition.page_stamp};
  // A hook or the PDF output may need to see the painting once more. The cell is then rebuilt, and
  // keep_cell puts it in place of the kept one.
  const bool wanted_again = (dl_hooks_active() && dl_hooks_want_pattern(values.serial)) ||
                            pdfout_wants_pattern(values.serial);
  if (const KeptCell* kept = find_cell(key); kept && !wanted_again) return &kept->pattern;
  dl_pattern pattern;
  return pattern_build_cell(dict, values, pattern) ? keep_cell(key, pattern) : nullptr;
}

// ---------------------------------------------------------------- screens

// On rasters of one bit the screen itself does it.
bool colorant_uses_separate_screen(const gstate_record& gstate, int color_type) {
  // Grays that round to 0 or 255 in eight bits are left out, as solid tones need no screen: 0.001
  // is 0.255 of a step and fails, 0.5 passes.
  const color_chain_head& head = *gstate.colour.heads[color_type];
  return head.kind == SpaceKind::device_gray && color_type <= kStrokeColor &&
         head.values()[0] >= 0.5f / 255 && head.values()[0] <= 254.5f / 255 &&
         page_colorants(gstate).contone() && screen_uses_own_form(screen_of(gstate));
}

// Passes one value, so the colour space must have one component; colorant_uses_separate_screen has
// made sure of DeviceGray. The value is set first because the conversion reads it.
bool use_gray(int color_type, float gray, const pixel_box& box) {
  return set_color_values(*current_gstate, color_type, &gray) &&
         color_chain_invoke_single(*current_gstate, color_type) &&
         clip_state_use_box(box, screen_of(*current_gstate));
}

// Paper, and on it the bitmap in black.
bool pattern_from_form(int color_type, dl_pattern& pattern) {
  default_cell form;
  // The outside's pending object must go to the page, not into the collector that follows.
  if (!dl_commit_object()) return false;
  MemberCollector collector;
  if (!screen_default_cell(screen_of(*current_gstate), mm_pool_dl, form)) return false;
  // Both corners are inclusive: a bitmap 16 pixels wide spans 0 to 15.
  const pixel_box box = {0, 0, form.bitmap->width - 1, form.bitmap->height - 1};
  ProtectedState state(0, 0);
  // The paper comes first so that the bitmap lies on top, and the last object is committed while
  // the collector still takes it in. Leaving undoes the changes of colour and clip.
  if (!state.leave(state.ready() && use_gray(color_type, 1, box) &&
                   device_ops.fill_rectangle(box) && use_gray(color_type, 0, box) &&
                   device_ops.add_form(form.bitmap, 0, 0) && dl_commit_object())) {
    return false;
  }
  const tile_lattice lattice = {{1.0 * form.a, 1.0 * form.b}, {1.0 * form.c, 1.0 * form.d}, {0, 0}};
  pattern = {PaintType::form, true, 1, lattice, collector.take()};
  return finish_cell(pattern);
}

const dl_pattern* pattern_for_screen(int color_type) {
  const gstate_colour& colour = current_gstate->colour;
  // Settings serial 7 gives variant 14 with overprint 0 and 15 with 1. The gray is not in the key,
  // because the cell is made from the screen and the two fixed grays alone.
  const CellKey key = {nullptr, screen_of(*current_gstate),
                       2 * colour.settings->serial + colour.overprint[color_type],
                       recombine_is_intercepting() ? recombine_plate_serial() : 0};
  if (const KeptCell* kept = find_cell(key)) return &kept->pattern;
  dl_pattern pattern;
  return pattern_from_form(color_type, pattern) ? keep_cell(key, pattern) : nullptr;
}

}  // namespace

bool pattern_for_color(int color_type, const dl_pattern*& pattern) {
  pattern = nullptr;
  const color_chain_head* head = current_gstate->colour.heads[color_type];
  if (!head) return raise_error(PsError::undefined);
  if (head->kind == SpaceKind::pattern) {
    // A pattern colour without a dictionary leaves `pattern` null and paints nothing, see below.
    // The PaintProc may change the graphics state, so `head` is not used after this.
    if (head->pattern.is(PsType::dict) && !(pattern = pattern_for_dict(head->pattern)))
      return false;
  } else if (colorant_uses_separate_screen(*current_gstate, color_type)) {
    if (!(pattern = pattern_for_screen(color_type))) return false;
  } else {
    return color_chain_invoke_single(*current_gstate, color_type);
  }
  if (!pattern || pattern->cell.empty()) {
    dl_color_get_none(current_dl_color);
  } else if (pattern->paint_type == PaintType::uncolored) {
    // Converting a colour may run PostScript that begins another page. The pattern lies in the
    // page's pool, which has to stay until the conversion is over.
    DisplayListUse keeps_the_cell;
    return color_chain_invoke_single(*current_gstate, color_type);
  } else if (recombine_is_intercepting()) {
    // The colour outside is just full ink on the one plate being recombined.
    const int32_t plate = recombine_separation_of(*current_gstate, color_type);
    const uint16_t full = max_tint_level(0, plate);
    return dl_color_make(1, &plate, &full, current_dl_color, 0);
  } else {
    dl_color_get_white(current_dl_color);
    if (spot_is_computed) current_dl_color.color_flags |= kColorOnSpots;  // its cell may overprint
  }
  return true;
}

void pattern_cells_forget() {
  // The cells go with the pool, so the table is begun anew instead of being emptied one by one.
  // Pointers to patterns from before this call are no longer valid.
  kept_cells = CellTable(mm_pool_dl);
}

}  // namespace rip
