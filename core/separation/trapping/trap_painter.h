// What the plug-in sends back for a zone, as fills that wait with their objects. It has a path and
// a clip of its own, so the job's graphics state, its hooks and its detectors know nothing of
// traps.
#pragma once

#include <vector>

#include "core/graphics/paths/path.h"
#include "core/separation/trapping/object_outlines.h"
#include "core/separation/trapping/trap_objects.h"
#include "core/separation/trapping/zone_areas.h"

namespace rip {

// The plug-in's pixels are square, so that its circles are round on the paper: this many of them go
// across and down one of the page.
struct trap_scale {
  double x = 1;
  double y = 1;
};

// A zone in which an object gives way to its fills, which may be none.
struct trap_choke {
  const zone_area* area;
  const trap_choke* next;  // of the same object
};

// All answer false after an error, and without one for what makes no sense. Points are the
// plug-in's.
class TrapPainter {
 public:
  TrapPainter(TrapStore& store, ZoneAreas& areas, const zone_area& area, TrapObjects& objects,
              trap_scale scale);

  // Takes no part itself, but changes the ground of what lies on it.
  [[nodiscard]] bool add_veil(trap_object& veil) { return veils_.push(&veil); }
  void select(trap_object& object) { selected_ = &object; }
  [[nodiscard]] bool set_colour(const SpreadColor& colour);
  void set_colour(std::span<const float> tints, int32_t overprint);
  // Inks of their own for what follows, to tell it apart; 0 ends that.
  void set_debug_mark(int32_t kind) { debug_mark_ = kind; }

  void newpath();
  [[nodiscard]] bool moveto(ps_point point);
  [[nodiscard]] bool lineto(ps_point point);
  [[nodiscard]] bool curveto(ps_point first, ps_point second, ps_point end);
  [[nodiscard]] bool closepath();

  [[nodiscard]] bool stroke(double width);
  [[nodiscard]] bool fill(FillRule rule);
  // In this zone, only what is painted for the selected object is left of it.
  [[nodiscard]] bool replace_selected();
  // The selected object once more, or a stencil with its top left pixel at (x, y), in the last
  // colour and without the clips. The stencil must lie in the store.
  [[nodiscard]] bool paint_selected();
  [[nodiscard]] bool paint_form(const bitmap_form& form, int32_t x, int32_t y);
  [[nodiscard]] bool clip(FillRule rule);
  [[nodiscard]] bool clipsave() { return saved_clips_.push(clips_.size()); }
  [[nodiscard]] bool cliprestore();

 private:
  struct Clip {
    pixel_box box;           // of this one and all before it
    const edge_list* shape;  // null where the box says it all
    FillFlags rule;
    bool outside = false;
  };

  bool to_page(ps_point& point) const;
  pixel_box clip_box() const { return clips_.empty() ? area_.box : clips_.end()[-1].box; }
  FillFlags like_selected(FillRule rule) const;
  bool edges_of(const path_record& path, edge_list*& edges);
  bool outline_of_stroke(double width, path_record& outline);
  bool colour_of_traps(dl_object& trap);
  bool add_shapes_to(trap_clip& clip);
  bool leave_out_paper(dl_fill& trap);
  bool find_veils_below(const pixel_box& box, InkSet& replaced, edge_list*& veils);
  bool add_beside_veils(dl_fill trap);
  bool add_trap(dl_object& mark, trap_clip clip);
  bool add_mark(dl_fill mark, const pixel_box& within, trap_marks& marks);

  TrapStore& store_;
  ZoneAreas& areas_;
  const zone_area& area_;
  TrapObjects& objects_;
  const std::vector<trap_ink>& inks_;
  const trap_scale scale_;
  GrowingArray<trap_object*, 8> veils_;
  PatternMarks marks_;

  trap_object* selected_ = nullptr;
  std::vector<float> tints_;  // none before the first colour
  int32_t overprint_ = SpreadColor::kReplaces;
  int32_t debug_mark_ = 0;
  OwnedPath path_;
  GrowingArray<Clip, 8> clips_;
  GrowingArray<size_t, 8> saved_clips_;  // how many there were
};

}  // namespace rip
