// Describing characters once, and offering them by their tags.
#include "core/dl/hooks/hook_characters.h"

#include "core/colour/color_chain.h"
#include "core/dl/device_operations.h"
#include "core/dl/hooks/hook_caches.h"
#include "core/dl/hooks/hook_object.h"
#include "core/graphics/ctm.h"
#include "core/graphics/fill.h"
#include "core/graphics/paths/charpath.h"
#include "core/graphics/protected_call.h"

namespace rip {
namespace {

// Finds or makes the tag of a character, offers the character to the hooks under it, and then
// paints it as their answer asks. HookedCharacter::paint leads through this; its tape notes what
// was dropped while the character was described, and a replay goes by that. While the program runs
// for a description, `description` points to the target and event of the innermost one, and the
// functions at the end, reached from within that run, open its target or offer its outline.
struct Description {
  OpenTarget& target;
  character_event& event;
  ps_point position;
};
Description* description = nullptr;  // null while a character is played back

class HookedCharacter {
 public:
  HookedCharacter(const character_event& event, ps_point position,
                  const std::function<bool(CharacterRun)>& run);
  bool paint();

 private:
  bool run_in_target(OpenTarget& target, CharacterRun how);
  bool describe();
  bool make_outline();
  HookAnswer offer();
  HookAnswer decide();

  character_event event_;
  ps_point position_;
  const std::function<bool(CharacterRun)>& run_;
  HookKey key_{Target::character};
  std::optional<int32_t> tag_;
  AnswerTape tape_;
};

HookedCharacter::HookedCharacter(const character_event& event, ps_point position,
                                 const std::function<bool(CharacterRun)>& run)
    : event_(event), position_(position), run_(run) {
  // The position is not part of the key and the matrix goes in without its translation, so the
  // same glyph elsewhere on the page finds the same tag. The type goes in before the name, which
  // keeps an integer code apart from a name with the same bytes.
  const gstate_text& text = current_gstate->text;
  key_.add(text.fid);
  key_.add(text.wmode);
  key_.add(text.font_to_device);
  key_.add(event.name.type());
  event.name.is(PsType::name) ? key_.add(event.name.name->text()) : key_.add(event.name.integer);
}

bool HookedCharacter::run_in_target(OpenTarget& target, CharacterRun how) {
  target.character = &event_;
  target.tape = &tape_;
  Description own = {target, event_, position_};
  // Set only for a description. For a replay it is null, so begin_dl_hook_character does nothing
  // and outlines just go through the tape. The outer one is put back afterwards, as characters can
  // show others.
  Description* outer = std::exchange(description, tape_.recording ? &own : nullptr);
  const bool done = run_(how);
  description = outer;
  return done;
}

// One of which something has been dropped is not remembered, and so loses it every time.
bool HookedCharacter::describe() {
  // A recache can bring a second description, which must not inherit the drops of the first.
  tape_.dropped.clear();
  tape_.any_dropped = false;
  OpenTarget target;
  target.tag.reset();
  if (!target.end(run_in_target(target, CharacterRun::describe))) return false;
  tag_ = target.tag;
  return !tag_ || tape_.any_dropped || dl_hook_cache_add(key_, *tag_);
}

// What fills the character, and then its origin, for those who show another one in its place.
bool HookedCharacter::make_outline() {
  path_record& path = current_gstate->path;
  charpath_collector marker;
  return path_start(position_, seg_moveto, path) && char_path_begin(marker, true) &&
         char_path_end(marker, run_(CharacterRun::outline)) &&
         path_moveto_more(position_, seg_moveto, path);
}

HookAnswer HookedCharacter::offer() {
  const std::function<bool()> outline = [this] { return make_outline(); };
  dl_hook_object_record object(ObjectClass::character);
  object.character = &event_;
  object.outline = &outline;
  object.points = {&position_, 1};
  object.tag = tag_;
  object.color_type = kFillColor;
  return run_dl_hook_callback(object);
}

HookAnswer HookedCharacter::decide() {
  // So it is within a replay, where paint() has set it: nobody is asked again.
  if (current_target->actual == Target::none) return HookAnswer::add;
  // If tag 7 is answered with recache, it is removed, the lookup then misses, and describe() has
  // to get a new tag before the character is offered again.
  for (;; dl_hook_cache_remove(key_)) {
    if (!(tag_ = dl_hook_cache_find(key_)) && !describe()) return HookAnswer::error;
    // Without a tag its objects have gone to another target, or to nobody.
    const HookAnswer answer = tag_ ? offer() : HookAnswer::add;
    if (answer != HookAnswer::recache) return answer;
  }
}

bool HookedCharacter::paint() {
  HookAnswer answer = decide();
  // Within another character it stays or goes as a whole.
  if (current_target->tape && answer == HookAnswer::add && tape_.any_dropped) {
    answer = HookAnswer::discard;
  }
  answer = answer_through_tape(answer);
  if (answer == HookAnswer::error) return false;
  // The plain way would show the dropped parts too, so the program runs once more with the tape no
  // longer recording, in a target of kind none.
  if (answer == HookAnswer::add && tape_.any_dropped) {
    tape_.recording = false;
    OpenTarget target;
    target.actual = Target::none;
    return run_in_target(target, CharacterRun::replay);
  }
  // The cell of a pattern is made as the device is prepared, and has to be seen.
  if (answer == HookAnswer::add && gstate_colour_is_pattern(current_gstate->colour, kFillColor) &&
      !device_ops.prepare_paint(kFillColor)) {
    return false;
  }
  // The hooks have had their say on the whole character, so what paints it now is not offered
  // again. A discarded one still runs, for its advance.
  HooksSuspended told;
  return run_(answer == HookAnswer::add ? CharacterRun::plain : CharacterRun::measure);
}

}  // namespace

bool run_dl_hooks_for_character(character_event event, ps_point position,
                                const std::function<bool(CharacterRun)>& run) {
  return begin_dl_hook_page() && HookedCharacter(event, position, run).paint();
}

bool begin_dl_hook_character(int operator_name, const gstate_record& outside) {
  // Metrics given outside a description, or while another target is the current one, begin
  // nothing.
  if (!description || !dl_hooks_active() || current_target != &description->target) return true;
  description->event.operator_name = operator_name;
  return description->target.begin(Target::character, description->position, outside);
}

HookAnswer run_dl_hooks_for_outline(const path_record& outline, const stroke_params* pen,
                                    const ps_matrix& glyph_to_device) {
  if (!description) return answer_through_tape(HookAnswer::add);
  // In the state that a procedure for the glyph would have.
  const gstate_record& outside = *current_gstate;
  ProtectedState state(0, 0);
  HookAnswer answer = HookAnswer::error;
  if (state.ready()) {
    // The matrix is put in directly, so everything derived from it has to be marked as changed and
    // the text state brought up to date here.
    current_gstate->ctm = current_gstate->device.default_matrix = glyph_to_device;
    ctm_changes = kAllChanged;
    gstate_text_ctm_changed(current_gstate->text);
    if (begin_dl_hook_character(sys::undefined, outside)) {
      // An empty outline, such as that of a space, is not offered and counts as discarded.
      answer = !outline.first_subpath ? HookAnswer::discard
               : pen                  ? run_dl_hooks_for_stroke(*pen, kFillColor)
                                      : run_dl_hooks_for_fill(outline, kFillNonzero, kFillColor);
    }
  }
  return state.leave(answer != HookAnswer::error) ? answer : HookAnswer::error;
}

}  // namespace rip
