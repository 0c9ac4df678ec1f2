// How painting reaches a device: the operations of the current one, exchanged whole whenever the
// graphics state comes to paint on another kind of device.
#pragma once

#include <cstdint>

#include "core/geometry/edge_list.h"

namespace rip {

enum class DeviceKind : uint8_t;
struct bitmap_form;
struct dl_object;
struct image_args;
struct ps_stack;
struct shading_params;
struct shading_primitive;

// What became of an object that a device was offered.
enum class AddResult {
  kept = 0,
  merged = 1,  // or not needed; the caller frees it
  no_memory = 2,
  invisible = 3,  // it paints nothing; the caller frees it
};

struct device_operations {
  // Makes the colour of that ColorType the current one, and clips. Sets dl_nothing_to_paint.
  bool (*prepare_paint)(int color_type);
  // Reads the data and takes the operands off the stack, whether anything is painted or not.
  bool (*image)(ps_stack& stack, image_args& args);
  AddResult (*add_object)(dl_object* object, const pixel_box& bounds);
  // Takes the edge list over. A null one paints nothing.
  bool (*fill_edges)(FillFlags rule, edge_list* edges);
  // The closed polygon through count + 1 points, the last equal to the first. `skip_repeats` leaves
  // out points equal to the one before.
  bool (*fill_polygon)(const int32_t* x, const int32_t* y, int count, bool skip_repeats);
  bool (*fill_rectangle)(const pixel_box& box);
  // A stencil with its top left pixel at (x, y). It must live as long as the page.
  bool (*add_form)(const bitmap_form* form, int32_t x, int32_t y);
  // A triangle of the shading that is being painted.
  bool (*shading)(const shading_primitive& triangle, shading_params& params);
};

// Those of the current device.
extern device_operations device_ops;

void select_device_operations(DeviceKind kind);
void set_device_kind(DeviceKind kind);  // of the current graphics state

// The polygon's edges, filled by the device's own operation for them: fill_polygon of every device
// that paints.
[[nodiscard]] bool dl_fill_polygon(const int32_t* x, const int32_t* y, int count,
                                   bool skip_repeats);

// Cached forms are collected into one object; this closes it, and announces how many forms the
// coming operation may add. Every other kind of painting does it by itself.
[[nodiscard]] bool dl_commit_object(int capacity = 1);

// True while a page lies outside the selected page range and paints nothing.
bool current_page_skipped();
void set_current_page_skipped(bool skipped);
// Has the display list offered its marks all the same, until the page ends.
void seek_marks_on_skipped_page();

}  // namespace rip
