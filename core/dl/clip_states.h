// What objects painted alike have in common, kept once: the clip as a chain of elements, and the
// state record that points to it.
#pragma once

#include "core/dl/edge_list.h"

namespace rip {

struct clip_record;
struct dl_state;

// One step of a clip. Equal ones are one record, so whole clips are compared by address.
struct dl_clip_element {
  pixel_box box;                  // of this clip and all below it
  const dl_clip_element* parent;  // the next one down that has a shape
  const edge_list* shape;         // null: the box is all there is
  FillFlags rule;
  bool outside;           // the shape's area is taken away
  dl_clip_element* next;  // in its hash chain

  // The newest shape of the whole clip, null when it is a box.
  const dl_clip_element* shapes() const { return shape ? this : parent; }
};

// Turns the clip of the current graphics state into elements and makes its state record the one
// that new objects get. Sets dl_nothing_to_paint and dl_clip_box. False after VMerror.
[[nodiscard]] bool clip_state_prepare();

// The record for new objects, and the box of what may be painted.
extern const dl_state* current_dl_state;
extern pixel_box dl_clip_box;

// The page's pool is being dropped.
void dl_reset_intern_tables();

}  // namespace rip
