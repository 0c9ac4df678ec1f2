// The tags that Begin procedures have given to characters, user paths, patterns and clips, so that
// each is described once and named by its tag from then on.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "core/dl/hooks/hook_tables.h"
#include "core/geometry/matrix.h"
#include "memory/growing_array.h"

namespace rip {

struct clip_record;

// What tells one thing from all others of its kind. Keys hold values and no addresses, so a restore
// leaves them true.
class HookKey {
 public:
  explicit HookKey(Target kind) { add(kind); }

  template <typename Number>
  requires std::is_arithmetic_v<Number> || std::is_enum_v<Number>
  void add(Number number) { add({reinterpret_cast<const char*>(&number), sizeof number}); }
  void add(std::string_view bytes);
  void add(const ps_matrix& matrix);  // without its translation

  bool whole() const { return whole_; }  // false after VMerror
  std::string_view bytes() const { return {bytes_.data(), bytes_.size()}; }

 private:
  GrowingArray<char, 96> bytes_;
  bool whole_ = true;
};

std::optional<int32_t> dl_hook_cache_find(const HookKey& key);
// In place of the tag that it had. False after VMerror.
[[nodiscard]] bool dl_hook_cache_add(const HookKey& key, int32_t tag);
void dl_hook_cache_remove(const HookKey& key);

std::optional<int32_t> dl_hook_pattern_tag_find(int32_t serial);
std::optional<int32_t> dl_hook_clip_id_find(const clip_record& record);

void dl_hook_caches_clear();
// At start-up: the memory of an earlier run is gone.
void dl_hook_caches_init();

}  // namespace rip
