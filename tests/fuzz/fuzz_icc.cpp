// Hostile ICC profiles. Whatever is made of one must be taken by those who read it: colour spaces
// and rendering dictionaries convert colours without an error, and calibration profiles are sound.
#include <cstdlib>

#include "calibration/icc/icc_import.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "framework/resource_paths.h"
#include "tests/calibration/data_folder.h"
#include "tests/colour/managed.h"
#include "tests/interp/bare_interpreter.h"
#include "tests/tools/places.h"

namespace {

using namespace rip;

// Imports the input as a profile and tries what it offers: colour spaces, calibration profiles and
// a rendering dictionary for each intent. A refusal by the importer passes, but once it reports
// ok, must_run has to run the result and paint with it in silence, and calprofile_read has to
// accept a calibration profile with either value of its flag. Results end up under one name,
// kMade, so each has to be tried before the next is made.
class Session : public ManagedTest {
 public:
  Session() {
    // This defineresource sets the space and leaves it as its result, so running the file also
    // selects it. The procedure try replaces each component of the current colour, whatever their
    // number: in a space of three, 0.3 becomes 0.3 0.3 0.3 setcolor.
    run("/=string 128 string def /statusdict << /filename /filename load >> def "
        "1183615869 internaldict begin /interpop /interpop load def /abcop /abcop load def end "
        "/defineresource { pop exch pop dup setcolorspace } def "
        "/try { [ 0 0.3 1 ] { /v exch def [ currentcolor ] { pop v } forall setcolor "
        "  0 0 1 1 rectfill } forall erasepage } def");
  }
  void TestBody() override {}

  void must_run(const std::string& after) {
    std::filesystem::copy_file(FindResourceFile(kMade), folder_ / "made",
                               std::filesystem::copy_options::overwrite_existing);
    const std::string said = run("/before save def (made) run " + after + " try");
    if (!said.empty()) {
      std::fprintf(stderr, "%s\n", said.c_str());
      abort();
    }
    run_and_keep("before");
    if (!restore_from_stack()) abort();
  }

  static constexpr const char* kMade = "Emulation/made";
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  static DeliveredFolder delivered(in_build("dv"));
  constexpr const char* kMade = Session::kMade;
  delivered.said.clear();
  IccImport import;
  if (icc_import_open(import, std::string(data, data + size)) != IccResult::ok) return 0;
  auto offers = [&](IccCapability kind) { return import->capabilities & kind; };
  for (IccCapability kind : {kIccColorSpace, kIccDeviceLink}) {
    if (offers(kind) && icc_import_colorspace(import, kind, kMade, import->name) == IccResult::ok)
      session.must_run("");
  }
  for (IccCapability kind : {kIccCalibration, kIccEmulation}) {
    const IccCalprofileOptions options = {kMade, "made", "DeviceCMYK/Profile/Press/Linear", true};
    if (offers(kIccCalibration) && icc_import_calprofile(import, kind, options) == IccResult::ok &&
        !(calprofile_read(kMade, true) && calprofile_read(kMade, false))) {
      abort();
    }
  }
  for (size_t intent = 0; intent < kIccIntents; ++intent) {
    const IccCapability kind = icc_intent_flag(intent);
    if (!offers(kind) || icc_import_crd(import, kind, kMade, true) != IccResult::ok) continue;
    // The dictionary is found under a name that depends on the intent, but must_run looks only
    // under kMade.
    std::filesystem::rename(FindResourceFile(*icc_crd_name(*import, intent, kMade)),
                            ResourceFileToWrite(kMade));
    // A CIE-based space makes the painting go through the rendering dictionary just set.
    session.must_run(
        "setcolorrendering [ /CIEBasedABC << /WhitePoint [ 0.95 1 1.09 ] >> ] setcolorspace");
  }
  return 0;
}
