// The interpreter with the fonts and resources of the build, and a folder for a test's own files.
#pragma once

#include <cmath>

#include "tests/fonts/text_interpreter.h"
#include "tests/interp/fixture.h"
#include "tests/platform/test_folder.h"
#include "tests/tools/places.h"

namespace rip {

class FontsTest : public InterpreterTest {
 protected:
  FontsTest() {
    for (const char* name : {"fonts", "CMap", "ProcSet"}) {
      std::filesystem::create_directory_symlink(in_build("dv/") + name, folder_ / name);
    }
    EXPECT_TRUE(start_text(folder_.path()));
    EXPECT_EQ(outcome("matrix setmatrix"), "");
  }
  ~FontsTest() override { stop_text(); }

  // What the program leaves on the stack, or only the name of its error.
  std::string outcome(const std::string& program) {
    if (run_text(program)) return run("");
    return run("clear cleardictstack $error /errorname get").substr(1);
  }

  // Runs what the filter makes of the file.
  std::string convert(const std::string& file, const std::string& filter) {
    folder_.write("font", file);
    return outcome("(font) (r) file " + filter + " filter cvx exec");
  }

  // The points of the outline that a program adds to a path at 0 0, as "x,y x,y ...".
  std::string outline(const std::string& program) {
    std::string text = outcome("newpath 0 0 moveto " + program);
    for (ps_point p : text.empty() ? path_points() : std::vector<ps_point>()) {
      auto number = [](double v) {
        return testing::PrintToString(std::round(v * 100) / 100 + 0.0);
      };
      text += (text.empty() ? "" : " ") + number(p.x) + "," + number(p.y);
    }
    return text;
  }

  // Those of lines and curves, and the moves that they start from.
  static std::vector<ps_point> path_points() {
    std::vector<ps_point> points;
    for (const subpath_record* sub = current_gstate->path.first_subpath; sub; sub = sub->next) {
      for (const path_segment* at = sub->first; at && sub->first->next; at = at->next) {
        if (at->type != seg_closepath && at->type != seg_implicit_close)
          points.push_back(at->point());
      }
    }
    return points;
  }

  TestFolder folder_;
};

}  // namespace rip
