// How a plug-in hands its table of configuration keys to the program.
#include "plugins/support/config_keys.h"

#include <cstring>

namespace rip::plugin {

// The entries, a closing one, an empty text that all labels share, then the keys.
size_t pfi_key_table_size(std::span<const ConfigKey> table) {
  size_t size = sizeof(ConfigKeyEntry) + 1;
  for (const ConfigKey& key : table) size += sizeof(ConfigKeyEntry) + std::strlen(key.key) + 1;
  return size;
}

void pfi_key_table_copy(void* destination, std::span<const ConfigKey> table) {
  char* block = static_cast<char*>(destination);
  const uint32_t empty_text = sizeof(ConfigKeyEntry) * (table.size() + 1);
  uint32_t text = empty_text + 1;
  std::memset(block, 0, text);
  for (size_t i = 0; i < table.size(); i++) {
    const ConfigKey& key = table[i];
    ConfigKeyEntry entry = {};
    entry.kind = uint32_t(key.kind) | (key.optional ? ConfigKeyEntry::kOptional : 0);
    entry.label = entry.help = empty_text;
    entry.key = text;
    entry.offset = key.offset;
    entry.size = key.size;
    entry.flags = key.flags;
    entry.lower = key.lower;
    entry.upper = key.upper;
    std::memcpy(block + i * sizeof(entry), &entry, sizeof(entry));
    const size_t length = std::strlen(key.key) + 1;
    std::memcpy(block + text, key.key, length);
    text += uint32_t(length);
  }
}

}  // namespace rip::plugin
