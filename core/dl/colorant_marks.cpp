// Looking through the page's bands for a colorant.
#include "core/dl/colorant_marks.h"

#include <set>

#include "core/dl/display_list.h"
#include "core/dl/dl_pattern.h"
#include "core/dl/shading/shade_piece.h"
#include "core/halftone/tint_levels.h"
#include "core/images/image_record.h"

namespace rip {

namespace {

// False when the object's colour leaves the colorant alone.
bool painted_class(const dl_object& object, int32_t colorant, TintClass& tint) {
  dl_color_cursor color = dl_color_open(object.color);
  uint16_t level;
  switch (color.kind()) {
    case ColorKind::white:
      tint = TintClass::full_ink;
      return true;
    case ColorKind::black:
      tint = TintClass::paper;
      return true;
    case ColorKind::colorants:
      if (!dl_color_colorant_value(color, colorant, level)) return false;
      // An object without a state is classed by screen 0.
      tint = classify_tint_level(object.state ? object.state->screen : 0, colorant, level);
      return true;
    default:
      return false;
  }
}

// Samples that can't be looked through count as a mark.
bool image_marks(const dl_image& image, int32_t colorant, TintClass ground) {
  // The class is not used: the call only tells whether the image's colour has the colorant at all.
  TintClass named;
  if (!painted_class(image, colorant, named)) return false;
  // The level that would leave the ground as it is: the highest one means no ink, and 0 means full
  // ink.
  uint16_t level = ground == TintClass::paper ? max_tint_level(image.state->screen, colorant) : 0;
  return ground == TintClass::tint ||
         image_colorant_flat(*image.record, colorant, level) != Flatness::flat;
}

// The words begin with the levels of three corners, followed by nodes. A split node has two words
// and three more corners behind it, and any other node is a single word. With 4 channels the first
// corners take words 0 to 11. A split at word 12 then has its corners at 15 to 26, and the next
// node is at 27.
bool piece_marks(const shade_piece_record& piece, int32_t colorant, TintClass ground) {
  const int channel = piece.channel_of(colorant);
  if (channel < 0) return false;
  auto corners_mark = [&](const uint16_t* levels) {
    for (size_t i = 0; i < 3; ++i) {
      // Levels are stored corner by corner: channel 2 of 4 is found at 2, 6 and 10.
      TintClass tint =
          classify_tint_level(piece.state->screen, colorant, levels[i * piece.channels + channel]);
      // A tint marks even on a tint, since the class doesn't tell one level from another.
      if (tint != ground || tint == TintClass::tint) return true;
    }
    return false;
  };
  const std::span<const uint16_t> words = piece.words();
  if (corners_mark(words.data())) return true;
  for (size_t i = 3 * piece.channels; i < words.size();) {
    if (static_cast<PieceNode>(words[i++]) != PieceNode::split) continue;
    if (corners_mark(&words[i + 2])) return true;
    i += 2 + 3 * piece.channels;
  }
  return false;
}

// Goes through each band from the bottom up and compares objects with the ground below them. The
// method use_background must run before marks, which relies on background_ and ground_. The first
// mark ends the search.
class MarkSearch {
 public:
  MarkSearch(int32_t colorant, uint8_t ignored, uint8_t required = 0)
      : colorant_(colorant), ignored_(ignored), required_(required) {}
  bool page_marked();
  bool marked_by(const dl_object& object);

 private:
  bool band_marked(const dl_band& band);
  // What is costly is looked through once, however many bands and objects have it.
  bool is_new(const void* record) { return seen_.emplace(record, ground_).second; }
  bool members_mark(const dl_member_list& members);
  bool marks(const dl_object& object);
  bool colour_marks(const dl_object& object) const;
  void use_background(const dl_object& object);

  const int32_t colorant_;
  const uint8_t ignored_;
  const uint8_t required_;  // one of these flags, if there are any
  // Compared by address, so that an object in the very colour of the ground is no mark, even if
  // that is a tint.
  const dl_color_entry* background_ = nullptr;
  TintClass ground_ = TintClass::paper;
  std::set<std::pair<const void*, TintClass>> seen_;
};

bool MarkSearch::members_mark(const dl_member_list& members) {
  // A list seen before on such a ground counts as unmarked, because a mark in it would have ended
  // the search. The callback answers false to stop at a mark, hence the negation.
  return is_new(&members) &&
         !members.for_members([this](const dl_object& member) { return !marks(member); });
}

bool MarkSearch::colour_marks(const dl_object& object) const {
  TintClass tint;
  return object.color != background_ &&
         is_for_registration(object) == (colorant_ == kColorantAll) &&
         painted_class(object, colorant_, tint) && (tint != ground_ || tint == TintClass::tint);
}

// The object must have a state. With a coloured pattern its own colour doesn't matter and the
// cell's members are looked at instead, while an uncoloured pattern takes the object's colour.
bool MarkSearch::marks(const dl_object& object) {
  const dl_pattern* pattern = object.state->pattern;
  if (pattern && pattern->paint_type != PaintType::uncolored) return members_mark(pattern->cell);
  switch (object.kind) {
    case DlKind::group:
      return members_mark(static_cast<const dl_group&>(object).members);
    case DlKind::piece:
      return piece_marks(static_cast<const shade_piece_record&>(object), colorant_, ground_);
    case DlKind::image:
      return is_new(&object) &&
             image_marks(static_cast<const dl_image&>(object), colorant_, ground_);
    case DlKind::stencil:
      // The cheap test of the colour comes first, and the samples are looked through only if it
      // passes.
      return colour_marks(object) && is_new(&object) &&
             stencil_paints(*static_cast<const dl_image&>(object).record);
    default:
      return colour_marks(object);
  }
}

void MarkSearch::use_background(const dl_object& object) {
  // A copy, so that the background of an erase can be put in as its colour.
  dl_object ground = object;
  if (object.kind == DlKind::erase) {
    ground.color = static_cast<const dl_erase&>(object).background();
  }
  background_ = ground.color;
  // Stays so if the colour lacks the colorant, for painted_class then leaves the class untouched.
  ground_ = TintClass::paper;
  painted_class(ground, colorant_, ground_);
}

bool MarkSearch::band_marked(const dl_band& band) {
  // The first object of a band is its ground, and is never a mark itself.
  use_background(*band.head->object);
  for (const dl_node* node = band.head->next; node; node = node->next) {
    const dl_object& object = *node->object;
    // Tested before the erase flag, so an ignored erase doesn't change the ground either.
    if (object.flags & ignored_) continue;
    // This becomes the ground for what follows, even if it lacks the required flag.
    if (object.flags & kDlErasePaint) {
      use_background(object);
    } else if ((!required_ || object.flags & required_) && marks(object)) {
      return true;
    }
  }
  return false;
}

bool MarkSearch::page_marked() {
  for (int32_t i = 0; i < dl_page.band_count; ++i) {
    if (band_marked(dl_page.bands[i])) return true;
  }
  return false;
}

bool MarkSearch::marked_by(const dl_object& object) {
  use_background(*dl_page.bands[0].head->object);
  return marks(object);
}

}  // namespace

bool is_for_registration(const dl_object& object) {
  dl_color_cursor color = dl_color_open(object.color);
  uint16_t level;
  return dl_color_colorant_value(color, kColorantAll, level);
}

bool dl_colorant_marked(int32_t colorant, uint8_t ignored) {
  // Once rendered parts have left marks, the answer is the same for every colorant and the list
  // isn't searched.
  return (dl_page_is_rendered_in_parts() && dl_page.has_marks) ||
         dl_colorant_marked_in_list(colorant, ignored);
}

bool dl_colorant_marked_in_list(int32_t colorant, uint8_t ignored) {
  return MarkSearch(colorant, ignored).page_marked();
}

bool dl_colorant_marked_by_procedure(int32_t colorant, uint8_t whose) {
  return MarkSearch(colorant, 0, whose).page_marked();
}

bool dl_object_marks(const dl_object& object, int32_t colorant) {
  return MarkSearch(colorant, 0).marked_by(object);
}

}  // namespace rip
