// The objects of a display list as the painter finds them: constant, and complete in themselves.
// objects.h makes them.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "core/dl/dl_color.h"
#include "core/geometry/bitmap_form.h"
#include "core/geometry/edge_list.h"

namespace rip {

struct dl_shape_description;

// One step of a clip. Equal ones are one record, so whole clips are compared by address.
struct dl_clip_element {
  pixel_box box;                  // of this clip and all below it
  const dl_clip_element* parent;  // the next one down that has a shape
  const edge_list* shape;         // null: the box is all there is
  FillFlags rule;
  bool outside;                                       // the shape's area is taken away
  dl_clip_element* next;                              // in its hash chain
  const dl_shape_description* description = nullptr;  // of a simple shape, while recombining
  // Of a shape made of thousands of slices, the pixels between them as well, for the nonzero rule.
  const edge_list* pixels = nullptr;

  // The newest shape of the whole clip, null when it is a box.
  const dl_clip_element* shapes() const { return shape ? this : parent; }
};

enum class DlKind : uint8_t {
  erase,  // the page's background; the first of every band
  forms,  // characters and other stencils
  rect,
  fill,     // the edges of a path
  stencil,  // an image mask
  image,
  piece,   // a triangle of a shading
  group,   // all that a shading paints
  shfill,  // a piece of one that is only recorded
};

enum DlObjectFlag : uint8_t {
  kDlOfSpot = kColorOfSpot,
  kDlOwnPagePaint = 0x02,  // painted by a BeginPage or EndPage that the job itself has installed
  kDlErasePaint = 0x04,    // by erasepage
  kDlKnockout = kColorKnockout,
  kDlBeginPagePaint = 0x10,  // by those of the page setup
  kDlEndPagePaint = 0x20,
  kDlNoMark = kColorNoMark,
  kDlOnSpots = kColorOnSpots,
};
// Objects with one of these do not count as marks of the job.
constexpr uint8_t kDlBackground = kDlErasePaint | kDlBeginPagePaint | kDlEndPagePaint;
// A page with nothing else has only been begun, whoever has painted that.
constexpr uint8_t kDlBegun = kDlBackground | kDlOwnPagePaint;

struct dl_pattern;

// The tag words of the job, which lie behind the record. Equal ones are one record.
struct dl_tags {
  struct Set {
    uint8_t first_word, words;
    bool operator==(const Set&) const = default;
  };
  using TypedSets = std::array<Set, 16>;  // by TagType; without words where there is none

  TypedSets typed;
  uint32_t count;
  dl_tags* next;  // in its hash chain

  std::span<const uint32_t> words() const {
    return {reinterpret_cast<const uint32_t*>(this + 1), count};
  }
};

// What objects painted under one clip, screen, pattern and tags share. Equal ones are one record.
struct dl_state {
  const dl_clip_element* clip;  // null: nothing but the device clips
  int32_t screen;
  const dl_pattern* pattern;  // or null
  const dl_tags* tags;        // or null
  dl_state* next;             // in its hash chain
};

// What trapping is to take an object for.
enum class TrapRole : uint8_t {
  shape,
  stroke,  // a piece of one
  text,
  inert,   // it hides what lies below, but neither gives nor takes traps
  unseen,  // text that is too small to matter
};

struct dl_object {
  const dl_state* state;
  dl_color_entry* color;  // one reference
  DlKind kind;
  uint8_t flags;  // DlObjectFlag
  // While trapping is active.
  TrapRole trap_role = TrapRole::shape;
  uint8_t trap_stroke = 0;  // tells the pieces of one stroke from those of the next
  float trap_size = 0;      // in points: the width of the stroke, or the size of the text
};

// After a partial paint it has no colour, since the page buffer holds the background.
struct dl_erase : dl_object {
  dl_color_entry* earlier;  // the colour that it had before, which knockouts still need; or null

  dl_color_entry* background() const { return earlier ? earlier : color; }
};

// One entry of a band's list.
struct dl_node {
  dl_object* object;
  dl_node* next;
};

struct dl_rect : dl_object {
  pixel_box box;  // not clipped
};

struct dl_fill : dl_object {
  edge_list* edges;
  FillFlags rule;
};

struct image_dl_record;

// Of both kinds. The colour of an image names the colorants that it paints, and how they overprint;
// the levels there mean nothing.
struct dl_image : dl_object {
  image_dl_record* record;
};

struct dl_form_entry {
  const bitmap_form* form;
  int32_t x;  // of its top left pixel
  int32_t y;
};

struct dl_forms : dl_object {
  int32_t capacity;
  int32_t count;
  dl_form_entry entries[1];  // `capacity` of them
};

}  // namespace rip
