// The eight ways to choose a descendant. Escapes and shifts are modal: what they choose holds for
// the characters that follow.
#include "core/fonts/composite/composite_text.h"

#include "core/fonts/fonts.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/parameters/system_params.h"

namespace rip {
namespace {

// Takes characters off a text shown in a Type 0 font: walks down the tree of fonts to a base font,
// puts that into the graphics state and fills in the code to show. `levels_` has the composite
// fonts on the way, `depth_` counts the steps taken, and `base_` is null until a base font is
// reached. Each character first goes back up as far as needed, then down through modal levels,
// then through those that split codes or use a CMap. Serial numbers tell whether kept levels and
// leaves still belong to their parent; the count of restores tells when nothing kept may be used.
uint32_t restores = 0;

bool count_restore(int /*level*/) {
  ++restores;
  return true;
}

// The translation is left out, so that a procedure that merely moves the origin doesn't force a
// new start.
bool same_linear_part(const ps_matrix& m, const ps_matrix& n) {
  return m.a == n.a && m.b == n.b && m.c == n.c && m.d == n.d;
}

// The text must not be empty.
uint8_t take_byte(ByteSpan& text) {
  uint8_t byte = text[0];
  text = text.subspan(1);
  return byte;
}

bool take_if(ByteSpan& text, int32_t byte) {
  return !text.empty() && text[0] == byte && (take_byte(text), true);
}

bool check_readable_array(const ps_object& array) {
  if (!array.is_array()) return invalid_font();
  return readable(array) || raise_error(PsError::invalidaccess);
}

// Its first byte is one less than the bytes of a code; the sizes of all ranges but the last follow.
bool check_subs_vector(const ps_object& ranges) {
  if (!ranges.is(PsType::string) || ranges.length == 0) return invalid_font();
  if (!readable(ranges)) return raise_error(PsError::invalidaccess);
  // With a first byte of 1 the sizes have two bytes each, so a string of five bytes has two sizes
  // and describes three ranges.
  const int width = ranges.string[0] + 1;
  return (width <= 4 && (ranges.length - 1) % width == 0) || invalid_font();
}

bool take_code(ByteSpan& text, int32_t number, char_spec& spec) {
  if (text.empty()) return raise_error(PsError::rangecheck);
  spec.code = take_byte(text);
  // Descendant 2 and byte 65 give 577.
  spec.show_code = number * 256 + spec.code;
  return true;
}

}  // namespace

void composite_text_init() {
  ++restores;  // the memory of an earlier run is gone
  register_restore_hook(count_restore);
}

// ---------------------------------------------------------------- the levels

bool CompositeText::Level::read(const ps_object& composite) {
  font = composite;
  encoding = font_value(font, sys::Encoding);
  descendants = font_value(font, sys::FDepVector);
  const ps_object preferred = font_value(font, sys::PrefEnc);
  if (!system_params.CompositeFonts || !font_integer(font, sys::FMapType, 2, 9, map_type)) {
    return invalid_font();
  }
  if (!check_readable_array(encoding) || !check_readable_array(descendants) ||
      (!preferred.is(PsType::null) && !check_readable_array(preferred))) {
    return false;
  }
  switch (map_type) {
    case 3:
    case 7:
      return font_integer(font, sys::EscChar, 0, 255, escape) || invalid_font();
    case 6:
      return check_subs_vector(ranges = font_value(font, sys::SubsVector));
    case 8:
      return (font_integer(font, sys::ShiftIn, 0, 255, shift_in) &&
              font_integer(font, sys::ShiftOut, 0, 255, shift_out)) ||
             invalid_font();
    case 9: {
      const ps_object own = font_value(font, sys::CMap);
      return own.is(PsType::dict) ? cmap.open(own) : invalid_font();
    }
    default:
      return true;
  }
}

// Works on a copy of the text state, since install overwrites the one in the graphics state with
// that of a descendant.
CompositeText::CompositeText() : root_(current_gstate->text), restores_(restores) {
  gstate_text_forget_cache(root_);
}

CompositeText::~CompositeText() {
  current_gstate->text = root_;
  // The state put back was computed for `ctm_`. If a procedure has changed the CTM since, its
  // matrices no longer fit.
  if (!same_linear_part(ctm_, current_gstate->ctm)) gstate_text_ctm_changed(current_gstate->text);
}

bool CompositeText::is_current() const {
  return sound_ && restores_ == restores && same_linear_part(ctm_, current_gstate->ctm);
}

// What one text leaves for the next in the same font: the outermost level and a descendant that is
// set up.
CompositeText::Left CompositeText::left_;

bool CompositeText::take_over() {
  const font_matrices& matrices = left_.root.matrices;
  // The matrices are compared as well as the dictionary, since the same font at another size or
  // CTM needs other leaves.
  if (!left_.valid || left_.restores != restores || left_.root.font.dict != root_.font.dict ||
      root_.in_character || matrices.to_device != root_.font_to_device ||
      matrices.to_user != root_.glyph_to_user || matrices.scale_to_user != root_.scale_to_user) {
    return false;
  }
  levels_[0] = left_.root;
  levels_[0].serial = ++serials_;
  // The leaf gets the root's new serial, or install wouldn't take it for a child of this root.
  if (!leaves_.push({serials_, left_.leaf})) return false;
  installed_ = &leaves_.back();
  return true;
}

// At the beginning, and when a procedure between two characters has changed the CTM or, with a
// restore, anything at all. Only the way down is kept.
bool CompositeText::start_again() {
  ctm_ = current_gstate->ctm;
  restores_ = restores;
  // `installed_` points into this array and has to go with it.
  leaves_.clear();
  installed_ = nullptr;
  sound_ = false;
  Level& root = levels_[0];
  if (root.serial == 0 && take_over()) return sound_ = true;
  // Not the first start, so the graphics state may have a descendant's font: the outer one must be
  // back before its matrices are computed anew.
  if (root.serial != 0) {
    current_gstate->text = root_;
    if (!font_matrix_setup()) return false;
    root_ = current_gstate->text;
  }
  if (!root.read(root_.font)) return false;
  // The new serial makes the levels below stale, so that descend reads them again.
  root.serial = ++serials_;
  root.matrices = {root_.font_to_device, root_.glyph_to_user, root_.scale_to_user};
  const int passed = std::exchange(depth_, 0);
  base_ = ps_null();
  // Takes the same turns as before: after choices 1 and 3, it descends by 1 and then by 3. It
  // stops early if a base font now comes sooner.
  while (depth_ < passed && base_.is(PsType::null)) {
    if (!descend(levels_[depth_].chosen)) return false;
  }
  return sound_ = true;
}

// The number picks an element of Encoding, and that one an element of FDepVector: with [0 0 2],
// number 2 leads to descendant 2 and number 1 to descendant 0.
bool CompositeText::descendant_of(const Level& level, int32_t number, ps_object& font) const {
  if (number < 0 || number >= level.encoding.length) return raise_error(PsError::rangecheck);
  const ps_object& index = level.encoding.array[number];
  if (!index.is(PsType::integer) || index.integer < 0 ||
      index.integer >= level.descendants.length) {
    return invalid_font();
  }
  font = level.descendants.array[index.integer];
  if (!font.is(PsType::dict)) return invalid_font();
  if (!readable(font)) return raise_error(PsError::invalidaccess);
  return is_font(font) || invalid_font();
}

bool CompositeText::descend(int32_t number) {
  Level& parent = levels_[depth_];
  ps_object font;
  if (!descendant_of(parent, number, font)) return false;
  parent.chosen = number;
  int32_t type;
  // The font installed last is known to be a base font, which saves looking up its FontType.
  bool known_base = installed_ && installed_->text.font.dict == font.dict;
  if (known_base || !font_integer(font, sys::FontType, 0, 0, type)) {
    base_ = font;
    // At least 1 after the increment, and so true. The base font takes no level: its parent is
    // levels_[depth_ - 1].
    return ++depth_;
  }
  if (depth_ + 1 == kDeepest || parent.map_type == 9) return invalid_font();
  Level& level = levels_[depth_ + 1];
  // The parent's serial counts too, since the same font below another parent has other matrices.
  if (level.serial == 0 || level.font.dict != font.dict || level.above != parent.serial) {
    // Should reading fail, the half-filled level must not pass for a good one next time.
    level.serial = 0;
    if (!level.read(font) || !font_descendant_matrices(font, parent.matrices, level.matrices)) {
      return false;
    }
    // The escape of the outermost font holds for all below it.
    if (level.map_type == 3 && (parent.map_type == 3 || parent.map_type == 7)) {
      level.escape = parent.escape;
    }
    level.serial = ++serials_;
    level.above = parent.serial;
  }
  return ++depth_;
}

void CompositeText::ascend() {
  --depth_;
  // The level left behind keeps its contents: resume still looks at it, and descend can use it
  // again.
  base_ = ps_null();
}

bool CompositeText::install(const Level& parent, const ps_object& font) {
  constexpr size_t kMostLeaves = 64;
  gstate_text& current = current_gstate->text;
  auto is_wanted = [&](const Leaf& leaf) {
    return leaf.text.font.dict == font.dict && leaf.above == parent.serial;
  };
  // A procedure between two characters may have set another font, so the graphics state itself is
  // checked, not just what was installed last.
  if (installed_ && is_wanted(*installed_) && current.setup_valid &&
      current.font.dict == font.dict && current.root_font.dict == root_.root_font.dict &&
      current.font_to_device == installed_->text.font_to_device) {
    return true;
  }
  installed_ = std::ranges::find_if(leaves_, is_wanted);
  if (installed_ == leaves_.end()) {
    installed_ = nullptr;
    if (leaves_.size() == kMostLeaves) leaves_.clear();
    Leaf leaf = {parent.serial, root_};
    if (!descendant_setup(font, parent.matrices, leaf.text) || !leaves_.push(leaf)) return false;
    // Taken after the push, which may move the array.
    installed_ = &leaves_.back();
    // Only a direct descendant of the outermost font is left for the next text, as take_over
    // restores just that one level.
    if (&parent == levels_ && !root_.in_character) left_ = {true, restores_, parent, leaf.text};
  }
  current = installed_->text;
  return true;
}

// ---------------------------------------------------------------- modal levels

// Levels that are not modal end with their character. An escape or a shift leads back to the level
// that it is for, each further escape one more level up.
void CompositeText::resume(ByteSpan& text, int32_t& number) {
  // For a base font that stays chosen, this is the number that next puts into the character's
  // code.
  number = depth_ > 0 ? levels_[depth_ - 1].chosen : 0;
  while (depth_ > 0 && !levels_[depth_ - 1].is_modal()) {
    number = levels_[depth_ - 1].chosen;
    ascend();
  }
  if (depth_ == 0) return;
  const Level& level = levels_[depth_ - 1];
  if (level.map_type == 8) {
    if (text[0] == level.shift_in || text[0] == level.shift_out) ascend();
  } else if (text[0] == level.escape) {
    ascend();
    // With an escape of 255 and two nested levels of type 3, the text 255 255 1 goes up twice and
    // drops one escape. The remaining 255 1 then chooses descendant 1 of the outermost font.
    while (depth_ > 0 && text.size() >= 2 && levels_[depth_].map_type == 3 &&
           text[1] == level.escape) {
      take_byte(text);
      ascend();
    }
  }
}

bool CompositeText::follow_modal_levels(ByteSpan& text, int32_t& number) {
  auto take_number = [&](int32_t first) { return text.empty() ? 0 : first + take_byte(text); };
  for (bool first = true; base_.is(PsType::null); first = false) {
    const Level& level = levels_[depth_];
    // Type 3 is followed all the way down, with descendant 0 when no escape comes. Types 7 and 8
    // count just where the walk begins; further down, split_code refuses them.
    if (level.map_type != 3 && !(first && level.is_modal())) return true;
    number = 0;
    if (level.map_type == 8) {
      // Of several shifts in a row the last one holds: 14 15 with the usual codes gives descendant
      // 0.
      while (!text.empty() && (text[0] == level.shift_in || text[0] == level.shift_out)) {
        number = take_byte(text) != level.shift_in;
      }
    } else if (take_if(text, level.escape)) {
      if (level.map_type == 7) {
        // With an escape of 255, the bytes 255 3 choose descendant 3, and 255 255 3 choose 259.
        number = take_number(take_if(text, level.escape) ? 256 : 0);
      } else if (depth_ > 0 || text.empty() || text[0] != level.escape) {
        number = take_number(0);
      }
    }
    if (!descend(number)) return false;
  }
  return true;
}

// ---------------------------------------------------------------- the other levels

// A code that the level above has passed down counts as this one's first byte.
bool CompositeText::split_code(ByteSpan& text, int32_t& number, int32_t& code,
                               char_spec& spec) const {
  const Level& level = levels_[depth_];
  if (level.is_modal()) return invalid_font();
  const size_t width = level.map_type == 6   ? (level.ranges.string[0] & 3u) + 1
                       : level.map_type == 4 ? 1
                                             : 2;
  // For type 2, the bytes 3 and 65 give font 3, code 65. If that font is of type 4, it reads no
  // further byte and splits the 65 into font 0, code 65.
  const size_t count = code == kNoCode ? width : width - 1;
  if (text.size() < count) return raise_error(PsError::rangecheck);
  int64_t value = std::max(code, 0);
  for (size_t i = 0; i < count; ++i) value = value << 8 | take_byte(text);
  int64_t font = 0;
  if (level.map_type == 6) {
    ByteReader sizes({level.ranges.string, level.ranges.length}, 1);
    // Sizes of 100 and 50 turn 120 into font 1, code 20. When the sizes run out, as for 170, the
    // rest belongs to the last range: font 2, code 20.
    for (int64_t size; size = sizes.number(width), sizes.sound() && value >= size; ++font) {
      value -= size;
    }
  } else {
    const int bits = level.map_type == 2 ? 8 : 7;
    font = value >> bits;
    value &= (1 << bits) - 1;
  }
  // Four bytes can exceed an int32_t. Capped, a number stays positive, and descendant_of finds it
  // out of range.
  auto limited = [](int64_t large) { return int32_t(std::min<int64_t>(large, INT32_MAX)); };
  number = limited(font);
  code = limited(value);
  spec.show_code = limited(font * (level.map_type == 4 || level.map_type == 5 ? 128 : 256) + value);
  return true;
}

bool CompositeText::finish_mapped(ByteSpan& text, char_spec& spec) {
  using Kind = cmap_result::Kind;
  const Level& level = levels_[depth_];
  cmap_code code;
  cmap_result mapped;
  if (!level.cmap.lookup(text, code, mapped) || !descend(mapped.font) || !install(level, base_)) {
    return false;
  }
  // The number alone would lose leading zero bytes, so the length is kept beside it;
  // replace_by_notdef rebuilds the code from both.
  spec.show_code = static_cast<int32_t>(code.value());
  spec.code_length = static_cast<uint8_t>(code.length);
  gstate_text& font = current_gstate->text;
  if (is_cid_keyed(font.font_type)) {
    spec.code = mapped.cid;
    return mapped.kind == Kind::cid || mapped.kind == Kind::nothing || invalid_font();
  }
  switch (mapped.kind) {
    case Kind::cid:  // for a procedure that shows it in a CIDFont; many CIDs share the code
      spec.type3_cid = mapped.cid;
      spec.code = code.bytes[code.length - 1];
      font.caching_allowed = false;
      return font.font_type == 3 || invalid_font();
    case Kind::bytes: {
      // The text has already lost its code, so the byte to show comes from the mapping, and
      // take_code replaces the show_code set above.
      ByteSpan bytes(mapped.bytes.bytes, mapped.bytes.length);
      return take_code(bytes, mapped.font, spec);
    }
    default:
      spec.glyph_name = mapped.name ? mapped.name : system_name(sys::dotnotdef);
      return true;
  }
}

bool CompositeText::next(ByteSpan& text, char_spec& spec) {
  if (!is_current() && !start_again()) return false;
  int32_t number, code = kNoCode;
  resume(text, number);
  if (!follow_modal_levels(text, number)) return false;
  while (base_.is(PsType::null)) {
    if (levels_[depth_].map_type == 9) {
      // CMap::lookup needs at least one byte.
      return text.empty() ? raise_error(PsError::rangecheck) : finish_mapped(text, spec);
    }
    if (!split_code(text, number, code, spec) || !descend(number)) return false;
  }
  if (!install(levels_[depth_ - 1], base_)) return false;
  // CIDs come from a CMap alone, so a CIDFont reached in another way can't be shown.
  if (is_cid_keyed(current_gstate->text.font_type)) return invalid_font();
  spec.code = code;
  // A level that split a code has supplied the last byte already; below a modal level it is still
  // in the text.
  return code != kNoCode || take_code(text, number, spec);
}

// For the character that next gave last: its level, show_code and code_length are used again.
bool CompositeText::replace_by_notdef(char_spec& spec) {
  if (!is_current() && !start_again()) return false;
  if (depth_ == 0 || levels_[depth_ - 1].map_type != 9) return invalid_font();
  const Level& level = levels_[depth_ - 1];
  cmap_code code;
  code.length = spec.code_length;
  for (size_t i = 0; i < code.length; ++i) {
    // A show_code of 0x8140 with length 2 gives back 0x81 and 0x40.
    code.bytes[i] = static_cast<uint8_t>(spec.show_code >> 8 * (code.length - 1 - i));
  }
  cmap_result notdef;
  ps_object font;
  // Goes around descend, so that the way down stays as next left it.
  if (!level.cmap.lookup_notdef(code, notdef) || !descendant_of(level, notdef.font, font) ||
      !install(level, font)) {
    return false;
  }
  spec.code = notdef.cid;
  return is_cid_keyed(current_gstate->text.font_type) || invalid_font();
}

}  // namespace rip
