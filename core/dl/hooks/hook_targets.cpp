// Beginning and ending targets, and running the job's procedures in the middle of an operator.
#include "core/dl/hooks/hook_targets.h"

#include "core/dl/clip_states.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/hooks/hook_caches.h"
#include "core/dl/hooks/hook_report.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/imposition.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/protected_call.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {

// Keeps the chain of open targets and runs the job's Begin and End procedures for them. The chain
// starts at `page` and grows by one OpenTarget at a time, linked through `outer`, with
// `current_target` at its inner end. Beginning a target asks the procedures from the inside out
// and stores in `actual` who takes the objects; ending it runs the End of that kind. HookCall runs
// each procedure in a protected state and hands over what it left on the operand stack. The page
// must have begun before an OpenTarget is made, because the new target starts as a copy of
// `*current_target`.
hook_target* current_target = nullptr;

namespace {

// The constructor has already counted a target when `begin` compares, so fifteen can begin beside
// the page and the sixteenth raises tdlterror.
constexpr int kDeepestTarget = 16;

hook_target page;
int open_targets = 0;  // beside the page

// Characters that wait for their object to be closed lie below what comes next.
bool commit_characters() {
  return current_gstate->device_kind == DeviceKind::character_cache || dl_commit_object();
}

// ---------------------------------------------------------------- Begin and End

enum class BeginAnswer { accept, equivalent, retry, ignore };

// Without a Begin procedure the answer stays `retry`, which passes the question on to the
// enclosing target. The procedure leaves its answer's name on top; below it, for Accept and
// Equivalent, lies an integer, the tag.
bool ask_begin(const hook_target& event, Target candidate, BeginAnswer& answer, int32_t& tag) {
  constexpr sys::Number kAnswers[] = {sys::Accept, sys::Equivalent, sys::RetryTarget, sys::Ignore};
  answer = BeginAnswer::retry;
  const ps_object procedure = current_gstate->hooks->of(candidate).begin;
  if (procedure.is(PsType::null)) return true;
  HookReport report;
  HookCall call;
  ps_object result;
  if (!dl_hook_target_dict(report, event, candidate, sys::undefined, sys_name(sys::undefined)) ||
      !call.run(procedure, {&report.dict(), 1}) || !call.take(PsType::name, result)) {
    return false;
  }
  const auto* found = std::ranges::find(kAnswers, result.name->system_number);
  if (found == std::end(kAnswers)) return raise_error(PsError::rangecheck);
  // The index becomes the answer, so kAnswers must keep the order of BeginAnswer: /RetryTarget is
  // found at 2, which is `retry`. The comparison below also relies on the two answers with a tag
  // coming first.
  answer = BeginAnswer(found - kAnswers);
  if (answer > BeginAnswer::equivalent) return true;
  if (!call.take(PsType::integer, result)) return false;
  tag = result.integer;
  const bool has_equals = event.first != Target::page && event.first != Target::clip;
  return answer == BeginAnswer::accept || has_equals || raise_error(PsError::rangecheck);
}

// Asks from the inside out, each kind of target once in a row. `taker` is the enclosing target that
// has been asked last, or null.
bool run_dl_hook_target_begin(hook_target& event, const hook_target*& taker) {
  taker = nullptr;
  event.actual = Target::none;  // for what Begin paints itself
  for (Target candidate = event.first; candidate != Target::none;) {
    BeginAnswer answer;
    int32_t tag = 0;
    if (!ask_begin(event, candidate, answer, tag)) return false;
    if (answer == BeginAnswer::accept) event.actual = candidate;
    // A tag counts only if the target takes its own objects or is equivalent to another. If an
    // enclosing target accepts, its answer's tag is dropped and the event keeps none.
    if (answer == BeginAnswer::equivalent || event.actual == event.first) event.tag = tag;
    if (answer != BeginAnswer::retry) break;
    // For a character in a user path whose objects go to the page, the first retry leads to the
    // user path's target, so the page's Begin is asked next. After another retry the page's own
    // target is skipped, since its `actual` is the same, and `taker` ends as null. An enclosing
    // target whose objects nobody takes ends the search too.
    taker = taker ? taker->outer : event.outer;
    while (taker && taker->actual == candidate) taker = taker->outer;
    candidate = taker ? taker->actual : Target::none;
  }
  return true;
}

bool end_dl_hook_target(hook_target& event, int operator_name, bool success) {
  // Cleared before End runs, so that nothing End paints is taken by the target that is ending. For
  // `none` the tables hold an empty record, so a target whose objects nobody took has no End to
  // run.
  const Target actual = std::exchange(event.actual, Target::none);
  const ps_object procedure = current_gstate->hooks->of(actual).end;
  if (procedure.is(PsType::null)) return true;
  HookReport report;
  return dl_hook_target_dict(report, event, actual, operator_name, ps_boolean(success)) &&
         HookCall().run(procedure, {&report.dict(), 1});
}

}  // namespace

// ---------------------------------------------------------------- the page

void dl_hooks_init() {
  current_target = nullptr;
  error_handlers_are_watched = false;
  dl_hook_caches_init();
  hook_reports_init();
}

void dl_hooks_reset() {
  // While a saved state still has hooks, a restore can bring them back, so the caches and the page
  // must stay.
  for (const gstate_record* gstate = saved_gstate; gstate; gstate = gstate->next) {
    if (gstate->hooks) return;
  }
  dl_hook_caches_clear();
  error_handlers_are_watched = !gstates_forall([](gstate_record& gstate) { return !gstate.hooks; });
  // Marks the page as not begun. If other targets are still open, `current_target` must go on
  // pointing at them, and the destructor of the outermost one sets it to null.
  page.first = Target::none;
  if (current_target == &page) current_target = nullptr;
}

bool begin_dl_hook_page_now() {
  page = {};
  page.first = Target::page;
  // Must be set before Begin runs, because HookCall::run_with works on `*current_target`.
  current_target = &page;
  const hook_target* taker;
  return run_dl_hook_target_begin(page, taker);
}

bool end_dl_hook_page(int operator_name) {
  if (current_target != &page || dl_page.users) return true;  // not in the middle of an object
  // Shapes still held back for a blend are offered now, while the page can take them; once End has
  // started, its `actual` is `none`.
  if (!end_vignette_run()) return false;
  const bool done = !dl_hooks_active() || end_dl_hook_target(page, operator_name, true);
  current_target = nullptr;
  return done;
}

// ---------------------------------------------------------------- the others

OpenTarget::OpenTarget() : hook_target(*current_target) {
  outer = std::exchange(current_target, this);
  ++open_targets;
}

OpenTarget::~OpenTarget() {
  current_target = outer == &page && page.first == Target::none ? nullptr : outer;
  --open_targets;
}

bool OpenTarget::begin(Target kind, ps_point place, const gstate_record& outside) {
  if (open_targets >= kDeepestTarget) return raise_error(PsError::tdlterror);
  first = kind;
  tag.reset();
  origin = place;
  owner = nullptr;
  // Clips that are in force when the target begins belong to its surroundings. They are passed
  // over in reports unless an enclosing target takes over below.
  older_clips = current_gstate->clip.chain;
  const hook_target* taker;
  if (!run_dl_hook_target_begin(*this, taker)) return false;
  begun_ = true;
  if (!taker) return true;
  // An enclosing target was asked last, so objects are reported from its point of view. If it has
  // no owner state of its own, the state this target is painted in supplies the spaces.
  origin = taker->origin;
  owner = taker->owner ? taker->owner : &outside;
  older_clips = taker->older_clips;
  return true;
}

bool OpenTarget::end(bool success) {
  if (!begun_ || !current_gstate->hooks) return success;
  const int name = first == Target::character ? character->operator_name : int{sys::undefined};
  if (success) return end_dl_hook_target(*this, name, true);
  // What is on its way out lies on top of the execution stack, and its error is the one that
  // counts.
  const PsError error = pending_error;
  const int operands = operand_count();
  if (end_dl_hook_target(*this, name, false)) {
    // Removes only what End added: with 3 operands before and 5 after, 2 go. If End took some away
    // the difference is negative, and nothing is popped.
    pop_operands(std::max(operand_count() - operands, 0));
    pending_error = error;
  }
  return false;
}

HookAnswer answer_through_tape(HookAnswer answer) {
  AnswerTape* tape = current_target->tape;
  if (!tape || answer == HookAnswer::error) return answer;
  // With recorded answers add, discard, add the tape holds false, true, false, and the second run
  // gets the same three in turn. This needs both runs to offer their objects in the same order;
  // past the end of the tape the answer is add.
  if (!tape->recording) {
    const bool dropped = tape->next < tape->dropped.size() && tape->dropped[tape->next++];
    return dropped ? HookAnswer::discard : HookAnswer::add;
  }
  tape->any_dropped |= answer == HookAnswer::discard;
  return tape->dropped.push(answer == HookAnswer::discard) ? HookAnswer::discard
                                                           : HookAnswer::error;
}

// ---------------------------------------------------------------- procedures

void exchange_clip(clip_state& other) {
  gstate_record& gstate = *current_gstate;
  // Given to `other` first, so that the swap brings the current clipsaves straight back and only
  // the rest of the clip changes.
  other.clipsaves = gstate.clip.clipsaves;
  std::swap(gstate.clip, other);
  gstate_forget_dl_references(gstate);  // no walk has reached the records meanwhile
  if (gstate.clip.page_stamp != imposition.page_stamp) clip_reevaluate();
}

bool HookCall::run_with(const ps_object& procedure, std::span<const ps_object> operands,
                        const std::function<bool()>& make_path, std::optional<clip_state>* clip) {
  // Taken before the operands are pushed, so results() counts whatever lies above this level
  // afterwards, including an operand that the procedure didn't consume.
  below_ = operand_count();
  if (!commit_characters()) return false;
  // Declared before `state`, so the device's colour, state and clip box are put back after the
  // graphics state has been left.
  PreparedDevice prepared;
  hook_target& target = *current_target;
  AnswerTape* tape = std::exchange(target.tape, nullptr);  // what it paints is meant
  const gstate_record& outside = *current_gstate;
  ProtectedState state(0, 0);
  const bool done = state.ready() && (!make_path || make_path()) &&
                    std::ranges::all_of(operands, push_operand) &&
                    execute_object(procedure, true) && commit_characters();
  target.tape = tape;
  // The clip is handed out only if the procedure succeeded and left the same device in place. The
  // added reference keeps the chain alive when the protected state goes; run_replacement releases
  // it.
  if (clip && done && current_gstate->device.serial == outside.device.serial &&
      current_gstate->device_kind == outside.device_kind) {
    clip_chain_addref(clip->emplace(current_gstate->clip).chain);
  }
  return state.leave(done);
}

bool HookCall::run(const ps_object& procedure, std::span<const ps_object> operands) {
  return run_with(procedure, operands, {}, nullptr);
}

bool HookCall::run_replacement(const ps_object& procedure, const std::function<bool()>& make_path,
                               bool of_clip) {
  HooksSuspended unobserved;
  // The former value is put back afterwards, so a replacement within another doesn't end the outer
  // one's mark.
  const bool outer = std::exchange(replacement_is_running, true);
  std::optional<clip_state> made;
  const bool done = run_with(procedure, {}, make_path, of_clip ? &made : nullptr);
  replacement_is_running = outer;
  if (!made) return done;
  if (done) exchange_clip(*made);
  // After the exchange `made` holds the former clip, so this drops the former chain's reference;
  // without the exchange it drops the one that run_with added.
  clip_chain_release(made->chain);
  return done;
}

int HookCall::results() const {
  return operand_count() - below_;
}

bool HookCall::take(PsType type, ps_object& result) {
  // Counts from this call's level, so operands that the job had on the stack before are never
  // taken for results. A result of the wrong type stays on the stack.
  if (results() < 1) return raise_error(PsError::stackunderflow);
  result = operand(0);
  if (type == PsType::array ? !result.is_array() : !result.is(type)) {
    return raise_error(PsError::typecheck);
  }
  pop_operands(1);
  return true;
}

// ---------------------------------------------------------------- patterns

namespace {

// That the hooks have been told, whatever they answered.
void told_key(HookKey& key, int32_t serial) {
  key.add(serial);
  // Keeps this key apart from the one with the serial alone, under which the pattern's tag is
  // stored.
  key.add(true);
}

}  // namespace

bool run_dl_hooks_for_pattern(const hooked_pattern& pattern, const std::function<bool()>& paint) {
  if (!begin_dl_hook_page()) return false;
  OpenTarget target;
  target.pattern = &pattern;
  // The constructor has copied the enclosing target's tape. Answers for the cell's objects would
  // otherwise be recorded among those of a character around it.
  target.tape = nullptr;
  // Also when it has a tag from an earlier page: what the hooks made of it went with that cell.
  HookKey key(Target::pattern), told(Target::pattern);
  key.add(pattern.serial);
  told_key(told, pattern.serial);
  // The pattern is noted as told before Begin runs, and its tag before the cell is painted. Once
  // begun, the target reaches End even if storing the tag or painting fails.
  return dl_hook_cache_add(told, 0) && target.begin(Target::pattern, {}, pattern.outside) &&
         target.end((!target.tag || dl_hook_cache_add(key, *target.tag)) && paint());
}

bool dl_hooks_want_pattern(int32_t serial) {
  HookKey told(Target::pattern);
  told_key(told, serial);
  return !dl_hook_cache_find(told);
}

}  // namespace rip
