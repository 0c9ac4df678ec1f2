// Shapes that are as large and as thick as letters, word by word.
#include "plugins/trapper/trapping/outlined_text.h"

#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/rip_queries.h"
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

const VeLetters& see(VePrim& prim) {
  if (!prim.letters) prim.letters = letters_of(prim);
  return *prim.letters;
}

double gap_between(const GPS_box& a, const GPS_box& b) {
  const double x = std::max({a.x0 - b.x1, b.x0 - a.x1, 0.0}),
               y = std::max({a.y0 - b.y1, b.y0 - a.y1, 0.0});
  return std::hypot(x, y);
}

// The letter that a dot belongs to.
VePrim* nearest_letter(VePrim& dot, double reach) {
  const GPS_box own = veClipCPrim(dot);
  VePrim* nearest = nullptr;
  for (RipObjectsNear near(own.grown(reach)); VePrim* prim = near.next();) {
    if (prim == &dot || !veLookAlike(dot, *prim) || see(*prim).count == 0) continue;
    const double gap = gap_between(own, veClipCPrim(*prim));
    if (gap < reach) nearest = prim, reach = gap;
  }
  return nearest;
}

// The letters that stand close together, as in a word: where one is large, the others are its small
// ones. What stands above or below is farther off.
Vec<VePrim*> word_of(VePrim& letter) {
  constexpr double kClose = 0.35;  // of the smaller one
  constexpr size_t kLongest = 64;
  Vec<VePrim*> word = {&letter};
  for (size_t i = 0; i < word.size() && word.size() < kLongest; i++) {
    const GPS_box own = veClipCPrim(*word[i]);
    const double size = see(*word[i]).size;
    for (RipObjectsNear near(own.grown(kClose * size)); VePrim* prim = near.next();) {
      if (!veLookAlike(letter, *prim) || see(*prim).count == 0) continue;
      if (gap_between(own, veClipCPrim(*prim)) > kClose * std::min(size, see(*prim).size)) continue;
      if (std::ranges::count(word, prim) == 0) word.push_back(prim);
    }
  }
  return word;
}

// Signs alone, such as an arrow, aren't text.
bool has_company(VePrim& letter, double reach, double largest) {
  constexpr uint32_t kFewest = 3;
  uint32_t letters = 0;
  for (RipObjectsNear near(veClipCPrim(letter).grown(reach)); VePrim* prim = near.next();) {
    if (veLookAlike(letter, *prim) && see(*prim).size < largest) letters += see(*prim).count;
    if (letters >= kFewest) return true;
  }
  return false;
}

}  // namespace

bool veIsSmallOutlinedText(VePrim& prim) {
  constexpr double kTallest = 0.85;      // of the letters in a word, as a share of its font's size
  constexpr double kReadable = 1 / 8.0;  // of small text
  constexpr double kNear = 3;            // times its size
  const double small = ve().params.small_text_threshold * ve().point;
  if (prim.is_small_text) return *prim.is_small_text;
  prim.is_small_text = false;
  const VeLetters& own = see(prim);
  if (!(own.size > 0 && own.size < kTallest * small)) return false;
  if (own.count == 0 || own.size < kReadable * small) {
    VePrim* const letter = nearest_letter(prim, kNear * own.size);
    return *(prim.is_small_text = letter && veIsSmallOutlinedText(*letter));
  }
  const Vec<VePrim*> word = word_of(prim);
  const bool is_small =
      std::ranges::all_of(word,
                          [&](VePrim* letter) { return see(*letter).size < kTallest * small; }) &&
      has_company(prim, kNear * own.size, kTallest * small);
  for (VePrim* letter : word) letter->is_small_text = is_small;
  return is_small;
}

}  // namespace rip::plugin::trapper
