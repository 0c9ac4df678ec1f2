// Writes one image into a TIFF file: the header, the strips as their rows come, and at the end the
// directory. Where the output can't go back to the header, the directory comes first.
#pragma once

#include <limits>
#include <memory>
#include <optional>
#include <vector>

#include "plugins/tiffout/output_file.h"
#include "plugins/tiffout/row_form.h"
#include "plugins/tiffout/strip_coder.h"
#include "plugins/tiffout/strip_crew.h"
#include "plugins/tiffout/tiff_directory.h"

namespace rip::plugin::tiffout {

// How the rows of an image lie in its file.
struct TiffLayout {
  int32_t width;
  int bits_per_pixel;      // in one plane
  int planes = 1;          // more than 1: each colour is kept apart
  int rows_per_strip = 0;  // 0: all in one strip
  TiffCompression compression = TiffCompression::none;
  bool big_endian = false;
  bool reverse_bits = false;           // the first pixel in a byte's lowest bits
  uint32_t height = 0;                 // needed only for an output that can't seek
  RowForm form = RowForm::as_in_file;  // in which the rows come
  bool rows_are_lent = false;  // they stay as they are for as long as `rows_in_use` counts them

  size_t row_bytes() const { return (size_t(width) * size_t(bits_per_pixel) + 7) / 8; }
};

constexpr int64_t kLargestFile = std::numeric_limits<uint32_t>::max();  // offsets have 32 bits

class TiffWriter {
 public:
  // With a workshop, strips are compressed side by side; the file is the same.
  TiffWriter(const TiffLayout& layout, OutputFile& file, StripCrew::Workshop* workshop = nullptr);

  // An output that can't seek needs strips whose places are known beforehand: a height, and no
  // compression. All tags must then be set before the first row.
  bool possible() const;

  // Tags that say how the image lies in the file are set by the writer itself.
  TiffDirectory& tags() { return tags_; }

  // The first plane's row; those of the others follow, each `plane_stride` bytes after the last.
  void write_row(const uint8_t* row, size_t plane_stride = 0);
  // The same for all rows of a band, which a thread fetches; see StripCrew. Only when its answer is
  // true for the height of bands.
  bool takes_bands(size_t height) const;
  void write_band(size_t rows, size_t row_stride, StripCrew::Fetch fetch);
  uint32_t rows() const { return rows_; }
  // Of the last rows, how many are not coded yet.
  size_t rows_out() const { return crew_ ? crew_->rows_out() : 0; }
  // How many threads have still to read; the second waits for so few.
  size_t rows_in_use() const { return crew_ ? crew_->rows_in_use() : 0; }
  void give_back_rows(size_t most);
  // False once the file is larger than its 32-bit offsets reach.
  bool fits() const;

  // Writes the directory; false when it does not fit, or when one that came first has promised
  // other rows.
  bool finish();
  // Of a writer that has nothing more to do.
  void drop_threads() { crew_.reset(); }

 private:
  struct Plane {
    std::unique_ptr<StripCoder> coder;
    std::vector<uint8_t> coded;  // what is not in the file yet
    std::vector<uint32_t> strip_offsets, strip_sizes;
    bool in_strip = false;  // the last of them goes on
  };

  void code_row(const uint8_t* row, size_t plane_stride);
  void write_coded(Plane& plane, bool ends_strip);
  void write_bytes(Plane& plane, std::span<uint8_t> coded, bool ends_strip);
  void end_strip();
  void write_header(uint32_t directory);
  void write_directory_first();
  void add_layout_tags(const std::vector<Plane>& planes, uint32_t rows);

  TiffLayout layout_;
  OutputFile& file_;
  TiffDirectory tags_;
  std::vector<Plane> planes_;
  RowConverter converter_;
  std::optional<StripCrew> crew_;  // in place of that and of the planes' coders
  uint32_t rows_ = 0;
  int strip_rows_ = 0;  // in the strip that is being written
};

}  // namespace rip::plugin::tiffout
