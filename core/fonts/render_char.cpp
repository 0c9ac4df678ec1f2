// Drawing one character.
#include "core/fonts/render_char.h"

#include <cmath>

#include "core/colour/operands.h"
#include "core/dl/device_operations.h"
#include "core/dl/edge_list.h"
#include "core/fonts/fonts.h"
#include "core/fonts/type1_charstring.h"
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/graphics/path_shape.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {

ps_point char_device_advance;

namespace {

bool invalid() {
  return raise_error(PsError::invalidfont);
}

bool glyph_name_of(const char_spec& spec, const gstate_text& text, name_record*& name) {
  name = spec.glyph_name;
  if (name) return true;
  if (spec.code >= text.encoding.length) return raise_error(PsError::rangecheck);
  const ps_object& element = text.encoding.array[spec.code];
  if (element.is(PsType::name)) {
    name = element.name;
  } else if (element.is(PsType::null)) {
    name = system_name(sys::dotnotdef);
  } else {
    return raise_error(PsError::typecheck);
  }
  return true;
}

const ps_object* find_charstring(const gstate_text& text, name_record* name) {
  if (!text.char_strings.is(PsType::dict)) {
    invalid();
    return nullptr;
  }
  const ps_object* found = dict_lookup(text.char_strings, ps_name(name));
  if (!found) found = dict_lookup(text.char_strings, sys::dotnotdef);
  if (!found) raise_error(PsError::undefined);
  return found;
}

bool paint_outline(const GlyphOutline& outline, const gstate_text& text) {
  gstate_record& gstate = *current_gstate;
  ps_point at = gstate.path.last_segment->point();
  at.x += text.font_to_device.tx;
  at.y += text.font_to_device.ty;
  OwnedPath path;
  if (!outline.to_path(path, text.font_to_device, at)) return false;
  edge_list* edges = nullptr;
  return path_to_edge_list(path.first_subpath, edges) &&
         (!edges || device_ops.fill_edges(kFillNonzero, edges));
}

bool draw_outline(const ps_object& program, CharMode mode) {
  const gstate_text& text = current_gstate->text;
  if (!program.is(PsType::string)) return invalid();
  GlyphOutline outline;
  if (!type1_charstring_run({program.string, program.length}, text, nullptr, outline)) {
    return invalid();
  }
  char_device_advance =
      transform_vector({double(outline.width_x), double(outline.width_y)}, text.font_to_device);
  if (mode == CharMode::metrics || !outline.has_marks) return true;
  if (mode == CharMode::paint) return paint_outline(outline, text);
  ps_point at = current_gstate->path.last_segment->point();
  OwnedPath path;
  if (!outline.to_path(path, text.font_to_device, at)) return false;
  path_append(current_gstate->path, path);
  return true;
}

}  // namespace

bool render_char(const char_spec& spec, CharMode mode) {
  if (!font_setup()) return false;
  const gstate_text& text = current_gstate->text;
  name_record* name;
  if (!glyph_name_of(spec, text, name)) return false;
  if (text.font_class != FontClass::type1) return invalid();
  const ps_object* program = find_charstring(text, name);
  return program && draw_outline(*program, mode);
}

}  // namespace rip
