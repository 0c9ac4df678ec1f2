// The record of a set. In its file each property of the channels is a list of its own.
#include "calibration/calset.h"

#include <algorithm>

#include "calibration/services.h"

namespace rip {
namespace {

using Type = FwCfgNode::Type;

// Carries a calibration set between memory and its configuration record, and offers the basic
// changes to its channels. Plain members go through this table of keys. The channels go through
// read_channels and write_channels, which share each_list, so that both directions use the same
// keys. In memory a channel is one struct, in the record its parts are spread over parallel lists,
// and only the position in them ties the parts together. The reference curve and the reading mode
// are in no list, so they last only as long as the set is in memory.
constexpr ConfigKey kSetKeys[] = {
    RIP_KEY(calset, status, "/EditStatus"),
    RIP_KEY(calset, smoothed, "/Smoothed"),
    RIP_KEY(calset, resolution, "/HWResolution"),
    RIP_KEY(calset, frequency_range, "/ScreenFrequencyRange"),
    RIP_KEY(calset, color_space, "/ColorSpace"),
    RIP_KEY(calset, profile_fingerprint, "/ProfileTimestamp"),
    RIP_KEY(calset, state, "/CalibrationDataType"),
    RIP_KEY(calset, frequency_units, "/ScreenFreqUnits"),
    RIP_KEY(calset, name, "/Name"),
    optional_key(RIP_KEY(calset, known_name, "/KnownName")),
    RIP_KEY(calset, enabled, "/Enabled"),
    RIP_KEY(calset, match_resolution, "/MatchResolution"),
    RIP_KEY(calset, match_screen_name, "/MatchScreenName"),
    RIP_KEY(calset, match_frequency, "/MatchScreenFrequency"),
    RIP_KEY(calset, match_exposure, "/MatchExposure"),
    RIP_KEY(calset, screen_name, "/ScreenName"),
    RIP_KEY(calset, exposure, "/Exposure", 0, INT32_MAX),
    RIP_KEY(calset, match_sign, "/MatchSign"),
    RIP_KEY(calset, profile, "/Profile"),
    RIP_KEY(calset, viewing_channel, "/ViewingChannelName"),
    RIP_KEY(calset, force_solids, "/ForceSolids"),
    RIP_KEY(calset, resolution_units, "/ResolutionUnits"),
    RIP_KEY(calset, negative_media, "/NegativeMedia"),
};

using Channels = std::vector<CalsetChannel>;

// Calls the visitor with a key and the member that belongs to it, and stops at the first false.
// The members differ in type, so the visitor must be generic, and overloads of read_list and
// list_of pick the form. A line added here is both written and demanded on reading, so records
// without that key would then fail to read.
template <typename Visitor>
bool each_list(Visitor&& visit) {
  return visit("MeasurementParams", &CalsetChannel::solid) &&
         visit("ChannelType", &CalsetChannel::kind) && visit("WhitePoint", &CalsetChannel::paper) &&
         visit("ChannelColors", &CalsetChannel::name) &&
         visit("MeasurementSystems", &CalsetChannel::measurement_system) &&
         visit("CalibrationData", &CalsetChannel::readings) &&
         visit("MeasurementData", &CalsetChannel::raw) &&
         visit("DotgainData", &CalsetChannel::dot_gain);
}

// ---------------------------------------------------------------- reading

// Lists of numbers have room for all the channels that there can be.
template <typename Number>
bool read_list(const FwCfgNode& node, Channels& channels, Number CalsetChannel::*field) {
  std::vector<Number> values;
  // A longer list is fine, because the writer pads with zeros: of 16 values for 4 channels the
  // last 12 are ignored.
  if (!FwCfgGenericConvert(node, values) || values.size() < channels.size()) return false;
  for (size_t i = 0; i < channels.size(); ++i) channels[i].*field = values[i];
  return true;
}

template <size_t size>
bool read_list(const FwCfgNode& node, Channels& channels, ConfigText<size> CalsetChannel::*field) {
  std::vector<std::string> names;
  // Lists of text are not padded, so here the count must match exactly.
  if (!FwCfgGenericConvert(node, names) || names.size() != channels.size()) return false;
  for (size_t i = 0; i < channels.size(); ++i) {
    // A name that is too long fails the whole list and is not cut, as a cut name would no longer
    // match its ink.
    if (names[i].size() > size) return false;
    channels[i].*field = names[i];
  }
  return true;
}

bool read_list(const FwCfgNode& node, Channels& channels, CurvePoints CalsetChannel::*field) {
  // Begins with one curve, so that curves[0] exists for a single channel. That channel's curve is
  // stored flat, as [x y x y], without an outer list, just as list_of writes it.
  std::vector<std::vector<float>> curves(1);
  const bool read = channels.size() == 1 ? FwCfgGenericConvert(node, curves[0])
                                         : FwCfgGenericConvert(node, curves);
  if (!read || curves.size() != channels.size()) return false;
  for (size_t i = 0; i < channels.size(); ++i) {
    const std::vector<float>& numbers = curves[i];
    // An odd count leaves an x without its y. An even one is taken by twos: [0 0 0.5 0.4] gives
    // the points (0, 0) and (0.5, 0.4).
    if (numbers.size() % 2) return false;
    for (size_t k = 0; k < numbers.size(); k += 2) {
      (channels[i].*field).push_back({numbers[k], numbers[k + 1]});
    }
  }
  return true;
}

// The count comes first, because every list is checked against the number of channels. A missing
// count, a count outside 1 to 16 and a list that is missing or malformed each give a result of
// their own. After a failure in the lists the channels may be partly filled.
FwCfgResult read_channels(const FwCfgNode& members, void* data) {
  Channels& channels = *static_cast<Channels*>(data);
  int32_t count;
  if (!FwCfgGenericFind(members, "NumberOfChannels", count)) return FwCfgResult::key_missing;
  if (count < 1 || size_t(count) > calset::kMostChannels) return FwCfgResult::too_long;
  // Starts from fresh channels: the curves are filled by appending, and members without a list get
  // their defaults.
  channels.assign(size_t(count), {});
  const bool whole = each_list([&](const char* key, auto field) {
    const FwCfgNode* node = FwCfgNodeFind(members, key);
    return node && read_list(*node, channels, field);
  });
  return whole ? FwCfgResult::ok : FwCfgResult::wrong_type;
}

// ---------------------------------------------------------------- writing

template <typename Number>
FwCfgNode list_of(const Channels& channels, Number CalsetChannel::*field) {
  FwCfgNode list(Type::array);
  for (const CalsetChannel& channel : channels) list.members.emplace_back(channel.*field);
  // Pads to 16 values with a zero of the list's own type, so that integers stay integers and reals
  // stay reals.
  list.members.resize(calset::kMostChannels, FwCfgNode(Number{0}));
  return list;
}

template <size_t size>
FwCfgNode list_of(const Channels& channels, ConfigText<size> CalsetChannel::*field) {
  FwCfgNode list(Type::array);
  for (const CalsetChannel& channel : channels)
    list.members.emplace_back(Type::string, channel.*field);
  return list;
}

FwCfgNode list_of(const Channels& channels, CurvePoints CalsetChannel::*field) {
  FwCfgNode list(Type::array);
  for (const CalsetChannel& channel : channels) {
    // With one channel the points go straight into the outer list, which read_list expects.
    // Otherwise the reference is good only until the next emplace_back, which may move the
    // members.
    FwCfgNode& curve = channels.size() == 1 ? list : list.members.emplace_back(Type::array);
    for (const CurvePoint& point : channel.*field) {
      curve.members.emplace_back(point.x);
      curve.members.emplace_back(point.y);
    }
  }
  return list;
}

void write_channels(FwCfgNode& members, const void* data) {
  const Channels& channels = *static_cast<const Channels*>(data);
  FwCfgNodeAdd(members, "NumberOfChannels", FwCfgNode(int32_t(channels.size())));
  // The visitor always returns true, so no key is skipped.
  each_list([&](const char* key, auto field) {
    FwCfgNodeAdd(members, key, list_of(channels, field));
    return true;
  });
}

// The offset leads to the vector within a calset; that is the pointer which both functions get as
// data and cast back.
constexpr FwCfgSubRecord kLists[] = {
    {.offset = offsetof(calset, channels), .read = read_channels, .write = write_channels}};
constexpr FwCfgRecordDescriptor kSet = {"CalibrationGroup", kSetKeys, kLists};

}  // namespace

constinit const FwCfgRecordDescriptor kCalsetRecord = kSet;
constinit const FwCfgRecordDescriptor kCalibrationGroupRecord = kConfigList<calset, kSet>;

void calset_init(calset& set, std::string_view owner, std::string_view color_model) {
  set.color_space = color_model;
  set.channels.clear();
  // The service may not be set, and then only the channel for other colours can be added.
  if (const auto& colorant_names = calibration_services.colorant_names) {
    for (const std::string& name :
         colorant_names(is_pseudo_device(owner) ? "" : owner, color_model)) {
      // Only the name is given; the rest are defaults, so these are process channels without
      // curves.
      set.channels.push_back({name});
    }
  }
  // A gray page has no ink but its own.
  if (owner == kPressDevice && color_model != "DeviceGray") {
    set.channels.push_back({kOtherColorsChannel, CalsetChannel::kOthers});
  }
  // The record holds no more than 16 channels and reading refuses more. The cut takes from the
  // end, where the channel for other colours stands.
  set.channels.resize(std::min(set.channels.size(), calset::kMostChannels));
}

// Compares the whole name exactly and gives the first match.
int calset_channel_index(const calset& set, std::string_view name) {
  auto found = std::ranges::find_if(set.channels, [&](auto& one) { return one.name == name; });
  return found == set.channels.end() ? -1 : int(found - set.channels.begin());
}

// Empties the four curves only; the name, kind, measurement system, solid, paper and mode stay.
// The index must be valid.
void calset_clear_channel(calset& set, size_t channel) {
  CalsetChannel& one = set.channels[channel];
  one.readings = one.reference = one.raw = one.dot_gain = {};
}

void calset_copy_channel(calset& set, size_t from, size_t to) {
  CalsetChannel& target = set.channels[to];
  // Its reference stays: the strip that is read for it was not printed through the copy.
  target.readings = set.channels[from].readings;
  // The mode describes the readings, so it goes with them. Solid and measurement system are not
  // copied; a caller who needs them must do it.
  target.mode = set.channels[from].mode;
}

// Later channels move down by one, so indices and pointers to them that were taken before no
// longer fit.
void calset_remove_channel(calset& set, size_t channel) {
  set.channels.erase(set.channels.begin() + ptrdiff_t(channel));
}

}  // namespace rip
