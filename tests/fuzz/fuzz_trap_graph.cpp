// The trapper's graph on polygons that nearly coincide, with the judge by samples inside.
// links: trapper_testing
#include <cstdio>
#include <cstdlib>

#include "tests/trapper/support/graph_judge.h"
#include "tests/trapper/support/test_host.h"

namespace rip::plugin::trapper {
namespace {

// Three bytes a corner: its place on a lattice, how far it is off in which direction, and whether
// it begins a ring.
Figure figure_from(std::span<const uint8_t> bytes, double degrees, bool even_odd) {
  constexpr double kJitters[] = {0, 1e-12, 1e-7, 3e-6, 1e-5, 2e-5, 1e-4, 0.3};
  Rings rings(1);
  for (; bytes.size() >= 3; bytes = bytes.subspan(3)) {
    if (bytes[2] >= 224 && !rings.back().empty()) rings.emplace_back();
    const GPS_point on_lattice = {double(bytes[0] % 6), double(bytes[0] / 6 % 6)};
    rings.back().push_back(on_lattice + heading(bytes[1]) * kJitters[bytes[2] % 8]);
  }
  const Figure figure = polygons(rings).transformed(GPSrotatematrix(degrees));
  return even_odd ? figure.even_odd() : figure;
}

void judge(std::span<const uint8_t> bytes) {
  const TestHost host;
  const double degrees = bytes[0] < 128 ? 0 : bytes[0] * 1.7;
  const std::span<const uint8_t> corners = bytes.subspan(2);
  const size_t half = corners.size() / 6 * 3;
  const Figure a = figure_from(corners.first(half), degrees, bytes[1] & 1);
  const Figure b = figure_from(corners.subspan(half), degrees, bytes[1] & 2);
  const SetOperation operation = kSetOperations[bytes[1] / 4 % 3];
  const PathRef result = apply(operation, a, b);
  const std::string fault =
      result ? judge_by_samples(operation, a, b, figure_of(*result)) : "failed";
  if (fault.empty()) return;
  std::fprintf(stderr, "%s\n", fault.c_str());
  std::abort();
}

}  // namespace
}  // namespace rip::plugin::trapper

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size >= 8) rip::plugin::trapper::judge({data, std::min<size_t>(size, 200)});
  return 0;
}
