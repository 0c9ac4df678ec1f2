// The page's bands: their making, and what each new object adds to them.
#include "core/dl/display_list.h"

#include <algorithm>
#include <climits>
#include <optional>
#include <utility>
#include <vector>

#include "core/dl/clip_states.h"
#include "core/dl/device_operations.h"
#include "core/dl/member_collector.h"
#include "core/dl/objects.h"
#include "core/dl/pattern_cells.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/halftone/halftone_table.h"
#include "core/halftone/tint_levels.h"
#include "core/images/image_memory.h"
#include "core/images/image_paint.h"
#include "core/interp/errors.h"
#include "core/pagedev/output/page_render.h"
#include "core/pagedev/page_cycle.h"
#include "core/separation/added_colorants.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/separation_detection.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

// Holds the page as bands, where each band is a linked list of nodes that starts with one erase
// object shared by them all. An object that is added gets a node at the tail of each band its
// bounds reach, so a band can be walked in painting order by itself. dl_page_reset settles what is
// pending, notes what the old bands tell about marks, drops the pool and builds new bands.
// dl_page_add_object is the way into the page's own bands, while dl_bands_add_object works on
// whatever band array it is given. The readers' stop function runs before a list changes.
display_list_page dl_page;
uint8_t dl_context_flags;
bool dl_nothing_to_paint;

namespace {

dl_member_list page_objects;

// Whatever points into the page's pool lets go of it.
void drop_page_memory() {
  // The order matters. Emptying the table forgets the entries without freeing them one by one,
  // since resetting the pool takes their memory.
  dl_color_table_init();
  // Cleared by hand, because dl_color_get_black releases what the cursor holds, and that entry's
  // node has just gone back to the spare list.
  current_dl_color.entry = nullptr;
  dl_color_get_black(current_dl_color);
  dl_reset_intern_tables();
  pattern_cells_forget();
  gstates_reset_dl_references();
  mm_pool_reset(mm_pool_dl);
  dl_page.bands = nullptr;
  page_objects = {};
}

// The colour of the object before; the next one mostly has the same.
dl_object announced;

// Set while a DisplayListReaders exists, otherwise null.
void (*stop_readers)();

// Every band begins with the erase object, whose colour is paper until the device has its say.
dl_erase* make_bands() {
  dl_erase* erase = pool_new<dl_erase>(mm_pool_dl).release();
  if (!erase || !(dl_page.bands = dl_new_bands(mm_pool_dl, erase))) {
    // With no bands, bands_at ends at -1, so a later object is invisible, and the loops over the
    // bands do nothing.
    dl_page.band_count = 0;  // nothing can be added
    return nullptr;
  }
  erase->kind = DlKind::erase;
  dl_object_set_color(*erase, current_dl_color);
  return erase;
}

// The erase colour and its screen, while the page's pool is dropped.
class KeptBackground {
 public:
  // Copies the colorants and levels out, because the entry itself lies in the pool that is about
  // to be dropped. When the erase object has no state, or its colour is neither white nor made of
  // colorants, nothing is kept and give_to leaves the new erase object as it is.
  KeptBackground() {
    if (!dl_page.bands) return;
    const auto& erase = static_cast<const dl_erase&>(*dl_page.bands[0].head->object);
    const dl_color_entry& color = *erase.background();
    full_ink_ = color.kind == ColorKind::white;
    if ((color.kind != ColorKind::colorants && !full_ink_) || !erase.state) return;
    screen_retain(screen_ = erase.state->screen);
    if (color.all_further) {
      // It has to come first, as dl_color_make recognises kColorantAll in the first place only.
      colorants_ = {kColorantAll};
      levels_ = {color.levels()[color.listed]};
    }
    colorants_.insert(colorants_.end(), color.colorants(), color.colorants() + color.listed);
    levels_.insert(levels_.end(), color.levels(), color.levels() + color.listed);
  }
  ~KeptBackground() { screen_release(screen_); }
  KeptBackground(const KeptBackground&) = delete;
  KeptBackground& operator=(const KeptBackground&) = delete;

  bool give_to(dl_erase& erase) const {
    if (levels_.empty() && !full_ink_) return true;
    dl_color_cursor color;
    dl_color_get_white(color);
    if (!full_ink_ &&
        !dl_color_make(int(levels_.size()), colorants_.data(), levels_.data(), color, 0)) {
      return false;
    }
    // The cursor's reference passes to the erase object, so the cursor isn't released here.
    erase.earlier = color.entry;
    return (erase.state = dl_state_for(nullptr, screen_));
  }

 private:
  bool full_ink_ = false;  // without a colorant
  std::vector<int32_t> colorants_;
  std::vector<uint16_t> levels_;
  int32_t screen_ = 0;
};

// The first and the last; none when that is less.
std::pair<int32_t, int32_t> bands_at(const pixel_box& bounds) {
  // y2 is the last scanline itself, not the one after it. With bands of 64 lines, y1 = 70 and y2 =
  // 200 give bands 1 to 3. An object that begins below the last band gets a first above its last.
  return {std::max(bounds.y1, 0) / dl_page.band_height,
          std::min(bounds.y2 / dl_page.band_height, dl_page.band_count - 1)};
}

}  // namespace

DisplayListReaders::DisplayListReaders(void (*stop)()) {
  // There is one pointer, so two of these can't overlap in time. `stop` must not be null, since
  // the destructor calls it unasked.
  stop_readers = stop;
}

DisplayListReaders::~DisplayListReaders() {
  std::exchange(stop_readers, nullptr)();
}

void display_list_init() {
  dl_page = {};
  images_init();
  vignette_detector_init();
  recombine_init();
  // Objects may be offered before there is a page. Height 1 keeps the division in bands_at valid,
  // and the band count of 0 makes them invisible.
  dl_page.band_height = 1;
  // A zeroed box wouldn't count as empty, because empty means x1 above x2.
  dl_page.marked = kNoPixels;
  drop_page_memory();
}

bool dl_page_reset(int32_t render_bands, int32_t lines_per_band, int32_t bands_per_dl_band,
                   PageReset mode) {
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  vignette_discard_candidates();
  // Forms still being collected belong to the old page, so they go into its bands before the marks
  // are counted below.
  if (dl_page.bands && !dl_commit_object()) return false;
  // These three are worked out while the old bands still exist. After a partial render they add
  // up: once true, they stay true through further partial renders.
  dl_page.has_marks =
      mode == PageReset::partial_render && (dl_page.has_marks || dl_page_is_marked());
  dl_page.has_contents =
      mode == PageReset::partial_render && (dl_page.has_contents || dl_page_is_marked(kDlBegun));
  dl_page.rendered_since_mark = mode == PageReset::partial_render && !dl_bands_unchanged();
  dl_page.covered &= mode == PageReset::partial_render;
  dl_page.has_joined_plates &= mode == PageReset::partial_render;
  ++dl_page.generation;
  if (mode != PageReset::partial_render) {
    dl_page.marked = kNoPixels;
    dl_page.letter_marked = false;
    discard_partial_pages();
    if (current_gstate->colorants) colorant_set_start_page(*current_gstate->colorants);
    sepdetect_forget_marks();
    recombine_reset();
  }

  image_memory.page_reset(mode == PageReset::partial_render);
  // Filled before the pool is dropped and kept to the end of the function, so that its hold on the
  // screen lasts until the new erase object has its state.
  std::optional<KeptBackground> background;
  if (mode == PageReset::partial_render) background.emplace();
  drop_page_memory();
  halftone_cache_page_reset();
  // It points into the dropped pool. A new object might get the same addresses, and its levels
  // would then not be announced.
  announced = {};
  dl_page.render_band_count = render_bands;
  dl_page.render_band_lines = lines_per_band;
  dl_page.bands_per_dl_band = bands_per_dl_band;
  // Rounded up, so that a remainder gets a band of its own: 10 render bands at 4 to a band make 3.
  // With 64 lines each, the band height is 256.
  dl_page.band_count = (render_bands + bands_per_dl_band - 1) / bands_per_dl_band;
  dl_page.band_height = std::max(lines_per_band, 1) * bands_per_dl_band;
  dl_erase* erase = make_bands();
  if (!erase) return false;
  if (mode == PageReset::partial_render) {
    // dl_page_is_rendered_in_parts recognises such a page by this colour.
    dl_color_set_none(erase->color);  // the background is what the page buffer holds
    if (!background->give_to(*erase)) return false;
  } else if (mode == PageReset::new_page) {
    int32_t screen = 0;
    if (!erase_color_setup(screen) || !(erase->state = dl_state_for(nullptr, screen))) return false;
    dl_object_set_color(*erase, current_dl_color);
    dl_announce_levels(*erase);
  }
  return true;
}

bool dl_page_is_marked(uint8_t ignored) {
  if (vignette_run_length() > 0) return true;
  for (int32_t i = 0; i < dl_page.band_count; ++i) {
    // The walk begins behind the head, which is the erase object. One ignored flag is enough to
    // leave an object out.
    for (const dl_node* node = dl_page.bands[i].head->next; node; node = node->next) {
      if (!(node->object->flags & ignored)) return true;
    }
  }
  return false;
}

bool dl_page_has_objects() {
  if (vignette_run_length() > 0) return true;
  for (int32_t i = 0; i < dl_page.band_count; ++i) {
    if (dl_page.bands[i].head->next) return true;
  }
  return false;
}

bool dl_page_is_rendered_in_parts() {
  return dl_page.bands && dl_color_is_none(dl_page.bands[0].head->object->color);
}

bool dl_mark_bands(bool covered) {
  // The pending run has to reach the bands first, or its objects would land behind the mark.
  if (!end_vignette_run()) return false;
  for (int32_t i = 0; i < dl_page.band_count; ++i) dl_page.bands[i].mark = dl_page.bands[i].tail;
  dl_page.rendered_since_mark = false;
  dl_page.covered = covered;
  return true;
}

// On an imposed page the marks of the pages before are no marks of this one.
bool dl_bands_unchanged() {
  if (dl_page.rendered_since_mark || vignette_run_length() > 0) return false;
  if (!page_frame.imposition) return !dl_page_has_objects();
  return std::all_of(dl_page.bands, dl_page.bands + dl_page.band_count,
                     [](const dl_band& band) { return band.tail == band.mark; });
}

void dl_announce_levels(const dl_object& object) {
  // Equal colours normally share an entry, so comparing pointers will do. Where they don't, the
  // levels are merely announced again.
  if (!object.state || (object.color == announced.color && object.state == announced.state)) return;
  announced = object;
  form_prepare_color(object.state->screen, *object.color);
}

dl_band* dl_new_bands(mm_pool* pool, dl_object* erase) {
  size_t count = size_t(dl_page.band_count);
  auto* bands = static_cast<dl_band*>(mm_alloc(pool, count * sizeof(dl_band)));
  auto* heads = static_cast<dl_node*>(mm_alloc(pool, count * sizeof(dl_node)));
  if (!bands || !heads) return nullptr;
  for (size_t i = 0; i < count; ++i) {
    heads[i] = {erase, nullptr};
    // The mark starts at the head, so a new band counts as unchanged.
    bands[i] = {&heads[i], &heads[i], &heads[i]};
  }
  return bands;
}

size_t dl_nodes_size(const pixel_box& bounds) {
  const auto [first, last] = bands_at(bounds);
  return first > last ? 0 : size_t(last - first + 1) * sizeof(dl_node);
}

AddResult dl_bands_add_object(dl_band* bands, mm_pool* pool, dl_object* object,
                              const pixel_box& bounds) {
  const auto [first, last] = bands_at(bounds);
  if (dl_color_is_none(object->color) || first > last) return AddResult::invisible;
  // One block holds the nodes for all the bands. It is allocated before anything is linked, so
  // failure leaves the lists as they were.
  auto* node = static_cast<dl_node*>(mm_alloc(pool, dl_nodes_size(bounds)));
  if (!node) return AddResult::no_memory;
  // Other threads may be walking these lists, so they have to be done before the tails change.
  if (stop_readers) stop_readers();
  dl_announce_levels(*object);

  for (int32_t band = first; band <= last; ++band, ++node) {
    // A reference, so that storing the node moves the band's own tail. Whatever followed the old
    // tail stays linked behind the new node.
    dl_node*& tail = bands[band].tail;
    *node = {object, tail->next};
    tail = tail->next = node;
  }
  return AddResult::kept;
}

bool dl_begin_letter() {
  // Ended first, so that its marks count for the letter before and not for the new one.
  if (!end_vignette_run()) return false;
  dl_page.letter_marked = false;
  seek_marks_on_skipped_page();
  return true;
}

void dl_note_mark(const pixel_box& bounds) {
  dl_page.marked = unite(dl_page.marked, bounds);
  dl_page.letter_marked = true;
}

[[gnu::flatten]] AddResult dl_page_add_object(dl_object* object, const pixel_box& bounds,
                                              bool skipped) {
  const bool marks = !(object->flags & kDlNoMark);
  // Nothing is stored, but the letter still learns of the mark. The result tells the caller to
  // free the object.
  if (skipped) {
    dl_page.letter_marked |= marks && !dl_color_is_none(object->color);
    return AddResult::invisible;
  }
  // First, since the bands can't give an object back.
  const bool listed = trapping_is_active();
  if (listed && !dl_members_add(page_objects, object, bounds)) return AddResult::no_memory;
  const AddResult result = dl_bands_add_object(dl_page.bands, mm_pool_dl, object, bounds);
  if (result != AddResult::kept) {
    // The object was the last to be listed, so lowering the count takes it out again.
    if (listed) --page_objects.last->count;
  } else if (marks) {
    dl_note_mark(bounds);
  }
  return result;
}

const dl_member_list& dl_page_objects() {
  return page_objects;
}

}  // namespace rip
