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
      // Single values take four bytes, whatever size their entry states.
      return 4;
    case ConfigKind::integers:
    case ConfigKind::booleans:
    case ConfigKind::reals:
      // Widened before multiplying: a count of 0x40000000 gives 4294967296 bytes here, where 32
      // bits would wrap to 0.
      return uint64_t(size) * 4;
    case ConfigKind::text:
      return size;
    case ConfigKind::end:
      break;
  }
  return 0;
}

}  // namespace

// After a false answer `keys` may still hold the entries in front of the bad one, so callers must
// drop it.
bool read_config_keys(std::span<const char> block, size_t record_size,
                      std::vector<ConfigKey>& keys) {
  keys.clear();
  for (size_t at = 0; at + sizeof(ConfigKeyEntry) <= block.size(); at += sizeof(ConfigKeyEntry)) {
    ConfigKeyEntry entry;
    // Copied out because a block of chars need not be aligned for an entry.
    std::memcpy(&entry, block.data() + at, sizeof(entry));
    const auto kind = ConfigKind(entry.kind & 0xFFFF);
    // Tested before the size, which is 0 for the closing entry and would refuse the table.
    if (kind == ConfigKind::end) return true;

    const uint64_t size = value_size(kind, entry.size);
    // One unknown kind, empty list or empty text refuses the whole table.
    if (size == 0 || entry.offset + size > record_size) return false;
    // `key` is an offset into the block. Its text must end in a NUL inside the block, since later
    // readers get a bare pointer.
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

std::optional<PluginConfig> fetch_plugin_config(const PluginCall& call, int64_t config_class,
                                                int64_t type) {
  constexpr uint32_t kLargest = 1 << 20;
  const auto ask = [&](Selector selector, void* result) {
    ConfigBlock block = {config_class, type, result};
    return call(selector, &block) == 0;
  };
  uint32_t table_size = 0, size = 0;
  // Both sizes come from the plug-in, so they are bounded before anything is allocated. A record
  // of 0 bytes passes, but then no key can fit in it.
  if (!ask(Selector::config_keys_size, &table_size) || !ask(Selector::config_size, &size) ||
      table_size == 0 || table_size > kLargest || size > kLargest) {
    return {};
  }
  PluginConfig config;
  config.key_table.resize(table_size);
  // Rounded up to whole words: 10 bytes get 3 words. The keys are still checked against the 10.
  config.values.resize((size + 3) / 4);
  if (!ask(Selector::config_keys, config.key_table.data()) ||
      !ask(Selector::config_defaults, config.values.data()) ||
      !read_config_keys(config.key_table, size, config.keys)) {
    return {};
  }
  // Moving a vector keeps its storage, so the pointers in `keys` stay good.
  return config;
}

bool same_config_value(const ConfigKey& key, std::span<const uint32_t> a,
                       std::span<const uint32_t> b) {
  const char* first = reinterpret_cast<const char*>(a.data()) + key.offset;
  const char* second = reinterpret_cast<const char*>(b.data()) + key.offset;
  // Texts are equal up to their NUL; leftover bytes behind it don't count. Other kinds compare bit
  // by bit, so 0.0 and -0.0 differ.
  if (key.kind == ConfigKind::text) return std::strncmp(first, second, key.size) == 0;
  return std::memcmp(first, second, value_size(key.kind, key.size)) == 0;
}

void copy_config_value(const ConfigKey& key, std::span<const uint32_t> from,
                       std::span<uint32_t> to) {
  // Takes the whole field, including what lies behind a text's NUL. Nothing is checked here: both
  // records must have the size that the keys were read for.
  std::memmove(reinterpret_cast<char*>(to.data()) + key.offset,
               reinterpret_cast<const char*>(from.data()) + key.offset,
               value_size(key.kind, key.size));
}

}  // namespace rip
