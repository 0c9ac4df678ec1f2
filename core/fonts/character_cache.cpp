// Keeping and finding stencils of characters.
#include "core/fonts/character_cache.h"

#include <algorithm>

#include "core/dl/display_list.h"
#include "core/fonts/fonts.h"
#include "core/graphics/gstate.h"
#include "core/interp/low_memory.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/system_params.h"
#include "core/interp/vm.h"
#include "core/render/run_form.h"

namespace rip {

// What must be the same for two fonts to share their glyphs.
struct cache_font_identity {
  int32_t unique_id;
  uint8_t font_type;
  uint8_t paint_mode;
  float stroke_width;
  bool standard_cdevproc;

  bool operator==(const cache_font_identity&) const = default;
};

struct cache_font_entry {
  int32_t fid;
  cache_font_identity identity;
  bool private_metrics;   // its glyphs suit no other font
  const dict_body* font;  // null: it is gone, and one of the same UniqueID may follow it
  cache_matrix_entry* matrices;
  cache_font_entry* next;
};

bool cache_over_limit = false;

namespace {

cache_font_entry* fonts = nullptr;

struct Usage {
  size_t bytes = 0;
  int32_t glyphs = 0;
  int32_t matrices = 0;
} usage;

int32_t glyph_limit = 0;
int32_t matrix_limit = 0;
uint32_t exhausted_page = 0;  // nothing more can be freed before the end of this page

mm_pool* pool() {
  return mm_pool_coc;
}

template <typename Entry>
Entry* new_entry() {
  LowMemoryMode optional(kNoVMerror);
  return static_cast<Entry*>(mm_alloc(pool(), sizeof(Entry)));
}

cache_glyph_entry*& bucket(cache_matrix_entry& matrix, const ps_object& key) {
  uint64_t value = key.is(PsType::name) ? key.name->serial : static_cast<uint32_t>(key.integer);
  return matrix.buckets[value % cache_matrix_entry::kBuckets];
}

// ---------------------------------------------------------------- fonts

bool is_standard_cdevproc(const ps_object& procedure) {
  return procedure.is(PsType::operator_) && procedure.op == &operator_table[sys::stdCDevProc];
}

cache_font_identity identity_of(const gstate_text& text) {
  return {text.unique_id, text.font_type, text.paint_mode,
          text.paint_mode ? text.stroke_width : 0.0f, is_standard_cdevproc(text.cdevproc)};
}

bool has_private_metrics(const gstate_text& text) {
  return !text.metrics.is(PsType::null) || !text.metrics2.is(PsType::null) ||
         !(text.cdevproc.is(PsType::null) || is_standard_cdevproc(text.cdevproc));
}

// The font that was defined: scaled copies may come and go, and share its identity.
const dict_body* defined_font(const ps_object& font) {
  constexpr int kLongestChain = 64;
  ps_object first = font;
  for (int i = 0; i < kLongestChain; ++i) {
    const ps_object* original = dict_lookup(first, sys::OrigFont);
    if (!original || !original->is(PsType::dict)) break;
    first = *original;
  }
  return first.dict;
}

cache_font_entry* find_font(const gstate_text& text) {
  for (cache_font_entry* font = fonts; font; font = font->next) {
    if (font->fid == text.fid && font->font) return font;
  }
  return nullptr;
}

// A font that was defined again after a restore finds its glyphs.
cache_font_entry* rebind_font(const gstate_text& text) {
  if (text.unique_id < 0 || has_private_metrics(text)) return nullptr;
  cache_font_identity identity = identity_of(text);
  for (cache_font_entry* font = fonts; font; font = font->next) {
    if (!font->font && !font->private_metrics && font->identity == identity) {
      font->fid = text.fid;
      font->font = defined_font(text.font);
      return font;
    }
  }
  return nullptr;
}

cache_font_entry* new_font(const gstate_text& text) {
  auto* font = new_entry<cache_font_entry>();
  if (!font) return nullptr;
  *font = {text.fid, identity_of(text), has_private_metrics(text), defined_font(text.font), nullptr,
           fonts};
  return fonts = font;
}

cache_matrix_entry* find_matrix(const cache_font_entry& font, const ps_matrix& wanted) {
  for (cache_matrix_entry* matrix = font.matrices; matrix; matrix = matrix->next) {
    if (matrix->matrix == wanted) return matrix;
  }
  return nullptr;
}

cache_matrix_entry* new_matrix(cache_font_entry& font, const ps_matrix& matrix) {
  auto* entry = new_entry<cache_matrix_entry>();
  if (!entry) return nullptr;
  *entry = {matrix, {}, font.matrices};
  if (++usage.matrices >= matrix_limit) cache_over_limit = true;
  return font.matrices = entry;
}

// ---------------------------------------------------------------- freeing

void free_form(cache_glyph_entry& entry) {
  if (!entry.form) return;
  usage.bytes -= entry.form->size;
  form_free(pool(), entry.form);
  entry.form = nullptr;
}

void free_glyph(cache_glyph_entry* entry) {
  free_form(*entry);
  --usage.glyphs;
  mm_free(pool(), entry, sizeof *entry);
}

// Frees the glyphs that `unwanted` picks, and what that leaves empty. True when any was freed.
template <typename Unwanted>
bool sweep(Unwanted&& unwanted) {
  bool any = false, emptied = false;
  for (cache_font_entry** font_link = &fonts; *font_link;) {
    cache_font_entry* font = *font_link;
    for (cache_matrix_entry** link = &font->matrices; *link;) {
      cache_matrix_entry* matrix = *link;
      bool empty = true;
      for (cache_glyph_entry*& head : matrix->buckets) {
        for (cache_glyph_entry** glyph = &head; *glyph;) {
          cache_glyph_entry* entry = *glyph;
          if (unwanted(*font, *entry)) {
            *glyph = entry->next;
            free_glyph(entry);
            any = true;
          } else {
            glyph = &entry->next;
          }
        }
        empty = empty && !head;
      }
      if (empty) {
        *link = matrix->next;
        mm_free(pool(), matrix, sizeof *matrix);
        --usage.matrices;
        emptied = true;
      } else {
        link = &matrix->next;
      }
    }
    if (font->matrices) {
      font_link = &font->next;
    } else {
      *font_link = font->next;
      mm_free(pool(), font, sizeof *font);
      emptied = true;
    }
  }
  if (emptied) gstates_reset_font_cache_refs();
  return any;
}

bool on_current_page(const cache_glyph_entry& entry) {
  return entry.last_use == dl_page.generation;
}

// The page that used something longest ago.
uint32_t oldest_use() {
  uint32_t oldest = dl_page.generation;
  for (cache_font_entry* font = fonts; font; font = font->next) {
    for (cache_matrix_entry* matrix = font->matrices; matrix; matrix = matrix->next) {
      for (cache_glyph_entry* glyph : matrix->buckets) {
        for (; glyph; glyph = glyph->next) oldest = std::min(oldest, glyph->last_use);
      }
    }
  }
  return oldest;
}

bool over_limits() {
  return usage.bytes > static_cast<size_t>(std::max(system_params.MaxFontCache, 0)) ||
         usage.glyphs >= glyph_limit || usage.matrices >= matrix_limit;
}

// ---------------------------------------------------------------- restore

bool can_be_bound_again(const cache_font_entry& font) {
  return font.identity.unique_id >= 0 && !font.private_metrics;
}

// Names that a restore takes away may come back at the same place for something else.
bool restore_cache(int level) {
  bool lost = false;
  for (cache_font_entry* font = fonts; font; font = font->next) {
    if (font->font && mm_vm_is_newer(level / 2, font->font)) font->font = nullptr;
    lost = lost || (!font->font && !can_be_bound_again(*font));
    for (cache_matrix_entry* matrix = font->matrices; matrix; matrix = matrix->next) {
      for (cache_glyph_entry* glyph : matrix->buckets) {
        for (; glyph; glyph = glyph->next) {
          if (glyph->key.is(PsType::name) && glyph->key.name->save_level > level) {
            glyph->key = ps_null();
          }
        }
      }
    }
  }
  if (lost && CharacterCacheLock::count == 0) {
    sweep([](const cache_font_entry& font, const cache_glyph_entry& glyph) {
      return !font.font && !can_be_bound_again(font) && !on_current_page(glyph);
    });
  }
  return true;
}

// The levels of the interpreter's low-memory steps: ever less is kept.
bool purge_for_memory(int level) {
  constexpr int kKept[] = {100, 80, 30, 0};
  return level > 0 && font_cache_purge(kKept[std::min(level, 3)]);
}

}  // namespace

void cache_bind(gstate_text& text) {
  if (!text.font_entry) text.font_entry = find_font(text);
  if (!text.font_entry) text.font_entry = rebind_font(text);
  if (text.font_entry && !text.matrix_entry) {
    text.matrix_entry = find_matrix(*text.font_entry, text.font_to_device);
  }
}

cache_glyph_entry* cache_find(const gstate_text& text, const ps_object& key) {
  if (!text.matrix_entry) return nullptr;
  for (cache_glyph_entry* glyph = bucket(*text.matrix_entry, key); glyph; glyph = glyph->next) {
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
  return (width + 31) / 32 * 4 * height <= vm->user.MaxFontItem;
}

cache_glyph_entry* cache_add(gstate_text& text, const ps_object& key, int32_t width,
                             int32_t height) {
  cache_bind(text);
  if (!text.font_entry && !(text.font_entry = new_font(text))) return nullptr;
  if (!text.matrix_entry) text.matrix_entry = new_matrix(*text.font_entry, text.font_to_device);
  auto* entry = text.matrix_entry ? new_entry<cache_glyph_entry>() : nullptr;
  if (!entry) return nullptr;
  bitmap_form* form = nullptr;
  if (width > 0 && height > 0) {
    LowMemoryMode optional(kNoVMerror);
    form = form_alloc(pool(), width, height);
    if (!form) return mm_free(pool(), entry, sizeof *entry), nullptr;
    usage.bytes += form->size;
  }
  cache_glyph_entry*& head = bucket(*text.matrix_entry, key);
  *entry = {key, form, {}, {}, 0, text.wmode, head};
  entry->key.tag = ps_tag(key.type());
  ++usage.glyphs;
  if (over_limits()) cache_over_limit = true;
  return head = entry;
}

void cache_finish(cache_glyph_entry& entry) {
  if (!entry.form) return;
  const auto* words = reinterpret_cast<const uint32_t*>(entry.form->data);
  const uint32_t* end = words + entry.form->size / sizeof *words;
  if (std::all_of(words, end, [](uint32_t word) { return word == 0; })) return free_form(entry);
  if (entry.form->size <= static_cast<size_t>(std::max(vm->user.MinFontCompress, 0))) return;
  bitmap_form* smaller = form_compress(pool(), *entry.form);
  if (!smaller) return;
  free_form(entry);
  entry.form = smaller;
  usage.bytes += smaller->size;
}

void cache_remove(const gstate_text& text, cache_glyph_entry* entry) {
  if (!text.matrix_entry) return;
  cache_glyph_entry** link = &bucket(*text.matrix_entry, entry->key);
  while (*link && *link != entry) link = &(*link)->next;
  if (!*link) return;
  *link = entry->next;
  free_glyph(entry);
}

void cache_trim() {
  cache_over_limit = false;
  if (CharacterCacheLock::count > 0 || exhausted_page == dl_page.generation || !over_limits()) {
    return;
  }
  if (!font_cache_purge(80)) exhausted_page = dl_page.generation;
}

bool font_cache_purge(int percent_kept) {
  if (CharacterCacheLock::count > 0) return false;
  auto limit = static_cast<size_t>(std::max(system_params.MaxFontCache, 0));
  size_t target = std::min(usage.bytes, limit) / 100 * static_cast<size_t>(percent_kept);
  int32_t glyphs = usage.glyphs / 100 * percent_kept;
  bool any = false;
  while (usage.bytes > target || usage.glyphs > glyphs) {
    uint32_t page = percent_kept > 0 ? oldest_use() : dl_page.generation - 1;
    if (page == dl_page.generation) break;
    bool freed = sweep([page](const cache_font_entry&, const cache_glyph_entry& glyph) {
      return glyph.last_use <= page && !on_current_page(glyph);
    });
    any = any || freed;
    if (!freed || percent_kept == 0) break;
  }
  return any;
}

void character_cache_init() {
  fonts = nullptr;  // the memory of an earlier run is gone
  usage = {};
  cache_over_limit = false;
  exhausted_page = 0;
  CharacterCacheLock::count = 0;
  set_purge_action(PurgeAction::font_cache, purge_for_memory);
  register_restore_hook(restore_cache);
}

void character_cache_limits_init() {
  constexpr int32_t kBytesForGlyph = 200, kBytesForMatrix = 2000;
  glyph_limit = system_params.MaxFontCache / kBytesForGlyph;
  matrix_limit = system_params.MaxFontCache / kBytesForMatrix;
}

cache_status character_cache_status() {
  auto bytes = static_cast<int32_t>(std::min<size_t>(usage.bytes, INT32_MAX));
  return {bytes, usage.matrices, matrix_limit, usage.glyphs, glyph_limit};
}

}  // namespace rip
