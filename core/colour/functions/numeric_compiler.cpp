// Making a numeric program: the procedure is executed on symbols.
//
// Every function answers false for what can't be compiled, and that includes what would fail in the
// interpreter whatever the numbers are.
#include <algorithm>
#include <cmath>
#include <deque>
#include <vector>

#include "core/colour/functions/numeric_program.h"
#include "core/interp/access.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"

namespace rip {
namespace {

// Translates a procedure into a list of numeric steps by running it once with symbols on a stack
// of its own. compile has a Compiler put the constants and inputs on that stack, run the procedure
// and take the results, then copies the steps to the colour pool. Operations on known values are
// worked out at once, and the others add a step that refers to earlier ones by number. Types are
// followed as well, so that operands of an unsuitable type are refused here. The first false ends
// the whole attempt, so the functions don't undo what they did before failing.
enum class Type : uint8_t { integer, real, number, boolean, other };

Type type_of(const ps_object& object) {
  if (object.is(PsType::integer)) return Type::integer;
  if (object.is(PsType::real)) return Type::real;
  return object.is(PsType::boolean) ? Type::boolean : Type::other;
}

bool is_numeric(Type type) {
  // Relies on integer, real and number being the first three types.
  return type <= Type::number;
}

// Of a value that may be either.
Type common_type(Type a, Type b) {
  if (a == b) return a;
  // An integer and a real make a number, whereas a boolean and a number have nothing in common and
  // can't be merged.
  return is_numeric(a) && is_numeric(b) ? Type::number : Type::other;
}

// What lies on the stack: an object that is the same for all colours, or the result of a step.
struct Symbol {
  Type type;
  // The index of the step that computes the value, or -1 if the value is known. Only a known
  // symbol has a meaningful object; a computed one keeps null there.
  int step = -1;
  ps_object object = ps_null();

  static Symbol of(const ps_object& object) { return {type_of(object), -1, object}; }
  bool known() const { return step < 0; }
  // A boolean is read through its integer, so true becomes 1.
  float value() const { return type == Type::real ? object.real : float(object.integer); }
  bool same(const Symbol& other) const {
    // For computed values the step decides, as both objects are null. Known ones are compared by
    // their contents.
    return step == other.step && type == other.type && object.tag == other.object.tag &&
           object.length == other.object.length && object.bits == other.object.bits;
  }
};

// The operators that are one step each.
struct Arithmetic {
  int16_t name;
  NumericOp op;
  int operands;
  // The order must match the results array in Compiler::arithmetic. of_integers also gives an
  // integer, but demands that both operands are certain to be integers.
  enum { as_operands, real, integer, of_integers, truth } result;
  // Lets gt and ge use the steps of lt and le with the operands exchanged.
  bool swapped = false;
};

using A = Arithmetic;
constexpr Arithmetic kArithmetic[] = {
    {sys::add, NumericOp::add, 2, A::as_operands},
    {sys::sub, NumericOp::sub, 2, A::as_operands},
    {sys::mul, NumericOp::mul, 2, A::as_operands},
    {sys::div, NumericOp::div, 2, A::real},
    {sys::idiv, NumericOp::idiv, 2, A::of_integers},
    {sys::mod, NumericOp::mod, 2, A::of_integers},
    {sys::neg, NumericOp::neg, 1, A::as_operands},
    {sys::abs, NumericOp::abs, 1, A::as_operands},
    {sys::floor, NumericOp::floor, 1, A::as_operands},
    {sys::ceiling, NumericOp::ceiling, 1, A::as_operands},
    {sys::round, NumericOp::round, 1, A::as_operands},
    {sys::truncate, NumericOp::truncate, 1, A::as_operands},
    {sys::cvi, NumericOp::cvi, 1, A::integer},
    {sys::sqrt, NumericOp::sqrt, 1, A::real},
    {sys::exp, NumericOp::exp, 2, A::real},
    {sys::ln, NumericOp::ln, 1, A::real},
    {sys::log, NumericOp::log, 1, A::real},
    {sys::sin, NumericOp::sin, 1, A::real},
    {sys::cos, NumericOp::cos, 1, A::real},
    {sys::atan, NumericOp::atan, 2, A::real},
    {sys::lt, NumericOp::lt, 2, A::truth},
    {sys::le, NumericOp::le, 2, A::truth},
    {sys::gt, NumericOp::lt, 2, A::truth, true},
    {sys::ge, NumericOp::le, 2, A::truth, true},
    {sys::eq, NumericOp::eq, 2, A::truth},
    {sys::ne, NumericOp::ne, 2, A::truth},
};

// Call begin, run and take_results in this order, and use steps and tables only if all three
// succeed.
class Compiler {
 public:
  bool begin(std::span<const ps_object> constants, int inputs);
  bool run(const ps_object& procedure);
  bool take_results(int outputs, std::vector<uint8_t>& results);

  std::vector<numeric_step> steps;
  std::vector<float> tables;

 private:
  bool execute(const ps_object& element);
  bool operate(int name);
  bool emit(numeric_step step, Type type, Symbol& result);
  bool step_of(const Symbol& symbol, uint8_t& step);
  bool compute(NumericOp op, const Symbol& a, const Symbol& b, Type type);
  bool arithmetic(const Arithmetic& rule);
  bool logic(NumericOp op, int operands);
  bool to_real();
  bool rearrange(int name);
  bool choose(const Symbol& condition, const ps_object& yes, const ps_object* no);
  bool control(int name);
  bool end_array();
  bool add_table(const ps_object& table, numeric_step& step, Type& type);
  bool get();
  bool interpolate(NumericOp op);

  bool push(const Symbol& symbol) {
    stack_.push_back(symbol);
    // The limit also keeps arrays made by end_array short enough for their 16-bit length.
    return stack_.size() <= kMostSymbols;
  }
  bool pop(Symbol& symbol) {
    if (stack_.empty()) return false;
    symbol = stack_.back();
    stack_.pop_back();
    return true;
  }
  bool pop_integer(int32_t& value) {
    Symbol symbol;
    // Counts and repetitions must be known, because they shape the program itself and can't depend
    // on a colour.
    if (!pop(symbol) || !symbol.known() || symbol.type != Type::integer) return false;
    value = symbol.object.integer;
    return true;
  }
  // An array or a string.
  bool pop_table(ps_object& table) {
    Symbol symbol;
    if (!pop(symbol)) return false;
    table = symbol.object;
    // A computed symbol holds a null object and so fails this test without one of its own. The
    // same goes for pop_procedure.
    return (table.is_array() || table.is(PsType::string)) && readable(table);
  }
  bool pop_procedure(ps_object& procedure) {
    Symbol symbol;
    if (!pop(symbol)) return false;
    procedure = symbol.object;
    return procedure.is_array() && may_run(procedure);
  }

  static constexpr size_t kMostSymbols = 5000;
  std::vector<Symbol> stack_;
  // Symbols point into these vectors. A deque leaves its elements where they are when another is
  // added, and they live as long as the compiler.
  std::deque<std::vector<ps_object>> arrays_;  // that the procedure has made of constants
  int depth_ = 0;
  int patience_ = 20000;  // elements that may still be executed
};

// ---------------------------------------------------------------- steps

bool Compiler::emit(numeric_step step, Type type, Symbol& result) {
  // The index is taken before the step is added. Later steps store it in 8 bits, so kMostSteps
  // must not exceed 256.
  result = {type, static_cast<int>(steps.size())};
  steps.push_back(step);
  return steps.size() <= numeric_program::kMostSteps;
}

bool Compiler::step_of(const Symbol& symbol, uint8_t& step) {
  Symbol computed = symbol;
  if (symbol.type == Type::other) return false;
  // A known value becomes a constant step only when a step needs it. Values that are folded or
  // dropped thus cost nothing.
  if (symbol.known() &&
      !emit({.op = NumericOp::constant, .value = symbol.value()}, symbol.type, computed)) {
    return false;
  }
  step = static_cast<uint8_t>(computed.step);
  return true;
}

bool Compiler::compute(NumericOp op, const Symbol& a, const Symbol& b, Type type) {
  // For one operand, a and b are the same symbol, so this test covers both forms.
  if (a.known() && b.known()) {
    float value = numeric_step_value(op, a.value(), b.value());
    // An infinite or undefined result would be the same for all colours, so the procedure is given
    // up.
    if (!std::isfinite(value)) return false;
    if (type == Type::boolean) return push(Symbol::of(ps_boolean(value != 0)));
    // An integer result that doesn't fit 32 bits becomes a real: 2147483647 plus 1 goes on as
    // 2147483648.0.
    bool whole = type == Type::integer && std::fabs(value) < 0x1p31f;
    return push(Symbol::of(whole ? ps_integer(static_cast<int32_t>(value)) : ps_real(value)));
  }
  numeric_step step = {op};
  Symbol result;
  // The operands get their steps before the operation, so a step refers only to earlier ones.
  return step_of(a, step.a) && step_of(b, step.b) && emit(step, type, result) && push(result);
}

bool Compiler::arithmetic(const Arithmetic& rule) {
  Symbol a, b;
  // The second operand is on top. With one operand, b stands in for a as well, so the type checks
  // need no special case.
  if (!pop(b)) return false;
  a = b;
  if (rule.operands == 2 && !pop(a)) return false;
  if (!is_numeric(a.type) || !is_numeric(b.type)) return false;
  if (rule.swapped) std::swap(a, b);
  bool any_real = a.type == Type::real || b.type == Type::real;
  // One certain real makes the result real. An integer with a number stays a number, since it may
  // turn out either way.
  Type mixed = any_real ? Type::real : common_type(a.type, b.type);
  // A number might be a real, which idiv and mod don't take, so it is refused as well.
  if (rule.result == A::of_integers && mixed != Type::integer) return false;
  const Type results[] = {mixed, Type::real, Type::integer, Type::integer, Type::boolean};
  return compute(rule.op, a, b, results[rule.result]);
}

bool Compiler::logic(NumericOp op, int operands) {
  Symbol a, b;
  if (!pop(b)) return false;
  a = b;
  if (operands == 2 && !pop(a)) return false;
  // Integers are refused, because the steps know only truth values and not operations on bits.
  return a.type == Type::boolean && b.type == Type::boolean && compute(op, a, b, Type::boolean);
}

bool Compiler::to_real() {
  Symbol a;
  if (!pop(a) || !is_numeric(a.type)) return false;
  // A computed value is a float already, so only its type changes and no step is added.
  return push(a.known() ? Symbol::of(ps_real(a.value())) : Symbol{Type::real, a.step});
}

// ---------------------------------------------------------------- the stack

bool Compiler::rearrange(int name) {
  // exch is treated as a roll of 2 by 1, while pop and dup work on a count of 1.
  int32_t count = name == sys::exch ? 2 : 1, turns = 1;
  if (name == sys::roll && !pop_integer(turns)) return false;
  if ((name == sys::roll || name == sys::copy || name == sys::index) && !pop_integer(count)) {
    return false;
  }
  // Checked after the counts themselves were popped. index needs one entry more than its count, as
  // 0 index means the top one.
  if (count < 0 || size_t(count) + (name == sys::index) > stack_.size()) return false;
  size_t first = stack_.size() - size_t(count);
  if (name == sys::pop) {
    stack_.pop_back();
  } else if (name == sys::index) {
    return push(Symbol(stack_[first - 1]));
  } else if (name == sys::dup || name == sys::copy) {
    for (size_t i = 0; i < size_t(count); ++i) {
      if (!push(Symbol(stack_[first + i]))) return false;
    }
  } else if (count > 0) {
    // Brings negative and large turns into 0 to count - 1. With count 3 and turns -1, up is 2, and
    // a b c becomes b c a.
    int32_t up = (turns % count + count) % count;
    std::rotate(stack_.end() - count, stack_.end() - up, stack_.end());
  }
  return true;
}

bool Compiler::end_array() {
  auto is_mark = [](const Symbol& symbol) { return symbol.object.is(PsType::mark); };
  // Searched from the top, so that the innermost of nested brackets is closed.
  auto mark = std::find_if(stack_.rbegin(), stack_.rend(), is_mark);
  if (mark == stack_.rend()) return false;
  std::vector<ps_object>& elements = arrays_.emplace_back();
  for (auto symbol = mark.base(); symbol != stack_.end(); ++symbol) {
    // The array has to be the same for all colours, so a computed element ends the attempt.
    if (!symbol->known()) return false;
    elements.push_back(symbol->object);
  }
  // base() points just above the mark, so one less removes the mark together with the elements.
  stack_.erase(mark.base() - 1, stack_.end());
  ps_object array = ps_simple(ps_tag(PsType::array, kReadOnly));
  array.length = static_cast<uint16_t>(elements.size());
  array.array = elements.data();
  return push(Symbol::of(array));
}

// ---------------------------------------------------------------- conditions and loops

bool Compiler::choose(const Symbol& condition, const ps_object& yes, const ps_object* no) {
  if (condition.type != Type::boolean) return false;
  // With a known condition only the branch taken is run, so the other may contain what can't be
  // compiled.
  if (condition.known()) return condition.object.integer ? run(yes) : !no || run(*no);
  std::vector<Symbol> taken = stack_;
  if (!run(yes)) return false;
  // Both branches start from the same stack. After the swap, taken holds what the first one left,
  // and the second runs on the original.
  std::swap(taken, stack_);
  // Branches that leave different numbers of entries can't be merged, since the height of the
  // stack would depend on the colour.
  if ((no && !run(*no)) || taken.size() != stack_.size()) return false;
  for (size_t i = 0; i < taken.size(); ++i) {
    // Entries that neither branch changed, usually those deeper in the stack, need no step.
    if (taken[i].same(stack_[i])) continue;
    Type type = common_type(taken[i].type, stack_[i].type);
    // The steps of both branches are in the program, and this one picks a value by the condition.
    // For {1} {0} ifelse it chooses between two constants and the result stays an integer.
    numeric_step step = {.op = NumericOp::select, .c = static_cast<uint8_t>(condition.step)};
    if (type == Type::other || !step_of(taken[i], step.a) || !step_of(stack_[i], step.b) ||
        !emit(step, type, stack_[i])) {
      return false;
    }
  }
  return true;
}

bool Compiler::control(int name) {
  ps_object last, first;
  Symbol condition;
  if (!pop_procedure(last)) return false;
  if (name == sys::exec) return run(last);
  if (name == sys::if_) return pop(condition) && choose(condition, last, nullptr);
  if (name == sys::ifelse) {
    // The procedure on top is the one for false.
    return pop_procedure(first) && pop(condition) && choose(condition, first, &last);
  }
  int32_t times;
  if (!pop_integer(times) || times < 0) return false;
  // The loop is unrolled: its body is compiled once for each turn. Even an empty body uses up
  // patience in run, so a huge count comes to an end.
  for (; times > 0; --times) {
    if (!run(last)) return false;
  }
  return true;
}

// ---------------------------------------------------------------- tables

ps_object element_of(const ps_object& table, int i) {
  // The elements of a string are its bytes, as integers from 0 to 255.
  return table.is_array() ? table.array[i] : ps_integer(table.string[i]);
}

bool Compiler::add_table(const ps_object& table, numeric_step& step, Type& type) {
  constexpr size_t kMostNumbers = 1 << 18;
  // The limit is for all tables of the program together.
  if (table.length == 0 || tables.size() + table.length > kMostNumbers) return false;
  // An offset and not a pointer, because tables may move when it grows.
  step.first = static_cast<uint32_t>(tables.size());
  step.length = table.length;
  type = type_of(element_of(table, 0));
  for (int i = 0; i < table.length; ++i) {
    Symbol element = Symbol::of(element_of(table, i));
    if (!is_numeric(element.type)) return false;
    // A table of 1 and 0.5 gives a number, since the index decides which one it is.
    type = common_type(type, element.type);
    tables.push_back(element.value());
  }
  return true;
}

bool Compiler::get() {
  Symbol index, result;
  ps_object table;
  if (!pop(index) || index.type != Type::integer || !pop_table(table)) return false;
  // With a known index no table is stored, and the element may be of any type, even a procedure.
  if (index.known()) {
    int32_t i = index.object.integer;
    return i >= 0 && i < table.length && push(Symbol::of(element_of(table, i)));
  }
  // With a computed index the whole table goes into the program, so its elements must all be
  // numeric.
  numeric_step step = {NumericOp::get, static_cast<uint8_t>(index.step)};
  Type type;
  return add_table(table, step, type) && emit(step, type, result) && push(result);
}

bool Compiler::interpolate(NumericOp op) {
  Symbol x, result;
  ps_object table;
  numeric_step step = {op};
  Type type;
  // The table is on top and the value beneath it. A value certain to be an integer is refused, one
  // that may be a real is accepted.
  if (!pop_table(table) || !table.is_array() || !pop(x) || x.type == Type::integer ||
      !is_numeric(x.type) || table.length < 2 || !add_table(table, step, type)) {
    return false;
  }
  if (op == NumericOp::abcop) {
    if (table.length < 4 || table.length % 2) return false;
    // Taken after add_table, which may have moved the numbers.
    float* points = tables.data() + step.first;
    int pairs = table.length / 2;
    for (int i = 0; i < table.length; ++i) {
      // Sorts the pairs into all first members, then all second ones. For three pairs the elements
      // 0 to 5 go to places 0, 3, 1, 4, 2, 5. Reading from the original table makes it harmless to
      // overwrite the copy.
      points[i / 2 + i % 2 * pairs] = Symbol::of(table.array[i]).value();
    }
    // The first members must not go down; equal neighbours are allowed.
    if (!std::is_sorted(points, points + pairs)) return false;
  }
  return step_of(x, step.a) && emit(step, Type::real, result) && push(result);
}

// ---------------------------------------------------------------- execution

bool Compiler::operate(int name) {
  for (const Arithmetic& rule : kArithmetic) {
    if (rule.name == name) return arithmetic(rule);
  }
  ps_object table;
  // clang-format off
  switch (name) {
    case sys::and_: return logic(NumericOp::both, 2);
    case sys::or_: return logic(NumericOp::either, 2);
    // For two truth values, exclusive or is the same as being unequal.
    case sys::xor_: return logic(NumericOp::ne, 2);
    case sys::not_: return logic(NumericOp::opposite, 1);
    case sys::true_: case sys::false_: return push(Symbol::of(ps_boolean(name == sys::true_)));
    case sys::cvr: return to_real();
    case sys::pop: case sys::dup: case sys::exch: case sys::copy: case sys::index: case sys::roll:
      return rearrange(name);
    case sys::exec: case sys::if_: case sys::ifelse: case sys::repeat: return control(name);
    case sys::mark: case sys::leftbracket: return push(Symbol::of(ps_mark()));
    case sys::rightbracket: return end_array();
    case sys::length: return pop_table(table) && push(Symbol::of(ps_integer(table.length)));
    case sys::get: return get();
    case sys::interpop: return interpolate(NumericOp::interpop);
    case sys::abcop: return interpolate(NumericOp::abcop);
    default: return false;
  }
  // clang-format on
}

bool Compiler::execute(const ps_object& element) {
  // A procedure inside a procedure is only pushed here; control runs it when its operator comes.
  if (!element.executable() || element.is_array() || element.is_number()) {
    return push(Symbol::of(element));
  }
  // Names are looked up now, so the program keeps the meaning they had when it was compiled.
  const ps_object* meaning = element.is(PsType::name) ? dict_stack_lookup(element) : &element;
  if (!meaning) return false;
  // true and false are names for boolean values, and they are accepted only while each still has
  // its own value.
  if (meaning->is(PsType::boolean) &&
      is_sys_name(element, meaning->integer ? sys::true_ : sys::false_)) {
    return push(Symbol::of(*meaning));
  }
  if (!meaning->is(PsType::operator_) || !meaning->executable()) return false;
  // Only the system's own operator does what the steps do.
  const name_record& name = *meaning->op->name;
  bool own = name.system_number >= 0 && meaning->op == &operator_table[name.system_number] &&
             !(name.flags & kNameShadowed);
  return own && operate(name.system_number);
}

bool Compiler::run(const ps_object& procedure) {
  constexpr int kDeepest = 32;
  // The depth stops a procedure that keeps calling itself, such as {dup exec} dup exec. Patience
  // is also charged per call, which limits loops with empty bodies.
  if (--patience_ < 0 || ++depth_ > kDeepest) return false;
  for (int i = 0; i < procedure.length; ++i) {
    if (--patience_ < 0 || !execute(procedure.array[i])) return false;
  }
  // Not reached after a failure, which doesn't matter because the compiler is given up then.
  --depth_;
  return true;
}

bool Compiler::begin(std::span<const ps_object> constants, int inputs) {
  // The constants lie below the inputs and add no steps yet, so the inputs are always the first
  // steps, numbered from 0.
  for (const ps_object& constant : constants) stack_.push_back(Symbol::of(constant));
  for (int i = 0; i < inputs; ++i) {
    Symbol input;
    if (!emit({.op = NumericOp::input, .first = uint32_t(i)}, Type::real, input)) return false;
    stack_.push_back(input);
  }
  return true;
}

bool Compiler::take_results(int outputs, std::vector<uint8_t>& results) {
  results.resize(size_t(outputs));
  // Filled from the back, because the last output is on top. Entries below the outputs are
  // ignored.
  for (auto result = results.rbegin(); result != results.rend(); ++result) {
    Symbol symbol;
    if (!pop(symbol) || !is_numeric(symbol.type) || !step_of(symbol, *result)) return false;
  }
  return true;
}

template <typename T>
bool copy_to_pool(const std::vector<T>& from, PoolArray<T>& to) {
  // At least one element is asked for, as a program without tables would otherwise request an
  // empty block, and null must mean failure.
  to = pool_array<T>(mm_pool_color, std::max<size_t>(from.size(), 1));
  if (to) std::ranges::copy(from, to.get());
  return to != nullptr;
}

}  // namespace

// steps_ is cleared first and copied last, so it is set only when the results and tables were
// copied too. After a failure it is null, whatever the program held before.
bool numeric_program::compile(const ps_object& procedure, std::span<const ps_object> constants,
                              int inputs, int outputs) {
  Compiler compiler;
  std::vector<uint8_t> results;
  steps_.reset();
  if (!compiler.begin(constants, inputs) || !compiler.run(procedure) ||
      !compiler.take_results(outputs, results)) {
    return false;
  }
  step_count_ = static_cast<int>(compiler.steps.size());
  outputs_ = outputs;
  // In force until the function returns, so it covers the three copies, whose failure is reported
  // by false.
  LowMemoryMode quiet(mm_low_memory_mode | kNoVMerror);
  return copy_to_pool(results, results_) && copy_to_pool(compiler.tables, tables_) &&
         copy_to_pool(compiler.steps, steps_);
}

}  // namespace rip
