// Defining Type 0 fonts and CIDFonts, and composefont.
#include "core/fonts/composite/composite_font.h"

#include "core/devices/monitor_output.h"
#include "core/fonts/composite/cmap.h"
#include "core/fonts/fonts.h"
#include "core/interp/access.h"
#include "core/interp/call_guard.h"
#include "core/interp/dictmatch.h"
#include "core/interp/elements.h"
#include "core/interp/errors.h"
#include "core/interp/held_objects.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

using enum PsType;

// Checks fonts made of fonts, and CIDFonts, while they are being defined, fills in entries that
// may be left out, and builds a font from a key, a CMap and an array of descendants. The two
// validators look for the required entries first, so that later steps can use what dict_lookup
// finds without asking for null. composefont turns names into resources and fonts, makes a
// dictionary and hands it to definefont. Its searches may run the job's own procedures, so the
// objects are held across them and the operands stay on the stack until the font exists.
template <size_t N>
bool has_keys(const ps_object& font, const DictKey (&keys)[N]) {
  const ps_object* values[N];
  return dictmatch(font, keys, values) || invalid_font();
}

// An entry that is there stays as it is, even one of a wrong type: the test is just whether the
// key exists.
bool default_to(const ps_object& font, int key, int32_t value) {
  return dict_lookup(font, key) || dict_insert_name(font, key, ps_integer(value));
}

// ---------------------------------------------------------------- Type 0 fonts

bool cmap_usematrix_apply(const ps_object& cmap, const ps_object& descendants) {
  if (!descendants.is_array()) return invalid_font();
  // An empty array still gets one turn, so that the CMap is asked once and an error in its
  // matrices comes out. That turn ends at the `continue`, before array[0] is touched.
  for (size_t i = 0; i < std::max<size_t>(descendants.length, 1); ++i) {
    ps_matrix matrix;
    bool found;
    if (!cmap_get_use_matrix(cmap, i, matrix, found)) return false;
    if (!found || i == descendants.length) continue;
    ps_object font = descendants.array[i];
    if (!font.is(dict) || !is_font(font)) return invalid_font();
    // The transformed font replaces the old one in FDepVector itself, so that showing text finds
    // the matrix already applied.
    if (!makefont_core(descendants.array[i], matrix, font) ||
        !overwrite_elements(descendants, i, &font, 1)) {
      return false;
    }
  }
  return true;
}

// ---------------------------------------------------------------- CIDFonts

bool check_font_dict(const ps_object& font_dict) {
  if (!font_dict.is(dict)) return invalid_font();
  const ps_object* own = dict_lookup(font_dict, sys::FontMatrix);
  const ps_object* hints = dict_lookup(font_dict, sys::Private);
  // supply_font_matrix uses the FontMatrix entry without asking for null, so this check has to
  // come before it.
  if (!own || !hints || !hints->is(dict)) return invalid_font();
  ps_matrix matrix;
  return object_to_matrix(*own, matrix);
}

// The font gets the usual matrix, and those of FDArray make up for it. They are all read before any
// is replaced, since entries may share their matrix or be one dictionary.
bool supply_font_matrix(const ps_object& font, std::span<const ps_object> font_dicts) {
  constexpr double kUnitsInEm = 1000;
  GrowingArray<ps_matrix, 16> matrices;
  if (!matrices.resize(font_dicts.size())) return false;
  // A matrix of [0.001 0 0 0.001 0 0] becomes the identity while the font gets 0.001, and the
  // product is what it was. If a dictionary listed twice were read again after its first change,
  // it would be multiplied by 1000 twice.
  for (size_t i = 0; i < font_dicts.size(); ++i) {
    if (!object_to_matrix(*dict_lookup(font_dicts[i], sys::FontMatrix), matrices[i])) return false;
    matrix_mult(matrices[i], make_matrix(kUnitsInEm, 0, 0, kUnitsInEm, 0, 0), matrices[i]);
  }
  for (size_t i = 0; i < font_dicts.size(); ++i) {
    if (!put_font_matrix(font_dicts[i], matrices[i])) return false;
  }
  return put_font_matrix(font, make_matrix(1 / kUnitsInEm, 0, 0, 1 / kUnitsInEm, 0, 0));
}

// Goes from the font's own entries to those of FDArray, and changes the font only after both have
// passed. CIDFontType 0 is the one kind that may come without a FontMatrix.
bool validate_charstring_font(const ps_object& font) {
  constexpr DictKey kKeys[] = {{sys::CIDCount, {integer}, kRequired},
                               {sys::CIDMapOffset, {integer}, kRequired},
                               {sys::FDArray, {array, packed_array}, kRequired},
                               {sys::FDBytes, {integer}, kRequired},
                               {sys::GDBytes, {integer}, kRequired},
                               {sys::GlyphData, {integer, string, array, packed_array}, kRequired},
                               {sys::GlyphDirectory, {dict, array, packed_array}},
                               {sys::PaintType, {integer}}};
  int32_t count, bytes, paint_type;
  if (!has_keys(font, kKeys) || !font_integer(font, sys::CIDCount, INT32_MIN, INT32_MAX, count) ||
      !font_integer(font, sys::FDBytes, 0, 4, bytes) ||
      !font_integer(font, sys::GDBytes, 1, 4, bytes)) {
    return invalid_font();
  }
  const ps_object all = *dict_lookup(font, sys::FDArray);
  const ps_object* directory = dict_lookup(font, sys::GlyphDirectory);
  // A GlyphDirectory that is an array is indexed by CID and so needs at least CIDCount elements; a
  // dictionary has no such minimum.
  if (all.length == 0 || (directory && directory->is_array() && directory->length < count)) {
    return invalid_font();
  }
  const std::span<const ps_object> font_dicts(all.array, all.length);
  if (!std::ranges::all_of(font_dicts, check_font_dict)) return false;
  if (!dict_lookup(font, sys::FontMatrix) && !supply_font_matrix(font, font_dicts)) return false;
  for (const ps_object& each : font_dicts) {
    // The first entry of FDArray with an integer PaintType decides, and only when the font has
    // none itself. With none anywhere the key stays missing, which is no error.
    if (font_integer(each, sys::PaintType, INT32_MIN, INT32_MAX, paint_type)) {
      return default_to(font, sys::PaintType, paint_type);
    }
  }
  return true;
}

// The map may be one string or an array of strings, and a single one is treated as an array of
// one. With a CIDCount of 300 and a GDBytes of 2, strings of 400 and 200 bytes fit; 401 and 199
// don't, although the sum is right, because an entry would be cut in two.
bool fits_cid_count(const ps_object& font, const ps_object& map) {
  int32_t width;
  if (!font_integer(font, sys::GDBytes, 1, 4, width)) return false;
  int64_t length = 0;
  for (const ps_object& part :
       map.is_array() ? std::span<const ps_object>(map.array, map.length) : std::span(&map, 1)) {
    if (!part.is(string) || part.length % width != 0) return false;
    length += part.length;
  }
  // In 64 bits, since CIDCount times the width can exceed 32.
  return length == int64_t{dict_lookup(font, sys::CIDCount)->integer} * width;
}

// A copy of a defined one has the FontType that definefont has given it.
bool validate_truetype_font(const ps_object& font) {
  constexpr DictKey kKeys[] = {
      {sys::CharStrings, {dict}, kRequired},
      {sys::CIDCount, {integer}, kRequired},
      {sys::CIDMap, {string, array, packed_array, dict, integer}, kRequired},
      {sys::Encoding, {array, packed_array}, kRequired},
      {sys::FontType, {integer}, kRequired},
      {sys::sfnts, {array, packed_array}, kRequired},
      {sys::GDBytes, {integer}}};
  if (!has_keys(font, kKeys)) return false;
  const ps_object& map = *dict_lookup(font, sys::CIDMap);
  const int32_t type = dict_lookup(font, sys::FontType)->integer;
  // A map that is a number or a dictionary has no length to compare, so GDBytes, which is optional
  // above, is needed just for strings.
  return ((map.is(integer) || map.is(dict) || fits_cid_count(font, map)) &&
          (type == 42 || type == kCidTrueType)) ||
         invalid_font();
}

}  // namespace

// Each mapping type gets what Level::read in composite_text.cpp will insist on later: that one
// refuses a font without its escape or shift codes, so the defaults are written into the
// dictionary here. Types 2, 4 and 5 need nothing more.
bool composite_font_validate(const ps_object& font) {
  const ps_object* type = dict_lookup(font, sys::FMapType);
  const ps_object* descendants = dict_lookup(font, sys::FDepVector);
  const ps_object* cmap = dict_lookup(font, sys::CMap);
  if (!system_params.CompositeFonts || !type || !type->is(integer) || !descendants) {
    return invalid_font();
  }
  switch (type->integer) {
    case 3:
    case 7:
      return default_to(font, sys::EscChar, 255);
    case 6:
      return dict_lookup(font, sys::SubsVector) || invalid_font();
    case 8:
      return default_to(font, sys::ShiftIn, 15) && default_to(font, sys::ShiftOut, 14);
    case 9:
      // The CMap's matrices are applied once, at definition, and not for each text.
      return cmap ? cmap_usematrix_apply(*cmap, *descendants) : invalid_font();
    default:
      return true;
  }
}

bool cidfont_validate(const ps_object& font) {
  constexpr DictKey kKeys[] = {{sys::CIDFontType, {integer}, kRequired},
                               {sys::FontBBox, {array, packed_array}, kRequired},
                               {sys::FontMatrix, {array, packed_array}}};
  constexpr DictKey kProcedureKeys[] = {{sys::BuildGlyph, {array, packed_array}, kRequired}};
  if (!has_keys(font, kKeys)) return false;
  const int32_t type = dict_lookup(font, sys::CIDFontType)->integer;
  const ps_object* own = dict_lookup(font, sys::FontMatrix);
  ps_matrix matrix;
  // A matrix that can't be read has raised its error already, so invalid_font is called just for a
  // missing one. Type 0 may go on without: validate_charstring_font supplies it.
  if (own ? !object_to_matrix(*own, matrix) : type != 0) return !own && invalid_font();
  // Called last in each case, so that a font that fails its checks keeps the FontType it came
  // with.
  auto is_now = [&](int font_type) {
    return dict_insert_name(font, sys::FontType, ps_integer(font_type));
  };
  switch (type) {
    case 0:
      return validate_charstring_font(font) && is_now(kCidCharstrings);
    case 1:
      return has_keys(font, kProcedureKeys) && is_now(kCidProcedure);
    case 2:
      return validate_truetype_font(font) && is_now(kCidTrueType);
    case 4:
      return is_now(kCidBitmaps);
    default:
      return invalid_font();
  }
}

// ---------------------------------------------------------------- composefont

namespace {

// Runs an operator by its name, as the job would.
bool run_by_name(int name, std::initializer_list<ps_object> operands, ps_object& result) {
  return call_for_result(sys_name(name, true), std::span(operands.begin(), operands.size()),
                         result);
}

bool is_key(const ps_object& object) {
  return object.is(name) || object.is(string);
}

// Looks for a CIDFont resource first, then in FontDirectory, and runs findfont last. The key is
// taken by value, because a procedure that runs on the way could write to the array that it came
// from.
bool find_descendant(const ps_object key, ps_object& font) {
  if (!is_key(key)) return raise_error(PsError::typecheck);
  const ps_object category = sys_name(sys::CIDFont);
  ps_object there;
  HeldObjects held;
  if (!held.hold(key) || !run_by_name(sys::resourcestatus, {key, category}, there)) return false;
  // Programs number their fonts, so that a simple one of another document may have the same name.
  if (there.is(boolean) && there.integer) {
    if (!run_by_name(sys::findresource, {key, category}, font)) return false;
  } else {
    const ps_object* directory = systemdict_lookup(sys_name(sys::FontDirectory));
    const ps_object* known = directory ? dict_lookup_checked(*directory, key) : nullptr;
    if (known) font = *known;
    if (!known && !run_by_name(sys::findfont, {key}, font)) return false;
  }
  // A procedure of the job may return anything, so the type is checked whichever way the font was
  // found.
  return font.is(dict) || raise_error(PsError::typecheck);
}

// Names become fonts in the array itself, unless that is not to be written to.
bool find_descendants(ps_object& fonts, HeldObjects& held) {
  if (!readable(fonts)) return raise_error(PsError::invalidaccess);
  for (size_t i = 0; i < fonts.length; ++i) {
    if (fonts.array[i].is(dict)) continue;
    // Copied at the first name only: `fonts` then stands for the copy, which is writable, and the
    // caller sees it too. Of a read-only [font /A /B], the turn for /A makes the copy and the one
    // for /B writes to it.
    if (!writable(fonts) &&
        !(array_of(fonts.array, fonts.length, ps_tag(array, kUnlimited), fonts) &&
          held.hold(fonts))) {
      return false;
    }
    ps_object font;
    if (!find_descendant(fonts.array[i], font) || !overwrite_elements(fonts, i, &font, 1)) {
      return false;
    }
  }
  return true;
}

// The collection whose numbers a CMap gives or a CIDFont has; empty where that isn't told.
std::string_view collection_of(const ps_object& dictionary) {
  const ps_object* info =
      dictionary.is(dict) ? dict_lookup(dictionary, sys::CIDSystemInfo) : nullptr;
  // A CMap for several fonts may have an array here; the first element speaks for it.
  if (info && info->is_array() && info->length > 0) info = &info->array[0];
  const ps_object* ordering = info && info->is(dict) ? dict_lookup(*info, sys::Ordering) : nullptr;
  if (!ordering || !ordering->is(string)) return {};
  // A view of the string's own bytes, without a terminating zero, good only as long as that string
  // is.
  return {reinterpret_cast<const char*>(ordering->string), size_t(ordering->length)};
}

// Each character would be another one.
void warn_of_other_collection(const ps_object& cmap, const ps_object& font) {
  const std::string_view wanted = collection_of(cmap), own = collection_of(font);
  // No warning without both names, nor for Identity, whose numbers belong to no particular
  // collection. A CMap for Japan1 with a font of Korea1 gets one.
  if (wanted.empty() || own.empty() || wanted == own || wanted == "Identity") return;
  monitor_printf(
      "%%%%[ Warning: The text comes in wrong characters: it wants a font of %s, and has one of %s "
      "]%%%%\n",
      std::string(wanted).c_str(), std::string(own).c_str());
}

bool make_composite(const ps_object& key, const ps_object& cmap, const ps_object& fonts,
                    ps_object& font) {
  int32_t wmode = 0;
  // cmap_get_wmode raises no error itself, so it is done here. Without an entry in the CMap, the 0
  // from above stays.
  if (!cmap_get_wmode(cmap, wmode)) return raise_error(PsError::typecheck);
  ps_object encoding;
  if (!dict_create(9, font) || !make_array(fonts.length, encoding)) return false;
  // Element i is i, so that the font number from the CMap picks the descendant at the same place
  // in FDepVector.
  for (int i = 0; i < fonts.length; ++i) {
    store_element(encoding.array[i], ps_integer(i), encoding.flags);
  }
  const std::pair<int, ps_object> entries[] = {
      {sys::FontName, key},           {sys::FontType, ps_integer(0)},
      {sys::FMapType, ps_integer(9)}, {sys::CMap, cmap},
      {sys::FDepVector, fonts},       {sys::Encoding, encoding},
      {sys::WMode, ps_integer(wmode)}};
  for (const auto& [entry, value] : entries) {
    if (!dict_insert(font, sys_name(entry), value)) return false;
  }
  return put_font_matrix(font, {});
}

}  // namespace

bool op::composefont() {
  if (operand_count() < 3) return raise_error(PsError::stackunderflow);
  const ps_object key = operand(2);
  ps_object cmap = operand(1), fonts = operand(0), font;
  if (!fonts.is_array() || !(is_key(cmap) || cmap.is(PsType::dict)) || !is_key(key)) {
    return raise_error(PsError::typecheck);
  }
  HeldObjects held;  // the job may have its own findresource and findfont
  if (!held.hold(key) || !held.hold(fonts)) return false;
  // `cmap` is both operand and result. That works because the braces copy it before the call
  // writes to it.
  if (is_key(cmap) && !run_by_name(sys::findresource, {cmap, sys_name(sys::CMap)}, cmap)) {
    return false;
  }
  // The CMap may be new, from findresource, and must be held before the searches for descendants
  // run more procedures.
  if (!held.hold(cmap) || !find_descendants(fonts, held)) return false;
  // With several descendants, the first collection of the CMap needn't be that of a given font, so
  // nothing is compared.
  if (fonts.length == 1) warn_of_other_collection(cmap, fonts.array[0]);
  if (!make_composite(key, cmap, fonts, font) || !run_by_name(sys::definefont, {key, font}, font)) {
    return false;
  }
  // Not before this point, so that after an error the operands are still on the stack.
  pop_operands(3);
  return push_operand(font);
}

}  // namespace rip
