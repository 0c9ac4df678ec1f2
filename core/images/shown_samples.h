// Smoothing only those samples of a picture that its mask shows. What it hides is mostly black, and
// would leave a dark rim.
#pragma once

#include "core/images/image_rows.h"
#include "core/images/image_store.h"
#include "core/images/scaling_filters.h"
#include "core/render/images/image_cells.h"

namespace rip {

// Takes the rows of the mask before they reach their filters, and keeps them in the image's size.
class ShownSamples final : public RowSink {
 public:
  // Both parts of the image have no filters yet.
  explicit ShownSamples(const image_args& image);
  ~ShownSamples() { close(); }
  ShownSamples(const ShownSamples&) = delete;
  ShownSamples& operator=(const ShownSamples&) = delete;

  // Whether the image and its mask cover the same place, as they should.
  bool known() const { return known_; }
  // The page must stay until it is closed. False after VMerror.
  [[nodiscard]] bool open(RowSink& mask_sink);
  void close();

  bool take(const uint8_t* row) override;
  // Of the image: a byte for each sample, 0 where it is hidden. Null after an error.
  const uint8_t* next_row();

 private:
  void add(const uint8_t* row);
  bool keep();

  const SampleLayout image_, mask_;
  const bool polarity_;
  const bool known_;
  RowSink* sink_ = nullptr;
  image_store_plane* plane_ = nullptr;
  ImageSamples samples_{16};  // its share of blocks is enough for a row
  PoolArray<uint8_t> row_;    // the next to be kept
  size_t row_bytes_ = 0;
  int32_t taken_ = 0, kept_ = 0, given_ = 0;  // rows
};

// All answer null after VMerror.

// Gives hidden pixels the colour of a shown one that is up to two pixels away, and so all that an
// enlarged picture can show: its smoothed mask reaches into the first hidden pixel, and
// interpolation from there into the second.
image_filter_ptr spreading_filter_create(ShownSamples& shown, SampleSize size, int32_t components);

// A mean may have any number of hidden pixels in it. So between these two each pixel has one more
// component, its weight, and all of them are 0 where it is hidden. What comes out is divided by it.
image_filter_ptr weighing_filter_create(ShownSamples& shown, SampleSize size, int32_t components,
                                        int32_t bits);
image_filter_ptr unweighing_filter_create(SampleSize size, int32_t components, int32_t bits);

}  // namespace rip
