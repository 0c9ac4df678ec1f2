// Making the permanent dictionaries.
#include "core/interp/permanent_dictionaries.h"

#include "core/interp/dictionary_stack.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/language_level.h"

namespace rip {
namespace {

constexpr int kSystemdictSlots = 512;
constexpr int kGlobaldictSlots = 128;
constexpr int kUserdictSlots = 256;
constexpr int kInternaldictSlots = 150;
constexpr size_t kStringBuffer = 1024;

// One version of systemdict is made with VmMode false and two with VmMode true, as is globaldict;
// userdict and internaldict follow with false again. The first failure ends it, and what was made
// before stays.
bool make_dictionaries() {
  {
    VmMode mode(false);
    if (!dict_create(kSystemdictSlots, systemdict_versions[0])) return false;
  }
  {
    VmMode mode(true);
    if (!dict_create(kSystemdictSlots, systemdict_versions[1]) ||
        !dict_create(kSystemdictSlots, systemdict_versions[2]) ||
        !dict_create(kGlobaldictSlots, globaldict)) {
      return false;
    }
  }
  VmMode mode(false);
  // This has to come before the table of entries is built, which copies the object: the name
  // systemdict then stands for the third version, and the first definitions go into that one
  // alone.
  systemdict = systemdict_versions[2];
  return dict_create(kUserdictSlots, userdict) && dict_create(kInternaldictSlots, internaldict);
}

}  // namespace

bool permanent_dictionaries_init() {
  ps_object buffer;
  if (!make_dictionaries() || !make_string(kStringBuffer, buffer)) return false;
  // The values are copies of the dictionary objects, so the dictionaries must exist by now.
  // shareddict is a second name for globaldict, not another dictionary.
  const struct {
    int name;
    ps_object value;
  } entries[] = {
      {sys::systemdict, systemdict},       {sys::userdict, userdict},
      {sys::globaldict, globaldict},       {sys::shareddict, globaldict},
      {sys::languagelevel, ps_integer(3)}, {sys::m_op, ps_operator(sys::m_op)},
      {sys::def, ps_operator(sys::def)},   {sys::false_, ps_boolean(false)},
      {sys::true_, ps_boolean(true)},      {sys::equalsstring, buffer},
  };
  for (const auto& entry : entries) {
    if (!dict_insert_name(systemdict, entry.name, entry.value)) return false;
  }
  // systemdict goes on twice: at the bottom, where searches reach it last, and on top as the
  // current dictionary.
  return dictstack_push(systemdict) && dictstack_push(globaldict) && dictstack_push(userdict) &&
         dictstack_push(systemdict);
}

}  // namespace rip
