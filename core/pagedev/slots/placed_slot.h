// A slot at its place on the sheet, painted band by band. Its file is open, and its memory taken,
// only from its first row to its last, so a sheet may have any number of them.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "core/pagedev/slots/flat_request.h"
#include "core/pagedev/slots/turned_plane.h"

namespace rip {

// What the parts of one composition share.
struct flat_context {
  PageDescription page;  // that is being made
  RasterGeometry sheet;
  size_t tile_memory = size_t{64} << 20;  // what turned slots may still hold
  std::string error_string = "No Error";

  // Raises ioerror, unless an error is pending; always false.
  bool fail(std::string text);
};

// Some rows of one plane of the sheet.
struct SheetRows {
  RowBlock<uint32_t> rows;
  int32_t plane;
  int64_t top;
  int64_t count;
};

// A mounted device with a type, or null.
device_entry* raster_reader(const std::string& name);

class PlacedSlot {
 public:
  PlacedSlot(const slot_record& slot, int number, flat_context& flat)
      : slot_(slot), number_(number), flat_(flat) {}

  // Looks at the page, and finds its place and its planes'.
  [[nodiscard]] bool prepare();
  bool reaches(int64_t top, int64_t count) const;
  [[nodiscard]] bool paint(const SheetRows& band);
  // Until it is painted again.
  void strip_release();

 private:
  // Along one axis of the sheet.
  struct SheetAxis {
    int64_t origin = 0;
    axis_placement placed;
    bool backwards = false;  // the page's pixels come last first

    int64_t image_start() const { return origin + placed.gap_before; }
    int64_t end() const { return origin + placed.extent(); }
  };
  // A plane of the sheet, and the page's that goes into it.
  struct PlaneMapping {
    static constexpr int32_t kKnockedOut = -1;
    int32_t to;
    int32_t from;
  };

  bool open_source();
  bool suits_sheet();
  void slot_place();
  bool slot_map_colorants();
  bool is_turned() const;
  bool turn(int32_t plane);
  const uint32_t* image_row(int32_t plane, int64_t y);
  void clear(uint32_t* row, int64_t from, int64_t to) const;
  bool paint_plane(const SheetRows& band, int32_t plane);

  const slot_record& slot_;
  int number_;
  flat_context& flat_;
  RasterGeometry geometry_;
  PixelWindow window_ = {};  // what is shown of the page
  SheetAxis across_, down_;
  std::vector<PlaneMapping> channel_map_;
  std::unique_ptr<StoredRaster> source_;
  std::vector<std::unique_ptr<TurnedPlane>> turned_;  // by the page's planes
};

}  // namespace rip
