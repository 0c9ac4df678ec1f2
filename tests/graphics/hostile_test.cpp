// Random programs with numbers that no drawing has. Each ends, in an error or not; the sanitizers
// find what else can go wrong.
#include <random>

#include "tests/graphics/fixture.h"

namespace rip {
namespace {

// Strings operator templates together at random, fills in ordinary and extreme numbers, and runs
// each program on an empty page. Results and errors are ignored, so the programs go through run
// and not through paint, which would fail the test on an error. The class builds on PaintTest so
// that whatever does get painted lands in page_.
class HostileTest : public PaintTest {};

TEST_F(HostileTest, EveryProgramEnds) {
  // N stands for a number, J for a style.
  const char* const operations[] = {"N N moveto ",
                                    "N N lineto ",
                                    "N N rlineto ",
                                    "N N N N N N curveto ",
                                    "N N N N N N rcurveto ",
                                    "closepath ",
                                    "N N N N N arc ",
                                    "N N N N N arcn ",
                                    "N N N N N arct ",
                                    "fill ",
                                    "eofill ",
                                    "stroke ",
                                    "clip ",
                                    "eoclip newpath ",
                                    "N N N N rectclip ",
                                    "N N N N rectfill ",
                                    "N N N N rectstroke ",
                                    "clippath ",
                                    "N setlinewidth J setlinejoin J setlinecap ",
                                    "[N N] N setdash ",
                                    "N N scale ",
                                    "N N translate ",
                                    "N rotate ",
                                    "[N N N N N N] concat ",
                                    "flattenpath ",
                                    "reversepath ",
                                    "pathbbox clear ",
                                    "N N infill pop ",
                                    "N N N N setbbox ",
                                    "initclip ",
                                    "N setflat "};
  const char* const numbers[] = {"0",     "1",          "-1",          "0.5",   "100",
                                 "-37.5", "1e-30",      "1e30",        "-1e38", "3e38",
                                 "1e10",  "2147483647", "-2147483648", "1e100"};
  // The standard fixes the sequence of mt19937 for a seed, so a failing program comes up again in
  // the next run.
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    std::string program;
    // Three to twelve operations.
    for (int k = 3 + random() % 10; k > 0; --k) {
      for (const char* c = operations[random() % std::size(operations)]; *c; ++c) {
        if (*c == 'N') {
          // Two numbers in three lie between 0 and 255.99, on the page, so that extreme values
          // meet paths that really get painted.
          program += random() % 3 ? std::to_string(random() % 25600 / 100.0)
                                  : numbers[random() % std::size(numbers)];
        } else if (*c == 'J') {
          program += static_cast<char>('0' + random() % 4);
        } else {
          program += *c;
        }
      }
    }
    page_.assign(kSize * kSize, false);
    // A run of its own clears away the path, clip and matrix of the program before. The flatness
    // survives initgraphics, so a failure can depend on an earlier setflat.
    run("initgraphics");
    run(program);
  }
}

}  // namespace
}  // namespace rip
