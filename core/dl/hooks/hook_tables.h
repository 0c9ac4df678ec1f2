// A hooks dictionary, checked and compiled. Graphics states share the tables, which never change
// and hold copies of the job's objects.
#pragma once

#include <array>
#include <span>

#include "core/interp/names.h"
#include "core/interp/object.h"

namespace rip {

// What objects are painted into.
enum class Target : uint8_t { page, character, user_path, clip, pattern, form, none };
constexpr sys::Number kTargetNames[] = {sys::Page,    sys::Character, sys::UserPath, sys::Clip,
                                        sys::Pattern, sys::Form,      sys::undefined};

enum class ObjectClass : uint8_t {
  fill,
  character,
  image,
  clip,
  rectangle,
  stroke,
  vignette,
  path,
  shfill,
  gouraud,
  none,
};
constexpr sys::Number kClassNames[] = {sys::Fill,      sys::Character, sys::Image,    sys::Clip,
                                       sys::Rectangle, sys::Stroke,    sys::Vignette, sys::Path,
                                       sys::Shfill,    sys::Gouraud};

enum class PathForm : uint8_t { ascii = 1, low_byte_first, high_byte_first };
enum class CoordinateSpace : uint8_t { device = 1, default_space, user, original };

enum class HookOption {
  path_form,
  coordinate_space,
  flat_paths,  // no report depends on this one, nor on coalesce_clips
  input_color,
  coalesce_clips,
  clipped_out,
  older_form,
};
// By HookOption. 0: not given at this level. Booleans are 1 and 2.
using dl_hook_options = std::array<uint8_t, 7>;

// What is absent is a null object.
struct dl_hook_target_record {
  ps_object begin = ps_null(), end = ps_null(), data = ps_null();
  dl_hook_options options = {};
};
struct dl_hook_class_record {
  ps_object callback = ps_null(), data = ps_null();
  dl_hook_options options = {};
};

struct hook_tables {
  uint32_t references = 1;
  ps_object dictionary = ps_null();
  dl_hook_options options = {1, 1, 1, 1, 1, 1, 1};
  // Each with an empty one at the end, for `none`.
  dl_hook_target_record targets[std::size(kTargetNames)] = {};
  dl_hook_class_record classes[std::size(kClassNames) + 1] = {};

  const dl_hook_target_record& of(Target target) const { return targets[size_t(target)]; }
  const dl_hook_class_record& of(ObjectClass kind) const { return classes[size_t(kind)]; }
  bool has_callback(ObjectClass kind) const { return !of(kind).callback.is(PsType::null); }

  // The class's, else the target's, else that of all.
  uint8_t option(HookOption which, Target target, ObjectClass kind = ObjectClass::none) const {
    const size_t i = size_t(which);
    return of(kind).options[i] ? of(kind).options[i]
                               : (of(target).options[i] ? of(target).options[i] : options[i]);
  }
  bool is_on(HookOption which, Target target, ObjectClass kind = ObjectClass::none) const {
    return option(which, target, kind) == 2;
  }
};

// While a replacement paints, setdlhooks does nothing.
extern bool replacement_is_running;

// The keys that a dictionary may have beside /Private; configurationerror for another.
[[nodiscard]] bool check_hook_keys(const ps_object& dict, std::span<const sys::Number> keys);

constexpr sys::Number kColorKeys[] = {
    sys::ColorSpace,         sys::ColorValue,        sys::Overprint,
    sys::Screening,          sys::ScreeningId,       sys::TransferFunction,
    sys::TransferFunctionId, sys::UnderColorRemoval, sys::UnderColorRemovalId,
    sys::BlackGeneration,    sys::BlackGenerationId, sys::PatternDict,
    sys::PatternId};
// The first eleven are also those of a masked image's two parts.
constexpr sys::Number kImageKeys[] = {sys::ImageType,
                                      sys::Width,
                                      sys::Height,
                                      sys::ImageMatrix,
                                      sys::MultipleDataSources,
                                      sys::BitsPerComponent,
                                      sys::Decode,
                                      sys::Interpolate,
                                      sys::NumInputComponents,
                                      sys::NumOutputComponents,
                                      sys::NumOutputLevels,
                                      sys::InterleaveType,
                                      sys::MaskDict,
                                      sys::DataDict,
                                      sys::MaskColor};

}  // namespace rip
