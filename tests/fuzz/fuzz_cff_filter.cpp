// Hostile CFF files, converted, defined and drawn.
#include "tests/fuzz/text_session.h"

// A font that defines a CIDFont is drawn through an identity CMap, others are found by name.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  rip::fuzz_text(rip::as_text({data, size}), R"(
    data /DecodeType1C filter cvx exec
    /F /CIDFont resourcestatus
    { pop pop /T /Identity-H [/F] composefont <0000 0001 0002> } { /F findfont ( !AB) } ifelse draw
  )");
  return 0;
}
