// How far a primitive reaches on the page. For one of the program's objects all three boxes are
// what the program says; a group without members has empty ones.
#pragma once

#include "plugins/trapper/primitives/prim.h"

namespace rip::plugin::trapper {

GPS_box veComputeBox(VePrim& prim, VeBoxKind kind);

inline GPS_box veGetBox(VePrim& prim, VeBoxKind kind) {
  return prim.boxes[kind] ? *prim.boxes[kind] : veComputeBox(prim, kind);
}

// Of its own path.
inline GPS_box VeGetPrimSimpleClip(VePrim& prim) {
  return veGetBox(prim, kSimpleBox);
}
// With its contents.
inline GPS_box veClipIPrim(VePrim& prim) {
  return veGetBox(prim, kZoneBox);
}
// And within its croppers and those of the groups above it.
inline GPS_box veClipCPrim(VePrim& prim) {
  return veGetBox(prim, kCroppedBox);
}

// Of the curves themselves, not of their control points.
GPS_box veGetPathBbox(const PathRef& path);

}  // namespace rip::plugin::trapper
