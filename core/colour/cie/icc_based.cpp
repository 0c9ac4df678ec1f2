// Profiles that jobs bring along: each is converted once, and kept until the restore.
#include "core/colour/cie/icc_based.h"

#include <algorithm>
#include <cstring>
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
#include "core/interp/syntax/binary_data.h"
#include "core/interp/system_words.h"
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
  bool of_lab = false;              // the profile's own space is Lab
  ps_object converted = ps_null();  // null: the alternative is to print
};

std::vector<job_profile_entry> job_profiles;

bool is_device_count(int components) {
  return components == 1 || components == 3 || components == 4;
}

// The procset answers the number of components of the space that it has made an intercept space.
bool run_procset(const ps_object& stream, int components, job_profile_entry& entry) {
  const int before = operand_count();
  const SystemWords words;
  if (!words.ready() || !push_operand(stream) || !execute_object(ps_program(kInstall), true)) {
    return false;
  }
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

// By the header of the profile.
bool is_profile_of_lab(file_record* file) {
  constexpr size_t kColorSpaceAt = 16;
  uint8_t header[kColorSpaceAt + 4];
  return read_bytes(file, header, sizeof header) &&
         std::memcmp(header + kColorSpaceAt, "Lab ", 4) == 0;
}

bool install_job_icc_profile(const ps_object& stream, int components, job_profile_entry& entry) {
  file_record* file;
  if (!rewind_source(stream, file)) return false;
  entry.of_lab = is_profile_of_lab(file);
  if (!rewind_source(stream, file)) return false;
  ProtectedState state(0, 0);
  if (!state.leave(state.ready() && run_procset(stream, components, entry))) return false;
  entry.save_level = vm->save_level;
  job_profiles.push_back(entry);
  return true;
}

bool find_profile(const ps_object& stream, int components, job_profile_entry& entry) {
  entry = {stream.file, static_cast<uint16_t>(stream.length & kGenerationMask)};
  auto known = std::ranges::find_if(job_profiles, [&](const job_profile_entry& other) {
    return other.stream == entry.stream && other.generation == entry.generation;
  });
  if (known != job_profiles.end()) {
    entry = *known;
  } else if (!install_job_icc_profile(stream, components, entry)) {
    return false;
  }
  return !entry.failed || raise_error(PsError::undefined);
}

// Hands the values on, within their ranges.
class IccLink : public color_link {
 public:
  IccLink(SpaceKind to, int components)
      : color_link(SpaceKind::icc_based, components, to, components) {}

  // For a space that was made of the profile, and that counts each component from one end of what
  // the profile can say to the other. `array` is null where the job allows 0 to 1.
  bool set_profile(const ps_object& array, bool of_lab) {
    made_of_profile_ = true;
    if (!array.is_array()) return true;
    float ends[2 * kMostChannels];
    if (!array_to_floats(array, {ends, 2 * size_t(inputs)}, PsError::typecheck)) return false;
    for (int i = 0; i < inputs; ++i) ranges_[i] = {ends[2 * i], ends[2 * i + 1]};
    // Colours of Lab keep their meaning when the job allows fewer of them.
    constexpr cie_range kLab[kMostChannels] = {{0, 100}, {-128, 127}, {-128, 127}};
    std::ranges::copy(of_lab ? kLab : ranges_, profile_ranges_);
    return cie_ranges_check(ranges_);
  }

  bool convert(const float* in, float* out, color_marks&) override {
    for (int i = 0; i < inputs; ++i) {
      double value = clip(in[i], range(i));
      if (made_of_profile_ && next) {
        const cie_range& whole = profile_ranges_[i];
        value = interpolate(value, {whole.low, whole.high}, next->range(i));
      }
      out[i] = float(value);
    }
    return true;
  }

  Interval range(int component) const override {
    if (made_of_profile_) return {ranges_[component].low, ranges_[component].high};
    return next ? next->range(component) : Interval{0, 1};
  }

 private:
  static constexpr int kMostChannels = 4;

  bool made_of_profile_ = false;
  cie_range ranges_[kMostChannels];          // that the job allows
  cie_range profile_ranges_[kMostChannels];  // that the whole range of the next space stands for
};

}  // namespace

color_link_ptr iccbased_link_create(const ps_object& space, bool& converted, ps_object& next) {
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
  job_profile_entry profile = {};
  if (converted && !find_profile(stream, components, profile)) return nullptr;
  converted = !profile.converted.is(PsType::null);
  if (converted) next = profile.converted;
  SpaceKind kind;
  int taken;
  if (!color_space_lookup(next, kind, taken)) return nullptr;
  if (taken != components || kind == SpaceKind::pattern) {
    return raise_error(PsError::rangecheck), nullptr;
  }
  std::unique_ptr<IccLink> link(new IccLink(kind, components));
  if (!link || (converted && !link->set_profile(ranges, profile.of_lab))) return nullptr;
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
