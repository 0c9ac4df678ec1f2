// Deflate's Huffman codes as tables.
#include "core/devices/filters/inflate_table.h"

#include <algorithm>

namespace rip {

namespace {

using Entry = InflateEntry;

// Indexed by symbol - 257. The third field, the code's own length, is 0 here and filled in by
// build. Symbol 266 is entry 9: base 13 with one extra bit, so it stands for 13 or 14.
constexpr Entry kLengths[] = {
    {3, Entry::kBase, 0, 0},   {4, Entry::kBase, 0, 0},   {5, Entry::kBase, 0, 0},
    {6, Entry::kBase, 0, 0},   {7, Entry::kBase, 0, 0},   {8, Entry::kBase, 0, 0},
    {9, Entry::kBase, 0, 0},   {10, Entry::kBase, 0, 0},  {11, Entry::kBase, 0, 1},
    {13, Entry::kBase, 0, 1},  {15, Entry::kBase, 0, 1},  {17, Entry::kBase, 0, 1},
    {19, Entry::kBase, 0, 2},  {23, Entry::kBase, 0, 2},  {27, Entry::kBase, 0, 2},
    {31, Entry::kBase, 0, 2},  {35, Entry::kBase, 0, 3},  {43, Entry::kBase, 0, 3},
    {51, Entry::kBase, 0, 3},  {59, Entry::kBase, 0, 3},  {67, Entry::kBase, 0, 4},
    {83, Entry::kBase, 0, 4},  {99, Entry::kBase, 0, 4},  {115, Entry::kBase, 0, 4},
    {131, Entry::kBase, 0, 5}, {163, Entry::kBase, 0, 5}, {195, Entry::kBase, 0, 5},
    {227, Entry::kBase, 0, 5}, {258, Entry::kBase, 0, 0},
};

Entry length_symbol(int symbol) {
  if (symbol < 256) return {static_cast<uint16_t>(symbol), Entry::kLiteral, 0, 0};
  if (symbol == 256) return {0, Entry::kEnd, 0, 0};
  // The table has room for 288 symbols, but 286 and 287 mean no length. They may have codes, which
  // then decode as invalid.
  if (symbol > 285) return {0, Entry::kInvalid, 0, 0};
  return kLengths[symbol - 257];
}

// Two distance codes for each number of extra bits.
Entry distance_symbol(int symbol) {
  if (symbol > 29) return {0, Entry::kInvalid, 0, 0};
  // Symbol 5 has 5 / 2 - 1 = 1 extra bit and the base ((2 + 1) << 1) + 1 = 7, so it covers the
  // distances 7 and 8.
  int extra = std::max(symbol / 2 - 1, 0);
  int base = symbol < 2 ? symbol + 1 : ((2 + symbol % 2) << extra) + 1;
  return {static_cast<uint16_t>(base), Entry::kBase, 0, static_cast<uint8_t>(extra)};
}

Entry plain_symbol(int symbol) {
  return {static_cast<uint16_t>(symbol), Entry::kLiteral, 0, 0};
}

// Deflate sends a code from its highest bit, while the tables are indexed with the first bit read
// as the lowest. The code 110 is therefore stored under 011.
uint32_t reverse_bits(uint32_t code, int length) {
  uint32_t reversed = 0;
  for (; length > 0; --length, code >>= 1) reversed = reversed << 1 | (code & 1);
  return reversed;
}

template <typename Table>
bool build(std::span<const uint8_t> lengths, Table& table, Entry (*entry_of)(int)) {
  int counts[Table::kLongest + 1] = {};
  for (uint8_t length : lengths) ++counts[length];
  // Length 0 marks a symbol without a code; counted, it would shift the first code of every
  // length.
  counts[0] = 0;
  uint32_t next_code[Table::kLongest + 2] = {};
  for (int length = 1; length <= Table::kLongest; ++length) {
    // Codes of one length are consecutive and start where the shorter ones end. For the lengths 2,
    // 1, 3, 3 the first codes are 0, 10 and 110 in binary. Too few codes pass the check below, and
    // their unused slots stay kInvalid.
    next_code[length] = (next_code[length - 1] + static_cast<uint32_t>(counts[length - 1])) << 1;
    if (next_code[length] + static_cast<uint32_t>(counts[length]) > (1u << length)) return false;
  }

  constexpr uint32_t kRootSize = 1u << Table::kRoot;
  constexpr uint32_t kSecondBits = Table::kLongest - Table::kRoot;
  std::fill_n(table.entries.begin(), kRootSize, Entry{0, Entry::kInvalid, 0, 0});
  uint32_t used = kRootSize;
  for (size_t symbol = 0; symbol < lengths.size(); ++symbol) {
    const int length = lengths[symbol];
    if (length == 0) continue;
    Entry entry = entry_of(static_cast<int>(symbol));
    entry.bits = static_cast<uint8_t>(length);
    uint32_t code = reverse_bits(next_code[length]++, length);
    if (length <= Table::kRoot) {
      // A short code owns each slot whose low bits match it, whatever bits come after. Three bits
      // in a root of ten fill 128 slots.
      for (; code < kRootSize; code += 1u << length) table.entries[code] = entry;
      continue;
    }
    // Long codes that share their first kRoot bits share one second table, made when the first of
    // them turns up. At worst each symbol opens its own, which is what the array's size allows
    // for.
    Entry& link = table.entries[code & (kRootSize - 1)];
    if (link.kind != Entry::kLink) {
      link = {static_cast<uint16_t>(used), Entry::kLink, kSecondBits, 0};
      std::fill_n(table.entries.begin() + used, 1u << kSecondBits, Entry{0, Entry::kInvalid, 0, 0});
      used += 1u << kSecondBits;
    }
    // Only the bits beyond the root index the second table, but entry.bits still holds the whole
    // length. With a root of 10, a code of 12 bits fills every fourth of 32 slots.
    for (code >>= Table::kRoot; code < 1u << kSecondBits; code += 1u << (length - Table::kRoot)) {
      table.entries[link.value + code] = entry;
    }
  }
  return true;
}

}  // namespace

bool build_length_table(std::span<const uint8_t> lengths, LengthTable& table) {
  return build(lengths, table, length_symbol);
}
bool build_distance_table(std::span<const uint8_t> lengths, DistanceTable& table) {
  return build(lengths, table, distance_symbol);
}
bool build_code_length_table(std::span<const uint8_t> lengths, CodeLengthTable& table) {
  return build(lengths, table, plain_symbol);
}

}  // namespace rip
