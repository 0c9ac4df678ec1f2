// The record of a page setup.
#include "app/managers/page_setup.h"

#include "app/managers/output_devices.h"
#include "app/managers/plugin_values.h"
#include "app/managers/separations_manager.h"
#include "app/managers/stored_password.h"
#include "app/shell/preferences.h"

namespace rip {

CalibrationChecks calibration_checks;

namespace {

constexpr const char* kName = "PageSetup";
constexpr const char* kEncrypted = "EncryptedPassword";

constexpr ConfigKey kLayoutKeys[] = {
    RIP_KEY(PageLayout, margins, "/Margins"),
    RIP_KEY(PageLayout, page_size, "/PageSize"),
    RIP_KEY(PageLayout, media_length, "/MediaLength"),
    RIP_KEY(PageLayout, media_width, "/MediaWidth"),
    RIP_KEY(PageLayout, center_on_length, "/MediaCenterPageLength"),
    RIP_KEY(PageLayout, center_on_width, "/MediaCenterPageWidth"),
    RIP_KEY(PageLayout, paper_type, "/PaperType"),
    RIP_KEY(PageLayout, page_size_units, "/PageSizeUnits"),
    RIP_KEY(PageLayout, media_units, "/MediaUnits"),
    RIP_KEY(PageLayout, media_offset, "/MediaOffset"),
};
constexpr FwCfgRecordDescriptor kLayout = {"PageLayout", kLayoutKeys};

constexpr ConfigKey kPdfKeys[] = {
    RIP_KEY(PdfOptions, page_range, "/PageRange"),
    RIP_KEY(PdfOptions, bounding_box, "/BoundingBox"),
    RIP_KEY(PdfOptions, types_accept, "/TypesAccept"),
    RIP_KEY(PdfOptions, types_error, "/TypesError"),
    RIP_KEY(PdfOptions, all_pages, "/AllPages"),
    RIP_KEY(PdfOptions, user_pages, "/UserPages"),
    RIP_KEY(PdfOptions, use_password, "/UsePassword"),
    RIP_KEY(PdfOptions, password, "/Password"),
    RIP_KEY(PdfOptions, honor_color_management, "/HonorColorManagement"),
};
constexpr FwCfgRecordDescriptor kPdf = {"PDFOptions", kPdfKeys};

constexpr ConfigKey kExtrasKeys[] = {
    RIP_KEY(OptionExtras, photoshop_duotones, "/PhotoshopDuotones"),
    RIP_KEY(OptionExtras, illustrator_col_grads, "/IllustratorColGrads"),
    RIP_KEY(OptionExtras, quark_col_grads, "/QuarkColGrads"),
    RIP_KEY(OptionExtras, freehand_col_grads, "/FreehandColGrads"),
    RIP_KEY(OptionExtras, illustrator_missing_fonts, "/IllustratorMissingFonts"),
    RIP_KEY(OptionExtras, photoshop_rgb_calibrated, "/PhotoshopRGBCalibrated"),
    RIP_KEY(OptionExtras, quark_comments_recombine, "/QuarkCommentsRecombine"),
    RIP_KEY(OptionExtras, quark_replace_graduated_fills, "/QuarkReplaceGraduatedFills"),
};
constexpr FwCfgRecordDescriptor kExtras = {"Extras", kExtrasKeys};

constexpr ConfigKey kOptionKeys[] = {
    RIP_KEY(PageSetupOptions, language_level, "/LanguageLevel", 1, 3),
    RIP_KEY(PageSetupOptions, missing_calibration_set, "/MissingCalibrationSet"),
    RIP_KEY(PageSetupOptions, missing_fonts, "/MissingFonts"),
    RIP_KEY(PageSetupOptions, auto_showpage, "/AutoShowpage"),
    RIP_KEY(PageSetupOptions, color_extension, "/ColorExtension"),
    RIP_KEY(PageSetupOptions, enable_num_copies, "/EnableNumCopies"),
    RIP_KEY(PageSetupOptions, num_copies, "/NumCopies", 1, 9999),
    RIP_KEY(PageSetupOptions, imagemask_bug, "/ImagemaskBug"),
    RIP_KEY(PageSetupOptions, job_prep_file, "/JobPrepFile"),
    RIP_KEY(PageSetupOptions, job_prep, "/JobPrepFlag"),
    RIP_KEY(PageSetupOptions, poor_pattern, "/PoorPattern"),
    RIP_KEY(PageSetupOptions, vignette_replacement, "/VignetteReplacement"),
    RIP_KEY(PageSetupOptions, preserve_mono, "/PreserveMono"),
};
constexpr FwCfgSubRecord kOptionRecords[] = {RIP_RECORD(PageSetupOptions, extras, kExtras)};
constexpr FwCfgRecordDescriptor kOptions = {"Options", kOptionKeys, kOptionRecords};

constexpr ConfigKey kEdgewardKeys[] = {
    RIP_KEY(EdgewardOptions, proofs, "/TrapProofs"),
    RIP_KEY(EdgewardOptions, proof_folder, "/TrapProofFolder"),
    RIP_KEY(EdgewardOptions, highlight_traps, "/TrapProofHighlightTraps"),
    RIP_KEY(EdgewardOptions, highlight_color, "/TrapProofHighlightColor"),
    RIP_KEY(EdgewardOptions, fatten, "/TrapProofFatten"),
    RIP_KEY(EdgewardOptions, fatten_width, "/TrapProofFattenWidth", 0, 100),
    RIP_KEY(EdgewardOptions, fatten_units, "/TrapProofFattenUnitsName"),
    RIP_KEY(EdgewardOptions, final_folder, "/TrapFinalFolder"),
    RIP_KEY(EdgewardOptions, final_paginated, "/TrapFinalPaginated"),
};
constexpr FwCfgRecordDescriptor kEdgeward = {"EdgewardOptions", kEdgewardKeys};

constexpr ConfigKey kUcrKeys[] = {
    RIP_KEY(UcrTrap, max_black, "/MaxBlack", 0, 1),
    RIP_KEY(UcrTrap, max_ink, "/MaxInk", 0, 4),
    RIP_KEY(UcrTrap, overprint_black_only, "/OverprintBlackOnly"),
    RIP_KEY(UcrTrap, overprint_gray, "/OverprintGray"),
    RIP_KEY(UcrTrap, black_generation, "/BlackGenType"),
    RIP_KEY(UcrTrap, ignore_set_black_generation, "/IgnoreSetBlackGeneration"),
    RIP_KEY(UcrTrap, overprint_black, "/OverprintBlack"),
    RIP_KEY(UcrTrap, trap_type, "/TrapType"),
    RIP_KEY(UcrTrap, trap_set, "/TrapSet"),
    RIP_KEY(UcrTrap, overprint_process, "/OverprintProcess"),
    RIP_KEY(UcrTrap, overprint_white, "/OverprintWhite"),
    RIP_KEY(UcrTrap, angle_cyan, "/AngleCyan", -360, 360),
    RIP_KEY(UcrTrap, angle_magenta, "/AngleMagenta", -360, 360),
    RIP_KEY(UcrTrap, angle_yellow, "/AngleYellow", -360, 360),
    RIP_KEY(UcrTrap, angle_black, "/AngleBlack", -360, 360),
    RIP_KEY(UcrTrap, convert_rgb_black, "/ConvertRGBBlack"),
};
constexpr FwCfgSubRecord kUcrRecords[] = {RIP_RECORD(UcrTrap, edgeward, kEdgeward)};
constexpr FwCfgRecordDescriptor kUcr = {"UCRTrap", kUcrKeys, kUcrRecords};

constexpr ConfigKey kAccelerateKeys[] = {
    RIP_KEY(Acceleration, enabled, "/AccelerationEnabled"),
    RIP_KEY(Acceleration, screen_on_output, "/ScreenOnOutput"),
    RIP_KEY(Acceleration, device, "/Device"),
};
constexpr FwCfgRecordDescriptor kAccelerate = {"Accelerate", kAccelerateKeys};

constexpr ConfigKey kKeys[] = {
    RIP_KEY(PageSetup, cassette, "/CurrentCassette", -1, INT32_MAX),
    RIP_KEY(PageSetup, extra_orientation, "/ExtraOrientation", 0, 3),
    RIP_KEY(PageSetup, film_saving, "/FilmSaving"),
    RIP_KEY(PageSetup, resolution, "/HWResolution"),
    RIP_KEY(PageSetup, mirror, "/MirrorPrint"),
    RIP_KEY(PageSetup, requires_ucr_trap, "/RequiresUCRTrap"),
    RIP_KEY(PageSetup, scaling, "/Scaling"),
    RIP_KEY(PageSetup, time_saving, "/TimeSaving"),
    RIP_KEY(PageSetup, calibration_group, "/Calibration"),
    RIP_KEY(PageSetup, calibration_is_gray, "/CalibrationIsGray"),
    RIP_KEY(PageSetup, calibration_set, "/CalibrationSet"),
    RIP_KEY(PageSetup, tone_curves, "/ToneCurves"),
    RIP_KEY(PageSetup, intended_group, "/IntendedDotGainGroup"),
    RIP_KEY(PageSetup, intended_dot_gain, "/IntendedDotGain"),
    RIP_KEY(PageSetup, actual_group, "/ActualDotGainGroup"),
    RIP_KEY(PageSetup, actual_dot_gain, "/ActualDotGain"),
    RIP_KEY(PageSetup, device, "/PageBufferType"),
    RIP_KEY(PageSetup, plugin, "/Plugin"),
    RIP_KEY(PageSetup, exposure, "/Exposure", -1, INT32_MAX),
    RIP_KEY(PageSetup, feature_file, "/FeatureFile"),
    RIP_KEY(PageSetup, negative, "/NegativePrint"),
    RIP_KEY(PageSetup, trim, "/TrimPage"),
    RIP_KEY(PageSetup, feature, "/Feature"),
    RIP_KEY(PageSetup, resolution_units, "/ResolutionUnits"),
    RIP_KEY(PageSetup, frequency_index, "/FrequencyIndex", 0, 31),
    RIP_KEY(PageSetup, color_setup, "/TCMSSetup"),
    RIP_KEY(PageSetup, color_setup_device, "/TCMSDevice"),
    RIP_KEY(PageSetup, style, "/CSSID"),
    RIP_KEY(PageSetup, override_resolution, "/OverrideResolution"),
    RIP_KEY(PageSetup, media_saving, "/MediaSaving"),
};
constexpr FwCfgSubRecord kRecords[] = {
    RIP_RECORD(PageSetup, layout, kLayout),         RIP_RECORD(PageSetup, pdf, kPdf),
    RIP_RECORD(PageSetup, options, kOptions),       RIP_RECORD(PageSetup, ucr_trap, kUcr),
    RIP_RECORD(PageSetup, accelerate, kAccelerate),
};

// What the procedures that set up a job must know of the device. It is never read back.
struct DeviceCapabilities {
  ConfigFlag warns, uses_cassettes, x_fed;
  int32_t constraint[2];
  float size[2];
  ConfigFlag makes_files;  // nothing behind it puts the image in its place on the media
};
constexpr ConfigKey kCapabilityKeys[] = {
    RIP_KEY(DeviceCapabilities, warns, "/DoWarning"),
    RIP_KEY(DeviceCapabilities, uses_cassettes, "/UsesCassettes"),
    RIP_KEY(DeviceCapabilities, x_fed, "/XFed"),
    RIP_KEY(DeviceCapabilities, constraint, "/SetterConstraint"),
    RIP_KEY(DeviceCapabilities, size, "/SetterSize"),
    optional_key(RIP_KEY(DeviceCapabilities, makes_files, "/MakesFiles")),
};

DeviceCapabilities capabilities_of(const DeviceConfig& config) {
  auto has = [&](int32_t flag) { return (config.flags & flag) != 0; };
  const bool full = GetFeatureLevel() <= 0;
  return {
      full && has(kDeviceWarnsOfMedia),
      full && !has(kDeviceHasNoCassettes),
      has(kDeviceIsXFed),
      {has(kDeviceWidth2) ? 2 : has(kDeviceWidth1), has(kDeviceLength2) ? 2 : has(kDeviceLength1)},
      {config.media_width, config.media_length},
      DeviceMakesFiles(config)};
}

}  // namespace

constinit const FwCfgRecordDescriptor kPageSetupRecord = {kName, kKeys, kRecords};
constinit const FwCfgRecordDescriptor kPageLayoutRecord = kLayout, kPdfOptionsRecord = kPdf,
                                      kPageSetupOptionsRecord = kOptions,
                                      kOptionExtrasRecord = kExtras, kUcrTrapRecord = kUcr,
                                      kEdgewardOptionsRecord = kEdgeward,
                                      kAccelerationRecord = kAccelerate;

std::string CalibrationColorSpace(const PageSetup& setup) {
  const StyleSummary* style = FindSeparationStyle(setup.device, setup.style);
  if (!style) return {};
  return setup.calibration_is_gray ? "DeviceGray" : style->calibration_family.text();
}

ConfigState CheckPageSetup(const PageSetup& setup) {
  if (!DeviceRecordExists(setup.device)) return kUnknownDevice;
  if (!FindSeparationStyle(setup.device, setup.style)) return kUnknownSeparationStyle;
  const CalibrationChecks& checks = calibration_checks;
  const std::string space = CalibrationColorSpace(setup);
  const std::string_view group = setup.calibration_group, set = setup.calibration_set;
  if (group != kNoName &&
      !(checks.group_exists && checks.group_exists(setup.device, space, group))) {
    return kUnknownCalibrationGroup;
  }
  if (set != kNoName &&
      !(checks.set_exists && checks.set_exists(setup.device, space, group, set))) {
    return kUnknownCalibrationSet;
  }
  return kConfigValid;
}

PageSetupReading ReadPageSetup(const FwCfgNode& root, PageSetup& setup) {
  FwCfgResult result = FwCfgReadRecord(root, kPageSetupRecord, &setup);
  if (result != FwCfgResult::ok) return {int32_t(result)};
  const FwCfgNode& members = *FwCfgNodeFind(root, kName);
  std::string encrypted;
  if (setup.pdf.password.empty() &&
      FwCfgGenericFind(*FwCfgNodeFind(members, kPdf.name), kEncrypted, encrypted)) {
    setup.pdf.password = DecryptPassword(encrypted).value_or("");
  }
  const OutputDeviceRecord* device = find_device_record(setup.device);
  if (!device) return {kUnknownDevice};
  setup.plugin_values = device->type->defaults.values;
  result = ReadPluginValues(members, kPluginRecord, device->keys(), setup.plugin_values);
  return {CheckPageSetup(setup), result != FwCfgResult::ok};
}

int32_t WritePageSetup(const PageSetup& setup, FwCfgNode& root) {
  const OutputDeviceRecord* device = find_device_record(setup.device);
  if (!device) return kUnknownDevice;
  FwCfgWriteRecord(root, kPageSetupRecord, &setup);
  FwCfgNode& members = *FwCfgNodeFind(root, kName);
  if (!setup.pdf.password.empty()) {
    const std::optional<std::string> encrypted = EncryptPassword(setup.pdf.password);
    if (!encrypted) return int32_t(FwCfgResult::file_failed);
    FwCfgNode& pdf = *FwCfgNodeFind(members, kPdf.name);
    FwCfgNodeFind(pdf, "Password")->text.clear();
    FwCfgNodeAdd(pdf, kEncrypted, FwCfgNode(FwCfgNode::Type::string, *encrypted));
  }
  const DeviceCapabilities capabilities = capabilities_of(device->config());
  FwCfgWriteRecord(members, {"DeviceCapabilities", kCapabilityKeys}, &capabilities);
  const bool fits = setup.plugin_values.size() == device->values.size();
  const std::vector<uint32_t>& values = fits ? setup.plugin_values : device->values;
  WriteMediaSelectionKeys(members, device->keys(), values);
  WritePluginPostScript(members, device->keys(), values);
  WritePluginValues(members, kPluginRecord, device->keys(), values);
  return kConfigValid;
}

}  // namespace rip
