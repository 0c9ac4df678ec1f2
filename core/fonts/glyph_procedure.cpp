// Glyph procedures, and the operators by which they say how wide their character is and whether it
// may be cached.
#include <algorithm>
#include <cmath>
#include <span>

#include "core/colour/color_chain.h"
#include "core/dl/device_operations.h"
#include "core/dl/hooks/hook_characters.h"
#include "core/fonts/character.h"
#include "core/fonts/fonts.h"
#include "core/graphics/ctm.h"
#include "core/graphics/paths/charpath.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/access.h"
#include "core/interp/call_guard.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/seams/pdf.h"

namespace rip {
namespace {

// ---------------------------------------------------------------- the procedure's graphics state

bool set_matrix(const ps_matrix& matrix) {
  // The device's default matrix changes along with the CTM, so that going back to the default
  // stays in the character's space.
  current_gstate->device.default_matrix = matrix;
  return set_matrix_core(matrix, false);
}

// A graphics state of its own for as long as it lives: whatever a procedure does there, the text
// goes on where it was.
class ProcedureState {
 public:
  // Pushes two graphics states: the first is set up for the character, the second is what the
  // procedure works in. If a step fails, ready() stays false and the caller must still go through
  // leave().
  explicit ProcedureState(Character& character) : collecting_(charpath_collecting) {
    const gstate_text& text = current_gstate->text;
    ps_matrix matrix = text.font_to_device;
    matrix.tx += character.position.x;
    matrix.ty += character.position.y;
    // A glyph that is painted or measured while charpath collects must not add its paths to the
    // collection. The destructor puts the collector back.
    if (character.mode != CharMode::path) charpath_collecting = nullptr;
    if (!gstate_push(PushKind::character)) return;
    id_ = current_gstate->id;
    pushed_ = true;
    // The state of the text itself, below the pushed ones. set_cache_device() reads and writes its
    // text part, and switch_to_stencil() stops before it.
    character.owner = saved_gstate;
    gstate_record& gstate = *current_gstate;
    gstate.text.in_character = true;
    gstate.text.character_mode = static_cast<uint8_t>(character.mode);
    if (character.mode != CharMode::path) gstate.stroke_adjust = false;
    if (character.mode == CharMode::metrics) {
      // Measuring runs the whole procedure, so its marks go to the null device.
      gstate.device_kind = DeviceKind::null_device;
      select_device_operations(gstate.device_kind);
    }
    // What grestore brings back is the state that the procedure began with.
    ready_ = set_matrix(matrix) && gstate_push(PushKind::gsave);
  }
  ~ProcedureState() { charpath_collecting = collecting_; }
  ProcedureState(const ProcedureState&) = delete;
  ProcedureState& operator=(const ProcedureState&) = delete;
  bool ready() const { return ready_; }
  // After the procedure, whose error stays the one that counts.
  bool leave(bool done) {
    // The restore may touch the pending error, so it is kept aside and put back. If the restore
    // itself fails, what it has raised stands.
    PsError error = pending_error;
    // The procedure may have painted or changed devices, so the next character prepares its device
    // anew.
    text_device.ready = false;
    if (pushed_ && !gstate_restore_to_id(id_)) return false;
    pending_error = error;
    return done;
  }

 private:
  RestoreFloor floor_{vm->save_level};  // the text goes on behind it
  charpath_collector* collecting_;
  uint32_t id_ = 0;
  bool pushed_ = false;
  bool ready_ = false;
};

// ---------------------------------------------------------------- running

bool run_procedure(Character& character, const ps_object& procedure, bool global_font) {
  // A file is a glyph description from a PDF and goes to the PDF side. Anything else must be an
  // array that may be executed, or the font is invalid.
  const bool is_stream = procedure.is(PsType::file);
  if (!is_stream && (!procedure.is_array() || !may_execute(procedure))) {
    return raise_error(PsError::invalidfont);
  }
  // For a font in global VM the procedure runs in global mode; a local font keeps the mode in
  // force.
  VmMode mode(vm->global || global_font);
  // Opens the door for setcachedevice and its kin, which may_set_metrics() checks. The first of
  // them closes it again, and it is closed here too in case none was called.
  character.wants_metrics = true;
  bool done =
      is_stream ? pdf_run_glyph(procedure.file) : push_execution(procedure) && run_interpreter(1);
  character.wants_metrics = false;
  return done;
}

// `run` pushes the operands and runs the procedure. Characters of the same string that wait for
// their object to be closed must not meet another device.
template <typename Run>
bool in_own_state(Character& character, Run&& run) {
  // When a stencil is already being filled, there is no page object to close.
  if (current_gstate->device_kind != DeviceKind::character_cache && !dl_commit_object()) {
    return false;
  }
  bool done;
  {
    HooksSuspended not_painted(character.mode != CharMode::paint);
    CombinedFontMatrix matrix;
    ProcedureState state(character);
    const int operands = operand_count();
    // leave() has to run even when the setup failed, to take back a state that was pushed, whereas
    // run() is skipped then.
    done = state.leave(state.ready() && run());
    // Some programs' fonts leave an object for each character that is built. Nobody can count on
    // those of one that may be cached, and text at many angles would fill the stack.
    if (done && character.may_be_cached && operand_count() > operands) {
      // Just the surplus goes: with 3 operands before and 5 after, 2 are popped. When the
      // procedure has used up some that were there before, nothing happens.
      pop_objects(operand_count() - operands, operand_stack);
    }
  }
  // The stencil's device goes after the block above has ended, when the text's own graphics state
  // is back in force.
  character.device.reset();
  if (!character.entry) return done;
  if (done) {
    // begin_caching() made this entry while the procedure ran. It is finished once the drawing is
    // complete; after an error it is removed, so that no half-drawn stencil is found later.
    cache_finish(*character.entry);
  } else {
    cache_remove(current_gstate->text, character.entry);
    character.entry = nullptr;
  }
  return done;
}

// A glyph shown by name may have no code, and BuildChar takes nothing else. The last code that
// stands for .notdef serves then: with .notdef at 0 and 200 it is 200. Without one the result is
// -1, which the caller turns into invalidfont.
int32_t code_for_buildchar(const Character& character, const gstate_text& text) {
  if (character.code >= 0) return character.code;
  for (int32_t code = text.encoding.length; code-- > 0;) {
    const ps_object& name = text.encoding.array[code];
    if (name.is(PsType::null) || is_sys_name(name, sys::dotnotdef)) return code;
  }
  return -1;
}

}  // namespace

// BuildGlyph is preferred and gets the glyph as it is, a name or a number; BuildChar gets a code.
// A build procedure that is a file takes no operands.
bool run_type3_glyph(Character& character, const ps_object& glyph) {
  // Copied, because the current graphics state is another one by the time the operands are pushed.
  const ps_object font = current_gstate->text.font;
  const ps_object* by_name = dict_lookup(font, sys::BuildGlyph);
  const ps_object* procedure = by_name ? by_name : dict_lookup(font, sys::BuildChar);
  if (!procedure) return raise_error(PsError::invalidfont);
  ps_object argument = glyph;
  if (!by_name) {
    argument = ps_integer(code_for_buildchar(character, current_gstate->text));
    if (argument.integer < 0) return raise_error(PsError::invalidfont);
  }
  // Taken out of the dictionary by value, since the procedure may change that dictionary while it
  // runs.
  const ps_object build = *procedure;
  return in_own_state(character, [&] {
    return (build.is(PsType::file) || (push_operand(font) && push_operand(argument))) &&
           run_procedure(character, build, font.global());
  });
}

// Runs a CharStrings entry that is a procedure, with systemdict and the font on the dictionary
// stack and the code as operand, or the glyph's key if there is no code.
bool run_charstring_procedure(Character& character, const ps_object& procedure) {
  const ps_object font = current_gstate->text.font;
  return in_own_state(character, [&] {
    int dictionaries = dictionary_stack.count();
    bool done = push_operand(systemdict) && op::begin() && push_operand(font) && op::begin() &&
                push_operand(character.code >= 0 ? ps_integer(character.code) : character.key) &&
                run_procedure(character, procedure, font.global());
    PsError error = pending_error;
    // Takes off what was begun here and what the procedure left begun, after errors too. `end` may
    // raise an error of its own, so the first one is put back.
    while (dictionary_stack.count() > dictionaries && op::end()) {
    }
    pending_error = error;
    return done;
  });
}

namespace {

// ---------------------------------------------------------------- setcachedevice

constexpr int kMargin = 2;  // pixels around the box, for lines that lie on its edge

// In character space: `width` is already the one for the writing direction in use, and the corners
// of `box` are in order.
struct Metrics {
  ps_point width;
  ps_box box;
  ps_point vertical;  // from origin 0 to origin 1
  bool has_vertical;
};

// Outside a running glyph procedure, or once the metrics have been given, the operators raise
// `undefined`.
bool may_set_metrics() {
  return (current_character && current_character->wants_metrics) || raise_error(PsError::undefined);
}

// The width is turned into device space with the CTM as the procedure has it now, and further
// calls for this character are refused.
void note_advance(Character& character, ps_point width) {
  character.wants_metrics = false;
  character.advance = transform_vector(width, current_gstate->ctm);
}

// Everything that the procedure goes on to paint, in whichever of its graphics states, goes into
// the stencil.
bool switch_to_stencil(Character& character) {
  bitmap_form& form = *character.entry->form;
  // Covers each state from the current one up to the text's own, which stays on its device. If one
  // were left out, a grestore in the procedure would send later marks to the page.
  for (gstate_record* state = current_gstate; state != character.owner; state = state->next) {
    state->device_kind = DeviceKind::character_cache;
    state->device.width = form.width;
    state->device.height = form.height;
    init_clip_state(*state, true);
  }
  character.device.emplace(form);
  select_device_operations(DeviceKind::character_cache);
  // A stencil holds no colour; the text's fill colour is prepared when the stencil is placed.
  return set_device_color_space(*current_gstate, kFillColor, SpaceKind::device_gray) &&
         set_device_color_space(*current_gstate, kStrokeColor, SpaceKind::device_gray);
}

// Moves the coordinate system, and what there is of a path, by whole pixels or fractions.
bool shift_space(double dx, double dy) {
  gstate_record& gstate = *current_gstate;
  path_translate(gstate.path, dx, dy);
  ps_matrix matrix = gstate.ctm;
  matrix.tx += dx;
  matrix.ty += dy;
  // Goes through set_matrix() so that the default matrix moves along with the CTM.
  return set_matrix(matrix);
}

// Success without an entry means that the cache has refused the character; the caller then lets
// the procedure paint directly.
bool begin_caching(Character& character, const Metrics& metrics, ps_point origin1) {
  const ps_matrix& ctm = current_gstate->ctm;
  ps_matrix linear = ctm;
  linear.tx = linear.ty = 0;
  ps_box box = bbox_transform(metrics.box, linear);
  // A box over pixels 0 to 9 begins at 0 - 2 = -2 and gets a width of 9 + 2 + 1 + 2 = 14, with the
  // margin on both sides.
  int32_t x1 = device_pixel(box.x1) - kMargin, y1 = device_pixel(box.y1) - kMargin;
  int64_t width = int64_t{device_pixel(box.x2)} + kMargin + 1 - x1;
  int64_t height = int64_t{device_pixel(box.y2)} + kMargin + 1 - y1;
  if (!cache_accepts(width, height)) return true;
  character.entry = cache_add(character.owner->text, character.key, static_cast<int32_t>(width),
                              static_cast<int32_t>(height));
  if (!character.entry) return true;
  // Includes any shift that the procedure made before it gave its metrics: with tx at 103, the
  // character at 100 and x1 at -2, the origin is 1. It has to be worked out before shift_space(),
  // since `ctm` refers to the live matrix.
  character.entry->origin = {ctm.tx - character.position.x + x1 - origin1.x,
                             ctm.ty - character.position.y + y1 - origin1.y};
  character.entry->advance = character.advance;
  // Puts the corner of the box, margin included, on pixel 0 of the stencil: with x1 at -2 the
  // glyph's origin comes to lie at 2.
  return switch_to_stencil(character) && shift_space(-x1 - ctm.tx, -y1 - ctm.ty);
}

bool set_cache_device(Character& character, const Metrics& metrics) {
  note_advance(character, metrics.width);
  // Set even if no entry comes of it, as in_own_state() goes by it to clear surplus operands.
  character.may_be_cached = true;
  gstate_text& text = character.owner->text;
  const ps_box& box = metrics.box;
  bool empty = box.x1 == 0 && box.y1 == 0 && box.x2 == 0 && box.y2 == 0 && metrics.width.x == 0 &&
               metrics.width.y == 0;
  // A box and a width of nothing but zeros turn caching off in the text's own state, so it lasts
  // beyond this character.
  if (empty) text.caching_allowed = false;
  ps_point origin1 = {};
  if (text.wmode == 1 && metrics.has_vertical) {
    origin1 = transform_vector(metrics.vertical, current_gstate->ctm);
  }
  if (character.mode != CharMode::path && text.caching_allowed && !character.for_hooks) {
    if (!begin_caching(character, metrics, origin1)) return false;
    if (character.entry) return true;
  }
  // With an entry, the shift to origin 1 is part of the entry's origin. Without one, the space
  // itself has to move by it.
  return (origin1.x == 0 && origin1.y == 0) || shift_space(-origin1.x, -origin1.y);
}

bool tell_hooks(int operator_name) {
  const Character& character = *current_character;
  return !character.for_hooks || begin_dl_hook_character(operator_name, *character.owner);
}

// Takes opposite corners in any order: 10 20 0 5 becomes 0 5 10 20. The size sums in
// begin_caching() count on this.
ps_box ordered(double x1, double y1, double x2, double y2) {
  return {std::min(x1, x2), std::min(y1, y2), std::max(x1, x2), std::max(y1, y2)};
}

// Index 0 is the top of the stack, so the first of 6 values is at index 5. The operands stay where
// they are, and the callers pop them once the work has succeeded.
bool read_numbers(const ps_stack& stack, std::span<double> values) {
  const int count = static_cast<int>(values.size());
  if (stack.count() < count) return raise_error(PsError::stackunderflow);
  for (int i = 0; i < count; ++i) {
    if (!number_object_to_double(values[size_t(i)], *stack_index(count - 1 - i, stack)))
      return false;
  }
  return true;
}

}  // namespace

// setcachedevice2 has the second width in v[6] and v[7], which counts in vertical writing, and the
// vector between the origins in v[8] and v[9]. With six operands those four stay 0.
bool setcachedevice_core(ps_stack& stack, bool both_directions) {
  const size_t count = both_directions ? 10 : 6;
  double v[10] = {};
  if (!may_set_metrics() || !read_numbers(stack, {v, count})) return false;
  bool vertical = both_directions && current_character->owner->text.wmode == 1;
  Metrics metrics = {vertical ? ps_point{v[6], v[7]} : ps_point{v[0], v[1]},
                     ordered(v[2], v[3], v[4], v[5]),
                     {v[8], v[9]},
                     both_directions};
  if (!set_cache_device(*current_character, metrics)) return false;
  pop_objects(static_cast<int>(count), stack);
  return tell_hooks(both_directions ? sys::setcachedevice2 : sys::setcachedevice);
}

// Gives an advance and no box, so no entry is made and the procedure's marks go on to the device
// in force.
bool setcharwidth_core(ps_stack& stack) {
  double v[2];
  if (!may_set_metrics() || !read_numbers(stack, v)) return false;
  note_advance(*current_character, {v[0], v[1]});
  pop_objects(2, stack);
  return tell_hooks(sys::setcharwidth);
}

namespace op {

bool setcachedevice() {
  return setcachedevice_core(operand_stack, false);
}
bool setcachedevice2() {
  return setcachedevice_core(operand_stack, true);
}
bool setcharwidth() {
  return setcharwidth_core(operand_stack);
}

}  // namespace op
}  // namespace rip
