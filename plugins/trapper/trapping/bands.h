// Where a colour shows only as a narrow band beside another, as contours do however they were
// drawn, traps from both sides would cover it.
#pragma once

#include "plugins/trapper/primitives/viewport.h"
#include "plugins/trapper/trapping/decision.h"

namespace rip::plugin::trapper {

const VeBand& veBandOf(VePrim& prim, VeVp& viewport);

// The parts of a trap's edge, by the width of its stroke there.
Map<double, PathRef> veDivideByBands(const VeSpreadInfo& info, const PathRef& edge,
                                     double line_width, VeVp& viewport);

// Over thin parts of a cut-out photograph, such as fringes, a darker ground would run from both
// sides. What opens there is as light as they are. Others, such as wires, have the traps of lines.
Map<double, PathRef> veDivideByThinParts(const VeSpreadInfo& info, const PathRef& edge,
                                         double line_width, VeVp& viewport);

// Tracing programs write a colour as one path, with all its specks and pinholes: whole traps would
// make dark spots of them.
Map<double, PathRef> veDivideByIslands(const VeSpreadInfo& info, const PathRef& edge,
                                       double line_width, VeVp& viewport);

// Ground that shows only in a narrow gap between two shapes, as maps have it, would become a line.
Map<double, PathRef> veDivideByGaps(const VeSpreadInfo& info, const PathRef& edge,
                                    double line_width, VeVp& viewport);

// What lettering leaves of its hard shadow keeps half of its colour, as a contour does.
Map<double, PathRef> veDivideByShadows(const VeSpreadInfo& info, const PathRef& edge,
                                       double line_width, VeVp& viewport);

// Of a drawing that came as a picture, lines and lettering are one area with what they touch, and a
// shadow has nothing below its letter. Thin parts have the traps that they have as shapes.
Map<double, PathRef> veDivideByStrips(const VeSpreadInfo& info, const PathRef& edge,
                                      double line_width, VeVp& viewport);

}  // namespace rip::plugin::trapper
