// Puts the rows of an image into its record's store, in the form that is cheapest to keep.
//
// Where tables can give the levels, samples are kept as they came and the colour chain runs only
// for the tables. Otherwise every pixel is converted as it comes, and the store holds levels.
#pragma once

#include "core/colour/plate_mixture.h"
#include "core/geometry/sample_unpack.h"
#include "core/images/image_colors.h"
#include "core/images/image_record.h"
#include "core/images/image_rows.h"

namespace rip {

class SampleStoring final : public RowSink {
 public:
  // `separation`: the plate that the samples are for, or -1.
  SampleStoring(const image_args& args, int32_t separation)
      : args_(args), separation_(separation) {}

  // Makes the store for the record's window, and its expander. Until then rows are dropped. False
  // after an error.
  [[nodiscard]] bool start_mask(image_dl_record& record);
  [[nodiscard]] bool start_image(image_dl_record& record, image_color_converter& colors);
  // Before that: the record has only those samples of the grid that pixels show.
  void leave_out_hidden(const image_geometry& all) { all_ = &all; }

  bool take(const uint8_t* row) override;
  // `other` gets every row as well.
  void share_with(SampleStoring& other) { other_ = &other; }
  // Cuts the window to the rows that have come.
  void finish();

  int32_t rows() const { return rows_; }
  // Whether it needs the colour chain for the rows still to come.
  bool converts() const { return form_ == Form::levels; }

 private:
  enum class Form {
    as_read,  // a plane for each source
    pixels,   // as one source would have them
    planes,   // a plane for each component
    indexes,  // the components of a pixel as one small number
    levels,
  };

  bool choose_columns();
  int32_t source_row(int32_t row) const;
  Form choose_form() const;
  bool add_planes(int32_t count, int32_t bits, int32_t samples);
  bool build_tables();
  void place_channels();
  bool keep(const uint8_t* row);
  void unpack(const RowSources& sources);
  bool store_row(const RowSources& sources);
  bool convert_row();
  bool convert_runs();
  image_store_plane& plane(int32_t index) const {
    return *record_->store.planes[first_plane() + index];
  }
  int32_t first_plane() const {
    return args_.is_mask() ? 0 : std::max(separation_, 0) % kFirstPlateColorant;
  }

  const image_args& args_;
  const int32_t separation_;
  SampleStoring* other_ = nullptr;
  image_dl_record* record_ = nullptr;
  image_color_converter* colors_ = nullptr;
  Form form_ = Form::as_read;
  int32_t stored_bits_ = 0;
  int32_t rows_ = 0;  // that have come
  int32_t kept_ = 0;  // of these
  image_unpacker unpacker_;

  // With samples left out: the grid of all, and the source's part that has the window's columns.
  const image_geometry* all_ = nullptr;
  int32_t part_first_ = 0, part_columns_ = 0;
  PoolArray<int32_t> places_;  // of each column in that part
  image_unpacker part_;
  PoolArray<uint16_t> levels_;
  PoolArray<uint8_t> packed_;
};

}  // namespace rip
