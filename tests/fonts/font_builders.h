// Small font files, put together byte by byte.
#pragma once

#include <map>
#include <string>
#include <vector>

namespace rip {

// Each number in so many bytes, the highest first.
inline std::string numbers(int width, std::initializer_list<int64_t> values) {
  std::string bytes;
  for (int64_t value : values) {
    // The shift is arithmetic and the cast keeps the low eight bits, so negative values come out
    // in two's complement and bits above the width are dropped: width 2 turns -2 into FF FE.
    for (int i = width; i-- > 0;) bytes += static_cast<char>(value >> 8 * i);
  }
  return bytes;
}
// Signed, so that a size can stand in the braced lists of int64_t, where a size_t would be a
// narrowing error.
inline int64_t size_of(const auto& container) {
  return static_cast<int64_t>(container.size());
}

// ---------------------------------------------------------------- TrueType

// One contour of points on the curve. Its bearing is to be 0.
inline std::string simple_glyph(const std::vector<std::pair<int, int>>& points,
                                const std::string& instructions = "") {
  std::string xs, ys;
  std::pair<int, int> at;
  for (auto point : points) {
    xs += numbers(2, {point.first - at.first});
    ys += numbers(2, {point.second - at.second});
    at = point;
  }
  // The header words are one contour, a fixed box, the index of the last point and the instruction
  // length. Flag 1 marks a point on the curve and leaves the bits for short and repeated
  // coordinates clear, so each coordinate has to be a two-byte difference from the point before.
  return numbers(2, {1, 0, 0, 100, 100, size_of(points) - 1, size_of(instructions)}) +
         instructions + std::string(points.size(), 1) + xs + ys;
}

// A component is its flags, its glyph, its two arguments as words and its scale, if any.
inline std::string composite_glyph(std::initializer_list<int64_t> words) {
  // A contour count of -1 is what marks a glyph as composite.
  return numbers(2, {-1, 0, 0, 100, 100}) + numbers(2, words);
}

// An em has 1000 units, and each glyph advances by 500.
struct SfntBuilder {
  // Glyph 0 is there from the start without an outline, so the first glyph added gets index 1.
  std::vector<std::string> glyphs = {""};
  std::map<std::string, std::string> tables = {};  // further ones, or others; empty: none

  std::string file() const {
    // The map keeps the tags in ascending order, as the table directory needs them.
    std::map<std::string, std::string> all = {
        {"head", numbers(4, {0x10000, 0x10000, 0, 0x5F0F3CF5}) + numbers(2, {0, 1000}) +
                     std::string(16, 0) + numbers(2, {-2000, -2000, 2000, 2000, 0, 0, 2, 1, 0})},
        {"hhea",
         numbers(4, {0x10000}) + numbers(2, {800, -200}) + std::string(26, 0) + numbers(2, {1})},
        {"maxp", numbers(4, {0x10000}) +
                     numbers(2, {size_of(glyphs), 20, 4, 40, 8, 2, 4, 4, 4, 2, 16, 200, 4, 4})},
        {"hmtx", numbers(2, {500}) + std::string(2 * glyphs.size(), 0)},
        {"loca", numbers(4, {0})}};
    // Behind the leading 0, loca gets the end of each glyph: lengths 0 and 10 give 0, 0, 10. The
    // offsets take four bytes because head declares the long format.
    for (const std::string& glyph : glyphs)
      all["loca"] += numbers(4, {size_of(all["glyf"] += glyph)});
    // This comes before the erasing, so that an empty string takes out a default table, and before
    // the directory, whose count and offsets rest on the final set.
    for (const auto& [tag, table] : tables) all[tag] = table;
    std::erase_if(all, [](const auto& entry) { return entry.second.empty(); });
    std::string directory = numbers(4, {0x10000}) + numbers(2, {size_of(all), 0, 0, 0}), data;
    for (const auto& [tag, table] : all) {
      // Offsets count from the start of the file: with six tables the first lies at 12 + 16 * 6 =
      // 108. The length leaves out the padding. A tag needs exactly four characters, since it is
      // copied as it stands.
      directory += tag + numbers(4, {0, 12 + 16 * size_of(all) + size_of(data), size_of(table)});
      // The unsigned negation gives the bytes missing to a multiple of four: 10 bytes get 2 more,
      // 12 get none.
      data += table + std::string(-table.size() % 4, 0);
    }
    return directory + data;
  }
};

// ---------------------------------------------------------------- CFF

inline std::string cff_index_of(const std::vector<std::string>& elements) {
  std::string offsets = numbers(2, {size_of(elements)}), data;
  if (elements.empty()) return offsets;
  offsets += numbers(1, {4}) + numbers(4, {1});
  // Offsets count from the byte before the data, so they begin at 1: "ab" and "c" give 1, 3, 4.
  for (const std::string& element : elements) offsets += numbers(4, {size_of(data += element) + 1});
  return offsets + data;
}

// Keys behind the escape are 1200 and more.
inline std::string cff_entry(std::initializer_list<int64_t> operands, int key) {
  std::string bytes;
  // Small values take the five-byte form too, so the length of an entry does not depend on its
  // operands. CffBuilder::file() relies on that.
  for (int64_t operand : operands) bytes += numbers(1, {29}) + numbers(4, {operand});
  return bytes + (key < 1200 ? numbers(1, {key}) : numbers(1, {12, key - 1200}));
}

// From words and numbers: "10 20 rmoveto". A word like "#7f" is that byte.
inline std::string type2_program(const std::string& text) {
  static const std::map<std::string, int> kCodes = {
      {"hstem", 1},    {"vstem", 3},      {"rlineto", 5}, {"hlineto", 6},   {"callsubr", 10},
      {"return", 11},  {"endchar", 14},   {"blend", 16},  {"hintmask", 19}, {"rmoveto", 21},
      {"hmoveto", 22}, {"callgsubr", 29}, {"and", 1203},  {"store", 1208},  {"abs", 1209},
      {"add", 1210},   {"div", 1212},     {"load", 1213}, {"neg", 1214},    {"eq", 1215},
      {"drop", 1218},  {"put", 1220},     {"get", 1221},  {"ifelse", 1222}, {"random", 1223},
      {"mul", 1224},   {"sqrt", 1226},    {"dup", 1227},  {"exch", 1228},   {"index", 1229},
      {"roll", 1230},  {"hflex", 1234},   {"flex", 1235}, {"hflex1", 1236}, {"flex1", 1237}};
  std::string bytes;
  for (size_t at = 0, end; at < text.size(); at = end + 1) {
    // Words are parted by exactly one space; an empty word would reach std::stod, which throws.
    end = std::min(text.find(' ', at), text.size());
    std::string word = text.substr(at, end - at);
    if (kCodes.contains(word)) {
      bytes += cff_entry({}, kCodes.at(word));
    } else if (word[0] == '#') {
      bytes += numbers(1, {std::stoi(word.substr(1), nullptr, 16)});
    } else {
      // Numbers are 16.16 fixed point behind a 255: 10 becomes 00 0A 00 00.
      bytes += numbers(1, {255}) + numbers(4, {static_cast<int64_t>(std::stod(word) * 65536)});
    }
  }
  return bytes;
}

// Every font of the file has the same glyphs.
struct CffBuilder {
  std::vector<std::string> names = {"F"};
  std::vector<std::string> strings = {};  // from SID 391 on
  std::vector<std::string> glyphs = {type2_program("endchar")};
  std::vector<std::string> subroutines = {}, global_subroutines = {};
  std::string top = {}, own = {};  // further entries of the Top and the Private DICT
  std::string charset = {}, encoding = {}, fd_select = {};
  std::vector<std::string> font_dicts = {};  // their further entries; with any it is CID-keyed

  std::string file() const {
    std::string head, tail;
    // In the first pass head is still empty, so offsets count from the tail. As entries have fixed
    // lengths, head already has its final size, and the second pass adds it to each offset.
    for (int pass = 0; pass < 2; ++pass) {  // the first finds where the tail begins
      tail.clear();
      auto place = [&](const std::string& part) {
        return size_of(head) + size_of(tail += part) - size_of(part);
      };
      // The offset of the subroutines counts from the start of the Private DICT. This entry is 6
      // bytes long itself, so own plus 6 is the place right behind the DICT.
      std::string hints = own + cff_entry({size_of(own) + 6}, 19), dict = top;
      std::string where = cff_entry({size_of(hints), place(hints + cff_index_of(subroutines))}, 18);
      dict += cff_entry({place(cff_index_of(glyphs))}, 17);
      if (!charset.empty()) dict += cff_entry({place(charset)}, 15);
      if (!encoding.empty()) dict += cff_entry({place(encoding)}, 16);
      if (!fd_select.empty()) dict += cff_entry({place(fd_select)}, 1237);
      std::vector<std::string> dicts = font_dicts;
      for (std::string& each : dicts) each += where;
      dict += dicts.empty()
                  ? where
                  : cff_entry({1, 2, 0}, 1230) + cff_entry({place(cff_index_of(dicts))}, 1236);
      head = numbers(1, {1, 0, 4, 4}) + cff_index_of(names) +
             cff_index_of(std::vector(names.size(), dict)) + cff_index_of(strings) +
             cff_index_of(global_subroutines);
    }
    return head + tail;
  }
};

// ---------------------------------------------------------------- indexed files

inline std::string indexed_file_of(const std::map<int, std::string>& entries) {
  std::string keys, offsets, data;
  for (const auto& [key, entry] : entries) {
    keys += numbers(2, {key});
    // The header is 104 bytes and each entry adds a two-byte key and a four-byte offset, so the
    // data of a single entry begins at 110.
    offsets += numbers(4, {104 + 6 * size_of(entries) + size_of(data)});
    data += numbers(2, {size_of(entry)}) + entry;
  }
  return "RIPF" + numbers(2, {2, size_of(entries)}) + std::string(96, 0) + keys + offsets + data;
}

}  // namespace rip
