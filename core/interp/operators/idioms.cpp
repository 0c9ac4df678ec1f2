// Idioms: their table, and comparing procedures with it.
#include "core/interp/operators/idioms.h"

#include <algorithm>

#include "core/interp/access.h"
#include "core/interp/call_guard.h"
#include "core/interp/equality.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/vm_format.h"
#include "memory/mm.h"
#include "memory/vm_pool.h"

namespace rip {
namespace {

// Lies in PostScript VM and leaves the table before a restore frees it.
struct idiom {
  // Links to the next record in the same chain. New records go in at the head, so the newest
  // definition is met first.
  idiom* next;
  uint32_t signature;
  int defined_at;  // save level
  int hidden_at;   // the same while the idiom is active, else the level at which it was undefined
  // Kept whole because undefineidiom recognises an idiom by the address of this array.
  ps_object definition;
  ps_object pattern;
  ps_object replacement;
  ps_object procedure;  // null: the replacement takes the procedure's place as it is

  // Hiding only raises hidden_at above defined_at, so a restore can bring the idiom back by making
  // the two equal again.
  bool active() const { return hidden_at == defined_at; }
};

// Signatures that differ by a multiple of this share a chain, such as 117 and 373, so a search
// still has to compare the full signature.
constexpr int kChains = 256;
idiom* chains[kChains];
int idiom_count = 0;

// A template's literal type names stand for any object of the type.
struct Placeholder {
  sys::Number name;
  // Must be what the table's own element_class gives for an object of that type, or the template
  // and the procedure get different signatures and never meet.
  uint32_t element_class;
};
constexpr Placeholder kPlaceholders[] = {
    {sys::integertype, 2}, {sys::realtype, 2},   {sys::booleantype, 9},
    {sys::nametype, 9},    {sys::dicttype, 11},  {sys::stringtype, 12},
    {sys::filetype, 13},   {sys::arraytype, 14}, {sys::gstatetype, 16}};
constexpr uint32_t kProcedureClass = 14;

// Only a literal name counts: /integertype is a placeholder, while an executable integertype is an
// ordinary name.
const Placeholder* find_placeholder(const ps_object& object) {
  if (!object.is(PsType::name) || object.executable()) return nullptr;
  for (const Placeholder& placeholder : kPlaceholders) {
    if (object.name == system_name(placeholder.name)) return &placeholder;
  }
  return nullptr;
}

uint32_t element_class(const ps_object& element) {
  // Asked before the type, as a placeholder would otherwise be classed as a name: /integertype has
  // to give 2, just as the integer 5 does.
  if (const Placeholder* placeholder = find_placeholder(element)) return placeholder->element_class;
  switch (element.type()) {
    case PsType::integer:
    case PsType::real:
      return 2;
    case PsType::name:
    // Booleans share the class of names because `true` may still be a name in one procedure and a
    // boolean in another.
    case PsType::boolean:
      return 9;
    case PsType::array:
    case PsType::packed_array:
      return kProcedureClass;
    default:
      return static_cast<uint32_t>(element.type());
  }
}

// ---------------------------------------------------------------- comparing

bool stands_for(sys::Number placeholder, const ps_object& element) {
  switch (placeholder) {
    case sys::integertype:
      return element.is(PsType::integer);
    case sys::realtype:
      // An integer will do where a real is wanted, but not the other way round.
      return element.is(PsType::integer) || element.is(PsType::real);
    case sys::booleantype:
      return element.is(PsType::boolean) || is_sys_name(element, sys::true_) ||
             is_sys_name(element, sys::false_);
    case sys::nametype:
      return element.is(PsType::name);
    case sys::dicttype:
      return element.is(PsType::dict);
    case sys::stringtype:
      return element.is(PsType::string);
    case sys::filetype:
      return element.is(PsType::file);
    case sys::arraytype:
      return element.is_array();
    default:
      // Takes what is left of kPlaceholders, gstatetype. A new entry there needs a case of its own
      // above.
      return element.is(PsType::gstate);
  }
}

// With `capture`, what stands for a placeholder is pushed. The caller drops that after a mismatch.
bool matches(const ps_object& procedure, const ps_object& pattern, bool capture, int depth) {
  // The outermost procedure has depth 0, so this allows ten levels, as many as a usable signature.
  constexpr int kDeepest = 9;
  // The recursion can bring a pattern that is no array, which is a mismatch. Equal lengths let one
  // index serve both arrays.
  if (depth > kDeepest || !pattern.is_array() || procedure.length != pattern.length) return false;
  for (int i = 0; i < procedure.length; ++i) {
    const ps_object& element = procedure.array[i];
    const ps_object& wanted = pattern.array[i];
    // Without capture a placeholder is compared like any other literal name.
    const Placeholder* placeholder = capture ? find_placeholder(wanted) : nullptr;
    if (placeholder) {
      if (!stands_for(placeholder->name, element) || !push_operand(element)) return false;
    } else if (element.is_array()) {
      if (!matches(element, wanted, capture, depth + 1)) return false;
    } else {
      bool equal = false;
      // A comparison that fails counts as a mismatch too. idiom_replace_top puts back the pending
      // error afterwards.
      if (!objects_equal(element, wanted, equal) || !equal) return false;
    }
  }
  return true;
}

// What the idiom's procedure makes of the captured elements takes the place of the bound one.
bool run_idiom(const idiom& found, int captured) {
  // Above the bound procedure lie the captured elements, their number, the pattern and the
  // replacement. With 2 captured that makes 6 operands, hence captured + 4.
  return push_integer(captured) && push_operand(found.pattern) && push_operand(found.replacement) &&
         call_guarded(found.procedure, captured + 4, 1);
}

// ---------------------------------------------------------------- the table

void unlink(idiom*& link) {
  // Taking the link itself by reference makes the head of a chain and a later record the same
  // case. The link then leads to the successor, and the record's memory is left alone.
  link = link->next;
  --idiom_count;
}

// Brings the table back to what it was at `level`. An idiom defined at 1 and hidden at 3 becomes
// active again on a restore to 2, but stays hidden on one to 3.
bool restore_idioms(int level) {
  for (idiom*& chain : chains) {
    idiom** link = &chain;
    while (*link) {
      if ((*link)->defined_at > level) {
        unlink(*link);
        // The link already leads to the next record, so moving on would skip one.
        continue;
      }
      if ((*link)->hidden_at > level) (*link)->hidden_at = (*link)->defined_at;
      link = &(*link)->next;
    }
  }
  return true;
}

bool check_idiom_operands() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  // The definition is on top. The operand below it has to be there but is not looked at.
  const ps_object& definition = operand(0);
  if (!definition.is_array()) return raise_error(PsError::typecheck);
  if (!readable(definition)) return raise_error(PsError::invalidaccess);
  if (definition.length < 2) return raise_error(PsError::rangecheck);
  return definition.array[0].is_array() || raise_error(PsError::typecheck);
}

// What lies in global VM goes with the job, whatever it saved in between. An idiom of a local array
// goes with that.
bool is_global_idiom(const ps_object& definition) {
  return vm->global && definition.global();
}
int definition_level(const ps_object& definition) {
  // A global idiom made at a deeper save level is entered at kJobLevel, so restores to that level
  // or a higher one keep it.
  return is_global_idiom(definition) ? std::min(vm->save_level, kJobLevel) : vm->save_level;
}

}  // namespace

// ---------------------------------------------------------------- signatures

void IdiomSignature::add(uint32_t element_class) {
  // The weight grows by 13 with each element, which makes the order count. In {x 5}, taken from
  // the end, 5 adds 2 * 0 and x adds 9 * 13, giving 117. Overflow wraps and does no harm to a
  // hash.
  value_ += element_class * weight_;
  weight_ += 13;
}

void IdiomSignature::enter() {
  deepest_ = std::max(deepest_, ++depth_);
  // One saved place is enough for add_procedure, though an inner procedure overwrites it: a
  // procedure with an array inside is not simple, so it never goes back to its entry.
  value_at_entry_ = value_;
  weight_at_entry_ = weight_;
}

void IdiomSignature::leave(bool simple) {
  --depth_;
  if (!simple) return;
  // Forgets the elements and counts the procedure as one. {x {1 2}} thus gives 117, the same as {x
  // 5}, so a signature only narrows the search and matches() has to decide.
  value_ = value_at_entry_;
  weight_ = weight_at_entry_;
  add(kProcedureClass);
}

void IdiomSignature::add_element(const ps_object& element) {
  add(element_class(element));
}

void IdiomSignature::add_procedure(const ps_object& procedure) {
  // An empty procedure adds neither value nor weight, though it still keeps the one around it from
  // being simple.
  if (procedure.length == 0) return;
  enter();
  bool simple = true;
  // Goes from last to first. Stopping early at either limit leaves usable() false, so an
  // unfinished value is not used.
  for (int i = procedure.length - 1; i >= 0 && depth_ <= kDeepest && elements_left_ > 0; --i) {
    const ps_object& element = procedure.array[i];
    --elements_left_;
    if (element.is_array()) {
      add_procedure(element);
      simple = false;
    } else {
      add_element(element);
      simple &=
          element.is(PsType::integer) || element.is(PsType::real) || element.is(PsType::string);
    }
  }
  leave(simple);
}

void idioms_init() {
  std::fill(std::begin(chains), std::end(chains), nullptr);
  idiom_count = 0;
}

bool idioms_defined() {
  return idiom_count > 0;
}

bool idiom_replace_top(const IdiomSignature& signature) {
  if (!signature.usable()) return true;
  // A copy, since captured elements are pushed on top of the operand while it is still being
  // compared.
  ps_object procedure = operand(0);
  int count = operand_count();
  PsError before = pending_error;
  for (idiom* one = chains[signature.value() % kChains]; one; one = one->next) {
    // An object in global VM must not refer to local VM, so a global procedure only takes a global
    // replacement.
    bool reachable = !procedure.global() || one->replacement.global();
    if (one->signature != signature.value() || !one->active() || !reachable) continue;
    bool capture = !one->procedure.is(PsType::null);
    if (matches(procedure, one->pattern, capture, 0)) {
      if (capture) return run_idiom(*one, operand_count() - count);
      // Nothing was captured, so the procedure is still on top.
      operand(0) = one->replacement;
      return true;
    }
    if (operand_count() < count) return false;  // an overflow has cleared the stack
    pop_operands(operand_count() - count);
    // A failed attempt leaves neither operands nor an error behind for the next candidate.
    pending_error = before;
  }
  return true;
}

void fix_idioms(ScanState& state) {
  for (const idiom* one : chains) {
    for (; one; one = one->next) {
      vm_fix_record(state, one, sizeof *one);
      for (const ps_object* part :
           {&one->definition, &one->pattern, &one->replacement, &one->procedure}) {
        fix_object(state, *part);
      }
    }
  }
}

namespace op {

bool defineidiom() {
  if (!check_idiom_operands()) return false;
  const ps_object& definition = operand(0);
  const ps_object* parts = definition.array;
  IdiomSignature signature;
  signature.add_procedure(parts[0]);
  // A template too deep or too large is dropped without an error, and the operands are taken as
  // usual.
  if (signature.usable()) {
    // Allocated before anything is changed, so a VMerror leaves table and operands as they were.
    idiom* made = vm_new<idiom>(is_global_idiom(definition) ? mm_vm_global : mm_vm_local);
    if (!made) return raise_error(PsError::VMerror);
    // Comes before the record joins its chain, as the table must let go of it when a restore frees
    // its memory.
    register_restore_hook(restore_idioms);
    // The third part is optional, and anything but an executable array counts as none.
    bool has_procedure = definition.length > 2 && parts[2].is_array() && parts[2].executable();
    idiom*& chain = chains[signature.value() % kChains];
    int level = definition_level(definition);
    *made = {chain,      signature.value(), level,    level,
             definition, parts[0],          parts[1], has_procedure ? parts[2] : ps_null()};
    chain = made;
    ++idiom_count;
  }
  pop_operands(2);
  return true;
}

bool undefineidiom() {
  if (!check_idiom_operands()) return false;
  const ps_object* wanted = operand(0).array;
  const int level = definition_level(operand(0));
  for (idiom*& chain : chains) {
    for (idiom** link = &chain; *link; link = &(*link)->next) {
      // Compares addresses, not contents: an equal copy of the definition does not undefine the
      // idiom.
      if ((*link)->definition.array != wanted || !(*link)->active()) continue;
      // An idiom from an outer save level is only hidden. Defined at 1 and undefined at 2, it has
      // hidden_at 2, and a restore to 1 makes it active again.
      if ((*link)->defined_at >= level) {
        unlink(*link);
      } else {
        (*link)->hidden_at = level;
      }
      pop_operands(2);
      return true;
    }
  }
  // Undefining what is not there is no error.
  pop_operands(2);
  return true;
}

}  // namespace op
}  // namespace rip
