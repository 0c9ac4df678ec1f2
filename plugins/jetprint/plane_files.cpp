// The planes of a page that is printed upside down.
#include "plugins/jetprint/plane_files.h"

#include <algorithm>

namespace rip::plugin::jetprint {
namespace {

using platform::Error;

// Another RIP may be using the same folder.
bool open_nameless(const std::string& stem, platform::File& file) {
  using namespace platform;
  // Stores each plane of a page in a temporary file of its own and reads it back from the last
  // row, with every line reversed, which makes half a turn. open() has to come first, and a row
  // can be read only after the band that holds it was written. The names are deleted right after
  // creation, while the open files keep the data.
  for (int number = 0;; ++number) {
    const std::string path = stem + std::to_string(number) + ".tmp";
    const Error error = open_file(path, kRead | kWrite | kCreate | kExclusive | kPrivate, file);
    // Only a name that is taken leads to the next number. Any other error ends the loop, which
    // would otherwise never stop for a folder that can't be written.
    if (error != Error::exists) return error == Error::none && delete_file(path) == Error::none;
  }
}

}  // namespace

bool PlaneFiles::open(const std::string& folder) {
  constexpr const char* kNames[] = {"Cyan", "Magenta", "Yellow", "Black"};
  for (size_t plane = 0; plane < plan_.planes(); ++plane) {
    // A single plane gets index 4 - 1 + 0 = 3, the last name, whatever its ink.
    if (!open_nameless(folder + kNames[4 - plan_.planes() + plane], files_[plane])) return false;
  }
  return true;
}

bool PlaneFiles::write(const Band& band, int64_t first_row, int64_t rows) {
  for (size_t plane = 0; plane < plan_.planes(); ++plane) {
    const uint8_t* lines = band.data + int64_t(plane) * band.rows * plan_.line_bytes;
    const Error error = platform::write_at(files_[plane], first_row * plan_.line_bytes, lines,
                                           size_t(rows * plan_.line_bytes));
    if (error != Error::none) return false;
  }
  return true;
}

// The padding stays out of it, or the picture would move.
bool PlaneFiles::read_turned(int64_t row, std::span<uint8_t> room, PlaneLines& lines) const {
  const size_t width = size_t(plan_.width);
  const int64_t position = (plan_.height - 1 - row) * plan_.line_bytes;
  for (size_t plane = 0; plane < plan_.planes(); ++plane) {
    const std::span<uint8_t> line = room.subspan(plane * width, width);
    size_t got = 0;
    const Error error = platform::read_at(files_[plane], position, line.data(), width, got);
    // A short read fails as well, since the rest of the line would hold old bytes.
    if (error != Error::none || got != width) return false;
    std::ranges::reverse(line);
    lines[plane] = line.data();
  }
  return true;
}

}  // namespace rip::plugin::jetprint
