// Dictionaries: probing, inserting, growing, and the cache in each name of where it is defined.
#include "core/interp/dict.h"

#include <algorithm>

#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/parameters/system_params.h"
#include "memory/mm.h"

namespace rip {

ps_object systemdict;
ps_object userdict;
ps_object globaldict;
ps_object internaldict;
bool definition_cache_enabled = true;

namespace {

constexpr uint16_t kNeverUsed = 1;  // length of a free key; 0 after a removal

bool names_take_note = true;

bool is_used(const dict_slot& slot) {
  return slot.key.tag & ps_object::kTypeMask;
}

bool same_key(const ps_object& a, const ps_object& b) {
  return a.bits == b.bits && a.type() == b.type() && (!a.is_array() || a.length == b.length);
}

// Simple keys keep the order that programs see in `forall`. Names go by the order in which they
// were made, and what has an address by what is the same about it at every start.
uint32_t key_hash(const ps_object& key) {
  if (key.is(PsType::name)) return key.name->serial;
  if (key.is(PsType::font_id)) return static_cast<uint32_t>(key.integer);
  if (key.is_composite() || key.is(PsType::operator_)) {
    // The parts of one array begin at the same place.
    auto place = static_cast<uint32_t>(mm_vm_position(key.pointer) >> 4);
    return (place * 31 + (key.is_array() ? key.length : 0u)) * 0x9e3779b1u >> 8;
  }
  return static_cast<uint32_t>(key.bits) >> 2;
}

constexpr uint32_t kSmallExtension = 32;

// Where the search for a key starts. By their hash, numbers in a row would all crowd into a quarter
// of the slots. Large extensions have no order to keep; in a large first body each number starts
// where it would end up when the dictionary is filled from 0 on, like an array.
uint32_t first_place(const dict_body* part, bool extension, const ps_object& key, uint32_t hash) {
  constexpr uint32_t kSmallBody = 256;
  if (key.is(PsType::integer) && part->capacity > (extension ? kSmallExtension : kSmallBody)) {
    const auto number = static_cast<uint32_t>(key.integer);
    hash = extension ? number * 0x9e3779b1u >> 8 : number;
  }
  return hash % part->capacity;
}

dict_body* extension_of(const dict_body* body) {
  return body->link.is(PsType::dict) ? body->link.dict : nullptr;
}

dict_slot* find_in_body(dict_body* body, bool extension, const ps_object& key, uint32_t hash) {
  uint32_t capacity = body->capacity;
  if (capacity == 0) return nullptr;
  dict_slot* slots = body->slots();
  uint32_t index = first_place(body, extension, key, hash);
  for (uint32_t steps = body->reach + 1; steps; --steps) {
    dict_slot& slot = slots[index];
    if (same_key(slot.key, key)) return &slot;
    if (!is_used(slot) && slot.key.length == kNeverUsed) return nullptr;
    if (++index == capacity) index = 0;
  }
  return nullptr;
}

// Finds the key in the dictionary or in an extension, and says in which body.
dict_slot* find_slot(dict_body*& body, const ps_object& key) {
  if (key.is(PsType::name) && key.name->cache_dict == body) {
    char* value = reinterpret_cast<char*>(key.name->cache_value);
    auto* slot = reinterpret_cast<dict_slot*>(value - offsetof(dict_slot, value));
    while (slot < body->slots() || slot >= body->slots() + body->capacity) {
      body = extension_of(body);
    }
    return slot;
  }
  // Dictionaries that stand for arrays are filled in order, and then each key lies on the slot of
  // its own number, far from where its probe starts.
  if (key.is(PsType::integer) && body->capacity) {
    dict_slot& guess = body->slots()[static_cast<uint32_t>(key.integer) % body->capacity];
    if (same_key(guess.key, key)) return &guess;
  }
  uint32_t hash = key_hash(key);
  for (dict_body* part = body; part; part = extension_of(part)) {
    if (dict_slot* slot = find_in_body(part, part != body, key, hash)) {
      body = part;
      return slot;
    }
  }
  return nullptr;
}

bool prepare_write(dict_body* body) {
  return body->header.level() >= vm->save_level || save_dict_before_write(body);
}

// A name's first definition fills its cache, a second one in another dictionary ends it. What is
// noted here is undone by forget_cached_names and purge_names.
void cache_definition(name_record* name, dict_body* dict, ps_object* value) {
  bool outside_job = vm->save_level <= kServerLevel;
  if (name->cache_dict == dict) return;
  if (name->cache_dict || name->cache_value) {
    name->cache_dict = nullptr;
    if (outside_job) {
      name->restore_dict = nullptr;
      name->restore_clears = false;
    }
    return;
  }
  name->cache_value = value;
  name->cache_dict = definition_cache_enabled ? dict : nullptr;
  name->next_cached = vm->cached_names;
  vm->cached_names = name;
  name->restore_clears = !outside_job;
  bool survives = outside_job && name->save_level >= vm->save_level;
  name->restore_dict = survives ? name->cache_dict : nullptr;
}

dict_body* new_body(uint32_t capacity, bool global) {
  mm_pool* pool = global ? mm_vm_global : mm_vm_local;
  size_t size = sizeof(dict_body) + size_t{capacity} * sizeof(dict_slot);
  auto* body = static_cast<dict_body*>(mm_vm_alloc_objects(pool, size));
  if (!body) return nullptr;
  *body = dict_body{};
  body->capacity = capacity;
  body->header = ps_simple(ps_tag(PsType::dict, kUnlimited));
  body->header.flags = body->link.flags = vm_flags(global);
  dict_slot free_slot{ps_simple(0), ps_null()};
  free_slot.key.length = kNeverUsed;
  std::fill_n(body->slots(), capacity, free_slot);
  return body;
}

// Extensions are small at first and later grow with what is there, so that a dictionary that grows
// without end does not become a long chain.
uint32_t extension_capacity(dict_body* dict) {
  constexpr uint32_t kManySmall = 8 * kSmallExtension;
  uint32_t extended = 0;
  for (dict_body* part = extension_of(dict); part; part = extension_of(part)) {
    extended += part->capacity;
  }
  return extended < kManySmall ? kSmallExtension : std::min(extended / 2, 0x10000u);
}

dict_body* extend(dict_body* dict, dict_body* last) {
  if (vm->language_level == 1 && !system_params.Level1ExpandDict) {
    raise_error(PsError::dictfull);
    return nullptr;
  }
  bool global = dict->header.global();
  dict_body* extension = new_body(extension_capacity(dict), global);
  if (!extension || !prepare_write(last)) return nullptr;
  extension->header.set_access(dict->header.access());
  last->link = ps_simple(ps_tag(PsType::dict));
  last->link.flags = vm_flags(global);
  last->link.length = static_cast<uint16_t>(std::min(extension->capacity, 0xffffu));
  last->link.dict = extension;
  return extension;
}

// Large extensions keep some room, or looking for what is not there would take ever longer.
bool is_full(const dict_body* body, bool extension) {
  bool roomy = extension && body->capacity > kSmallExtension;
  return body->used >= body->capacity - (roomy ? body->capacity / 4 : 0);
}

dict_slot* free_slot(dict_body* body, bool extension, const ps_object& key) {
  uint32_t index = first_place(body, extension, key, key_hash(key));
  uint32_t distance = 0;
  while (is_used(body->slots()[index])) {
    if (++index == body->capacity) index = 0;
    ++distance;
  }
  body->reach = std::max(body->reach, static_cast<uint16_t>(distance));
  body->free_end = std::min(body->free_end, static_cast<uint16_t>(body->capacity - 1 - index));
  return &body->slots()[index];
}

bool insert_new(dict_body* dict, const ps_object& key, const ps_object& value) {
  dict_body* body = dict;
  while (is_full(body, body != dict)) {
    dict_body* next = extension_of(body);
    if (!next && !(next = extend(dict, body))) return false;
    body = next;
  }
  if (!prepare_write(body)) return false;
  dict_slot* slot = free_slot(body, body != dict, key);
  ++body->used;
  slot->key = key;
  slot->value = value;
  if (key.is(PsType::name) && names_take_note) cache_definition(key.name, dict, &slot->value);
  return true;
}

bool insert(dict_body* dict, const ps_object& key, const ps_object& value) {
  dict_body* body = dict;
  if (dict_slot* slot = find_slot(body, key)) {
    if (!prepare_write(body)) return false;
    slot->value = value;
    return true;
  }
  return insert_new(dict, key, value);
}

// Turns a string key into a name.
bool normalise_key(const ps_object& given, ps_object& key) {
  key = given;
  if (key.is(PsType::null)) return raise_error(PsError::typecheck);
  if (!key.is(PsType::string)) return true;
  if (!readable(key)) return raise_error(PsError::invalidaccess);
  name_record* name = cache_name({reinterpret_cast<char*>(key.string), key.length});
  if (!name) return false;
  key = ps_name(name, given.executable());
  return true;
}

}  // namespace

bool dict_create(int capacity, ps_object& dict) {
  dict_body* body = new_body(static_cast<uint32_t>(capacity), vm->global);
  if (!body) return false;
  dict = ps_simple(ps_tag(PsType::dict, kUnlimited));
  dict.flags = vm->global ? ps_object::kGlobal : 0;
  dict.length = static_cast<uint16_t>(capacity);
  dict.dict = body;
  return true;
}

uint32_t dict_end(dict_body* body) {
  uint32_t end = body->capacity - body->free_end;
  while (end > 0 && !is_used(body->slots()[end - 1])) --end;
  body->free_end = static_cast<uint16_t>(std::min(body->capacity - end, 0xffffu));
  return end;
}

uint32_t dict_capacity(const ps_object& dict) {
  uint32_t capacity = 0;
  for (dict_body* body = dict.dict; body; body = extension_of(body)) capacity += body->capacity;
  return capacity;
}

bool dict_insert(const ps_object& dict, const ps_object& given, const ps_object& value) {
  ps_object key;
  if (!normalise_key(given, key)) return false;
  bool global = dict.dict->header.global();
  if (!may_hold(global, key) || !may_hold(global, value) || !writable(dict)) {
    return raise_error(PsError::invalidaccess);
  }
  return insert(dict.dict, key, value);
}

bool dict_insert_name(const ps_object& dict, const ps_object& name, const ps_object& value) {
  if (!may_hold(dict.dict->header.global(), value)) return raise_error(PsError::invalidaccess);
  return insert(dict.dict, name, value);
}

bool dict_insert_name(const ps_object& dict, int system_name, const ps_object& value) {
  return dict_insert_name(dict, sys_name(system_name), value);
}

ps_object* dict_lookup(const ps_object& dict, const ps_object& name) {
  const name_record* record = name.name;
  dict_body* body = dict.dict;
  if (record->cache_dict == body) return record->cache_value;
  if (!record->cache_value) return nullptr;
  dict_slot* slot = find_slot(body, name);
  return slot ? &slot->value : nullptr;
}

ps_object* dict_lookup(const ps_object& dict, int system_name) {
  return dict_lookup(dict, sys_name(system_name));
}

ps_object* dict_lookup(const ps_object& dict, std::string_view name) {
  name_record* known = lookup_name(name);
  return known ? dict_lookup(dict, ps_name(known)) : nullptr;
}

ps_object* dict_lookup_checked(const ps_object& dict, const ps_object& given) {
  if (!readable(dict)) {
    raise_error(PsError::invalidaccess);
    return nullptr;
  }
  ps_object key;
  if (!normalise_key(given, key)) return nullptr;
  if (key.is(PsType::name)) return dict_lookup(dict, key);
  dict_body* body = dict.dict;
  dict_slot* slot = find_slot(body, key);
  return slot ? &slot->value : nullptr;
}

ps_object* systemdict_lookup(const ps_object& name) {
  return dict_lookup(systemdict, name);
}
ps_object* userdict_lookup(const ps_object& name) {
  return dict_lookup(userdict, name);
}
ps_object* globaldict_lookup(const ps_object& name) {
  return dict_lookup(globaldict, name);
}

bool dict_remove(const ps_object& dict, const ps_object& given, bool check_access) {
  ps_object key;
  if (!normalise_key(given, key)) return false;
  if (check_access && !writable(dict)) return raise_error(PsError::invalidaccess);
  dict_body* body = dict.dict;
  dict_slot* slot = find_slot(body, key);
  if (!slot) return true;
  if (!prepare_write(body)) return false;
  --body->used;
  slot->key = ps_simple(0);
  slot->value = ps_null();
  if (key.is(PsType::name)) {
    key.name->cache_dict = nullptr;
    if (vm->save_level <= kServerLevel) {
      key.name->restore_dict = nullptr;
      key.name->restore_clears = false;
    }
  }
  return true;
}

bool dict_walk(const ps_object& dict, DictVisitor each, void* argument) {
  for (dict_body* body = dict.dict; body; body = extension_of(body)) {
    for (uint32_t i = body->capacity; i-- > 0;) {
      dict_slot& slot = body->slots()[i];
      if (is_used(slot) && !each(slot.key, slot.value, argument)) return false;
    }
  }
  return true;
}

bool dict_copy(const ps_object& from, const ps_object& to, DictFilter filter, void* argument) {
  if (!writable(to) || !readable(from)) return raise_error(PsError::invalidaccess);
  for (dict_body* body = from.dict; body; body = extension_of(body)) {
    for (uint32_t i = body->capacity; i-- > 0;) {
      const dict_slot& slot = body->slots()[i];
      if (!is_used(slot) || (filter && !filter(slot, argument))) continue;
      if (!dict_insert(to, slot.key, slot.value)) return false;
    }
  }
  return true;
}

bool dict_copy_version(const ps_object& from, const ps_object& to, DictFilter filter,
                       void* argument) {
  names_take_note = false;
  bool copied = dict_copy(from, to, filter, argument);
  names_take_note = true;
  return copied;
}

}  // namespace rip
