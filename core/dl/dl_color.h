// Display-list colours: the device colour that an object paints, as colorants with their tint
// levels. Colours never change and are shared: equal ones are one entry, found through a table.
//
// Levels are additive: 0 is full ink, the colorant's top level is bare paper. The function names
// that say white and black are named after the value: white is 0 everywhere and puts full ink,
// black is the top level everywhere and leaves paper.
//
// Entries live in the page's pool and go with it, so whoever keeps one across pages registers with
// dl_page_reset or forgets it there.
#pragma once

#include <cstdint>
#include <span>

namespace rip {

struct dl_object;

// Colorant numbers that are no colorant.
enum ColorantIndex : int32_t { kColorantAll = -1, kColorantNone = -2, kNoColorant = -3 };

enum class ColorKind : uint8_t {
  white = 1,  // full ink in every colorant
  black = 2,  // paper in every colorant
  colorants = 3,
  none = 4,  // paints nothing
};

// What the second colorant list of a colour says.
enum class Overprint : uint8_t {
  absent,
  dropped,  // dl_color_drop_overprinted takes these colorants out of the colour
  kept,     // the colour keeps its levels, and the renderer combines these colorants
};

struct dl_color_entry {
  uint32_t references;  // 0: kept by the table in case the colour comes back
  uint16_t node;        // its place in the table, 0 when it has none
  uint16_t listed;      // colorants listed
  uint16_t overprinted;
  ColorKind kind;
  Overprint overprint;
  bool all_further;  // one more level holds for every colorant after the last one listed
  // Behind the header, 16 bits each: the colorants in ascending order, their levels, the level for
  // all further ones, the overprinted colorants in ascending order.

  const uint16_t* colorants() const { return reinterpret_cast<const uint16_t*>(this + 1); }
  const uint16_t* levels() const { return colorants() + listed; }
  const uint16_t* overprint_list() const { return levels() + level_count(); }
  int level_count() const { return listed + all_further; }
};

// Flags of a colour, copied into the objects that take it (DlObjectFlag).
enum DlColorFlag : uint8_t {
  kColorOfSpot = 0x01,    // other inks stand for a spot ink
  kColorKnockout = 0x08,  // colorants that the colour lacks are painted as the background
  kColorNoMark = 0x40,    // painting does not enlarge the marked area of the page
  kColorOnSpots = 0x80,   // it may overprint some of those
};

// A colour being read or built. It owns one reference to its entry.
struct dl_color_cursor {
  dl_color_entry* entry = nullptr;
  uint8_t color_flags = 0;
  int32_t current_index = kNoColorant;  // of the last seek or step of a walk
  uint16_t current_value = 0;

  ColorKind kind() const { return entry->kind; }
};

// Where the last link of a colour chain leaves the colour to paint in.
extern dl_color_cursor current_dl_color;

// ---- references. A slot is a place that holds a reference to a colour, or null.

// The destination's old reference is not released.
void dl_color_assign(dl_color_entry*& destination, dl_color_entry* source);
void dl_color_addref(dl_color_entry* entry);
void dl_color_unref(dl_color_entry*& slot);
void dl_color_release(dl_color_cursor& cursor);
void dl_color_cursor_move(dl_color_cursor& destination, dl_color_cursor& source);
void dl_color_cursor_copy(dl_color_cursor& destination, const dl_color_cursor& source);
void dl_color_cursor_from_slot(dl_color_entry* slot, dl_color_cursor& cursor);
// Without taking a reference, for reading only.
dl_color_cursor dl_color_open(dl_color_entry* entry);
// The slot releases what it held.
void dl_color_cursor_set(dl_color_entry*& slot, const dl_color_cursor& cursor);
void dl_color_set_none(dl_color_entry*& slot);

// The object's colour and its colour flags.
void dl_object_open_color(const dl_object& object, dl_color_cursor& cursor);
void dl_object_set_color(dl_object& object, const dl_color_cursor& cursor);
void dl_object_take_color(dl_object& object, dl_color_cursor& cursor);

// ---- the colours that are always there and never counted

void dl_color_get_white(dl_color_cursor& cursor);  // full ink
void dl_color_get_black(dl_color_cursor& cursor);  // paper
void dl_color_get_none(dl_color_cursor& cursor);
bool dl_color_is_none(const dl_color_entry* entry);
bool dl_color_slot_is_white(const dl_color_entry* entry);  // full ink

// ---- making colours. False after VMerror. The cursor releases what it held before.

// Colorants in ascending order. A first kColorantAll gives its level to all colorants after the
// last one listed; a first kColorantNone makes the colour that paints nothing. `flags` takes
// DlColorFlag.
[[nodiscard]] bool dl_color_make(int count, const int32_t* colorants, const uint16_t* levels,
                                 dl_color_cursor& cursor, uint8_t flags);

enum class OverprintList {
  drop = 1,          // these colorants are to be left out
  keep = 2,          // these are to be combined
  keep_unlisted = 3  // all of the colour's colorants but these are to be combined
};
enum class OverprintMerge { intersect = 1, unite = 2, replace = 3 };
[[nodiscard]] bool dl_color_set_overprint(OverprintList kind, OverprintMerge mode, int count,
                                          const int32_t* colorants, dl_color_cursor& cursor);
[[nodiscard]] bool dl_color_copy_overprint(dl_color_cursor& cursor, const dl_color_cursor& other);
bool dl_color_overprint_is_kept(const dl_color_cursor& cursor);
[[nodiscard]] bool dl_color_drop_overprinted(dl_color_cursor& cursor);

[[nodiscard]] bool dl_color_set_colorant_value(dl_color_cursor& cursor, int32_t colorant,
                                               uint16_t level);
// The colorants of `source` with other levels.
[[nodiscard]] bool dl_color_replace_values(dl_color_cursor& cursor, const dl_color_cursor& source,
                                           std::span<const uint16_t> levels);
// The weighted sum of colours with the same colorants.
[[nodiscard]] bool dl_color_blend(std::span<const double> weights, dl_color_cursor& result,
                                  std::span<const dl_color_cursor* const> sources);
// The larger level of the two, at least 1, where they differ.
[[nodiscard]] bool dl_color_max_values(dl_color_cursor& cursor, const dl_color_cursor& other);
[[nodiscard]] bool dl_color_remove_colorant(dl_color_cursor& cursor, int32_t colorant);
[[nodiscard]] bool dl_color_slot_remove_colorant(dl_color_entry*& slot, int32_t colorant);

// The slot's colour with the other's colorants added. A colorant that both have raises
// undefinedresult in the first form and keeps the slot's level in the second.
[[nodiscard]] bool dl_color_merge_disjoint(dl_color_entry*& slot, dl_color_entry* other);
[[nodiscard]] bool dl_color_merge_override(dl_color_entry*& slot, dl_color_entry* other);

// ---- questions

ColorKind dl_color_kind(const dl_color_cursor& cursor);
int dl_color_colorant_count(const dl_color_entry* entry);
bool dl_color_cursor_equal(const dl_color_cursor& a, const dl_color_cursor& b);
bool dl_color_same_colorants(const dl_color_entry* a, const dl_color_entry* b);
bool dl_color_colorants_overlap(const dl_color_entry* a, const dl_color_entry* b);
// True when `other` has a colorant that the cursor's colour lacks.
bool dl_color_adds_colorants(const dl_color_cursor& cursor, const dl_color_cursor& other);

// True and the level when the colour has one for the colorant; for kColorantAll, that of all
// further colorants. The cursor moves there.
bool dl_color_colorant_value(dl_color_cursor& cursor, int32_t colorant, uint16_t& level);
// True when the renderer must combine the colorant with what lies below, or the colour lacks it;
// otherwise the cursor's current_value is its level.
bool dl_color_lookup_colorant(dl_color_cursor& cursor, int32_t colorant);

enum class ColorStep { end = 1, colorant = 2, all_further = 3, extreme = 4, none = 5 };
struct ColorWalk {
  int position = 0;
};
// The next colorant in order. `extreme` is white or black, which list none.
ColorStep dl_color_next_colorant(dl_color_cursor& cursor, ColorWalk& walk, int32_t& colorant,
                                 uint16_t& level);

// ---- the page

// At start-up, and whenever the page's pool is dropped: every entry is forgotten.
void dl_color_table_init();
void dl_color_purge_unreferenced();

}  // namespace rip
