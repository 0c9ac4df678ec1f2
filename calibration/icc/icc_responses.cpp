// The reader of response curve sets.
#include "calibration/icc/icc_responses.h"

#include <utility>

namespace rip {
namespace {

// Reads a profile's response curves into one IccResponse for each measuring unit.
// icc_load_responses finds the tag, cuts it at its table of offsets and hands each piece to
// read_structure, which names the unit and collects the pairs of every channel. A unit that isn't
// in the list keeps its four bytes as its name. The result is gathered aside and handed over only
// when all is sound, so a failure leaves the caller's list empty.
std::string unit_name(IccBytes structure) {
  constexpr std::pair<IccSignature, const char*> kUnits[] = {
      {"StaA"_icc, "StatusA"},
      {"StaE"_icc, "StatusE"},
      {"StaI"_icc, "StatusI"},
      {"StaM"_icc, "StatusM"},
      {"StaT"_icc, "StatusT"},
      {"DN  "_icc, "DIN"},
      {"DN P"_icc, "DIN with Polarising Filter"},
      {"DNN "_icc, "Narrow band DIN"},
      {"DNNP"_icc, "Narrow band DIN with Polarising filter"},
  };
  for (const auto& [signature, name] : kUnits) {
    if (signature == structure.u32(0)) return name;
  }
  return std::string(structure.bytes.substr(0, 4));
}

// Its unit, a count and a colour for each channel, and then their measurements.
bool read_structure(IccBytes data, size_t channels, IccResponse& response) {
  constexpr size_t kCountSize = 4, kColorSize = 12, kPairSize = 8;
  // The pairs begin behind the unit, counts and colours: at 68 for four channels. The colours are
  // skipped.
  size_t at = 4 + channels * (kCountSize + kColorSize);
  if (at > data.size()) return false;
  response.unit = unit_name(data);
  for (size_t channel = 0; channel < channels; ++channel) {
    const size_t count = data.u32(4 + channel * kCountSize);
    // Dividing what is left keeps a huge count from overflowing.
    if (count > (data.size() - at) / kPairSize) return false;
    ProfilePairs& pairs = response.channels.emplace_back();
    for (; pairs.size() < count; at += kPairSize) {
      // The file has the device value first; here the measurement leads.
      pairs.push_back({data.fixed(at + 4), data.u16(at) / 65536.0});
    }
  }
  return true;
}

}  // namespace

IccResult icc_load_responses(const IccProfile& profile, std::vector<IccResponse>& responses) {
  responses.clear();
  const IccSignature signature = profile.icc_find_tag("TSN1"_icc) ? "TSN1"_icc : "resp"_icc;
  if (!profile.icc_find_tag(signature)) return IccResult::ok;
  const auto channels = size_t(profile.data_channels);
  const std::optional<IccBytes> data = profile.tag(signature, "rcs2"_icc, 4 * channels + 16);
  if (!data || data->u16(8) != channels) return IccResult::inconsistent;
  const size_t count = data->u16(10);
  // The least that the structures can take, tested before room is made for them: for each an
  // offset, a unit and its counts.
  if ((4 * channels + 8) * count + 12 > data->size()) return IccResult::inconsistent;
  std::vector<IccResponse> read(count);
  for (size_t i = 0; i < count; ++i) {
    const size_t start = data->u32(12 + 4 * i);
    // A structure ends where the next begins, so the offsets mustn't fall.
    const size_t end = i + 1 < count ? data->u32(16 + 4 * i) : data->size();
    if (start > end || end > data->size() ||
        !read_structure({data->bytes.substr(start, end - start)}, channels, read[i])) {
      return IccResult::inconsistent;
    }
  }
  responses = std::move(read);
  return IccResult::ok;
}

}  // namespace rip
