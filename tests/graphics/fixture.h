// The interpreter's fixture with a graphics state on top, and a small page that paints at once.
#pragma once

#include <string>
#include <vector>

#include "core/dl/device_operations.h"
#include "core/geometry/edge_list.h"
#include "core/graphics/gstate.h"
#include "tests/interp/fixture.h"

namespace rip {

struct Case {
  const char* program;
  const char* left;
};

class GraphicsTest : public InterpreterTest {
 protected:
  GraphicsTest();

  // Runs each program under a gsave of its own.
  void expect(std::initializer_list<Case> cases);
};

// Pixels of a one-bit page whose device space is user space: y grows downwards.
class PaintTest : public GraphicsTest {
 protected:
  static constexpr int kSize = 256;

  PaintTest();
  ~PaintTest() override;

  // Runs the program on an empty page; its errors fail the test. The program must not restore a
  // graphics state, which would bring back the painting operations of real devices.
  void paint(const std::string& program);
  bool at(int x, int y) const { return page_[y * kSize + x]; }
  int painted() const;
  // The rows from y1 to y2, columns x1 to x2: "#" painted, "." not, "/" between rows.
  std::string picture(int x1, int y1, int x2, int y2) const;
  std::vector<bool> take() { return page_; }

  static std::vector<bool> page_;
  static int rectangles_;  // painted as such since `paint`
  static int edge_lists_;

 private:
  static bool set_span(void* page, int32_t y, int32_t x1, int32_t x2);
  static bool fill_edges(FillFlags rule, edge_list* edges);
  static bool fill_polygon(const int32_t* x, const int32_t* y, int count, bool skip_repeats);
  static bool fill_rectangle(const pixel_box& box);

  device_operations saved_operations_;
};

}  // namespace rip
