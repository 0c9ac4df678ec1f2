// One text as the pending file, its target and "cmmeas", each of which finds its own record in it.
// links: calmeter_parts
#include "tools/calmeter/linearization_data.h"

namespace {

using namespace rip;

// Agrees to what it is asked to confirm and chooses no file, so a run goes on without a person and
// without a file to write.
struct Nobody final : Operator {
  void report(Failure, const std::string&) override {}
  bool confirm(const std::string&, bool) override { return true; }
  std::optional<std::string> choose_pending(const std::vector<std::string>&) override { return {}; }
  bool choose_colorants(std::vector<ColorantEntry>&, bool) override { return true; }
  std::optional<std::string> choose_output_file() override { return {}; }
  bool goes_on() override { return true; }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  const InstrumentRecord instrument = {
      "Meter", {}, {"Visual", "Cyan", "Magenta", "Yellow", "Fifth"}, nullptr};
  MeasurementSystems systems;
  // The result is dropped because the later steps also have to cope with systems that were not
  // read.
  static_cast<void>(systems.read(text));
  const auto pending = parse_pending_info(text);
  const auto target = caltarget_parse(text);
  Nobody nobody;
  std::vector<Strip> strips;
  std::vector<ColorantEntry> colorants;
  // The order matters: the strips are made from the target and the pending data, and the colorants
  // from those strips.
  if (!pending || !target || !target_strips(*target, *pending, strips, nobody) ||
      !colorant_entries(*target, strips, *pending, {instrument, systems, "Plus Dot"}, colorants,
                        nobody)) {
    return 0;
  }
  strip_set_of(*target, strips);
  std::vector<MeasuredStrip> measured;
  for (const ColorantEntry& colorant : colorants) {
    const Strip& strip = strips[colorant.strip];
    const MeasurementType type =
        systems.measurement_type_for(colorant.measurement().system, "Meter");
    // Readings are made up, since there is no instrument: as many as the strip has, of which only
    // the first gets values. That counts on a strip having at least one.
    measured.push_back({colorant, type, strip.first, std::vector<InstrumentReading>(strip.count)});
    measured.back().readings[0] = {{2, 2, 2, 2}, 1, 0};
  }
  // The text is thrown away; making it is the test.
  linearization_text(*target, *pending, measured);
  return 0;
}
