// The page as a list of painted objects, held band by band until it is rendered.
//
// Objects, their colours and the records they share lie in the page's pool and are constant once
// they have been added. dl_page_reset drops them all at once.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/dl/dl_object.h"
#include "memory/mm.h"

namespace rip {

struct colorant_set;

// A display-list band covers one or more render bands.
struct dl_band {
  dl_node* head;  // the erase object's
  dl_node* mark;  // the tail when dl_mark_bands last ran
  dl_node* tail;  // new objects go behind it
};

struct display_list_page {
  dl_band* bands;
  int32_t band_count;
  int32_t band_height;  // scanlines of a display-list band
  int32_t render_band_count;
  int32_t render_band_lines;
  int32_t bands_per_dl_band;

  uint32_t generation;  // counts the resets
  int32_t users;        // who walks or builds it across polls; above 0 it can't be reset
  pixel_box marked;     // around all that was painted; empty with x1 above x2
  bool letter_marked;   // since dl_begin_letter, also outside the selected pages
  bool has_marks;       // the job has marked the page, even if that part has been rendered already
  bool has_contents;    // and not by its BeginPage or EndPage alone
  bool rendered_since_mark;  // something that came after dl_mark_bands has left the bands
  bool covered;              // the mark lies above a fill of the whole page, so that isn't blank
  bool has_joined_plates;    // of a preseparated job
};

// The page being painted. All of it lies in mm_pool_dl.
extern display_list_page dl_page;

// Keeps the page from being reset or rendered by what a poll may run.
class DisplayListUse {
 public:
  DisplayListUse() { ++dl_page.users; }
  ~DisplayListUse() { --dl_page.users; }
  DisplayListUse(const DisplayListUse&) = delete;
  DisplayListUse& operator=(const DisplayListUse&) = delete;
};

// For as long as other threads read the bands. `stop` returns when none does any more; it is called
// before a procedure adds to the page meanwhile, and at the end.
class DisplayListReaders {
 public:
  explicit DisplayListReaders(void (*stop)());
  ~DisplayListReaders();
  DisplayListReaders(const DisplayListReaders&) = delete;
  DisplayListReaders& operator=(const DisplayListReaders&) = delete;
};

// At start-up: no page yet, but colours can be made.
void display_list_init();

// Flags that the page cycle adds to every new object.
extern uint8_t dl_context_flags;
// Set by prepare-to-paint when the clip or the device lets nothing through: painting then succeeds
// without adding anything.
extern bool dl_nothing_to_paint;

// Starts an empty page, after committing what was pending. The erase colour becomes the current
// display-list colour's. False after VMerror.
enum class PageReset {
  partial_render,  // the marks so far are in the page buffer and are read back from there
  new_page,        // calls EraseColor
  new_geometry,
};
[[nodiscard]] bool dl_page_reset(int32_t render_bands, int32_t lines_per_band,
                                 int32_t bands_per_dl_band, PageReset mode);

// Files in printer languages end a page only where something lies on it, perhaps beside others on
// the same sheet. So until the page ends, marks are looked for outside the selected pages, too.
[[nodiscard]] bool dl_begin_letter();
// Something was painted on the page.
void dl_note_mark(const pixel_box& bounds);

// True when a band holds an object that the job painted: one without any of the `ignored` flags.
bool dl_page_is_marked(uint8_t ignored = kDlBackground);
// True when a band holds anything but the erase object.
bool dl_page_has_objects();
// True when the earlier marks of the page are in the page buffer only.
bool dl_page_is_rendered_in_parts();
// Remembers the end of every band list. `covered` when a fill has just given the page a background.
[[nodiscard]] bool dl_mark_bands(bool covered = false);
// True when nothing has been added since the page began, or since that fill.
bool dl_bands_unchanged();

}  // namespace rip
