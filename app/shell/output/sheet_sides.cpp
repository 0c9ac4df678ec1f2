// The sides of sheets.
#include "app/shell/output/sheet_sides.h"

#include <string>
#include <tuple>

#include "app/managers/output_devices.h"
#include "app/shell/output/band_sender.h"

namespace rip {
namespace {

struct MadePage {
  std::tuple<int32_t, int32_t, std::string> name = {};  // job, page and plate
  std::string device = {};
  int64_t kind = 0;
  int32_t side = 0;
};
MadePage last;
int32_t skipped = 0;  // pages since
int32_t sheets = 0;

}  // namespace

int32_t SideOfPage(const PageDescription& page) {
  const PageHeader& header = page.header;
  MadePage made = {{header.job_number, header.page_number, header.color_name},
                   page.device_name,
                   QueryPageSheet(TrimmedPage(page)).kind};
  const bool is_like_last = made.device == last.device && made.kind == last.kind;
  if (is_like_last && made.name == last.name) return last.side;
  if (made.kind != 0) {
    const bool front_is_made = is_like_last && !is_back_side(last.side);
    const bool is_back = (skipped + front_is_made) % 2 != 0;
    if (!is_back || skipped != 0) ++sheets;
    made.side = 2 * sheets + is_back;
  }
  last = std::move(made);
  skipped = 0;
  return last.side;
}

void SkipSide() {
  ++skipped;
}

void BeginSheet() {
  last = {};
  skipped = 0;
}

}  // namespace rip
