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
    const bool shares_sheet = is_like_last && !is_back_side(last.side);
    made.side = shares_sheet ? last.side + 1 : 2 * ++sheets;
  }
  last = std::move(made);
  return last.side;
}

void BeginSheet() {
  last = {};
}

}  // namespace rip
