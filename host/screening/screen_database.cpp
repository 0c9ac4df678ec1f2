// Tile files and control files.
#include "host/screening/screen_database.h"

#include <charconv>
#include <map>
#include <set>

#include "core/devices/os_device.h"
#include "core/halftone/cache_file.h"
#include "core/pagedev/buffers/device_file.h"
#include "core/pagedev/runs/accelerator.h"
#include "core/pagedev/runs/screen_control.h"
#include "core/pagedev/runs/screen_exchange.h"
#include "framework/format.h"

namespace rip {
namespace {

using Entry = ScreenDatabase::Entry;
using Table = ScreenDatabase::Table;

// Six wildcards match the six digits that tile_name prints, which is also why 999999 is the last
// generation.
const std::string kGenerations = "SCRDB/G-??????";
constexpr DeviceError kFine = DeviceError::none;
// Sizes that follow from the field lists below, at 4 bytes a number: 11 fields make 44 bytes for
// each of 256 entries, 11264 in all; a tile's header has 16 numbers and 256 characters, 64 + 256 =
// 320. A change to either list must change them too.
constexpr size_t kControlBytes = 256 * 44, kTileHeaderBytes = 320;
constexpr int32_t kTileMarker = 1000, kLastGeneration = 999999;

// The data folder.
device_entry* files() {
  return device_list;
}

DeviceError delete_file(const std::string& name) {
  const bool deleted = files()->type->delete_file(files(), name.c_str()) >= 0;
  return deleted ? kFine : files()->type->last_error(files());
}

// A wait for disk space would let the output delete pages, and with them the tiles that are counted
// here. These files are small.
DeviceError write_file(const std::string& name, std::span<const uint8_t> bytes) {
  const WritesWithoutWaiting at_once;
  return write_whole_file(files(), name, bytes);
}

// ---------------------------------------------------------------- control files

std::string control_name(int32_t generation, std::string_view name) {
  return screen_control_path({generation, std::string(name)});
}

bool is_generation(int32_t number) {
  return number >= 0 && number <= kLastGeneration;
}

// Reading and writing both go through this one list, so its order is the layout of a control file.
// Moving a field makes existing files unreadable.
template <typename Fields, typename Entries>
void table_fields(Fields& fields, Entries& table) {
  for (auto& e : table) {
    fields(e.frequency, e.angle, e.id, e.cell[0], e.cell[1], e.cell[2], e.cell[3], e.bits,
           e.phase[0], e.phase[1], e.flags);
  }
}

DeviceError read_control(const std::string& path, Table& table) {
  DeviceFile file;
  std::vector<uint8_t> bytes(kControlBytes);
  DeviceError error = file.open(files(), path, kOpenRead);
  if (error == kFine) error = file.read(0, bytes);
  // The fields are filled in even when the read failed, so a caller must look at the error before
  // it uses the table.
  FieldReader fields{bytes.data()};
  table_fields(fields, table);
  return error;
}

// ---------------------------------------------------------------- tile files

std::string tile_name(int32_t generation, const Entry& entry, size_t index) {
  // Generation 7, 4 bits, id 0x1A2B and index 3 give SCRDB/G-000007/SCR-4/00001A2B.003. The index
  // is hexadecimal as well: 255 becomes 0FF.
  return FwFormat(FormatMode::plain, "SCRDB/G-%06d/SCR-%d/%08X.%03X", generation, entry.bits,
                  uint32_t(entry.id), int32_t(index));
}

// The front of a tile file, followed by chunks of equal length. The reference count says how many
// pages use the tile; it starts at 1 for the page that causes the file to be written.
struct TileHeader {
  ScreenParameters screen;
  std::array<char, 256> spot_name = {};
  int32_t marker = kTileMarker;
  uint32_t check = 0;
  int32_t chunk_bytes = 0, references = 1;

  template <typename Fields>
  void fields(Fields& each) {
    ScreenParameters& s = screen;
    each(s.frequency, s.angle, s.index);
    for (char& c : spot_name) each(c);
    each(s.is_default, s.id, s.cell[0], s.cell[1], s.cell[2], s.cell[3], s.bits, s.phase[0],
         s.phase[1], marker, check, chunk_bytes, references);
  }

  // Covers the bits, the references and the cell, but not the bitmap. The unsigned sum may wrap.
  // With 1 bit, 1 reference and the cell 1, 0, 0, 1 it is 2 + 1000003 + 7 = 1000012.
  uint32_t check_word() const {
    constexpr uint32_t kWeights[] = {1000003, 10007, 101, 7};
    uint32_t sum = uint32_t(screen.bits) + uint32_t(references);
    for (size_t i = 0; i < 4; ++i) sum += kWeights[i] * uint32_t(screen.cell[i]);
    return sum;
  }

  std::vector<uint8_t> bytes() {
    // Worked out anew at each writing, since a changed reference count changes it; with a stale
    // word open_tile would reject the file.
    check = check_word();
    FieldWriter writer;
    fields(writer);
    return writer.bytes;
  }
};

// undefinedfilename for a file that is missing or is not that of the entry, ioerror for one that
// is cut short or too long.
DeviceError open_tile(DeviceFile& file, int32_t generation, const Entry& entry, size_t index,
                      int32_t flags, TileHeader& header) {
  uint8_t bytes[kTileHeaderBytes];
  int64_t size = 0;
  DeviceError error = file.open(files(), tile_name(generation, entry, index), flags);
  if (error == kFine) error = file.size(size);
  if (error == kFine) error = file.read(0, bytes);
  if (error != kFine) return error;
  FieldReader reader{bytes};
  header.fields(reader);
  // The id and the index are compared with the entry as well, so an intact header of some other
  // screen does not pass.
  if (header.marker != kTileMarker || header.check != header.check_word() ||
      header.screen.id != entry.id || header.screen.index != int32_t(index)) {
    return DeviceError::undefinedfilename;
  }
  // Eight chunks of 1000 bytes make 320 + 8000 = 8320. The product is formed in 64 bits, so a
  // large chunk length from the file cannot overflow it.
  const int64_t whole = kTileHeaderBytes + int64_t{header.chunk_bytes} * chunk_count(entry.bits);
  return size == whole ? kFine : DeviceError::ioerror;
}

// A count that a power cut has left too low would take the tile from a page that needs it.
DeviceError count_reference(DeviceFile& file, TileHeader& header, int32_t more) {
  const WritesWithoutWaiting at_once;
  header.references = int32_t(uint32_t(header.references) + uint32_t(more));
  DeviceError error = file.write(0, header.bytes());
  // Only a raised count is forced to the disk. If a lowered one is lost, the count stays too high,
  // which at worst keeps a tile longer than needed.
  if (error == kFine && more > 0) error = file.sync();
  return error == kFine ? file.close() : error;
}

// One that is missing or damaged is passed over.
DeviceError release_tile(int32_t generation, const Entry& entry, size_t index) {
  DeviceFile file;
  TileHeader header;
  if (open_tile(file, generation, entry, index, kOpenBoth, header) != kFine) return kFine;
  // The last user takes the file with it; otherwise the count goes down by one.
  return header.references > 1 ? count_reference(file, header, -1)
                               : delete_file(tile_name(generation, entry, index));
}

// How often the control files list each tile. A run that was killed may have counted otherwise.
class TileUsers {
 public:
  void add(const std::string& control, int32_t generation) {
    Table table;
    // What an unreadable control file lists is unknown, so correct() leaves the tiles of its whole
    // generation alone.
    if (read_control(control, table) != kFine) return void(unsure_.insert(generation));
    for (size_t index = 0; index < table.size(); ++index) {
      if (!(table[index].flags & Entry::kOnPage)) continue;
      // The file name is the key, so pages of one generation that share a tile add up in one
      // count.
      User& user = users_[tile_name(generation, table[index], index)];
      user = {table[index], index, user.count + 1};
    }
  }

  void correct(const std::string& tile, int32_t generation) const {
    if (unsure_.contains(generation)) return;
    const auto user = users_.find(tile);
    // A tile that no control file of its generation lists has no page left.
    if (user == users_.end()) return void(delete_file(tile));
    const auto& [entry, index, count] = user->second;
    DeviceFile file;
    TileHeader header;
    if (open_tile(file, generation, entry, index, kOpenBoth, header) == kFine &&
        header.references != count) {
      // The difference is passed on: a file that says 5 where 3 control files list it gets -2.
      count_reference(file, header, count - header.references);
    }
  }

 private:
  struct User {
    Entry entry = {};
    size_t index = 0;
    int32_t count = 0;
  };
  std::map<std::string, User> users_;
  std::set<int32_t> unsure_;
};

// ---------------------------------------------------------------- to the accelerator

bool set_all(device_entry* device, std::initializer_list<device_param> params) {
  // Stops at the first parameter that the device does not accept; those before it stay set.
  return std::ranges::all_of(params, [&](const device_param& param) {
    return device->type->set_param(device, &param) == ParamResult::accepted;
  });
}

bool get_integer(device_entry* device, std::string_view name, int32_t& value) {
  device_param param = integer_param(name, 0);
  const bool got = device->type->get_param(device, &param) == ParamResult::accepted;
  value = param.value.integer;
  return got && param.value_type == ParamType::integer;
}

DeviceError upload_chunks(ScreenExchange& exchange, int32_t generation, const Entry& entry,
                          size_t index) {
  DeviceFile file;
  TileHeader header;
  DeviceError error = open_tile(file, generation, entry, index, kOpenRead, header);
  // The length comes from the header, so the buffer is made once the header has been checked, and
  // stays empty if the tile could not be opened.
  std::vector<uint8_t> chunk(error == kFine ? size_t(header.chunk_bytes) : 0);
  for (int64_t i = 0; error == kFine && i < chunk_count(entry.bits); ++i) {
    error = file.read(int64_t{kTileHeaderBytes} + i * header.chunk_bytes, chunk);
    if (error == kFine && !exchange.write(chunk)) error = exchange.error();
  }
  return error;
}

// Whether it is the default counts for a raster, which names no screens.
DeviceError upload_screen(device_entry* board, int32_t generation, const Entry& e, size_t index) {
  // These must be in place before the exchange is opened, because the board decides from them
  // whether it wants the tile. The default flag and the colorant are unpacked from the entry's
  // flags.
  if (!set_all(
          board,
          {real_param("ScreenFrequency", e.frequency), real_param("ScreenAngle", e.angle),
           integer_param("ScreenIndex", int32_t(index)), string_param("ScreenSpotName", "<Dummy>"),
           boolean_param("ScreenDefault", e.flags & Entry::kDefault),
           integer_param("ScreenId", e.id), integer_param("ScreenR1", e.cell[0]),
           integer_param("ScreenR2", e.cell[1]), integer_param("ScreenR3", e.cell[2]),
           integer_param("ScreenR4", e.cell[3]), integer_param("ScreenPhaseX", e.phase[0]),
           integer_param("ScreenPhaseY", e.phase[1]), integer_param("RleBits", e.bits),
           integer_param("ScreenColorant", int32_t(e.flags >> Entry::kChannelShift))})) {
    return DeviceError::ioerror;
  }
  ScreenExchange exchange(board, int32_t(index));
  bool wanted = false;
  if (!exchange.open(wanted)) return exchange.error();
  // A screen that the board does not want is no error: no chunks are sent, and the exchange is
  // closed as usual.
  const DeviceError error = wanted ? upload_chunks(exchange, generation, e, index) : kFine;
  // An error from the chunks comes first, and close() is not called then. Otherwise its failure
  // decides the result.
  return error != kFine || exchange.close() ? error : exchange.error();
}

// -1 for a name that has none.
int32_t generation_in(std::string_view path) {
  constexpr size_t kFirst = std::string_view("SCRDB/G-").size(), kEnd = kFirst + 6;
  uint32_t number = 0;
  const bool read =
      path.size() >= kEnd &&
      std::from_chars(&path[kFirst], path.data() + kEnd, number).ptr == path.data() + kEnd;
  return read ? int32_t(number) : -1;
}

}  // namespace

// No control file will ever give back what it has been counted for.
void ScreenDatabase::free_entry(size_t index) {
  Entry& entry = table_[index];
  if (entry.flags & Entry::kCounted) release_tile(counted_generation_, entry, index);
  // Clears the flags and the id, so the next set-up sees a new screen, but keeps frequency and
  // angle.
  entry = {.frequency = entry.frequency, .angle = entry.angle};
}

void ScreenDatabase::empty_table() {
  // Goes first because a tile that is still arriving has no file yet, and its entry has to be
  // dropped without releasing one.
  end_download();
  for (size_t index = 0; index < table_.size(); ++index) free_entry(index);
}

DeviceError ScreenDatabase::screen_db_scan(int32_t generation, int32_t& next) {
  if (generation > kLastGeneration) return DeviceError::limitcheck;
  // Gives back what the current table has counted before the files are compared with the control
  // files, so the counts found on disk should already agree.
  empty_table();
  std::vector<std::string> controls, tiles;
  DeviceError error = list_device_files(files(), kGenerations + "/CONTROL/*", controls);
  if (error == kFine) error = list_device_files(files(), kGenerations + "/SCR-*/*.*", tiles);
  if (error != kFine) return error;
  // A run that was killed may have left files that it had not finished, and tiles without a page.
  std::set<int32_t> kept;
  TileUsers users;
  for (const std::string& name : controls) {
    const int32_t made_in = generation_in(name);
    // One of this run may be that of the page that is being painted.
    if (name.ends_with('~') || (is_provisional_control(name) && made_in != counted_generation_) ||
        (generation >= 0 && made_in >= generation)) {
      delete_file(name);
    } else {
      kept.insert(made_in);
      users.add(name, made_in);
    }
  }
  for (const std::string& name : tiles) {
    const int32_t made_in = generation_in(name);
    if (name.ends_with('~') || !kept.contains(made_in)) {
      delete_file(name);
    } else {
      users.correct(name, made_in);
    }
  }
  // The last can be shared: no control file takes the name of another, and tiles are counted.
  next = std::clamp(kept.empty() ? 1 : *kept.rbegin() + 1, 1, kLastGeneration);
  return kFine;
}

DeviceError ScreenDatabase::screen_db_setup(int32_t generation, int32_t index,
                                            const ScreenParameters& screen, bool& wanted) {
  // A set-up request ends a download that was not completed, before the table entry can be used
  // again.
  end_download();
  if (index >= std::ssize(table_)) return DeviceError::unregistered;
  if (!is_generation(generation)) return DeviceError::limitcheck;
  Entry& entry = table_[size_t(index)];
  wanted = false;
  counted_generation_ = generation;
  // The id and the bits decide whether the entry still describes this screen. If not, its old tile
  // is released before the entry is overwritten.
  if (!(entry.flags & Entry::kValid) || entry.id != screen.id || entry.bits != screen.bits) {
    free_entry(size_t(index));
    entry = {screen.frequency, screen.angle,
             screen.id,        {screen.cell[0], screen.cell[1], screen.cell[2], screen.cell[3]},
             screen.bits,      {screen.phase[0], screen.phase[1]},
             Entry::kValid};
  }
  // The mask keeps the flags below kDefault, and the default and the colorant are set afresh,
  // since the same screen may come back in another role. A negative colorant counts as 0.
  entry.flags = (entry.flags & (Entry::kDefault - 1)) | Entry::kOnPage |
                (screen.is_default > 0 ? uint32_t{Entry::kDefault} : 0) |
                uint32_t(std::max(screen.colorant, 0)) << Entry::kChannelShift;
  // This page has counted the tile already; a second reference would not be given back, as its
  // control file lists the entry once.
  if (entry.flags & Entry::kCounted) return kFine;
  DeviceFile file;
  TileHeader header;
  // The tile is on disk from an earlier page: its count rises by one, for instance from 1 to 2,
  // and nothing needs to be downloaded.
  if (open_tile(file, generation, entry, size_t(index), kOpenBoth, header) == kFine) {
    const DeviceError error = count_reference(file, header, 1);
    // Without flags the entry is invalid, so it is neither listed as on the page nor released
    // later for a reference that was not recorded.
    entry.flags = error == kFine ? entry.flags | Entry::kCounted : 0;
    return error;
  }
  wanted = true;
  // Points into the table until the last chunk has been stored or end_download() has dropped the
  // entry.
  downloading_ = &entry;
  screen_ = screen;
  screen_.index = index;
  tile_name_ = tile_name(generation, entry, size_t(index));
  return kFine;
}

DeviceError ScreenDatabase::screen_db_write_chunk(std::span<const uint8_t> chunk) {
  // Chunks must be of equal length, because the header stores one length for them: the third chunk
  // of 1000 bytes finds 2000 bytes held. The first passes with 0 on both sides.
  if (!downloading_ || !TileChunk::of(chunk) ||
      chunks_.size() != chunk.size() * size_t(chunk_count_)) {
    return DeviceError::ioerror;
  }
  chunks_.insert(chunks_.end(), chunk.begin(), chunk.end());
  // Chunks are gathered in memory until the last has come, so a tile that is broken off leaves no
  // file behind.
  if (++chunk_count_ < chunk_count(downloading_->bits)) return kFine;
  TileHeader header = {.screen = screen_, .chunk_bytes = int32_t(chunk.size())};
  // At most 255 characters are copied into an array of zeros, so the name stays terminated.
  screen_.spot_name.copy(header.spot_name.data(), header.spot_name.size() - 1);
  const std::vector<uint8_t> front = header.bytes();
  chunks_.insert(chunks_.begin(), front.begin(), front.end());
  const DeviceError error = write_file(tile_name_, chunks_);
  if (error == kFine)
    std::exchange(downloading_, nullptr)->flags |= Entry::kCounted | uint32_t(chunk_count_);
  end_download();
  return error;
}

void ScreenDatabase::end_download() {
  // An entry without a complete tile is wiped, so that the next set-up asks for the tile again.
  if (downloading_) *std::exchange(downloading_, nullptr) = {};
  chunks_ = {};
  chunk_count_ = 0;
}

DeviceError ScreenDatabase::screen_db_write_control(int32_t generation, std::string_view name) {
  end_download();
  if (!is_generation(generation)) return DeviceError::limitcheck;
  FieldWriter fields;
  table_fields(fields, table_);
  const DeviceError error = write_file(control_name(generation, name), fields.bytes);
  if (error != kFine) return error;
  // The next page counts its screens again.
  for (Entry& entry : table_) entry.flags &= ~(Entry::kOnPage | Entry::kCounted);
  return kFine;
}

// The control file goes first: whatever happens then, no tile is counted down twice.
DeviceError ScreenDatabase::screen_db_delete_control(int32_t generation, std::string_view name) {
  if (!is_generation(generation)) return DeviceError::limitcheck;
  Table table;
  DeviceError error = read_control(control_name(generation, name), table);
  if (error == kFine) error = delete_file(control_name(generation, name));
  for (size_t index = 0; error == kFine && index < table.size(); ++index) {
    // Entries that were not on the page hold no reference. An error ends the loop; counts left too
    // high by that are put right by the next scan.
    if (table[index].flags & Entry::kOnPage) error = release_tile(generation, table[index], index);
  }
  return error;
}

DeviceError ScreenDatabase::screen_db_clear_accelerator(int32_t bits) {
  device_entry* board = screening_device(Screening::early);
  // With 0 bits the depth is left alone; otherwise it is set before the delete request, which goes
  // to the board as a file name.
  if (!board || (bits && !set_all(board, {integer_param("RleBits", bits)})))
    return DeviceError::ioerror;
  return board->type->delete_file(board, "screendel.all") < 0 ? board->type->last_error(board)
                                                              : kFine;
}

DeviceError ScreenDatabase::screen_db_upload(int32_t generation, std::string_view name) {
  device_entry* board = screening_device(Screening::early);
  int32_t held_generation = 0, held_bits = 0, bits = 0;
  // What the board holds has to be read before its generation is set, as the old number is needed
  // below to tell whether its screens can stay.
  if (!board || !get_integer(board, "Generation", held_generation) ||
      !get_integer(board, "RleBits", held_bits) ||
      !set_all(board, {integer_param("Generation", generation)})) {
    return DeviceError::ioerror;
  }
  if (!is_generation(generation)) return DeviceError::limitcheck;
  Table table;
  DeviceError error = read_control(control_name(generation, name), table);
  for (const Entry& entry : table) {
    if (error != kFine || !(entry.flags & Entry::kOnPage)) continue;
    // The screens of a page must share one bit depth. The first one on the page sets it, and a
    // later one that differs is refused.
    if (bits && bits != entry.bits) error = DeviceError::limitcheck;
    bits = entry.bits;
  }
  if (error != kFine) return error;
  auto upload_all = [&] {
    DeviceError result = kFine;
    for (size_t index = 0; result == kFine && index < table.size(); ++index) {
      if (table[index].flags & Entry::kOnPage)
        result = upload_screen(board, generation, table[index], index);
    }
    return result;
  };
  // A board that has no room beside what it holds may have it alone.
  if (held_generation == generation && held_bits == bits) {
    if ((error = upload_all()) != DeviceError::limitcheck) return error;
  }
  // The board is emptied and set to the page's depth, then the whole page is sent, including
  // screens that the first attempt had already delivered. A limitcheck now is final.
  error = screen_db_clear_accelerator(bits);
  return error == kFine ? upload_all() : error;
}

}  // namespace rip
