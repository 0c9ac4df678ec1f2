// Hostile tables, glyphs and instructions in a Type 42 font, with a seam among its strings.
#include "tests/fuzz/text_session.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  rip::fuzz_text(rip::as_text({data, size}), R"(
    /F << /FontType 42 /FontMatrix [1 0 0 1 0 0] /Encoding [/.notdef /a /b /c]
          /CharStrings << /.notdef 0 /a 1 /b 2 /c 3 >> /GlyphDirectory [data data]
          /sfnts [ data length 4 idiv 2 mul data 0 2 index getinterval
                   data 3 -1 roll data length 1 index sub getinterval ] >> definefont
    [ <00> <01> <02> <03> ] { 1 index exch draw } forall
  )");
  return 0;
}
