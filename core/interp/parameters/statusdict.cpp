// What the core reads from and stores into statusdict.
#include "core/interp/parameters/statusdict.h"

#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"

namespace rip {
namespace {

ps_object* find_statusdict() {
  ps_object* dict = systemdict_lookup(sys_name(sys::statusdict));
  return dict && dict->is(PsType::dict) ? dict : nullptr;
}

}  // namespace

ps_object* statusdict_value(int system_name) {
  ps_object* dict = find_statusdict();
  ps_object* value = dict ? dict_lookup(*dict, system_name) : nullptr;
  if (!value) raise_error(PsError::unregistered);
  return value;
}

bool statusdict_store(int system_name, const ps_object& value) {
  ps_object* dict = find_statusdict();
  if (!dict || !dict_insert_name(*dict, system_name, value)) {
    return raise_error(PsError::unregistered);
  }
  return true;
}

}  // namespace rip
