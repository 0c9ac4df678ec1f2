// Shading dictionaries with their mesh data. The first bytes choose the keys, the next are numbers
// for them, and the rest is the mesh.
#include <cstdlib>

#include "tests/patterns/fixture.h"

namespace {

using namespace rip;

// An input needs at least 8 + 12 = 20 bytes. The offsets in dictionary() rely on the twelve: the
// longest reach is four numbers from the eighth on, which ends exactly at the last.
constexpr size_t kChoices = 8, kNumbers = 12;

template <typename T>
T one_of(uint8_t byte, std::initializer_list<T> all) {
  return all.begin()[byte % all.size()];
}

// Mostly on the page, sometimes far from it or next to nothing.
std::string numbers(const uint8_t* bytes, size_t count) {
  std::string text = "[";
  for (uint8_t byte : std::span(bytes, count)) {
    // Bytes below 200 give 0 to 49.75 in quarters, against a page of 32 by 32, so 100 becomes 25.
    // The others pick an extreme by remainder: 200 % 7 is 4, which gives 1e5.
    text +=
        str(byte < 200 ? byte / 4.0 : one_of(byte, {-1e30, 1e30, 1e-30, -1e5, 1e5, -20., 1e10}));
  }
  return text + "]";
}

// Builds one dictionary text for all seven shading types. Keys that the chosen type has no use for
// are written as well, so the reader must also cope with those.
std::string dictionary(const uint8_t* choice) {
  const uint8_t* number = choice + kChoices;
  const int type = 1 + choice[0] % 7;
  // Types 1 to 3 cannot do without a function. For the mesh types the lowest bit decides, which is
  // why the colour space below is chosen from the bits above it.
  const bool function = type <= 3 || choice[1] & 1;
  const char* space =
      one_of(choice[1] >> 1, {"/DeviceGray", "[/Indexed /DeviceRGB 1 <102030ffeedd>]",
                              "[/Separation /Odd /DeviceGray { 900 mul sin abs }]"});
  // The bound runs from 0 to 1 inclusive, so at either end one of the two pieces has an empty
  // domain.
  const std::string pieces =
      "<< /FunctionType 3 /Domain [0 1] /Encode [0 1 1 0] /Functions [ramp ramp] "
      "/Bounds [" +
      str(choice[2] / 255.0) + "] >>";
  // Type 1 maps a point to a colour and thus needs a function of two inputs, while the others take
  // one.
  const char* plane =
      "<< /FunctionType 0 /Domain [0 9 0 9] /Range [0 1] /Size [2 2] /BitsPerSample 8 "
      "/DataSource <00ff8010> >>";
  // Coords, Matrix and Decode all start from the same number bytes, which keeps the input short
  // but ties their values together.
  return "<< /ShadingType" + str(type) + "/ColorSpace " + space +
         (function ? " /Function " + (type == 1 ? plane : pieces) : "") +
         " /DataSource data /Coords " + numbers(number, type == 2 ? 4 : 6) + "/Matrix " +
         numbers(number, 6) + "/Decode " + numbers(number, 6) +
         (choice[3] & 1 ? "/BBox " + numbers(number + 6, 4) : "") +
         (choice[3] & 2 ? "/Domain " + numbers(number + 8, type == 1 ? 4 : 2) : "") +
         (choice[3] & 4 ? "/Extend [true true] " : "") + (choice[3] & 8 ? "/AntiAlias true " : "") +
         "/Background [1] /VerticesPerRow" + str(choice[4] % 6) + "/BitsPerFlag" +
         str(one_of(choice[4], {8, 2, 4})) + "/BitsPerCoordinate" +
         str(one_of(choice[5], {8, 1, 2, 4, 12, 16, 24, 32})) + "/BitsPerComponent" +
         str(one_of(choice[6], {8, 1, 2, 4, 12, 16})) + ">> ";
}

class Session : public DrawingTest {
 public:
  void TestBody() override {}

  // Paints one shading within a save and restore, so that the next input finds the interpreter as
  // this one did.
  void paint(const uint8_t* keys, std::string_view mesh) {
    run_and_keep("save");
    // The mesh is pushed as an object and not written into the program, so that its bytes need no
    // escaping. It lies above the save object, hence data is defined before s.
    ps_object data;
    if (!make_string(mesh.data(), mesh.size(), data) || !push_operand(data)) abort();
    // The dictionary is already on the stack when the pattern's << puts a mark above it. The first
    // exch brings the mark below, the second puts /Shading before its value.
    const char* how = keys[7] & 4
                          ? "<< exch /Shading exch /PatternType 2 >> matrix makepattern setpattern "
                            "9 9 20 0 360 arc fill"
                          : "shfill";
    // An error in the shading is caught by stopped, and showpage follows either way. The clear
    // must precede the restore, which fails while newer composite objects are on the stack.
    run(std::string("/data exch def /s exch def << /PageSize [32 32] ") +
        one_of(keys[7] & 3, {kGray, kOneBit, kCmyk, kRgb}) + " >> setpagedevice { " +
        dictionary(keys) + how + " } stopped clear showpage s restore");
    kept_pages.clear();
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  constexpr size_t kKeys = kChoices + kNumbers;
  // The upper limit leaves at most 280 bytes of mesh, which keeps each run short.
  if (size < kKeys || size > 300) return 0;
  session.paint(data, {reinterpret_cast<const char*>(data + kKeys), size - kKeys});
  return 0;
}
