// Hostile images. The first bytes make a dictionary of any type, the rest are its data; then the
// page is painted.
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "core/images/image_memory.h"
#include "core/interp/vm.h"
#include "tests/pagedev/fixture.h"
#include "tests/tools/places.h"

namespace {

using namespace rip;

// Writes a PostScript program from the first bytes and lets the image it describes read the
// others. Each part of the program is picked through Choices, and paint then copies what is left
// into the string named data, so the program must be built first. Errors in the image are allowed,
// but the page must still be shown, the save restored and all image memory given back.
class Choices {
 public:
  Choices(const uint8_t* data, size_t size) : rest_(data, size) {}

  std::string one_of(std::initializer_list<const char*> words) {
    // The spaces keep tokens apart, and the comparisons with " mask " and " 3 " in program rely on
    // them.
    return std::string(" ") + words.begin()[next() % words.size()] + " ";
  }
  size_t next() {
    // Without data every choice is the first in its list.
    size_t byte = rest_.empty() ? 0 : rest_[0];
    if (!rest_.empty()) rest_ = rest_.subspan(1);
    return byte;
  }
  std::span<const uint8_t> rest() const { return rest_; }

 private:
  std::span<const uint8_t> rest_;
};

std::string size(Choices& choose) {
  return choose.one_of({"1", "2", "3", "8", "9", "16", "33", "300", "0", "-1", "2147483647"});
}

std::string matrix(Choices& choose) {
  std::string text = "[";
  for (int i = 0; i < 6; ++i) {
    text +=
        choose.one_of({"0", "0", "0", "1", "1", "-1", ".3", "-2.5", "7", "-20", "1e30", "1e-30"});
  }
  return text + "]";
}

// `n` is the number of components.
std::string dictionary(Choices& choose, const std::string& type) {
  std::string text = "<< /ImageType" + type + "/Width" + size(choose);
  // One choice to a statement keeps the order of the bytes fixed, as the operands of + may be
  // evaluated in either order.
  text += "/Height" + size(choose);
  text += "/BitsPerComponent" + choose.one_of({"8", "8", "1", "1", "2", "4", "12"});
  text += "/ImageMatrix" + matrix(choose);
  // The count n is read when the program runs: with 3 components, 0 1 gives [0 1 0 1 0 1].
  text +=
      "/Decode [n {" + choose.one_of({"0 1", "1 0", "0 255", "-1 1", "1e30 -1e30"}) + "} repeat]";
  text += "/Interpolate" + choose.one_of({"false", "false", "true"});
  text += "/MaskColor [n {" + choose.one_of({"0", "1 200"}) + "} repeat]";
  return text +
         choose.one_of({"/DataSource file", "/DataSource {file 7 string readstring pop}",
                        "/MultipleDataSources true /DataSource [n {file} repeat]", ""}) +
         ">>";
}

std::string program(Choices& choose) {
  std::string text = "<< /PageSize [40 24]" +
                     choose.one_of({"", "/ValuesPerComponent 2",
                                    "/ProcessColorModel /DeviceRGB /InterleavingStyle 2",
                                    "/ProcessColorModel /DeviceCMYK /InterleavingStyle 2"}) +
                     ">> setpagedevice";
  text += choose.one_of({"", "matrix setmatrix", "true setoverprint 20 9 15 0 360 arc clip"});
  text += choose.one_of({"/DeviceGray", "/DeviceRGB", "/DeviceCMYK", "/TransparentCMYK",
                         "[/Indexed /DeviceRGB 1 (abcdef)]", "[/Indexed /TransparentGray 1 {neg}]",
                         "[/DeviceN [/A /B] /DeviceGray {mul}]"});
  // Straight after setcolorspace, currentcolor gives one number for each component, so n is 4 for
  // DeviceCMYK and 1 for an Indexed space.
  text += "setcolorspace /n [currentcolor] length def /file data 0 () /SubFileDecode filter def ";
  std::string type = choose.one_of({"1", "3", "4", "10", "11", "mask"});
  if (type == " mask ") return text + "/n 1 def " + dictionary(choose, " 1 ") + " imagemask";
  if (type != " 3 ") return text + dictionary(choose, type) + " image";
  text += "<< /ImageType 3 /InterleaveType" + choose.one_of({"1", "2", "3"});
  text += "/DataDict " + dictionary(choose, " 1 ");
  // The data dictionary is already made with the colour's n. Setting n to 1 here leaves nothing on
  // the stack, so the dictionary under construction is undisturbed and the mask gets one
  // component.
  return text + "/n 1 def /MaskDict " + dictionary(choose, " 1 ") + ">> image";
}

class Session : public PagesTest {
 public:
  Session() {
    std::stringstream procset;
    procset << std::ifstream(in_build("dv/ProcSet/ImageFiltering")).rdbuf();
    // Smoothing to millions of samples finds nothing that a few hundred don't.
    std::string text = procset.str();
    // If the number isn't in the text, replace throws std::out_of_range rather than going on with
    // the full limit.
    text.replace(text.find("33554432"), 8, "4096");
    run("/defineresource {pop userdict 3 1 roll put null} def /findresource {pop load} def " +
        text);
    if (!make_string(65535, data_)) abort();
  }
  void TestBody() override {}

  void paint(Choices choose) {
    std::string text = program(choose);
    ps_object data = data_;
    data.length = static_cast<uint16_t>(choose.rest().size());
    std::ranges::copy(choose.rest(), data.string);
    if (!dict_insert_name(userdict, ps_name(cache_name("data")), data)) abort();
    kept_pages.clear();
    run("/before save def");
    // An error may leave dictionaries open, which cleardictstack removes. The memory is looked at
    // only after the restore.
    if (!run("{" + text + "} stopped clear cleardictstack showpage").empty() ||
        !run("before restore").empty() || image_memory.usage.memory != 0) {
      abort();
    }
  }

 private:
  ps_object data_;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  if (size <= 65535) session.paint({data, size});
  return 0;
}
