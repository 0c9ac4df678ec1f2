// Rendering dictionaries for an offset press with 11 steps of each ink: making one, loading one.
// links: crdmaker_parts lcms2
#include <lcms2.h>
#include <sys/resource.h>

#include <cstdlib>

#include "bench/bench.h"
#include "tests/colour/managed.h"
#include "tests/crdmaker/made_device.h"

namespace rip::plugin::crdmaker {
namespace {

// Makes up the measurements of a press by sending test patches through its ICC profile, then times
// the rendering dictionaries generated from them. Making is timed for each grid point in three
// styles, loading on one dictionary that is written to a file beforehand.
constexpr const char* kPressProfile = "/usr/share/scribus/profiles/ISOcoated_v2_300_bas.icc";

struct Session : ManagedTest {
  void TestBody() override {}

  void keep(const std::string& dictionary) { folder_.write("kept", dictionary); }
  void load() {
    // The restore undoes setcolorrendering, so each load starts from the same state.
    if (!run("save (kept) run setcolorrendering restore").empty()) std::exit(1);
  }
};

calprofile press(int32_t points) {
  calprofile profile = MadeDevice{.steps = 11, .table = {points, points, points}}.profile();
  cmsHPROFILE inks = cmsOpenProfileFromFile(kPressProfile, "r"), xyz = cmsCreateXYZProfile();
  cmsHTRANSFORM print =
      cmsCreateTransform(inks, TYPE_CMYK_DBL, xyz, TYPE_XYZ_DBL, INTENT_ABSOLUTE_COLORIMETRIC, 0);
  for (size_t index = 0; index < profile.patches.size(); ++index) {
    double percent[4];
    // Little CMS takes CMYK doubles as percentages, so a value of 0.5 is passed as 50.
    for (size_t ink = 0; ink < 4; ++ink) percent[ink] = 100 * profile.color_values[4 * index + ink];
    cmsDoTransform(print, percent, profile.patches[index].xyz.data(), 1);
  }
  cmsDeleteTransform(print);
  cmsCloseProfile(inks);
  cmsCloseProfile(xyz);
  return profile;
}

void measure() {
  // The full size would take valgrind minutes; a point costs the same.
  constexpr int32_t kPoints = 13;
  const Measured small(press(kPoints));
  for (Style style : {kAbsolute, kPerceptual, kRelative}) {
    const Request request(small, style);
    const std::string name = std::string("a grid point, ") + render_style_at(style)->name;
    // One run makes 13 * 13 * 13 = 2197 points.
    bench(name.c_str(), kPoints * kPoints * kPoints, [&] { generated(request); });
  }
  const Measured full(press(33));
  Request request(full, kPerceptual);
  if (RUNNING_ON_VALGRIND) request.set("/KTableSize", 2);
  const std::string dictionary = generated(request);
  rusage usage;
  // On Linux ru_maxrss is the peak of the whole process in kilobytes, so it is read before the
  // session starts.
  getrusage(RUSAGE_SELF, &usage);
  bench_value("memory for 33 points an axis", double(usage.ru_maxrss) / 1024, "MB");

  Session session;
  session.keep(dictionary);
  bench("loading a kept dictionary", 1, [&] { session.load(); });
}

}  // namespace
}  // namespace rip::plugin::crdmaker

int main() {
  rip::plugin::crdmaker::measure();
}
