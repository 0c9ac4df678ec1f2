/*
 * Mounts a device called pagebuffer whose callbacks keep pages in memory, so that tests can look
 * at them afterwards. Parameters gather in current, opening a file copies them into an entry of
 * kept_pages, and seeks, reads and writes then work on the bands of that entry. This state is
 * global, so mount_kept_pages clears it before a test starts. The methods of KeptPage join the
 * bands into a whole raster again and pick pixels out of it.
 */
#include "tests/pagedev/kept_pages.h"

#include <gtest/gtest.h>

#include <cstring>

namespace rip {

std::vector<KeptPage> kept_pages;
int deleted_separations;
std::vector<DeviceError> refused_writes;

namespace {

KeptPage current;  // its parameters hold for the pages to come
size_t opened;     // its place among the kept pages
// Counts bands, not bytes: it is the key into the bands of the open page. Reading and writing
// leave it where it is, so another band needs another seek.
int64_t position;
bool open;
DeviceError last_error;

ParamResult set_param(device_entry*, const device_param* param) {
  std::string name(param->key());
  if (param->value_type == ParamType::string && name == "ColorName") {
    current.color_name = param->text();
  }
  if (param->value_type == ParamType::integer || param->value_type == ParamType::boolean) {
    current.parameters[name] = param->value.integer;
  }
  return ParamResult::accepted;
}

int32_t open_file(device_entry*, const char*, int32_t flags) {
  EXPECT_FALSE(open) << "the page before was not closed";
  open = true;
  // The new entry copies the color name too, so the search below stops at once on a page just
  // created.
  if (flags & kOpenCreate) kept_pages.push_back(current);
  EXPECT_FALSE(kept_pages.empty());
  // Each separation of a page that is painted in parts comes again.
  opened = kept_pages.size() - 1;
  while (opened > 0 && kept_pages[opened].color_name != current.color_name) --opened;
  // If Cyan, Magenta and Yellow are kept and Magenta is current, the search from the back stops at
  // index 1. The parameters are copied again as they may have changed since the page was created.
  kept_pages[opened].parameters = current.parameters;
  ++kept_pages[opened].times_opened;
  return 1;
}

int32_t write_file(device_entry*, int32_t, const uint8_t* buffer, int32_t size) {
  // Each write uses up one entry, and none lets that write through. So {none, ioerror} makes the
  // second write fail.
  if (!refused_writes.empty()) {
    last_error = refused_writes.front();
    refused_writes.erase(refused_writes.begin());
    if (last_error != DeviceError::none) return -1;
  }
  kept_pages[opened].bands[position].assign(buffer, buffer + size);
  return size;
}

int32_t read_file(device_entry*, int32_t, uint8_t* buffer, int32_t size) {
  const std::vector<uint8_t>& band = kept_pages[opened].bands[position];
  if (band.empty()) {
    std::fill(buffer, buffer + size, uint8_t{0});
  } else {
    EXPECT_EQ(band.size(), size_t(size));
    std::copy(band.begin(), band.end(), buffer);
  }
  return size;
}

int32_t close_file(device_entry*, int32_t) {
  open = false;
  return 0;
}

int32_t seek_file(device_entry*, int32_t, int64_t* to, Whence) {
  position = *to;
  return 1;
}

device_type type;

}  // namespace

void mount_kept_pages() {
  kept_pages.clear();
  deleted_separations = 0;
  refused_writes.clear();
  current = {};
  open = false;
  type = {};
  type.device_number = 4;
  type.last_error = [](device_entry*) { return last_error; };
  type.init_device = [](device_entry*) { return 0; };
  type.open_file = open_file;
  type.read_file = read_file;
  type.write_file = write_file;
  type.close_file = close_file;
  type.abort_file = close_file;
  type.seek_file = seek_file;
  type.delete_file = [](device_entry*, const char*) { return ++deleted_separations, 0; };
  type.set_param = set_param;
  type.start_param = [](device_entry*) { return 0; };
  type.get_param = [](device_entry*, device_param*) { return ParamResult::ignored; };
  type.status_device = [](device_entry*, device_status_record*) { return 0; };
  type.dismount_device = [](device_entry*) { return 0; };
  type.buffer_size = [](device_entry*) { return -1; };
  device_entry* entry = device_entry_create("pagebuffer");
  ASSERT_TRUE(entry && device_entry_set_type(entry, &type));
  entry->flags |= kDeviceMounted;
}

std::vector<uint8_t> KeptPage::raster(int32_t plane) const {
  auto value = [this](const char* name) { return parameters.at(name); };
  size_t row = size_t(value("BandWidth")) / 8, lines = size_t(value("BandHeight"));
  size_t height = size_t(value("ImageHeight"));
  auto band_count = static_cast<int64_t>((height + lines - 1) / lines);
  // Planes lie in every band, one behind the other, or are bands of their own.
  bool together = parameters.count("InterleavingStyle") && value("InterleavingStyle") == 3;
  std::vector<uint8_t> raster(row * height);
  for (int64_t band = 0; band < band_count; ++band) {
    size_t first = size_t(band) * lines, rows = std::min(lines, height - first);
    // With planes as bands of their own, plane 2 of a page with 10 bands has its band 3 under the
    // key 23.
    auto found = bands.find(together ? band : plane * band_count + band);
    if (found == bands.end()) continue;
    // The rows really present count, not the full band height: in a last band of 5 rows plane 1
    // starts after 5 rows.
    size_t offset = together ? size_t(plane) * rows * row : 0;
    EXPECT_GE(found->second.size(), offset + rows * row);
    std::copy_n(found->second.begin() + int64_t(offset), rows * row,
                raster.begin() + int64_t(first * row));
  }
  return raster;
}

std::vector<int> KeptPage::pixel(int32_t x, int32_t y, int32_t channels, int32_t plane) const {
  std::vector<uint8_t> bytes = raster(plane);
  size_t at = size_t(y) * size_t(parameters.at("BandWidth") / 8) + size_t(x * channels);
  return {bytes.begin() + int64_t(at), bytes.begin() + int64_t(at) + channels};
}

bool KeptPage::ink(int32_t x, int32_t y) const {
  std::vector<uint8_t> bytes = raster();
  uint32_t word;
  // Pixels lie in 32-bit words in the machine's own byte order, the leftmost in the highest bit.
  // Pixel 35 is in the second word, at byte 4, and is shifted down by 28.
  std::memcpy(&word,
              &bytes[size_t(y) * size_t(parameters.at("BandWidth") / 8) + size_t(x / 32) * 4], 4);
  return word >> (31 - x % 32) & 1;
}

}  // namespace rip
