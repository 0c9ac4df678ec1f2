// Characters that have been drawn before, as stencils: by font, by size and orientation, by glyph.
//
// Stencils on the page's display list stay until that page has been rendered; everything else goes
// when memory is needed.
#pragma once

#include "core/geometry/bitmap_form.h"
#include "core/graphics/gstate_text.h"
#include "core/interp/low_memory.h"

namespace rip {

struct cache_glyph_entry {
  ps_object key;      // the glyph's name, or its code; null: never found again
  bitmap_form* form;  // null when there is nothing to paint
  ps_point origin;    // from the current point to the form's top left pixel
  ps_point advance;   // in device space
  uint32_t last_use;  // generation of the page that painted it last; 0 none
  uint8_t wmode;
  cache_glyph_entry* next;          // in its bucket
  uint32_t uses = 0;                // on the page that painted it last
  bitmap_form* replaced = nullptr;  // what that page painted before the form was compressed
};

// An entry's place in a list that it can leave by itself.
template <typename Entry>
struct cache_link {
  Entry* next = nullptr;
  Entry** place = nullptr;  // what points to the entry; null while it is in no list
};

struct cache_matrix_entry {
  static constexpr size_t kBuckets = 32;

  ps_matrix matrix;  // glyph space to device space
  cache_glyph_entry* buckets[kBuckets];
  cache_matrix_entry* next;
  cache_font_entry* font = nullptr;
  cache_matrix_entry* chained = nullptr;  // in the hash table
  cache_link<cache_matrix_entry> named =
      {};  // among those with glyph names that a restore can take
};

// Finds the entries of the current font and size, for as long as the text state stays as it is.
void cache_bind(gstate_text& text);

// Null when the glyph has not been cached.
cache_glyph_entry* cache_find(const gstate_text& text, const ps_object& key);

// True when a stencil of that size may be kept.
bool cache_accepts(int64_t width, int64_t height);

// A new glyph of the font, with a cleared form unless width or height are 0; null when there is no
// memory, which is no error: the character is then drawn without the cache.
cache_glyph_entry* cache_add(gstate_text& text, const ps_object& key, int32_t width,
                             int32_t height);
// The form is complete: it is kept in as little memory as it needs.
void cache_finish(cache_glyph_entry& entry);
// Before the glyph is put on the page; its form may be another afterwards.
void cache_note_use(cache_glyph_entry& entry);
// Takes back what cache_add has given and nothing has painted yet.
void cache_remove(const gstate_text& text, cache_glyph_entry* entry);

// What was drawn for these CIDs of a font is never found again.
void cache_forget_cids(int32_t fid, int32_t first, int32_t last);

// Neither are stencils without an outline, so that they are drawn again for trapping.
void char_cache_invalidate_untrapped();

// Keeps every entry where it is for as long as one lives.
class CharacterCacheLock {
 public:
  CharacterCacheLock() { ++count; }
  ~CharacterCacheLock() { --count; }
  CharacterCacheLock(const CharacterCacheLock&) = delete;
  CharacterCacheLock& operator=(const CharacterCacheLock&) = delete;
  static inline int count = 0;

 private:
  PartialPaintLock no_paint_;  // and memory is looked at again afterwards
};

// Between two characters: keeps the cache within its limits.
extern bool cache_over_limit;
void cache_trim();

// Frees what no page in progress needs, until a share of the bytes is left; 0 frees all of it. True
// when something was freed.
bool font_cache_purge(int percent_kept = 0);

struct cache_status {
  int32_t bytes;  // of the stencils
  int32_t matrices;
  int32_t matrix_limit;
  int32_t glyphs;
  int32_t glyph_limit;
};
cache_status character_cache_status();
size_t char_cache_memory();  // as vmstatus counts it

// At start-up, before and after the limits of caches are known.
void character_cache_init();
void character_cache_limits_init();

}  // namespace rip
