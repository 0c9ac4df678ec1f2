// Checks a dictionary of parameters against a table of the keys that it may have.
#include "core/interp/dictmatch.h"

#include "core/interp/access.h"
#include "core/interp/errors.h"

namespace rip {
namespace {

// Every value passes the same three tests in order: presence, then type, then access. dictmatch
// goes through the table one key at a time and stops at the first misfit, whose name goes into the
// error information. An absent optional key passes and leaves null.
PsError check_value(const DictKey& key, const ps_object* value) {
  if (!value) return key.presence == kRequired ? PsError::undefined : PsError::none;
  if (key.type_count == 0) return PsError::none;
  for (int i = 0; i < key.type_count; ++i) {
    if (!value->is(key.types[i].type)) continue;
    // The first entry of the value's type decides, so a later entry of that type is not tried.
    bool granted = effective_access(*value) >= key.types[i].access || superexec_active;
    return granted ? PsError::none : PsError::invalidaccess;
  }
  return PsError::typecheck;
}

}  // namespace

bool dictmatch_key(const ps_object& dict, const DictKey& key, const ps_object*& value) {
  value = dict_lookup(dict, key.key);
  PsError error = check_value(key, value);
  return error == PsError::none || raise_error_errorinfo_sysname(error, key.key, ps_null());
}

bool dictmatch(const ps_object& dict, std::span<const DictKey> keys,
               std::span<const ps_object*> values) {
  for (size_t i = 0; i < keys.size(); ++i) {
    if (!dictmatch_key(dict, keys[i], values[i])) return false;
  }
  return true;
}

}  // namespace rip
