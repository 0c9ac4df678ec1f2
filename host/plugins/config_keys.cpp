// The table of configuration keys that a plug-in describes its record with.
#include "host/plugins/config_keys.h"

#include <cstring>

namespace rip {
namespace {

// The bytes of a value in the record; 0 for a kind that does not exist.
uint64_t value_size(ConfigKind kind, uint32_t size) {
  switch (kind) {
    case ConfigKind::integer:
    case ConfigKind::real:
    case ConfigKind::boolean:
      return 4;
    case ConfigKind::integers:
    case ConfigKind::booleans:
    case ConfigKind::reals:
      return uint64_t(size) * 4;
    case ConfigKind::text:
      return size;
    case ConfigKind::end:
      break;
  }
  return 0;
}

}  // namespace

bool read_config_keys(std::span<const char> block, size_t record_size,
                      std::vector<ConfigKey>& keys) {
  keys.clear();
  for (size_t at = 0; at + sizeof(ConfigKeyEntry) <= block.size(); at += sizeof(ConfigKeyEntry)) {
    ConfigKeyEntry entry;
    std::memcpy(&entry, block.data() + at, sizeof(entry));
    const auto kind = ConfigKind(entry.kind & 0xFFFF);
    if (kind == ConfigKind::end) return true;

    const uint64_t size = value_size(kind, entry.size);
    if (size == 0 || entry.offset + size > record_size) return false;
    if (entry.key >= block.size() ||
        !std::memchr(block.data() + entry.key, 0, block.size() - entry.key)) {
      return false;
    }
    keys.push_back({.kind = kind,
                    .key = block.data() + entry.key,
                    .offset = entry.offset,
                    .size = entry.size,
                    .lower = entry.lower,
                    .upper = entry.upper,
                    .flags = entry.flags,
                    .optional = (entry.kind & ConfigKeyEntry::kOptional) != 0});
  }
  return false;  // no closing entry
}

}  // namespace rip
