// Shapes that are as large and as thick as letters, line by line.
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
  constexpr double kTaller = 1.8;               // than any small letter a capital is
  constexpr int kFew = 3;
  if (!prim.object || prim.has_object_width() || vePrimText(prim) || vePrimIsIndeterminate(prim)) {
    return {};
  }
  const PathRef path = VeGetPrimPath({&prim}).path;
  VeLetters letters;
  double around = 0, next = 0;
  int shapes = 0;
  const double area = veSignedArea(path);
  veForEachChain(path, [&](const PathRef& chain) {
    const GPS_box box = chain->box();
    const double size = std::max(box.width(), box.height());
    const bool is_hole = veSignedArea(chain) * area < 0;
    shapes += !is_hole;
    if (!is_hole) next = std::max(next, std::min(size, letters.size));
    letters.size = std::max(letters.size, size);
    letters.count++;
    around += veLength(chain);
  });
  // Where an edge cuts some letters off, these are joined along it.
  if (shapes > kFew && letters.size > kTaller * next) letters.size = next;
  const double stroke = 2 * std::abs(area) / around;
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
    if (prim == &dot || see(*prim).count == 0) continue;
    const double gap = gap_between(own, veClipCPrim(*prim));
    if (gap < reach && veLookAlike(dot, *prim)) nearest = prim, reach = gap;
  }
  return nearest;
}

// The letters that stand close together, and the next words of their line: where one is large, the
// others are its small ones. What stands above or below is farther off.
Vec<VePrim*> line_of(VePrim& letter) {
  constexpr double kClose = 0.35, kNextWord = 1.6;  // of the smaller one
  constexpr size_t kMost = 64;
  Vec<VePrim*> line = {&letter};
  GPS_point way;
  const auto add_near = [&](VePrim& from, double reach, auto belongs) {
    const GPS_box own = veClipCPrim(from);
    const double size = see(from).size;
    for (RipObjectsNear near(own.grown(reach * size)); VePrim* prim = near.next();) {
      if (see(*prim).count == 0) continue;
      const GPS_box other = veClipCPrim(*prim);
      if (gap_between(own, other) > reach * std::min(size, see(*prim).size)) continue;
      if (!belongs(own, other) || std::ranges::count(line, prim) > 0) continue;
      if (!veLookAlike(letter, *prim)) continue;
      line.push_back(prim);
      const GPS_point off = other.centre() - own.centre();
      way = way + GPS_point{std::abs(off.x), std::abs(off.y)};
    }
  };
  const auto is_in_line = [&](const GPS_box& a, const GPS_box& b) {
    // Wide spacing leaves the first letter alone: then its neighbour tells.
    const GPS_point off = b.centre() - a.centre();
    const bool level = way == GPS_point() ? std::abs(off.x) > std::abs(off.y) : way.x > way.y;
    const double both = level ? std::min(a.y1, b.y1) - std::max(a.y0, b.y0)
                              : std::min(a.x1, b.x1) - std::max(a.x0, b.x0);
    const double least = level ? std::min(a.height(), b.height()) : std::min(a.width(), b.width());
    return 2 * both > least;
  };
  for (size_t close = 0, next = 0; next < line.size() && line.size() < kMost;) {
    if (close < line.size()) {
      add_near(*line[close++], kClose, [](auto&, auto&) { return true; });
    } else {
      add_near(*line[next++], kNextWord, is_in_line);
    }
  }
  return line;
}

}  // namespace

bool veIsSmallOutlinedText(VePrim& prim) {
  constexpr double kTallest = 0.85;      // of the letters in a word, as a share of its font's size
  constexpr double kReadable = 1 / 8.0;  // of small text
  constexpr double kNear = 3;            // times its size
  constexpr uint32_t kFewest = 3;
  const double small = ve().params.small_text_threshold * ve().point;
  if (prim.is_small_text) return *prim.is_small_text;
  prim.is_small_text = false;
  const VeLetters& own = see(prim);
  if (!(own.size > 0 && own.size < kTallest * small)) return false;
  if (own.count == 0 || own.size < kReadable * small) {
    VePrim* const letter = nearest_letter(prim, kNear * own.size);
    return *(prim.is_small_text = letter && veIsSmallOutlinedText(*letter));
  }
  const Vec<VePrim*> line = line_of(prim);
  // Signs alone, such as arrows or scattered leaves, aren't text, nor are rows of stars.
  constexpr size_t kRow = 6;
  const GPS_box first = veClipCPrim(prim);
  const bool are_equal = line.size() >= kRow && std::ranges::all_of(line, [&](VePrim* letter) {
                           const GPS_box box = veClipCPrim(*letter);
                           return std::abs(box.width() - first.width()) < 2 * rip_pixel() &&
                                  std::abs(box.height() - first.height()) < 2 * rip_pixel();
                         });
  uint32_t letters = 0;
  bool is_small = !are_equal;
  for (VePrim* letter : line) {
    letters += see(*letter).count;
    is_small = is_small && see(*letter).size < kTallest * small;
  }
  is_small = is_small && letters >= kFewest;
  for (VePrim* letter : line) letter->is_small_text = is_small;
  return is_small;
}

}  // namespace rip::plugin::trapper
