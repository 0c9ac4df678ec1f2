// Hostile Type 2 charstrings, which are their own subroutines and components as well.
#include "tests/fuzz/text_session.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  rip::fuzz_text(rip::as_text({data, size}), R"(
    /parts [ 1 1 4 { data exch data length mul 5 idiv data length 1 index sub getinterval } for ] def
    /F << /FontType 2 /FontMatrix [0.001 0 0 0.001 0 0] /Encoding StandardEncoding
          /WeightVector [0.5 0.5] /GSubrs parts /CharStrings << /A data /B parts 3 get >>
          /Private << /Subrs parts /BlueValues [-10 0 500 510] /lenBuildCharArray 40 >> >> definefont
    (A) draw
  )");
  return 0;
}
