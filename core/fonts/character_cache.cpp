// Keeping and finding stencils of characters.
#include "core/fonts/character_cache.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <optional>
#include <string_view>
#include <utility>

#include "core/boot_settings.h"
#include "core/dl/display_list.h"
#include "core/fonts/fonts.h"
#include "core/fonts/type1/indexed_file.h"
#include "core/graphics/gstate.h"
#include "core/interp/low_memory.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/interp/string_text.h"
#include "core/interp/vm.h"
#include "core/render/run_form.h"
#include "core/separation/colorant_set.h"
#include "memory/hash_chains.h"

namespace rip {

// What must be the same for two fonts to share their glyphs.
struct cache_font_identity {
  // A negative one identifies nothing: such a font is neither kept for a later definition nor
  // looked up among those that are.
  int32_t unique_id;
  uint8_t font_type;
  uint8_t paint_mode;
  float stroke_width;
  bool standard_cdevproc;

  bool operator==(const cache_font_identity&) const = default;
};

// Owns its matrices, and through them the glyphs. It is on one of the lists at a time, and in the
// bound table while `font` is set, in the unbound one while it is null with contents other than 0,
// and in neither once it is lost.
struct cache_font_entry {
  int32_t fid;
  cache_font_identity identity;
  bool private_metrics;  // its glyphs suit no other font
  ps_object font;        // null: it is gone, but may be defined again
  cache_matrix_entry* matrices;
  cache_link<cache_font_entry> listed = {};
  cache_font_entry* chained = nullptr;  // in the hash table of bound or of unbound fonts
  // Has a meaning only while `font` is null; binding again leaves the old value in place.
  uint32_t contents = 0;                // of one that waits to be defined again
};

// Raised where entries are added, which frees nothing itself, and lowered by cache_trim.
bool cache_over_limit = false;

namespace {

uint32_t number_hash(int32_t number) {
  return hash_mix(0, static_cast<uint32_t>(number));
}
uint32_t fid_hash(const cache_font_entry& font) {
  return number_hash(font.fid);
}
uint32_t unique_id_hash(const cache_font_entry& font) {
  return number_hash(font.identity.unique_id);
}
// Hashes the font's address and four numbers of the matrix; find_matrix then compares the whole.
// As == takes -0.0 and 0.0 for equal, both must hash alike, or an equal matrix would be missed.
uint32_t size_hash(const cache_font_entry* font, const ps_matrix& m) {
  uint32_t hash = hash_mix(0, reinterpret_cast<uintptr_t>(font));
  // The sum has no negative zero.
  for (double v : {m.a, m.b, m.c, m.d}) hash = hash_mix(hash, std::bit_cast<uint64_t>(v + 0.0));
  return hash;
}
uint32_t matrix_hash(const cache_matrix_entry& entry) {
  return size_hash(entry.font, entry.matrix);
}

// Fonts are listed by what a restore does to them, so that it looks at no others: while their
// dictionary is there, by its level of PostScript VM.
constexpr int kUnbound = kHighestLevel / 2 + 1;  // waiting to be defined again
// Fonts here are in no hash table, so no lookup reaches them. They are kept for the glyphs that
// the page in progress has painted.
constexpr int kLost = kUnbound + 1;              // waiting for the end of the page

struct Index {
  cache_font_entry* lists[kLost + 1] = {};
  HashChains<cache_font_entry, &cache_font_entry::chained, fid_hash> bound{mm_pool_coc};
  HashChains<cache_font_entry, &cache_font_entry::chained, unique_id_hash> unbound{mm_pool_coc};
  HashChains<cache_matrix_entry, &cache_matrix_entry::chained, matrix_hash> matrices{mm_pool_coc};
  // Matrices with a glyph keyed by a name that a restore could take away, so that
  // forget_names_above need not visit the others.
  cache_matrix_entry* named = nullptr;
  uint32_t lost_swept = 0;  // the page on which that list was last gone through
} cached;

// Running totals, to be changed with each allocation and release. The bytes are those of the forms
// alone; char_cache_memory adds a share for the entries.
struct Usage {
  size_t bytes = 0;
  int32_t glyphs = 0;
  int32_t matrices = 0;
  int32_t fonts = 0;
} usage;

// Until character_cache_limits_init has run, both limits are 0 and over_limits answers true.
int32_t glyph_limit = 0;
int32_t matrix_limit = 0;

// What the page in progress has painted stays until it is done with.
struct PaintedGlyphs {
  uint32_t page = 0;
  int32_t count = 0;

  void add() { count = on_page() + 1; }
  int32_t on_page() {
    // The count starts over by itself when first asked for on a new page, so nothing has to reset
    // it at the page's end.
    if (std::exchange(page, dl_page.generation) != dl_page.generation) count = 0;
    return count;
  }
} painted;

mm_pool* pool() {
  return mm_pool_coc;
}

template <typename Entry>
Entry* new_entry() {
  // Null is an ordinary answer here: the callers check for it and do without the entry.
  LowMemoryMode optional(kNoVMerror);
  return static_cast<Entry*>(mm_alloc(pool(), sizeof(Entry)));
}

// Names go by serial number, other keys by their integer. Adding, finding and removing must all
// choose the chain here, or they would miss each other's glyphs.
cache_glyph_entry*& bucket(cache_matrix_entry& matrix, const ps_object& key) {
  uint64_t value = key.is(PsType::name) ? key.name->serial : static_cast<uint32_t>(key.integer);
  return matrix.buckets[value % cache_matrix_entry::kBuckets];
}

// ---------------------------------------------------------------- fonts

bool is_standard_cdevproc(const ps_object& procedure) {
  return procedure.is(PsType::operator_) && procedure.op == &operator_table[sys::stdCDevProc];
}

// The stroke width counts only with a paint mode other than 0. Otherwise it is set to 0, so that
// fonts differing just in a width they don't use still match.
cache_font_identity identity_of(const gstate_text& text) {
  return {text.unique_id, text.font_type, text.paint_mode,
          text.paint_mode ? text.stroke_width : 0.0f, is_standard_cdevproc(text.cdevproc)};
}

bool has_private_metrics(const gstate_text& text) {
  return !text.metrics.is(PsType::null) || !text.metrics2.is(PsType::null) ||
         !(text.cdevproc.is(PsType::null) || is_standard_cdevproc(text.cdevproc));
}

// What a font is made of, down to its charstrings or procedures, for its UniqueID alone proves
// nothing: font editors keep it. 0 when there is too much to tell.
class FontContents {
 public:
  uint32_t hash(const ps_object& font) {
    const uint32_t sum = of(font, 0);
    // 0 is reserved for a font that can't be told, so a real sum of 0 becomes 1. The budget is
    // used up by one call, and each font needs a FontContents of its own.
    return left_ > 0 ? std::max(sum, 1u) : 0;
  }

 private:
  uint32_t of(const ps_object& object, int depth) {
    constexpr int kDeepest = 16;
    // Emptying the budget ends the whole walk, not just this branch. That also stops dictionaries
    // that contain themselves.
    if (depth > kDeepest) left_ = 0;
    if (left_ <= 0) return 0;
    --left_;
    uint32_t hash = hash_mix(0, object.tag & ps_object::kTypeMask);
    // Names and strings count by their text, not their address, since a font defined again may
    // have them elsewhere in memory.
    if (object.is(PsType::name)) return hash_mix(hash, text_hash(object.name->text()));
    if (is_any_string(object)) return hash_mix(hash, text_hash(string_text(object)));
    if (object.is(PsType::dict)) {
      dict_each(object, [&](const ps_object& key, const ps_object& value) {
        // Entries are added up, so their order in the dictionary doesn't matter, while arrays are
        // chained in order. FID is left out because another definition of the same font has
        // another one.
        if (!is_sys_name(key, sys::FID)) hash += hash_mix(of(key, depth + 1), of(value, depth + 1));
        return left_ > 0;
      });
    } else if (object.is_array()) {
      for (int i = 0; i < object.length && left_ > 0; ++i) {
        hash = hash_mix(hash, of(object.array[i], depth + 1));
      }
    } else if (!object.is_composite()) {
      hash = hash_mix(hash, object.bits);
    }
    return hash;
  }
  static size_t text_hash(std::string_view text) { return std::hash<std::string_view>()(text); }

  int left_ = 100'000;  // objects
};

// Those that may keep their charstrings in a file can find others there the next time.
bool can_be_bound_again(const cache_font_entry& font) {
  return font.identity.unique_id >= 0 && !font.private_metrics &&
         !keeps_programs_in_file(font.identity.font_type) && !is_cid_keyed(font.identity.font_type);
}

template <auto kLink, typename Entry>
void enlist(Entry& entry, Entry*& list) {
  // `place` holds the address of the pointer that leads to the entry, be it the list's head or the
  // `next` of its neighbour. An entry can thus leave without a walk or knowing its list.
  Entry* next = std::exchange(list, &entry);
  entry.*kLink = {next, &list};
  if (next) (next->*kLink).place = &(entry.*kLink).next;
}

template <auto kLink, typename Entry>
void leave_list(Entry& entry) {
  // The link is cleared, so a second call does nothing, and a null `place` means that the entry is
  // on no list.
  auto link = std::exchange(entry.*kLink, {});
  if (link.place) *link.place = link.next;
  if (link.next) (link.next->*kLink).place = link.place;
}

// Off its list and out of its table.
void delist(cache_font_entry& font) {
  // The entry's own fields tell which table it is in, so this has to come before `font`,
  // `contents` or the hashed numbers change.
  leave_list<&cache_font_entry::listed>(font);
  if (!font.font.is(PsType::null)) {
    cached.bound.remove(font);
  } else if (font.contents) {
    cached.unbound.remove(font);
  }
}

cache_font_entry* bind_font(cache_font_entry& font, const gstate_text& text) {
  font.fid = text.fid;
  font.font = original_font(text.font);
  // Counts up to the first level that the dictionary is not newer than: one newer than 0 and 1 but
  // not than 2 goes to lists[2]. restore_cache relies on this to find all that a restore takes
  // away.
  int level = 0;
  while (mm_vm_is_newer(level, font.font.dict)) ++level;
  enlist<&cache_font_entry::listed>(font, cached.lists[level]);
  cached.bound.add(font);
  return &font;
}

cache_font_entry* find_font(int32_t fid) {
  return cached.bound.find(number_hash(fid),
                           [fid](const cache_font_entry& font) { return font.fid == fid; });
}

// A font that was defined again after a restore finds its glyphs.
cache_font_entry* rebind_font(const gstate_text& text) {
  if (text.unique_id < 0 || has_private_metrics(text)) return nullptr;
  const cache_font_identity identity = identity_of(text);
  std::optional<uint32_t> contents;
  cache_font_entry* font =
      cached.unbound.find(number_hash(text.unique_id), [&](const cache_font_entry& one) {
        // The cheap comparison goes first. Hashing the contents may visit many thousands of
        // objects, so it waits for a candidate with the same identity and is then done once for
        // all candidates.
        if (one.identity != identity) return false;
        if (!contents) contents = FontContents().hash(original_font(text.font));
        return one.contents == *contents;
      });
  if (!font) return nullptr;
  // Must leave the unbound table while `font` is still null; bind_font then sets the new fid, by
  // which the other table hashes.
  delist(*font);
  return bind_font(*font, text);
}

cache_font_entry* new_font(const gstate_text& text) {
  auto* font = new_entry<cache_font_entry>();
  if (!font) return nullptr;
  *font = {text.fid, identity_of(text), has_private_metrics(text), ps_null(), nullptr};
  ++usage.fonts;
  return bind_font(*font, text);
}

cache_matrix_entry* find_matrix(const cache_font_entry& font, const ps_matrix& wanted) {
  return cached.matrices.find(size_hash(&font, wanted), [&](const cache_matrix_entry& entry) {
    // The table is shared by all fonts, so the font has to be compared as well as the matrix.
    return entry.font == &font && entry.matrix == wanted;
  });
}

cache_matrix_entry* new_matrix(cache_font_entry& font, const ps_matrix& matrix) {
  auto* entry = new_entry<cache_matrix_entry>();
  if (!entry) return nullptr;
  *entry = {matrix, {}, font.matrices, &font};
  // Only after the entry is filled in, for the table hashes its font and matrix.
  cached.matrices.add(*entry);
  if (++usage.matrices >= matrix_limit) cache_over_limit = true;
  return font.matrices = entry;
}

// ---------------------------------------------------------------- freeing

void free_form(bitmap_form*& form) {
  if (!form) return;
  // The size is taken off while the form can still be read. The caller's pointer becomes null, so
  // freeing twice is harmless.
  usage.bytes -= form->size;
  form_free(pool(), std::exchange(form, nullptr));
}

void free_glyph(cache_glyph_entry* entry) {
  free_form(entry->form);
  free_form(entry->replaced);
  --usage.glyphs;
  mm_free(pool(), entry, sizeof *entry);
}

// True when that leaves none.
template <typename Unwanted>
bool sweep_glyphs(cache_matrix_entry& matrix, Unwanted&& unwanted) {
  bool empty = true;
  for (cache_glyph_entry*& head : matrix.buckets) {
    // `link` points at the pointer to the current glyph, so the first of a chain is unlinked like
    // the others. After a removal it stays put, as it already leads to the next glyph.
    for (cache_glyph_entry** link = &head; *link;) {
      if (unwanted(**link)) {
        free_glyph(std::exchange(*link, (*link)->next));
      } else {
        link = &(*link)->next;
      }
    }
    empty = empty && !head;
  }
  return empty;
}

template <typename Unwanted>
void sweep_font(cache_font_entry& font, Unwanted&& unwanted) {
  // A matrix without glyphs goes even if nothing was picked from it, and a font without matrices
  // goes too. The font may therefore be freed on return, which is why sweep steps to the next one
  // first.
  for (cache_matrix_entry** link = &font.matrices; *link;) {
    if (!sweep_glyphs(**link, unwanted)) {
      link = &(*link)->next;
      continue;
    }
    cache_matrix_entry* matrix = std::exchange(*link, (*link)->next);
    // The table finds the entry by its hash, so this must precede the release of its memory.
    cached.matrices.remove(*matrix);
    leave_list<&cache_matrix_entry::named>(*matrix);
    mm_free(pool(), matrix, sizeof *matrix);
    --usage.matrices;
  }
  if (font.matrices) return;
  delist(font);
  mm_free(pool(), &font, sizeof font);
  --usage.fonts;
}

// Frees the glyphs that `unwanted` picks from the fonts of these lists, and what that leaves empty.
// True when any was freed.
template <typename Unwanted>
bool sweep(std::span<cache_font_entry* const> lists, Unwanted&& unwanted) {
  const Usage before = usage;
  for (cache_font_entry* font : lists) {
    while (font) sweep_font(*std::exchange(font, font->listed.next), unwanted);
  }
  // Graphics states keep pointers to font and matrix entries. They have to drop them as soon as
  // one of those is freed; glyphs alone don't call for it.
  if (usage.matrices < before.matrices || usage.fonts < before.fonts)
    gstates_reset_font_cache_refs();
  return usage.glyphs < before.glyphs;
}

bool on_current_page(const cache_glyph_entry& entry) {
  return entry.last_use == dl_page.generation;
}

// The page that used something longest ago.
uint32_t oldest_use() {
  uint32_t oldest = dl_page.generation;
  // Used just to look: the function picks no glyph, though empty matrices and fonts still go. With
  // no glyphs at all the answer is the current page, which ends the loop in font_cache_purge.
  sweep(cached.lists, [&](const cache_glyph_entry& glyph) {
    oldest = std::min(oldest, glyph.last_use);
    return false;
  });
  return oldest;
}

bool over_limits() {
  return usage.bytes > static_cast<size_t>(std::max(system_params.MaxFontCache, 0)) ||
         usage.glyphs >= glyph_limit || usage.matrices >= matrix_limit;
}

// ---------------------------------------------------------------- restore

// Names that a restore takes away may come back at the same place for something else.
void forget_names_above(int level) {
  for (cache_matrix_entry* next = cached.named; next;) {
    // The next one is read first, as this matrix may leave the list below.
    cache_matrix_entry& matrix = *std::exchange(next, next->named.next);
    bool more = false;
    for (cache_glyph_entry* glyph : matrix.buckets) {
      for (; glyph; glyph = glyph->next) {
        if (!glyph->key.is(PsType::name)) continue;
        if (glyph->key.name->save_level > level) {
          // Without its key the glyph is no longer found, but its bitmap stays for the page that
          // may have painted it. A later sweep frees it.
          glyph->key = ps_null();
        } else if (glyph->key.name->save_level > 0) {
          more = true;
        }
      }
    }
    if (!more) leave_list<&cache_matrix_entry::named>(matrix);
  }
}

void unbind(cache_font_entry& font) {
  // The order matters: off the table that `font` names, then the hash, which reads the dictionary,
  // then null. A restore must not have taken the dictionary away before this.
  delist(font);
  font.contents = can_be_bound_again(font) ? FontContents().hash(font.font) : 0;
  font.font = ps_null();
  enlist<&cache_font_entry::listed>(font, cached.lists[font.contents ? kUnbound : kLost]);
  if (font.contents) cached.unbound.add(font);
}

bool restore_cache(int level) {
  if (level <= kServerLevel) forget_names_above(level);
  // Two save levels make one list: a restore to level 4 unbinds the fonts of lists 3 and up. Each
  // unbind takes the head off its list, so the inner loop ends.
  for (int above = level / 2 + 1; above < kUnbound; ++above) {
    while (cached.lists[above]) unbind(*cached.lists[above]);
  }
  // Once a page is enough: what that has painted of lost fonts can't go before its end.
  if (CharacterCacheLock::count == 0 && cached.lost_swept != dl_page.generation) {
    cached.lost_swept = dl_page.generation;
    sweep({&cached.lists[kLost], 1},
          [](const cache_glyph_entry& glyph) { return !on_current_page(glyph); });
  }
  return true;
}

// The levels of the interpreter's low-memory steps: ever less is kept.
bool purge_for_memory(int level) {
  constexpr int kKept[] = {100, 80, 30, 0};
  // Level 1 keeps 80 percent, level 2 keeps 30, and from 3 on nothing is kept but what the current
  // page has painted.
  return level > 0 && font_cache_purge(kKept[std::min(level, 3)]);
}

}  // namespace

// Looks up but never creates, and keeps what it finds in `text`, so later calls for the same font
// and matrix cost little. cache_add makes what is missing.
void cache_bind(gstate_text& text) {
  if (!text.font_entry) text.font_entry = find_font(text.fid);
  if (!text.font_entry) text.font_entry = rebind_font(text);
  if (text.font_entry && !text.matrix_entry) {
    text.matrix_entry = find_matrix(*text.font_entry, text.font_to_device);
  }
}

cache_glyph_entry* cache_find(const gstate_text& text, const ps_object& key) {
  if (!text.matrix_entry) return nullptr;
  for (cache_glyph_entry* glyph = bucket(*text.matrix_entry, key); glyph; glyph = glyph->next) {
    // The type is compared too, because a name and an integer may have the same bits. Both writing
    // modes can have a glyph of their own under one key.
    if (glyph->key.bits == key.bits && glyph->key.type() == key.type() &&
        glyph->wmode == text.wmode) {
      return glyph;
    }
  }
  return nullptr;
}

bool cache_accepts(int64_t width, int64_t height) {
  constexpr int64_t kLargestSide = 65535;
  if (width > kLargestSide || height > kLargestSide) return false;
  // Rows are padded to 32 bits: a width of 33 takes 8 bytes. For 100 by 100 that is 16 bytes a
  // row, so 1600 are held against MaxFontItem, and 1616, with one more row, against the largest
  // character. The limit on the sides keeps the products small.
  int64_t row = (width + 31) / 32 * 4;
  return row * height <= vm->user.MaxFontItem &&
         std::cmp_less_equal(row * (height + 1), boot_settings.largest_character);
}

cache_glyph_entry* cache_add(gstate_text& text, const ps_object& key, int32_t width,
                             int32_t height) {
  cache_bind(text);
  if (!text.font_entry && !(text.font_entry = new_font(text))) return nullptr;
  if (!text.matrix_entry) text.matrix_entry = new_matrix(*text.font_entry, text.font_to_device);
  auto* entry = text.matrix_entry ? new_entry<cache_glyph_entry>() : nullptr;
  if (!entry) return nullptr;
  bitmap_form* form = nullptr;
  // An empty glyph, such as a space, gets an entry without a form, so that it is found the next
  // time. If the form can't be had, the font and matrix entries stay for later glyphs.
  if (width > 0 && height > 0) {
    LowMemoryMode optional(kNoVMerror);
    form = form_alloc(pool(), width, height);
    if (!form) return mm_free(pool(), entry, sizeof *entry), nullptr;
    usage.bytes += form->size;
  }
  cache_glyph_entry*& head = bucket(*text.matrix_entry, key);
  *entry = {key, form, {}, {}, 0, text.wmode, head};
  // Keeps the type alone; other bits of the tag play no part in finding it.
  entry->key.tag = ps_tag(key.type());
  // Names of save level 0 outlive each restore and need no watching. The test of `place` keeps a
  // matrix from being listed twice.
  if (key.is(PsType::name) && key.name->save_level > 0 && !text.matrix_entry->named.place) {
    enlist<&cache_matrix_entry::named>(*text.matrix_entry, cached.named);
  }
  ++usage.glyphs;
  // Nothing is purged here, since the caller still needs the entry it is about to get.
  if (over_limits()) cache_over_limit = true;
  return head = entry;
}

void cache_finish(cache_glyph_entry& entry) {
  if (!entry.form) return;
  const auto* words = reinterpret_cast<const uint32_t*>(entry.form->data);
  const uint32_t* end = words + entry.form->size / sizeof *words;
  // A bitmap without marks is dropped but its entry stays, and from then on the glyph counts as
  // empty.
  if (std::all_of(words, end, [](uint32_t word) { return word == 0; }))
    return free_form(entry.form);
  if (entry.form->size <= static_cast<size_t>(std::max(vm->user.MinFontCompress, 0))) return;
  bitmap_form* smaller = form_compress(pool(), *entry.form);
  if (!smaller) return;
  // The outline moves to the new form before the old one is freed.
  std::swap(smaller->outline, entry.form->outline);
  free_form(entry.form);
  entry.form = smaller;
  usage.bytes += smaller->size;
}

// On pages of one bit, what is used often may be coded as runs even where that takes more room:
// ForceFontCompress says up to which share of the bitmap's size, for the uses 1, 2, 4 to 512.
void cache_note_use(cache_glyph_entry& entry) {
  // First use on this page: no earlier page needs the replaced bitmap now, the uses count from 0
  // again, and the glyph is counted once as painted.
  if (!on_current_page(entry)) {
    free_form(entry.replaced);
    entry.uses = 0;
    entry.last_use = dl_page.generation;
    painted.add();
  }
  constexpr uint32_t kLastCounted = 512;
  // Passes at 1, 2, 4 and so on to 512, whose bit positions 0 to 9 are the indices into
  // ForceFontCompress. Uses in between cost no attempt.
  if (++entry.uses > kLastCounted || !std::has_single_bit(entry.uses)) return;
  const int32_t percent = vm->user.ForceFontCompress[std::countr_zero(entry.uses)];
  const bitmap_form& form = *entry.form;
  const colorant_set* colorants = current_gstate->colorants;
  if (percent <= 100 || form.kind != FormKind::bitmap || form.outline || !colorants ||
      colorants->contone() || std::cmp_less_equal(form.size, vm->user.MinFontCompress)) {
    return;
  }
  // The last argument is the most bytes it may take: at 150 percent a bitmap of 400 may grow to
  // 600.
  bitmap_form* coded = form_compress(pool(), form, form.size * static_cast<size_t>(percent) / 100);
  if (!coded) return;
  usage.bytes += coded->size;
  // The page may already refer to the bitmap, so it is kept until the glyph is used on another
  // page or freed. Until then both sizes count.
  entry.replaced = std::exchange(entry.form, coded);
}

void cache_remove(const gstate_text& text, cache_glyph_entry* entry) {
  if (!text.matrix_entry) return;
  cache_glyph_entry** link = &bucket(*text.matrix_entry, entry->key);
  while (*link && *link != entry) link = &(*link)->next;
  if (!*link) return;
  *link = entry->next;
  free_glyph(entry);
}

void cache_forget_cids(int32_t fid, int32_t first, int32_t last) {
  cache_font_entry* font = find_font(fid);
  for (cache_matrix_entry* matrix = font ? font->matrices : nullptr; matrix;
       matrix = matrix->next) {
    // Consecutive CIDs lie in consecutive buckets, so after as many steps as there are buckets
    // every chain has been seen, however long the range. The counter has 64 bits so that it can
    // pass a `last` of INT32_MAX.
    for (int64_t cid = first; cid <= last && cid - first < std::ssize(matrix->buckets); ++cid) {
      cache_glyph_entry* glyph = bucket(*matrix, ps_integer(static_cast<int32_t>(cid)));
      for (; glyph; glyph = glyph->next) {
        if (glyph->key.integer >= first && glyph->key.integer <= last) glyph->key = ps_null();
      }
    }
  }
}

void char_cache_invalidate_untrapped() {
  for (const cache_font_entry* font : cached.lists) {
    for (; font; font = font->listed.next) {
      for (const cache_matrix_entry* matrix = font->matrices; matrix; matrix = matrix->next) {
        for (cache_glyph_entry* glyph : matrix->buckets) {
          for (; glyph; glyph = glyph->next) {
            // Forms without an outline lose their keys and are built anew when next wanted. Those
            // already painted stay in memory for the page.
            if (glyph->form && !glyph->form->outline) glyph->key = ps_null();
          }
        }
      }
    }
  }
}

void cache_trim() {
  // Lowered first, then the limits are checked afresh, since glyphs may have been freed after it
  // was raised.
  cache_over_limit = false;
  if (over_limits()) font_cache_purge(80);
}

bool font_cache_purge(int percent_kept) {
  // A walk over all of them must be worth it: text is often measured before it is painted.
  constexpr int32_t kWorthWalking = 16;
  // Glyphs not painted on this page, the ones that can go. Of 1600 glyphs more than 100 must be
  // idle before a walk starts.
  const int32_t idle = usage.glyphs - painted.on_page();
  if (CharacterCacheLock::count > 0 || idle <= usage.glyphs / kWorthWalking) return false;
  auto limit = static_cast<size_t>(std::max(system_params.MaxFontCache, 0));
  // Dividing before multiplying keeps large sizes from overflowing. The share is of what is in use
  // or of the limit, whichever is less.
  size_t target = std::min(usage.bytes, limit) / 100 * static_cast<size_t>(percent_kept);
  int32_t glyphs = usage.glyphs / 100 * percent_kept;
  bool any = false;
  while (usage.bytes > target || usage.glyphs > glyphs) {
    // Normally pages go from the oldest on: with 20 the oldest and 100 the current one, the first
    // sweep takes all up to page 30. To keep nothing, one sweep takes every page before the
    // current.
    uint32_t page = percent_kept > 0 ? oldest_use() : dl_page.generation - 1;
    if (page == dl_page.generation) break;
    // Each look goes over all of them, and thousands of pages may have fonts of their own.
    page += (dl_page.generation - page) / 8;
    bool freed = sweep(cached.lists, [page](const cache_glyph_entry& glyph) {
      return glyph.last_use <= page && !on_current_page(glyph);
    });
    any = any || freed;
    // A sweep that freed nothing would be repeated without end.
    if (!freed || percent_kept == 0) break;
  }
  return any;
}

void character_cache_init() {
  // Reset without freeing, so it must not run while entries are still in use.
  cached = {};  // the memory of an earlier run is gone
  usage = {};
  cache_over_limit = false;
  painted = {};
  CharacterCacheLock::count = 0;
  set_purge_action(PurgeAction::font_cache, purge_for_memory);
  set_cache_memory(char_cache_memory);
  register_restore_hook(restore_cache);
}

void character_cache_limits_init() {
  constexpr int32_t kBytesForGlyph = 200, kBytesForMatrix = 2000;
  // At 200 bytes a glyph and 2000 a matrix, a MaxFontCache of 2000000 allows 10000 glyphs and 1000
  // matrices. After a change to it these stay as they were until the next call, while over_limits
  // reads the byte limit afresh.
  glyph_limit = system_params.MaxFontCache / kBytesForGlyph;
  matrix_limit = system_params.MaxFontCache / kBytesForMatrix;
}

size_t char_cache_memory() {
  // Fixed figures for each entry, not their sizes in memory: one font with one matrix, ten glyphs
  // and 5000 bytes of forms reports 6340.
  constexpr size_t kMatrix = 192, kFont = 28, kGlyph = 112;
  return usage.bytes + kMatrix * static_cast<size_t>(usage.matrices) +
         kFont * static_cast<size_t>(usage.fonts) + kGlyph * static_cast<size_t>(usage.glyphs);
}

cache_status character_cache_status() {
  // Held to the largest int32_t, as the status has no room for more.
  auto bytes = static_cast<int32_t>(std::min<size_t>(usage.bytes, INT32_MAX));
  return {bytes, usage.matrices, matrix_limit, usage.glyphs, glyph_limit};
}

}  // namespace rip
