// Hostile colour spaces, rendering dictionaries, calibrations and table files.
//
// The first byte chooses a sound object from the list below. The others change its parts, in steps
// of place, kind of change and value; for the last object they are its table file.
#include <cstdint>
#include <vector>

#include "core/colour/color_chain.h"
#include "core/graphics/gstate.h"
#include "core/interp/vm.h"
#include "tests/colour/managed.h"
#include "tests/interp/bare_interpreter.h"

namespace {

using namespace rip;

#define POINTS "/WhitePoint [.9 1 1.1] /BlackPoint [0 0 0] /RelativeWhitePoint [.8 .9 1] "
#define LMN "/RangeLMN [0 1 0 1 0 1] /MatrixLMN [1 0 0 0 1 0 0 0 1] "
// The first procedure guards exp, which fails for a negative base with a broken exponent. The
// second turns 0 to 1 into an index from 0 to 3, so 0.5 gives 1, and fails for an input outside
// its array.
#define CURVES \
  "[{dup 0 gt {2.2 exp} {pop 0} ifelse} {3 mul cvi [0 1 2 3] exch get} {[0 0 1 1] abcop}] "

// Pairs of a program that leaves one object on the stack and a program that puts it to use. The
// last pair is the one that reads the table file, and attempt() goes by that position, so new
// objects belong before it.
constexpr struct {
  const char *object, *use;
} kObjects[] = {
    {"[/CIEBasedA << " POINTS LMN "/RangeA [0 1] /DecodeA {2 {dup mul} repeat} >>]",
     "setcolorspace"},
    {"[/Indexed [/CIEBasedABC << " POINTS "/DecodeABC " CURVES ">>] 1 <001122334455>]",
     "setcolorspace"},
    {"[/CIEBasedDEF << " POINTS "/RangeHIJ [0 1 0 1 0 1] /Table [2 1 2 [<001122334455> "
     "<66778899aabb>]] /DecodeDEF " CURVES ">>]",
     "setcolorspace"},
    {"[/CIEBasedDEFG << " POINTS "/RangeHIJK [0 1 0 1 0 1 0 1] /Table [1 2 1 2 [[<001122334455> "
     "<66778899aabb>]]] >>]",
     "<< /DeviceCMYKOther 3 -1 roll >> setinterceptcolorspace true setoverprint 0.5 setgray"},
    {"[/DeviceN [/A /B] [/CalRGB << " POINTS "/Gamma [1 2 3] >>] {2 copy 1 index add 3 1 roll}]",
     "setcolorspace"},
    {"[/CIETableABC << /MatrixABC [1 0 0 0 1 0 0 0 1] /TransferInput [[0 1] [1] []] "
     "/TransferOutput "
     "[[0 99] [0 1] []] /RangeTable [0 1 0 1 0 1] >> [/Lab << " POINTS "/Range [0 1 0 1] >>]]",
     "setcolorspace"},
    {"<< /ColorRenderingType 1 " POINTS LMN "/EncodeLMN " CURVES "/MatrixPQR [1 0 0 0 1 0 0 0 1] "
     "/RangeABC [0 1 0 1 0 1] /TransformPQR [{4 index 3 get div} {} {exch pop}] "
     "/RenderTable [2 1 2 [<0011223344556677> <8899aabbccddeeff>] 4 {} {{0 1} interpop} {} {}] >>",
     "setcolorrendering lab setcolorspace"},
    {"<< /CalibrationType 5 /Default << /CalibrationType 1 /DeviceCurve [[0 0 .5 .7 1 1] [0 1 1 "
     "0]] "
     ">> /Black << /CalibrationType 1 /ToneCurve [0 0 1 1] /NegativePrint true >> "
     "/WarningsCriteria "
     "<< /MissingCalibrationAbort false /ToneCurve << /Frequency [1 2] >> >> >>",
     "setcalibration"},
    {"[[0 0 1 1] [] [1 1 0 0] [[0 0 1 1] [0 0 .5 .5 1 1]]]", "setcalibration"},
    {"[/CIETableABCD << /TableSize [2 2 3 2] /Table table /ReusableStreamDecode filter "
     "/RangeTable [0 1 -1 1 0 0 9 1] >> /DeviceCMYK]",
     "setcolorspace"},
};

// bind turns the names into operators and aload spreads them out, so the array holds the operators
// themselves beside the odd numbers and objects.
constexpr char kOddValues[] =
    "[null true 1e38 -1e38 1e-37 -2147483648 65536 [] [[]] {} () <00> << >> /DeviceN /Pattern lab "
    "{pop dup exch roll copy index get length exec repeat if ifelse div exp cvi mod idiv sqrt "
    "interpop abcop [ ] lt and setgray currentgray save stop} bind aload pop]";

class Session : public ManagedTest {
 public:
  Session() {
    run("<< /PageSize [2 2] /ProcessColorModel /DeviceCMYK "
        "/InterleavingStyle 2 >> setpagedevice save pop save pop");
  }
  // The test base class leaves this pure, so it needs a body before a Session can be made outside
  // a test.
  void TestBody() override {}

  // One run between save and restore: builds the object, changes its parts, then installs it,
  // paints with it and converts colours directly. Errors in those last steps are expected; only a
  // failure to set up or to restore aborts.
  void attempt(size_t choice, std::span<const uint8_t> bytes) {
    run("/before save def");
    ps_object table;
    if (!make_string(reinterpret_cast<const char*>(bytes.data()), bytes.size(), table) ||
        !dict_insert_name(userdict, ps_name(cache_name("table")), table)) {
      abort();
    }
    run_and_keep(std::string(kObjects[choice].object) + " " + kOddValues);
    // The array of odd values is on top of the object, so it is taken off and the object stays as
    // the operand for its use.
    const ps_object odd = operand(0);
    pop_operands(1);
    if (choice + 1 < std::size(kObjects)) change(operand(0), odd, bytes);
    try_to(kObjects[choice].use);
    try_to("0 0 1 1 rectfill currentcmykcolor");
    convert_block(bytes);
    // restore takes back what the run has changed. It fails while newer composite objects are on
    // the operand stack, which is why try_to empties that each time.
    if (run("before restore") != "" || run("erasepage") != "") abort();
  }

 private:
  // What is left may hold itself, so nobody prints it.
  static void try_to(std::string_view program) {
    static_cast<void>(run_text(program));
    pop_operands(operand_count());
  }

  // Lists the address of each value inside the object, going down into dictionaries and arrays;
  // keys are not listed. It has to run before the first change, because an object that holds
  // itself would keep it going without end.
  static void collect(const ps_object& object, std::vector<ps_object*>& places) {
    auto add = [&](const ps_object&, ps_object& part) {
      places.push_back(&part);
      collect(part, places);
      return true;
    };
    if (object.is(PsType::dict)) dict_each(object, add);
    for (int i = 0; object.is_array() && i < object.length; ++i) add(object, object.array[i]);
  }

  static void change(const ps_object& object, const ps_object& odd,
                     std::span<const uint8_t> bytes) {
    std::vector<ps_object*> places;
    collect(object, places);
    // Bytes 4, 6 and 200 mean place 4 (modulo the number of places), kind 6 % 5 = 1 and value -56,
    // so that place becomes the real -3.5.
    for (; bytes.size() >= 3; bytes = bytes.subspan(3)) {
      ps_object& place = *places[bytes[0] % places.size()];
      const auto value = static_cast<int8_t>(bytes[2]);
      // This may be a container of the place it is put in, which is how an object comes to hold
      // itself.
      ps_object other = *places[bytes[2] % places.size()];
      other.set_executable(false);  // a procedure that held itself might run for ever, and rightly
      const ps_object changes[] = {ps_integer(value), ps_real(value / 16.0),
                                   odd.array[bytes[2] % odd.length], other};
      if (bytes[1] % 5 < 4) {
        place = changes[bytes[1] % 5];
      } else if (place.is_array() || place.is(PsType::string)) {
        // The remainder is at most the old length, so an array or string can shrink to nothing but
        // not reach past its end.
        place.length = static_cast<uint16_t>(bytes[2] % (place.length + 1));
      }
    }
  }

  // Nothing catches the errors of a conversion that no operator has asked for.
  void convert_block(std::span<const uint8_t> bytes) {
    // Static because the function below captures nothing, as a plain function pointer requires,
    // and still has to see the values.
    static std::vector<float> values;
    values.assign(3 * kMostComponents, 0.5f);
    // Bytes 0, 99 and 255 become -1, 0 and about 1.58, so inputs fall on both sides of the range 0
    // to 1. Values without a byte stay at 0.5.
    for (size_t i = 0; i < bytes.size() && i < values.size(); ++i) values[i] = bytes[i] / 99.f - 1;
    static operator_entry entry = {[] {
                                     uint16_t levels[3 * kMostComponents];
                                     return color_chain_invoke_block(*current_gstate, kFillColor,
                                                                     values.data(), levels, 3);
                                   },
                                   system_name(sys::image)};
    define_operator("convertblock", entry);
    try_to("convertblock");
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // Made once, as starting the interpreter for each input would be slow, and not destroyed at
  // exit.
  static Session& session = *new Session;
  // The first byte is the choice, so an empty input has nothing to try.
  if (size && size <= 2000) session.attempt(data[0] % std::size(kObjects), {data + 1, size - 1});
  return 0;
}
