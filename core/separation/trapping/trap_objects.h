// The page as the plug-in gets to know it: objects, colours and glyphs by number. Numbers count
// from 1, and those that come back are checked before they are used.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "core/dl/member_list.h"
#include "core/separation/trapping/blend_cells.h"
#include "core/separation/trapping/box_tree.h"
#include "core/separation/trapping/picture_parts.h"
#include "core/separation/trapping/trap_inks.h"
#include "core/separation/trapping/trap_store.h"
#include "core/separation/trapping/underbases.h"
#include "core/separation/trapping/widening.h"
#include "memory/hash_chains.h"

namespace rip {

struct GroundSample;
struct trap_choke;

// Something that is painted for an object, because of trapping.
struct trap_mark : dl_member {
  trap_mark* next;
};

struct trap_marks {
  trap_mark* first = nullptr;
  trap_mark* last = nullptr;

  [[nodiscard]] bool add(mm_pool* pool, const dl_member& member);
};

// A shape that is as long and thin as an engraving's lines, or consists of such, or of dots.
struct TrapLines {
  float width = 0;           // pixels; 0 for any other
  int32_t longer = 0;        // of these, how many are so long that they can't be letters
  bool are_strokes = false;  // that hardly turn, as of a pen
  bool are_rules = false;    // or straight ones that are as wide all along
  float thickness = 0;       // of any shape, as its area and outline tell
  int32_t dots = 0;          // none of this is a line then, and the width is half a dot's
};

struct trap_object {
  std::span<const dl_member> pieces;  // several of a stroke, or of lines that cross all the time
  pixel_box box;
  TrapColour colour = 0;
  TrapColour common_colour = 0;  // of one that varies, when it has been asked for
  TrapPrimitive primitive = 0;   // in the zone at hand
  InkSet underbase = 0;          // the inks that have no part in its traps
  InkSet solid_below = 0;        // and those that it has in common with the black around it
  bool is_veil = false;          // varied, and the colours below it are still to be seen
  bool is_fine = false;          // a stencil whose traps the plug-in doesn't make
  bool is_engraving = false;     // whose lines were painted one by one
  bool is_flat_part = false;     // of a picture, in its common colour
  double line_width = 0;         // pixels, of a traced engraving whose traps it makes
  std::optional<TrapLines> lines_of_shape = {};  // when they have been asked for
  const trap_choke* chokes = nullptr;
  trap_marks fills = {};  // what these have left of it
  trap_marks traps = {};
  trap_marks speck_traps = {};         // with fine stencils; these know better what lies beside it
  const blend_cells* cells = nullptr;  // made when something on a blend has a trap
  std::optional<InkSet> present = {};  // of one that varies, when it has been asked for

  dl_object& first() const { return *pieces[0].object; }
  bool is_background() const { return first().kind == DlKind::erase; }
  bool is_inert() const { return first().trap_role == TrapRole::inert; }
  // It has no one colour.
  bool is_varied() const;
  // Those that some of it has; known for pages of up to 64.
  InkSet inks_present(std::span<const trap_ink> inks);
};

struct trap_colour {
  std::span<float> tints;
  float density;
  bool overprints;  // and lacks an ink that may lie near
  // Of objects that take no part. It passes for both black and white, so that nothing spreads
  // either way.
  bool inert;
  InkSet underbase = 0;        // of its objects; these inks are absent
  bool spares_layers = false;  // what it leaves alone is a layer below all, such as white
  bool merges = false;         // of a picture, some of which has the colour of its ground
  bool has_rim = false;        // of a picture, whose edge has one colour
  bool is_of_picture = false;  // of a part that is flat

  bool leaves_inks() const { return overprints || spares_layers; }
  // Where an opaque ink runs over it, or it over that, everybody sees it.
  bool is_as_dark_as_black() const { return density >= 1.6f; }
};

struct trap_glyph {
  const dl_object* shown;  // one of its objects
  const void* shape;       // what these have in common: a form, or the one object
  float size;
  pixel_box box;  // about its origin
  uint32_t number;
  trap_glyph* next;                             // in its hash chain
  std::span<const outline_point> outline = {};  // made when it is asked for
};

// What a blend or a shading is made of tells how that prints.
const dl_object& sample_of(const dl_object& object);

// As a die line is around its label, without a pixel in the box.
bool is_around(const trap_object& object, const pixel_box& box);

// Of an object that is text: the top left pixel of a form, and else the page's.
ps_point origin_of_glyph(const dl_object& character);

// The pixels that a fill of its size would have, clip or not: a picture may have a row less.
pixel_box box_of_outline(const dl_image& object);

// Where on the page the traps of a box can be, and a little more. Their width is in points.
pixel_box reach_of_traps(const pixel_box& box, double width, const pixel_box& page);

class TrapObjects {
 public:
  // The store has what lasts as long as the page's traps.
  TrapObjects(TrapStore& store, const colorant_set& colorants, bool negative);
  // From the display list. False after VMerror.
  [[nodiscard]] bool collect(const pixel_box& page);

  std::span<trap_object> all() { return objects_; }
  TrapObject number_of(const trap_object& object) const { return 1 + (&object - objects_.begin()); }
  const std::vector<trap_ink>& inks() const { return inks_; }
  BoxTree& tree() { return tree_; }

  // Null for a number that none has.
  trap_object* object(TrapObject number);
  const trap_colour* colour(TrapColour number) const;
  trap_glyph* glyph(TrapGlyph number);

  // Null after VMerror.
  [[nodiscard]] trap_glyph* glyph_of(const trap_object& character);
  [[nodiscard]] bool make_outline(trap_glyph& glyph);
  [[nodiscard]] bool find_common_colour(trap_object& varied);
  // Whether some of it has the ink of this number.
  bool has_ink_somewhere(trap_object& varied, size_t ink) const;
  // That of the pictures below an object in this zone, where no panel hides them; `kNoDensity`
  // without any.
  [[nodiscard]] bool find_density_below(const trap_object& object, float& density);
  // Half of what it paints in the box is denser: of all inks, unless one is named.
  [[nodiscard]] bool find_density(trap_object& varied, const pixel_box& box, float& density,
                                  size_t ink = SIZE_MAX);
  // Appends what may show of an object within the box.
  [[nodiscard]] bool add_ground(trap_object& object, const pixel_box& box, GroundObjects& ground);

 private:
  struct KnownColour {
    dl_object sample;
    InkSet underbase, solid_below;
    TrapColour number;
    KnownColour* next;
  };
  static uint32_t hash_of(const KnownColour& known);
  static uint32_t hash_of(const trap_glyph& glyph);

  bool add_piece(const dl_member& member);
  bool find_crowds(std::vector<float>& widths) const;
  bool add_objects();
  bool settle_overprints(const pixel_box& page);
  bool settle_by_inks_near(const pixel_box& page);
  bool find_colour(trap_object& object);
  // The topmost flat colour that lies under much of it and goes on beside it, or null.
  const trap_colour* panel_below(const trap_object& object);
  bool add_colour(const KnownColour& known);
  bool add_flat_colour(trap_object& part, std::span<const float> tints);
  bool add_rim(const trap_object& picture, const GroundObjects& ground, const trap_colour& common);
  bool merges_into(const GroundSample& varied, const trap_colour& panel) const;

  TrapStore& store_;
  mm_pool* pool_ = store_.pool();
  std::vector<trap_ink> inks_;
  std::vector<size_t> all_inks_;    // their numbers
  pixel_box pictured_ = kNoPixels;  // around the pictures so far
  GrowingArray<dl_member, 1> pieces_;
  FlatParts flat_parts_;
  GrowingArray<trap_object, 1> objects_;
  GrowingArray<trap_colour, 16> colours_;
  GrowingArray<trap_glyph*, 16> glyphs_;
  HashChains<KnownColour, &KnownColour::next, hash_of> known_colours_{pool_};
  HashChains<trap_glyph, &trap_glyph::next, hash_of> known_glyphs_{pool_};
  BoxTree tree_;
};

}  // namespace rip
