// The five mappings of composite fonts.
#include "plugins/trapper/graphics/text/font_mapping.h"

#include "plugins/trapper/base/host.h"

namespace rip::plugin::trapper {
namespace {

constexpr uint8_t kEscape = 255;

bool is_composite(const GPS_font& font) {
  return font.font_type == GPS_font_record::kComposite;
}

}  // namespace

// The escape check reads fonts_, which must therefore be initialised before knows_escape_.
FontMapping::FontMapping(const GPS_scaled_font& root, std::string_view string)
    : rest_(string), fonts_{root}, knows_escape_(is_escape_mapped(0)) {}

std::optional<MappedChar> FontMapping::next() {
  // A step that only moves between fonts yields nothing, so the loop goes on. A character found in
  // the step that failed is dropped, and the caller gets the same empty answer as at the end.
  while (!ended_ && !failed_) {
    poll_host();
    const std::optional<MappedChar> found = step();
    if (found && !failed_) return found;
  }
  return {};
}

std::optional<MappedChar> FontMapping::step() {
  // A copy, because the pops below remove the entry before the character is returned with it.
  const GPS_scaled_font top = fonts_.back();
  ended_ = at_top_level() && rest_.empty() && pushed_back_.empty();
  if (ended_) return {};
  const uint8_t first = read();
  if (is_escape_mapped(fonts_.size() - 1)) {
    map_escape(first);
  } else if (first == kEscape && knows_escape_) {
    // The escape byte is put back so that the enclosing escape font reads it again, in map_escape.
    pushed_back_.push_back(first);
    return_to_escape_font();
  } else if (ends_before(first)) {
    ended_ = true;
  } else if (!is_composite(*top.font)) {
    // The choice of an escape stays; all others hold for one character.
    while (!at_top_level()) fonts_.pop_back();
    return MappedChar{top, first};
  } else if (top.font->fmap_type == kMap8_8) {
    descend(first);
  } else if (top.font->fmap_type == kMap1_7) {
    // The top bit picks the font and the rest is left for it to read: 133 gives font 1 and code 5.
    pushed_back_.push_back(first & 127);
    descend(first >> 7);
  } else if (top.font->fmap_type == kMap9_7) {
    const uint8_t second = read();
    pushed_back_.push_back(second & 127);
    // Nine bits pick the font and seven the code: bytes 3 and 130 give font 7 and code 2.
    descend(first * 2 | second >> 7);
  } else {
    map_subs_vector(*top.font, first);
  }
  return {};
}

// A zero ends the string at once for a base font or a 1/7 mapping. Other mappings need a second
// zero or nothing after it, so 0, 65 still selects font 0. The second byte is only looked at, not
// consumed.
bool FontMapping::ends_before(uint8_t first) {
  if (first != 0 || !at_top_level()) return false;
  const GPS_font& font = *fonts_.back().font;
  if (!is_composite(font) || font.fmap_type == kMap1_7) return true;
  if (!pushed_back_.empty()) return pushed_back_.back() == 0;
  return rest_.empty() || rest_[0] == 0;
}

void FontMapping::map_escape(uint8_t first) {
  // Without an escape the byte belongs to a character of font 0.
  if (first != kEscape) {
    pushed_back_.push_back(first);
    return descend(0);
  }
  const uint8_t number = read();
  if (number != kEscape) return descend(number);
  // Two escapes in a row leave this font; the second one then opens a choice in the escape font
  // further out.
  pushed_back_.push_back(number);
  return_to_escape_font();
}

void FontMapping::map_subs_vector(const GPS_font& font, uint8_t first) {
  int32_t code = font.subs_width == 1 ? first * 256 + read() : first;
  // The vector holds ascending range ends, each exclusive. With 10 and 30, code 12 falls in font 1
  // as code 2, and 40 fails.
  const auto range = std::ranges::upper_bound(font.subs_vector, code);
  if (font.subs_width < 0 || font.subs_width > 1 || range == font.subs_vector.end()) {
    failed_ = true;
    return;
  }
  if (range != font.subs_vector.begin()) code -= *(range - 1);
  descend(int32_t(range - font.subs_vector.begin()));
  pushed_back_.push_back(uint8_t(code));
  if (font.subs_width == 1 && is_composite(*fonts_.back().font)) {
    // The high byte is pushed last because the last byte pushed is read first. A base font reads
    // one byte, so a larger code fails instead.
    pushed_back_.push_back(uint8_t(code >> 8));
  } else if (code > 255) {
    failed_ = true;
  }
}

// The end of the string in the middle of a character is a failure.
uint8_t FontMapping::read() {
  uint8_t byte = 0;
  if (!pushed_back_.empty()) {
    byte = pushed_back_.back();
    pushed_back_.pop_back();
  } else if (!rest_.empty()) {
    byte = uint8_t(rest_[0]);
    rest_.remove_prefix(1);
  } else {
    failed_ = true;
  }
  return byte;
}

void FontMapping::descend(int32_t font_number) {
  const GPS_scaled_font parent = fonts_.back();
  const Vec<const GPS_scaled_font*>& descendants = parent.font->fdep_vector;
  const size_t index = size_t(parent.font->index_of(size_t(font_number)));
  // A negative index has become huge through the cast and fails here too.
  if (index >= descendants.size() || !descendants[index]) {
    failed_ = true;
    return;
  }
  fonts_.push_back({descendants[index]->font, descendants[index]->matrix * parent.matrix});
  knows_escape_ = knows_escape_ || is_escape_mapped(fonts_.size() - 1);
}

void FontMapping::return_to_escape_font() {
  // The current font is popped before any test, so an escape font returns to the one around it and
  // not to itself.
  do {
    fonts_.pop_back();
  } while (!fonts_.empty() && !is_escape_mapped(fonts_.size() - 1));
  failed_ = failed_ || fonts_.empty();
}

bool FontMapping::is_escape_mapped(size_t level) const {
  const GPS_font& font = *fonts_[level].font;
  return is_composite(font) && font.fmap_type == kMapEscape;
}

}  // namespace rip::plugin::trapper
