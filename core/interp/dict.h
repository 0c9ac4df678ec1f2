// Dictionaries: open-addressing tables in PostScript VM that grow by chaining extensions, so that
// the address of a value never changes.
#pragma once

#include <string_view>

#include "core/interp/object.h"

namespace rip {

struct dict_slot {
  ps_object key;
  ps_object value;
};

struct dict_body {
  uint32_t capacity;  // slots, the same as the object's length
  uint32_t used;
  uint32_t stack_uses;  // how many times it stands on the dictionary stack
  uint16_t reach;       // no key lies further than this from where its probe starts
  uint16_t free_end;    // at least so many slots at the end are free, see dict_end
  ps_object link;       // extension dictionary, or type 0
  ps_object header;     // access and stamp of the dictionary; every dictionary object defers to it

  dict_slot* slots() { return reinterpret_cast<dict_slot*>(this + 1); }
};
static_assert(sizeof(dict_body) % 16 == 0);

// Behind the last used slot. Programs that take off a dictionary what forall gives them first would
// otherwise pass over ever more free ones.
uint32_t dict_end(dict_body* body);

// A dictionary in the current VM.
[[nodiscard]] bool dict_create(int capacity, ps_object& dict);

// The slots of the dictionary and of its extensions.
uint32_t dict_capacity(const ps_object& dict);

// With every check that a program must pass; string keys become names.
[[nodiscard]] bool dict_insert(const ps_object& dict, const ps_object& key, const ps_object& value);
// The core's own definitions: name keys, no access check.
[[nodiscard]] bool dict_insert_name(const ps_object& dict, const ps_object& name,
                                    const ps_object& value);
[[nodiscard]] bool dict_insert_name(const ps_object& dict, int system_name, const ps_object& value);

// Null when there is none; no access check, no error.
ps_object* dict_lookup(const ps_object& dict, const ps_object& name);
ps_object* dict_lookup(const ps_object& dict, int system_name);
ps_object* dict_lookup(const ps_object& dict, std::string_view name);
// Null on a miss and on an error; clear pending_error first to tell them apart.
ps_object* dict_lookup_checked(const ps_object& dict, const ps_object& key);

ps_object* systemdict_lookup(const ps_object& name);
ps_object* userdict_lookup(const ps_object& name);
ps_object* globaldict_lookup(const ps_object& name);

[[nodiscard]] bool dict_remove(const ps_object& dict, const ps_object& key, bool check_access);

using DictFilter = bool (*)(const dict_slot& slot, void* argument);
[[nodiscard]] bool dict_copy(const ps_object& from, const ps_object& to,
                             DictFilter filter = nullptr, void* argument = nullptr);
// For the versions of systemdict, of which only one is in use at a time: names go on remembering
// the one that the entries came from.
[[nodiscard]] bool dict_copy_version(const ps_object& from, const ps_object& to, DictFilter filter,
                                     void* argument);
// Every used slot from the last to the first, then the extensions; stops when `each` answers false.
using DictVisitor = bool (*)(const ps_object& key, ps_object& value, void* argument);
bool dict_walk(const ps_object& dict, DictVisitor each, void* argument);

template <typename Function>
bool dict_each(const ps_object& dict, Function&& function) {
  return dict_walk(
      dict,
      [](const ps_object& key, ps_object& value, void* argument) {
        return (*static_cast<std::remove_reference_t<Function>*>(argument))(key, value);
      },
      &function);
}

// Whether names remember where they are defined. Programs can't tell, but for the speed; set before
// the interpreter starts.
extern bool definition_cache_enabled;

// The permanent dictionaries.
extern ps_object systemdict;
extern ps_object userdict;
extern ps_object globaldict;
extern ps_object internaldict;

}  // namespace rip
