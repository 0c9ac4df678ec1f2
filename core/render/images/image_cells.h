// An image as the rows of the device see it: each a line of cells, where a cell is the pixels in
// which one sample shows. What is done once for a cell is the same at every angle and size.
#pragma once

#include "core/images/image_record.h"
#include "core/render/images/image_samples.h"

namespace rip {

class ImageCells {
 public:
  explicit ImageCells(ImageSamples& samples) : samples_(samples) {}

  void provide(size_t width);  // of the widest box
  // `box` lies within the record's bounds.
  void start(const image_dl_record& record, const pixel_box& box);
  // Moves to a row of the box, and answers the last one that shows the same.
  int32_t seek(int32_t y);

  int32_t count() const { return count_; }  // may be 0
  // The first pixel of each cell, and the one behind the last.
  const int32_t* edges() const { return first_edge_; }
  int32_t first() const { return first_edge_[0]; }
  int32_t last() const { return first_edge_[count_] - 1; }
  bool single_pixels() const { return last() - first() + 1 == count_; }
  int32_t cell_at(int32_t x) const;

  // One for each cell, as ImageSamples gives them.
  const uint8_t* pixels(int32_t plane);
  // The row of an image of one bit that is one to one, as words of the device row from the one that
  // holds first() on. Beside the cells they hold anything, and so do kSpareWords behind them.
  static constexpr size_t kSpareWords = 3;
  void bits(int32_t plane, bool inverted, uint32_t* words);

 private:
  void find_columns();
  void seek_rotated(int32_t y);
  void join_pixels(int32_t first, int32_t last);

  ImageSamples& samples_;
  const image_dl_record* record_ = nullptr;
  pixel_box box_ = {};
  int32_t count_ = 0;
  const int32_t* first_edge_ = nullptr;
  std::vector<int32_t> edges_;

  // Upright. Samples are counted within the window.
  struct Columns {
    ImageAxis axis;
    int32_t first_sample = 0, x1 = 0, x2 = -1;
    bool operator==(const Columns&) const = default;
  } found_;                      // what the cells have been worked out for
  std::vector<int32_t> across_;  // the sample of each along x; rotated: its column
  bool consecutive_ = false;
  int32_t down_ = 0;  // the sample along y

  // Rotated.
  SampleLine line_ = {};
  bool joined_ = false;  // cells are larger than a pixel
  std::vector<int32_t> rows_;
};

}  // namespace rip
