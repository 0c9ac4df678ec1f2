// The colours that a chain has converted for the page in progress: jobs paint the same few again
// and again.
#pragma once

#include "core/colour/color_link.h"
#include "core/dl/dl_color.h"

namespace rip {

class converted_colors {
 public:
  static constexpr int kMostValues = 8;  // colours with more components aren't kept

  struct Key {
    float values[kMostValues] = {};
    color_marks marks;
    bool overprint_mode = false;
    uint32_t watch = 0;  // sepdetect_watch: it has been noted for this page

    bool operator==(const Key&) const = default;
  };

  converted_colors() = default;
  converted_colors(const converted_colors&) = delete;
  converted_colors& operator=(const converted_colors&) = delete;
  ~converted_colors();

  // Puts the colour into current_dl_color.
  bool find(const Key& key);
  // Keeps current_dl_color; without memory it doesn't.
  void keep(const Key& key);

  // At start-up: none has any colours, whatever an earlier run has left.
  static void init();
  // Of all chains, or of those that seldom find a colour again. True when something was freed.
  static bool purge(bool all);

 private:
  struct Entry {
    Key key;
    dl_color_cursor color;
  };
  static constexpr size_t kEntries = 256;

  static size_t place_of(const Key& key);

  void drop();

  PoolArray<Entry> entries_;
  uint32_t hits_ = 0, kept_ = 0;  // since there are entries
  uint32_t page_ = 0;             // dl_page.generation: the colours go with their page
};

}  // namespace rip
