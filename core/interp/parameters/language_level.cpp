// Switching the language level.
#include "core/interp/parameters/language_level.h"

#include <algorithm>

#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"

namespace rip {

ps_object systemdict_versions[3];

namespace {

struct Version {
  int level;
  bool color_extension;
};

bool belongs_to_version(const dict_slot& slot, void* argument) {
  const Version& version = *static_cast<Version*>(argument);
  if (!slot.key.is(PsType::name)) return true;
  uint16_t flags = slot.key.name->flags;
  if ((flags & kNameLevel) > version.level) return false;
  return version.level > 1 || version.color_extension || !(flags & kNameColorExtension);
}

bool replace_entry(const ps_object& dict, int system_name, const ps_object& value) {
  ps_object* entry = dict_lookup(dict, system_name);
  if (!entry) return raise_error(PsError::unregistered);
  *entry = value;
  return true;
}

// The names of a Level 1 systemdict that Level 1 no longer has must go when the colour extension is
// switched off.
bool remove_foreign_names(const ps_object& target, Version& version) {
  ps_object foreign[64];
  for (int count = 1; count;) {
    count = 0;
    dict_each(target, [&](const ps_object& key, ps_object& value) {
      if (!belongs_to_version({key, value}, &version)) foreign[count++] = key;
      return count < 64;
    });
    for (int i = 0; i < count; ++i) {
      if (!dict_remove(target, foreign[i], false)) return false;
    }
  }
  return true;
}

bool fill_version(const ps_object& target, Version& version) {
  return remove_foreign_names(target, version) &&
         dict_copy_version(systemdict_versions[2], target, belongs_to_version, &version) &&
         replace_entry(target, sys::systemdict, target) &&
         replace_entry(target, sys::languagelevel, ps_integer(version.level));
}

bool build_version(Version version) {
  const ps_object& target = systemdict_versions[version.level - 1];
  dict_body* body = target.dict;
  if (body->header.level() < vm->save_level && !save_dict_before_write(body)) return false;
  body->header.set_access(kUnlimited);
  // A global dictionary refuses what lies in local VM at any level but 0; systemdict may hold it.
  int level = vm->save_level;
  if (target.global()) vm->save_level = 0;
  bool filled = fill_version(target, version);
  vm->save_level = level;
  body->header.set_access(kReadOnly);
  return filled;
}

// Level 1 has no globaldict, which otherwise stands directly above systemdict.
bool insert_globaldict() {
  if (!dictstack_push(globaldict)) return false;
  std::rotate(dictionary_stack.base + 1, dictionary_stack.next - 1, dictionary_stack.next);
  return true;
}
void remove_globaldict() {
  std::rotate(dictionary_stack.base + 1, dictionary_stack.base + 2, dictionary_stack.next);
  dictstack_pop();
}

void use_version(int level) {
  --systemdict.dict->stack_uses;
  systemdict = systemdict_versions[level - 1];
  ++systemdict.dict->stack_uses;
  dictionary_stack.base[0] = systemdict;
  font_directory_follow_vm();
}

}  // namespace

bool language_level_switch() {
  int wanted = system_params.LanguageLevel;
  if (wanted != 1) system_params.ColorExtension = system_params.CompositeFonts = true;
  bool extension_changed = vm->color_extension != system_params.ColorExtension;
  vm->color_extension = system_params.ColorExtension;
  vm->composite_fonts = system_params.CompositeFonts;
  int current = vm->language_level;
  if (wanted == current && (wanted != 1 || !extension_changed)) return true;
  if (wanted < 3 && !build_version({wanted, system_params.ColorExtension})) return false;
  font_directory_follow_vm();
  if (wanted == current) return true;

  if (current == 1 && !insert_globaldict()) return false;
  if (wanted == 1) {
    remove_globaldict();
    vm->object_format = 0;
  }
  use_version(wanted);
  vm->language_level = static_cast<uint8_t>(wanted);
  ps_object* change = dict_lookup(internaldict, sys::changelanguagelevel);
  if (!change) return raise_error(PsError::unregistered);
  return execute_object(*change, true);
}

}  // namespace rip
