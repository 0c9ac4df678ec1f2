// The colour in a report: as the job set it, or as the page takes it. In both 1 is white in gray
// and RGB, and full ink elsewhere.
#include <algorithm>

#include "core/colour/color_chain.h"
#include "core/colour/color_settings.h"
#include "core/dl/dl_color.h"
#include "core/dl/hooks/hook_caches.h"
#include "core/dl/hooks/hook_report.h"
#include "core/graphics/patterns/pattern_dict.h"
#include "core/halftone/halftone_state.h"
#include "core/halftone/tint_levels.h"
#include "core/interp/elements.h"
#include "core/separation/colorant_set.h"

namespace rip {
namespace {

// Writes the colour entries of a report: space, values, the settings that go with them, and the
// pattern. With the input option they come from the colour as the job set it, otherwise from its
// conversion to the page's colorants. For the latter, write() first has find_device_colorants
// settle `colorants_` and `device_space_`, on which both the space and the values rest: values are
// listed in the order of `colorants_`, which is also that of the names in the space. An object
// with several colours has each set in the graphics state in turn and written like a single one.
class ColorReport {
 public:
  ColorReport(const Answers& color, const dl_hook_object_record& object)
      : color_(color), object_(object), state_(*object.state) {}
  bool write();

 private:
  const color_chain_head& head() const { return *state_.colour.heads[object_.color_type]; }
  bool is_pattern() const { return head().kind == SpaceKind::pattern; }
  bool is_colored_pattern() const;

  bool find_device_colorants();
  bool write_device_space(ps_object& space) const;
  bool write_space(ps_object& space) const;
  bool device_values(ps_object* values);
  bool write_values(ps_object& written);
  bool write_members(ps_object& written);
  bool put_settings() const;
  bool put_pattern() const;

  const Answers& color_;
  const dl_hook_object_record& object_;
  gstate_record& state_;
  const bool as_input_ = option_is_on(HookOption::input_color, object_);
  // Of the page's colour: a device space, or else `none` for colorants by their names.
  SpaceKind device_space_ = SpaceKind::none;
  GrowingArray<int32_t, 8> colorants_;
};

// Also true where the pattern can't be read or isn't a dictionary: only one known to be uncolored
// has a colour of its own to report. For the others the space is Pattern alone and there are no
// values.
bool ColorReport::is_colored_pattern() const {
  pattern_keys keys;
  return is_pattern() &&
         (head().ncomps == 0 || !head().pattern.is(PsType::dict) ||
          !pattern_keys_read(head().pattern, keys) || keys.paint_type != PaintType::uncolored);
}

// A colour of process colorants alone has all of them.
bool ColorReport::find_device_colorants() {
  std::span<const int32_t> own;
  if (!color_chain_output_colorants(state_, object_.color_type, own)) return false;
  const colorant_set& page = page_colorants(state_);
  auto is_process = [&](int32_t colorant) {
    return std::ranges::count(page.process, colorant) > 0;
  };
  // On a CMYK page a colour of cyan alone passes, and its one colorant is replaced by the page's
  // four, so that it can be reported in a device space. One spot colorant among them is enough to
  // keep the colour's own list and its names.
  if (page.model <= ProcessModel::cmyk && std::ranges::all_of(own, is_process)) {
    own = page.process;
    device_space_ = device_space_of(int(own.size()));
  }
  if (!colorants_.resize(own.size())) return false;
  std::ranges::copy(own, colorants_.begin());
  return true;
}

// The page knows no other way to print these, so their alternative is black.
bool ColorReport::write_device_space(ps_object& space) const {
  if (device_space_ != SpaceKind::none) return space = color_space_object(device_space_), true;
  ps_object names[kMostComponents], tint[kMostComponents + 1];
  const size_t count = colorants_.size();
  for (size_t i = 0; i < count; ++i) {
    const int32_t colorant = colorants_[i];
    // Negative colorants are not looked up among the page's: they stand for All or None.
    name_record* name = colorant < 0 ? system_name(colorant == kColorantAll ? sys::All : sys::None)
                                     : cache_name(colorant_name(page_colorants(state_), colorant));
    if (!name) return false;
    names[i] = ps_name(name);
    tint[i] = sys_name(sys::pop, true);
  }
  // The tint procedure drops each tint and leaves 0, which is black in DeviceGray: for two
  // colorants it is {pop pop 0}.
  tint[count] = ps_integer(0);
  // One colorant gives [/Separation name /DeviceGray proc]. With more, the second place is
  // overwritten by the array of names; the last one is filled with the procedure in either case.
  ps_object parts[] = {sys_name(count == 1 ? sys::Separation : sys::DeviceN), names[0],
                       sys_name(sys::DeviceGray), ps_null()};
  return (count == 1 || array_of_objects({names, count}, parts[1])) &&
         array_of(tint, count + 1, ps_tag(PsType::array, kUnlimited, true), parts[3]) &&
         array_of_objects(parts, space);
}

bool ColorReport::write_space(ps_object& space) const {
  if (is_colored_pattern()) return array_of_objects({{sys_name(sys::Pattern)}}, space);
  if (as_input_) {
    // A space with parameters is an array and is handed on as it stands; one that is just a name
    // is made from its kind.
    space = head().space.is_array() ? head().space : color_space_object(head().kind);
    return true;
  }
  if (!write_device_space(space)) return false;
  // An uncolored pattern is reported as [/Pattern space]. The array takes a copy of the space, as
  // the result is written over it.
  const ps_object parts[] = {sys_name(sys::Pattern), space};
  return !is_pattern() || array_of(parts, 2, ps_tag(PsType::array, kReadOnly), space);
}

// A colorant that is left alone has no ink.
bool ColorReport::device_values(ps_object* values) {
  dl_color_cursor prepared, color;
  // The conversion leaves its result in current_dl_color, where the colour prepared for painting
  // may be. That one is put aside and moved back, also when the conversion fails, so that
  // reporting does not change what is painted.
  dl_color_cursor_copy(prepared, current_dl_color);
  const bool converted = color_chain_invoke_single(state_, object_.color_type);
  dl_color_cursor_copy(color, current_dl_color);
  dl_color_cursor_move(current_dl_color, prepared);
  for (size_t i = 0; converted && i < colorants_.size(); ++i) {
    double light = color.kind() == ColorKind::white ? 0 : 1;
    if (uint16_t level; dl_color_colorant_value(color, colorants_[i], level)) {
      light = tint_fraction(screen_of(state_), colorants_[i], level);
    }
    // The level is turned into light, and the report wants ink where the space is not additive: a
    // light of 0.25 is 0.25 in RGB, but 0.75 in CMYK or for a named colorant.
    values[i] = ps_real(space_is_additive(device_space_) ? light : 1 - light);
  }
  dl_color_release(color);
  return converted;
}

bool ColorReport::write_values(ps_object& written) {
  ps_object values[kMostComponents];
  size_t count = 0;
  // Otherwise the count stays 0, and the entry becomes null rather than an empty array.
  if (object_.has_color_values && !is_colored_pattern()) {
    count = as_input_ ? head().ncomps : colorants_.size();
    if (as_input_) std::transform(head().values(), head().values() + count, values, ps_real);
    if (!as_input_ && !device_values(values)) return false;
  }
  if (option_is_on(HookOption::older_form, object_)) {
    // The older form has exactly four places: three RGB values are followed by one null, no values
    // at all give four nulls, and five are an error.
    if (count > 4) return raise_error(PsError::rangecheck);
    while (count < 4) values[count++] = ps_null();
  }
  written = ps_null();
  return count == 0 || array_of_objects({values, count}, written);
}

bool ColorReport::write_members(ps_object& written) {
  GrowingArray<ps_object, 8> members;
  if (!members.resize(object_.vignette ? object_.vignette->areas.size() : 3)) return false;
  // The colours lie one after the other in a single list: 12 numbers for three members are 4 each,
  // and the second member begins at index 4.
  const size_t each = object_.member_colors.size() / members.size();
  for (size_t i = 0; i < members.size(); ++i) {
    // write_values reads the colour from the graphics state, so each member has to be set there
    // first. The colorants were settled before by write() and are the same for all members.
    if (!set_color_values(state_, object_.color_type, &object_.member_colors[i * each]) ||
        !write_values(members[i])) {
      return false;
    }
  }
  return array_of_objects({members.data(), members.size()}, written);
}

// Equal for functions that are the same.
ps_object identifier_of(std::span<const tone_setting> settings) {
  uint64_t sum = 0;
  for (const tone_setting& setting : settings) {
    // The multiplication makes the order count, so the same functions in other places give another
    // number. Fingerprints 2 and 3 give 2 * 1000003 + 3 = 2000009. A fingerprint of 0 means that
    // it has to be taken from the contents.
    sum = sum * 1000003 +
          (setting.fingerprint ? setting.fingerprint : contents_fingerprint(setting.function));
  }
  // Both halves are folded into one and the sign bit is cleared, so the identifier is never
  // negative.
  return ps_integer(int32_t((sum ^ sum >> 32) & INT32_MAX));
}

bool ColorReport::put_settings() const {
  const color_settings& settings = *state_.colour.settings;
  ps_object transfers[color_settings::kTransfers];
  std::ranges::transform(settings.transfer, transfers, &tone_setting::function);
  auto put_identifier = [&](int key, std::span<const tone_setting> functions) {
    // Asked first, as a fingerprint may have to be worked out from the contents of a function.
    return !color_.asked(key) || color_.put(key, identifier_of(functions));
  };
  return color_.put(sys::Overprint,
                    ps_boolean(state_.colour.overprint[object_.color_type == kStrokeColor])) &&
         color_.make(sys::Screening,
                     [&](ps_object& dict) { return halftone_dictionary_of(state_, dict); }) &&
         color_.put(sys::ScreeningId, ps_integer(screen_of(state_))) &&
         color_.fill(sys::TransferFunction, transfers) &&
         put_identifier(sys::TransferFunctionId, settings.transfer) &&
         color_.put(sys::UnderColorRemoval, settings.undercolor_removal.function) &&
         put_identifier(sys::UnderColorRemovalId, {&settings.undercolor_removal, 1}) &&
         color_.put(sys::BlackGeneration, settings.black_generation.function) &&
         put_identifier(sys::BlackGenerationId, {&settings.black_generation, 1});
}

bool ColorReport::put_pattern() const {
  const ps_object dict = is_pattern() ? head().pattern : ps_null();
  std::optional<int32_t> tag;
  if (pattern_implementation made;
      dict.is(PsType::dict) && pattern_implementation_read(dict, made)) {
    // The serial is what ties the dictionary to the tag that its cell was given. Without such a
    // tag the identifier is null, though the dictionary is still reported.
    tag = dl_hook_pattern_tag_find(made.serial);
  }
  return color_.put(sys::PatternDict, dict) &&
         color_.put(sys::PatternId, tag ? ps_integer(*tag) : ps_null());
}

bool ColorReport::write() {
  // Looking up the page's colorants is left out where no entry needs them: for input colours, for
  // coloured patterns, and when neither space nor values are asked for.
  const bool converted = !as_input_ && !is_colored_pattern() &&
                         (color_.asked(sys::ColorSpace) || color_.asked(sys::ColorValue));
  auto make_values = [&](ps_object& values) {
    return object_.member_colors.empty() ? write_values(values) : write_members(values);
  };
  return (!converted || find_device_colorants()) &&
         color_.make(sys::ColorSpace, [&](ps_object& space) { return write_space(space); }) &&
         color_.make(sys::ColorValue, make_values) && put_settings() && put_pattern();
}

}  // namespace

bool dl_hook_put_color(const Answers& color, const dl_hook_object_record& object) {
  if (!check_hook_keys(color.dict(), kColorKeys)) return raise_error(PsError::unregistered);
  // ColorReport picks the chain head by the colour type, so an object without colour must not get
  // that far. It has null for every key instead, and four nulls for the transfer functions, which
  // are filled in as a group.
  if (object.color_type != kNoColor) return ColorReport(color, object).write();
  return std::ranges::all_of(kColorKeys, [&](int key) {
    return key == sys::TransferFunction
               ? color.fill(key, {{ps_null(), ps_null(), ps_null(), ps_null()}})
               : color.put(key, ps_null());
  });
}

}  // namespace rip
