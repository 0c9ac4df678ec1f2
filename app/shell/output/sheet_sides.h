// Which side of its sheet a page is for, on a printer that prints on both. That goes by the pages
// of its PostScript job as they are made, and is stored with each: a page that fails, waits or is
// printed by a later run can't change it, nor does the order in which sheets leave.
#pragma once

#include "core/pagedev/buffers/page_description.h"
#include "core/render/band_raster.h"

namespace rip {

// As PageHeader has it. The same for a page that is painted again.
int32_t SideOfPage(const PageDescription& page);

// For a page that its job leaves out: those behind it keep their sides.
void SkipSide(const BandRaster& raster);

// What is made from here on shares no sheet with the pages before.
void BeginSheet();

}  // namespace rip
