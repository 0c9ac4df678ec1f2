// The files last used are kept in memory: whole, or their keys and a window on their entries.
#include "core/fonts/type1/indexed_file.h"

#include <algorithm>

#include "core/fonts/fonts.h"
#include "core/fonts/kept_records.h"
#include "core/interp/errors.h"
#include "core/interp/vm.h"

namespace rip {

// Looks up numbered entries in font files and keeps recently used files in memory. Selecting a
// font finds its file among the kept ones or loads it: the header is checked, then the table of
// keys and offsets is read in full. Entries are read through one movable window per file, so a
// span into a window holds only until the next read, and callers get a copy.
struct IndexedFile {
  explicit IndexedFile(FontFile file) : file(std::move(file)) {}

  FontFile file;
  uint64_t size = 0;
  size_t entries = 0;
  Fragment table;  // keys, then offsets
  uint64_t window_start = 0;
  Fragment window;
  IndexedFile* next = nullptr;
};

namespace {

constexpr size_t kHeaderSize = 104;
constexpr size_t kCacheSize = 262144;  // for all files, and so for the largest window

KeptRecords<IndexedFile> files;

// Near the end of the file the window ends with it.
bool bring_into_window(IndexedFile& indexed, uint64_t offset, size_t count, ByteSpan& bytes) {
  if (offset + count > indexed.size) return false;
  if (offset < indexed.window_start ||
      offset + count > indexed.window_start + indexed.window.bytes.size()) {
    size_t size = std::min<uint64_t>(indexed.size, kCacheSize);
    // The window is kept as full as possible: in a file of 300000 bytes, offset 290000 gives a
    // window that starts at 300000 - 262144 = 37856.
    indexed.window_start = std::min(offset, indexed.size - size);
    if (!indexed.file.read(indexed.window_start, size, indexed.window)) return false;
  }
  bytes = indexed.window.bytes.subspan(offset - indexed.window_start, count);
  return true;
}

bool load(IndexedFile& indexed) {
  constexpr std::string_view kMagic("RIPF\0\2", 6);
  if (!indexed.file.size(indexed.size)) return false;
  if (indexed.size < kHeaderSize) return invalid_font();
  ByteSpan header;
  if (!bring_into_window(indexed, 0, kHeaderSize, header)) return false;
  indexed.entries = ByteReader(header, kMagic.size()).u16();
  // Each entry takes 6 bytes of the table, 2 for its key and 4 for its offset.
  if (!as_text(header).starts_with(kMagic) || kHeaderSize + 6 * indexed.entries > indexed.size) {
    return invalid_font();
  }
  return indexed.file.read(kHeaderSize, 6 * indexed.entries, indexed.table);
}

// Keys are mostly dense from 0.
bool find_key(const IndexedFile& indexed, uint32_t key, size_t& place) {
  auto key_at = [&](size_t i) { return big_endian_number(&indexed.table.bytes[2 * i], 2); };
  place = key;
  // With no gaps below it, a key is its own index. Otherwise the binary search finds it, which
  // needs the keys in ascending order.
  if (place < indexed.entries && key_at(place) == key) return true;
  place = 0;
  for (size_t end = indexed.entries; place < end;) {
    size_t middle = (place + end) / 2;
    if (key_at(middle) < key) {
      place = middle + 1;
    } else {
      end = middle;
    }
  }
  return place < indexed.entries && key_at(place) == key;
}

// A later job may find another file under the same name.
bool forget_at_end_of_job(int level) {
  if (level <= kServerLevel) files.keep_only(0);
  return true;
}

}  // namespace

IndexedFile* indexed_file_select(const ps_object& font) {
  FontFile wanted;
  if (!wanted.take_from(font)) return nullptr;
  IndexedFile* known = files.find([&](const IndexedFile& each) { return each.file == wanted; });
  if (known) return known;
  PoolPtr<IndexedFile> indexed = pool_new<IndexedFile>(mm_pool_temp, wanted);
  if (!indexed || !load(*indexed)) return nullptr;
  size_t total = indexed->window.bytes.size();
  // The sum starts with the new window and also counts the windows that are dropped, so once it
  // has passed the limit, each further file asked about goes too.
  files.drop(
      [&](const IndexedFile& each) { return (total += each.window.bytes.size()) > kCacheSize; });
  return files.add(std::move(indexed));
}

bool romfile_read_entry(IndexedFile& indexed, int64_t key, Fragment& entry) {
  size_t place;
  if (key < 0 || key > UINT16_MAX || !find_key(indexed, static_cast<uint32_t>(key), place)) {
    return false;
  }
  uint64_t offset = ByteReader(indexed.table.bytes, 2 * indexed.entries + 4 * place).u32();
  ByteSpan bytes;
  // The first call gets the two length bytes, the second the length and the data together; it may
  // move the window, so `bytes` is set anew.
  if (!bring_into_window(indexed, offset, 2, bytes) ||
      !bring_into_window(indexed, offset, 2u + ByteReader(bytes).u16(), bytes)) {
    return false;
  }
  return entry.take_copy(bytes.subspan(2));
}

bool indexed_files_purge(size_t kept) {
  return files.keep_only(kept);
}

void indexed_cache_init() {
  files.forget();
  register_restore_hook(forget_at_end_of_job);
}

}  // namespace rip
