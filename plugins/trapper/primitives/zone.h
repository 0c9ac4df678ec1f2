// Zones: the attachments that give a primitive its content, its croppers and its caches.
#pragma once

#include <optional>

#include "plugins/trapper/graphics/geometry.h"

namespace rip::plugin::trapper {

struct VePrim;
struct VeVp;

enum VeZoneId : int32_t {
  kNoZone = 0,
  kPlainPath = 29000,  // no class: the primitive's own path
  kPathTextZone = 29002,
  kPrimaryZone = 29003,  // no class: whatever VePrimZoneId says
  kGradientZone = 29004,
  kRasterZone = 29005,
  kCachePathZone = 29006,
  kCropZone = 29008,
  kPostScriptZone = 29009,
  kViewMatrixZone = 29010,
  kContentViewMatrixZone = 29011,
  kVignetteZone = 29012,
  kRefZone = 29019,
};

struct VeZoneClass {
  VeZoneId id;
  const char* name;
  const char* tag;
  bool several;  // on one primitive
  bool renders;  // it is content
};

// Null for an id that names no class.
const VeZoneClass* veFindZoneClass(VeZoneId id);

// Where primitives are rendered to.
struct VeView {
  VeVp& viewport;
  GPS_matrix matrix;  // from the page to the current user space
};

constexpr int32_t kAllGlyphs = -1;

// Each kind has a constant kId.
class VeZone {
 public:
  explicit VeZone(VeZoneId id) : zone_class(*veFindZoneClass(id)) {}
  virtual ~VeZone() = default;

  virtual void render(VePrim&, const VeView&) {}
  // Appends the content's outline to the current path; usually that is the primitive's own.
  virtual void put_path(VePrim& prim, int32_t glyph);
  // Of what may reach beyond the primitive's own path.
  virtual std::optional<GPS_box> get_bounds(VePrim&) { return {}; }
  virtual void bounds_changed() {}

  const VeZoneClass& zone_class;
};

}  // namespace rip::plugin::trapper
