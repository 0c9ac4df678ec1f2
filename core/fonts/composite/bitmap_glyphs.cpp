// addglyph, removeglyphs and removeall.
#include "core/fonts/composite/bitmap_glyphs.h"

#include <algorithm>

#include "core/fonts/character_cache.h"
#include "core/fonts/fonts.h"
#include "core/fonts/kept_records.h"
#include "core/interp/access.h"
#include "core/interp/names.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Stores the bitmaps that a job defines for its fonts, by font id and then by CID in 256 buckets,
// and turns them into outlines. The operators check their operands before they change the store,
// and pop them only after success. Whenever they replace or remove a bitmap, the character cache
// is told to forget that CID, since it may still hold what was drawn from it. A restore hook drops
// the fonts whose dictionary is newer than the level restored to.
struct BitmapFont {
  static constexpr uint32_t kBuckets = 256;

  int32_t fid;
  const dict_body* defined;
  KeptRecords<bitmap_glyph> buckets[kBuckets] = {};
  BitmapFont* next = nullptr;

  // The cast makes negative CIDs usable too: -1 goes to bucket 255, and 300 to bucket 44.
  KeptRecords<bitmap_glyph>& bucket(int64_t cid) { return buckets[uint32_t(cid) % kBuckets]; }
  bool remove(int32_t first, int32_t last);
};
KeptRecords<BitmapFont> fonts;

bool BitmapFont::remove(int32_t first, int32_t last) {
  bool any = false;
  // Consecutive CIDs lie in different buckets, so after 256 steps every bucket has been visited
  // and the test on the whole range has done the rest. Counting in 64 bits keeps the loop from
  // overflowing when last is INT32_MAX.
  for (int64_t cid = first; cid <= last && cid - first < kBuckets; ++cid) {
    any |= bucket(cid).drop(
        [&](const bitmap_glyph& glyph) { return first <= glyph.cid && glyph.cid <= last; });
  }
  return any;
}

BitmapFont* find_font(int32_t fid) {
  return fonts.find([fid](const BitmapFont& font) { return font.fid == fid; });
}

void remove_glyphs(int32_t fid, int32_t first, int32_t last) {
  BitmapFont* font = find_font(fid);
  // The cache is only searched when a bitmap was really there.
  if (font && font->remove(first, last)) cache_forget_cids(fid, first, last);
}

bool forget_bitmap_fonts(int level) {
  fonts.drop([level](BitmapFont& font) {
    if (!mm_vm_is_newer(level / 2, font.defined)) return false;
    font.remove(INT32_MIN, INT32_MAX);
    return true;
  });
  return true;
}

// The topmost of so many operands.
bool bitmap_font_check(int operands, int32_t& fid) {
  if (operand_count() < operands) return raise_error(PsError::stackunderflow);
  const ps_object& font = operand(0);
  if (!font.is(PsType::dict)) return invalid_font();
  if (!readable(font)) return raise_error(PsError::invalidaccess);
  int32_t type;
  // Set before the font has been checked, so it means nothing unless the answer is true.
  fid = font_value(font, sys::FID).integer;
  return (is_font(font) && font_integer(font, sys::FontType, kCidBitmaps, kCidBitmaps, type)) ||
         invalid_font();
}

// The numbers are those of setcachedevice or setcachedevice2.
bool read_metrics(const ps_object& array, glyph_metrics& metrics) {
  double v[10] = {};
  for (int i = 0; i < array.length; ++i) {
    bool whole;
    if (!number_object_to_double(v[i], whole, array.array[i])) return false;
    // Elements 2 to 5 are the box, which counts pixels and so must be whole numbers.
    if (i >= 2 && i < 6 && !whole) return raise_error(PsError::typecheck);
  }
  metrics = {.width = {v[0], v[1]},
             .box = {v[2], v[3], v[4], v[5]},
             .width1 = {v[6], v[7]},
             .vertical = {v[8], v[9]},
             .has_vertical = array.length == 10};
  return (v[2] <= v[4] && v[3] <= v[5]) || raise_error(PsError::rangecheck);
}

size_t bytes_in_row(const ps_box& box) {
  // The right edge is exclusive: a box from 0 to 10 needs 2 bytes a row.
  return (static_cast<size_t>(box.x2 - box.x1) + 7) / 8;
}

}  // namespace

bool bitmap_glyph::to_outline(GlyphOutline& outline) const {
  const ps_box& box = metrics.box;
  const auto left = static_cast<int32_t>(box.x1), right = static_cast<int32_t>(box.x2);
  const uint8_t* row = rows.get();
  for (auto y = static_cast<int32_t>(box.y1); row && y < box.y2; ++y, row += bytes_in_row(box)) {
    // The leftmost pixel is the highest bit of its byte. A row 0x70 with left at 0 gives one
    // rectangle from x 1 to 4.
    auto is_set = [&](int32_t x) { return row[(x - left) / 8] & 0x80 >> (x - left) % 8; };
    for (int32_t x = left; x < right;) {
      while (x < right && !is_set(x)) ++x;
      const int32_t start = x;
      while (x < right && is_set(x)) ++x;
      // No run is left when the row ended in clear pixels.
      if (x > start &&
          !(outline.moveto(start, y) && outline.lineto(x, y) && outline.lineto(x, y + 1) &&
            outline.lineto(start, y + 1) && outline.closepath())) {
        return false;
      }
    }
  }
  return true;
}

// The glyph still belongs to the store: the pointer is good until the CID is removed or replaced.
const bitmap_glyph* bitmap_cid_glyph_source(int32_t fid, int32_t cid) {
  BitmapFont* font = find_font(fid);
  if (!font) return nullptr;
  return font->bucket(cid).find([cid](const bitmap_glyph& glyph) { return glyph.cid == cid; });
}

void bitmap_glyphs_init() {
  fonts.forget();
  register_restore_hook(forget_bitmap_fonts);
}

namespace op {

bool addglyph() {
  int32_t fid;
  if (!bitmap_font_check(4, fid)) return false;
  const ps_object &cid = operand(1), &bitmap = operand(2), &numbers = operand(3);
  if (!cid.is(PsType::integer) || !bitmap.is(PsType::string) || !numbers.is_array() ||
      (numbers.length != 6 && numbers.length != 10)) {
    return raise_error(PsError::typecheck);
  }
  if (!readable(bitmap) || !readable(numbers)) return raise_error(PsError::invalidaccess);
  glyph_metrics metrics;
  if (!read_metrics(numbers, metrics)) return false;
  const size_t size =
      bytes_in_row(metrics.box) * static_cast<size_t>(metrics.box.y2 - metrics.box.y1);
  // A longer string is accepted; the bytes after the last row are ignored.
  if (bitmap.length < size) return raise_error(PsError::rangecheck);
  // All memory is obtained before the old bitmap goes, so that a failure leaves it in place.
  auto glyph = pool_new<bitmap_glyph>(mm_pool_temp, cid.integer, metrics, nullptr);
  if (!glyph || (size > 0 && !(glyph->rows = pool_array<uint8_t>(mm_pool_temp, size))))
    return false;
  std::copy_n(bitmap.string, size, glyph->rows.get());
  BitmapFont* font = find_font(fid);
  if (!font) {
    auto made = pool_new<BitmapFont>(mm_pool_temp, fid, original_font(operand(0)).dict);
    if (!made) return false;
    font = fonts.add(std::move(made));
  }
  // Keeps one bitmap at most for each CID, and has the cache forget the old one.
  remove_glyphs(fid, cid.integer, cid.integer);
  font->bucket(cid.integer).add(std::move(glyph));
  pop_operands(4);
  return true;
}

bool removeglyphs() {
  int32_t fid;
  if (!bitmap_font_check(3, fid)) return false;
  const ps_object &first = operand(2), &last = operand(1);
  if (!first.is(PsType::integer) || !last.is(PsType::integer)) {
    return raise_error(PsError::typecheck);
  }
  if (first.integer < 0 || first.integer > last.integer) return raise_error(PsError::rangecheck);
  remove_glyphs(fid, first.integer, last.integer);
  pop_operands(3);
  return true;
}

bool removeall() {
  int32_t fid;
  if (!bitmap_font_check(1, fid)) return false;
  // The range includes negative CIDs, which addglyph accepts but removeglyphs refuses.
  remove_glyphs(fid, INT32_MIN, INT32_MAX);
  pop_operands(1);
  return true;
}

}  // namespace op
}  // namespace rip
