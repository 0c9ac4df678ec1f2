// The image operation of every device: reads all the data, and offers the device one object.
#pragma once

namespace rip {

struct image_args;
struct ps_stack;

// Takes the record's operands off the stack. Where nothing can be painted the data are read all the
// same. False after an error.
[[nodiscard]] bool image_paint(ps_stack& stack, image_args& args);

// Whether the latest image had tones, rather than being line work or a mask.
extern bool image_is_picture;

// At start-up, before there is a display list.
void images_init();

}  // namespace rip
