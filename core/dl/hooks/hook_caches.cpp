// One table of tags for all kinds of key. Clips carry theirs themselves.
#include "core/dl/hooks/hook_caches.h"

#include <algorithm>

#include "core/dl/hooks/dl_hooks.h"
#include "memory/hash_chains.h"

namespace rip {
namespace {

// The key lies behind it.
struct Entry {
  // Two links for two uses: `chained` belongs to the hash chain that find() walks, `older` joins
  // the entries from the newest back, which is how dl_hook_caches_clear gets at each of them.
  Entry* chained;
  Entry* older;
  size_t size;
  uint32_t hash;
  // Empty once dl_hook_cache_remove has been here; the entry itself stays, and the next
  // dl_hook_cache_add for its key fills it again.
  std::optional<int32_t> tag;

  char* bytes() { return reinterpret_cast<char*>(this + 1); }
};

uint32_t entry_hash(const Entry& entry) {
  return entry.hash;
}

HashChains<Entry, &Entry::chained, entry_hash> entries;
Entry* newest = nullptr;
uint32_t generation = 1;  // tags of clips from another one are void

uint32_t hash_of(std::string_view bytes) {
  return hash_mix(0, std::hash<std::string_view>()(bytes));
}

// A key that lost bytes to VMerror could equal a shorter one, so it finds nothing.
Entry* find(const HookKey& key) {
  if (!key.whole()) return nullptr;
  return entries.find(hash_of(key.bytes()), [&](Entry& entry) {
    return key.bytes() == std::string_view(entry.bytes(), entry.size);
  });
}

}  // namespace

// After one failure whole_ stays false and later parts are not even tried, since a key with a gap
// in it could name something else.
void HookKey::add(std::string_view bytes) {
  const size_t before = bytes_.size();
  whole_ = whole_ && bytes_.resize(before + bytes.size());
  if (whole_) std::ranges::copy(bytes, bytes_.begin() + before);
}

void HookKey::add(const ps_matrix& matrix) {
  for (double entry : {matrix.a, matrix.b, matrix.c, matrix.d}) add(entry + 0.0);  // -0 is 0
}

std::optional<int32_t> dl_hook_cache_find(const HookKey& key) {
  const Entry* entry = find(key);
  return entry ? entry->tag : std::nullopt;
}

bool dl_hook_cache_add(const HookKey& key, int32_t tag) {
  if (!key.whole()) return raise_error(PsError::VMerror);
  if (Entry* entry = find(key)) return entry->tag = tag, true;
  const std::string_view bytes = key.bytes();
  // Header and key share one block, whose size is worked out again from entry->size when
  // dl_hook_caches_clear frees it.
  void* block = mm_alloc(mm_pool_temp, sizeof(Entry) + bytes.size());
  if (!block) return false;
  newest = new (block) Entry{nullptr, newest, bytes.size(), hash_of(bytes), tag};
  std::ranges::copy(bytes, newest->bytes());
  entries.add(*newest);
  return true;
}

void dl_hook_cache_remove(const HookKey& key) {
  if (Entry* entry = find(key)) entry->tag.reset();
}

std::optional<int32_t> dl_hook_pattern_tag_find(int32_t serial) {
  HookKey key(Target::pattern);
  key.add(serial);
  return dl_hook_cache_find(key);
}

void dl_hook_clip_id_add(clip_record& record, int32_t tag) {
  record.hook_tag = tag;
  record.hook_generation = generation;
}

std::optional<int32_t> dl_hook_clip_id_find(const clip_record& record) {
  return record.hook_generation == generation ? std::optional(record.hook_tag) : std::nullopt;
}

void dl_hook_caches_clear() {
  while (Entry* entry = newest) {
    newest = entry->older;
    entries.remove(*entry);
    mm_free(mm_pool_temp, entry, sizeof(Entry) + entry->size);
  }
  // Clip records are not visited: a tag stored under generation 1 no longer matches once this is
  // 2, and dl_hook_clip_id_find then answers nothing for it.
  ++generation;
}

void dl_hook_caches_init() {
  entries = decltype(entries)(mm_pool_temp);
  newest = nullptr;
}

}  // namespace rip
