// Managed colours: sRGB to an offset press, beside what Little CMS takes for the same profiles.
// links: lcms2
#include <lcms2.h>

#include <cstdlib>
#include <vector>

#include "bench/bench.h"
#include "core/colour/color_chain.h"
#include "core/graphics/gstate.h"
#include "tests/colour/managed.h"

namespace rip {
namespace {

// Times the same colour conversion by two routes. Little CMS converts floats directly; then it
// writes the two profiles out as PostScript colour spaces and a rendering dictionary, which a
// Session runs so that the colour chain can do the work. Further rows take the press space as
// input and paint an intercepted patch between save and restore. PostScript that reports anything
// ends the program.
constexpr int kBlocks = 40;

class Session : public ManagedTest {
 public:
  // The fixture is used here without a test runner, but needs a body before it can be
  // instantiated.
  void TestBody() override {}

  void define(const char* name, const std::string& text) {
    folder_.write(name, text);
    // For "srgb" this runs `/srgb (srgb) run def`, so the object that the file leaves on the stack
    // gets the file's name.
    must("/" + std::string(name) + " (" + name + ") run def");
  }
  void must(const std::string& program) {
    std::string said = run(program);
    if (said.empty()) return;
    fprintf(stderr, "bench_cie: %s\n", said.c_str());
    exit(1);
  }
};

template <typename Writer>
std::string written_by(Writer write) {
  // The first call, with no buffer, returns the size needed; the second fills the text.
  std::string text(write(nullptr, 0), ' ');
  write(text.data(), cmsUInt32Number(text.size()));
  return text;
}

// As a photograph has them.
std::vector<float> many_colors() {
  // Four values a colour are enough for CMYK; the sRGB rows use only the first three quarters.
  std::vector<float> values(4 * kColorBlock);
  for (float& value : values) value = float(rand() % 256) / 255;
  return values;
}

void blocks(const char* name, const std::vector<float>& values) {
  uint16_t levels[4 * kColorBlock];
  auto convert = [&] {
    if (!color_chain_invoke_block(*current_gstate, kFillColor, values.data(), levels,
                                  kColorBlock)) {
      exit(1);
    }
  };
  // One conversion before the timing keeps any work of the first use out of the figure, and fails
  // early.
  convert();
  bench(name, kBlocks * kColorBlock, [&] {
    for (int i = 0; i < kBlocks; ++i) convert();
  });
}

}  // namespace
}  // namespace rip

int main() {
  using namespace rip;
  cmsHPROFILE srgb = cmsOpenProfileFromFile("/usr/share/color/icc/sRGB.icc", "r");
  cmsHPROFILE press =
      cmsOpenProfileFromFile("/usr/share/scribus/profiles/ISOcoated_v2_300_bas.icc", "r");
  if (!srgb || !press) return 1;
  const std::vector<float> values = many_colors();

  cmsHTRANSFORM theirs = cmsCreateTransform(srgb, TYPE_RGB_FLT, press, TYPE_CMYK_FLT, 0, 0);
  bench("sRGB to a press, Little CMS on floats", kBlocks * kColorBlock, [&] {
    float inks[4 * kColorBlock];
    for (int i = 0; i < kBlocks; ++i) cmsDoTransform(theirs, values.data(), inks, kColorBlock);
  });

  Session session;
  for (auto [name, profile] : {std::pair("srgb", srgb), std::pair("press", press)}) {
    session.define(name, written_by([profile = profile](char* text, cmsUInt32Number size) {
                     return cmsGetPostScriptCSA(nullptr, profile, 0, 0, text, size);
                   }));
  }
  // The flag keeps Little CMS from defining the dictionary as a resource, so it stays on the stack
  // for `def`.
  session.define("topress", written_by([&](char* text, cmsUInt32Number size) {
                   return cmsGetPostScriptCRD(nullptr, press, 0, cmsFLAGS_NODEFAULTRESOURCEDEF,
                                              text, size);
                 }));
  session.must(
      "<< /ProcessColorModel /DeviceCMYK /InterleavingStyle 2 >> setpagedevice "
      "topress setcolorrendering srgb setcolorspace");
  blocks("sRGB to a press, in blocks", values);
  session.must("press setcolorspace");
  blocks("press to press, in blocks", values);
  session.must("<< /DeviceCMYKOther press >> setinterceptcolorspace");
  // The count matches the 100 rounds of the PostScript loop.
  bench("save, an intercepted patch, restore", 100,
        [&] { session.must("100 { save 0 1 0 0 setcmykcolor 0 0 9 9 rectfill restore } repeat"); });
}
