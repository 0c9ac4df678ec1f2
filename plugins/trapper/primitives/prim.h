// Primitives, which are the objects of a page, and the display lists and groups that hold them.
#pragma once

#include <span>

#include "framework/plugin_records.h"
#include "plugins/trapper/base/host.h"
#include "plugins/trapper/graphics/upath.h"
#include "plugins/trapper/primitives/data/edit_path.h"
#include "plugins/trapper/primitives/zone.h"

namespace rip::plugin::trapper {

enum class VePrimKind { empty = 0, edit_path = 3, group = 4, gps_path = 6 };

struct VeDl {
  Vec<VePrim*> members;  // the bottom one first
  bool visible = true;
};

enum VeBoxKind { kSimpleBox, kZoneBox, kCroppedBox };

// In pixels, of a shape.
struct VeWidths {
  double narrow = HUGE_VAL;  // a good part of it is no wider
  double finest = 0;         // hardly any of it is narrower
  bool is_whole = true;      // no strip or tile of a picture
};

// Shapes in a fill that may be letters, and how large the largest of all its shapes is.
struct VeLetters {
  uint32_t count = 0;
  double size = 0;
};

// The highest of those within `reach` that have the colour of a primitive; -1 is none.
struct VeTopTwin {
  double reach;
  int32_t z_order;
};

struct VeCrossedEdge {
  const VePrim* image;  // that spreads there
  bool often;
};

// Its coordinates are those of the page: the user space in which it was made.
struct VePrim {
  VePrimKind kind = VePrimKind::empty;
  PathRef path;          // of a GPS path
  VeEditPath contours;   // of an edit path
  Vec<VePrim*> members;  // of a group
  bool closed = false;   // a closepath follows `path`
  FillRule rule = FillRule::nonzero;
  float stroke_width = 0;  // of the stroke that it came from

  bool renderable = false;
  bool filled = false;  // it came from a fill
  bool is_image = false;
  bool may_not_spread = false;
  bool takes_no_spread = false;
  bool trapping_candidate = false;
  bool auto_choke = false;
  std::optional<bool> real_choked;
  std::optional<GPS_strip> strip;    // around what may show of it
  Vec<const VePrim*> images_beside;  // some that are known not to spread into it
  std::optional<VeTopTwin> top_twin;
  std::optional<VeCrossedEdge> crossed_edge;
  std::optional<float> density_below;  // of the images that it lies on, or its own if it is one
  std::optional<double> thickness;     // of an image, in pixels
  std::optional<double> mean_width;    // of the parts of a shape; that of most is endless
  std::optional<double> fringe_width;  // of what shows of it round others
  std::optional<VeWidths> widths;      // of an image and its other pieces
  std::optional<bool> is_small_text;   // see veIsSmallOutlinedText
  std::optional<VeLetters> letters;    // for that
  std::optional<bool> goes_on_around;  // an image, with what lies beside it

  TrapObject object = 0;  // the program knows its colour and its box by this
  int32_t z_order = -1;
  VePrim* parent = nullptr;  // the group that holds it,
  VeDl* dl = nullptr;        // or else the list
  std::array<std::optional<GPS_box>, 3> boxes;
  Vec<Owned<VeZone>> zones;

  bool is_group() const { return kind == VePrimKind::group; }
  bool has_object_width() const { return stroke_width > 0; }
};

// A primitive as its primary zone shows it, or one glyph of a text.
struct VePart {
  VePrim* prim;
  int32_t glyph = kAllGlyphs;
};

VeDl& VeCreateDl();
// Fails unless VeCreateDl made it; the pointer is not followed before.
VeDl& veExistingDl(VeDl* dl);
// Null for none.
void VeSetActiveDl(VeDl* dl);

VePrim& veAllocPrim(VePrimKind kind);
// Of the current path; null when that has nothing to make one of.
VePrim* VeMakePrimFromGPSPath();
void veConvertPrimToEditPath(VePrim& prim);
// For a group, of its members.
void VeSetPrimWindingRule(VePrim& prim, FillRule rule);

// These take the primitive from where it is.
void veUnlinkPrim(VePrim& prim);
void VeAddPrimToDl(VePrim& prim, VeDl* dl);
void VeAddPrimToGroup(VePrim& prim, VePrim& group, bool at_end = true);
VePrim& VeCreateGroupPrim(VeDl* dl);
// Through all groups above it; null when it is in none.
VeDl* VeGetPrimDl(const VePrim& prim);

// Forgets its boxes and those of the groups above it, and tells its zones.
void ve_reset_bbox(VePrim& prim);

// Visits primitives in painting order, a group before its members; those are left out when `visit`
// answers false. Groups nest as deep as a page's clips, so this does not recurse.
template <typename Visit>
void veWalkPrims(std::span<VePrim* const> prims, Visit visit) {
  Vec<std::span<VePrim* const>> interrupted;
  while (!prims.empty() || !interrupted.empty()) {
    poll_host();
    if (prims.empty()) {
      prims = interrupted.back();
      interrupted.pop_back();
      continue;
    }
    VePrim& prim = *prims.front();
    prims = prims.subspan(1);
    if (visit(prim) && prim.is_group()) interrupted.push_back(std::exchange(prims, prim.members));
  }
}

// The primitive itself, or all in it that are not groups.
template <typename Each>
void EnumAtomicPrimsInGroup(VePrim& prim, Each each) {
  if (!prim.is_group()) return each(prim);
  veWalkPrims(prim.members, [&](VePrim& member) {
    if (!member.is_group()) each(member);
    return true;
  });
}

inline VeZone* veFindZone(const VePrim& prim, VeZoneId id) {
  for (const Owned<VeZone>& zone : prim.zones) {
    if (zone->zone_class.id == id) return zone.get();
  }
  return nullptr;
}

template <typename Zone>
Zone* veFindZone(const VePrim& prim) {
  return static_cast<Zone*>(veFindZone(prim, Zone::kId));
}

void veRemoveZones(VePrim& prim, VeZoneId id);

// Replaces those of its class, unless that allows several.
template <typename Zone>
Zone& veAddZone(VePrim& prim) {
  if (!veFindZoneClass(Zone::kId)->several) veRemoveZones(prim, Zone::kId);
  return static_cast<Zone&>(*prim.zones.emplace_back(make_owned<Zone>()));
}

template <typename Zone>
Zone& veFindOrAddZone(VePrim& prim) {
  Zone* zone = veFindZone<Zone>(prim);
  return zone ? *zone : veAddZone<Zone>(prim);
}

// kPlainPath for a fill, else its first content, else kNoZone.
VeZoneId VePrimZoneId(const VePrim& prim);

}  // namespace rip::plugin::trapper
