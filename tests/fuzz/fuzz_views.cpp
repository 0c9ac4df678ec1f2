// The views on page buffers whose headers lie, and the files of roam colours and languages. The
// data's first byte chooses a page; each three bytes after it put a byte somewhere into its front.
// The same data is also read as each of the two files.
#include <algorithm>

#include "app/shell/languages.h"
#include "app/shell/views/page_picture.h"
#include "app/shell/views/page_reduction.h"
#include "app/shell/views/roam_colours.h"
#include "framework/config/config_text.h"
#include "tests/desk/made_page.h"
#include "tests/platform/test_folder.h"

namespace {

using namespace rip;

void look_at(const TestFolder& folder, const std::string& name, bool reduces) {
  RoamPageSet pages(folder / "", 4096);
  if (pages.open({&name, 1}) != RoamError::none) return;
  const int width = std::min(pages.header().image_width, 300);
  const int height = std::min(pages.header().image_height, 100);
  std::vector<uint32_t> pixels(size_t(width * height));
  const FxRect corner = {pages.header().image_width - width, pages.header().image_height - height,
                         width, height};
  static_cast<void>(RoamContext(pages).RoamDraw({corner, pixels.data(), width}));
  if (!reduces) return;
  for (const int factor : {3, 8}) {
    PageReduction reduction(pages, factor);
    while (reduction.step() == PageReduction::State::going_on) continue;
  }
  look_at(folder, "a.RP0", false);
}

void read_as_settings(std::string_view text) {
  FwCfgNode root;
  FwCfgError cause;
  if (FwCfgParse(text, root, cause) != FwCfgResult::ok) return;
  std::vector<RoamColor> colours;
  std::vector<UiLanguage> languages;
  ReadConfigTree(root, kRoamColorTable, &colours);
  ReadConfigTree(root, kLanguageList, &languages);
  PageColorant red = {};
  red.srgb_equivalent[0] = 1;
  MatchingRoamColor(red, colours);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  read_as_settings({reinterpret_cast<const char*>(data), size});
  const int style = data[0] % 4 + 1;
  const MadePage page = {.depth = style == 2 || data[0] & 4 ? 8 : 1,
                         .style = style,
                         .channels = style == 1 ? 1 : 3,
                         .width = 70,
                         .height = 50};
  const TestFolder folder;
  page.write(folder / "", "a.PGB");
  std::string file = folder.read("a.PGB");
  for (size_t at = 1; at + 3 <= size; at += 3) {
    file[size_t(data[at] | data[at + 1] << 8) % file.size()] = char(data[at + 2]);
  }
  folder.write("a.PGB", file);
  look_at(folder, "a.PGB", true);
  return 0;
}
