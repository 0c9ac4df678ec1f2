// Matrices, the graphics state and its stack, as programs see them.
#include "core/graphics/ctm.h"
#include "tests/graphics/fixture.h"

namespace rip {
namespace {

struct Case {
  const char* program;
  const char* left;
};

class GstateTest : public GraphicsTest {
 protected:
  template <size_t N>
  void expect(const Case (&cases)[N]) {
    for (const Case& test : cases) {
      EXPECT_EQ(run(test.program), test.left) << test.program;
      run("initgraphics");
    }
  }
};

TEST_F(GstateTest, MatrixOperators) {
  expect({
      {"90 rotate matrix currentmatrix", "[0.0 1.0 -1.0 0.0 0.0 0.0]"},
      {"3600 rotate -90 rotate 90 rotate matrix currentmatrix", "[1.0 0.0 0.0 1.0 0.0 0.0]"},
      {"1e10 rotate 1 0 dtransform sub abs 1e-6 lt", "true"},
      {"5 6 matrix translate", "[1.0 0.0 0.0 1.0 5 6]"},
      {"2 3 scale 10 20 translate 1 1 transform", "22.0 63.0"},
      {"2 3 scale 10 20 translate 22 63 itransform", "1.0 1.0"},
      {"[2 0 0 2 0 0] [0 1 -1 0 5 5] matrix concatmatrix", "[0.0 2.0 -2.0 0.0 5.0 5.0]"},
      {"[1 2 2 4 0 0] matrix invertmatrix",
       "undefinedresult: --invertmatrix-- | [1 2 2 4 0 0] "
       "[1.0 0.0 0.0 1.0 0.0 0.0]"},
      {"0 0 scale 3 4 itransform", "undefinedresult: --itransform-- | 3 4"},
      {"7 8 translate 0 0 scale 3 4 transform", "7.0 8.0"},
      {"1e10 dup scale 1e30 1e30 transform type exch type", "realtype realtype"},
      {"1 2 (a) transform", "typecheck: --transform-- | 1 2 (a)"},
      {"[1 2 3] concat", "rangecheck: --concat-- | [1 2 3]"},
  });
}

}  // namespace
}  // namespace rip
