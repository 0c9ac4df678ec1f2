// Drawings with zones and parameters. Every four bytes are a step: the first says which, the others
// are its numbers. None may end in an error but for lack of memory.
#include <cstdlib>

#include "tests/trapping/fixture.h"

namespace {

using namespace rip;

// Mostly on the page, often on a grid, sometimes far from it.
std::string number(uint8_t byte) {
  constexpr double kOdd[] = {-1e30, 1e30, 1e-30, -1e5, 1e5, -20, 1e10, 50};
  // Below 160 the value runs from 0 to 31.8 in fifths, inside the 32 point page. From 160 to 247
  // it is a multiple of 4 up to 32. The last eight bytes pick from the table in order, 248 giving
  // -1e30 and 255 giving 50.
  return str(byte < 160 ? byte / 5.0 : byte < 248 ? byte % 9 * 4 : kOdd[byte % 8]);
}

// In these, A, B and C stand for the numbers.
constexpr std::string_view kSteps[] = {
    "A B moveto",
    "A B lineto",
    "B C lineto",
    "A B C A B C curveto",
    "A B C 4 div 0 360 arc",
    "fill",
    "eofill",
    "A 4 div setlinewidth stroke",
    "0 setlinewidth stroke",
    "[ A abs 1 add ] B setdash",
    "A B C C rectfill",
    "A B 9 C rectfill",
    "clip newpath",
    "eoclip newpath",
    "iclip newpath",
    "initclip",
    "/C load exec",
    "M",
    "Y",
    "K",
    "1 0 0 1 ink",
    "A 32 div B 32 div C 32 div 0 ink",
    "1 setgray",
    "currentoverprint not setoverprint",
    "currenttrapintent not settrapintent",
    "A rotate",
    "A B picture",
    "gsave A B translate C C scale 8 2 true [ 8 0 0 2 0 0 ] <5aa7> imagemask grestore",
    "<< /ShadingType 3 /ColorSpace /DeviceGray /Coords [ A B 1 B A C abs ] "
    "/Function << /FunctionType 2 /Domain [ 0 1 ] /N 1 >> >> shfill",
    "0 1 12 { dup 12 div setgray A add B 1 C rectfill } for",
    "{ ucache 0 0 20 20 setbbox 9 9 8 0 300 arc } ueofill",
    "settrapzone",
    "<< /TrapWidth A abs 8 div /BlackWidth B abs 8 div >> settrapparams",
    "<< /Enabled A B lt /TsnRTFTest A 1 lt >> settrapparams",
    "<< /ImageTrapPlacement [ /Spread /Choke /Center /Normal ] A abs 99 min cvi 4 mod get >> "
    "settrapparams",
    "<< /TrapColorScaling A abs 32 div 1 min /SlidingTrapLimit B abs 32 div >> settrapparams"};

std::string step(const uint8_t* bytes) {
  std::istringstream words{std::string(kSteps[bytes[0] % std::size(kSteps)])};
  std::string text = "{ ";
  for (std::string word; words >> word;) {
    const bool is_number = word == "A" || word == "B" || word == "C";
    // Only a word that is exactly A, B or C is replaced, by bytes[1], bytes[2] or bytes[3]; hence
    // the spaces around brackets in the steps, and "/C" stays a name.
    text += is_number ? number(bytes[1 + word[0] - 'A']) : word + " ";
  }
  // An error ends only its own step, and the clear gives the next one an empty operand stack.
  return text + "} stopped clear ";
}

class Session : public TrappingTest {
 public:
  // The last step needs min: for 5 3 the test is true, so the two change places and the pop leaves
  // 3.
  Session() { run("/min { 2 copy gt { exch } if pop } def"); }
  void TestBody() override {}

  void paint(std::span<const uint8_t> bytes) {
    run("/job save def << " + trapped() + " /PageSize [32 32] /HWResolution [" +
        str(72 << bytes[0] % 4) + str(72 << bytes[1] % 3) + "] >> setpagedevice << >> all");
    // A tail of fewer than four bytes is left out.
    for (size_t i = 2; i + 4 <= bytes.size(); i += 4) run(step(&bytes[i]));
    const std::string outcome = run("showpage");
    // Steps catch their own errors, so this looks at showpage alone.
    if (!outcome.empty() && !outcome.starts_with("VMerror")) abort();
    run("job restore");
    kept_pages.clear();
    said_.clear();
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  // paint() reads two bytes before the first step.
  if (size >= 2 && size <= 400) session.paint({data, size});
  return 0;
}
