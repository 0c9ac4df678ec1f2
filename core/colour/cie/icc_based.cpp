// Profiles that jobs bring along: each is converted once, and kept until the restore.
#include "core/colour/cie/icc_based.h"

#include <algorithm>
#include <vector>

#include "core/colour/cie/cie_dictionary.h"
#include "core/colour/color_settings.h"
#include "core/colour/functions/function_types.h"
#include "core/devices/files/file_record.h"
#include "core/graphics/gstate.h"
#include "core/graphics/protected_call.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

constexpr std::string_view kInstall =
    "{-1 -1 3 -1 roll /TsnImportICC /ProcSet findresource /InstallJobProfile get exec} stopped";
constexpr std::string_view kReport = "systemdict /defaulthandleerror get exec";

enum Key { kComponents, kAlternate, kRange, kUniqueId, kXuid, kKeys };
constexpr DictKey kTemplate[kKeys] = {
    {sys::N, {PsType::integer}, kRequired},
    {sys::Alternate, {PsType::name, PsType::array, PsType::packed_array}},
    {sys::Range, kArrayValue},
    {sys::UniqueID, {PsType::integer}},
    {sys::XUID, kArrayValue},
};

struct job_profile_entry {
  // Records are used again, for other profiles.
  const file_record* stream;
  uint16_t generation;
  int save_level = 0;
  bool failed = false;
  ps_object converted = ps_null();  // null: the alternative is to print
};

std::vector<job_profile_entry> job_profiles;

bool is_device_count(int components) {
  return components == 1 || components == 3 || components == 4;
}

// The procset answers the number of components of the space that it has made an intercept space.
bool run_procset(const ps_object& stream, int components, job_profile_entry& entry) {
  const int before = operand_count();
  if (!push_operand(stream) || !execute_object(ps_program(kInstall), true)) return false;
  entry.failed = operand(0).integer;
  bool answered = operand_count() >= before + 2 && operand(1).is(PsType::integer);
  if (!entry.failed && answered && operand(1).integer == components &&
      is_device_count(components)) {
    const intercept_spaces& intercepts = current_gstate->colour.settings->intercepts;
    entry.converted = intercepts.for_device(device_space_of(components), false);
  }
  if (operand_count() > before) pop_operands(operand_count() - before);
  if (entry.failed) return execute_object(ps_program(kReport), true);
  return answered || raise_error(PsError::undefined);
}

bool install_job_icc_profile(const ps_object& stream, int components, job_profile_entry& entry) {
  file_record* file;
  if (!rewind_source(stream, file)) return false;
  ProtectedState state(0, 0);
  if (!state.leave(state.ready() && run_procset(stream, components, entry))) return false;
  entry.save_level = vm->save_level;
  job_profiles.push_back(entry);
  return true;
}

bool converted_space(const ps_object& stream, int components, ps_object& converted) {
  job_profile_entry entry = {stream.file, static_cast<uint16_t>(stream.length & kGenerationMask)};
  auto known = std::ranges::find_if(job_profiles, [&](const job_profile_entry& other) {
    return other.stream == entry.stream && other.generation == entry.generation;
  });
  if (known != job_profiles.end()) {
    entry = *known;
  } else if (!install_job_icc_profile(stream, components, entry)) {
    return false;
  }
  converted = entry.converted;
  return !entry.failed || raise_error(PsError::undefined);
}

// Hands the values on, within their ranges.
class IccLink : public color_link {
 public:
  IccLink(SpaceKind to, int components)
      : color_link(SpaceKind::icc_based, components, to, components) {}

  // A profile has at most four.
  bool read_ranges(const ps_object& array) {
    float ends[8];
    if (!array_to_floats(array, {ends, 2 * size_t(inputs)}, PsError::typecheck)) return false;
    for (int i = 0; i < inputs; ++i) ranges_[i] = {ends[2 * i], ends[2 * i + 1]};
    return cie_ranges_check(ranges_);
  }

  bool convert(const float* in, float* out, color_marks&) override {
    for (int i = 0; i < inputs; ++i) out[i] = range_of(i).clip(in[i]);
    return true;
  }
  Interval range(int component) const override {
    return {range_of(component).low, range_of(component).high};
  }

 private:
  cie_range range_of(int component) const {
    return component < 4 ? ranges_[component] : cie_range{};
  }

  cie_range ranges_[4];
};

}  // namespace

color_link_ptr iccbased_link_create(const ps_object& space, bool converted, ps_object& next) {
  const ps_object stream = space.array[1];
  const ps_object* values[kKeys];
  if (!dictmatch(file_stream_dict(stream), kTemplate, values)) return nullptr;
  // Copies, since the procset may change the dictionary.
  const int components = values[kComponents]->integer;
  const ps_object ranges = values[kRange] ? *values[kRange] : ps_null();
  if (!values[kAlternate] && !is_device_count(components)) {
    return raise_error(PsError::rangecheck), nullptr;
  }
  next = values[kAlternate] ? *values[kAlternate] : color_space_object(device_space_of(components));
  ps_object own = ps_null();
  if (converted && !converted_space(stream, components, own)) return nullptr;
  if (!own.is(PsType::null)) next = own;
  SpaceKind kind;
  int taken;
  if (!color_space_lookup(next, kind, taken)) return nullptr;
  if (taken != components || kind == SpaceKind::pattern) {
    return raise_error(PsError::rangecheck), nullptr;
  }
  std::unique_ptr<IccLink> link(new IccLink(kind, components));
  if (!link || (!own.is(PsType::null) && ranges.is_array() && !link->read_ranges(ranges))) {
    return nullptr;
  }
  return link;
}

void job_profiles_init() {
  job_profiles.clear();
}

void job_profiles_restore(int level) {
  std::erase_if(job_profiles,
                [level](const job_profile_entry& entry) { return entry.save_level > level; });
}

}  // namespace rip
