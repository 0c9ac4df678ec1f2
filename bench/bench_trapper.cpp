// What the trapper's graph and its pairs cost. The time of the test host's callbacks is in the
// rows, but not the instructions of those that reckon or search.
// links: trapper_testing
#include <random>

#include "bench/bench.h"
#include "plugins/trapper/front/calls.h"
#include "plugins/trapper/graphics/graph/boolean.h"
#include "tests/trapper/support/graph_judge.h"
#include "tests/trapper/support/test_host.h"

namespace rip::plugin::trapper {
namespace {

// Measures path intersection against Clipper on the same shapes, then whole trapping runs over
// scenes of rectangles, discs and glyphs. Scenes are built in a TestHost, and host.trap() is the
// timed step. The scene hosts get kBinder, which swaps the listed callbacks for wrappers that
// switch Callgrind's counting off while the host works. Shapes are computed or drawn from fixed
// seeds, so a rerun sees the same input.
const Colour kTint = cmyk(0.6f, 0, 0, 0), kYellow = cmyk(0, 0, 1, 0), kRed = cmyk(0, 1, 1, 0);

Figure cog(GPS_point centre, double radius, int corners, int teeth) {
  Ring ring;
  for (int i = 0; i < corners; i++) {
    const double angle = 2 * kPi * i / corners;
    // The radius swings by 2 percent, `teeth` times around. With 5000 corners and 100 teeth, a
    // tooth has 50 corners.
    ring.push_back(centre + heading(angle) * (radius * (1 + 0.02 * std::sin(teeth * angle))));
  }
  return polygon(ring);
}

Figure scattered_cogs(int edges, unsigned seed) {
  std::mt19937 random(seed);
  // The side grows with the root of the edges, so the crowding stays the same at any size: one cog
  // to 1.8 square units.
  std::uniform_real_distribution<double> place(0, 0.3 * std::sqrt(edges));
  Figure all;
  for (int i = 0; i < edges / 20; i++)
    all = std::move(all) + cog({place(random), place(random)}, 0.4, 20, 5);
  return all;
}

void bench_intersection(const std::string& name, const Figure& a, const Figure& b) {
  const TestHost host;
  const PathRef first = a.path(), second = b.path();
  const size_t edges = a.elements.size() + b.elements.size();
  bench((name + ", an edge").c_str(), edges,
        [&] { GPS_intersect_paths(first, a.rule, second, b.rule); });
  // Converted outside the timed part, so the Clipper row holds no cost of conversion.
  const ClipperLib::Paths subject = to_clipper(a.rings()), clip = to_clipper(b.rings());
  bench((name + ", by Clipper").c_str(), edges, [&] {
    // A fresh Clipper each time, as AddPaths would add to the paths of the run before.
    ClipperLib::Clipper clipper;
    ClipperLib::Paths result;
    clipper.AddPaths(subject, ClipperLib::ptSubject, true);
    clipper.AddPaths(clip, ClipperLib::ptClip, true);
    clipper.Execute(ClipperLib::ctIntersection, result, ClipperLib::pftNonZero,
                    ClipperLib::pftNonZero);
  });
}

// Puts a wrapper into one slot of the table. The slot takes a plain function pointer, so the
// wrapped callback is kept in a static; kSlot as a template argument gives each slot its own. The
// answer is held in a variable, so the callback can't return void.
template <auto kSlot, typename Answer, typename... Arguments>
void leave_uncounted(trap_callback_table& table, Answer (*callback)(Arguments...)) {
  static Answer (*counted)(Arguments...);
  counted = callback;
  table.*kSlot = [](Arguments... arguments) {
    // This toggles rather than sets: collection has to be on at entry, and a wrapped callback that
    // called another wrapped one would switch it on again too early.
    CALLGRIND_TOGGLE_COLLECT;
    const Answer answer = counted(arguments...);
    CALLGRIND_TOGGLE_COLLECT;
    return answer;
  };
}

template <auto... kSlots>
bool bind_without(trapping_binding& binding) {
  static trap_callback_table table;
  // Copied anew from the host on each binding. The binding has to bring the host's own table: from
  // an already wrapped one, `counted` would be the wrapper itself and call itself without end.
  table = *binding.callbacks;
  (leave_uncounted<kSlots>(table, table.*kSlots), ...);
  binding.callbacks = &table;
  return bind_trapper(binding);
}

using Table = trap_callback_table;
constexpr auto kBinder =
    bind_without<&Table::trapcb_find_object, &Table::trapcb_color_density,
                 &Table::trapcb_tint_density, &Table::trapcb_color_is_white,
                 &Table::trapcb_color_is_black, &Table::trapcb_color_value,
                 &Table::trapcb_color_has_opaque, &Table::trapcb_color_lacks_opaque,
                 &Table::trapcb_color_knocks_out, &Table::trapcb_color_is_super_black,
                 &Table::trapcb_object_color, &Table::trapcb_glyph_bbox>;

void bench_pairs() {
  constexpr int kCount = 200;
  TestHost host(4000);
  host.binder = kBinder;
  // Each rectangle is moved by one unit, so all 200 overlap. The count of 20,100 is their 19,900
  // pairs and one more for each rectangle.
  for (int i = 0; i < kCount; i++)
    host.add(rectangle(i, i, 900 + i, 900 + i), cmyk(float(i + 1) / kCount, 0, 0, 0));
  bench("a pair that needs no trap, both ways", kCount * (kCount + 1) / 2, [&] { host.trap(); });
  // Only the first object stays, as the base of the next scene.
  host.objects.resize(1);
  for (int i = 0; i < kCount; i++) {
    // Couples stand 20 in a row, 200 units apart. The second square ends at 150 by 140, so no
    // couple touches the next.
    const Figure square = rectangle(0, 0, 100, 100).moved(i % 20 * 200, i / 20 * 200);
    host.add(square, kTint, SceneObject::kRectangle);
    host.add(square.moved(50, 40), kYellow, SceneObject::kRectangle);
  }
  bench("two rectangles with a trap", kCount, [&] { host.trap(); });
  host.objects.resize(1);
  // Radii shrink from 1900 to 1510 with the colours in turn. Counted are the 20 times 20 pairs of
  // unlike colours.
  for (int i = 0; i < 40; i++) host.add(circle(2000, 2000, 1900 - i * 10), i % 2 ? kTint : kYellow);
  bench("a pair in a stack of 40 discs", 20 * 20, [&] { host.trap(); });
}

void bench_text(const char* name, const Colour& ink) {
  constexpr int kGlyphs = 5000;
  TestHost host(24000, 2400);
  host.binder = kBinder;
  host.add(rectangle(0, 0, 24000, 24000), kYellow);
  host.add(cog({12000, 12000}, 11500, 10000, 200), kTint);
  std::vector<Figure> alphabet;
  for (char letter = 'a'; letter <= 'z'; letter++)
    alphabet.push_back(glyph_figure("NimbusRoman-Regular", letter, 400));
  for (int i = 0; i < kGlyphs; i++) {
    // A hundred glyphs a line: number 250 stands at (12000, 2800). Those near the corners lie
    // outside the cog, on the yellow alone.
    const GPS_point origin = {2000.0 + i % 100 * 200, 2000.0 + i / 100 * 400};
    // Equal letters share an index, so 5000 glyphs have only 26 outlines among them.
    host.add_glyph(alphabet[size_t(i % 26)], origin, ink).glyph_index = i % 26;
  }
  bench(name, kGlyphs, [&] { host.trap(); });
  bench_value("  the pool at its largest", double(host.peak_memory) / 1e6, "MB");
  bench_value("  strokes sent", double(host.marks().size()), "");
}

void bench_black_text() {
  constexpr int kGlyphs = 5000;
  TestHost host(24000, 2400);
  host.binder = kBinder;
  const Figure letter = glyph_figure("NimbusRoman-Regular", 'g', 400);
  // One outline under 60 different indices, and no coloured ground below it.
  for (int i = 0; i < kGlyphs; i++) {
    host.add_glyph(letter, {i % 100 * 200.0, i / 100 * 400.0}, cmyk(0, 0, 0, 1)).glyph_index =
        i % 60;
  }
  bench("a black glyph on paper, without a trap", kGlyphs, [&] { host.trap(); });
}

}  // namespace
}  // namespace rip::plugin::trapper

int main() {
  using namespace rip::plugin::trapper;
  for (const int edges : {10000, 100000}) {
    const std::string size = std::to_string(edges) + " edges in ";
    // A small offset and 97 teeth against 100 keep the two outlines from coinciding, so that they
    // cross many times.
    bench_intersection(size + "two outlines", cog({0, 0}, 50, edges / 2, 100),
                       cog({0.5, 0}, 50, edges / 2, 97));
    bench_intersection(size + "many shapes", scattered_cogs(edges / 2, 1),
                       scattered_cogs(edges / 2, 2));
  }
  bench_pairs();
  bench_text("a dark glyph on a shape of 10000 segments", kRed);
  bench_text("a light glyph there", kYellow);
  bench_text("a black glyph there", cmyk(0, 0, 0, 1));
  bench_black_text();
}
