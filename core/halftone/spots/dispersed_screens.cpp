// Blue noise, a grain at a time.
#include "core/halftone/spots/dispersed_screens.h"

#include <algorithm>
#include <array>

#include "core/graphics/gstate.h"
#include "core/halftone/blue_noise.h"
#include "core/halftone/halftone_table.h"
#include "core/separation/colorant_set.h"

namespace rip {
namespace {

bool is_for_six_inks(std::string_view name) {
  return name.size() == 6 && name.starts_with("Tds-") && name[5] == '6';
}

// Pixels a side; 0 for a name that is not ours.
int32_t grain_of(std::string_view name) {
  int32_t grain = 0;
  if (name.size() == 5 && name.starts_with("TDS-")) grain = name[4] - 'A' + 1;
  if (is_for_six_inks(name)) grain = name[4] - 'a' + 1;
  return grain >= 1 && grain <= 5 ? grain : 0;
}

// Always the same, so that a plate that is made again fits the others.
uint32_t order_of_spot(std::string_view colorant) {
  uint32_t hash = 2166136261;
  for (char c : colorant) hash = (hash ^ uint8_t(c)) * 16777619;
  return std::max(hash, kFirstSpotOrder);
}

}  // namespace

uint32_t dispersed_color_index(std::string_view name, std::string_view colorant) {
  const colorant_set& page = page_colorants(*current_gstate);
  const bool is_spot =
      !colorant.empty() && colorant != "Default" &&
      std::ranges::count(page.process, page_colorant(page, colorant)) == 0 &&
      std::ranges::count(std::to_array<std::string_view>({"Cyan", "Magenta", "Yellow", "Black"}),
                         colorant) == 0;
  // Beside magenta, green is an ink of its own and not its complement.
  if (is_for_six_inks(name) && colorant == "Green" && page_colorant(page, "Magenta") >= 0) return 5;
  return is_spot ? order_of_spot(colorant) : uint32_t(process_index_of(colorant));
}

bool is_own_dispersed_screen(const form_key& key) {
  int32_t grain = grain_of(key.name), side = key.cell.cx;
  return key.technique == Technique::tds && grain > 0 &&
         key.cell == screen_cell{side, 0, side, 0} && side % grain == 0 && side / grain >= 16 &&
         side / grain <= 256;
}

form_ptr dispersed_form(const form_key& key) {
  form_ptr form = halftone_form_create(key);
  if (!form) return nullptr;
  auto grain = uint32_t(grain_of(key.name)), side = uint32_t(key.cell.cx) / grain;
  size_t place = 0;
  for (uint32_t speck : blue_noise_order(int32_t(side), 1 + key.color_index, NoiseReach::smooth)) {
    for (uint32_t i = 0; i < grain * grain; ++i, ++place) {
      form->xs()[place] = static_cast<uint16_t>(speck % side * grain + i % grain);
      form->ys()[place] = static_cast<uint16_t>(speck / side * grain + i / grain);
    }
  }
  return form;
}

}  // namespace rip
