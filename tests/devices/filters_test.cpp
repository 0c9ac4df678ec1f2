// Filters: chains in both directions, their ends, and their operands.
#include "tests/devices/fixture.h"

namespace rip {
namespace {

class FiltersTest : public DevicesTest {};

// Whatever goes through an encoder and its decoder comes out as it was, and the file goes on behind
// the end mark.
TEST_F(FiltersTest, RoundTrips) {
  std::string data;
  uint32_t random = 1;
  for (int i = 0; i < 200'000; ++i) {
    random = random * 1664525 + 1013904223;
    data += static_cast<char>(i % 5000 < 2500 ? i / 7 : random >> 24);
  }
  folder_.write("data", data);
  const struct {
    const char* encode;
    const char* decode;
  } filters[] = {
      {"/ASCIIHexEncode filter", "/ASCIIHexDecode filter"},
      {"/ASCII85Encode filter", "/ASCII85Decode filter"},
      {"0 /RunLengthEncode filter", "/RunLengthDecode filter"},
      {"1000 /RunLengthEncode filter", "/RunLengthDecode filter"},
      {"/LZWEncode filter", "/LZWDecode filter"},
      {"<</EarlyChange 0 /LowBitFirst true>> /LZWEncode filter",
       "<</EarlyChange 0 /LowBitFirst true>> /LZWDecode filter"},
      {"<</Predictor 2 /Columns 13 /Colors 3 /BitsPerComponent 4>> /LZWEncode filter",
       "<</Predictor 2 /Columns 13 /Colors 3 /BitsPerComponent 4>> /LZWDecode filter"},
      {"/FlateEncode filter", "/FlateDecode filter"},
      {"<</Effort 0>> /FlateEncode filter", "/FlateDecode filter"},
      {"<</Predictor 14 /Columns 100 /Colors 4>> /FlateEncode filter",
       "<</Predictor 10 /Columns 100 /Colors 4>> /FlateDecode filter"},
      {"<</Predictor 2 /Columns 33 /BitsPerComponent 1>> /FlateEncode filter",
       "<</Predictor 2 /Columns 33 /BitsPerComponent 1>> /FlateDecode filter"},
      {"/ASCII85Encode filter <</CloseTarget true>> /FlateEncode filter",
       "/ASCII85Decode filter /FlateDecode filter"},
  };
  run("/copy {/to exch def /from exch def /s 777 string def"
      " {from s readstring exch to exch writestring not {exit} if} loop} def");
  for (const auto& filter : filters) {
    std::string encode = filter.encode;
    std::string decode = filter.decode;
    EXPECT_EQ(run("/t (coded) (w) file def (data) (r) file t " + encode +
                  " dup 3 1 roll copy closefile t (next) writestring t closefile"),
              "")
        << encode;
    EXPECT_EQ(run("/f (coded) (r) file def f " + decode +
                  " /t (back) (w) file def t copy t closefile f 9 string readstring"),
              "(next) false")
        << decode;
    EXPECT_TRUE(folder_.read("back") == data) << decode;
  }
}

TEST_F(FiltersTest, KnownData) {
  const struct {
    const char* program;
    const char* result;
  } cases[] = {
      {"(4a 4>B) /ASCIIHexDecode filter 9 string readstring", "(J@) false"},
      {"(41G) /ASCIIHexDecode filter dup read pop exch read", "ioerror: --read-- | 65 -77-"},
      {"(z~>) /ASCII85Decode filter 9 string readstring exch length", "false 4"},
      {"(!z~>) /ASCII85Decode filter read", "ioerror: --read-- | -77-"},
      {"(!~>) /ASCII85Decode filter read", "ioerror: --read-- | -77-"},
      {"(s8W-\"~>) /ASCII85Decode filter read", "ioerror: --read-- | -77-"},
      {"(87cURD]j7BEbo80~>) /ASCII85Decode filter 20 string readstring", "(Hello world!) false"},
      {"<FE 41 00 42 80 43> /RunLengthDecode filter 9 string readstring", "(AAAB) false"},
      {"<FE> /RunLengthDecode filter read", "ioerror: --read-- | -77-"},
      {"<800B6050220C0C8501> /LZWDecode filter 20 string readstring exch length", "false 10"},
      {"<800B> /LZWDecode filter read", "ioerror: --read-- | -77-"},
      {"() /FlateDecode filter read", "ioerror: --read-- | -77-"},
      {"(a%%EOFb%%EOFc) 0 (%%EOF) /SubFileDecode filter 20 string readstring", "(a) false"},
      {"(a%%EOFb%%EOFc) 1 (%%EOF) /SubFileDecode filter 20 string readstring", "(a%%EOF) false"},
      {"(a%%EOFb%%EOFc) 2 (%%EOF) /SubFileDecode filter 20 string readstring",
       "(a%%EOFb%%EOF) false"},
      {"(aababac) <</EODCount 0 /EODString (abac)>> /SubFileDecode filter 20 string readstring",
       "(aab) false"},
      {"(abcdef) 4 () /SubFileDecode filter 20 string readstring", "(abcd) false"},
  };
  for (const auto& test : cases) EXPECT_EQ(run(test.program), test.result) << test.program;
}

TEST_F(FiltersTest, StringsAndProceduresAsEnds) {
  EXPECT_EQ(run("/s 5 string def s /NullEncode filter dup (hello) writestring closefile s"),
            "(hello)");
  EXPECT_EQ(run("/s 5 string def s /NullEncode filter dup (hello!) writestring closefile"),
            "ioerror: --closefile-- | -109-");
  EXPECT_EQ(run("/n 0 def {/n n 1 add def n 3 gt {()} {(4142)} ifelse} /ASCIIHexDecode filter "
                "20 string readstring n"),
            "(ABABAB) false 4");
  EXPECT_EQ(run("/out 9 string def /n 0 def {exch out n 2 index putinterval length n add /n exch "
                "def pop 3 string} /ASCIIHexEncode filter dup (AB) writestring closefile out"),
            std::string("(4142>\0\0\0\0)", 11));
}

// Stops, errors and mischief inside a source procedure end the reading operator, not the program.
TEST_F(FiltersTest, ProceduresThatMisbehave) {
  EXPECT_EQ(run("{{1 0 div} /ASCIIHexDecode filter read} stopped clear 7"), "7");
  EXPECT_EQ(run("{{stop} /FlateDecode filter read} stopped {clear 8} if"), "8");
  EXPECT_EQ(run("{5} /ASCIIHexDecode filter read").substr(0, 9), "typecheck");
  EXPECT_EQ(run("/f {f closefile (41)} /ASCIIHexDecode filter def f read").substr(0, 7), "ioerror");
  EXPECT_EQ(run("/f {f read (41)} /ASCIIHexDecode filter def {f read} stopped clear 9"), "9");
}

TEST_F(FiltersTest, EndsAndUngetc) {
  EXPECT_EQ(run("/f (414243>) /ASCIIHexDecode filter def f read f read f read f status "
                "f ungetc f read f read"),
            "65 true 66 true 67 true false 67 true false");
  EXPECT_EQ(run("/f (41>) /ASCIIHexDecode filter def f ungetc f ungetc f read"), "65 true");
  // The closed filter is used again; the old object stays closed.
  EXPECT_EQ(run("f read /g (42>) /ASCIIHexDecode filter def f status g read"),
            "false false 66 true");
  // A filter still reads through one that has closed itself below it.
  EXPECT_EQ(run("/f (343134323433>) /ASCIIHexDecode filter /ASCIIHexDecode filter def f read "
                "10 {(41>) /ASCIIHexDecode filter} repeat 10 {read pop pop} repeat f read f read"),
            "65 true 66 true 67 true");
}

TEST_F(FiltersTest, Operands) {
  const struct {
    const char* program;
    const char* error;
  } cases[] = {
      {"/ASCIIHexDecode filter", "stackunderflow"},
      {"(a) /NoFilter filter", "undefined"},
      {"(a) 3 filter", "typecheck"},
      {"3 /ASCIIHexDecode filter", "typecheck"},
      {"(a) (%string) cvn filter", "undefined"},
      {"(x) (w) file /ASCIIHexDecode filter", "ioerror"},
      {"(a) readonly /ASCIIHexEncode filter", "invalidaccess"},
      {"(a) <</CloseSource 1>> /ASCIIHexDecode filter", "typecheck"},
      {"(a) <</Predictor 3>> /FlateDecode filter", "rangecheck"},
      {"(a) <</Predictor 12 /Colors 5>> /FlateDecode filter", "rangecheck"},
      {"(a) -1 (x) /SubFileDecode filter", "rangecheck"},
      {"(a) <<>> /SubFileDecode filter", "undefined"},
      {"(a) 70000 /RunLengthEncode filter", "rangecheck"},
      {"(a) 1000 {/ASCIIHexDecode filter} repeat", "limitcheck"},
  };
  for (const auto& test : cases) {
    std::string result = run(test.program);
    EXPECT_EQ(result.substr(0, result.find(':')), test.error) << test.program;
  }
}

}  // namespace
}  // namespace rip
