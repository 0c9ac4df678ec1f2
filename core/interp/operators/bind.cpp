// `bind`: exchanges names for the operators that they denote now.
#include "core/interp/operators/bind.h"

#include <set>
#include <utility>

#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/operators/idioms.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Procedures of a program's text are never nested deeper than this.
constexpr int kDeepestBind = 1000;

// Null when the name denotes anything else than an operator, whatever lies below that.
const ps_object* operator_of(const ps_object& name) {
  constexpr int kPermanent = 2;
  const ps_object* value = nullptr;
  for (int i = 0; i < dictionary_stack.count() - kPermanent && !value; ++i) {
    value = dict_lookup(*stack_index(i, dictionary_stack), name);
  }
  if (!value) value = userdict_lookup(name);
  if (!value) value = systemdict_lookup(name);
  return value && value->is(PsType::operator_) && value->executable() ? value : nullptr;
}

class Binder {
 public:
  explicit Binder(IdiomSignature* signature) : signature_(signature) {}

  [[nodiscard]] bool bind(ps_object& procedure, int depth);

 private:
  [[nodiscard]] bool bind_elements(const ps_object& procedure, int depth);
  // Sets `simple` to false for what is more than a number or a string.
  [[nodiscard]] bool bind_element(ps_object& element, uint8_t flags, int depth, bool& simple);

  void sign(const ps_object& element) {
    if (signature_) signature_->add_element(element);
  }
  void sign_procedure(const ps_object& procedure) {
    if (signature_) signature_->add_procedure(procedure);
  }

  // Procedures may be shared, so that the ways to them double at every level. Those of a program's
  // text never are, and are spared the bookkeeping.
  bool was_bound(const ps_object& procedure) {
    constexpr size_t kUnwatched = 10000;
    elements_ += procedure.length;
    return elements_ > kUnwatched && !bound_.emplace(procedure.array, procedure.length).second;
  }

  IdiomSignature* signature_;  // null when nobody asks for it
  size_t elements_ = 0;
  std::set<std::pair<const ps_object*, uint16_t>> bound_;
};

bool Binder::bind_element(ps_object& element, uint8_t flags, int depth, bool& simple) {
  bool number_or_string =
      element.is(PsType::integer) || element.is(PsType::real) || element.is(PsType::string);
  if (number_or_string) {
    sign(element);
    return true;
  }
  simple = false;
  if (element.is_array() && !element.executable()) {
    sign_procedure(element);
    return true;
  }
  if (element.is_array()) {
    if (!bind(element, depth + 1)) return false;
    if (element.is(PsType::array) && element.access() == kUnlimited) element.set_access(kReadOnly);
    return true;
  }
  if (element.is(PsType::name) && element.executable()) {
    const ps_object* found = operator_of(element);
    if (found) store_element(element, *found, flags);
  }
  sign(element);
  return true;
}

bool Binder::bind_elements(const ps_object& procedure, int depth) {
  if (!save_objects_before_write(procedure.array, procedure.length, procedure.global())) {
    return false;
  }
  if (signature_) signature_->enter();
  bool simple = true;
  uint8_t flags = vm_flags(procedure.global());
  for (int i = procedure.length - 1; i >= 0; --i) {
    if (!bind_element(procedure.array[i], flags, depth, simple)) return false;
  }
  if (signature_) signature_->leave(simple);
  return true;
}

bool Binder::bind(ps_object& procedure, int depth) {
  if (procedure.length == 0) return true;
  uint8_t access = procedure.access();
  if (access < (procedure.is(PsType::array) ? kUnlimited : kReadOnly) || depth > kDeepestBind ||
      was_bound(procedure)) {
    sign_procedure(procedure);
    return true;
  }
  // A procedure that contains itself meets itself as one that can't be changed.
  procedure.set_access(kNoAccess);
  bool bound = bind_elements(procedure, depth);
  procedure.set_access(access);
  return bound;
}

}  // namespace

bool bind_procedure(ps_object& procedure) {
  if (!push_operand(procedure)) return false;
  if (!op::bind()) return false;
  if (operand_count() < 1 || !operand(0).is_array()) return raise_error(PsError::typecheck);
  procedure = operand(0);
  pop_operands(1);
  return true;
}

namespace op {

bool bind() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is_array()) return raise_error(PsError::typecheck);
  bool recognise = vm->language_level == 3 && vm->user.IdiomRecognition && idioms_defined();
  IdiomSignature signature;
  if (!Binder(recognise ? &signature : nullptr).bind(operand(0), 0)) return false;
  return !recognise || idiom_replace_top(signature);
}

}  // namespace op
}  // namespace rip
