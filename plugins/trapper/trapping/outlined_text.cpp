// Shapes that stand together in one colour and are as large and as thick as letters.
#include "plugins/trapper/trapping/outlined_text.h"

#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "plugins/trapper/trapping/open_edge.h"

namespace rip::plugin::trapper {
namespace {

// By its strokes. Squares and discs are thicker, rules and hatching thinner.
VeLetters letters_of(VePrim& prim) {
  constexpr double kThin = 0.03, kThick = 0.3;  // of a letter's size
  if (!prim.object || prim.has_object_width() || vePrimText(prim) || vePrimIsIndeterminate(prim)) {
    return {};
  }
  const PathRef path = VeGetPrimPath({&prim}).path;
  VeLetters letters;
  double around = 0;
  veForEachChain(path, [&](const PathRef& chain) {
    const GPS_box box = chain->box();
    letters.size = std::max({letters.size, box.width(), box.height()});
    letters.count++;
    around += veLength(chain);
  });
  const double stroke = 2 * std::abs(veSignedArea(path)) / around;
  if (!(stroke > kThin * letters.size && stroke < kThick * letters.size)) letters.count = 0;
  return letters;
}

}  // namespace

bool veIsSmallOutlinedText(VePrim& prim, VeVp& viewport) {
  constexpr int32_t kNear = 10;          // in the order of painting
  constexpr double kTallest = 0.85;      // of the letters in a word, as a share of its font's size
  constexpr double kReadable = 1 / 8.0;  // of small text
  constexpr uint32_t kFewest = 3;
  const double small = ve().params.small_text_threshold * ve().point;
  const auto see = [](VePrim& each) {
    if (!each.letters) each.letters = letters_of(each);
    return *each.letters;
  };
  const double own_size = see(prim).size;
  if (!(own_size > 0 && own_size < kTallest * small)) return false;
  const GPS_box around = veClipCPrim(prim).grown(kNear * small / 2);
  const int32_t own = VeGetPrimZorder(prim, viewport), count = int32_t(viewport.atoms.size());
  uint32_t letters = 0;
  for (int32_t i = std::max(own - kNear, 0); i <= own + kNear && i < count; i++) {
    VePrim& other = *viewport.atoms[size_t(i)];
    if (!veLookAlike(prim, other) || !veClipCPrim(other).meets(around)) continue;
    const VeLetters found = see(other);
    if (found.count > 0 && found.size >= kTallest * small) return false;
    if (found.size > kReadable * small) letters += found.count;
  }
  return letters >= kFewest;
}

}  // namespace rip::plugin::trapper
