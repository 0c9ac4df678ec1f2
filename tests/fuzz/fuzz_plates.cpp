// Plates of a job that is recombined: whatever they share, each keeps the pixels that it has alone.
// Every five bytes are a step: what it does, where, how large, which plates have it, and how each
// of them varies it. The first byte orders the plates.
#include <algorithm>
#include <cstdlib>

#include "tests/images/fixture.h"

namespace {

using namespace rip;

constexpr size_t kStep = 5;
constexpr const char* kNames[] = {"Cyan", "Magenta", "Yellow", "Black"};

// In terms of x, y, the size s, the trap d and the count n of a blend's steps.
constexpr const char* kSteps[] = {
    "x d sub y d sub s d 2 mul add dup rectfill",
    "x y s d add 0 360 arc fill",
    "s 4 div d add setlinewidth x y moveto s 9 rlineto stroke",
    "gsave x d 10 mul add y translate { ucache 0 0 9 9 setbbox 4.5 4.5 4 0 300 arc } ufill "
    "grestore",
    "gsave x y translate 5 5 scale 2 1 8 matrix n 2 mod 0 eq { <33cc> } { <ff00> } ifelse image "
    "grestore",
    "gsave x y translate 2 2 scale 8 1 true matrix n 2 mod 0 eq { <d2> } { <4b> } ifelse imagemask "
    "grestore",
    "0 1 n 1 sub { dup shade s mul n div x add y s n div 9 rectfill } for",
    "0 1 n 1 sub { dup shade n exch sub s mul n div x y 3 -1 roll 0 360 arc fill } for",
    "x y s 9 rectfill",
    "0 setsmoothness << /ShadingType 2 /ColorSpace /DeviceGray /Coords [x d 0 eq { 0 } { 8 } "
    "ifelse add 0 x 24 add 0] "
    "/Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [.8] /C1 [n 90 div .8 add] >> >> shfill",
    "x y s d add 0 360 arc clip newpath",
    "x d sub y s 2 mul dup rectclip",
    "initclip",
    "gsave",
    "grestore",
    "save x y 9 9 rectfill restore",
    "erasepage",
    "<< /PageSize [32 32.0] >> setpagedevice",
};

std::string marks_of(std::span<const uint8_t> steps, int plate) {
  std::string marks = "save gsave ";
  for (; steps.size() >= kStep; steps = steps.subspan(kStep)) {
    const int variant = steps[4] >> 2 * plate & 3;
    if (steps[3] >> plate & 1 && steps[3] >> 4 >> plate & 1) continue;
    marks += "/x" + str(steps[1] % 16 * 2) + "def /y" + str(steps[1] / 16 * 2) + "def /s" +
             str(steps[2] % 16 + 3) + "def /d" + str(variant == 3 ? .1 : 0) + "def /n" +
             str(6 + variant / 2 * (steps[2] >> 5)) + "def" +
             str((steps[2] / 16 + variant) % 6 / 5.0) + "setgray " +
             kSteps[steps[0] % std::size(kSteps)] + "\n";
  }
  return marks + "showpage restore ";
}

[[noreturn]] void fail(const std::string& job, const std::string& what) {
  std::fprintf(stderr, "%s\n%s\n", job.c_str(), what.c_str());
  abort();
}

class Session : public ImagesTest {
 public:
  Session() { run("/shade { 15 div setgray } def"); }
  void TestBody() override {}

  Bytes8 print(const std::string& device, const std::string& job) {
    kept_pages.clear();
    run_and_keep("save");  // the text of the job takes VM too
    const std::string outcome =
        run("/job exch def << /PageSize [32 32] /ValuesPerComponent 256 " + device +
            " >> setpagedevice " + job + " << /Preseparation null >> setpagedevice");
    run("job restore");
    if (outcome != "" || kept_pages.size() != 1)
      fail(job, outcome + str(double(kept_pages.size())) + "pages");
    return kept_pages[0].raster();
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  if (size < 1 || size > 1 + 40 * kStep) return 0;
  int order[] = {0, 1, 2, 3};
  for (int i = 0; i < data[0] % 24; ++i) std::ranges::next_permutation(order);
  std::string job;
  Bytes8 alone[4];
  for (int plate : order) {
    const std::string marks = marks_of({data + 1, size - 1}, plate);
    alone[plate] = session.print(kGray, marks);
    job += std::string("<< /Separation /") + kNames[plate] + " >> setsystemparams " + marks;
  }
  const Bytes8 joined = session.print(kCmyk + std::string(" /Preseparation << >>"), job);
  const int tolerance = job.find("shfill") == std::string::npos ? 0 : 2;
  for (size_t i = 0; i < joined.size(); ++i) {
    if (std::abs(joined[i] - alone[i % 4][i / 4]) > tolerance)
      fail(job, kNames[i % 4] + (" differs by" + str(joined[i] - alone[i % 4][i / 4]) + "at" +
                                 str(double(i / 4))));
  }
  return 0;
}
