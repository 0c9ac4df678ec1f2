// The resources of a category: those defined in its directories, and those that lie in files.
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "core/devices/files/file_names.h"
#include "core/devices/name_enumeration.h"
#include "core/devices/wildcard.h"
#include "core/interp/access.h"
#include "core/interp/call_guard.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"

namespace rip {

namespace {

enum Kind {
  kImplementation = 0,  // what the program itself offers
  kGlobal = 1,
  kDefinedAndFiles = 2,
  kFiles = 3,
};

constexpr int kAnyStatus = -1;

class ResourceList {
 public:
  explicit ResourceList(std::string_view pattern) : pattern_(pattern) {}

  std::vector<std::string> names;
  std::vector<ps_object> others;  // keys that are neither names nor strings

  void add_name(std::string_view name) {
    if (pattern_ != "*" && !wildcard_match_escaped(pattern_, name)) return;
    if (seen_.emplace(name).second) names.emplace_back(name);
  }

  // With a status, each value is an array that begins with one, and only that status counts.
  bool add_directory(const ps_object& directory, int status) {
    return dict_each(directory, [&](const ps_object& key, ps_object& value) {
      if (status != kAnyStatus) {
        bool valid = value.is_array() && value.length > 0 && value.array[0].is(PsType::integer);
        if (!valid) return raise_error(PsError::unregistered);
        if (value.array[0].integer != status) return true;
      }
      if (key.is(PsType::name)) {
        add_name(key.name->text());
      } else if (key.is(PsType::string)) {
        add_name(string_text(key));
      } else if (pattern_ == "*") {
        others.push_back(key);
      }
      return true;
    });
  }

 private:
  std::string_view pattern_;
  std::unordered_set<std::string> seen_;
};

const ps_object* directory(int name) {
  const ps_object* found = dict_lookup(internaldict, name);
  return found && found->is(PsType::dict) ? found : nullptr;
}

bool add_defined(Kind kind, const ps_object& category, ResourceList& list) {
  if (kind == kFiles) return true;
  const ps_object* all = directory(kind == kImplementation ? sys::ImplementationDirectory
                                                           : sys::GlobalResourceDirectory);
  if (!all) return raise_error(PsError::unregistered);
  if (kind == kImplementation) return list.add_directory(*all, kAnyStatus);
  const ps_object* global = dict_lookup(*all, category);
  if (!global || !global->is(PsType::dict)) return raise_error(PsError::undefined);
  if (kind == kGlobal) return list.add_directory(*global, kAnyStatus);

  const ps_object* locals = directory(sys::LocalResourceDirectory);
  if (!locals) return raise_error(PsError::unregistered);
  const ps_object* local = vm->global ? nullptr : dict_lookup(*locals, category);
  for (int status : {0, 1}) {
    if (!list.add_directory(*global, status)) return false;
    if (local && local->is(PsType::dict) && !list.add_directory(*local, status)) return false;
  }
  return true;
}

// Asks the category where the file of the resource "*" would lie, and looks what is there.
bool add_files(const ps_object& procedure, ResourceList& list) {
  ps_object operands[2], result;
  if (!make_string("*", 1, operands[0]) || !make_string(2048, operands[1]) ||
      !call_for_result(procedure, operands, result)) {
    return false;
  }
  if (!result.is(PsType::string)) return raise_error(PsError::typecheck);
  if (!readable(result)) return raise_error(PsError::invalidaccess);
  if (result.length > 2048) return raise_error(PsError::limitcheck);
  std::string pattern(string_text(result));
  std::vector<std::string> files;
  if (!collect_file_names(pattern, 2048, files)) return false;
  for (const std::string& file : files) {
    if (file.size() >= pattern.size() && !pattern.empty()) {
      list.add_name(std::string_view(file).substr(pattern.size() - 1));
    }
  }
  return true;
}

bool run_for_others(const std::vector<ps_object>& others, const ps_object& procedure) {
  for (auto other = others.rbegin(); other != others.rend(); ++other) {
    if (!push_operand(*other) || !push_execution(procedure)) return false;
    bool exited = false;
    if (!run_interpreter(1, &exited)) return exited;
  }
  return true;
}

}  // namespace

namespace op {

// template proc scratch kind, with the category's dictionary as the current one.
bool GenericResourceforall() {
  if (operand_count() < 4) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  const int32_t number = operand(0).integer;
  if (number < kImplementation || number > kFiles) return raise_error(PsError::rangecheck);
  const Kind kind = static_cast<Kind>(number);
  pop_operands(1);
  const ps_object& pattern = operand(2);
  const ps_object& procedure = operand(1);
  const ps_object& scratch = operand(0);
  if (!pattern.is(PsType::string) || !scratch.is(PsType::string)) {
    return raise_error(PsError::typecheck);
  }
  bool executable = !procedure.is_array() || may_execute(procedure);
  if (!readable(pattern) || !writable(scratch) || !executable) {
    return raise_error(PsError::invalidaccess);
  }

  const ps_object dict = current_dictionary();
  const ps_object* category = dict_lookup(dict, sys::Category);
  if (!category || !category->is(PsType::name)) return raise_error(PsError::unregistered);
  const ps_object* file_name = dict_lookup(dict, sys::ResourceFileName);
  std::string text(string_text(pattern));
  ResourceList list(text);
  HeldOperands held;
  if (!held.take(3) || !add_defined(kind, *category, list)) return false;
  if (kind >= kDefinedAndFiles && file_name && !add_files(*file_name, list)) return false;

  // The procedure runs as if the category's dictionary had never been there.
  if (!push_object(dict, temporary_stack)) return false;
  dictstack_pop();
  bool exited = false;
  bool done = run_for_names(list.names, held[0], held[1], &exited) &&
              (exited || run_for_others(list.others, held[1]));
  pop_object(temporary_stack);
  return dictstack_push(dict) && done;
}

}  // namespace op

}  // namespace rip
