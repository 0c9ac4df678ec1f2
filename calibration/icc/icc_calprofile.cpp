// A profile as a calibration profile. What an ICC profile does not say comes from a base.
#include "calibration/icc/icc_conversions.h"
#include "calibration/services.h"
#include "core/halftone/halftone_table.h"

namespace rip {
namespace {

using Kind = calprofile_color_kind;

// RGB is taken as CMY, so its channels get the names of inks; name_channels_alike exists to bring
// a base into line with that. Any other space is unknown.
Kind kind_of(IccSignature space) {
  if (space == "GRAY"_icc) return Kind::gray;
  if (space == "CMYK"_icc) return Kind::cmyk;
  return space == "RGB "_icc || space == "CMY "_icc ? Kind::cmy : Kind::unknown;
}

// Must run before fill_header, which replaces the device's name and the valid devices where the
// ICC profile gives its own. The base's linearizations are not taken here, as they depend on
// whether there are responses.
void take_from_base(const calprofile& base, calprofile& made) {
  made.device_type = base.device_type;
  made.media_type = base.media_type;
  made.colorant_type = base.colorant_type;
  made.resolution = base.resolution;
  made.halftone = base.halftone;
  made.valid_for_comment = base.valid_for_comment;
  made.valid_device_types = base.valid_device_types;
  made.valid_media_types = base.valid_media_types;
  made.valid_colorant_types = base.valid_colorant_types;
  made.valid_resolutions = base.valid_resolutions;
  made.valid_halftones = base.valid_halftones;
}

void fill_header(const IccProfile& profile, calprofile& made) {
  made.version = 1;
  made.profile_id = "/machine/user/" + calprofile_date(profile.header.date);
  made.last_modified = calprofile_date_now();
  made.color_kind = kind_of(profile.header.data_space);
  made.channel_names = calprofile_channels_of(made.color_kind);
  // The space goes in only when both parts are there: \"Maker\" and \"X1\" give \"Maker X1\", and
  // either one alone stands as it is.
  if (profile.manufacturer || profile.model) {
    made.device_type = profile.manufacturer.value_or("") +
                       (profile.manufacturer && profile.model ? " " : "") +
                       profile.model.value_or("");
  }
  // Reached without a name only if neither the base nor the ICC profile gave one.
  if (!made.device_type) made.device_type = "Unknown manufacturer and model";
  if (profile.model) {
    made.valid_for_comment = profile.model;
    made.valid_device_types = {*profile.model};
  }
  made.comments = profile.description;
  made.illuminant = profile.illuminant_name;
  made.illuminant_xyz = profile.illuminant;
  if (const std::optional<IccBytes> measurement = profile.tag("meas"_icc, "meas"_icc, 36)) {
    // The standard observer follows the tag's type signature and four reserved bytes. In the ICC
    // format 1 is the 2 degree observer and 2 the 10 degree one.
    const uint32_t observer = measurement->u32(8);
    made.observer = observer == 1 ? "2" : (observer == 2 ? "10" : "Unknown");
  }
  made.default_black_generation = "Medium";
  made.render_table_size = {33, 33, 33};
}

void list_renderings(const icc_import_state& state, std::string_view base_name, calprofile& made) {
  // Indexed by rendering intent, so the order must stay that of the ICC numbers, from 0 for
  // perceptual to 3 for absolute colorimetric.
  constexpr const char* kStyles[] = {"(->ICC perceptual)", "(->ICC relative colorimetric)",
                                     "(->ICC saturation)", "(->ICC colorimetric)"};
  for (size_t intent = 0; intent < kIccIntents; ++intent) {
    const std::optional<std::string> name = icc_crd_name(state, intent, base_name);
    // An intent for which there is no name is left out, so the list can be shorter than the number
    // of intents.
    if (name) made.external_crds.push_back({kStyles[intent], "%fs%" + *name});
  }
}

// The base of an RGB device may call its channels by the lights, where the new profile has the
// inks.
void name_channels_alike(const calprofile& made, calprofile& base) {
  for (const std::string& channel : made.channel_names) {
    // A channel that the base already has under this name is left as it is. Otherwise the entry of
    // the complementary colour takes the name: a base with Red but no Cyan has its Red renamed to
    // Cyan.
    if (base.linearization_of(channel)) continue;
    for (calprofile_linearization& one : base.linearizations) {
      if (one.channel_color == complementary_colorant(channel)) one.channel_color = channel;
    }
  }
}

void linearize_by_responses(const IccProfile& profile, const std::vector<IccResponse>& responses,
                            const calprofile& base, calprofile& made) {
  const IccSignature space = profile.header.data_space;
  std::vector<std::string> names = made.channel_names;
  // A space of unknown kind has no channel names. The CMYK names are borrowed for the
  // linearizations alone; the profile's own list stays empty.
  if (names.empty()) {
    calibration_report("Unknown colorspace: %s; treating as for CMYK\n", icc_signature_text(space));
    names = calprofile_channels_of(Kind::cmyk);
  }
  for (size_t channel = 0; channel < size_t(profile.data_channels); ++channel) {
    const calprofile_linearization* known = base.linearization_of(names[channel]);
    // Starts from a straight default curve, which stays unless the base has this channel and
    // supplies its own.
    calprofile_linearization one = {names[channel], {{0, 0}, {1, 1}}};
    if (known) one.default_curve = known->default_curve;
    for (const IccResponse& response : responses) {
      // A copy, since the values may be turned round below and the responses belong to the caller.
      ProfilePairs values = response.channels[channel];
      if (space == "CMY "_icc || space == "CMYK"_icc) {
        // Turns an amount of ink into a level where 1 is paper, so 0.3 becomes 0.7. Values of
        // other spaces are kept as they are.
        for (auto& pair : values) pair[1] = 1 - pair[1];
      }
      one.tables.push_back({.name = response.unit, .values = values, .subtract_paper_white = true});
    }
    made.linearizations.push_back(std::move(one));
  }
}

}  // namespace

IccResult icc_make_calprofile(const icc_import_state& state, const IccSource& source,
                              const std::vector<IccResponse>& responses, IccCapability kind,
                              const IccCalprofileOptions& options) {
  calprofile base, made;
  // For any other kind, or when the base cannot be read, the base stays empty and the profile is
  // made without its help.
  if (kind == kIccCalibration)
    base = calprofile_read(options.base_profile_path, false).value_or(base);
  take_from_base(base, made);
  fill_header(state.profile, made);
  list_renderings(state, options.crd_base_name, made);
  // Comes after fill_header, which settles the channel names, and before both branches below: one
  // looks the base's channels up by name and the other copies them whole.
  name_channels_alike(made, base);
  if (kind == kIccCalibration && !responses.empty()) {
    linearize_by_responses(state.profile, responses, base, made);
  } else {
    // Without responses there is nothing to build curves from, so the base's are taken over
    // unchanged.
    made.linearization_name = base.linearization_name;
    made.linearizations = base.linearizations;
  }
  if (source.lut) icc_sample_patches(state.profile, *source.lut, options.reduce, made);
  // Checked before anything is written, so a profile that fails leaves no file from here.
  if (!calprofile_validate(made)) {
    calibration_report(
        "Unable to produce a valid profile from this ICC file.\n"
        "Please check the parameters with which the ICC file was generated.\n");
    return IccResult::unsuitable_data;
  }
  const bool written = write_colour_profile(options.path, made, "%%ICC Profile");
  return written ? IccResult::ok : IccResult::io_error;
}

}  // namespace rip
