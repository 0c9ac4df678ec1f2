// An image on the display list: all that it takes to paint it into any band.
#pragma once

#include "core/dl/member_list.h"
#include "core/images/image_expander.h"
#include "core/images/image_geometry.h"

namespace rip {

// How the columns of an upright image are handed to a page of run lines.
enum class SpanEncoding : uint8_t {
  long_widths = 0,   // some are empty, or longer than a short run
  short_widths = 1,  // each is one short run
  edges = 2,         // no widths: the geometry tells
};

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

  SpanEncoding span_encoding = SpanEncoding::edges;
  uint16_t span_count = 0;         // short runs that a row takes
  std::span<int32_t> span_widths;  // of the columns within the bounds, from the left

  // For recombination. The stamp of an image counts its plates, that of a mask is a checksum.
  dl_member_list on_page;  // the same image as a composite page has it, until there is none
  uint32_t stamp = 0;
  uint16_t white_value = 0;  // the level of the colour space's white
  edge_list* outline = nullptr;
};
static_assert(std::is_trivially_destructible_v<image_dl_record>);

// With all that it owns.
void image_dl_record_free(image_dl_record* record);

struct RunLineFormat {
  int32_t longest_run;  // of the short kind: 255, or 63 where levels take more than a byte
  bool zero_lengths;    // RunZeroLengths
  bool needs_edges;     // for a clip with a shape, or the colorants of a pixel side by side
};
// Sets the span encoding. limitcheck when a row would take more than 65535 runs, or VMerror.
[[nodiscard]] bool dl_prepare_image_runs(image_dl_record& record, const RunLineFormat& format);

// Whether every stored sample gives the level; `failed`, and no error, when an interrupt is waiting
// or the disk fails.
Flatness image_expander_samples_flat(const image_dl_record& record, const ExpanderChannel& channel,
                                     uint16_t level);
// The same for a colorant, by the tables where they tell. One that the image lacks is not flat.
Flatness image_colorant_flat(const image_dl_record& record, int32_t colorant, uint16_t level);

}  // namespace rip
