// The files of forms: a record, the level map if there is one, x of every pixel, then y.
//
// Of the record only what tells forms apart is believed. Levels and sizes come from the key, and an
// order must have each pixel of the cell once.
#include "core/halftone/form_files.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "core/halftone/cache_file.h"
#include "core/halftone/spots/dispersed_screens.h"
#include "core/interp/format.h"

namespace rip {
namespace {

// Stores finished forms as files and finds them again by their key. path_of turns the names and
// the cell into a path that lacks only its number; form_file_load goes through the files that
// match it, and open_and_compare sorts them into usable, foreign and damaged ones. form_file_store
// walks the numbers in the same way to find a place for a new file. Reading and writing share
// header_of and transfer, so a change of the layout there needs a new kVersion, by which older
// files are recognised and discarded.
constexpr uint32_t kMagic = 0x68686366;  // "fchh"
constexpr uint32_t kVersion = 4140;
// FieldReader knows no end of its buffer, so transfer must move exactly this many bytes. The map
// or the order starts right after them.
constexpr size_t kHeaderSize = 232;
constexpr int kMostFiles = 0xfff;  // of one name

// How a reader that keeps the box around the cell, and not its bricks, would repeat it.
struct BoxTile {
  int32_t kind = 0, row_shift = 0;
  int32_t width = 0, height = 0;
  int32_t repeat_width = 0, repeat_height = 0;
  int32_t bitmap_width = 0, bitmap_height = 0;
  int32_t bytes_per_repeat = 0;
};

struct Header {
  uint32_t magic = kMagic, version = kVersion;
  screen_description description = {};
  double pixels_per_level = 1;
  uint32_t has_map = 0;
  // Written for such readers only; open_and_compare does not look at it.
  BoxTile box;
  screen_cell cell;
  int32_t accurate = 0, multiplier = 1, pixels = 0, level_divisor = 0;
  uint16_t levels = 0, name_check = 0, map_length = 0, technique = 0;
  uint8_t color_index = 0, extra_grays = 0, dispersed = 0;
};

// The one description of the header, for both directions.
template <typename Fields>
void transfer(Fields& file, Header& h) {
  auto skip = [&](int bytes) {
    // A reader stores the file's byte in `zero`, and a writer takes its byte from there, hence the
    // reset in each round.
    for (uint8_t zero = 0; bytes > 0; --bytes, zero = 0) file(zero);
  };
  int32_t level_tables = 1;
  file(h.magic, h.version);
  auto& [frequency, angle, actual_frequency, actual_angle, deviated, frequency_off, angle_off] =
      h.description;
  file(frequency, angle, actual_frequency, actual_angle, deviated, frequency_off, angle_off,
       h.pixels_per_level);
  skip(12);
  file(h.has_map);
  skip(36);
  file(h.box.kind, h.box.row_shift, h.box.width, h.box.height, h.box.repeat_width,
       h.box.repeat_height, h.box.bitmap_width, h.box.bitmap_height);
  file(h.cell.cx, h.cell.sy, h.cell.cy, h.cell.sx, h.box.bytes_per_repeat, level_tables);
  skip(12);
  file(h.accurate, h.multiplier, h.pixels, h.level_divisor);
  skip(4);
  file(h.levels);
  skip(2);
  file(h.name_check, h.map_length);
  skip(2);
  file(h.technique);
  skip(1);
  file(h.color_index);
  skip(1);
  file(h.extra_grays, h.dispersed);
  skip(3);
}

BoxTile box_tile_of(const screen_cell& cell) {
  auto [a, b, c, d] = cell.upright();
  // Rounds up to whole words of 32 pixels and adds one more word: 33 gives 96, and 32 gives 64.
  auto with_overhang = [](int32_t pixels) { return (pixels + 63) & ~31; };
  const int32_t width = a + d, height = b + c, pixels = int32_t(cell.pixels());
  BoxTile box = {2, 0, width, height, width, height, with_overhang(width), height};
  if (!(a == 0 && c == 0) && !(b == 0 && d == 0) && !(a == d && b == c)) {
    box.kind = width >= 65 ? 4 : 3;
    box.repeat_width = pixels / std::gcd(b, c);
    box.repeat_height = pixels / std::gcd(a, d);
    if (box.kind == 3) box.bitmap_width = with_overhang(box.repeat_width);
    box.bitmap_height = height - std::min(b, c);
  } else if (32 % width == 0 && 32 % height == 0) {
    // Both sides divide 32, as with 8 by 16, so a bitmap of 32 by 32 holds whole repeats in both
    // directions.
    box.kind = 0;
    box.bitmap_width = box.bitmap_height = 32;
  } else if (width < 32) {
    box.kind = 1;
    // What a word has left after its whole repeats: 32 % 12 = 8 for a width of 12.
    box.row_shift = 32 % width;
    box.bitmap_width = 32;
  }
  // The fewest whole bytes that hold whole repeats: a width of 12 gives 12 / 4 = 3 bytes, which
  // are two repeats.
  box.bytes_per_repeat = box.repeat_width / std::gcd(box.repeat_width, 8);
  return box;
}

// Folders are found without regard to case, and names are not. Never 0, which any name fits.
uint16_t name_check(std::string_view name) {
  uint32_t hash = 0;
  // The modulus leaves room for the 1 added below within 16 bits. "A" gives 66, and "AB" gives 65
  // * 251 + 66 + 1 = 16382.
  for (char c : name) hash = (hash * 251 + static_cast<uint8_t>(c)) % 65521;
  return static_cast<uint16_t>(hash + 1);
}

// Serves both as the header to write and as the one that a file's header is held against. The
// description stays zero here; contents_of fills it in.
Header header_of(const form_key& key) {
  return {.pixels_per_level = key.pixels_per_level,
          .has_map = key.map_length > 0,
          .box = box_tile_of(key.cell),
          .cell = key.cell,
          .accurate = key.accurate,
          .multiplier = key.multiplier,
          .pixels = int32_t(key.cell.pixels()),
          .level_divisor = key.level_divisor,
          .levels = uint16_t(key.levels),
          .name_check = name_check(key.name + key.procedure),
          .map_length = uint16_t(key.map_length),
          .technique = uint16_t(key.technique),
          .color_index = uint8_t(key.color_index),
          .extra_grays = key.extra_grays,
          .dispersed = key.dispersed};
}

// ---------------------------------------------------------------- names

// A job's name as one element of a path.
std::string escaped(std::string_view name) {
  std::string element;
  for (char c : name) {
    // Slashes, dots and asterisks are replaced, so a name can neither add a level to the path nor
    // act as a wildcard in form_file_load. So is #, which keeps different names different. "50%"
    // becomes "50#25".
    bool plain = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
                 c == '-' || c == '_' || c == ' ';
    element += plain ? std::string(1, c) : format_text("#%02X", static_cast<uint8_t>(c));
  }
  return element;
}

bool is_redirected(const screen_names& names) {
  return !names.redirected_color.empty();
}

// A form needs a name for its folder. Beyond that only accurate screens, members of a type 5
// halftone, redirected screens and those of the tds technique qualify.
bool is_kept_on_disk(const form_key& key, const screen_names& names) {
  if (key.name.empty() && names.redirected_halftone.empty()) return false;
  // Customers name thousands of spot colours, and each would leave a file.
  if (key.technique == Technique::tds && key.color_index >= kFirstSpotOrder) return false;
  return key.accurate || !names.member.empty() || is_redirected(names) ||
         key.technique == Technique::tds;
}

// All but the number at its end.
std::string path_of(const form_key& key, const screen_names& names) {
  bool by_halftone = !names.redirected_halftone.empty();
  std::string folder = escaped(by_halftone ? names.redirected_halftone : key.name);
  const std::string& color = is_redirected(names) ? names.redirected_color : names.member;
  if (key.technique == Technique::tds) {
    folder += format_text("-%u", key.color_index == 4 ? 0 : key.color_index);
  } else if (!color.empty()) {
    folder += "/" + escaped(color);
  }
  const screen_cell& cell = key.cell;
  // Only the low byte of each number goes into the name: 300 is 0x12C and shows as 2C, just as 44
  // does. The comparison of whole cells in open_and_compare tells them apart.
  return "Screens/" + folder +
         format_text("/%02X%02X%02X%02X.", cell.cx & 255, cell.sy & 255, cell.cy & 255,
                     cell.sx & 255);
}

// ---------------------------------------------------------------- reading

enum class Fit { fits, other, damaged };

Fit open_and_compare(CacheFile& file, const std::string& name, const form_key& key, bool any_name) {
  std::array<uint8_t, kHeaderSize> bytes;
  // Not `damaged`, for which form_file_load would delete the file.
  if (!file.open(name)) return Fit::other;
  if (!file.read(bytes)) return Fit::damaged;
  Header header, wanted = header_of(key);
  FieldReader fields{bytes.data()};
  transfer(fields, header);
  if (header.magic != kMagic || header.version != kVersion) return Fit::damaged;
  bool named = any_name || header.name_check == 0 || header.name_check == wanted.name_check;
  // Only an accurate supercell is balanced.
  bool balanced_alike = key.multiplier == 1 || !header.accurate == !key.accurate;
  bool colored_alike = key.technique != Technique::tds || header.color_index == wanted.color_index;
  if (!named || !balanced_alike || !colored_alike || header.cell != key.cell ||
      header.multiplier != key.multiplier || header.dispersed != wanted.dispersed ||
      header.map_length != wanted.map_length) {
    return Fit::other;
  }
  // The map lengths agree by now, so a has_map that does not go with them is a header that
  // contradicts itself.
  return !header.has_map == !wanted.has_map ? Fit::fits : Fit::damaged;
}

template <typename Value>
bool read_values(CacheFile& file, Value* values, size_t count) {
  auto* bytes = reinterpret_cast<uint8_t*>(values);
  if (!file.read({bytes, count * sizeof(Value)})) return false;
  // Decodes in place. Each value is put together completely before it is stored over its own
  // bytes, so no second buffer is needed.
  FieldReader fields{bytes};
  for (size_t i = 0; i < count; ++i) fields(values[i]);
  return true;
}

bool has_each_pixel_once(const halftone_form& form) {
  std::vector<bool> seen(form.tile.words() * 32);
  for (size_t place = 0; place < form.pixels(); ++place) {
    // The box is tested first, because the result of bit_of is used as an index into `seen`.
    bool in_box = form.xs()[place] <= form.key.cell.width() + 1 &&
                  form.ys()[place] <= form.key.cell.height() + 1;
    if (!in_box || seen[form.bit_of(place)]) return false;
    seen[form.bit_of(place)] = true;
  }
  return true;
}

bool read_contents(CacheFile& file, halftone_form& form) {
  if (form.has_thresholds()) {
    std::span map(form.level_map.get(), size_t(form.key.map_length) + 1);
    // The map has to rise from 0 to the number of pixels, and neighbours may be equal: for 100
    // pixels 0, 30, 30, 100 passes, and 0, 40, 30, 100 does not.
    if (!read_values(file, map.data(), map.size()) || map.front() != 0 ||
        map.back() != form.pixels() || !std::ranges::is_sorted(map)) {
      return false;
    }
  }
  return read_values(file, form.xs(), 2 * form.pixels()) && has_each_pixel_once(form);
}

// ---------------------------------------------------------------- writing

std::vector<uint8_t> contents_of(const halftone_form& form, const screen_description& description) {
  FieldWriter fields;
  Header header = header_of(form.key);
  header.description = description;
  transfer(fields, header);
  for (int32_t i = 0; form.has_thresholds() && i <= form.key.map_length; ++i) {
    fields(form.level_map[size_t(i)]);
  }
  for (size_t i = 0; i < 2 * form.pixels(); ++i) fields(form.order[i]);
  return std::move(fields.bytes);
}

}  // namespace

int32_t box_tile_kind(const screen_cell& cell) {
  return box_tile_of(cell).kind;
}

form_ptr form_file_load(const form_key& key, const screen_names& names) {
  if (!is_kept_on_disk(key, names)) return nullptr;
  for (const std::string& name : cache_files_matching(path_of(key, names) + "*")) {
    CacheFile file;
    Fit fit = open_and_compare(file, name, key, !names.redirected_halftone.empty());
    if (fit == Fit::other) continue;
    if (fit == Fit::fits) {
      LowMemoryMode quiet(kNoVMerror);
      form_ptr form = halftone_form_create(key);
      // Lack of memory says nothing against the file, so it is kept.
      if (!form) return nullptr;
      form->file_name = name;
      if (read_contents(file, *form)) return form;
    }
    // Reached for a bad header and for contents that fail their checks. The search then goes on
    // with the next file.
    file.close();
    cache_file_delete(name);
  }
  return nullptr;
}

void form_file_store(halftone_form& form, const screen_description& description,
                     const screen_names& names) {
  if (!is_kept_on_disk(form.key, names) || is_redirected(names) || form.is_pattern()) return;
  std::string path = path_of(form.key, names);
  for (int number = 1; number <= kMostFiles; ++number) {
    std::string name = path + format_text("%03X", number);
    CacheFile file;
    // open_and_compare answers `other` for a file that does not open, so the separate open comes
    // first: it lets a free number end the search. A damaged file or one with the same key is
    // overwritten. When all 4095 numbers belong to other forms, nothing is stored.
    if (file.open(name) && open_and_compare(file, name, form.key, false) == Fit::other) continue;
    file.close();
    if (cache_file_write(name, contents_of(form, description))) form.file_name = name;
    return;
  }
}

}  // namespace rip
