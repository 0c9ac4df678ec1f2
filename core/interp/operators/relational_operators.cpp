// Comparing objects, and the logic of booleans and bits.
#include "core/interp/access.h"
#include "core/interp/equality.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"

namespace rip {
namespace {

// Implements the comparison operators and the logical ones, each of which leaves its result in the
// place of the lower operand and pops the upper. Equality and order both try a short path for
// plain integers first. Otherwise equality goes through objects_equal, which compares numbers by
// value, text by its characters and the rest by identity, while order accepts only two numbers or
// two strings. compare_objects_deep is a separate comparison that looks inside arrays and doesn't
// touch the operand stack.
bool is_text(const ps_object& object) {
  return object.is(PsType::name) || is_any_string(object);
}

std::string_view text_of(const ps_object& object) {
  return object.is(PsType::name) ? object.name->text() : string_text(object);
}

// Two names are equal when they point to the same name record, so no text is read. A name and a
// string, or two strings, are compared by characters, and each string among them must be readable.
bool text_equals(const ps_object& a, const ps_object& b, bool& equal) {
  if (a.is(PsType::name) && b.is(PsType::name)) {
    equal = a.name == b.name;
    return true;
  }
  for (const ps_object* text : {&a, &b}) {
    if (!text->is(PsType::name) && !readable(*text)) return raise_error(PsError::invalidaccess);
  }
  equal = text_of(a) == text_of(b);
  return true;
}

// Compares identity and not contents: two arrays with equal elements at different places are
// different here. Objects of different types are never the same.
bool same_object(const ps_object& a, const ps_object& b) {
  if (a.type() != b.type()) return false;
  switch (a.type()) {
    case PsType::infinity:
    case PsType::mark:
    case PsType::null:
      return true;
    case PsType::operator_:
      return a.op->name == b.op->name;
    case PsType::file:   // the generation
    case PsType::array:  // a subarray is not the whole
    case PsType::packed_array:
      return a.bits == b.bits && a.length == b.length;
    default:
      return a.bits == b.bits;
  }
}

// Leaves the answer in place of both operands; `ne` wants the opposite of `eq`.
// `patience` counts the elements, of which a few arrays that hold each other can have any number.
bool same_contents(const ps_object& a, const ps_object& b, int depth, int& patience) {
  constexpr int kDeepest = 100;
  if (a.type() != b.type()) return false;
  if (!a.is_composite() || a.is(PsType::dict) || a.is(PsType::file)) {
    bool narrow = a.is_number() || a.is(PsType::boolean);
    return narrow ? a.integer == b.integer : a.bits == b.bits;
  }
  if (a.is(PsType::string)) return string_text(a) == string_text(b);
  // Arrays nested deeper than the limit count as different, which also ends the descent into an
  // array that contains itself.
  if (!a.is_array() || a.length != b.length || depth >= kDeepest) return false;
  for (int i = 0; i < a.length; ++i) {
    // `patience` is passed by reference, so all levels of the recursion draw on one budget. When
    // it runs out the answer is false, even if no difference was found.
    if (--patience < 0 || !same_contents(a.array[i], b.array[i], depth + 1, patience)) return false;
  }
  return true;
}

// `wanted` is the answer to give for equal operands: true for `eq`, false for `ne`. On an error
// both operands stay where they are.
bool compare_equality(bool wanted) {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  ps_object& a = operand(1);
  const ps_object& b = operand(0);
  if (plain_integers(a, b)) {
    store_whole(a, PsType::boolean, (a.integer == b.integer) == wanted);
    pop_operands(1);
    return true;
  }
  bool equal;
  if (!objects_equal(a, b, equal)) return false;
  a = ps_boolean(equal == wanted);
  pop_operands(1);
  return true;
}

// `test` must accept two integers as well as two numbers from number_value, which is why the
// operators pass generic lambdas.
template <typename Test>
bool compare_order(Test test) {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  ps_object& a = operand(1);
  const ps_object& b = operand(0);
  bool result;
  if (plain_integers(a, b)) {
    store_whole(a, PsType::boolean, test(a.integer, b.integer));
    pop_operands(1);
    return true;
  }
  if (a.is_number() && b.is_number()) {
    result = test(number_value(a), number_value(b));
  } else if (is_any_string(a) && is_any_string(b)) {
    if (!readable(a) || !readable(b)) return raise_error(PsError::invalidaccess);
    // The sign of the string comparison is tested against 0: (abc) compared with (abd) is
    // negative, so `lt` gives true and `ge` gives false.
    result = test(string_text(a).compare(string_text(b)), 0);
  } else {
    return raise_error(PsError::typecheck);
  }
  a = ps_boolean(result);
  pop_operands(1);
  return true;
}

template <typename Function>
bool combine_bits(Function function) {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  ps_object& a = operand(1);
  const ps_object& b = operand(0);
  bool combines = a.is(PsType::integer) || a.is(PsType::boolean);
  // Both operands must be of the same type: an integer and a boolean don't combine.
  if (a.type() != b.type() || !combines) return raise_error(PsError::typecheck);
  a.integer = function(a.integer, b.integer);  // booleans are 0 and 1
  // The result is written into the old object, which keeps its type, so an executable attribute
  // must be cleared by hand.
  a.set_executable(false);
  pop_operands(1);
  return true;
}

// A positive shift goes left and a negative one right. C++ doesn't define shifts by 32 or more, so
// those are handled apart: to the left they give 0. The cast to unsigned lets bits fall off the
// top without signed overflow.
int32_t shift_bits(int32_t value, int32_t shift) {
  if (shift >= 0)
    return shift < 32 ? static_cast<int32_t>(static_cast<uint32_t>(value) << shift) : 0;
  // Shifting -8 by -1 gives -4. By -40 it shifts 31 places, which leaves -1 for a negative value
  // and 0 for others. The test also avoids negating the smallest integer.
  return value >> (shift > -32 ? -shift : 31);  // the sign fills in, all the way if need be
}

}  // namespace

bool compare_objects_deep(const ps_object& a, const ps_object& b) {
  // A budget of 4194304 elements for the whole comparison.
  int patience = 1 << 22;
  return same_contents(a, b, 0, patience);
}

bool objects_equal(const ps_object& a, const ps_object& b, bool& equal) {
  // Numbers of different types compare by value here, so integer 1 equals real 1.0.
  if (is_finite_number(a) && is_finite_number(b)) {
    equal = number_value(a) == number_value(b);
    return true;
  }
  if (is_text(a) && is_text(b)) return text_equals(a, b, equal);
  if (b.is(PsType::condition) || b.is(PsType::lock) || b.is(PsType::pdf_object)) {
    return raise_error(PsError::unregistered);
  }
  equal = same_object(a, b);
  return true;
}

namespace op {

bool eq() {
  return compare_equality(true);
}

bool ne() {
  return compare_equality(false);
}

bool gt() {
  return compare_order([](auto a, auto b) { return a > b; });
}

bool ge() {
  return compare_order([](auto a, auto b) { return a >= b; });
}

bool lt() {
  return compare_order([](auto a, auto b) { return a < b; });
}

bool le() {
  return compare_order([](auto a, auto b) { return a <= b; });
}

bool and_() {
  return combine_bits([](int32_t a, int32_t b) { return a & b; });
}

bool or_() {
  return combine_bits([](int32_t a, int32_t b) { return a | b; });
}

bool xor_() {
  return combine_bits([](int32_t a, int32_t b) { return a ^ b; });
}

bool not_() {
  if (!has_operands(1)) return raise_error(PsError::stackunderflow);
  ps_object& object = operand(0);
  // Booleans can't share the bitwise path: the complement of 1 is -2, which is neither 0 nor 1.
  // For integers it is what is wanted, so 5 becomes -6.
  if (object.is(PsType::boolean)) {
    object = ps_boolean(!object.integer);
  } else if (object.is(PsType::integer)) {
    object = ps_integer(~object.integer);
  } else {
    return raise_error(PsError::typecheck);
  }
  return true;
}

bool bitshift() {
  if (!has_operands(2)) return raise_error(PsError::stackunderflow);
  ps_object& value = operand(1);
  const ps_object& shift = operand(0);
  if (!value.is(PsType::integer) || !shift.is(PsType::integer)) {
    return raise_error(PsError::typecheck);
  }
  value.integer = shift_bits(value.integer, shift.integer);
  value.set_executable(false);
  pop_operands(1);
  return true;
}

}  // namespace op
}  // namespace rip
