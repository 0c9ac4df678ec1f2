// Hostile indexed files under a font of FontType 5.
#include "core/fonts/type1/indexed_file.h"
#include "tests/fuzz/text_session.h"

// Uses the same bytes as the indexed file and as the text passed to fuzz_text, with a program that
// defines a font on that file and draws with it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  rip::text_folder().write("indexed", std::string(rip::as_text({data, size})));
  // Comes after the write, so that nothing kept from the last input's file is used.
  rip::indexed_files_purge(0);
  rip::fuzz_text(rip::as_text({data, size}), R"(
    /F << /FontType 5 /FontMatrix [0.001 0 0 0.001 0 0] /Encoding [/a /b /c]
          /CharStrings << /a 0 /b 1 /c 700 >> /Private << /lenIV -1 /Subrs 10 >>
          /FontFile (indexed) (r) file dup closefile /FontOffset 0 >> definefont
    [ <00> <01> <02> ] { 1 index exch draw } forall
  )");
  return 0;
}
