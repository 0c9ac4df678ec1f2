// Targets: the page, and the characters, user paths, clips and pattern cells within it and within
// each other. When one begins, a Begin procedure says who takes its objects: the target itself, one
// that encloses it, or nobody.
#pragma once

#include <optional>

#include "core/dl/clip_states.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/hooks/hook_tables.h"
#include "memory/growing_array.h"

namespace rip {

struct character_event {
  ps_object font = ps_null();
  ps_object name = ps_null();  // a CID in place of one
  int32_t code = -1;
  int32_t count = 0;  // characters of the string from this one on
  int operator_name = sys::undefined;
};

// A character is run once to be described, without painting. When the hooks have dropped objects of
// it, it is run again with their answers played back.
struct AnswerTape {
  bool recording = true;
  bool any_dropped = false;
  size_t next = 0;
  GrowingArray<bool, 32> dropped;
};

struct hook_target {
  Target first = Target::none;   // what has begun
  Target actual = Target::none;  // who takes its objects
  std::optional<int32_t> tag;    // when it has one of its own
  hook_target* outer = nullptr;
  AnswerTape* tape = nullptr;

  // One of these, by `first`.
  const character_event* character = nullptr;
  const hooked_user_path* user_path = nullptr;
  const hooked_pattern* pattern = nullptr;

  ps_point origin = {};                      // of device space as its objects are reported
  const gstate_record* owner = nullptr;      // whose spaces count; null: each object's own
  const clip_record* older_clips = nullptr;  // which are not reported
};

// The innermost target, once the page has begun.
extern hook_target* current_target;

[[nodiscard]] bool begin_dl_hook_page_now();
[[nodiscard]] inline bool begin_dl_hook_page() {
  return current_target || begin_dl_hook_page_now();
}

// The innermost target for as long as it lives; the page has begun. Until `begin` its objects are
// those of the enclosing target.
class OpenTarget : public hook_target {
 public:
  OpenTarget();
  ~OpenTarget();
  OpenTarget(const OpenTarget&) = delete;
  OpenTarget& operator=(const OpenTarget&) = delete;

  // `place` is where its own device space begins, `outside` the state that it is painted in.
  [[nodiscard]] bool begin(Target kind, ps_point place, const gstate_record& outside);
  bool takes_its_own() const { return actual == first; }
  // Runs End after a success or a failure, and answers whether both went well.
  [[nodiscard]] bool end(bool success);

 private:
  bool begun_ = false;
};

// With the current clip, each with its reference to its chain; what clipsave has kept stays.
void exchange_clip(clip_state& other);

// What the device was prepared with, back again after a procedure that may paint. Until then the
// page doesn't end.
class PreparedDevice {
 public:
  PreparedDevice() { dl_color_cursor_copy(color_, current_dl_color); }
  ~PreparedDevice() {
    dl_color_cursor_move(current_dl_color, color_);
    current_dl_state = state_;
    dl_clip_box = clip_;
  }
  PreparedDevice(const PreparedDevice&) = delete;
  PreparedDevice& operator=(const PreparedDevice&) = delete;

 private:
  DisplayListUse page_;
  dl_color_cursor color_;
  const dl_state* state_ = current_dl_state;
  pixel_box clip_ = dl_clip_box;
};

// What a procedure has answered, which leaves the stack.
class HookCall {
 public:
  // Runs the procedure on the operands, which are pushed.
  [[nodiscard]] bool run(const ps_object& procedure, std::span<const ps_object> operands);
  // The same with the hooks off, and with the path that `make_path` puts into the current one,
  // which is empty. In place of a clip, the clip that it makes lasts.
  [[nodiscard]] bool run_replacement(const ps_object& procedure,
                                     const std::function<bool()>& make_path, bool of_clip);

  // The topmost result: stackunderflow without one, typecheck when it is of another type. Packed
  // arrays count as arrays.
  [[nodiscard]] bool take(PsType type, ps_object& result);
  int results() const;

 private:
  bool run_with(const ps_object& procedure, std::span<const ps_object> operands,
                const std::function<bool()>& make_path, std::optional<clip_state>* clip);
  int below_ = 0;
};

// Records an answer while a character is described, which then paints nothing; or replaces it by
// the one that was recorded.
HookAnswer answer_through_tape(HookAnswer answer);

}  // namespace rip
