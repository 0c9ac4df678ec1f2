// Interned names: two name objects are equal exactly when they point to the same record.
#pragma once

#include <cstdint>
#include <string_view>

#include "core/interp/object.h"

namespace rip {

enum NameFlag : uint16_t {
  kNameLevel = 0x03,              // the language level that introduces the name
  kNameColorExtension = 0x08,     // of the Level 1 colour extension
  kNameShadowed = 0x10,           // has a substitute, see shadow.h
  kNameRedefinitionNoted = 0x40,  // setcmykcolor
  kNameForCalculator = 0x80,      // allowed in calculator functions
  kNameForRecombination = 0x100,  // spots
};

struct name_record {
  int16_t save_level;
  uint8_t length;          // at most 127
  uint8_t user_path_code;  // 0xff for names that are no user-path operator
  uint16_t flags;
  int16_t system_number;  // -1 for names made at run time
  uint32_t serial;        // in order of making; what names hash by, so that every start is alike
  const char* characters;
  name_record* next;  // in its hash chain

  // Where the name is defined. With a dictionary: only there, and `cache_value` is its value. With
  // a value alone: in several places, or unknown. With neither: nowhere.
  dict_body* cache_dict;
  ps_object* cache_value;
  name_record* next_cached;  // names whose cache was filled at the current save level
  dict_body* restore_dict;   // what cache_dict becomes at a restore to the job level or below
  bool restore_clears;       // ... or both cache fields become null

  std::string_view text() const { return {characters, length}; }
};

// Numbers of the system names.
namespace sys {
enum Number : int16_t {
#define NAME(identifier, text, flags) identifier,
#define GAP(number) gap_##number,
#include "core/interp/system_names.def"
  kCount
};
}  // namespace sys

constexpr int kNumberedNames = 478;
static_assert(sys::Separation == kNumberedNames - 1,
              "Binary object sequences give these names by number. New ones go to the end.");

extern name_record system_names[sys::kCount];

inline name_record* system_name(int number) {
  return &system_names[number];
}
inline ps_object sys_name(int number, bool executable = false) {
  return ps_name(&system_names[number], executable);
}
// True when the object is this system name, literal or executable.
inline bool is_sys_name(const ps_object& object, int number) {
  return object.is(PsType::name) && object.name == &system_names[number];
}

// Finds or makes the name; null with `limitcheck` or `VMerror` pending.
[[nodiscard]] name_record* cache_name(std::string_view text);
// Finds it or answers null.
[[nodiscard]] name_record* lookup_name(std::string_view text);

void name_table_init();
void system_names_register();
void purge_names(int level);

}  // namespace rip
