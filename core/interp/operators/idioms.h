// Idioms: procedures that programs are known to define, and what is put in their place.
//
// A signature of a procedure's structure finds the few templates worth comparing.
#pragma once

#include <cstdint>

#include "core/interp/object.h"

namespace rip {

class IdiomSignature {
 public:
  void enter();
  // A procedure of nothing but simple elements counts as a single one.
  void leave(bool simple);
  void add_element(const ps_object& element);
  // The same for a whole procedure, as it is.
  void add_procedure(const ps_object& procedure);

  bool usable() const { return deepest_ <= kDeepest && elements_left_ > 0; }
  uint32_t value() const { return value_; }

 private:
  static constexpr int kDeepest = 10;

  void add(uint32_t element_class);

  int depth_ = 0;
  int deepest_ = 0;
  uint32_t value_ = 0;
  uint32_t weight_ = 0;
  uint32_t value_at_entry_ = 0;
  uint32_t weight_at_entry_ = 0;
  int elements_left_ = 100000;  // shared parts can make a small array endless
};

// None are defined.
void idioms_init();

// False when no idiom is defined, so that nobody need compute signatures.
bool idioms_defined();
// Replaces the procedure on top of the operand stack when it is an idiom.
[[nodiscard]] bool idiom_replace_top(const IdiomSignature& signature);

}  // namespace rip
