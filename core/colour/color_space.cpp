// Reading colour space objects.
#include "core/colour/color_space.h"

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

const Family* find_family(const ps_object& name) {
  for (const Family& family : kFamilies) {
    if (is_sys_name(name, family.name)) return &family;
  }
  raise_error(PsError::undefined);
  return nullptr;
}

}  // namespace

bool color_space_lookup(const ps_object& space, SpaceKind& kind, int& components) {
  bool bare = space.is(PsType::name);
  if (!bare && !space.is_array()) return raise_error(PsError::typecheck);
  if (!bare && space.length == 0) return raise_error(PsError::rangecheck);
  if (!bare && !space.array[0].is(PsType::name)) return raise_error(PsError::typecheck);
  const Family* family = find_family(bare ? space : space.array[0]);
  if (!family) return false;
  if (bare ? !family->bare : space.length < family->least || space.length > family->most) {
    return raise_error(PsError::rangecheck);
  }
  kind = family->kind;
  components = family->components;
  if (kind == SpaceKind::pattern && !bare && space.length == 2) {
    SpaceKind underlying;
    if (!color_space_lookup(space.array[1], underlying, components)) return false;
    return underlying != SpaceKind::pattern || raise_error(PsError::typecheck);
  }
  if (kind == SpaceKind::device_n) {
    if (!space.array[1].is_array()) return raise_error(PsError::typecheck);
    if (space.array[1].length == 0) return raise_error(PsError::rangecheck);
    components = space.array[1].length;
  }
  return true;
}

}  // namespace rip
