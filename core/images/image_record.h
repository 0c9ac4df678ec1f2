// An image on the display list: all that it takes to paint it into any band.
#pragma once

#include <optional>

#include "core/dl/member_list.h"
#include "core/images/image_expander.h"
#include "core/images/image_geometry.h"

namespace rip {

constexpr uint32_t kNotRecombined = INT32_MAX;

// Lies in the page's pool.
struct image_dl_record {
  image_geometry geometry;
  SampleWindow window;    // what the planes hold: the samples that the clip may show, and that came
  pixel_box bounds = {};  // around what it paints
  image_store store;
  image_expander expander;  // without channels for a mask
  bool polarity = false;    // a mask paints where its sample is 1
  bool one_to_one = false;  // each row of samples is a row of pixels, in the same order
  image_dl_record* mask = nullptr;

  // For recombination. The stamp of an image counts its plates, that of a mask is a checksum.
  dl_member_list on_page;  // the same image as a composite page has it, until there is none
  uint32_t stamp = 0;
  Flatness one_tint = Flatness::unknown;  // whether each plate has the same one all over
  edge_list* outline = nullptr;
};
static_assert(std::is_trivially_destructible_v<image_dl_record>);

// With all that it owns.
void image_dl_record_free(image_dl_record* record);

// Of the samples that can be seen: what the mask hides, and what is transparent, is no part of the
// page. `failed`, and no error, when an interrupt is waiting or the disk fails.

// Whether all of them give the colorant this level. One that the image lacks is not flat.
Flatness image_colorant_flat(const image_dl_record& record, int32_t colorant, uint16_t level);
// Whether a stencil paints any pixel at all.
bool stencil_paints(const image_dl_record& record);
// The level that all of them give, if there is one.
std::optional<uint16_t> image_expander_only_level(const image_dl_record& record,
                                                  const ExpanderChannel& channel);

}  // namespace rip
