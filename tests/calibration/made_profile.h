// Small ICC profiles, made to measure.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace rip {

inline std::string big_endian(uint32_t value, int bytes = 4) {
  std::string text;
  while (bytes-- > 0) text += char(value >> 8 * bytes);
  return text;
}

inline std::string fixed_numbers(const std::vector<double>& values) {
  std::string text;
  for (double value : values) text += big_endian(uint32_t(int32_t(value * 65536 + 0.5)));
  return text;
}

struct MadeProfile {
  MadeProfile(std::string kind, std::string space, std::string connection)
      : kind(kind), space(space), connection(connection) {
    describe("Made");
    add("wtpt", "XYZ ", fixed_numbers({0.9642, 1, 0.8249}));
  }

  void add(const std::string& tag, const std::string& type, const std::string& data) {
    tags[tag] = type + big_endian(0) + data;
  }
  void describe(const std::string& text) {
    add("desc", "desc", big_endian(uint32_t(text.size() + 1)) + text + '\0');
  }
  // An even grid, whose nodes give what the function says of their inputs.
  using Node = std::function<std::vector<double>(const std::vector<double>& inputs)>;
  void add_grid(const std::string& tag, unsigned inputs, unsigned points, unsigned outputs,
                const Node& node) {
    std::string data = {char(inputs), char(outputs), char(points), 0};
    data += fixed_numbers({1, 0, 0, 0, 1, 0, 0, 0, 1}) + big_endian(0x20002);
    for (unsigned i = 0; i < inputs; ++i) data += big_endian(0xffff);
    for (unsigned index = 0; index < unsigned(std::pow(points, inputs)); ++index) {
      std::vector<double> places(inputs);
      for (unsigned i = inputs, rest = index; i-- > 0; rest /= points)
        places[i] = double(rest % points) / (points - 1);
      for (double value : node(places)) data += big_endian(uint32_t(value * 65535 + 0.5), 2);
    }
    for (unsigned i = 0; i < outputs; ++i) data += big_endian(0xffff);
    add(tag, "mft2", data);
  }
  // A grid of two points, whose corners give what the function says.
  using Corner = std::function<std::vector<double>(unsigned bits)>;
  void add_table(const std::string& tag, unsigned inputs, unsigned outputs, const Corner& corner) {
    add_grid(tag, inputs, 2, outputs, [&](const std::vector<double>& places) {
      unsigned bits = 0;
      for (double place : places) bits = 2 * bits + (place > 0);
      return corner(bits);
    });
  }

  std::string bytes() const {
    std::string file(128, '\0'), data;
    file.replace(8, 16, big_endian(version << 24) + kind + space + connection);
    file.replace(36, 4, "acsp");
    file.replace(68, 12, fixed_numbers({0.9642, 1, 0.8249}));
    file += big_endian(uint32_t(tags.size()));
    const size_t first = file.size() + 12 * tags.size();
    for (const auto& [tag, body] : tags) {
      file += tag + big_endian(uint32_t(first + data.size())) + big_endian(uint32_t(body.size()));
      data += body;
    }
    return (file + data).replace(0, 4, big_endian(uint32_t(file.size() + data.size())));
  }

  std::string kind, space, connection;
  uint32_t version = 2;
  std::map<std::string, std::string> tags;
};

// A monitor as most profiles describe one: the white is its own, but the colours are adapted.
inline MadeProfile monitor_profile() {
  MadeProfile made("mntr", "RGB ", "XYZ ");
  made.add("wtpt", "XYZ ", fixed_numbers({0.9505, 1, 1.0891}));
  made.add("rXYZ", "XYZ ", fixed_numbers({0.43607, 0.22249, 0.01392}));
  made.add("gXYZ", "XYZ ", fixed_numbers({0.38515, 0.71687, 0.09708}));
  made.add("bXYZ", "XYZ ", fixed_numbers({0.14307, 0.06061, 0.71410}));
  for (const char* curve : {"rTRC", "gTRC", "bTRC"}) {
    made.add(curve, "curv", big_endian(1) + big_endian(0x0233, 2));
  }
  return made;
}

// Four inks, each of which takes one light of the monitor away, and black all of them. The
// perceptual tables have other colours than the colorimetric ones.
inline MadeProfile press_profile(const std::vector<double>& paper = {0.845, 0.88, 0.72}) {
  using Values = std::vector<double>;
  MadeProfile made("prtr", "CMYK", "Lab ");
  made.add("wtpt", "XYZ ", fixed_numbers(paper));
  const double white[] = {0.9642, 1, 0.8249}, knee = 6.0 / 29;
  constexpr double kToXyz[3][3] = {
      {0.43607, 0.38515, 0.14307}, {0.22249, 0.71687, 0.06061}, {0.01392, 0.09708, 0.71410}};
  constexpr double kToLight[3][3] = {
      {3.13419, -1.61742, -0.49065}, {-0.97879, 1.91628, 0.03344}, {0.07196, -0.22899, 1.40538}};
  for (const auto& [to, from, power] :
       {std::tuple("A2B0", "B2A0", 1.8), {"A2B1", "B2A1", 2.4}, {"A2B2", "B2A2", 1.8}}) {
    made.add_grid(to, 4, 9, 3, [&, power = power](const Values& inks) {
      double light[3], f[3];
      for (int i = 0; i < 3; ++i) light[i] = std::pow((1 - inks[i]) * (1 - inks[3]), power);
      for (int i = 0; i < 3; ++i) {
        double t = 0;
        for (int j = 0; j < 3; ++j) t += kToXyz[i][j] * light[j] / white[i];
        f[i] = t > knee * knee * knee ? std::cbrt(t) : t / (3 * knee * knee) + 4.0 / 29;
      }
      return Values{(116 * f[1] - 16) * 652.8 / 65535, (500 * (f[0] - f[1]) + 128) * 256 / 65535,
                    (200 * (f[1] - f[2]) + 128) * 256 / 65535};
    });
    made.add_grid(from, 3, 25, 4, [&, power = power](const Values& lab) {
      const double y = (lab[0] * 65535 / 652.8 + 16) / 116;
      const double f[] = {y + (lab[1] * 65535 / 256 - 128) / 500, y,
                          y - (lab[2] * 65535 / 256 - 128) / 200};
      double xyz[3];
      for (int i = 0; i < 3; ++i) {
        xyz[i] =
            white[i] * (f[i] > knee ? f[i] * f[i] * f[i] : 3 * knee * knee * (f[i] - 4.0 / 29));
      }
      Values inks(4);
      for (int i = 0; i < 3; ++i) {
        double light = 0;
        for (int j = 0; j < 3; ++j) light += kToLight[i][j] * xyz[j];
        inks[i] = 1 - std::pow(std::clamp(light, 0.0, 1.0), 1 / power);
      }
      return inks;
    });
  }
  return made;
}

// Each of its lights gives a third of the white, in XYZ.
inline MadeProfile rgb_table_profile() {
  MadeProfile made("prtr", "RGB ", "XYZ ");
  for (const char* tag : {"A2B0", "A2B1"}) {
    made.add_table(tag, 3, 3, [](unsigned bits) {
      const double share = __builtin_popcount(bits) / 6.0;
      return std::vector{0.9642 * share, share, 0.8249 * share};
    });
  }
  return made;
}

}  // namespace rip
