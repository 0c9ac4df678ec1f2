// `startjob`: ends the job in the middle of its file, and goes on there with another. The server
// loop keeps in serverdict how the job began.
#include <algorithm>

#include "core/devices/files/running_files.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/execution_stack.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/passwords.h"
#include "core/interp/run.h"
#include "core/interp/save_restore.h"

namespace rip {
namespace {

const ps_object* find(const ps_object& dict, std::string_view key, PsType type) {
  name_record* name = lookup_name(key);
  const ps_object* value = name ? dict_lookup(dict, ps_name(name)) : nullptr;
  return value && value->is(type) ? value : nullptr;
}

bool store(const ps_object& dict, std::string_view key, const ps_object& value) {
  name_record* name = cache_name(key);
  return name && dict_insert_name(dict, ps_name(name), value);
}

bool is_marker(const ps_object& entry, uint16_t kind) {
  return entry.is(PsType::null) && entry.executable() && entry.length == kind;
}

// An operator that waits for its procedure can't be left behind.
bool inside_operator() {
  return std::any_of(execution_stack.base + 1, execution_stack.next,
                     [](const ps_object& entry) { return is_marker(entry, kRunMarker); });
}

// The procedures and loops that go with the job end here; files and stopped contexts go on.
void drop_newer_entries(int level) {
  for (ps_object* end = execution_stack.next; end > execution_stack.base + 1;) {
    const ps_object top = end[-1];
    bool walks_path = is_marker(top, kPathforallMarker);
    int count = walks_path ? 5 : top.is(PsType::continuation) ? std::max<int>(top.length, 1) : 1;
    ps_object* first = end - count;
    if (std::any_of(first, end,
                    [&](const ps_object& one) { return object_is_newer(one, level); })) {
      if (walks_path) pathforall_release(top);
      execution_stack.next = std::copy(end, execution_stack.next, first);
    }
    end = first;
  }
}

// The save object stays good for its level: the server restores to it what the job leaves open.
bool leave_save(const ps_object& server, int level) {
  RunningFiles files;
  files.lift(level);
  drop_newer_entries(level);
  bool restored = restore_save(level);
  ps_object save = ps_simple(ps_tag(PsType::save));
  save.save = &save_records[level / 2];
  return files.set_down() && restored && store(server, "jobsave", save);
}

bool enter_save(const ps_object& server) {
  if (!op::save()) return false;
  const ps_object save = operand(0);
  pop_operands(1);
  return store(server, "jobsave", save) && store(server, "encapsulated", ps_boolean(true));
}

// The job's page setup has gone with its save.
bool set_up_again(const ps_object& server, bool lasting) {
  const ps_object* procedure = find(server, "setupjob", PsType::array);
  if (!procedure) return true;
  if (!push_boolean(lasting) || !execute_object(*procedure, true)) return false;
  clear_stacks_to(0, permanent_dictionaries());
  return true;
}

}  // namespace

bool op::startjob() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& password = operand(0);
  if (!operand(1).is(PsType::boolean) ||
      !(password.is(PsType::string) || password.is(PsType::integer))) {
    return raise_error(PsError::typecheck);
  }
  const ps_object* found = find(systemdict, "serverdict", PsType::dict);
  const ps_object* began = found ? find(*found, "joblevel", PsType::integer) : nullptr;
  const ps_object* inside = found ? find(*found, "encapsulated", PsType::boolean) : nullptr;
  if (!began || !inside) return raise_error(PsError::unregistered);
  const ps_object server = *found;
  const bool lasting = operand(1).integer, encapsulated = inside->integer;
  const int level = vm->save_level - (encapsulated ? 2 : 0);
  if (!job_password_check(password) || level < kServerLevel || level / 2 - 1 != began->integer ||
      inside_operator()) {
    pop_operands(2);
    return push_boolean(false);
  }
  clear_stacks_to(0, permanent_dictionaries());
  if (encapsulated && !leave_save(server, level)) return false;
  set_vm_mode(false);
  const bool started = (lasting || enter_save(server)) && set_up_again(server, lasting);
  // The procedure that called may have gone, and what has run since has said otherwise.
  stay_in_procedure = false;
  return started && push_boolean(true);
}

}  // namespace rip
