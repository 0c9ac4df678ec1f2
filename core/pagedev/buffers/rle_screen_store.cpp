// The files of run-length screens.
#include "core/pagedev/buffers/rle_screen_store.h"

#include <algorithm>
#include <charconv>
#include <map>

#include "core/devices/monitor_output.h"
#include "core/halftone/cache_file.h"
#include "core/halftone/screen_cell.h"
#include "core/pagedev/buffers/device_file.h"
#include "framework/format.h"

namespace rip {
namespace {

// Keeps run-length screens as numbered files and connects them with the entries of a page.
// record_rle_screens stores the screens of a page and notes their names; load_rle_screens follows
// these names back to the files. Before a screen is written, the files with the same stem are
// compared with it, so that an equal one is used again and a number taken by another screen is
// avoided. Writing and reading share one list of fields, whose order is the file format.
const std::string kFolder = "RLE Screens/";
// The 28 bytes are the seven fields of four bytes that record_fields puts in front of the
// description.
constexpr size_t kHeadBytes = 28 + kRleDescriptionBytes;

template <typename Fields, typename Description>
void description_fields(Fields& fields, Description& d) {
  // Holds the place of fields that carry nothing: a writer stores zero for them, and a reader
  // drops what it finds.
  uint32_t meaningless = 0;
  fields(d.cell[0], d.cell[1], d.cell[2], d.cell[3], d.tile_kind, d.accurate, d.pixels_per_level,
         d.multiplier, d.pixels, d.levels, meaningless, meaningless, d.dot_centered,
         d.level_divisor, meaningless);
}

template <typename Fields, typename Record>
void record_fields(Fields& fields, Record& record) {
  uint32_t meaningless = 0;
  fields(meaningless, record.index, record.frequency, record.angle, meaningless, record.id,
         record.colorant);
  description_fields(fields, record.description);
}

// Index and colorant do not count, because load_rle_screens takes them from the page's entry; one
// file can thus serve several entries.
bool rle_screen_same(const RleScreen& a, const RleScreen& b) {
  const rle_screen_description &one = a.record.description, &other = b.record.description;
  return a.record.frequency == b.record.frequency && a.record.angle == b.record.angle &&
         std::ranges::equal(one.cell, other.cell) && one.levels == other.levels &&
         one.pixels_per_level == other.pixels_per_level && one.multiplier == other.multiplier &&
         one.accurate == other.accurate && one.level_divisor == other.level_divisor &&
         one.dot_centered == other.dot_centered && a.orders == b.orders &&
         a.paper_pixels == b.paper_pixels;
}

// Whoever rebuilds it may count on that.
bool is_whole(const RleScreen& screen) {
  const rle_screen_description& d = screen.record.description;
  const screen_cell cell = {d.cell[0], d.cell[1], d.cell[2], d.cell[3]};
  // Comes first because the largest of an empty range is undefined: with at least one pixel, both
  // halves of orders have an element. It relies on orders having two places for each pixel, as
  // rle_screen_read provides.
  if (!cell.fits() || cell.pixels() != d.pixels || d.pixels < 1 || d.levels < 1) return false;
  const std::span<const uint16_t> orders = screen.orders;
  return std::ranges::all_of(screen.paper_pixels,
                             [&](uint32_t count) { return count <= uint32_t(d.pixels); }) &&
         std::ranges::max(orders.first(size_t(d.pixels))) <= cell.width() &&
         std::ranges::max(orders.last(size_t(d.pixels))) <= cell.height();
}

// By their sequence numbers, the files that begin so, and whether they have the screen.
using FoundScreens = std::map<uint32_t, bool>;

// Three digits are the least, not the limit: 10 gives 00A and 4096 gives 1000.
std::string numbered(const std::string& stem, uint32_t number) {
  return stem + FwFormat(FormatMode::plain, "%03X", number);
}

// Files behind the first that has it are read only if `all` are asked for.
FoundScreens rle_screen_find(device_entry* files, const std::string& stem, const RleScreen& screen,
                             bool all) {
  std::vector<std::string> paths;
  FoundScreens found;
  if (list_device_files(files, kFolder + stem + "*", paths) != DeviceError::none) return found;
  for (const std::string& path : paths) {
    const char* end = path.data() + path.size();
    uint32_t number = 0;
    // Skips files whose ending is not a hexadecimal number up to its last character; 01F counts as
    // 31.
    if (std::from_chars(&path[path.rfind('.') + 1], end, number, 16).ptr != end) continue;
    RleScreen stored;
    // A file that cannot be read is noted as false like one with another screen, so its number
    // counts as taken.
    found[number] =
        rle_screen_read(files, numbered(stem, number), stored) && rle_screen_same(stored, screen);
    if (found[number] && !all) break;
  }
  return found;
}

// One that stands for no other screen in any of the places.
uint32_t choose_number(const std::vector<FoundScreens>& places) {
  FoundScreens serves;
  for (const FoundScreens& found : places) {
    // A number serves when no place has another screen under it; a place without the file does not
    // object. If one place has the screen as 1 and 2, and a second has a different one as 1, then
    // 2 is chosen.
    for (const auto& [number, same] : found) serves.try_emplace(number, true).first->second &= same;
  }
  const auto known = std::ranges::find(serves, true, &FoundScreens::value_type::second);
  if (known != serves.end()) return known->first;
  // Goes one above the highest number and leaves gaps alone: 1 and 3, both taken by other screens,
  // give 4.
  return serves.empty() ? 1 : serves.rbegin()->first + 1;
}

DeviceError rle_screen_write(device_entry* files, const std::string& name,
                             const RleScreen& screen) {
  FieldWriter file;
  record_fields(file, screen.record);
  for (uint16_t place : screen.orders) file(place);
  for (uint32_t count : screen.paper_pixels) file(count);
  return write_whole_file(files, kFolder + name, file.bytes);
}

}  // namespace

void RleScreenList::push_front(RleScreen screen) {
  // The records are chained by address, so the screens must stay where they are once they are in
  // the list.
  screen.record.next = first();
  RleScreen& added = screens_.emplace_front(std::move(screen));
  rle_screen_description& description = added.record.description;
  // Set after the move, so that the pointers refer to the vectors of the screen in the list. For
  // 16 pixels there are 32 orders, and the second pointer starts at element 16.
  description.orders[0] = added.orders.data();
  description.orders[1] = added.orders.data() + added.orders.size() / 2;
  description.paper_pixels = added.paper_pixels.empty() ? nullptr : added.paper_pixels.data();
}

std::vector<uint8_t> rle_description_bytes(const rle_screen_description& description) {
  FieldWriter fields;
  description_fields(fields, description);
  return fields.bytes;
}

rle_screen_description rle_description_from(std::span<const uint8_t, kRleDescriptionBytes> bytes) {
  // The pointers to orders and paper_pixels are not among the stored fields and stay null.
  rle_screen_description description = {};
  FieldReader fields{bytes.data()};
  description_fields(fields, description);
  return description;
}

bool names_cached_screen(std::string_view name) {
  return name.starts_with("Screens/") && name.find("..") == name.npos;
}

DeviceError rle_screen_store(ScreenPlaces places, const RleScreen& screen, std::string& name) {
  const int32_t* cell = screen.record.description.cell;
  // Masking keeps two digits for negative and large numbers: a cell of 4, -3, 3, 4 gives
  // /04FD0304. with its dot. As 260 also gives 04, different cells can share a stem, and
  // rle_screen_same tells them apart.
  const std::string stem = escaped_path_element(screen.record.name) +
                           FwFormat(FormatMode::plain, "/%02X%02X%02X%02X.", cell[0] & 255,
                                    cell[1] & 255, cell[2] & 255, cell[3] & 255);
  std::vector<FoundScreens> found;
  for (device_entry* files : places) {
    // With one place the first match settles the number. With several, another place may object to
    // it, so the further files are read too.
    found.push_back(rle_screen_find(files, stem, screen, places.size() > 1));
  }
  const uint32_t number = choose_number(found);
  name = numbered(stem, number);
  DeviceError error = DeviceError::none;
  for (size_t i = 0; i < places.size() && error == DeviceError::none; ++i) {
    // Looking up a number that the place lacks adds it as false, which leads to the write. A
    // different screen found under that number would have kept choose_number from taking it.
    if (!found[i][number]) error = rle_screen_write(places[i], name, screen);
  }
  return error;
}

bool rle_screen_read(device_entry* files, std::string_view name, RleScreen& screen) {
  // Accepts the form that rle_screen_store makes, a folder and a file with one slash between them.
  if (std::ranges::count(name, '/') != 1 || name.find("..") != name.npos) return false;
  DeviceFile file;
  uint8_t head[kHeadBytes];
  int64_t size = 0;
  if (file.open(files, kFolder + std::string(name), kOpenRead) != DeviceError::none ||
      file.size(size) != DeviceError::none || file.read(0, head) != DeviceError::none) {
    return false;
  }
  screen = {};
  FieldReader fields{head};
  record_fields(fields, screen.record);
  const int64_t pixels = screen.record.description.pixels;
  // Checked before the number sets the size of the buffers.
  if (pixels < 0 || pixels > kLargestCell) return false;
  // Two orders of two bytes make 4 bytes for each pixel, and what remains must be the counts. They
  // may be missing; otherwise there is one more than there are levels. With 16 pixels and 16
  // levels, 64 bytes follow the head, or 64 + 68 with counts.
  const int64_t further = size - int64_t{kHeadBytes} - 4 * pixels;
  const int64_t counts = further ? int64_t{screen.record.description.levels} + 1 : 0;
  if (counts < 0 || further != 4 * counts) return false;
  std::vector<uint8_t> bytes(size_t(4 * (pixels + counts)));
  if (file.read(kHeadBytes, bytes) != DeviceError::none) return false;
  screen.orders.resize(size_t(2 * pixels));
  screen.paper_pixels.resize(size_t(counts));
  fields = {bytes.data()};
  for (uint16_t& place : screen.orders) fields(place);
  for (uint32_t& count : screen.paper_pixels) fields(count);
  set_page_text(screen.record.name, name.substr(0, name.find('/')));
  return is_whole(screen);
}

DeviceError record_rle_screens(ScreenPlaces places, const RleScreenList& screens,
                               PageDescription& page) {
  // Starts at the head, so the page must not have screens yet. After a failure the entries made so
  // far stay with the page, which frees them.
  PageRleScreen** end = &page.header.rle_screens;
  for (const RleScreen& screen : screens.all()) {
    std::string name = screen.record.name;
    if (!names_cached_screen(name)) {
      const DeviceError error = rle_screen_store(places, screen, name);
      if (error != DeviceError::none) return error;
    }
    *end = new PageRleScreen{nullptr, {}, screen.record.index, screen.record.colorant};
    set_page_text((*end)->name, name);
    end = &(*end)->next;
    ++page.header.screen_data_count;
  }
  return DeviceError::none;
}

bool load_rle_screens(device_entry* files, const PageHeader& page, RleScreenList& screens) {
  std::vector<const PageRleScreen*> entries;
  for (const PageRleScreen* entry = page.rle_screens; entry; entry = entry->next) {
    entries.push_back(entry);
  }
  // Goes from the last entry to the first, because push_front turns the order round; the list ends
  // up in the order of the page.
  for (; !entries.empty(); entries.pop_back()) {
    const PageRleScreen& entry = *entries.back();
    RleScreen screen;
    if (names_cached_screen(entry.name)) {
      // A cached screen gets its name, index and colorant here, while its orders stay empty.
      set_page_text(screen.record.name, entry.name);
    } else if (!rle_screen_read(files, entry.name, screen)) {
      monitor_printf("Error: Could not read screens for RLEindex %d stored in file %s ",
                     entry.index, (kFolder + entry.name).c_str());
      return false;
    }
    screen.record.index = entry.index;
    screen.record.colorant = entry.colorant;
    screens.push_front(std::move(screen));
  }
  return true;
}

}  // namespace rip
