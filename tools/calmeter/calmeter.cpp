// Start-up, and the steps of a measurement.
#include "tools/calmeter/calmeter.h"

#include <algorithm>

#include "calibration/services.h"
#include "framework/config/config_files.h"
#include "framework/dv_files.h"
#include "platform/clock.h"
#include "tools/calmeter/linearization_data.h"

namespace rip {
namespace {

constexpr unsigned kPollMilliseconds = 5;

// Nothing is returned if the file can't be read, while an empty file gives an empty text. Callers
// can tell the two apart.
std::optional<std::string> text_of(const std::string& path) {
  std::string text;
  fwError error;
  return FwCfgReadText(error, path, text) == FwCfgResult::ok ? std::optional(text) : std::nullopt;
}

// Read anew each time: after a purge the RIP gives the same name to another target.
std::optional<caltarget> load_target(const std::string& caldata, const std::string& name,
                                     Operator& op) {
  // The name comes out of a pending file, so it must be a plain file name before it is joined to
  // the folder.
  const auto text = is_plain_file_name(name) ? text_of(caldata + "trgetmap/" + name) : std::nullopt;
  // While the target is parsed, the reasons for a failure go to the operator. The alert is taken
  // away right after the parse because it refers to op, which belongs to the caller.
  calibration_services.alert = [&](std::string_view reason) {
    op.report(Failure::target, std::string(reason));
  };
  std::optional<caltarget> target = text ? caltarget_parse(*text) : std::nullopt;
  calibration_services.alert = {};
  // A file that was read but not understood gives both messages. One that could not be read, or
  // whose name was refused, gives only the second.
  if (text && !target) op.fail(Failure::target, "Error reading target file");
  if (!target) op.fail(Failure::target, "Failed to load target %s", name);
  return target;
}

// Keeps references to the tool, the target and the pending info, so all three must outlive it.
// measure_target fills strips_ and set_, which the private steps rely on.
class TargetMeasurement {
 public:
  TargetMeasurement(Calmeter& tool, const caltarget& target, const PendingInfo& pending)
      : tool_(tool), op_(tool.op), target_(target), pending_(pending) {}

  bool measure_target(std::vector<MeasuredStrip>& measured) {
    std::vector<ColorantEntry> colorants;
    // The order matters: the entries need the strips, and means() asks for the instrument that has
    // been opened. The operator chooses last, and the first step that fails ends the chain.
    if (!target_strips(target_, pending_, strips_, op_) ||
        !tool_.instruments.instrument_open(tool_.configuration) ||
        !colorant_entries(target_, strips_, pending_, means(), colorants, op_) ||
        !op_.choose_colorants(colorants, pending_.calmeter_type == PendingInfo::kSimple)) {
      return false;
    }
    for (const ColorantEntry& colorant : colorants) {
      if (!colorant.selected) continue;
      measured.push_back({colorant, type_of(colorant), strips_[colorant.strip].first, {}});
    }
    set_ = strip_set_of(target_, strips_);
    // With nothing selected there is nothing to measure, and that counts as failure. Otherwise the
    // strips are read in turn up to the first that fails.
    return !measured.empty() && std::ranges::all_of(measured, [&](MeasuredStrip& strip) {
      const bool read = measure_strip(strip);
      // strip_end comes before the test of read, so it is called for a failed strip too. Its
      // argument is true for the last strip to be measured: if the second of three fails, the
      // calls get false and then true, and the third strip is not begun.
      return tool_.instruments.strip_end(!read || &strip == &measured.back()) && read;
    });
  }

 private:
  // The operator may retry after failed, but aborted ends the measurement without a question.
  enum class Outcome { read, failed, aborted };

  MeasuringMeans means() const {
    return {tool_.instruments.opened(), tool_.systems, tool_.configuration.measurement_type.text()};
  }

  MeasurementType type_of(const ColorantEntry& colorant) const {
    const std::string& system = colorant.measurement().system;
    const MeasurementType type =
        tool_.systems.measurement_type_for(system, tool_.instruments.opened().name);
    // What the systems say for this instrument goes first. The name of the system itself decides
    // only when they don't know.
    return type == MeasurementType::unknown ? measurement_type_named(system) : type;
  }

  Outcome read_patch(const std::string& name, InstrumentReading& reading) {
    if (!tool_.instruments.patch_next(name)) return Outcome::failed;
    // The sleep is the loop's step, so the first poll comes at once and the pauses fall between
    // polls. The operator is asked before each poll, which is the way out if the instrument never
    // completes a reading.
    for (;; platform::sleep_milliseconds(kPollMilliseconds)) {
      if (!op_.goes_on()) return Outcome::aborted;
      if (!tool_.instruments.patch_poll(reading)) return Outcome::failed;
      if (reading.complete) return Outcome::read;
    }
  }

  Outcome strip_read(MeasuredStrip& strip) {
    const size_t count = strips_[strip.colorant.strip].count;
    // Clears what an earlier attempt left, as a retry starts again from the first patch of the
    // strip.
    strip.readings.assign(count, {});
    for (size_t i = 0; i < count; ++i) {
      op_.show_progress(FwFormat(FormatMode::translate, "%s, patch %d of %d", strip.colorant.name,
                                 int32_t(i + 1), int32_t(count)));
      // Patches are numbered through the whole target: with first_patch 10, the third reading of
      // the strip is for patch_names[12].
      const Outcome outcome =
          read_patch(target_.patch_names[strip.first_patch + i], strip.readings[i]);
      if (outcome != Outcome::read) return outcome;
    }
    return Outcome::read;
  }

  bool measure_strip(MeasuredStrip& strip) {
    op_.show_progress(strip.colorant.name);
    const std::string ready =
        FwFormat(FormatMode::translate,
                 "Target: %s;\n'%s' strip [%d] may now be measured.\nConfirm to proceed.",
                 target_.name, strip.colorant.name, int32_t(strip.colorant.strip + 1));
    // The instrument is made ready before the operator is told to go ahead. A retry repeats
    // neither step, only the reading.
    if (!tool_.instruments.strip_begin(*set_) || !op_.confirm(ready, true)) return false;
    Outcome outcome = strip_read(strip);
    while (outcome == Outcome::failed &&
           op_.confirm("Error occured whilst reading strip - retry?", false)) {
      outcome = strip_read(strip);
    }
    return outcome == Outcome::read;
  }

  Calmeter& tool_;
  Operator& op_;
  const caltarget& target_;
  const PendingInfo& pending_;
  // Indexed by the strip number of a colorant, which counts from 0; the operator sees it counted
  // from 1.
  std::vector<Strip> strips_;
  std::unique_ptr<InstrumentStripSet> set_;
};

std::optional<PendingInfo> choose_pending(const std::string& caldata, Operator& op) {
  std::vector<std::string> names;
  // The operator is asked only if the list could be made. A choice that is called off ends here
  // without an error message.
  const auto name = list_pending(caldata, names, op) ? op.choose_pending(names) : std::nullopt;
  if (!name) return {};
  const auto text =
      is_plain_file_name(*name) ? text_of(caldata + "trgetpnd/" + *name) : std::nullopt;
  std::optional<PendingInfo> pending = text ? parse_pending_info(*text) : std::nullopt;
  // A refused name, an unreadable file and a text that doesn't parse all end in this one message.
  if (!pending) op.fail(Failure::pending_file, "Error opening pending info file");
  return pending;
}

}  // namespace

bool Calmeter::start() {
  // Without the folder there is no configuration or table to read, so the result depends on the
  // instruments alone.
  if (!NativeFolderExists(folder)) return instruments.load(folder);
  // The result is kept instead of returned at once, so that the later steps still run and report
  // their own errors.
  const bool configured = read_configuration(configuration_path(), configuration, op);
  const std::optional<std::string> table = text_of(folder + "cmmeas");
  const bool knows_systems =
      (table && systems.read(*table)) ||
      op.fail(Failure::measurement_systems, "Error reading measurement systems file");
  // Loading stands first in the chain, so the instruments are loaded even if the configuration or
  // the table failed.
  return instruments.load(folder) && configured && knows_systems;
}

bool Calmeter::read_target_command() {
  // File and folder names are appended to this directly, so it has to end with a separator.
  const std::string caldata = configuration.caldata();
  const std::optional<PendingInfo> pending = choose_pending(caldata, op);
  if (!pending) return false;
  const std::optional<caltarget> target = load_target(caldata, pending->mapped_target_name, op);
  std::vector<MeasuredStrip> measured;
  if (!target || !TargetMeasurement(*this, *target, *pending).measure_target(measured))
    return false;
  // Asked only after every chosen strip has been read. If the operator calls it off, the readings
  // are dropped.
  const std::optional<std::string> name = op.choose_output_file();
  if (!name) return false;
  // An empty name is an answer too, unlike no name at all, and stands for the file "import".
  const std::string path = caldata + (name->empty() ? "import" : *name);
  return write_linearization_data(path, *target, *pending, measured, op) ||
         op.fail(Failure::data_file, "Failed to save linearization data");
}

}  // namespace rip
