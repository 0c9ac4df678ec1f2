// Sorting the colorants of a page into plates.
#include "core/pagedev/output/plates.h"

namespace rip {

PagePlates plates_of(const colorant_set& colorants) {
  PagePlates page = {
      colorants.interleaving, !colorants.contone(), colorants.model == ProcessModel::rgb, {}};
  for (const produced_colorant& colorant : colorants.produced) {
    bool own_plate = page.interleaving == Interleaving::none || page.plates.empty();
    if (own_plate) page.plates.push_back({static_cast<int32_t>(page.plates.size()), {}});
    page.plates.back().colorants.push_back(colorant);
  }
  return page;
}

}  // namespace rip
