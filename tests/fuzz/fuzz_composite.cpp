// Hostile composite fonts: the data choose the FMapTypes, the ranges of a CMap, the layout and the
// glyph data of a CIDFont, and the text.
#include "tests/fuzz/text_session.h"

// The program takes its values from one source in the order it runs, so a change to an early byte
// can shift the meaning of all that follow. At the end of the data byte gives 0 and bytes a
// shorter string, so short inputs still go on building fonts.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // range makes two strings of the same length, 0 to 4 bytes. The repeat near the end wraps the
  // font up to three times, each new one taking the last as its first descendant, with an FMapType
  // from 2 to 8.
  rip::fuzz_text(rip::as_text({data, size}), R"(
    /source data 0 () /SubFileDecode filter def
    /byte { source read not { 0 } if } def
    /bytes { string source exch readstring pop } def
    /range { byte 5 mod dup bytes exch bytes } def
    /CIDInit /ProcSet findresource begin 8 dict begin begincmap
      2 begincodespacerange range range endcodespacerange
      3 begincidrange 3 { range byte 2 sub } repeat endcidrange
      1 beginnotdefrange range byte endnotdefrange
      1 usefont 2 beginbfrange range byte 6 mod bytes range [/a /b] endbfrange
    endcmap currentdict end end /cmap exch def
    /cids /C << /CIDFontType 0 /FontBBox [0 0 1 1] /CIDCount byte /CIDMapOffset byte 1 sub
                /FDBytes byte 3 mod /GDBytes byte 4 mod 1 add /GlyphData [byte bytes byte bytes]
                /FDArray [ 1 1 2 { << /FontType 3 -1 roll /FontMatrix [0.01 0 0 0.01 0 0] /Private
                  << /lenIV -1 /SubrMapOffset byte /SDBytes 1 /SubrCount 9 >> >> } for ]
             >> /CIDFont defineresource def
    /plain /P << /FontType 3 /FontMatrix matrix /Encoding StandardEncoding
                 /BuildChar { pop pop 1 0 setcharwidth } >> definefont def
    /T cmap [cids plain] composefont
    byte 4 mod {
      /below exch def
      /T << /FontType 0 /FMapType byte 7 mod 2 add /FontMatrix matrix /Encoding [0 1 0 1]
            /FDepVector [below plain] /SubsVector byte 6 mod bytes >> definefont
    } repeat
    200 bytes 2 copy draw exch setfont { pop pop ( ) dup 0 4 -1 roll put stringwidth } exch cshow
  )");
  return 0;
}
