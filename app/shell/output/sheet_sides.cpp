// The sides of sheets.
#include "app/shell/output/sheet_sides.h"

#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "app/managers/output_devices.h"
#include "app/shell/output/band_sender.h"

namespace rip {
namespace {

// Numbers the sides of sheets so that a front and its back share a sheet. SideOfPage() first lets
// the pages noted by SkipSide() take their sides, then the page itself, each judged against
// `last`; BeginSheet() clears both.
struct PageOfJob {
  std::tuple<int32_t, int32_t, std::string> name = {};  // job, page and plate
  std::string device = {};
  int64_t kind = 0;
  int32_t side = 0;
};
PageOfJob last;
std::vector<BandRaster> skipped;  // pages since
int32_t sheets = 0;

// On the back of the last page's sheet, if that is for both.
void take_side(PageOfJob page) {
  const bool is_back =
      page.device == last.device && page.kind == last.kind && !is_back_side(last.side);
  // Fronts get even numbers and backs the next odd one: 2 and 3 are the first sheet, 4 and 5 the
  // second. A kind of 0 keeps side 0.
  if (page.kind != 0) page.side = is_back ? last.side + 1 : 2 * ++sheets;
  last = std::move(page);
}

}  // namespace

int32_t SideOfPage(const PageDescription& page) {
  PageDescription described = TrimmedPage(page);
  PageHeader& header = described.header;
  PageOfJob made = {{header.job_number, header.page_number, header.color_name},
                    page.device_name,
                    QueryPageSheet(described).kind};
  // A page painted again has the same job, page, plate, device and kind, and must not use up
  // another side.
  if (made.device == last.device && made.kind == last.kind && made.name == last.name)
    return last.side;
  for (const BandRaster& raster : std::exchange(skipped, {})) {
    header.image_width = raster.width;
    header.image_height = raster.height;
    header.data_width = raster.bytes_per_row * 8;
    take_side({{}, page.device_name, QueryPageSheet(described).kind});
  }
  take_side(std::move(made));
  return last.side;
}

void SkipSide(const BandRaster& raster) {
  skipped.push_back(raster);
}

void BeginSheet() {
  last = {};
  skipped.clear();
}

}  // namespace rip
