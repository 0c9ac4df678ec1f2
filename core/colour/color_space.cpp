// Reading colour space objects.
#include "core/colour/color_space.h"

#include <cstring>

#include "core/devices/files/file_record.h"
#include "core/interp/dict.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"

namespace rip {
namespace {

struct Family {
  int16_t name;
  SpaceKind kind;
  bool bare;     // may be written as its name alone
  int8_t least;  // elements of the array
  int8_t most;
  // 0 for a plain Pattern, and for DeviceN and ICCBased, which count_components asks for their
  // number.
  int8_t components;
};

constexpr Family kFamilies[] = {
    {sys::CIETableABC, SpaceKind::cie_table_abc, false, 3, 3, 3},
    {sys::CIETableABCD, SpaceKind::cie_table_abcd, false, 3, 3, 4},
    {sys::CIEBasedA, SpaceKind::cie_based_a, false, 2, 2, 1},
    {sys::CIEBasedABC, SpaceKind::cie_based_abc, false, 2, 2, 3},
    {sys::CIEBasedDEF, SpaceKind::cie_based_def, false, 2, 2, 3},
    {sys::CIEBasedDEFG, SpaceKind::cie_based_defg, false, 2, 2, 4},
    {sys::DeviceGray, SpaceKind::device_gray, true, 1, 1, 1},
    {sys::DeviceRGB, SpaceKind::device_rgb, true, 1, 1, 3},
    {sys::DeviceCMYK, SpaceKind::device_cmyk, true, 1, 1, 4},
    {sys::Pattern, SpaceKind::pattern, true, 1, 2, 0},
    {sys::Indexed, SpaceKind::indexed, false, 4, 4, 1},
    {sys::Separation, SpaceKind::separation, false, 4, 4, 1},
    {sys::DeviceN, SpaceKind::device_n, false, 4, 5, 0},
    {sys::Lab, SpaceKind::lab, false, 2, 2, 3},
    {sys::CalGray, SpaceKind::cal_gray, false, 2, 2, 1},
    {sys::CalRGB, SpaceKind::cal_rgb, false, 2, 2, 3},
    {sys::ICCBased, SpaceKind::icc_based, false, 2, 2, 0},
    {sys::TransparentGray, SpaceKind::transparent_gray, true, 1, 1, 1},
    {sys::TransparentCMYK, SpaceKind::transparent_cmyk, true, 1, 1, 4},
};

// An unknown name raises `undefined` here, so callers only pass the null on.
const Family* find_family(const ps_object& name) {
  for (const Family& family : kFamilies) {
    if (is_sys_name(name, family.name)) return &family;
  }
  raise_error(PsError::undefined);
  return nullptr;
}

// By the rules for the object itself, whatever the spaces in it are like.
const Family* family_of(const ps_object& space) {
  // /DeviceRGB and [/DeviceRGB] lead to the same family. Each test makes the next one possible:
  // the first element is read only after the array is known to have one.
  bool bare = space.is(PsType::name);
  if (!bare && !space.is_array()) return raise_error(PsError::typecheck), nullptr;
  if (!bare && space.length == 0) return raise_error(PsError::rangecheck), nullptr;
  const ps_object& name = bare ? space : space.array[0];
  if (!name.is(PsType::name)) return raise_error(PsError::typecheck), nullptr;
  const Family* family = find_family(name);
  if (family &&
      (bare ? !family->bare : space.length < family->least || space.length > family->most)) {
    return raise_error(PsError::rangecheck), nullptr;
  }
  return family;
}

// Spaces whose number of components is their own.
bool count_components(const Family& family, const ps_object& space, int& components) {
  // Expects a space that family_of has passed: its check of the length is what makes element 1
  // safe to read below.
  components = family.components;
  if (family.kind == SpaceKind::device_n) {
    if (!space.array[1].is_array()) return raise_error(PsError::typecheck);
    components = space.array[1].length;
    if (components == 0) return raise_error(PsError::rangecheck);
  } else if (family.kind == SpaceKind::icc_based) {
    if (!space.array[1].is(PsType::file)) return raise_error(PsError::typecheck);
    // The count for ICCBased comes from N in the stream's dictionary; the profile itself isn't
    // read here.
    ps_object dict = file_stream_dict(space.array[1]);
    const ps_object* count = dict.is(PsType::dict) ? dict_lookup(dict, sys::N) : nullptr;
    if (!count || !count->is(PsType::integer) || count->integer < 1) {
      return raise_error(PsError::rangecheck);
    }
    components = count->integer;
  }
  // Callers keep colours in arrays of kMostComponents floats, so a larger number must not get
  // through.
  return components <= kMostComponents || raise_error(PsError::limitcheck);
}

class Fingerprint {
 public:
  // Dictionaries that a procedure holds are its surroundings, not its contents.
  void add(const ps_object& object, int depth, bool in_procedure) {
    constexpr int kDeepest = 10;  // an array may hold itself
    // Beyond the depth or the budget an array or dictionary is no longer entered and counts by its
    // own bits alone.
    const bool opened = depth < kDeepest && !exhausted();
    if (object.is(PsType::dict) && opened && !in_procedure) return add_entries(object, depth);
    // Tag and length go in before the contents, so that objects of different type or length differ
    // even where their contents agree.
    add_word(uint64_t{object.tag} << 16 | object.length);
    if (object.is(PsType::string)) {
      // Long strings use up the budget as well: 6400 bytes cost as much as 100 elements.
      left_ -= object.length / 64;
      if (!exhausted()) add_bytes(object.string, object.length);
    } else if (object.is_array() && opened) {
      for (int i = 0; i < object.length && !exhausted(); ++i, --left_) {
        // Once inside a procedure, everything nested in it counts as such, even arrays that aren't
        // executable themselves.
        add(object.array[i], depth + 1, in_procedure || object.executable());
      }
    } else {
      add_word(object.bits);
      // The same procedure computes something else when a name in it is redefined, so the present
      // value of the name goes in too.
      if (object.is(PsType::name) && object.executable()) add_meaning(object);
    }
  }

  uint64_t finish() {
    static uint64_t unread;  // what hasn't been read to its end is like nothing else
    // The same object gets a new fingerprint at every call then, so it never passes for unchanged.
    if (exhausted()) add_word(++unread);
    return value_;
  }

 private:
  bool exhausted() const { return left_ <= 0; }

  // In whatever order they come.
  void add_entries(const ps_object& dict, int depth) {
    // Each entry is hashed by itself from the same start and the results are added up, since a sum
    // doesn't depend on the order. What was hashed before the dictionary is put back afterwards
    // and the sum mixed into it.
    const uint64_t before = value_;
    uint64_t sum = 0;
    dict_each(dict, [&](const ps_object& key, const ps_object& value) {
      value_ = 1;
      add_word(key.bits);
      add(value, depth + 1, false);
      sum += value_;
      return --left_ > 0;
    });
    value_ = before;
    add_word(sum);
  }
  void add_meaning(const ps_object& name) {
    // Looked up in the dictionary stack as it is now. A name without a value adds nothing more
    // than itself.
    const ps_object* value = dict_stack_lookup(name);
    if (!value) return;
    add_word(uint64_t{value->tag} << 16 | value->length);
    add_word(value->bits);
  }
  void add_word(uint64_t word) {
    // The earlier value goes through the multiplication with each word, so the order of words
    // matters, unlike in add_entries.
    value_ = (value_ ^ word) * 0x9e3779b97f4a7c15u;
    value_ ^= value_ >> 32;
  }
  void add_bytes(const uint8_t* bytes, size_t count) {
    for (; count >= 8; bytes += 8, count -= 8) {
      uint64_t word;
      // Copied because the bytes needn't be aligned for a 64-bit read.
      std::memcpy(&word, bytes, 8);
      add_word(word);
    }
    // The rest goes in byte by byte: 20 bytes make two words of eight and four of one.
    for (; count > 0; --count) add_word(*bytes++);
  }

  uint64_t value_ = 1;
  int left_ = 1 << 20;  // elements, however often arrays hold each other
};

}  // namespace

bool color_space_lookup(const ps_object& space, SpaceKind& kind, int& components) {
  const Family* family = family_of(space);
  if (!family) return false;
  kind = family->kind;
  // `kind` stays pattern while `components` becomes that of the space below: [/Pattern
  // /DeviceCMYK] gives 4, /Pattern alone 0.
  if (kind != SpaceKind::pattern || !space.is_array() || space.length == 1) {
    return count_components(*family, space, components);
  }
  const Family* underlying = family_of(space.array[1]);
  if (!underlying) return false;
  // A pattern can't be painted in another pattern.
  if (underlying->kind == SpaceKind::pattern) return raise_error(PsError::typecheck);
  return count_components(*underlying, space.array[1], components);
}

std::string_view device_component_name(SpaceKind device, int component) {
  constexpr std::string_view kLight[] = {"Red", "Green", "Blue"};
  constexpr std::string_view kInks[] = {"Cyan", "Magenta", "Yellow", "Black"};
  if (device == SpaceKind::device_gray) return "Gray";
  // Any kind but gray and RGB is answered with inks. The component isn't checked: it must be below
  // 3 for RGB and below 4 for inks.
  return device == SpaceKind::device_rgb ? kLight[component] : kInks[component];
}

void limit_to_space(SpaceKind kind, float* values, int count) {
  bool transparent = space_is_transparent(kind);
  if (!transparent && !space_takes_tints(kind)) return;
  for (int i = 0; i < count; ++i) {
    // In transparent spaces -1 is a mark and not a tint, so it is kept; -0.5 still becomes 0.
    if (!(transparent && values[i] == -1)) values[i] = unit_value(values[i]);
  }
}

uint64_t contents_fingerprint(const ps_object& object) {
  Fingerprint fingerprint;
  fingerprint.add(object, 0, false);
  return fingerprint.finish();
}

ps_object color_space_object(SpaceKind kind) {
  // Read-only, and never in anybody's VM.
  static ps_object names[std::size(kFamilies)];
  const Family* family = kFamilies;
  while (family->kind != kind) ++family;
  // Each family has a slot of its own, so arrays handed out earlier for other kinds stay valid; a
  // repeated call writes the same name again.
  ps_object& name = names[family - kFamilies];
  name = sys_name(family->name);
  ps_object space = ps_simple(ps_tag(PsType::array, kReadOnly));
  space.flags = ps_object::kGlobal;
  space.length = 1;
  space.array = &name;
  return space;
}

}  // namespace rip
