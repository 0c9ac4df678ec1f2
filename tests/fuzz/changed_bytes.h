// Damages a good file as the data says: each five bytes are a place from `first` on, what happens
// there (the end of the file, one new byte or two), and those bytes.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace rip {

inline std::string changed_bytes(std::string file, size_t first, std::span<const uint8_t> data) {
  for (; data.size() >= 5 && file.size() > first; data = data.subspan(5)) {
    const size_t place = first + (size_t{data[0]} << 8 | data[1]) % (file.size() - first);
    if (data[2] == 0) file.resize(place);
    if (data[2] != 0) file[place] = char(data[3]);
    if (data[2] >= 128 && place + 1 < file.size()) file[place + 1] = char(data[4]);
  }
  return file;
}

}  // namespace rip
