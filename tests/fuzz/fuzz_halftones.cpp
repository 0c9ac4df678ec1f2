// Halftone dictionaries with any keys and values. The data is read in pairs: a key, and its value
// or the beginning or end of a dictionary.
#include "tests/halftone/fixture.h"

namespace {

using namespace rip;

// Sets a made-up halftone dictionary, paints with it and reads the screens back, once for each
// input. The text comes from dictionary_of, which picks keys from this table and values from the
// next by the remainder of each byte, and Session::set wraps it in a program. Errors the
// dictionary raises are swallowed; what must work is the restore that follows, which also brings
// the session back for the next input.
constexpr const char* kKeys[] = {"HalftoneType",
                                 "Frequency",
                                 "Angle",
                                 "SpotFunction",
                                 "Width",
                                 "Height",
                                 "Thresholds",
                                 "Xsquare",
                                 "Ysquare",
                                 "Width2",
                                 "Height2",
                                 "Default",
                                 "Cyan",
                                 "Red",
                                 "Gold",
                                 "Black",
                                 "HalftoneName",
                                 "Halftone",
                                 "HalftoneColor",
                                 "TransferFunction",
                                 "DoubleScreens",
                                 "ScreenChanges",
                                 "Override",
                                 "ScreenExtraGrays",
                                 "ActualFrequency",
                                 "InheritAngle",
                                 "InheritFrequency",
                                 "Separations",
                                 "Positions",
                                 "Background",
                                 "DCS",
                                 "OverrideAngle",
                                 "DetectSeparation"};

// Apart from the two brackets, each entry must leave exactly one object, or the keys and values
// after it would change places. The last one does so too: dup keeps the file that closefile has
// closed.
constexpr const char* kValues[] = {"<<",
                                   ">>",
                                   "1",
                                   "2",
                                   "3",
                                   "5",
                                   "6",
                                   "10",
                                   "16",
                                   "199",
                                   "0",
                                   "-1",
                                   "45",
                                   "60.5",
                                   "1e30",
                                   "65536",
                                   "2147483647",
                                   "true",
                                   "false",
                                   "null",
                                   "/Round",
                                   "/HexChain",
                                   "/TCS",
                                   "/Default",
                                   "/Cyan",
                                   "/Five",
                                   "{mul}",
                                   "{pop 0 gt {one} {0} ifelse}",
                                   "{pop}",
                                   "{exch}",
                                   "{pop pop}",
                                   "{1 exch sub}",
                                   "[0 0 1 1]",
                                   "[[1 2 3]]",
                                   "(a)",
                                   "(abcd)",
                                   "(abcde)",
                                   "(0123456789abcdef0123456789>) /ASCIIHexDecode filter",
                                   "() /ASCIIHexDecode filter dup closefile"};

std::string dictionary_of(std::span<const uint8_t> data) {
  std::string text = "<<";
  int depth = 1;
  // An odd last byte is dropped. The bytes 11 0 0 2 give << /Default << /HalftoneType 1 >> >>: the
  // first pair opens a dictionary and takes depth to 2, and the loop at the end closes both.
  for (size_t i = 0; i + 1 < data.size(); i += 2) {
    std::string value = kValues[data[i + 1] % std::size(kValues)];
    // An end at depth 1 would close the outermost dictionary and leave the rest outside it.
    if (value == ">>" && depth == 1) continue;
    // An end takes no key, so the key byte of its pair is ignored.
    if (value != ">>") text += std::string(" /") + kKeys[data[i] % std::size(kKeys)];
    text += " " + value;
    depth += (value == "<<") - (value == ">>");
  }
  for (; depth > 0; --depth) text += " >>";
  return text;
}

class Session : public ScreensTest {
 public:
  Session() {
    use_device(64, 8, 200,
               "/ProcessColorModel /DeviceCMYK /Separations true /SeparationColorNames [/Gold]");
    // kValues refers to both of these: a procedure there calls one, and /Five names the halftone
    // put in switchscreens.
    run("/one 1 def $printerdict /switchscreens get /Five << /HalftoneType 5 /Default"
        "<< /HalftoneType 1 /Frequency 50 /Angle 0 /SpotFunction /Line >> >> put");
  }
  void TestBody() override {}

  void set(const std::string& dictionary) {
    // The dictionary stands in the place of setscreen's spot procedure, after a frequency and an
    // angle. The last clear empties the operand stack even after an error; composite objects made
    // since the save and still there would make restore fail.
    run("/level save def { 30 15 " + dictionary +
        " setscreen .1 .2 .3 .4 setcmykcolor clippath fill showpage currentcolorscreen"
        " { clear } 2 screenforall } stopped clear");
    if (run("level restore") != "") abort();
    kept_pages.clear();
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  // 200 bytes are at most 100 pairs.
  session.set(dictionary_of({data, std::min<size_t>(size, 200)}));
  return 0;
}
