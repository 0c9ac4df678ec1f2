// Which colorants of the page a joined object paints, by the plates that have had it.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "core/colour/plate_mixture.h"

namespace rip {

struct colorant_set;
struct joined_object;

// A bit for each plate.
using PlateSet = uint64_t;

PlateSet plates_of_color(const dl_color_entry& captured);
// A tint for each of so many plates; 0 for those that the colour lacks.
void tints_of_color(const dl_color_entry& captured, std::span<float> tints);

// All the inks that lie where an object does.
struct ObjectInks {
  dl_color_entry* color;  // with all of them
  PlateSet own, all;
  PlateSet below;  // see joined_object, as for `lent`
  bool lent;

  explicit ObjectInks(const joined_object& joined);
};

class JoinedInks {
 public:
  JoinedInks(const colorant_set& page, std::span<const std::string> names,
             std::span<const plate_ink> inks);
  // Of plates that are painted as they are.
  explicit JoinedInks(int plates);

  int plate_count() const { return count_; }
  PlateSet all_plates() const { return all_; }
  PlateSet process_plates() const { return all_ & ~spots_; }
  // Spots such as white.
  PlateSet light_plates() const { return light_; }
  // Whether several plates go into one ink, as spot colours do that are made of process inks.
  bool shares_inks() const;
  // Whether what these plates paint goes into inks that others go into, too.
  bool depends_on_others(PlateSet plates, bool managed) const;
  // Which may be kept as it is, whatever the others become.
  bool is_solid_black(const dl_color_entry& captured) const;
  // White and varnish may have no look: then a proof is as if they were not there.
  bool is_seen(int plate) const { return !(unseen_ & PlateSet{1} << plate); }

  // The colorant that is this plate's ink and no other's, or kNoColorant.
  int32_t colorant_of_plate(int plate) const;
  // Those whose ink goes into the colorant.
  PlateSet plates_of_colorant(int32_t colorant, bool managed) const;

  // The colour has all outputs of the plates' chain, and gets the list of those that it leaves
  // alone or only adds to. `managed`: the chain turns one process ink into others. False after
  // VMerror.
  [[nodiscard]] bool mark_overprint(dl_color_cursor& color, const ObjectInks& inks,
                                    bool managed) const;
  // The same, and those that it leaves alone are taken out.
  [[nodiscard]] bool apply_overprint(dl_color_cursor& color, const ObjectInks& inks,
                                     bool managed) const;

 private:
  struct Colorant {
    int32_t index;
    PlateSet own = 0;     // the plates that are this ink
    PlateSet shared = 0;  // those that are made of it, with others
    bool process;
  };

  struct Overprinted {
    std::vector<int32_t> dropped, added_to;
  };
  Overprinted overprinted(const ObjectInks& inks, bool managed) const;

  std::vector<Colorant> colorants_;
  int count_;
  PlateSet all_, spots_ = 0, unseen_ = 0, light_ = 0, black_ = 0;
};

}  // namespace rip
