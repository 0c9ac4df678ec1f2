// Cutting partners into parts of the same plates.
#include "core/separation/recombination/joined_pictures.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <map>
#include <vector>

#include "core/dl/clip_states.h"
#include "core/dl/objects.h"
#include "core/geometry/sample_unpack.h"
#include "core/geometry/tile_lattice.h"
#include "core/images/image_record.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "core/render/images/image_samples.h"

namespace rip {

namespace {

// A bit for each partner.
using PartnerSet = uint32_t;
// MaskRows keeps the partners of a pixel in 16 bits, one for each, so longer runs can't be handled
// and stay uncut.
constexpr size_t kMostPartners = 16;

image_dl_record& record_of(const joined_object& joined) {
  return *static_cast<dl_image&>(*joined.object).record;
}

// Null for a picture without a mask. A stencil is its own mask, so its record serves as one. Both
// functions cast without a test: the object has to be a picture or a stencil.
image_dl_record* mask_of(const joined_object& joined) {
  return joined.object->kind == DlKind::stencil ? &record_of(joined) : record_of(joined).mask;
}

// Samples and expander are its own to get.
image_dl_record* new_record_like(const image_dl_record& other) {
  auto* record = pool_new<image_dl_record>(mm_pool_dl).release();
  if (!record) return nullptr;
  record->geometry = other.geometry;
  record->window = other.window;
  record->bounds = other.bounds;
  record->one_to_one = other.one_to_one;
  record->stamp = other.stamp;
  return record;
}

// ---------------------------------------------------------------- masks

// The masks of partners, which have one grid, row by row.
class MaskRows {
 public:
  // Columns and rows reach from the start of the grid to the end of the farthest window. Windows
  // at 0 with 40 columns and at 10 with 50 give 60.
  explicit MaskRows(std::span<const joined_object> partners) : partners_(partners) {
    for (const joined_object& partner : partners) {
      const SampleWindow& window = mask_of(partner)->window;
      columns_ = std::max(columns_, window.first_column + window.columns);
      rows_ = std::max(rows_, window.first_row + window.rows);
    }
  }

  int32_t columns() const { return columns_; }
  int32_t rows() const { return rows_; }

  // Which partners paint each column. False after an error.
  bool read(int32_t row, std::vector<uint16_t>& painters) {
    painters.assign(size_t(columns_), 0);
    for (size_t i = 0; i < partners_.size(); ++i) {
      const image_dl_record& mask = *mask_of(partners_[i]);
      const SampleWindow& window = mask.window;
      // A mask that has no such row paints nothing in it, and its bit stays 0.
      if (row < window.first_row || row >= window.first_row + window.rows) continue;
      const StoreInUse reading(&mask.store);
      const uint8_t* bits =
          samples_.stretch(*mask.store.planes[0], 0, row - window.first_row, window.columns);
      uint16_t* to = &painters[size_t(window.first_column)];
      // For the third partner, a sample 0 under polarity false counts as painted and sets 1 << 2,
      // that is 4.
      for (int32_t x = 0; x < window.columns; ++x)
        to[x] = static_cast<uint16_t>(to[x] | ((bits[x] != 0) == mask.polarity) << i);
    }
    if (samples_.failed()) return raise_error(PsError::ioerror);
    return !poll_due() || poll();
  }

 private:
  std::span<const joined_object> partners_;
  ImageSamples samples_;
  int32_t columns_ = 0, rows_ = 0;
};

// What the masks have in common, and whether they differ only at its edges, as one does that a job
// has spread by a pixel.
class MaskComparison {
 public:
  bool run(std::span<const joined_object> partners);

  bool same() const { return differing_ == 0; }
  bool spread() const { return !far_ && differing_ <= common_; }

 private:
  void compare_row(const std::vector<uint16_t> (&rows)[3], PartnerSet all);

  int64_t common_ = 0, differing_ = 0;
  bool far_ = false;
};

// The middle one.
void MaskComparison::compare_row(const std::vector<uint16_t> (&rows)[3], PartnerSet all) {
  const size_t columns = rows[1].size();
  for (size_t x = 0; x < columns; ++x) {
    if (rows[1][x] == 0) continue;
    if (rows[1][x] == all) {
      ++common_;
      continue;
    }
    ++differing_;
    bool near = false;
    // Looks at the nine pixels around this one for one that all partners paint. Rows beyond the
    // ends are empty vectors, which the test against row.size() skips; the first column starts at
    // itself, because x - 1 would wrap.
    for (const std::vector<uint16_t>& row : rows) {
      for (size_t i = x - (x > 0); i <= x + 1 && i < row.size(); ++i) near = near || row[i] == all;
    }
    far_ = far_ || !near;
  }
}

bool MaskComparison::run(std::span<const joined_object> partners) {
  const PartnerSet all = (PartnerSet{1} << partners.size()) - 1;
  const ps_matrix& m = mask_of(partners[0])->geometry.matrix;
  // With a matrix axis longer than 1 this is set from the start: spread() can't hold then, and the
  // first difference ends the comparison.
  far_ = std::max(std::hypot(m.a, m.b), std::hypot(m.c, m.d)) > 1;
  MaskRows masks(partners);
  std::vector<uint16_t> rows[3];
  // One round more than there are rows, because the row just read is only compared as the middle
  // one in the next round. The swaps move the oldest vector to the end, where it is cleared and
  // used again.
  for (int32_t row = 0; row <= masks.rows(); ++row) {
    std::swap(rows[0], rows[1]);
    std::swap(rows[1], rows[2]);
    rows[2].clear();
    if (row < masks.rows() && !masks.read(row, rows[2])) return false;
    compare_row(rows, all);
    if (far_ && differing_ > 0) break;
  }
  return true;
}

// What each set of partners is painted as: itself, unless there are too many. The rarest then go
// with the one that is most like them. Halftones of many plates make every set that there can be.
std::vector<uint16_t> choose_sets(const std::vector<int64_t>& pixels) {
  constexpr size_t kMostSets = 256;
  std::vector<uint16_t> painted_as(pixels.size()), kept;
  for (size_t set = 1; set < pixels.size(); ++set) {
    if (pixels[set] > 0) kept.push_back(uint16_t(set));
  }
  std::ranges::stable_sort(kept, std::greater(), [&](uint16_t set) { return pixels[set]; });
  const std::vector<uint16_t> all = kept;
  kept.resize(std::min(kept.size(), kMostSets));
  for (uint16_t set : all) {
    // A kept set differs from itself in no bit and so stays. If 7 has been dropped while 3 and 5
    // are kept, both differ from it in one bit, and the more frequent one wins, being first in the
    // order. Sets without pixels keep 0.
    painted_as[set] = *std::ranges::min_element(
        kept, {}, [&](uint16_t other) { return std::popcount(unsigned(set ^ other)); });
  }
  return painted_as;
}

// A mask for each set that paints something by itself, of those that are there.
bool separate_masks(std::span<const joined_object> partners, PartnerSet there,
                    std::map<PartnerSet, image_dl_record*>& masks) {
  // The rows are read twice: once to count the pixels of each set, since the choice needs them
  // all, and once to write the masks.
  MaskRows rows(partners);
  std::vector<uint16_t> painters, bits(size_t(rows.columns()));
  std::vector<int64_t> pixels(there + 1);
  for (int32_t row = 0; row < rows.rows(); ++row) {
    if (!rows.read(row, painters)) return false;
    // Bits of partners that don't cover the region are dropped, so the index is at most `there`,
    // which is why the vector has one more.
    for (uint16_t set : painters) ++pixels[set & there];
  }
  const std::vector<uint16_t> painted_as = choose_sets(pixels);
  for (uint16_t set : painted_as) {
    if (set) masks[set] = nullptr;
  }
  const PlaneFormat format = {rows.columns(), rows.rows(), 1};
  std::vector<uint8_t> packed(format.bytes(format.width));
  for (auto& [set, mask] : masks) {
    mask = new_record_like(*mask_of(partners[0]));
    if (!mask || !image_store_add_plane(mask->store, 0, format)) return false;
    mask->window = {0, 0, format.width, format.height};
    mask->polarity = true;
  }
  for (int32_t row = 0; row < rows.rows(); ++row) {
    if (!rows.read(row, painters)) return false;
    for (uint16_t& set : painters) set = painted_as[set & there];
    for (auto& [set, mask] : masks) {
      std::ranges::transform(painters, bits.begin(),
                             [&](uint16_t own) { return uint16_t(own == set); });
      pack_samples(1, bits.data(), bits.size(), packed.data());
      if (!mask->store.planes[0]->write_row(packed.data())) return false;
    }
  }
  for (auto& [set, mask] : masks) image_store_complete(mask->store);
  return true;
}

// ---------------------------------------------------------------- clips

bool contains(const pixel_box& outer, const pixel_box& inner, int32_t tolerance) {
  return outer.x1 - tolerance <= inner.x1 && outer.y1 - tolerance <= inner.y1 &&
         outer.x2 + tolerance >= inner.x2 && outer.y2 + tolerance >= inner.y2;
}

// What is to be seen of the partners, and what of several; the larger ones first, so that each
// lies below those with more plates.
std::vector<pixel_box> find_regions(std::span<const joined_object> partners, int32_t tolerance) {
  constexpr size_t kMostRegions = 32;
  std::vector<pixel_box> regions;
  auto add = [&](const pixel_box& box) {
    auto same = [&](const pixel_box& other) {
      return contains(box, other, tolerance) && contains(other, box, tolerance);
    };
    if (regions.size() < kMostRegions && std::ranges::none_of(regions, same))
      regions.push_back(box);
  };
  for (const joined_object& partner : partners) add(partner.bounds);
  // The list grows while it is walked, so intersections are intersected again, until nothing new
  // turns up or the limit is reached. Two boxes of 100 by 100, shifted by 50 in x, give three
  // regions, the last of 50 by 100.
  for (size_t i = 1; i < regions.size(); ++i) {
    for (size_t k = 0; k < i; ++k) {
      if (pixel_box common; intersect(regions[i], regions[k], common)) add(common);
    }
  }
  std::ranges::stable_sort(regions, std::greater(), pixels_in);
  return regions;
}

// ---------------------------------------------------------------- parts

int64_t samples_in(const joined_object& joined) {
  const image_geometry& geometry = record_of(joined).geometry;
  return int64_t{geometry.width} * geometry.height;
}

bool have_one_grid(std::span<const joined_object> partners) {
  return std::ranges::all_of(partners, [&](const joined_object& partner) {
    const image_geometry &one = record_of(partners[0]).geometry, &own = record_of(partner).geometry;
    return one.width == own.width && one.height == own.height;
  });
}

// Cuts one run of partners into regions and, where there are masks, into sets of partners that
// paint the same pixels. The sources stay in place and are marked; the parts come behind them.
class PictureParts {
 public:
  PictureParts(JoinedObjects& objects, uint32_t first, uint32_t end)
      : objects_(objects), partners_(objects.all().subspan(first, end - first)), end_(end) {}

  bool run();

 private:
  const joined_object& finest_of(PartnerSet set) const;
  bool add_part(const pixel_box& region, PartnerSet set, image_dl_record* mask);
  bool add_region(const pixel_box& region, PartnerSet there);

  JoinedObjects& objects_;
  const std::span<joined_object> partners_;
  const uint32_t end_;
};

const joined_object& PictureParts::finest_of(PartnerSet set) const {
  // The set must not be empty, or this would be no valid index. Of pictures with equally many
  // samples the earlier one stays.
  size_t finest = size_t(std::countr_zero(set));
  for (size_t i = finest; i < partners_.size(); ++i) {
    if ((set >> i & 1) && samples_in(partners_[i]) > samples_in(partners_[finest])) finest = i;
  }
  return partners_[finest];
}

bool PictureParts::add_part(const pixel_box& region, PartnerSet set, image_dl_record* mask) {
  const joined_object& like = finest_of(set);
  auto* part = static_cast<dl_image*>(dl_object_alias(mm_pool_dl, *like.object));
  if (!part) return false;
  // The alias shares its colour with the source, which will be freed on its own. The part needs a
  // reference before the other partners' inks are merged into it.
  dl_color_addref(part->color);
  // For a stencil the mask is the whole record. A picture gets a record of its own instead, with
  // the mask hanging from it.
  part->record = mask;
  if (part->kind == DlKind::image) {
    if (!(part->record = new_record_like(record_of(like)))) return false;
    part->record->mask = mask;
  }
  part->record->bounds = region;
  if (like.bounds != region && !(part->state = dl_state_within(*part->state, region))) return false;
  for (size_t i = 0; i < partners_.size(); ++i) {
    if ((set >> i & 1) && !dl_color_merge_override(part->color, partners_[i].object->color))
      return false;
  }
  // Parts are queued until finish(), and the held objects don't move meanwhile. That keeps
  // `partners_` and `end_` valid for the whole run.
  return objects_.add_part(part, region, end_);
}

bool PictureParts::add_region(const pixel_box& region, PartnerSet there) {
  if (!mask_of(partners_[0])) return add_part(region, there, nullptr);
  std::map<PartnerSet, image_dl_record*> masks;
  return separate_masks(partners_, there, masks) && std::ranges::all_of(masks, [&](auto& part) {
           return add_part(region, part.first, part.second);
         });
}

bool PictureParts::run() {
  const bool one_grid = have_one_grid(partners_);
  // Boxes that differ by no more than the reach are taken as one when the grids agree; pictures of
  // different resolution get no such tolerance.
  const int32_t tolerance = one_grid ? objects_.reach() : 0;
  const std::vector<pixel_box> regions = find_regions(partners_, tolerance);
  MaskComparison masks;
  if (mask_of(partners_[0]) && !masks.run(partners_)) return false;
  // Partners that agree in area and grid, with masks that are the same or just spread, stay whole
  // and unmarked. Without masks nothing has been counted, so same() holds.
  if (one_grid && regions.size() == 1 && (masks.same() || masks.spread())) return true;
  for (const pixel_box& region : regions) {
    PartnerSet there = 0;
    for (size_t i = 0; i < partners_.size(); ++i)
      there |= PartnerSet{contains(partners_[i].bounds, region, tolerance)} << i;
    if (!add_region(region, there)) return false;
  }
  // add_to_page() will free these instead of painting them, so they are marked only after all
  // parts have been made.
  for (joined_object& partner : partners_) partner.is_source = true;
  return true;
}

}  // namespace

bool recombine_separate_pictures(JoinedObjects& objects) {
  const std::span<joined_object> all = objects.all();
  for (size_t first = 0, end; first < all.size(); first = end) {
    for (end = first + 1; end < all.size() && all[end].partner;) ++end;
    const DlKind kind = all[first].object->kind;
    auto differs = [kind](const joined_object& each) { return each.object->kind != kind; };
    if (end - first > 1 && end - first <= kMostPartners &&
        (kind == DlKind::stencil || kind == DlKind::image) &&
        std::ranges::none_of(all.subspan(first, end - first), differs) &&
        !PictureParts(objects, uint32_t(first), uint32_t(end)).run()) {
      return false;
    }
  }
  return objects.finish();
}

}  // namespace rip
