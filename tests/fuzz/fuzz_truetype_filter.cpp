// Hostile TrueType files, converted, defined and drawn.
#include "tests/fuzz/text_session.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  rip::fuzz_text(rip::as_text({data, size}), R"(
    data << /FontName /F >> /DecodeTrueType filter cvx exec /F findfont (AB\236) draw
  )");
  return 0;
}
