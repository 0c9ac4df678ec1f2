// Hostile streams for the filter that turns rectangles into line work, read by an image. Each byte
// stands for a word, so that the search is not spent on the scanner.
#include <cstdlib>

#include "tests/pagedev/fixture.h"

namespace {

using namespace rip;

constexpr const char* kWords[] = {
    "B",
    "S",
    "R",
    "restore",
    "0",
    "1",
    "4",
    "-1",
    "-3",
    "130",
    "254",
    ".5",
    "1e30",
    "[",
    "]",
    "/dm",
    "def",
    "rectfill",
    "dm",
    "/v",
    "pop",
    "exch",
    "dup",
    "save",
    "clear",
    "stop",
    "{}",
    "showpage",
    "gsave",
    "grestore",
    "f closefile",
    "f read",
    "before //restore exec",
    "0 0 9 9 4",
    "9 -1 200 -2 4",
};

class Session : public PagesTest {
 public:
  Session() { run("<< /PageSize [40 24] >> setpagedevice /v 7 def"); }
  void TestBody() override {}

  void paint(const std::string& stream, bool extra) {
    kept_pages.clear();
    run("/before save def");
    run("/f (" + stream + ") /ZiredOZAZavEVID filter def {3 8 300 false " +
        (extra ? "0 true" : "false") +
        " << /ImageType 10 /Width 300 /Height 8 /BitsPerComponent 8 /Decode [0 1] "
        "/ImageMatrix [9 0 0 1 0 0] /DataSource f >> image} stopped clear");
    std::string outcome = run("showpage before restore");
    if (!outcome.empty()) fprintf(stderr, "%s\n", outcome.c_str()), abort();
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  if (size == 0 || size > 2000) return 0;
  std::string stream;
  for (size_t i = 1; i < size; ++i) (stream += kWords[data[i] % std::size(kWords)]) += ' ';
  session.paint(stream, data[0] & 1);
  return 0;
}
