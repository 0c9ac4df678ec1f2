// Reads the TIFF files of these tests, knowing nothing of the code that writes them. Compressed
// files go through tiffcp first.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <map>
#include <string>
#include <vector>

namespace rip {

// What a command prints, on either stream.
inline std::string output_of(const std::string& command) {
  std::string text;
  FILE* pipe = popen((command + " 2>&1").c_str(), "r");
  if (!pipe) return "popen failed";
  std::array<char, 4096> buffer;
  while (size_t got = fread(buffer.data(), 1, buffer.size(), pipe)) text.append(buffer.data(), got);
  // A tool that fails without a word would otherwise look like one that has nothing to say, and
  // some callers compare the text with an empty string.
  if (pclose(pipe) != 0) text += "(failed)";
  return text;
}

struct TiffFile {
  std::map<int, std::vector<uint32_t>> tags;  // rationals as pairs
  std::vector<uint8_t> bytes;
  bool big_endian = false;

  explicit TiffFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    bytes.assign(std::istreambuf_iterator<char>(file), {});
    // A missing file reads as empty and stops here too. Its tags stay empty, so value gives 0 and
    // data gives nothing.
    if (bytes.size() < 8) return;
    big_endian = bytes[0] == 'M';
    const uint32_t directory = number(4, 4);
    // The entries follow a count of two bytes and take 12 bytes apiece: with the directory at 8
    // they begin at 10, 22 and 34.
    for (uint32_t i = 0; i < number(directory, 2); i++) read_entry(directory + 2 + i * 12);
  }

  uint32_t value(int tag) const { return tags.count(tag) ? tags.at(tag)[0] : 0; }
  std::string text(int tag) const {
    std::string text;
    if (tags.count(tag)) text.assign(tags.at(tag).begin(), tags.at(tag).end());
    if (!text.empty()) text.pop_back();
    return text;
  }
  // All strips in order.
  std::vector<uint8_t> data() const {
    std::vector<uint8_t> data;
    for (size_t i = 0; tags.count(273) && i < tags.at(273).size(); i++) {
      const auto from = bytes.begin() + tags.at(273)[i];
      data.insert(data.end(), from, from + tags.at(279)[i]);
    }
    return data;
  }

 private:
  uint32_t number(size_t at, int size) const {
    uint32_t value = 0;
    for (int i = 0; i < size; i++) {
      // The bytes 01 02 give 0x0201 in a little-endian file and 0x0102 in a big-endian one. A
      // position outside the file makes at throw.
      value |= uint32_t(bytes.at(at + size_t(i))) << 8 * (big_endian ? size - 1 - i : i);
    }
    return value;
  }

  void read_entry(uint32_t at) {
    const uint32_t type = number(at + 2, 2);
    const int size = type == 2 ? 1 : type == 3 ? 2 : 4;
    const uint32_t count = number(at + 4, 4) * (type == 5 ? 2 : 1);
    // Values of up to four bytes sit in the entry itself, and longer ones lie where it points. Two
    // shorts fit, three take 6 bytes and do not.
    const uint32_t from = count * uint32_t(size) <= 4 ? at + 8 : number(at + 8, 4);
    std::vector<uint32_t>& values = tags[int(number(at, 2))];
    for (uint32_t i = 0; i < count; i++) values.push_back(number(from + i * uint32_t(size), size));
  }
};

}  // namespace rip
