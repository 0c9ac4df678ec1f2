// From names to spot functions, and back.
#include "core/halftone/spots/spot_lookup.h"

#include <cmath>

#include "core/colour/color_space.h"
#include "core/halftone/spots/builtin_spots.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"

namespace rip {
namespace {

// Recognises spot functions by comparing the contents of procedures with the entries of
// switchscreens, and answers the operators that ask for a name or number. It also strips empty
// wrappers, has newsf name small procedures, and finds the names to display. Walks through nested
// procedures share two limits, a depth and a count of elements, because a procedure can contain
// itself.
constexpr int kDeepest = 16, kMostElements = 100000;

const ps_object* printer_entry(int key) {
  const ps_object* printer = systemdict_lookup(sys_name(sys::dollarprinterdict));
  return printer && printer->is(PsType::dict) ? dict_lookup(*printer, key) : nullptr;
}

const ps_object* switchscreens() {
  const ps_object* screens = printer_entry(sys::switchscreens);
  return screens && screens->is(PsType::dict) ? screens : nullptr;
}

// As if the procedure were bound.
const ps_object& resolved(const ps_object& object) {
  if (!object.is(PsType::name) || !object.executable()) return object;
  // The first dictionary that knows the name decides. If it holds something other than an operator
  // there, the name stays a name, even when a later dictionary has an operator for it.
  for (int i = 0; i < dictionary_stack.count(); ++i) {
    const ps_object* value = dict_lookup(*stack_index(i, dictionary_stack), object);
    if (value) return value->is(PsType::operator_) ? *value : object;
  }
  return object;
}

// Procedures may hold each other many times over, so only so many elements are `left` to compare.
bool objects_equivalent(const ps_object& first, const ps_object& second, int depth, int& left) {
  if (--left < 0) return false;
  const ps_object &a = resolved(first), &b = resolved(second);
  // Numbers are compared before type and executability, so the integer 1 equals the real 1.0.
  if (a.is_number() && b.is_number()) return std::abs(number_value(a) - number_value(b)) < 1e-5;
  if (a.executable() != b.executable()) return false;
  if (a.is_array() && b.is_array()) {
    if (a.length != b.length) return false;
    // Shared storage needs no walk, which also saves elements from the budget.
    if (a.array == b.array) return true;
    for (int i = 0; i < a.length; ++i) {
      // At depth 0 two arrays can still match when they are empty or share storage; otherwise they
      // count as different.
      if (depth == 0 || !objects_equivalent(a.array[i], b.array[i], depth - 1, left)) return false;
    }
    return true;
  }
  if (a.type() != b.type()) return false;
  return a.is(PsType::string) ? string_text(a) == string_text(b) : a.bits == b.bits;
}

bool is_procedure(const ps_object& object) {
  return object.is_array() && object.executable();
}

bool has_few_elements(const ps_object& procedure, int depth, int& left) {
  // The whole length is charged before the elements are looked at, and again wherever the same
  // array turns up: three elements take 100000 to 99997.
  if (depth < 0 || (left -= procedure.length) < 0) return false;
  for (int i = 0; i < procedure.length; ++i) {
    const ps_object& element = procedure.array[i];
    if (element.is_array() && !has_few_elements(element, depth - 1, left)) return false;
  }
  return true;
}

bool is_exec(const ps_object& object) {
  // Knows only the operator itself, not the name exec, so wrappers are recognised once a procedure
  // has been bound.
  return object.is(PsType::operator_) && object.op->name == system_name(sys::exec);
}

// The procedure on top gives way to what is found and true, or to false.
template <typename Find>
bool find_spot_function(Find&& find) {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is_array()) return raise_error(PsError::typecheck);
  if (!readable(operand(0))) return raise_error(PsError::invalidaccess);
  ps_object found = find(operand(0));
  if (found.is(PsType::null)) {
    operand(0) = ps_boolean(false);
    return true;
  }
  // Pushed before the procedure is overwritten, so a failed push leaves the procedure in place;
  // after it the procedure is operand 1.
  if (!push_boolean(true)) return false;
  operand(1) = found;
  return true;
}

}  // namespace

ps_object switchscreens_lookup(std::string_view name) {
  const ps_object* screens = name.empty() ? nullptr : switchscreens();
  const ps_object* value = screens ? dict_lookup(*screens, name) : nullptr;
  return value ? *value : ps_null();
}

name_record* find_spot_function_by_name(const ps_object& procedure) {
  const ps_object* screens = switchscreens();
  name_record* found = nullptr;
  if (!screens || !procedure.executable()) return nullptr;
  dict_each(*screens, [&](const ps_object& key, const ps_object& value) {
    // A fresh budget for each entry, so that a large one does not use up what the next needs.
    int left = kMostElements;
    // True goes on to the next entry, false ends the walk. A match under a key that is no name
    // ends it too, with null as the answer.
    if (!objects_equivalent(procedure, value, kDeepest, left)) return true;
    if (key.is(PsType::name)) found = key.name;
    return false;
  });
  return found;
}

int find_spot_function_by_number(const ps_object& procedure) {
  const name_record* name = find_spot_function_by_name(procedure);
  // One is added so that 0 can mean none; findspotfunctionnumber takes it off again.
  return name ? builtin_spot_index(name->text()) + 1 : 0;
}

std::string override_spot_function() {
  if (!system_params.OverrideSpotFunctionName.empty())
    return system_params.OverrideSpotFunctionName;
  // A negative parameter becomes a huge index here and so gives the empty name.
  auto index = static_cast<size_t>(system_params.OverrideSpotFunction);
  return index < builtin_spot_table().size() ? std::string(builtin_spot_table()[index].name) : "";
}

ps_object spot_procedure_unwrap(ps_object procedure) {
  constexpr int kMostWrappers = 65534;  // a procedure can be its own wrapper
  // Must be given an array, since the parts are read on the strength of the length alone.
  for (int i = 0; i < kMostWrappers && procedure.length == 4; ++i) {
    const ps_object* parts = procedure.array;
    // {{} exec {spot} exec} becomes {spot}. With both parts full there are two steps of real work,
    // and it stays whole; with both empty the result is an empty procedure.
    if (!is_procedure(parts[0]) || !is_exec(parts[1]) || !is_procedure(parts[2]) ||
        !is_exec(parts[3]) || (parts[0].length && parts[2].length)) {
      break;
    }
    procedure = parts[0].length ? parts[0] : parts[2];
  }
  return procedure;
}

bool spot_procedure_is_small(const ps_object& procedure) {
  int left = kMostElements;
  // Depth runs from 16 down to 0, so 17 levels pass and a procedure that holds itself fails at the
  // 18th.
  return has_few_elements(procedure, kDeepest, left);
}

bool spot_function_register(const ps_object& procedure, std::string& name) {
  const ps_object* newsf = printer_entry(sys::newsf);
  // Counts as success with the name left as it was, so callers must be ready for an empty one.
  if (!newsf || !system_params.CacheNewSpotFunctions) return true;
  // Jobs set the same few again and again, and hashing them in PostScript takes its time.
  static struct {
    uint64_t procedure, newsf;
    std::string name;
  } known[16];
  // Part of the match, so that names given by one newsf are not reused after another has taken its
  // place.
  uint64_t fingerprint = contents_fingerprint(procedure), namer = newsf->bits + newsf->length;
  // One slot for each remainder: fingerprint 35 goes to slot 3 and pushes out what was there.
  auto& last = known[fingerprint % std::size(known)];
  if (last.procedure == fingerprint && last.newsf == namer) {
    name = last.name;
    return true;
  }
  int before = operand_count();
  if (!push_operand(procedure) || !execute_object(*newsf, true)) return false;
  // Expects a name and true above what was there before: from 3 operands to at least 5. Anything
  // else is taken as declining, which is not remembered, so newsf is asked again next time.
  if (operand_count() >= before + 2 && operand(0).is(PsType::boolean) && operand(0).integer &&
      operand(1).is(PsType::name)) {
    name = operand(1).name->text();
    last = {fingerprint, namer, name};
  }
  // Clears whatever newsf left; the lower bound of 0 covers one that took more than it was given.
  pop_operands(std::max(operand_count() - before, 0));
  return true;
}

std::string spot_function_display_name(std::string_view name) {
  if (name.empty()) return "Unknown";
  const ps_object* table = dict_lookup(internaldict, sys::SpotFunctionNames);
  for (int i = 0; table && table->is_array() && i < table->length; ++i) {
    const ps_object& pair = table->array[i];
    // A malformed pair ends the search, and the name itself is the answer.
    if (!pair.is_array() || pair.length != 2 || !pair.array[0].is(PsType::string)) break;
    if (string_text(pair.array[0]) != name) continue;
    if (!pair.array[1].is(PsType::string) || pair.array[1].length > 255) break;
    return std::string(string_text(pair.array[1]));
  }
  return std::string(name);
}

bool op::findspotfunctionname() {
  return find_spot_function([](const ps_object& procedure) {
    name_record* name = find_spot_function_by_name(procedure);
    return name ? ps_name(name) : ps_null();
  });
}

bool op::findspotfunctionnumber() {
  return find_spot_function([](const ps_object& procedure) {
    int number = find_spot_function_by_number(procedure);
    return number > 0 ? ps_integer(number - 1) : ps_null();
  });
}

}  // namespace rip
