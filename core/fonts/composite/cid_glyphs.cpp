// Glyph data and CID maps, in strings or in the font's file. Of a file the map is kept in memory,
// and a few blocks of the rest.
#include "core/fonts/composite/cid_glyphs.h"

#include "core/fonts/font_file.h"
#include "core/fonts/fonts.h"
#include "core/fonts/kept_records.h"
#include "core/fonts/string_sequence.h"
#include "core/interp/names.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Finds the charstring, subroutine or TrueType index that belongs to a CID. Unless the font has a
// directory or a simpler map, the lookups get a record from cid_data_select, which reuses a source
// already opened for the font or opens it, and then read offsets from a map and the bytes between
// them. A record reads from strings or, through a few cached blocks, from the font's file. A
// restore hook and cid_data_purge drop records, so a pointer to one should not be held beyond the
// lookup.
constexpr size_t kKeptFonts = 32;

// Where a CIDFontType 0 has its map in its data.
struct Layout {
  int32_t cids;
  int32_t fd_bytes;
  int32_t gd_bytes;
  int32_t map_offset;

  // A negative map offset passes here and is refused only where the map is used, since a font with
  // a GlyphDirectory has no need of it.
  bool read(const ps_object& font) {
    return font_integer(font, sys::CIDCount, 0, INT32_MAX, cids) &&
           font_integer(font, sys::FDBytes, 0, 4, fd_bytes) &&
           font_integer(font, sys::GDBytes, 1, 4, gd_bytes) &&
           font_integer(font, sys::CIDMapOffset, INT32_MIN, INT32_MAX, map_offset);
  }
  size_t entry_size() const { return static_cast<size_t>(fd_bytes + gd_bytes); }
  // One entry more than there are CIDs, because a charstring's end is the start in the next entry.
  // With 100 CIDs, 1 byte for the dictionary and 2 for the offset, the map has 303 bytes.
  uint64_t map_size() const { return entry_size() * (static_cast<uint64_t>(cids) + 1); }
};

// At most 16 blocks of 32768 bytes are held, and the one unused for longest is replaced first.
class DataInFile {
 public:
  bool open(const ps_object& font, int32_t length);
  uint64_t size() const { return size_; }
  bool read(uint64_t offset, size_t count, Fragment& fragment);

 private:
  static constexpr size_t kBlockSize = 32768;
  struct cid_data_block {
    uint64_t number = 0;
    uint64_t last_use = 0;  // 0: it is empty
    Fragment data;
  };
  const cid_data_block* block(uint64_t number);

  FontFile file_;
  uint64_t size_ = 0;
  uint64_t map_offset_ = 0;
  Fragment map_;
  cid_data_block blocks_[16];
  uint64_t uses_ = 0;
};

bool DataInFile::open(const ps_object& font, int32_t length) {
  Layout layout;
  if (!file_.take_from(font) || !file_.size(size_)) return false;
  if (length < 0 || size_ < static_cast<uint64_t>(length) || !layout.read(font)) {
    return invalid_font();
  }
  // From here on the size is the length that the font states, and reads beyond it fail even if the
  // file goes on.
  size_ = static_cast<uint64_t>(length);
  // Glyphs come from the directory then, so no map is loaded and map_ stays empty.
  if (dict_lookup(font, sys::GlyphDirectory)) return true;
  map_offset_ = static_cast<uint64_t>(layout.map_offset);
  if (layout.map_offset < 0 || map_offset_ + layout.map_size() > size_) return invalid_font();
  return file_.read(map_offset_, layout.map_size(), map_);
}

// The pointer is good until the next call, which may fill the same block with other data. The
// number must be that of a block that begins before size_.
const DataInFile::cid_data_block* DataInFile::block(uint64_t number) {
  cid_data_block* found = std::ranges::find_if(blocks_, [&](const cid_data_block& each) {
    return each.last_use != 0 && each.number == number;
  });
  if (found == std::end(blocks_)) {
    // Empty blocks have last_use 0, so they are taken before any block in use is given up.
    found = std::ranges::min_element(blocks_, {}, &cid_data_block::last_use);
    // Marked empty until the read has succeeded; otherwise a failed read would leave a block that
    // is found by its number but holds the wrong bytes.
    found->last_use = 0;
    found->number = number;
    const uint64_t start = number * kBlockSize;
    // The last block may be short: of 40000 bytes, block 1 has 7232.
    if (!file_.read(start, std::min<uint64_t>(kBlockSize, size_ - start), found->data)) {
      return nullptr;
    }
  }
  found->last_use = ++uses_;
  return found;
}

// Always a copy: a program goes on while its subroutines push its block out.
bool DataInFile::read(uint64_t offset, size_t count, Fragment& fragment) {
  if (offset + count > size_) return false;
  // Only a request that lies wholly in the map is answered from memory; one that crosses its edge
  // goes through the blocks.
  if (offset >= map_offset_ && offset + count <= map_offset_ + map_.bytes.size()) {
    return fragment.take_copy(map_.bytes.subspan(offset - map_offset_, count));
  }
  uint8_t* to = fragment.make_copy(count);
  for (const uint64_t end = offset + count; to && offset < end;) {
    const cid_data_block* from = block(offset / kBlockSize);
    if (!from) return false;
    // A request may span blocks: 100 bytes at offset 32700 are 68 from block 0 and 32 from block
    // 1.
    size_t part = std::min<uint64_t>(end - offset, kBlockSize - offset % kBlockSize);
    to = std::copy_n(&from->data.bytes[offset % kBlockSize], part, to);
    offset += part;
  }
  return to;
}

struct cid_data_record {
  cid_data_record(const ps_object& source, int32_t fid) : source(source), fid(fid) {}

  ps_object source;  // the strings, or the font's FontFile
  int32_t fid;
  int save_level = vm->save_level;  // the lowest since it was made: its source is no newer
  StringSequence strings;
  PoolPtr<DataInFile> file;
  cid_data_record* next = nullptr;

  uint64_t size() const { return file ? file->size() : strings.size(); }
  bool read(uint64_t offset, size_t count, Fragment& fragment) {
    // Some reads fail without raising anything, such as one past the end of the file's data.
    // Clearing the error first shows whether that happened, and then invalidfont is raised.
    pending_error = PsError::none;
    bool done = file ? file->read(offset, count, fragment) : strings.read(offset, count, fragment);
    return done || (pending_error == PsError::none && invalid_font());
  }
};
KeptRecords<cid_data_record> kept_data;

// `key` is GlyphData or CIDMap. Null after raising the error.
cid_data_record* cid_data_select(const ps_object& font, int key) {
  const ps_object data = font_value(font, key);
  const bool in_file = data.is(PsType::integer);
  const ps_object source = in_file ? font_value(font, sys::FontFile) : data;
  const int32_t fid = font_value(font, sys::FID).integer;
  // The source is compared as well as the font id, so that a font whose data was exchanged gets a
  // new record.
  cid_data_record* known = kept_data.find([&](const cid_data_record& each) {
    return each.fid == fid && each.source.bits == source.bits &&
           each.source.length == source.length;
  });
  if (known) return known;
  // Makes room first, so that with the new record there are no more than 32.
  kept_data.keep_only(kKeptFonts - 1);
  PoolPtr<cid_data_record> made = pool_new<cid_data_record>(mm_pool_temp, source, fid);
  if (!made) return nullptr;
  bool opened = in_file ? (made->file = pool_new<DataInFile>(mm_pool_temp)) &&
                              made->file->open(font, data.integer)
                        : made->strings.open(data, StringSequence::Padding::none);
  // A source that could not be opened is not kept, and the next lookup tries it again.
  return opened ? kept_data.add(std::move(made)) : nullptr;
}

bool forget_cid_data(int level) {
  kept_data.drop([level](cid_data_record& data) {
    // A source no newer than the level survives the restore. Any other is tested, and its level
    // lowered: a record made at level 6 that survives a restore to 4 counts as level 4 from then
    // on.
    if (data.save_level <= level) return false;
    data.save_level = level;
    return data.file ? mm_vm_is_newer(level / 2, data.source.file)
                     : data.strings.discarded_by_restore(level);
  });
  return true;
}

bool read_program(cid_data_record& data, uint32_t start, uint32_t end, Fragment& program) {
  // With the end before the start, the unsigned difference would wrap to a huge count.
  if (end < start || end > data.size()) return invalid_font();
  return data.read(start, end - start, program);
}

bool from_directory(const ps_object& directory, const Layout& layout, int32_t cid,
                    cid_charstring& glyph) {
  const ps_object* entry;
  if (directory.is(PsType::dict)) {
    // Cleared so that a CID missing from the dictionary, which only means no glyph, can be told
    // from a lookup that failed.
    pending_error = PsError::none;
    entry = dict_lookup_checked(directory, ps_integer(cid));
    if (!entry) return pending_error == PsError::none;
  } else if (directory.is_array() && cid < directory.length) {
    entry = &directory.array[cid];
  } else {
    return invalid_font();
  }
  if (entry->is(PsType::null)) return true;
  // Each string begins with the font dictionary's number in fd_bytes bytes, and the rest is the
  // charstring: with fd_bytes 1, a string of 20 bytes has a program of 19.
  if (!entry->is(PsType::string) || entry->length < layout.fd_bytes) return invalid_font();
  ByteReader bytes({entry->string, entry->length});
  glyph.found = true;
  glyph.font_dict = bytes.number(static_cast<size_t>(layout.fd_bytes));
  glyph.program.bytes = bytes.take(bytes.left());
  return true;
}

}  // namespace

// A charstring ends where that of the next CID begins.
bool cid0_glyph_source(const ps_object& font, int32_t cid, cid_charstring& glyph) {
  Layout layout;
  if (!layout.read(font)) return invalid_font();
  // A CID out of range is no error; found simply stays false.
  if (cid < 0 || cid >= layout.cids) return true;
  if (const ps_object* directory = dict_lookup(font, sys::GlyphDirectory)) {
    return from_directory(*directory, layout, cid, glyph);
  }
  cid_data_record* data = cid_data_select(font, sys::GlyphData);
  if (!data) return false;
  const auto map = static_cast<uint64_t>(layout.map_offset);
  // Repeated here because strings, unlike a file, are opened without a look at the map.
  if (layout.map_offset < 0 || map + layout.map_size() > data->size()) return invalid_font();
  const size_t size = layout.entry_size();
  // Reads the CID's entry and the next in one go. With the map at 100 and entries of 3 bytes, CID
  // 5 takes 6 bytes from 115.
  if (!data->read(map + size * static_cast<uint64_t>(cid), 2 * size, glyph.program)) return false;
  ByteReader entries(glyph.program.bytes);
  const auto fd_bytes = static_cast<size_t>(layout.fd_bytes);
  glyph.font_dict = entries.number(fd_bytes);
  const uint32_t start = entries.number(size - fd_bytes);
  entries.skip(fd_bytes);
  const uint32_t end = entries.number(size - fd_bytes);
  glyph.found = end != start;
  // The program takes the place of the map entries in the same fragment, which is why the offsets
  // were copied out before.
  return !glyph.found || read_program(*data, start, end, glyph.program);
}

bool cid_subr_fetch(const ps_object& font, const ps_object& private_dict, int32_t number,
                    Fragment& program) {
  int32_t map, bytes, count;
  // The order matters: number is compared with count only once count has been read.
  if (!font_integer(private_dict, sys::SubrMapOffset, 0, INT32_MAX, map) ||
      !font_integer(private_dict, sys::SDBytes, 1, 4, bytes) ||
      !font_integer(private_dict, sys::SubrCount, 0, INT32_MAX, count) || number < 0 ||
      number >= count) {
    return invalid_font();
  }
  const auto width = static_cast<size_t>(bytes);
  cid_data_record* data = cid_data_select(font, sys::GlyphData);
  if (!data ||
      !data->read(static_cast<uint64_t>(map + int64_t{number} * bytes), 2 * width, program)) {
    return false;
  }
  ByteReader offsets(program.bytes);
  const uint32_t start = offsets.number(width), end = offsets.number(width);
  return read_program(*data, start, end, program);
}

bool cid2_glyph_source(const ps_object& font, int32_t cid, int32_t& glyph) {
  int32_t cids, bytes;
  if (!font_integer(font, sys::CIDCount, 0, INT32_MAX, cids)) return invalid_font();
  glyph = -1;
  if (cid < 0 || cid >= cids) return true;
  const ps_object map = font_value(font, sys::CIDMap);
  int64_t index;
  if (map.is(PsType::integer)) {
    // An integer map shifts all CIDs by the same amount: with 5, CID 10 is glyph 15. The sum is
    // made in 64 bits so that it can't overflow.
    index = int64_t{map.integer} + cid;
  } else if (map.is(PsType::dict)) {
    const ps_object* entry = font_entry(map, ps_integer(cid));
    if (!entry) return true;
    // An entry that is no integer becomes -1 and fails the range check below, whereas a missing
    // entry has already returned as no glyph.
    index = entry->is(PsType::integer) ? entry->integer : -1;
  } else {
    if (!font_integer(font, sys::GDBytes, 1, 4, bytes)) return invalid_font();
    const auto width = static_cast<size_t>(bytes);
    cid_data_record* data = cid_data_select(font, sys::CIDMap);
    Fragment entry;
    if (!data || !data->read(width * static_cast<uint64_t>(cid), width, entry)) return false;
    index = ByteReader(entry.bytes).number(width);
  }
  // Stored before the check, so the value only counts when the answer is true.
  glyph = static_cast<int32_t>(index);
  return (index >= 0 && index <= UINT16_MAX) || invalid_font();
}

bool cid_data_purge(size_t kept) {
  return kept_data.keep_only(kept);
}

void cid_data_init() {
  kept_data.forget();
  register_restore_hook(forget_cid_data);
}

}  // namespace rip
