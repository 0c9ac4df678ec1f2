// Files of small entries that are found by a 16-bit key: where fonts of FontType 5 and 111 keep
// their charstrings.
//
// High bytes come first. "RIPF", 0, the version 2, the number of entries (2 bytes); from byte 104
// on the keys in ascending order (2 bytes each), then the offsets of their entries (4 bytes each,
// counted from the "R"). An entry is its length (2 bytes) and that many bytes.
#pragma once

#include "core/fonts/font_file.h"

namespace rip {

inline bool keeps_programs_in_file(int font_type) {
  return font_type == 5 || font_type == 111;
}

struct IndexedFile;

// The file that the font's FontFile and FontOffset name. It stays until another is selected, for as
// long as the character cache is locked. Null after raising the error.
[[nodiscard]] IndexedFile* indexed_file_select(const ps_object& font);
// A copy of the entry. False when there is none, and after the device's error.
[[nodiscard]] bool romfile_read_entry(IndexedFile& file, int64_t key, Fragment& entry);

bool indexed_files_purge(size_t kept);
void indexed_cache_init();

}  // namespace rip
