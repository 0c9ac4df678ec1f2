// Chooses a profile's conversions, loads what they need and hands that to the writers.
#include "calibration/icc/icc_import.h"

#include <algorithm>
#include <bit>

#include "calibration/icc/icc_conversions.h"
#include "calibration/record_text.h"
#include "calibration/services.h"
#include "framework/config/config_fields.h"
#include "framework/config/config_files.h"
#include "framework/dv_files.h"
#include "framework/ps_path.h"

namespace rip {
namespace {

using enum IccResult;

// Opens ICC profiles and turns them into colour spaces, rendering dictionaries and calibration
// profiles. icc_import_open parses the bytes and settles which tag or set of curves serves each
// conversion; capabilities and summary are derived from that, in this order, and all of it stays
// in the icc_import_state. Each later import call loads the conversion it needs through load,
// which also checks the channel counts, and hands the result to a writer. The state is not
// constant: icc_import_crd clears positions, which changes what later calls for other intents do.
constexpr size_t kColorimetric = 3;

// ---------------------------------------------------------------- what it is good for

bool has(const IccProfile& profile, std::initializer_list<IccSignature> tags) {
  return std::ranges::all_of(tags, [&](IccSignature tag) { return profile.icc_find_tag(tag); });
}

bool has_method(const IccProfile& profile, IccSignature method) {
  // Without a white point tag no method counts, whatever tables or curves the profile has.
  if (!has(profile, {"wtpt"_icc})) return false;
  if (method == kIccGrayCurve) return has(profile, {"kTRC"_icc});
  if (method != kIccRgbCurves) return has(profile, {method});
  return has(profile, {"rXYZ"_icc, "gXYZ"_icc, "bXYZ"_icc, "rTRC"_icc, "gTRC"_icc, "bTRC"_icc});
}

// The list is in order of preference. Entries of kIccNoMethod are passed over, so a caller can
// switch off a candidate where it stands.
IccSignature first_method(const IccProfile& profile, std::initializer_list<IccSignature> methods) {
  for (IccSignature method : methods) {
    if (method != kIccNoMethod && has_method(profile, method)) return method;
  }
  return kIccNoMethod;
}

void select_methods(icc_import_state& state) {
  const IccProfile& profile = state.profile;
  const IccSignature space = profile.header.data_space;
  state.calibration_method = first_method(profile, {"A2B1"_icc, kIccRgbCurves, kIccGrayCurve});
  // Here the perceptual table comes first, while calibration starts from the colorimetric one.
  // Curves serve as a space only if the data space is of their kind.
  state.space_method = first_method(
      profile, {"A2B0"_icc, "A2B1"_icc, space == "RGB "_icc ? kIccRgbCurves : kIccNoMethod,
                space == "GRAY"_icc ? kIccGrayCurve : kIccNoMethod});
  // The index is the intent: 0 is perceptual, 2 is saturation and 3 is colorimetric, the one that
  // can fall back on curves. Index 1 has no method, so nothing is made for it.
  state.rendering_methods = {first_method(profile, {"B2A0"_icc}), kIccNoMethod,
                             first_method(profile, {"B2A2"_icc}),
                             first_method(profile, {"B2A1"_icc, kIccRgbCurves, kIccGrayCurve})};
  for (size_t intent = 0; intent < kIccIntents; ++intent) {
    const IccSignature method = state.rendering_methods[intent];
    if (method == kIccNoMethod) continue;
    // Curve methods have values up to kIccGrayCurve, while larger ones are tag signatures.
    // first_method has found the tag already, so the lookup is not null. Intents whose tags share
    // their data get equal offsets, which icc_import_crd relies on. An intent without a method is
    // skipped.
    state.positions[intent] = method <= kIccGrayCurve ? icc_import_state::kFromCurves
                                                      : profile.icc_find_tag(method)->offset;
  }
}

// A number and not a set of flags: 3 is a printer, not scanner and monitor together. It is merged
// into the capabilities and also indexes kTechnologies, so the order counts in both places.
enum Technology : uint32_t { kScanner = 1, kMonitor, kPrinter, kPress };

Technology technology_of(const IccProfile& profile) {
  const std::optional<IccBytes> tag = profile.tag("tech"_icc, "sig "_icc, 12);
  // A profile without the tag gives 0 and so counts as a printer, as does a signature that is not
  // listed.
  switch (tag ? tag->u32(8) : 0) {
    case "dcam"_icc:
    case "fscn"_icc:
    case "rscn"_icc:
    case "KPCD"_icc:
      return kScanner;
    case "vidm"_icc:
    case "CRT "_icc:
    case "PMD "_icc:
    case "AMD "_icc:
    case "pjtv"_icc:
      return kMonitor;
    case "offs"_icc:
    case "silk"_icc:
    case "flex"_icc:
    case "grav"_icc:
      return kPress;
    default:
      return kPrinter;
  }
}

uint32_t capabilities_of(const icc_import_state& state) {
  constexpr int32_t kCoarseGrid = 9;
  const IccProfile& profile = state.profile;
  const IccSignature kind = profile.header.device_class;
  if (profile.is_link()) return has(profile, {"A2B0"_icc}) ? uint32_t{kIccDeviceLink} : 0;
  if (kind == "nmcl"_icc) return has(profile, {"ncol"_icc}) ? uint32_t{kIccNamedColors} : 0;
  const bool is_output = kind == "mntr"_icc || kind == "prtr"_icc;
  uint32_t flags = 0;
  // Scanner profiles can describe a colour space and get nothing more; the next line ends their
  // case.
  if (state.space_method && (is_output || kind == "scnr"_icc)) flags |= kIccColorSpace;
  if (!state.calibration_method || !is_output) return flags;
  flags |= uint32_t{kIccCalibration} | technology_of(profile);
  // The table is loaded here just to see its grid. More than 9 points a side are needed, so 10 is
  // the smallest that counts.
  if (IccLut lut; icc_load_lut(profile, "A2B1"_icc, lut) == ok && lut.grid_points > kCoarseGrid) {
    flags |= kIccResample;
  }
  for (size_t intent = 0; intent < kIccIntents; ++intent) {
    if (state.rendering_methods[intent]) flags |= icc_intent_flag(intent);
  }
  return flags;
}

std::string summary_of(const icc_import_state& state, size_t size) {
  constexpr const char* kTechnologies[] = {"", "Scanner", "Monitor", "Printer", "Press"};
  constexpr const char* kIntents[] = {"Perceptual", "Relative Colormetric", "Saturation"};
  constexpr const char* kWays[] = {"", "Device to PCS", "PCS to Device", "both directions"};
  constexpr const char* kData[] = {"", "MDT data included\n", "TRC data included\n",
                                   "MDT data included (and TRC)\n"};
  const IccProfile& profile = state.profile;
  std::string text;
  auto add = [&](const std::string& piece) {
    // A piece goes in whole or not at all, and the text stays shorter than size. With a size of
    // 100 and 90 characters so far, a piece of 10 is left out while a later one of 9 still fits.
    if (text.size() + piece.size() < size) text += piece;
  };
  if (state.capabilities & kIccDeviceLink) add("DeviceLink profile\n");
  add(kTechnologies[technology_of(profile)]);
  add(" model: " + profile.model.value_or("<unknown>") + "\n");
  if (profile.manufacturer) add("By: " + *profile.manufacturer + "\n");
  if (profile.description) add(*profile.description + "\n");
  add(profile.copyright.value_or("Copyright not declared (should be!)") + "\n");
  // The table counts 1 and the curve 2, so the sum picks the line: 3 means both, 0 adds nothing.
  add(kData[has(profile, {"A2B1"_icc}) + 2 * has(profile, {"bTRC"_icc})]);
  for (uint32_t i = 0; i < std::size(kIntents); ++i) {
    // The digit is the last byte of the signature, so adding 1 to A2B0 gives A2B1. Here 1 is the
    // colorimetric intent, unlike in rendering_methods, where it is 3.
    const int way = has(profile, {"A2B0"_icc + i}) + 2 * has(profile, {"B2A0"_icc + i});
    if (way) add(FwFormat(FormatMode::plain, "Intent: %s (%s)\n", kIntents[i], kWays[way]));
  }
  return text;
}

// ---------------------------------------------------------------- loading

bool complain(std::string_view message) {
  calibration_report(message);
  return false;
}

bool check_table(const IccProfile& profile, const IccLut& lut, IccDirection direction) {
  const bool forward = direction == IccDirection::to_connection;
  // The direction decides which side of the table is the device. A CMYK profile with a Lab
  // connection needs 4 inputs and 3 outputs on the way to the connection space, and 3 and 4 on the
  // way back.
  if ((forward ? lut.inputs() : lut.outputs()) != size_t(profile.data_channels)) {
    return complain(
        "The number of input channels in a lut tag is inconsistent with the device space\n");
  }
  return (forward ? lut.outputs() : lut.inputs()) == size_t(profile.connection_channels) ||
         complain(
             "The number of output channels in a lut tag is inconsistent with the connection "
             "space\n");
}

bool check_curves(const IccProfile& profile, const IccToneCurves& tones) {
  if (tones.curves.size() != size_t(profile.data_channels)) {
    return complain("The number of trc curves is inconsistent with the device space\n");
  }
  return profile.header.connection_space == "XYZ "_icc ||
         complain("The connection space of a TRC type profile is not XYZ\n");
}

// `product` is what the monitor calls the conversion; calibration profiles fail without a word.
bool load(const IccProfile& profile, IccSignature method, IccDirection direction,
          const char* product, IccSource& source) {
  if (method == kIccNoMethod) return false;
  if (method > kIccGrayCurve) {
    // emplace fills source.lut before loading, so it holds a value even after a failure. A caller
    // must not use the source when load returns false.
    if (icc_load_lut(profile, method, source.lut.emplace()) == ok) {
      return check_table(profile, *source.lut, direction);
    }
    // Both outcomes are false; the condition just limits the message to links.
    return profile.is_link() && complain("Failed to load clut in convert_devicelink_csr\n");
  }
  const bool is_rgb = method == kIccRgbCurves;
  if ((is_rgb ? icc_load_rgb_trc : icc_load_mono_trc)(profile, source.tones) == ok) {
    return check_curves(profile, source.tones);
  }
  // A null product silences this message, but the checks of channel counts above still report.
  if (product) {
    calibration_report("Failed to load TRCs in convert_%s_trc_%s\n", is_rgb ? "rgb" : "mono",
                       product);
  }
  return false;
}

// The perceptual table makes colours that please, and each maker has his own view of that.
void load_colorimetric_table(const IccProfile& profile, IccSource& source) {
  // The views point into profile.bytes and must not outlive the profile. A tag that is absent
  // gives an empty view.
  auto bytes_of = [&](IccSignature tag) {
    const icc_tag_entry* entry = profile.icc_find_tag(tag);
    return entry ? std::string_view(profile.bytes).substr(entry->offset, entry->size) : "";
  };
  const std::string_view table = bytes_of("A2B1"_icc);
  IccSource other;
  // A missing table, or one that is byte for byte the perceptual one, adds nothing and is left
  // out. If loading fails, the space is made without it; loading into a separate source keeps a
  // half-filled table out of the result.
  if (!table.empty() && table != bytes_of("A2B0"_icc) &&
      load(profile, "A2B1"_icc, IccDirection::to_connection, nullptr, other)) {
    source.colorimetric_lut = std::move(other.lut);
  }
}

IccResult store(std::string_view path, IccResult made, std::string_view text) {
  // A writer's failure is passed on, and no file is touched.
  if (made != ok) return made;
  return write_resource_text(path, text) ? ok : io_error;
}

}  // namespace

IccResult icc_import_open(IccImport& import, std::string bytes, size_t summary_size) {
  // The old profile goes first and the new state is moved in at the very end, so after any failure
  // the import is closed and not half open.
  icc_import_close(import);
  auto state = std::make_unique<icc_import_state>();
  IccProfile& profile = state->profile;
  if (IccResult result = profile.open(std::move(bytes)); result != ok) return result;
  state->input_channels = profile.data_channels;
  state->output_channels = profile.is_link() ? profile.connection_channels : profile.data_channels;
  // The order counts: capabilities_of reads the chosen methods, and summary_of reads the
  // capabilities.
  select_methods(*state);
  state->capabilities = capabilities_of(*state);
  state->summary = summary_of(*state, summary_size);
  state->name = ConfigName(profile.description.value_or("")).text();
  import = std::move(state);
  return ok;
}

IccResult icc_import_open_file(IccImport& import, const std::string& native_path) {
  icc_import_close(import);
  // Checked separately so that a missing file can be told from one that cannot be read.
  if (!NativeFileExists(native_path)) return not_found;
  fwError ignored;
  std::string bytes;
  if (FwCfgReadText(ignored, native_path, bytes) != FwCfgResult::ok) return io_error;
  return icc_import_open(import, std::move(bytes));
}

IccResult icc_import_colorspace(const IccImport& import, IccCapability kind, std::string path,
                                std::string_view name) {
  constexpr size_t kShortName = 14;
  if (!import) return not_open;
  // Named colours are accepted, and nothing is made of them.
  if (kind != kIccColorSpace && kind != kIccDeviceLink) return ok;
  const IccProfile& profile = import->profile;
  const bool is_link = kind == kIccDeviceLink;
  IccSource source;
  std::vector<IccResponse> responses;
  // A link goes straight to A2B0, because the methods chosen on opening require a white point tag,
  // which a link can lack.
  if (!load(profile, is_link ? "A2B0"_icc : import->space_method, IccDirection::to_connection,
            "csr", source) ||
      (is_link && icc_load_responses(profile, responses) != ok)) {
    return load_failed;
  }
  // A space made from A2B1 is colorimetric already and needs no second table.
  if (!is_link && import->space_method == "A2B0"_icc) load_colorimetric_table(profile, source);
  if (path.empty()) {
    // The name is cut to 14 at the end of a whole character, and escaped after that, so that
    // neither a character nor an escape is split. The resource itself gets the uncut name.
    path = (is_link ? "DeviceLink" : "Interpret") + icc_space_word(profile.data_channels) + "/" +
           FwPsPathEscaped(name.substr(0, FwStrWholeCharacters(name, kShortName)));
  }
  std::string text;
  const IccResult made = icc_color_space_text(profile, source, kind, name, text);
  return store(path, made, text);
}

std::optional<std::string> icc_crd_name(const icc_import_state& state, size_t intent,
                                        std::string_view path) {
  const int64_t position = state.positions[intent];
  if (position == 0) return {};
  // With the path "Foo", a table at offset 1234 gives "Foo-1234", and "Foo-1234a" for the
  // colorimetric intent. The offset lets intents that share a table share a name.
  return std::string(path) + (position > 0 ? "-" + std::to_string(position) : "") +
         (intent == kColorimetric ? "a" : "");
}

IccResult icc_import_crd(const IccImport& import, IccCapability flag, std::string_view path,
                         bool keep) {
  if (!import) return not_open;
  // The position of the flag's bit above kIccPerceptual is the intent. A flag below it divides to
  // 0, which gives 32 and fails the range check; the comparison that follows refuses flags with
  // further bits set. Either way the answer is ok and nothing is made.
  const auto intent = size_t(std::countr_zero(uint32_t{flag} / kIccPerceptual));
  if (intent >= kIccIntents || flag != icc_intent_flag(intent)) return ok;
  // The name is taken before the positions are cleared below, as it is made from them.
  const std::optional<std::string> name = icc_crd_name(*import, intent, path);
  if (!name) return ok;
  IccSource source;
  if (!load(import->profile, import->rendering_methods[intent], IccDirection::to_device, "crd",
            source)) {
    return load_failed;
  }
  // The colorimetric dictionary has a name of its own, and so stands in for no other.
  if (!keep && intent != kColorimetric) {
    // Clears the first three intents that share this table, this one included, so a later call for
    // them returns ok without writing the same dictionary again. With intents 0 and 2 both at
    // 5000, making 0 skips 2. The value is copied first, because a reference into the array would
    // itself turn to 0 halfway through.
    std::replace(import->positions.begin(), import->positions.begin() + kColorimetric,
                 int64_t{import->positions[intent]}, int64_t{0});
  }
  std::string text;
  const IccResult made = icc_rendering_text(import->profile, source, intent, text);
  return store(*name, made, text);
}

IccResult icc_import_calprofile(const IccImport& import, IccCapability kind,
                                const IccCalprofileOptions& options) {
  if (!import) return not_open;
  if (kind != kIccCalibration && kind != kIccEmulation) return ok;
  IccSource source;
  std::vector<IccResponse> responses;
  // The null product keeps a failure to load curves from being reported.
  if (!load(import->profile, import->calibration_method, IccDirection::to_connection, nullptr,
            source) ||
      (source.lut && icc_load_responses(import->profile, responses) != ok)) {
    return load_failed;
  }
  return icc_make_calprofile(*import, source, responses, kind, options);
}

}  // namespace rip
