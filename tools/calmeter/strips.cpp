// Strips from the places of patches, and the measurements that each can have.
#include "tools/calmeter/strips.h"

#include <algorithm>
#include <span>

namespace rip {
namespace {

// Turns the places of a target's patches into strips, and pairs each channel that is to be
// measured with its strip and with the filters that can read it. target_strips has to succeed
// first, because the other steps index patches and colorants by what it has checked. A record of
// the simple type gets one filter by the channel's position; another brings lists of systems and
// filters, of which only those that suit the instrument are offered.
constexpr float kPatchWidth = 1.8f;  // as instruments are told it
constexpr size_t kComponents = std::size(InstrumentReading().components);

size_t changes_of(const std::vector<float>& places) {
  size_t changes = 0;
  for (size_t i = 1; i < places.size(); ++i) changes += places[i] != places[i - 1];
  return changes;
}

float gap_of(std::span<const float> places) {
  // A single patch has no neighbour, and the division below would be by zero.
  if (places.size() < 2) return 0;
  const auto [least, most] = std::ranges::minmax(places);
  // The mean distance between origins, less the patch itself. Origins 0, 2, 4 and 6 give 6 / 3 -
  // 1.8 = 0.2, in whichever direction they run.
  return (most - least) / float(places.size() - 1) - kPatchWidth;
}

// By its patches, not by its place: readings must not go under another colorant's name.
std::optional<size_t> strip_of(const caltarget& target, const std::vector<Strip>& strips,
                               size_t channel) {
  for (size_t i = 0; i < strips.size(); ++i) {
    // The first patch speaks for its whole strip, and the first strip that matches is taken.
    if (target.patch_colorants[strips[i].first] == target.channels[channel]) return i;
  }
  return {};
}

void offer(ColorantEntry& entry, const std::string& system, const std::string& filter,
           const MeasuringMeans& means) {
  const InstrumentRecord& instrument = means.instrument;
  // Nothing is reported here. If no other system fits either, colorant_entries refuses the
  // colorant.
  if (means.systems.measurement_type_for(system, instrument.name) == MeasurementType::unknown)
    return;
  // The index becomes the component of a reading, so filters beyond the components can't be
  // offered.
  for (size_t i = 0; i < std::min(instrument.filters.size(), kComponents); ++i) {
    // "Default" offers each of these filters, so one entry of the list may add several
    // measurements.
    if (filter == "Default" || filter == instrument.filters[i]) {
      entry.offered.push_back({instrument.filters[i], system, i});
    }
  }
}

bool offer_systems(ColorantEntry& entry, size_t channel, const PendingInfo& pending,
                   const MeasuringMeans& means, Operator& op) {
  if (channel >= pending.systems.size() || channel >= pending.filters.size() ||
      pending.systems[channel].size() != pending.filters[channel].size()) {
    return op.fail(Failure::lists_mismatch, "Measurement types size mismatch for colorant %s",
                   entry.name);
  }
  for (size_t i = 0; i < pending.systems[channel].size(); ++i) {
    offer(entry, pending.systems[channel][i], pending.filters[channel][i], means);
  }
  // When the default system is not offered, the first one offered stands in. It goes through
  // choose_system too, so that the colorant's own filter is still preferred.
  if (!choose_system(entry, pending.default_system) && !entry.offered.empty()) {
    choose_system(entry, std::string(entry.offered[0].system));
  }
  return true;
}

// Black and gray are read through the visual filter, which comes first.
bool offer_configured_type(ColorantEntry& entry, size_t channel, size_t channels,
                           const MeasuringMeans& means, Operator& op) {
  const std::vector<std::string>& filters = means.instrument.filters;
  // With four components, channels 0, 1, 2 and 3 get filters 1, 2, 3 and 0. A lone channel gets
  // filter 0.
  const size_t filter = channels == 1 ? 0 : (channel + 1) % kComponents;
  // The last test is not covered by the one before it: with three channels, three filters and four
  // components, channel 2 would ask for filter 3.
  if ((channels != 1 && channels != 3 && channels != 4) || channels > filters.size() ||
      filter >= filters.size()) {
    return op.fail(Failure::colorant, "Cannot measure %d colorants", int32_t(channels));
  }
  entry.offered.push_back({filters[filter], means.configured_type, filter});
  return true;
}

}  // namespace

bool target_strips(const caltarget& target, const PendingInfo& pending, std::vector<Strip>& strips,
                   Operator& op) {
  // colorant_entries indexes the record's colorants by channel without a check of its own, and
  // relies on this one.
  if (pending.calmeter_type != PendingInfo::kSimple &&
      pending.colorants.size() != target.channels.size()) {
    return op.fail(Failure::target,
                   "Calmeter can only measure monochrome targets for separating devices");
  }
  // The coordinate that changes less often tells the strips apart. Two strips of three patches may
  // have x = 0 0 0 5 5 5, with one change, and y = 0 2 4 0 2 4, with five, so x separates them.
  const bool upright = changes_of(target.patch_origin_x) <= changes_of(target.patch_origin_y);
  const std::vector<float>& across = upright ? target.patch_origin_x : target.patch_origin_y;
  const std::vector<float>& along = upright ? target.patch_origin_y : target.patch_origin_x;
  for (size_t i = 0; i < across.size(); ++i) {
    // The patches of a target with one channel stay in one strip, even if they are printed in
    // several rows.
    if (i == 0 || (across[i] != across[i - 1] && target.channels.size() > 1))
      strips.push_back({i, 0});
    ++strips.back().count;
  }
  // A second pass, because a strip's count is final only when the next strip has begun.
  for (Strip& strip : strips)
    strip.gap = gap_of(std::span(along).subspan(strip.first, strip.count));
  // strip_set_of fills its arrays by the strip's index and depends on this limit.
  return (!strips.empty() && strips.size() <= InstrumentStripSet::kMostStrips) ||
         op.fail(Failure::target, "Bad target");
}

std::unique_ptr<InstrumentStripSet> strip_set_of(const caltarget& target,
                                                 const std::vector<Strip>& strips) {
  auto set = std::make_unique<InstrumentStripSet>();
  // Only the pointer is kept, so the target must outlive the set with its name unchanged.
  set->target = target.name.c_str();
  set->strips = static_cast<int32_t>(strips.size());
  for (size_t i = 0; i < strips.size(); ++i) {
    set->patches[i] = static_cast<int32_t>(strips[i].count);
    set->hundred[i] = 100;
    set->gaps[i] = strips[i].gap;
    set->widths[i] = kPatchWidth;
    std::string label = target.patch_colorants[strips[i].first];
    // Cut or filled with blanks to one less than the field, whose last byte is left as it was
    // made.
    label.resize(sizeof set->labels[i] - 1, ' ');
    std::ranges::copy(label, set->labels[i]);
  }
  return set;
}

bool choose_system(ColorantEntry& entry, std::string_view system) {
  bool found = false;
  for (size_t i = 0; i < entry.offered.size(); ++i) {
    const Measurement& one = entry.offered[i];
    // The first measurement of the system is taken, and a later one replaces it only if its filter
    // bears the colorant's name. For "Cyan" with the filters Visual, Red and Cyan, `chosen` goes
    // from 0 to 2. If none fits, it keeps its old value.
    if (one.system != system || (found && one.filter != entry.name)) continue;
    entry.chosen = i;
    found = true;
  }
  return found;
}

bool colorant_entries(const caltarget& target, const std::vector<Strip>& strips,
                      const PendingInfo& pending, const MeasuringMeans& means,
                      std::vector<ColorantEntry>& entries, Operator& op) {
  const bool simple = pending.calmeter_type == PendingInfo::kSimple;
  const size_t channels = target.channels.size();
  for (size_t channel = 0; channel < channels; ++channel) {
    ColorantEntry entry = {simple ? target.channels[channel] : pending.colorants[channel]};
    if (!simple && entry.name == "None") continue;
    if (!(simple ? offer_configured_type(entry, channel, channels, means, op)
                 : offer_systems(entry, channel, pending, means, op))) {
      return false;
    }
    // Looked up by the target's own channel, which need not have the name that the pending record
    // gives to the entry.
    const std::optional<size_t> strip = strip_of(target, strips, channel);
    // ColorantEntry::measurement() indexes `offered` unchecked, so an entry without any must not
    // get into the list.
    if (!strip || entry.offered.empty()) {
      return op.fail(Failure::colorant, "Unable to measure colorant %s", entry.name);
    }
    entry.strip = *strip;
    entries.push_back(std::move(entry));
  }
  // Reached with no entries when each colorant of the record is "None".
  return !entries.empty() || op.fail(Failure::colorant, "Cannot measure %d colorants", 0);
}

}  // namespace rip
