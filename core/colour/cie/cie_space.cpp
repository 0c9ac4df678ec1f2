// Finding the record of a CIE space, and the link that runs it.
#include "core/colour/cie/cie_space.h"

#include <algorithm>

namespace rip {
namespace {

// Finds the record of a CIE space and wraps it in a link that passes colours on to it.
// cie_space_get hands create() to parsed_record_get as the way to make an empty record of the
// right family. The link shares ownership of the space, so the space lives at least as long as the
// link does.
class CieLink : public color_link {
 public:
  CieLink(const Shared<cie_space>& space, SpaceKind kind)
      : color_link(kind, space->inputs, space->to, space->outputs), space(space) {}

  bool convert(const float* in, float* out, color_marks& marks) override {
    marks.unpainted = 0;
    return space->convert(in, out, 1);
  }
  bool convert_block(const float* in, float* out, int count) override {
    return space->convert(in, out, count);
  }
  Interval range(int component) const override {
    return {space->ranges[component].low, space->ranges[component].high};
  }

  const Shared<cie_space> space;
};

// Relies on the order of SpaceKind: tables first, then the CIE-based kinds, and whatever comes
// later is taken for a calibrated space. Call it only with kinds that space_is_cie accepts.
cie_space* create(SpaceKind kind) {
  if (kind <= SpaceKind::cie_table_abcd) return table_space_create(kind);
  if (kind <= SpaceKind::cie_based_defg) return cie_based_space_create(kind);
  return calibrated_space_create(kind);
}

}  // namespace

bool cie_space::is_like_device_space() const {
  // Each input must have exactly the range 0 to 1. With three inputs, one range of 0 to 100 brings
  // the count to 2, and the answer is false.
  return plain_ && std::ranges::count(input_ranges(), cie_range{0, 1}) == inputs;
}

Shared<cie_space> cie_space_get(const ps_object& space, SpaceKind kind) {
  Shared<parsed_record> record = parsed_record_get(space, [kind] { return create(kind); });
  return Shared<cie_space>(static_cast<cie_space*>(record.get()));
}

bool cie_space_check(const ps_object& space, SpaceKind kind) {
  // For a CIE kind, getting the record is the check, and the reference is dropped again. The test
  // before it keeps other kinds away from create().
  return !space_is_cie(kind) || cie_space_get(space, kind);
}

color_link_ptr cie_link_create(const Shared<cie_space>& space, SpaceKind kind) {
  return color_link_ptr(new CieLink(space, kind));
}

const Shared<cie_space>& cie_space_of(const color_link& link) {
  return static_cast<const CieLink&>(link).space;
}

}  // namespace rip
