// Reading a picture before its device learns of it.
//
// On a page that is a plate by the job's own word it may be gray. Programs save gray scans in
// colour, too, and only the samples tell that such a one is in the ink of its plate. It then goes
// on as a picture in gray. As long as the samples are gray, one component of them is held, and the
// rows of its mask if it has one; what has been read when a colour comes is given once more. A mask
// is held whole where its colour is a pattern, whose procedure may use up the mask's data.
#pragma once

#include <vector>

#include "core/geometry/sample_unpack.h"
#include "core/images/image_args.h"
#include "core/images/image_rows.h"

namespace rip {

// Where the gray of a colour in RGB or CMYK is.
struct GrayInColor {
  GrayInColor() = default;
  GrayInColor(SpaceKind space, int no_ink)
      : has_black(space == SpaceKind::device_cmyk),
        parts(has_black ? 4 : 3),
        own(has_black ? 3 : 0),
        no_ink(uint16_t(no_ink)) {}
  bool is_gray(const auto* color) const {
    return color[0] == color[1] && color[0] == color[2] && (!has_black || color[0] == no_ink);
  }

  bool has_black = false;
  size_t parts = 3, own = 0;
  uint16_t no_ink = 0;  // the sample of cyan, magenta and yellow
};

class SamplesAhead : RowSink {
 public:
  // Turns the record into that of a gray picture, if it is one. Once something has been read, later
  // calls are for the same picture. False after an error.
  [[nodiscard]] bool look(ps_stack& stack, image_args& args);
  // All rows, as image_rows_read has them. The record may have become another since they were read.
  [[nodiscard]] bool give(RowSink& image_sink, RowSink& mask_sink);

 private:
  class KeptMask : public RowSink {
   public:
    bool take(const uint8_t* row) override;
    size_t bytes = 0;  // of a row
    std::vector<PoolArray<uint8_t>> rows;
  };

  bool read(const image_args& args);
  bool take(const uint8_t* row) override;
  bool keep_gray(const uint8_t* row);
  void put_colors(const uint8_t* gray, uint8_t* row);
  void leave_colors(image_args& args) const;

  SampleLayout layout_;
  GrayInColor coding_;
  RowReader reader_;
  image_unpacker unpacker_;
  KeptMask mask_;
  std::vector<PoolArray<uint8_t>> grays_;
  PoolArray<uint8_t> colored_;  // the row that has ended the reading
  bool begun_ = false, gray_ = false;
};

}  // namespace rip
