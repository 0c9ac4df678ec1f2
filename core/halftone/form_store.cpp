// Keeping forms for the next one who asks.
#include "core/halftone/form_store.h"

#include <algorithm>
#include <list>

#include "core/interp/low_memory.h"

namespace rip {
namespace {

// Holds shared pointers to the registered forms in one list, so that a form outlives its last user
// until trimming or purging takes it. Lookups move what they find to the front, which keeps the
// list in the order of last use.
constexpr size_t kSpareForms = 64;
constexpr size_t kSparePixels = size_t{4} << 20;

// The latest first.
struct Forms : std::list<form_ptr> {
  ~Forms() { abandon(); }
  // The memory of the orders has gone with its pool.
  void abandon() {
    for (const form_ptr& form : *this) {
      (void)form->order.release();
      (void)form->level_map.release();
    }
    clear();
  }
} forms;

bool is_spare(const form_ptr& form) {
  return form.use_count() == 1;
}

template <typename Test>
form_ptr find_form(Test&& fits) {
  auto found = std::ranges::find_if(forms, [&](const form_ptr& form) { return fits(*form); });
  if (found == forms.end()) return nullptr;
  // Has to come before the return, whose copy of the pointer raises the count above 1.
  if (is_spare(*found)) (*found)->reported = false;
  forms.splice(forms.begin(), forms, found);
  return forms.front();
}

bool same_contents(const halftone_form& a, const halftone_form& b) {
  if (a.key != b.key || a.pattern_paper != b.pattern_paper) return false;
  size_t map_size = a.has_thresholds() ? size_t(a.key.map_length) + 1 : 0;
  return std::equal(a.xs(), a.xs() + 2 * a.pixels(), b.xs()) &&
         std::equal(a.level_map.get(), a.level_map.get() + map_size, b.level_map.get());
}

}  // namespace

void form_store_init() {
  forms.abandon();
  set_purge_action(PurgeAction::halftone_forms, [](int) { return form_store_purge(); });
}

form_ptr form_store_find(const form_key& key) {
  return find_form([&](const halftone_form& form) { return form.key == key; });
}

form_ptr halftone_form_register(form_ptr form) {
  if (form_ptr known =
          find_form([&](const halftone_form& one) { return same_contents(one, *form); })) {
    return known;
  }
  form_store_trim();
  forms.push_front(form);
  return form;
}

bool form_store_purge() {
  return forms.remove_if(is_spare) > 0;
}

void form_store_trim() {
  size_t count = 0, pixels = 0;
  // The sums run from the latest form on and never fall, so once a limit is passed all older spare
  // forms go too. Of spares with 3, 2 and 1 million pixels only the first stays.
  forms.remove_if([&](const form_ptr& form) {
    if (!is_spare(form)) return false;
    pixels += form->pixels();
    return ++count > kSpareForms || pixels > kSparePixels;
  });
}

}  // namespace rip
