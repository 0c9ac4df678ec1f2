// Reading the current font into the graphics state.
#include <cmath>

#include "core/fonts/composite/cmap.h"
#include "core/fonts/composite/composite_font.h"
#include "core/fonts/fonts.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Turns the current font's dictionary into plain fields of the text state, so that showing text
// need not look entries up again. font_setup does this when setup_valid is false: font_dict_setup
// reads class, box, encoding, metrics and writing mode, and font_matrix_setup then combines the
// matrices. For composite fonts, descendant_setup moves the state on to a descendant and
// cid_fd_setup to an entry of FDArray, each multiplying its own matrix onto the parent's. The
// class has to be known first, since the later readers choose by it. CombinedFontMatrix puts the
// combined matrix into the font's own array for as long as it lives.
bool class_of(int type, FontClass& font_class) {
  switch (type) {
    case 0:
      return font_class = FontClass::composite, true;
    case 1:
    case 5:
    case 111:
    case kCidCharstrings:  // until the glyph's entry of FDArray says otherwise
      return font_class = FontClass::type1, true;
    case 2:
      return font_class = FontClass::type2, true;
    case 3:
    case 4:
    case kCidProcedure:
      return font_class = FontClass::procedures, true;
    case 42:
    case kCidTrueType:
      return font_class = FontClass::truetype, true;
    case kCidBitmaps:
      return font_class = FontClass::bitmaps, true;
    default:
      return invalid_font();
  }
}

bool has_charstrings(const gstate_text& text) {
  return text.font_class == FontClass::type1 || text.font_class == FontClass::type2;
}

// A missing FontBBox is no error and leaves a box of zeros; one that is present must be an array
// of exactly four numbers.
bool read_box(const ps_object& font, ps_box& box) {
  box = {};
  const ps_object* array = dict_lookup(font, sys::FontBBox);
  if (!array) return true;
  if (!array->is_array()) return raise_error(PsError::typecheck);
  if (array->length != 4) return raise_error(PsError::rangecheck);
  double* values[4] = {&box.x1, &box.y1, &box.x2, &box.y2};
  for (int i = 0; i < 4; ++i) {
    if (!number_object_to_double(*values[i], array->array[i])) return false;
  }
  return true;
}

// Reads from glyph_font and not from font, because cid_fd_setup points glyph_font at an FDArray
// entry with a Private of its own. Without lenIV the class decides: -1 for type2, 4 for the
// others.
bool read_lead_bytes(gstate_text& text) {
  int32_t lead = text.font_class == FontClass::type2 ? -1 : 4;
  const ps_object own = font_value(text.glyph_font, sys::Private);
  bool given = own.is(PsType::dict) && dict_lookup(own, sys::lenIV);
  if (given && !font_integer(own, sys::lenIV, -1, 255, lead)) return invalid_font();
  text.lenIV = static_cast<int16_t>(lead);
  return true;
}

bool read_glyph_access(const ps_object& font, gstate_text& text) {
  text.encoding = text.char_strings = ps_null();
  // CID-keyed fonts keep null in both fields; the others must have a readable Encoding.
  if (!is_cid_keyed(text.font_type)) {
    text.encoding = font_value(font, sys::Encoding);
    if (!text.encoding.is_array()) return invalid_font();
    if (!readable(text.encoding)) return raise_error(PsError::invalidaccess);
    text.char_strings = font_value(font, sys::CharStrings);
  }
  const ps_object unique = font_value(font, sys::UniqueID);
  if (!unique.is(PsType::integer) && !unique.is(PsType::null)) return invalid_font();
  // Nothing says that two fonts are given the same bitmaps.
  bool identifies = unique.is(PsType::integer) && text.font_class != FontClass::bitmaps;
  // -1 stands for a font without a usable identifier.
  text.unique_id = identifies ? unique.integer : -1;
  return read_lead_bytes(text);
}

bool read_metrics(const ps_object& font, gstate_text& text) {
  // Cleared before the early return, so that nothing of the previous font stays behind in a class
  // that has no such entries.
  text.metrics = text.metrics2 = text.cdevproc = ps_null();
  text.paint_mode = 0;
  if (!has_charstrings(text) && text.font_class != FontClass::truetype) return true;
  text.metrics = font_value(font, sys::Metrics);
  text.metrics2 = font_value(font, sys::Metrics2);
  text.cdevproc = font_value(font, sys::CDevProc);
  // What converters embed says nothing of writing downwards, and counts on the usual.
  if (text.wmode == 1 && is_cid_keyed(text.font_type) && text.metrics2.is(PsType::null) &&
      text.cdevproc.is(PsType::null)) {
    text.cdevproc = ps_operator(sys::stdCDevProc);
  }
  const ps_object paint = font_value(font, sys::PaintType);
  // Any other PaintType, or none, is accepted and leaves paint_mode at 0.
  if (!paint.is(PsType::integer) || (paint.integer != 1 && paint.integer != 2)) return true;
  text.paint_mode = static_cast<uint8_t>(paint.integer);
  text.stroke_width = 1;
  const ps_object* width = dict_lookup(font, sys::StrokeWidth);
  if (!width) return true;
  double value;
  if (!number_object_to_double(value, *width)) return false;
  // Bounds large widths before the narrowing: 1e200 does not fit a float and becomes 1e30.
  text.stroke_width = static_cast<float>(value < 1e30 ? value : 1e30);
  return true;
}

// The font's own WMode goes first; failing that, a type 0 font with FMapType 9 takes the mode from
// its CMap. Anything else writes horizontally, with 0.
bool read_wmode(const ps_object& font, gstate_text& text) {
  int32_t wmode = 0, map_type;
  bool sound = true;
  if (dict_lookup(font, sys::WMode)) {
    sound = font_integer(font, sys::WMode, 0, 1, wmode);
  } else if (text.font_type == 0 && font_integer(font, sys::FMapType, 9, 9, map_type)) {
    sound = cmap_get_wmode(font_value(font, sys::CMap), wmode) && (wmode == 0 || wmode == 1);
  }
  if (!sound) return invalid_font();
  // The value is checked each time but stored only while pending. The first font set up clears the
  // flag, so descendants read after it leave the mode alone.
  if (text.wmode_pending) text.wmode = static_cast<uint8_t>(wmode);
  text.wmode_pending = false;
  return true;
}

bool font_dict_setup(gstate_text& text) {
  const ps_object& font = text.font;
  if (!font.is(PsType::dict)) return invalid_font();
  const ps_object* fid = dict_lookup(font, sys::FID);
  const ps_object* type = dict_lookup(font, sys::FontType);
  if (!fid || !type || !type->is(PsType::integer)) return invalid_font();
  text.fid = fid->integer;
  text.font_type = static_cast<uint8_t>(type->integer);
  // The class is chosen by the whole integer, not the byte stored above: 298 would be cut down to
  // 42 there, but does not pass for 42 here. The readers after it depend on font_type and
  // font_class, so class_of must stay in front.
  return class_of(type->integer, text.font_class) && read_box(font, text.font_bbox) &&
         read_glyph_access(font, text) && read_metrics(font, text) && read_wmode(font, text);
}

}  // namespace

bool font_base_validate(const ps_object& font) {
  constexpr DictKey kKeys[] = {{sys::FontType, {PsType::integer}, kRequired},
                               {sys::Encoding, {PsType::array, PsType::packed_array}, kRequired},
                               {sys::FontMatrix, {PsType::array, PsType::packed_array}, kRequired}};
  const ps_object* values[std::size(kKeys)];
  if (!dictmatch(font, kKeys, values)) return invalid_font();
  ps_matrix matrix;
  // The matrix is converted only to prove that it is one, and the result is dropped. The indexes
  // follow the order of kKeys: 0 is FontType, 2 is FontMatrix.
  return object_to_matrix(*values[2], matrix) &&
         (values[0]->integer != 0 || composite_font_validate(font));
}

namespace {

// Equal sizes get equal matrices, by which the cache finds them. Looking for the simplest fractions
// takes long, and texts go back and forth between a few fonts.
void snap_font_matrix(ps_matrix& matrix) {
  constexpr int kLargestDenominator = 100000;
  struct Snapped {
    ps_matrix from, to;
  };
  // A ring of the last 16 results, looked up by the matrix before snapping. The seventeenth new
  // matrix overwrites the first.
  static Snapped recent[16];
  static size_t next = 0;
  for (const Snapped& known : recent) {
    if (known.from == matrix) return void(matrix = known.to);
  }
  Snapped& snapped = recent[next++ % std::size(recent)];
  // Has to be kept before the next call, which changes the matrix in place.
  snapped.from = matrix;
  matrix_snap_rational(matrix, kLargestDenominator);
  snapped.to = matrix;
}

void take_matrices(gstate_text& text, const font_matrices& matrices) {
  text.font_to_device = matrices.to_device;
  text.glyph_to_user = matrices.to_user;
  text.scale_to_user = matrices.scale_to_user;
}

}  // namespace

bool font_matrix_setup() {
  gstate_text& text = current_gstate->text;
  const ps_object* own = dict_lookup(text.font, sys::FontMatrix);
  if (!own) return invalid_font();
  ps_matrix font_matrix, scale, to_user = text.text_matrix;
  // The position is dropped here and from the ctm below, so the same size gives the same matrix
  // wherever the text stands. The offset within FontMatrix itself remains.
  to_user.tx = to_user.ty = 0;
  const ps_object* scale_object = dict_lookup(text.font, sys::ScaleMatrix);
  if (!object_to_matrix(*own, font_matrix)) return false;
  if (scale_object && !object_to_matrix(*scale_object, scale)) return false;
  // The font's matrix applies first, then the text matrix, then the ctm. With scales of 0.001, 12
  // and 2, glyph_to_user scales by 0.012 and font_to_device by 0.024, so 1000 glyph units cover 24
  // device units.
  matrix_mult(font_matrix, to_user, text.glyph_to_user);
  matrix_mult(scale, to_user, text.scale_to_user);
  ps_matrix ctm = current_gstate->ctm;
  ctm.tx = ctm.ty = 0;
  matrix_mult(text.glyph_to_user, ctm, text.font_to_device);
  // Relies on the font_class left by font_dict_setup, which therefore runs earlier.
  if (has_charstrings(text)) snap_font_matrix(text.font_to_device);
  // Bitmap fonts scale by 0.012 and 83.3333; a hair short, they would slip a pixel within a word.
  if (text.font_type == 3) matrix_clean(text.font_to_device);
  return true;
}

bool font_descendant_matrices(const ps_object& font, const font_matrices& parent,
                              font_matrices& own) {
  const ps_object* array = dict_lookup(font, sys::FontMatrix);
  if (!array) return invalid_font();
  ps_matrix matrix;
  // The array may hold the combined matrix just now; own gives back the original values, without
  // which the parent's matrix would be applied twice.
  if (!object_to_matrix(CombinedFontMatrix::own(*array), matrix)) return false;
  matrix_mult(matrix, parent.to_device, own.to_device);
  matrix_mult(matrix, parent.to_user, own.to_user);
  // Inherited unless the descendant has a ScaleMatrix, which is then multiplied onto it.
  own.scale_to_user = parent.scale_to_user;
  const ps_object* scale = dict_lookup(font, sys::ScaleMatrix);
  if (scale && !object_to_matrix(*scale, matrix)) return false;
  if (scale) matrix_mult(matrix, parent.scale_to_user, own.scale_to_user);
  return true;
}

// The writing mode stays that of the root.
bool descendant_setup(const ps_object& font, const font_matrices& parent, gstate_text& text) {
  // Both are set before font_dict_setup, which reads the dictionary from font and lenIV from
  // glyph_font.
  text.font = text.glyph_font = font;
  text.caching_allowed = true;
  gstate_text_forget_cache(text);
  font_matrices own;
  if (!font_dict_setup(text) || !font_descendant_matrices(font, parent, own)) return false;
  take_matrices(text, own);
  return true;
}

bool cid_fd_setup(uint32_t number, gstate_text& text) {
  const ps_object all = font_value(text.font, sys::FDArray);
  if (!all.is_array() || number >= all.length || !all.array[number].is(PsType::dict)) {
    return invalid_font();
  }
  const ps_object font_dict = all.array[number];
  // An entry without FontType counts as type 1; one that is given must be 1 or 2.
  int32_t type = 1;
  if (!font_value(font_dict, sys::Private).is(PsType::dict) ||
      (dict_lookup(font_dict, sys::FontType) &&
       !font_integer(font_dict, sys::FontType, 1, 2, type))) {
    return invalid_font();
  }
  text.glyph_font = font_dict;
  text.font_class = type == 1 ? FontClass::type1 : FontClass::type2;
  font_matrices own;
  // The parent's matrices are taken from text and then replaced there. A second call needs the
  // CIDFont's own put back first, or one entry's matrix is multiplied onto another's.
  if (!font_descendant_matrices(
          font_dict, {text.font_to_device, text.glyph_to_user, text.scale_to_user}, own)) {
    return false;
  }
  take_matrices(text, own);
  // Read again, since both the Private dictionary and the class that sets the default have
  // changed.
  return read_lead_bytes(text);
}

// No restore takes the array away while it lies on the temporary stack.
CombinedFontMatrix::CombinedFontMatrix() {
  const gstate_text& text = current_gstate->text;
  // The root font's array already holds its own matrix; elements_ is then left unset and the
  // destructor does nothing.
  if (text.font.bits == text.root_font.bits) return;
  const ps_object array = font_value(text.font, sys::FontMatrix);
  if (!array.is_array() || array.length != 6 || !push_object(array, temporary_stack)) return;
  elements_ = array.array;
  innermost_ = this;
  const ps_matrix& m = text.glyph_to_user;
  const double values[] = {m.a, m.b, m.c, m.d, m.tx, m.ty};
  for (int i = 0; i < 6; ++i) {
    // Saved before the overwrite, for the destructor and for own; the element keeps its flags.
    own_[i] = elements_[i];
    store_element(elements_[i], ps_real(values[i]), own_[i].flags);
  }
}

CombinedFontMatrix::~CombinedFontMatrix() {
  if (!elements_) return;
  for (int i = 0; i < 6; ++i) store_element(elements_[i], own_[i], elements_[i].flags);
  // Takes off the array pushed by the constructor, so whatever was pushed since must be gone by
  // now.
  pop_object(temporary_stack);
  innermost_ = outer_;
}

// The loop does not stop at the first match. If two objects cover the same array, the inner one
// saved values that were already combined, and the outermost, met last, has the originals. The
// result points into that object and is good only while it lives.
ps_object CombinedFontMatrix::own(const ps_object& array) {
  ps_object original = array;
  for (CombinedFontMatrix* each = innermost_; each && array.is_array() && array.length == 6;
       each = each->outer_) {
    if (each->elements_ == array.array) original.array = each->own_;
  }
  return original;
}

void gstate_set_font_matrix(const ps_matrix& matrix) {
  gstate_text& text = current_gstate->text;
  text.text_matrix = matrix;
  // Makes the next font_setup read the font and combine its matrices afresh.
  text.setup_valid = false;
  gstate_text_forget_cache(text);
}

// Measures the height at right angles to the baseline, in the units that the device's default
// matrix maps from. A slant does not count: with a, b, c, d of 12, 0, 12, 12 the upright side is
// 16.97 long at 45 degrees, and 16.97 times the sine gives 12.
bool text_height_scale(double& height) {
  const gstate_record& gstate = *current_gstate;
  ps_matrix m;
  if (!matrix_inverse(gstate.device.matrix, m)) return invalid_font();
  matrix_mult(gstate.ctm, m, m);
  matrix_mult(gstate.text.scale_to_user, m, m);
  // A nearly vertical direction is taken as 90 degrees, which avoids dividing by zero. Opposite
  // directions get the same angle, which can only turn the sign of the sine, and fabs removes
  // that.
  auto angle = [](double x, double y) { return std::fabs(x) > 1e-5 ? std::atan(y / x) : M_PI / 2; };
  height = std::fabs(std::hypot(m.c, m.d) * std::sin(angle(m.c, m.d) - angle(m.a, m.b)));
  return true;
}

bool font_setup() {
  gstate_text& text = current_gstate->text;
  if (text.setup_valid) return true;
  if (!font_dict_setup(text) || !font_matrix_setup()) return false;
  // Set only after both steps succeed, so a font that failed is tried again at the next call.
  text.setup_valid = true;
  return true;
}

}  // namespace rip
