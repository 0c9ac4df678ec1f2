// Small ICC profiles, made to measure.
#pragma once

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
  // A grid of two points, whose corners give what the function says.
  using Corner = std::function<std::vector<double>(unsigned bits)>;
  void add_table(const std::string& tag, unsigned inputs, unsigned outputs, const Corner& corner) {
    std::string data = {char(inputs), char(outputs), 2, 0};
    data += fixed_numbers({1, 0, 0, 0, 1, 0, 0, 0, 1}) + big_endian(0x20002);
    for (unsigned i = 0; i < inputs; ++i) data += big_endian(0xffff);
    for (unsigned bits = 0; bits < 1u << inputs; ++bits) {
      for (double value : corner(bits)) data += big_endian(uint32_t(value * 65535 + 0.5), 2);
    }
    for (unsigned i = 0; i < outputs; ++i) data += big_endian(0xffff);
    add(tag, "mft2", data);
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
