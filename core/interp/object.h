// The PostScript object: what lies on the stacks and in every composite object.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace rip {

struct name_record;
struct operator_entry;
struct dict_body;
struct save_record;
struct file_record;
struct gstate_record;
struct font_record;
struct long_string;

enum class PsType : uint8_t {
  continuation = 0,  // internal: a loop on the execution stack
  integer = 1,
  real = 2,
  infinity = 3,  // a real outside the single-precision range
  operator_ = 4,
  boolean = 5,
  mark = 6,
  null = 7,
  font_id = 8,
  name = 9,
  save = 10,
  dict = 11,
  string = 12,
  file = 13,
  array = 14,
  packed_array = 15,
  gstate = 16,
  condition = 17,
  lock = 18,
  pdf_object = 19,
  long_string = 20,
};

enum PsAccess : uint8_t {
  kNoAccess = 0x00,
  kExecuteOnly = 0x20,
  kReadOnly = 0x40,
  kUnlimited = 0x60,
};

struct ps_object {
  static constexpr uint8_t kTypeMask = 0x1f;
  static constexpr uint8_t kAccessMask = 0x60;
  static constexpr uint8_t kExecutable = 0x80;
  static constexpr uint8_t kGlobal = 0x01;
  static constexpr uint8_t kLevelMask = 0xfe;

  uint8_t tag;      // type, access, executable
  uint8_t flags;    // global VM, and the save level at which this slot was last saved or made
  uint16_t length;  // elements, bytes, slots or generation, by type
  uint32_t spare;   // always 0
  union {
    int32_t integer;
    float real;
    uint64_t bits;  // the whole value; what simple keys are compared by
    name_record* name;
    operator_entry* op;
    save_record* save;
    dict_body* dict;
    uint8_t* string;
    file_record* file;
    ps_object* array;
    gstate_record* gstate;
    font_record* font;
    long_string* longstring;
    void* pointer;
  };

  PsType type() const { return static_cast<PsType>(tag & kTypeMask); }
  bool is(PsType wanted) const { return type() == wanted; }
  bool executable() const { return tag & kExecutable; }
  uint8_t access() const { return tag & kAccessMask; }
  bool global() const { return flags & kGlobal; }
  int level() const { return flags & kLevelMask; }  // even, 0 to 62

  bool is_array() const { return (tag & 0x1e) == 14; }           // or packed array
  bool is_number() const { return (tag & kTypeMask) - 1u < 3; }  // infinity counts
  bool is_composite() const { return type() >= PsType::save; }

  void set_executable(bool on) {
    tag = static_cast<uint8_t>(on ? tag | kExecutable : tag & ~kExecutable);
  }
  void set_access(uint8_t access) { tag = static_cast<uint8_t>((tag & ~kAccessMask) | access); }
  void set_level(int level) {
    flags = static_cast<uint8_t>((flags & kGlobal) | (level & kLevelMask));
  }
};
static_assert(sizeof(ps_object) == 16 && std::is_trivial_v<ps_object>);

// The bytes behind a string longer than an object's length field can say.
struct long_string {
  uint32_t length;
  uint8_t* bytes;
};

constexpr uint8_t ps_tag(PsType type, uint8_t access = 0, bool executable = false) {
  return static_cast<uint8_t>(static_cast<uint8_t>(type) | access | (executable ? 0x80 : 0));
}

inline ps_object ps_simple(uint8_t tag) {
  ps_object object;
  object.tag = tag;
  object.flags = 0;
  object.length = 0;
  object.spare = 0;
  object.bits = 0;
  return object;
}
inline ps_object ps_null() {
  return ps_simple(ps_tag(PsType::null));
}
inline ps_object ps_mark() {
  return ps_simple(ps_tag(PsType::mark));
}
inline ps_object ps_integer(int32_t value) {
  ps_object object = ps_simple(ps_tag(PsType::integer));
  object.integer = value;
  return object;
}
inline ps_object ps_boolean(bool value) {
  ps_object object = ps_simple(ps_tag(PsType::boolean));
  object.integer = value;
  return object;
}
// The real nearest to `value`: zero when it is too small, the infinity object when it is too large.
inline ps_object ps_real(double value) {
  constexpr double kLargest = 3.4028234663852886e+38;
  constexpr double kSmallest = 1.1754943508222875e-38;
  if (!(value < kLargest && value > -kLargest)) return ps_simple(ps_tag(PsType::infinity));
  ps_object object = ps_simple(ps_tag(PsType::real));
  object.real = value < kSmallest && value > -kSmallest ? 0.0f : static_cast<float>(value);
  return object;
}
inline ps_object ps_name(name_record* name, bool executable = false) {
  ps_object object = ps_simple(ps_tag(PsType::name, kUnlimited, executable));
  object.name = name;
  return object;
}

}  // namespace rip
