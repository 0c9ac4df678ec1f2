// From the bytes of a string to characters of base fonts, through composite ones.
#pragma once

#include <string_view>

#include "plugins/trapper/graphics/text/fonts.h"

namespace rip::plugin::trapper {

struct MappedChar {
  GPS_scaled_font font;  // a base font, with the matrices of all fonts above it
  uint8_t code;
};

// A string ends at its end, or where a character would begin with zeros.
class FontMapping {
 public:
  FontMapping(const GPS_scaled_font& root, std::string_view string);

  // Nothing at the end, and after a failure.
  std::optional<MappedChar> next();
  bool failed() const { return failed_; }

 private:
  std::optional<MappedChar> step();
  void map_escape(uint8_t first);
  void map_subs_vector(const GPS_font& font, uint8_t first);
  bool ends_before(uint8_t first);
  uint8_t read();
  void descend(int32_t font_number);
  void return_to_escape_font();
  bool is_escape_mapped(size_t level) const;
  bool at_top_level() const { return fonts_.size() == 1 || is_escape_mapped(fonts_.size() - 2); }

  std::string_view rest_;
  Vec<uint8_t> pushed_back_;    // the last is read first
  Vec<GPS_scaled_font> fonts_;  // from the root to the one that reads next
  bool knows_escape_ = false;
  bool ended_ = false;
  bool failed_ = false;
};

}  // namespace rip::plugin::trapper
