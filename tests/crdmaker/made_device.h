// Printers that exist as a formula, their patches, and requests for dictionaries of them.
#pragma once

#include <algorithm>
#include <bit>
#include <string>
#include <vector>

#include "calibration/calprofile.h"
#include "plugins/crdmaker/generation.h"

namespace rip::plugin::crdmaker {

constexpr Xyz kD50 = {0.9642, 1, 0.8249}, kD65 = {0.9505, 1, 1.089};

// Halftones of inks that filter the light, on a paper that scatters it.
struct MadeDevice {
  size_t inks = 4, steps = 5;
  double purity = 1;  // lower makes a smaller gamut
  std::array<int32_t, 3> table = {9, 9, 9};
  std::array<double, 3> paper = {0.84, 0.87, 0.74};

  // At purity 1 an ink passes (1 - amount * (1 - sqrt(p)))^2 of the light, which is 1 without ink
  // and p at full ink. Half of the first ink leaves 0.507 of the first component, where full ink
  // leaves 0.18. What is added at the end keeps the darkest colour above zero.
  Xyz looks(const Inks& amounts) const {
    constexpr double kPassed[4][3] = {
        {0.18, 0.26, 0.70}, {0.40, 0.20, 0.21}, {0.82, 0.85, 0.10}, {0.03, 0.03, 0.03}};
    std::array<double, 3> light = paper;
    for (size_t ink = 0; ink < inks; ++ink) {
      for (size_t i = 0; i < 3; ++i) {
        light[i] *= std::pow(1 - purity * amounts[ink] * (1 - std::sqrt(kPassed[ink][i])), 2);
      }
    }
    return {light[0] + 0.005, light[1] + 0.005, light[2] + 0.004};
  }
  Lab lab(const Inks& amounts) const { return xyz_to_lab(looks(amounts), kD50); }

  calprofile profile() const {
    calprofile made = {};
    made.version = 1;
    made.profile_id = "made";
    made.last_modified = "2/07/08/03/41/09";
    made.color_kind = inks == 4 ? calprofile_color_kind::cmyk : calprofile_color_kind::cmy;
    made.channel_names = calprofile_channels_of(made.color_kind);
    made.measurement_data_present = true;
    made.illuminant_xyz = {kD50.x, kD50.y, kD50.z};
    made.default_black_generation = "Medium";
    made.render_table_size = table;
    made.white_patch = 0;
    // With the first ink running fastest, so that they have to be sorted.
    for (size_t index = 0; index < size_t(std::pow(steps, inks)); ++index) {
      Inks amounts = {};
      // The index is read as a number in base steps: with 5 steps, patch 7 is 2 + 1 * 5 and has
      // 0.5 of the first ink and 0.25 of the second. There must be at least two steps, as steps -
      // 1 divides.
      for (size_t ink = 0, rest = index; ink < inks; ++ink, rest /= steps) {
        made.color_values.push_back(amounts[ink] = double(rest % steps) / double(steps - 1));
      }
      const Xyz colour = looks(amounts);
      made.patches.push_back({.xyz = {colour.x, colour.y, colour.z}});
      made.patches.back().set_name("P" + std::to_string(index));
    }
    // The last index has the highest digit for every ink, so it is the patch with all inks full,
    // as patch 0 is the bare paper.
    made.black_patch = int32_t(made.patches.size() - 1);
    made.relative_white = made.patches[0].xyz;
    return made;
  }
};

// A profile as the plug-in sees it, for a test to change.
struct Measured : CrdProfile {
  explicit Measured(const calprofile& profile) : amounts(profile.color_values) {
    for (const calprofile_patch& patch : profile.patches) {
      colours.insert(colours.end(), patch.xyz.begin(), patch.xyz.end());
    }
    date = "2/07/08/03/41/09";
    colour_space = int64_t(profile.color_kind);
    std::ranges::copy(profile.illuminant_xyz, media_white);
    patch_count = std::ssize(profile.patches);
    // The pointers lead into the vectors below, so a test can change a patch in place but must not
    // make the vectors grow.
    patch_xyz = colours.data();
    patch_inks = amounts.data();
    paper_patch = profile.white_patch;
    black_generation = "Medium";
    std::ranges::copy(profile.render_table_size, table_size);
  }
  explicit Measured(const MadeDevice& device) : Measured(device.profile()) {}
  // A copy would still point into the vectors of the original.
  Measured(const Measured&) = delete;

  std::vector<double> colours, amounts;
};

enum Style : int64_t { kAbsolute, kPerceptual, kRelative, kSaturation };

// The profile is held by its address and has to outlive the request. Copying is ruled out because
// config points to the request's own record.
struct Request : crd_request {
  Request(const CrdProfile& profile, int64_t index) {
    style = index;
    config = record.data();
    device = &profile;
    light(kD50);
    black_generation = "From Profile";
    config_defaults(*render_style_at(style), record.data());
  }
  Request(const Request&) = delete;

  void light(const Xyz& white) {
    std::ranges::copy(std::array{white.x, white.y, white.z}, lighting_white);
  }
  void set(std::string_view name, double value) {
    // The offset is in bytes, the record in 32-bit words. Reals are stored as the bits of a float,
    // the rest as integers. A name that isn't among the style's keys changes nothing, which lets a
    // test pass an empty one.
    for (const ConfigKey& key : config_keys(*render_style_at(style))) {
      if (key.key != name) continue;
      record[key.offset / 4] = key.kind == ConfigKind::real ? std::bit_cast<uint32_t>(float(value))
                                                            : uint32_t(int32_t(value));
    }
  }

  std::array<uint32_t, sizeof(Settings) / 4> record = {};
};

// Without the entry point; a refusal is thrown.
inline std::string generated(const crd_request& request) {
  const uint32_t clock = 0;
  Generation generation(&clock);
  CrdGenerateBlock step = {.request = &request, .time = "2026/01/02/03/04/05"};
  while (!step.complete) generation.crd_generate_step(step);
  std::string text;
  char buffer[4096];
  for (int64_t full = 0, complete = 0; !complete;) {
    CrdWriteBlock block = {&request, buffer, sizeof buffer, &full, &complete};
    generation.crd_write_step(block);
    // When neither flag is set, nothing is taken and the loop calls again.
    if (full || complete) text.append(buffer, size_t(block.bytes));
  }
  return text;
}

inline std::string deciphered(const std::string& text) {
  std::string plain;
  uint16_t key = 55665;
  // The first line is plain text. After it comes hex without breaks, in the cipher of eexec: the
  // high byte of the key undoes each byte, and the next key depends on the byte as it was
  // enciphered. The four bytes that lead the result carry no text and are dropped.
  for (size_t at = text.find('\n') + 1; at < text.size(); at += 2) {
    const auto cipher = uint32_t(std::stoi(text.substr(at, 2), nullptr, 16));
    plain += char(cipher ^ (key >> 8));
    key = uint16_t((cipher + key) * 52845 + 22719);
  }
  return plain.substr(4);
}

}  // namespace rip::plugin::crdmaker
