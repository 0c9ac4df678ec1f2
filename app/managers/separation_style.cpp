// The record of a separation style.
#include "app/managers/separation_style.h"

namespace rip {
namespace {

using Style = SeparationStyle;

// Ties the fields of separation styles to their configuration keys, and makes the colorants that
// new styles start with. A summary is described twice under the same key names: on its own, for
// the manager's list, and as part of the full style, for the device's file. The full style also
// nests a list of colorants and one record of precision screening. The descriptors at the end are
// what other code reads and writes these records with.
constexpr ConfigKey kSummaryKeys[] = {
    RIP_KEY(StyleSummary, id, "/InternalID"),
    RIP_KEY(StyleSummary, name, "/UserName"),
    RIP_KEY(StyleSummary, family, "/ColorantFamily"),
    RIP_KEY(StyleSummary, calibration_family, "/CalibrationColorantFamily"),
    RIP_KEY(StyleSummary, format_name, "/RasterFormatName"),
    RIP_KEY(StyleSummary, device_family, "/DeviceColorantFamily"),
    RIP_KEY(StyleSummary, kind, "/SeparationStyle"),
    RIP_KEY(StyleSummary, screened, "/Screened"),
    RIP_KEY(StyleSummary, format, "/RasterFormat"),
    RIP_KEY(StyleSummary, output_style, "/Style"),
};

// The strings are the file format. A member can be renamed freely, but with another string here
// existing files would no longer match.
constexpr ConfigKey kColorantKeys[] = {
    RIP_KEY(StyleColorant, name, "/ColorantName"),
    RIP_KEY(StyleColorant, print, "/PrintColorant"),
    RIP_KEY(StyleColorant, angle, "/ColorantAngle"),
    RIP_KEY(StyleColorant, ink_type, "/ColorantInkType"),
    RIP_KEY(StyleColorant, flags, "/ColorantFlags"),
    RIP_KEY(StyleColorant, presence, "/Presence"),
};
constexpr FwCfgRecordDescriptor kColorant = {"ColorantList", kColorantKeys};

// The two numbers after a key are its lowest and highest value. A default in PrecisionScreening
// has to lie between them, as 0.07 does for the deviation's 0 to 1.
constexpr ConfigKey kPrecisionKeys[] = {
    RIP_KEY(PrecisionScreening, angles, "/ScreenAngles"),
    RIP_KEY(PrecisionScreening, angle_snap, "/ScreenAngleSnap"),
    RIP_KEY(PrecisionScreening, angle_accuracy, "/ScreenAngleAccuracy", 0, 360),
    RIP_KEY(PrecisionScreening, frequency_accuracy, "/ScreenFrequencyAccuracy", 0, 1000),
    RIP_KEY(PrecisionScreening, zero_adjust, "/ScreenZeroAdjust", -1, 1),
    RIP_KEY(PrecisionScreening, frequency_deviation, "/ScreenFrequencyDeviation", 0, 1),
    RIP_KEY(PrecisionScreening, within_tolerance, "/ScreenWithinTolerance"),
    RIP_KEY(PrecisionScreening, limit_screen_level, "/LimitScreenLevel"),
    RIP_KEY(PrecisionScreening, dot_centered, "/ScreenDotCentered"),
    RIP_KEY(PrecisionScreening, plus, "/TPS+"),
};
constexpr FwCfgRecordDescriptor kPrecision = {"TPSOptions", kPrecisionKeys};

// Holds all ten summary fields too. A new field of StyleSummary needs a line both here and in
// kSummaryKeys: OpenStyleBlock copies the summaries read with this table over the manager's, so a
// field left out here would fall back to its default there.
constexpr ConfigKey kStyleKeys[] = {
    RIP_KEY(Style, summary.id, "/InternalID"),
    RIP_KEY(Style, summary.format, "/RasterFormat"),
    RIP_KEY(Style, values_per_component, "/ValuesPerComponent"),
    RIP_KEY(Style, interleaving_style, "/InterleavingStyle"),
    RIP_KEY(Style, run_length, "/RunLength"),
    RIP_KEY(Style, summary.kind, "/SeparationStyle"),
    RIP_KEY(Style, most_spots, "/MaxExtraColorants"),
    RIP_KEY(Style, fewest_spots, "/MinExtraColorants"),
    RIP_KEY(Style, ordering, "/SeparationOrdering"),
    RIP_KEY(Style, summary.screened, "/Screened"),
    RIP_KEY(Style, summary.output_style, "/Style"),
    RIP_KEY(Style, summary.name, "/UserName"),
    RIP_KEY(Style, summary.family, "/ColorantFamily"),
    RIP_KEY(Style, summary.calibration_family, "/CalibrationColorantFamily"),
    RIP_KEY(Style, summary.format_name, "/RasterFormatName"),
    RIP_KEY(Style, summary.device_family, "/DeviceColorantFamily"),
    RIP_KEY(Style, spot_colors, "/SpotColors"),
    RIP_KEY(Style, override_separations, "/OverrideSeparations"),
    RIP_KEY(Style, level1_spot_colors, "/UsingLevel1SpotColors"),
    RIP_KEY(Style, recombine, "/RecombineSeparations"),
    RIP_KEY(Style, reject_preseparated, "/RejectPreseparatedJobs"),
    RIP_KEY(Style, override_angles, "/OverrideScreenAngles"),
    RIP_KEY(Style, dot_shape, "/DefaultDotShape"),
    RIP_KEY(Style, override_dot_shape, "/OverrideDotShape"),
    RIP_KEY(Style, frequencies, "/Frequency"),
    RIP_KEY(Style, override_frequency, "/OverrideFrequency"),
    RIP_KEY(Style, resolution_units, "/ResolutionUnits"),
    RIP_KEY(Style, frequency_units, "/ScreenFrequencyUnits"),
    RIP_KEY(Style, extra_grays, "/ScreenExtraGrays"),
    RIP_KEY(Style, limit_gray_level, "/LimitGrayLevel"),
    RIP_KEY(Style, accurate_screens, "/AccurateScreens"),
    RIP_KEY(Style, screen_rotate, "/ScreenRotate"),
};
constexpr FwCfgSubRecord kStyleRecords[] = {RIP_LIST(Style, colorants, kColorant),
                                            RIP_RECORD(Style, precision, kPrecision)};

}  // namespace

// These copies have external linkage, unlike the tables above. Being constinit, they are complete
// before any dynamic initialisation runs, so the order of source files doesn't matter.
constinit const FwCfgRecordDescriptor kPrecisionScreeningRecord = kPrecision;
constinit const FwCfgRecordDescriptor kStyleSummaryRecord = {"Setups", kSummaryKeys};
constinit const FwCfgRecordDescriptor kSeparationStyleRecord = {"CSSEntries", kStyleKeys,
                                                                kStyleRecords};
// Describes a whole device file, a list whose elements are each a kSeparationStyleRecord.
constinit const FwCfgRecordDescriptor kSeparationStylesRecord =
    kConfigList<Style, kSeparationStyleRecord>;

// Names are compared exactly. Any other name, Black and "Spot Color 1" among them, keeps the
// default angle of 45. The four angles agree with the defaults in PrecisionScreening.
StyleColorant MakeStyleColorant(std::string_view name, int32_t flags) {
  StyleColorant colorant;
  colorant.name = name;
  colorant.flags = flags;
  if (name == "Cyan") colorant.angle = 15;
  if (name == "Magenta") colorant.angle = 75;
  // Needed although it is zero, as the default is 45.
  if (name == "Yellow") colorant.angle = 0;
  return colorant;
}

// It has neither the spot flag nor those for deleting and renaming, so lists of spot colorants
// pass over it. It doesn't print by itself; make_colorants changes that for styles that give
// plates.
StyleColorant MakeOthersColorant() {
  return {.name = "(Other colors in job)",
          .print = StyleColorant::kNo,
          .flags = StyleColorant::kOthers,
          .presence = 1};
}

}  // namespace rip
