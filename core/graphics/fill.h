// Filled shapes on their way to the current device.
#pragma once

#include <span>

#include "core/geometry/edge_list.h"
#include "core/graphics/paths/path.h"

namespace rip {

enum FillOption : uint32_t {
  kFillNoVignette = 1,   // neither a candidate for a gradient nor the end of one
  kFillPrepared = 2,     // the caller has prepared the device to paint
  kFillNoRectangle = 4,  // goes by its edges whatever its shape
  kFillNoHooks = 8,
  kFillNoPdf = 16,
};

struct fill_request {
  path_record& path;
  FillRule rule = kFillNonzero;
  bool keep_path = true;  // false: consumers may take the path's segments over
  int color_type = 0;
  uint32_t options = 0;
};
// Paints the path as its device and the collectors in force want it. The path stays.
[[nodiscard]] bool fill_path_to_dl(const fill_request& request);
// Readies the device to paint a shape. One that covers the page is as good as erasing it, which
// the joining of plates goes by.
[[nodiscard]] bool prepare_shape(bool covers_page, int color_type);
// Straight to the device in the prepared colour.
[[nodiscard]] bool fill_into_dl(const fill_request& request);

// Whether filling the path would paint the pixel of a point in device space.
[[nodiscard]] bool in_point_test(ps_point point, const path_record& path, FillRule rule,
                                 bool& inside);

struct user_rectangle {
  double x;
  double y;
  double width;
  double height;
};

// From the last to the first.
[[nodiscard]] bool rect_fill_core(std::span<const user_rectangle> rectangles, int color_type,
                                  uint32_t options);
// One closed subpath for each, all in the same direction.
[[nodiscard]] bool rectangles_to_path(std::span<const user_rectangle> rectangles,
                                      path_record& path);
// Intersects the clip with their union and discards the current path.
[[nodiscard]] bool clip_to_rectangles(std::span<const user_rectangle> rectangles);

}  // namespace rip
