// The hooks' part of a graphics state, and what they are told when another state becomes current.
#pragma once

#include <optional>

#include "core/graphics/clip.h"
#include "core/interp/object.h"
#include "core/interp/object_visitor.h"

namespace rip {

struct hook_tables;

// At start-up, with the graphics states.
void dl_hooks_init();

// All three take null.
void hook_tables_addref(hook_tables* tables);
void hook_tables_release(hook_tables* tables);
void hook_tables_each_object(const hook_tables* tables, const ObjectVisitor& each);

// A state without hooks has replaced one that had them. Unless a saved one has some, all that the
// hooks remember is forgotten.
void dl_hooks_reset();

// Around an operator that may bring an older clip back. The hooks can refuse that.
class ClipChange {
 public:
  // Of the current graphics state, whose hooks are given.
  explicit ClipChange(const hook_tables* hooks) {
    if (hooks) watch();
  }
  ~ClipChange() {
    if (before_) clip_chain_release(before_->chain);
  }
  ClipChange(const ClipChange&) = delete;
  ClipChange& operator=(const ClipChange&) = delete;

  [[nodiscard]] bool offer() { return !before_ || offer_watched(); }

 private:
  void watch();
  bool offer_watched();

  uint32_t device_ = 0;
  std::optional<clip_state> before_;
};

}  // namespace rip
