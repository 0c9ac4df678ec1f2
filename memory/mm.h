// The memory of the core: typed pools under a low-memory protocol, size-class caches, regions, and
// PostScript VM with its save levels. Everything here belongs to the interpreter's thread.
//
// An allocation that fails first purges caches through the plugged-in handler, then raises the
// commit limit, then releases the reserves, and only then returns null, with VMerror pending unless
// the caller's mode says kNoVMerror.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <type_traits>
#include <utility>

namespace rip {

// ---------------------------------------------------------------- pools

enum class PoolType : int {
  dl,
  temp,
  color,
  coc,
  table,
  psvm,
  pdf,
  trap,
  imbfix,
  imbvar,
  rsd,
  tiff,
  shading,
};

struct mm_pool;

// The standard pools, from mm_init to mm_shutdown.
extern mm_pool* mm_pool_temp;   // whatever has no pool of its own
extern mm_pool* mm_pool_color;  // colour chains; has a size-class cache
extern mm_pool* mm_pool_coc;    // character outlines and bitmaps
extern mm_pool* mm_pool_dl;     // the page's display list, dropped whole
extern mm_pool* mm_vm_global;
extern mm_pool* mm_vm_local;

// `extend` is how much the pool grows by, `average` the usual block, `align` a power of two.
[[nodiscard]] bool mm_pool_create(mm_pool*& pool, PoolType type, size_t extend, size_t average,
                                  size_t align);
void mm_pool_destroy(mm_pool* pool);
// Drops every block at once.
[[nodiscard]] bool mm_pool_reset(mm_pool* pool);
size_t mm_pool_size(const mm_pool* pool);
size_t mm_pool_free_size(const mm_pool* pool);

// ---------------------------------------------------------------- blocks

[[nodiscard]] void* mm_alloc(mm_pool* pool, size_t size);
void mm_free(mm_pool* pool, void* block, size_t size);  // the size that was allocated

// All of them or none.
[[nodiscard]] bool mm_alloc_many(mm_pool* pool, std::span<const size_t> sizes,
                                 std::span<void*> blocks);
// Keeps [block, block + used) and frees the rest.
void mm_free_tail(mm_pool* pool, void* block, size_t size, size_t used);

struct mm_sac_class {
  size_t block_size;
  size_t cached_count;
  unsigned frequency;
};
[[nodiscard]] bool mm_sac_create(mm_pool* pool, std::span<const mm_sac_class> classes);
void mm_sac_destroy(mm_pool* pool);
bool mm_sac_absent(const mm_pool* pool);
[[nodiscard]] void* mm_sac_alloc(mm_pool* pool, size_t size);
void mm_sac_free(mm_pool* pool, void* block, size_t size);

// One block carved by a cursor.
[[nodiscard]] bool mm_subregion_open(mm_pool* pool, size_t size);
[[nodiscard]] void* mm_subregion_alloc(mm_pool* pool, size_t size);
void mm_subregion_trim(mm_pool* pool);
void mm_subregion_close(mm_pool* pool);

// ---------------------------------------------------------------- PostScript VM

// 16-byte aligned. The object form is for what holds PostScript objects, the string form for bytes.
// Neither is zeroed. Nothing is freed but by mm_vm_restore.
[[nodiscard]] void* mm_vm_alloc_objects(mm_pool* vm, size_t size);
[[nodiscard]] void* mm_vm_alloc_string(mm_pool* vm, size_t size);

// Levels are half the interpreter's: 1 to 32. Global VM follows only the two outermost.
void mm_vm_save(int level);
void mm_vm_restore(int level);
// True when the address lies in PostScript VM that a restore to `level` would free.
bool mm_vm_is_newer(int level, const void* address);

// ---------------------------------------------------------------- low memory

enum LowMemoryBits : uint32_t {
  kNoVMerror = 0x1,          // the caller reports the failure itself
  kPurgeActions = 0xFE,      // purge actions that are not to be tried; the handler's own bits
  kNoWholeArena = 0x100,     // emergency memory that the caller may not use ...
  kNoCommitLevels = 0x200,
  kNoLastReserve = 0x400,
  kNoReserves = 0x800,
  kExtraAction = 0x10000,
  kExtraActionDone = 0x20000,
};

extern uint32_t mm_low_memory_mode;

// Sets the mode for as long as it lives.
class LowMemoryMode {
 public:
  explicit LowMemoryMode(uint32_t bits) : saved_(mm_low_memory_mode) { mm_low_memory_mode = bits; }
  ~LowMemoryMode() { mm_low_memory_mode = saved_; }
  LowMemoryMode(const LowMemoryMode&) = delete;
  LowMemoryMode& operator=(const LowMemoryMode&) = delete;

 private:
  uint32_t saved_;
};

enum class LowMemoryRequest { succeeded = 0, failed = 1 };
enum class LowMemoryAnswer { exhausted = 1, retry = 2 };
// Purges something, adds to `mode` the bits of the actions it has exhausted, and says whether to try
// again. With every purge action barred it takes its last step: VMerror, unless kNoVMerror.
using LowMemoryHandler = LowMemoryAnswer (*)(uint32_t& mode, LowMemoryRequest request);
void mm_set_low_handler(LowMemoryHandler handler);

bool mm_memory_low();
size_t mm_ram_size();
size_t mm_base_commit();
size_t mm_free_estimate();
size_t mm_committed();

// ---------------------------------------------------------------- start and end

struct MemoryConfiguration {
  size_t arena_size;    // address space; costs nothing until it is used
  size_t base_commit;   // what may be used without any pressure
  size_t extra_commit;  // what may be used on top, after purging
  bool whole_arena;     // after that, the rest of the arena
};
// May be called again after mm_shutdown.
[[nodiscard]] bool mm_init(const MemoryConfiguration& configuration);
void mm_shutdown();

// ---------------------------------------------------------------- ownership in the type

// Frees to a pool after running the destructor; for PoolPtr and PoolArray.
template <typename T>
struct PoolDelete {
  mm_pool* pool = nullptr;
  size_t count = 1;
  void operator()(std::remove_extent_t<T>* object) const {
    std::destroy_n(object, count);
    mm_free(pool, object, sizeof(std::remove_extent_t<T>) * count);
  }
};

template <typename T>
using PoolPtr = std::unique_ptr<T, PoolDelete<T>>;
template <typename T>
using PoolArray = std::unique_ptr<T[], PoolDelete<T[]>>;

// Null when memory has run out.
template <typename T, typename... Arguments>
[[nodiscard]] PoolPtr<T> pool_new(mm_pool* pool, Arguments&&... arguments) {
  void* block = mm_alloc(pool, sizeof(T));
  T* object = block ? new (block) T{std::forward<Arguments>(arguments)...} : nullptr;
  return PoolPtr<T>(object, PoolDelete<T>{pool, 1});
}

// Elements are value-initialised. Null when memory has run out or the size can't be expressed.
template <typename T>
[[nodiscard]] PoolArray<T> pool_array(mm_pool* pool, size_t count) {
  void* block = count <= SIZE_MAX / 2 / sizeof(T) ? mm_alloc(pool, sizeof(T) * count) : nullptr;
  T* objects = static_cast<T*>(block);
  if (objects) std::uninitialized_value_construct_n(objects, count);
  return PoolArray<T>(objects, PoolDelete<T[]>{pool, count});
}

// A record in PostScript VM, where no destructor ever runs.
template <typename T>
[[nodiscard]] T* vm_new(mm_pool* vm) {
  static_assert(std::is_trivially_destructible_v<T> && alignof(T) <= 16);
  void* block = mm_vm_alloc_objects(vm, (sizeof(T) + 15) & ~size_t{15});
  return block ? new (block) T{} : nullptr;
}

}  // namespace rip
