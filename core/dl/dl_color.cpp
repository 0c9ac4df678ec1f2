// The table of display-list colours, and the operations that make new colours from old ones.
#include "core/dl/dl_color.h"

#include <algorithm>
#include <cstring>

#include "core/dl/display_list.h"
#include "core/interp/errors.h"

namespace rip {

// Keeps the colours of display-list objects as shared, reference-counted entries in the page's
// pool. To change a colour, a function copies its entry into a Draft, alters that and interns it,
// which finds an equal entry in a hash table or makes a new one; a shared entry's contents are
// never altered. Slots in objects and cursors in painting code each own a reference, apart from
// cursors opened directly on a slot. The constant colours lie outside the pool and aren't counted.
// dl_color_table_init has to run before the first colour is interned and whenever the pool is
// reset.
dl_color_cursor current_dl_color;

namespace {

// ---------------------------------------------------------------- the three constant colours

dl_color_entry constant_colors[] = {
    {1, 0, 0, 0, ColorKind::white, Overprint::absent, false},
    {1, 0, 0, 0, ColorKind::black, Overprint::absent, false},
    {1, 0, 0, 0, ColorKind::none, Overprint::absent, false},
};

// The indices follow the order of constant_colors, so the two have to change together.
dl_color_entry* constant_color(ColorKind kind) {
  return &constant_colors[kind == ColorKind::white ? 0 : kind == ColorKind::black ? 1 : 2];
}

// entry_new makes no other kind than colorants, so the kind alone tells whether an entry is
// counted and may be freed.
bool is_constant(const dl_color_entry* entry) {
  return entry->kind != ColorKind::colorants;
}

// ---------------------------------------------------------------- the table

// A fixed number of nodes, so that looking a colour up stays cheap however many a page has. When
// they run out, the colour that went out of use first gives its node up, then the oldest one in
// use, which stays valid but can't be found any more.
constexpr int kNodes = 4078;
// A full table has two nodes to a chain on average.
constexpr int kChains = 2039;

// Nodes are linked by index. In a chain 0 ends the links, while the lists run in a circle through
// their heads.
struct Link {
  uint16_t previous;
  uint16_t next;
};

// The last nodes are the heads of the three lists that each node is in one of.
enum ListHead : uint16_t { kSpare = kNodes + 1, kInUse, kUnused, kAllNodes };

// Nodes count from 1, so that 0 can mean none. The list heads are numbered right behind the last
// node, which lets in_list hold both and spares the list functions a special case for the ends.
struct ColorTable {
  dl_color_entry* entry[kNodes + 1];
  uint16_t chain[kChains];  // first node, 0: none
  Link in_chain[kNodes + 1];
  uint16_t chain_of[kNodes + 1];
  Link in_list[kAllNodes];
} table;

// The node's own link is left stale, so it must join a list again before it can be removed another
// time.
void list_remove(uint16_t node) {
  Link link = table.in_list[node];
  table.in_list[link.previous].next = link.next;
  table.in_list[link.next].previous = link.previous;
}

// The front holds the newest node, so the one before the head is the oldest. node_take relies on
// that.
void list_to_front(uint16_t head, uint16_t node) {
  uint16_t next = table.in_list[head].next;
  table.in_list[node] = {head, next};
  table.in_list[next].previous = node;
  table.in_list[head].next = node;
}

// A node without a predecessor is the first of its chain, so the chain's start moves on. chain_of
// remembers which chain that is, without hashing the colour again.
void chain_remove(uint16_t node) {
  Link link = table.in_chain[node];
  if (link.previous) {
    table.in_chain[link.previous].next = link.next;
  } else {
    table.chain[table.chain_of[node]] = link.next;
  }
  if (link.next) table.in_chain[link.next].previous = link.previous;
}

void chain_insert(uint16_t chain, uint16_t node) {
  uint16_t next = table.chain[chain];
  table.in_chain[node] = {0, next};
  if (next) table.in_chain[next].previous = node;
  table.chain[chain] = node;
  table.chain_of[node] = chain;
}

// Counted in 16-bit words. Three colorants with their levels and no overprint list take 6 words; a
// level for all further colorants adds one.
size_t body_length(const dl_color_entry& entry) {
  return size_t(entry.listed) + entry.level_count() + entry.overprinted;
}

size_t entry_size(const dl_color_entry& entry) {
  // Rounded up to a multiple of 8 bytes. entry_free works the size out again from the entry, so
  // the counts in it must stay as they were at allocation.
  return (sizeof(dl_color_entry) + 2 * body_length(entry) + 7) & ~size_t{7};
}

void entry_free(dl_color_entry* entry) {
  mm_free(mm_pool_dl, entry, entry_size(*entry));
}

// A node that is in no list and no chain.
uint16_t node_take() {
  // Goes from the cheapest loss to the dearest: a spare node, then a colour without references,
  // then one in use. A spare node is in no chain and has no entry to look after, so it is returned
  // at once.
  for (uint16_t head : {kSpare, kUnused, kInUse}) {
    uint16_t node = table.in_list[head].previous;
    if (node == head) continue;
    list_remove(node);
    if (head == kSpare) return node;
    chain_remove(node);
    // Tells dl_color_unref that the table no longer knows this entry. One still in use lives on
    // and is freed with its last reference.
    table.entry[node]->node = 0;
    if (head == kUnused) entry_free(table.entry[node]);
    return node;
  }
  return 0;
}

// ---------------------------------------------------------------- building

// No job needs more; a limit keeps the scratch colour on the stack.
constexpr int kMaxColorants = 1024;

// A colour on its way into the table.
struct Draft {
  // Counts the colorants used in both arrays. They have to ascend, because level_position and
  // merge rely on the order.
  int listed = 0;
  int overprinted = 0;
  bool all_further = false;
  Overprint overprint = Overprint::absent;
  // The level of every colorant above the last listed one. It means something only with
  // all_further.
  uint16_t further_level = 0;
  uint16_t colorants[kMaxColorants];
  uint16_t levels[kMaxColorants];
  uint16_t overprint_list[kMaxColorants];

  Draft() {}  // the arrays stay uninitialised
  explicit Draft(const dl_color_entry& entry) { copy(entry); }

  void copy(const dl_color_entry& entry) {
    listed = entry.listed;
    all_further = entry.all_further;
    std::copy_n(entry.colorants(), listed, colorants);
    std::copy_n(entry.levels(), listed, levels);
    // The entry keeps this level directly behind the listed ones.
    if (all_further) further_level = entry.levels()[listed];
    copy_overprint(entry);
  }
  void copy_overprint(const dl_color_entry& entry) {
    overprint = entry.overprint;
    overprinted = entry.overprinted;
    std::copy_n(entry.overprint_list(), overprinted, overprint_list);
  }
  void drop_overprint() {
    overprint = Overprint::absent;
    overprinted = 0;
  }
  bool add(uint16_t colorant, uint16_t level) {
    // On failure the draft is unchanged.
    if (listed == kMaxColorants) return raise_error(PsError::limitcheck);
    colorants[listed] = colorant;
    levels[listed++] = level;
    return true;
  }
};

// Whatever is hashed here must also be compared in draft_equals, or equal colours could end up in
// different chains and not be shared.
uint32_t draft_hash(const Draft& draft) {
  uint32_t hash = static_cast<uint32_t>(draft.overprint) + 8 * draft.all_further;
  auto mix = [&hash](const uint16_t* words, int count) {
    for (int i = 0; i < count; ++i) hash = (hash ^ words[i]) * 0x9E3779B1u;
  };
  mix(draft.levels, draft.listed);
  mix(draft.colorants, draft.listed);
  mix(draft.overprint_list, draft.overprinted);
  if (draft.all_further) mix(&draft.further_level, 1);
  // Brings the high bits, which the multiplications stir best, down into the low ones before the
  // caller takes the remainder.
  return hash ^ (hash >> 15);
}

bool draft_equals(const Draft& draft, const dl_color_entry& entry) {
  // The counts are compared first, which keeps the array comparisons within both colours.
  return draft.listed == entry.listed && draft.overprint == entry.overprint &&
         draft.overprinted == entry.overprinted && draft.all_further == entry.all_further &&
         std::equal(draft.levels, draft.levels + draft.listed, entry.levels()) &&
         std::equal(draft.colorants, draft.colorants + draft.listed, entry.colorants()) &&
         (!draft.all_further || draft.further_level == entry.levels()[draft.listed]) &&
         std::equal(draft.overprint_list, draft.overprint_list + draft.overprinted,
                    entry.overprint_list());
}

dl_color_entry* entry_new(const Draft& draft) {
  // A new entry starts with the caller's one reference and no node; intern gives it its node.
  dl_color_entry header = {1,
                           0,
                           static_cast<uint16_t>(draft.listed),
                           static_cast<uint16_t>(draft.overprinted),
                           ColorKind::colorants,
                           draft.overprint,
                           draft.all_further};
  auto* entry = static_cast<dl_color_entry*>(mm_alloc(mm_pool_dl, entry_size(header)));
  if (!entry) return nullptr;
  *entry = header;
  // The arrays follow the header without gaps: colorants, levels, the further level if there is
  // one, then the overprint list. body_length has to count the same parts.
  auto* words = reinterpret_cast<uint16_t*>(entry + 1);
  words = std::copy_n(draft.colorants, draft.listed, words);
  words = std::copy_n(draft.levels, draft.listed, words);
  if (draft.all_further) *words++ = draft.further_level;
  std::copy_n(draft.overprint_list, draft.overprinted, words);
  return entry;
}

// Gives the cursor the shared entry of the draft, in place of what it held.
bool intern(const Draft& draft, dl_color_cursor& cursor) {
  uint16_t chain = static_cast<uint16_t>(draft_hash(draft) % kChains);
  for (uint16_t node = table.chain[chain]; node; node = table.in_chain[node].next) {
    dl_color_entry* entry = table.entry[node];
    if (!draft_equals(draft, *entry)) continue;
    // An entry without references still waits in the unused list, so finding it again brings it
    // back into use.
    if (entry->references++ == 0) {
      list_remove(node);
      list_to_front(kInUse, node);
    }
    // The found entry has been counted already, so it survives even when the cursor held the same
    // one: 1 reference becomes 2, then 1 again.
    dl_color_unref(cursor.entry);
    cursor.entry = entry;
    return true;
  }
  // The old colour is only let go of now: the draft may have been made from it.
  dl_color_unref(cursor.entry);
  cursor.entry = entry_new(draft);
  // After a failure the cursor holds no entry, since the old one has gone.
  if (!cursor.entry) return false;
  // Taken once the entry exists, so a failed allocation costs no other colour its node.
  uint16_t node = node_take();
  table.entry[node] = cursor.entry;
  cursor.entry->node = node;
  chain_insert(chain, node);
  list_to_front(kInUse, node);
  return true;
}

// A colour without colorants paints nothing.
bool intern_or_none(const Draft& draft, dl_color_cursor& cursor) {
  if (draft.listed || draft.all_further) return intern(draft, cursor);
  dl_color_unref(cursor.entry);
  cursor.entry = constant_color(ColorKind::none);
  return true;
}

// Where the colorant's level lies in the entry's levels, or -1.
int level_position(const dl_color_entry& entry, int32_t colorant) {
  const uint16_t* first = entry.colorants();
  const uint16_t* last = first + entry.listed;
  // A short list is walked and a longer one halved. Colorants {0, 3} with all further ones give
  // position 2 for colorant 7, but -1 for colorant 1, which lies in a gap and not above the last.
  if (entry.listed <= 8) {
    const uint16_t* at = first;
    while (at < last && *at < colorant) ++at;
    if (at < last && *at == colorant) return static_cast<int>(at - first);
    // The test for a negative colorant matters when nothing is listed, because the walk then ends
    // at once for any number.
    return entry.all_further && at == last && colorant >= 0 ? entry.listed : -1;
  }
  const uint16_t* at = std::lower_bound(first, last, colorant);
  if (at < last && *at == colorant) return static_cast<int>(at - first);
  // No test for negative numbers is needed here: whatever lies above the last listed colorant is
  // positive.
  return entry.all_further && at == last ? entry.listed : -1;
}

bool in_list(const uint16_t* list, int count, int32_t colorant) {
  return std::find(list, list + count, colorant) != list + count;
}

}  // namespace

// ---------------------------------------------------------------- references

void dl_color_addref(dl_color_entry* entry) {
  if (entry && !is_constant(entry)) ++entry->references;
}

void dl_color_assign(dl_color_entry*& destination, dl_color_entry* source) {
  // The destination's old value isn't released, so it must not own a reference.
  dl_color_addref(source);
  destination = source;
}

void dl_color_unref(dl_color_entry*& slot) {
  dl_color_entry* entry = slot;
  // Cleared in any case, so the slot can't be released twice.
  slot = nullptr;
  if (!entry || is_constant(entry) || --entry->references) return;
  if (entry->node) {
    // The entry stays in its chain, where an equal colour can still find it. Its memory goes when
    // node_take needs the node or at a purge.
    list_remove(entry->node);
    list_to_front(kUnused, entry->node);
  } else {
    entry_free(entry);
  }
}

void dl_color_release(dl_color_cursor& cursor) {
  dl_color_unref(cursor.entry);
}

void dl_color_cursor_move(dl_color_cursor& destination, dl_color_cursor& source) {
  if (&destination == &source) return;
  dl_color_unref(destination.entry);
  destination = source;
  // The reference changes hands without being counted, so the source must not keep it.
  source.entry = nullptr;
}

void dl_color_cursor_copy(dl_color_cursor& destination, const dl_color_cursor& source) {
  if (&destination == &source) return;
  // Counted before the old one is released, because both cursors may hold the same entry.
  dl_color_addref(source.entry);
  dl_color_unref(destination.entry);
  destination = source;
}

void dl_color_cursor_from_slot(dl_color_entry* slot, dl_color_cursor& cursor) {
  dl_color_addref(slot);
  dl_color_unref(cursor.entry);
  // Starts from a fresh cursor, so the flags and the current colorant of the old colour don't
  // linger.
  cursor = dl_color_open(slot);
}

// Takes no reference. Whoever uses the cursor must either count one, or write its entry back to
// the slot it came from.
dl_color_cursor dl_color_open(dl_color_entry* entry) {
  dl_color_cursor cursor;
  cursor.entry = entry;
  return cursor;
}

void dl_color_cursor_set(dl_color_entry*& slot, const dl_color_cursor& cursor) {
  if (slot == cursor.entry) return;
  // The new entry is counted first; a null one is passed over by both calls.
  dl_color_addref(cursor.entry);
  dl_color_unref(slot);
  slot = cursor.entry;
}

void dl_color_set_none(dl_color_entry*& slot) {
  dl_color_unref(slot);
  slot = constant_color(ColorKind::none);
}

void dl_object_open_color(const dl_object& object, dl_color_cursor& cursor) {
  dl_color_cursor_from_slot(object.color, cursor);
  // All of the object's flags go in here. take_color_flags picks out those of the colour when they
  // are given to another object.
  cursor.color_flags = object.flags;
}

namespace {

// The flags that travel with a colour. The others belong to the object and survive a change of
// colour.
constexpr uint8_t kColorFlags = kColorOfSpot | kColorKnockout | kColorNoMark | kColorOnSpots;

void take_color_flags(dl_object& object, uint8_t flags) {
  object.flags = static_cast<uint8_t>((object.flags & ~kColorFlags) | (flags & kColorFlags));
}

}  // namespace

void dl_object_set_color(dl_object& object, const dl_color_cursor& cursor) {
  dl_color_cursor_set(object.color, cursor);
  take_color_flags(object, cursor.color_flags);
}

// Moves the cursor's reference into the object and leaves the cursor empty, where
// dl_object_set_color would count another one.
void dl_object_take_color(dl_object& object, dl_color_cursor& cursor) {
  dl_color_unref(object.color);
  object.color = cursor.entry;
  cursor.entry = nullptr;
  take_color_flags(object, cursor.color_flags);
}

// ---------------------------------------------------------------- constant colours

namespace {

void get_constant(dl_color_cursor& cursor, ColorKind kind) {
  dl_color_unref(cursor.entry);
  // The whole cursor is replaced, flags included, so a caller who wants flags has to set them
  // afterwards.
  cursor = dl_color_open(constant_color(kind));
}

}  // namespace

void dl_color_get_white(dl_color_cursor& cursor) {
  get_constant(cursor, ColorKind::white);
}
void dl_color_get_black(dl_color_cursor& cursor) {
  get_constant(cursor, ColorKind::black);
}
void dl_color_get_none(dl_color_cursor& cursor) {
  get_constant(cursor, ColorKind::none);
}
// The entry must not be null, unlike in dl_color_slot_is_white.
bool dl_color_is_none(const dl_color_entry* entry) {
  return entry->kind == ColorKind::none;
}
bool dl_color_slot_is_white(const dl_color_entry* entry) {
  return entry && entry->kind == ColorKind::white;
}

// ---------------------------------------------------------------- making colours

bool dl_color_make(int count, const int32_t* colorants, const uint16_t* levels,
                   dl_color_cursor& cursor, uint8_t flags) {
  // Not marking wins over knockout, and other flags are ignored.
  uint8_t color_flags = flags & kColorNoMark ? kColorNoMark : flags & kColorKnockout;
  if (count == 0 || colorants[0] == kColorantNone) {
    dl_color_get_none(cursor);
    cursor.color_flags = color_flags;
    return true;
  }
  Draft draft;
  int i = 0;
  // Its level holds for all colorants above the last one listed, and the rest of the arrays is the
  // list.
  if (colorants[0] == kColorantAll) {
    draft.all_further = true;
    draft.further_level = levels[0];
    i = 1;
  }
  // The cursor starts on the first listed colorant, or on kColorantAll when that stands alone: for
  // count 1, i is 1 and the minimum 0.
  int first = std::min(i, count - 1);
  // The caller has to pass the colorants in ascending order, since nothing is sorted here. A
  // negative one behind the first place is a rangecheck, and until intern runs the cursor keeps
  // its old colour.
  for (; i < count; ++i) {
    if (colorants[i] < 0 || colorants[i] > 0xffff) return raise_error(PsError::rangecheck);
    if (!draft.add(static_cast<uint16_t>(colorants[i]), levels[i])) return false;
  }
  if (!intern(draft, cursor)) return false;
  cursor.color_flags = color_flags;
  cursor.current_index = colorants[first];
  cursor.current_value = levels[first];
  return true;
}

namespace {

// The list that dl_color_set_overprint asks for, in ascending order; its length.
int overprint_request(OverprintList kind, int count, const int32_t* colorants,
                      const dl_color_entry& entry, uint16_t* list) {
  int length = 0;
  if (kind == OverprintList::keep_unlisted) {
    // Takes the colour's own colorants that the caller didn't name. They come out ascending
    // because the entry lists them so.
    for (int i = 0; i < entry.listed; ++i) {
      int32_t colorant = entry.colorants()[i];
      if (std::find(colorants, colorants + count, colorant) == colorants + count) {
        list[length++] = static_cast<uint16_t>(colorant);
      }
    }
    return length;
  }
  for (int i = 0; i < count && length < kMaxColorants; ++i) {
    if (colorants[i] >= 0) list[length++] = static_cast<uint16_t>(colorants[i]);
  }
  // The set operations in merge_overprint need ascending lists without repeats: {7, 2, -1, 2}
  // becomes {2, 7}.
  std::sort(list, list + length);
  return static_cast<int>(std::unique(list, list + length) - list);
}

void merge_overprint(Draft& draft, Overprint kind, OverprintMerge mode, const uint16_t* list,
                     int length) {
  // The list is replaced when there was none, when the caller asks for it, or when a kept list
  // meets a dropped one. An empty list then leaves no overprint at all.
  if (draft.overprint == Overprint::absent || mode == OverprintMerge::replace ||
      (draft.overprint == Overprint::dropped && kind == Overprint::kept)) {
    draft.overprint = length ? kind : Overprint::absent;
    draft.overprinted = length;
    std::copy_n(list, length, draft.overprint_list);
    return;
  }
  // A union can be as long as both lists together before it is cut to the limit. From {1, 3} and
  // {3, 5}, uniting makes {1, 3, 5} and intersecting {3}. The draft's own kind stays.
  uint16_t merged[2 * kMaxColorants];
  const uint16_t* own = draft.overprint_list;
  uint16_t* end =
      mode == OverprintMerge::unite
          ? std::set_union(own, own + draft.overprinted, list, list + length, merged)
          : std::set_intersection(own, own + draft.overprinted, list, list + length, merged);
  draft.overprinted = std::min<int>(static_cast<int>(end - merged), kMaxColorants);
  std::copy_n(merged, draft.overprinted, draft.overprint_list);
}

}  // namespace

bool dl_color_set_overprint(OverprintList kind, OverprintMerge mode, int count,
                            const int32_t* colorants, dl_color_cursor& cursor) {
  // The constant colours are shared by the whole program and can't carry a list.
  if (cursor.kind() != ColorKind::colorants) return true;
  uint16_t list[kMaxColorants];
  int length = overprint_request(kind, count, colorants, *cursor.entry, list);
  // With no list before and none asked for, interning would only find the same colour again.
  if (cursor.entry->overprint == Overprint::absent && length == 0) return true;
  Draft draft(*cursor.entry);
  merge_overprint(draft, kind == OverprintList::drop ? Overprint::dropped : Overprint::kept, mode,
                  list, length);
  return intern(draft, cursor);
}

bool dl_color_copy_overprint(dl_color_cursor& cursor, const dl_color_cursor& other) {
  if (cursor.entry == other.entry || cursor.kind() != ColorKind::colorants) return true;
  Draft draft(*cursor.entry);
  const dl_color_entry& from = *other.entry;
  if (draft.overprint == Overprint::absent) {
    draft.copy_overprint(from);
    if (draft.overprint == Overprint::absent) return true;
  } else {
    // A colour without a list counts here as one that keeps nothing. A kept list thus comes out
    // empty, while a dropped one is removed altogether.
    merge_overprint(draft,
                    from.overprint == Overprint::dropped ? Overprint::dropped : Overprint::kept,
                    OverprintMerge::intersect, from.overprint_list(), from.overprinted);
  }
  return intern(draft, cursor);
}

bool dl_color_overprint_is_kept(const dl_color_cursor& cursor) {
  return cursor.entry->overprint == Overprint::kept;
}

bool dl_color_drop_overprinted(dl_color_cursor& cursor) {
  const dl_color_entry& entry = *cursor.entry;
  if (entry.overprint != Overprint::dropped || entry.overprinted == 0) return true;
  Draft draft(entry);
  draft.listed = 0;
  // Takes the colorants on the dropped list out of the colour: {0, 1, 2, 3} with {1, 3} dropped
  // becomes {0, 2}. The cursor still holds the entry, so it can be read while the draft is
  // rebuilt.
  for (int i = 0; i < entry.listed; ++i) {
    if (in_list(entry.overprint_list(), entry.overprinted, entry.colorants()[i])) continue;
    if (!draft.add(entry.colorants()[i], entry.levels()[i])) return false;
  }
  draft.drop_overprint();
  return intern_or_none(draft, cursor);
}

bool dl_color_set_colorant_value(dl_color_cursor& cursor, int32_t colorant, uint16_t level) {
  if (cursor.kind() != ColorKind::colorants) return true;
  int position = level_position(*cursor.entry, colorant);
  // A colorant that the colour lacks isn't added, and this counts as success.
  if (position < 0 || cursor.entry->levels()[position] == level) return true;
  // For a colorant above the last listed one, the level of all further ones changes, not just its
  // own.
  Draft draft(*cursor.entry);
  (position < draft.listed ? draft.levels[position] : draft.further_level) = level;
  return intern(draft, cursor);
}

bool dl_color_replace_values(dl_color_cursor& cursor, const dl_color_cursor& source,
                             std::span<const uint16_t> levels) {
  if (source.kind() != ColorKind::colorants) {
    dl_color_cursor_copy(cursor, source);
    return true;
  }
  Draft draft(*source.entry);
  // Missing levels keep the source's values and surplus ones are ignored, so a list of the wrong
  // length can't overrun the draft.
  std::copy_n(levels.data(), std::min<size_t>(levels.size(), draft.listed), draft.levels);
  if (draft.all_further && levels.size() > size_t(draft.listed)) {
    draft.further_level = levels[draft.listed];
  }
  return intern(draft, cursor);
}

bool dl_color_blend(std::span<const double> weights, dl_color_cursor& result,
                    std::span<const dl_color_cursor* const> sources) {
  uint8_t flags = sources[0]->color_flags;
  if (sources[0]->kind() != ColorKind::colorants) {
    dl_color_cursor_copy(result, *sources[0]);
    return true;
  }
  // One more than the limit, for the level of all further colorants.
  uint16_t levels[kMaxColorants + 1];
  int count = sources[0]->entry->level_count();
  for (int i = 0; i < count; ++i) {
    double sum = 0;
    for (size_t k = 0; k < sources.size(); ++k) {
      const dl_color_entry& source = *sources[k]->entry;
      // Levels are matched by position and not by colorant, so the sources should list the same
      // colorants as the first. A source with fewer levels adds nothing to this sum.
      if (i < source.level_count()) sum += source.levels()[i] * weights[k];
    }
    // Rounds to the nearest level and limits the sum, as the weights needn't add up to 1. Levels
    // 1000 and 2000 weighted 0.25 and 0.75 give 1750.
    levels[i] = static_cast<uint16_t>(std::clamp(sum + 0.5, 0.0, 65535.0));
  }
  if (!dl_color_replace_values(result, *sources[0], {levels, size_t(count)})) return false;
  result.color_flags = flags;
  return true;
}

bool dl_color_max_values(dl_color_cursor& cursor, const dl_color_cursor& other) {
  // Done first, since it may exchange the cursor's entry, from which the draft is then made.
  if (!dl_color_copy_overprint(cursor, other)) return false;
  if (cursor.kind() != ColorKind::colorants) return true;
  Draft draft(*cursor.entry);
  bool changed = false;
  // Goes through the cursor's own colorants, so one that only the other colour has isn't added.
  // {0: 100, 1: 500} against {0: 250, 2: 900} becomes {0: 250, 1: 500}.
  for (int i = 0; i < draft.listed; ++i) {
    int position = other.kind() == ColorKind::colorants
                       ? level_position(*other.entry, draft.colorants[i])
                       : -1;
    if (position < 0) continue;
    uint16_t level = other.entry->levels()[position];
    if (level == draft.levels[i]) continue;
    draft.levels[i] = std::max({draft.levels[i], level, uint16_t{1}});
    changed = true;
  }
  return !changed || intern(draft, cursor);
}

bool dl_color_remove_colorant(dl_color_cursor& cursor, int32_t colorant) {
  const dl_color_entry& entry = *cursor.entry;
  // Only a listed colorant can be removed; one covered by the level for all further ones leaves
  // the colour as it is.
  if (entry.kind != ColorKind::colorants || !in_list(entry.colorants(), entry.listed, colorant)) {
    return true;
  }
  Draft draft(entry);
  draft.listed = 0;
  for (int i = 0; i < entry.listed; ++i) {
    if (entry.colorants()[i] == colorant) continue;
    if (!draft.add(entry.colorants()[i], entry.levels()[i])) return false;
  }
  // The overprint list must not name it any longer either. If that empties the list, its kind
  // goes, too, so that the colour equals one that had no list.
  uint16_t* end = std::remove(draft.overprint_list, draft.overprint_list + draft.overprinted,
                              static_cast<uint16_t>(colorant));
  draft.overprinted = static_cast<int>(end - draft.overprint_list);
  if (draft.overprinted == 0) draft.drop_overprint();
  return intern_or_none(draft, cursor);
}

bool dl_color_slot_remove_colorant(dl_color_entry*& slot, int32_t colorant) {
  dl_color_cursor cursor = dl_color_open(slot);
  bool ok = dl_color_remove_colorant(cursor, colorant);
  // The cursor worked with the slot's own reference, and intern may have released that. So the
  // slot is written even after a failure, when it becomes null.
  slot = cursor.entry;
  return ok;
}

namespace {

bool merge(dl_color_entry*& slot, dl_color_entry* other, bool disjoint) {
  if (other->kind != ColorKind::colorants) return true;
  // A constant colour in the slot gives way entirely to the other one.
  if (slot->kind != ColorKind::colorants) {
    dl_color_cursor_set(slot, dl_color_open(other));
    return true;
  }
  const dl_color_entry& own = *slot;
  Draft draft;
  // The overprint list comes from the slot's colour alone, and its level for all further colorants
  // takes precedence as well.
  draft.copy_overprint(own);
  draft.all_further = own.all_further || other->all_further;
  if (draft.all_further) {
    const dl_color_entry& from = own.all_further ? own : *other;
    draft.further_level = from.levels()[from.listed];
  }
  for (int i = 0, k = 0; i < own.listed || k < other->listed;) {
    // A list that has run out yields a number above every 16-bit colorant, so the other one is
    // always chosen.
    int a = i < own.listed ? own.colorants()[i] : 0x10000;
    int b = k < other->listed ? other->colorants()[k] : 0x10000;
    if (a == b && disjoint) return raise_error(PsError::undefinedresult);
    // Where both have the colorant, the slot's level wins: {1: 10, 3: 30} with {3: 99, 5: 50}
    // gives {1: 10, 3: 30, 5: 50}. A disjoint merge has already failed by then, with the slot
    // unchanged.
    uint16_t level = a <= b ? own.levels()[i] : other->levels()[k];
    if (!draft.add(static_cast<uint16_t>(std::min(a, b)), level)) return false;
    // On equal colorants both indices move on.
    i += a <= b;
    k += b <= a;
  }
  dl_color_cursor cursor = dl_color_open(slot);
  bool ok = intern(draft, cursor);
  slot = cursor.entry;
  return ok;
}

}  // namespace

bool dl_color_merge_disjoint(dl_color_entry*& slot, dl_color_entry* other) {
  return merge(slot, other, true);
}
bool dl_color_merge_override(dl_color_entry*& slot, dl_color_entry* other) {
  return merge(slot, other, false);
}

// ---------------------------------------------------------------- questions

ColorKind dl_color_kind(const dl_color_cursor& cursor) {
  return cursor.entry->kind;
}

int dl_color_colorant_count(const dl_color_entry* entry) {
  return entry->level_count();
}

bool dl_color_same_colorants(const dl_color_entry* a, const dl_color_entry* b) {
  // Compares everything but the levels, the overprint list included.
  return a == b || (a->kind == b->kind && a->listed == b->listed && a->overprint == b->overprint &&
                    a->overprinted == b->overprinted && a->all_further == b->all_further &&
                    std::equal(a->colorants(), a->colorants() + a->listed, b->colorants()) &&
                    std::equal(a->overprint_list(), a->overprint_list() + a->overprinted,
                               b->overprint_list()));
}

bool dl_color_cursor_equal(const dl_color_cursor& a, const dl_color_cursor& b) {
  // Different entries can still be equal, because one that lost its node is no longer found and a
  // twin may have been made. So the contents decide.
  return a.entry == b.entry ||
         (dl_color_same_colorants(a.entry, b.entry) &&
          std::equal(a.entry->levels(), a.entry->levels() + a.entry->level_count(),
                     b.entry->levels()));
}

bool dl_color_colorants_overlap(const dl_color_entry* a, const dl_color_entry* b) {
  if (a->kind == ColorKind::none || b->kind == ColorKind::none) return false;
  // Black and white count as touching all colorants, so they overlap with anything but none.
  if (is_constant(a) || is_constant(b)) return true;
  for (int i = 0; i < a->listed; ++i) {
    if (level_position(*b, a->colorants()[i]) >= 0) return true;
  }
  if (!a->all_further) return false;
  if (b->all_further) return true;
  // The listed colorants of the first colour have been checked, which leaves its range above them.
  // {0, 2} with all further ones overlaps {5}, since 5 is above 2, but not {1}.
  return b->listed &&
         (a->listed == 0 || b->colorants()[b->listed - 1] > a->colorants()[a->listed - 1]);
}

bool dl_color_adds_colorants(const dl_color_cursor& cursor, const dl_color_cursor& other) {
  if (cursor.kind() != ColorKind::colorants) {
    return cursor.kind() == ColorKind::none && other.kind() != ColorKind::none;
  }
  // Looks at the listed colorants of the other colour; its level for all further ones isn't
  // considered.
  for (int i = 0; i < other.entry->listed; ++i) {
    if (level_position(*cursor.entry, other.entry->colorants()[i]) < 0) return true;
  }
  return false;
}

bool dl_color_colorant_value(dl_color_cursor& cursor, int32_t colorant, uint16_t& level) {
  const dl_color_entry& entry = *cursor.entry;
  if (entry.kind != ColorKind::colorants) return false;
  // kColorantAll asks for the level of all further colorants, which lies behind the listed ones.
  // When there is no such level, the cursor's current colorant stays as it was.
  int position = colorant != kColorantAll ? level_position(entry, colorant)
                 : entry.all_further      ? entry.listed
                                          : -1;
  if (position < 0) return false;
  level = entry.levels()[position];
  cursor.current_index = colorant;
  cursor.current_value = level;
  return true;
}

bool dl_color_lookup_colorant(dl_color_cursor& cursor, int32_t colorant) {
  uint16_t level;
  // Searches only if the cursor isn't on this colorant already. The result is true when the colour
  // has no level for it or has it on its kept list. After false, current_value holds its level.
  if (cursor.current_index != colorant && !dl_color_colorant_value(cursor, colorant, level)) {
    return true;
  }
  const dl_color_entry& entry = *cursor.entry;
  return entry.overprint == Overprint::kept &&
         in_list(entry.overprint_list(), entry.overprinted, colorant);
}

ColorStep dl_color_next_colorant(dl_color_cursor& cursor, ColorWalk& walk, int32_t& colorant,
                                 uint16_t& level) {
  const dl_color_entry& entry = *cursor.entry;
  // The constant colours answer without moving the walk, so a loop has to stop at these results
  // and not just wait for the end.
  if (entry.kind == ColorKind::none) return ColorStep::none;
  if (entry.kind != ColorKind::colorants) return ColorStep::extreme;
  if (walk.position >= entry.level_count()) return ColorStep::end;
  int position = walk.position++;
  bool further = position == entry.listed;
  // All further colorants come as one last step, under the first number they cover. {2, 5} with
  // further ones yields 2, 5, then 6 as all_further, then the end.
  colorant = !further       ? entry.colorants()[position]
             : entry.listed ? entry.colorants()[entry.listed - 1] + 1
                            : 0;
  level = entry.levels()[position];
  cursor.current_index = colorant;
  cursor.current_value = level;
  return further ? ColorStep::all_further : ColorStep::colorant;
}

// ---------------------------------------------------------------- the page

void dl_color_table_init() {
  std::fill(std::begin(table.chain), std::end(table.chain), uint16_t{0});
  // A head linked to itself is an empty list.
  for (uint16_t head : {kSpare, kInUse, kUnused}) table.in_list[head] = {head, head};
  // Counted down, so that node 1 ends up in front. node_take begins at the back, with the highest
  // number.
  for (uint16_t node = kNodes; node; --node) list_to_front(kSpare, node);
}

void dl_color_purge_unreferenced() {
  // Frees from the oldest on until the head points to itself. Taking each node out of its chain
  // keeps a later search from meeting the freed entry.
  for (uint16_t node; (node = table.in_list[kUnused].previous) != kUnused;) {
    list_remove(node);
    chain_remove(node);
    entry_free(table.entry[node]);
    list_to_front(kSpare, node);
  }
}

}  // namespace rip
