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
#include <string_view>
#include <type_traits>
#include <utility>

#include "memory/poison.h"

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

// Where PostScript VM is allocated next.
struct VmPoint {
  char* next = nullptr;
  char* limit = nullptr;
};

class BlockPool;
class VmPool;
struct mm_sac;

// Its insides are here for the inline functions below.
struct mm_pool {
  VmPoint objects;  // these two only in PostScript VM
  VmPoint strings;
  mm_sac* cache;
  BlockPool* blocks;  // null in PostScript VM
  VmPool* vm;         // null elsewhere
  struct {
    char* base;
    char* next;
    char* limit;
  } region;
  PoolType type;
};

// The standard pools, from mm_init to mm_shutdown.
extern mm_pool* mm_pool_temp;   // whatever has no pool of its own
extern mm_pool* mm_pool_color;  // colour chains; has a size-class cache
extern mm_pool* mm_pool_coc;    // character outlines and bitmaps
extern mm_pool* mm_pool_dl;     // the page's display list, dropped whole
extern mm_pool* mm_vm_global;
extern mm_pool* mm_vm_local;

// `extend` is how much the pool grows by, `average` the usual block, `align` a power of two up to
// 4096.
[[nodiscard]] bool mm_pool_create(mm_pool*& pool, PoolType type, size_t extend, size_t average,
                                  size_t align);
void mm_pool_destroy(mm_pool* pool);
// Drops every block at once. Not for PostScript VM.
void mm_pool_reset(mm_pool* pool);
size_t mm_pool_size(const mm_pool* pool);
size_t mm_pool_free_size(const mm_pool* pool);
// Lists on the program's monitor what the pool has and where it is free.
void mm_pool_describe(const mm_pool* pool);

// ---------------------------------------------------------------- blocks

// Aligned as the pool is, 8 bytes at least.
[[nodiscard]] void* mm_alloc(mm_pool* pool, size_t size);
void mm_free(mm_pool* pool, void* block, size_t size);  // the size that was allocated

// All of them or none.
[[nodiscard]] bool mm_alloc_many(mm_pool* pool, std::span<const size_t> sizes,
                                 std::span<void*> blocks);
// Keeps [block, block + used) and frees the rest.
void mm_free_tail(mm_pool* pool, void* block, size_t size, size_t used);

// A pool's cache keeps free blocks of a few sizes at hand. What comes from it goes back through it.
// Without a cache these functions do as mm_alloc and mm_free.
struct mm_sac_class {
  size_t block_size;
  uint32_t cached_count;  // how many free blocks are kept at most
};
// In increasing size, up to 255 classes of at most 64 KB.
[[nodiscard]] bool mm_sac_create(mm_pool* pool, std::span<const mm_sac_class> classes);
void mm_sac_destroy(mm_pool* pool);
bool mm_sac_absent(const mm_pool* pool);
[[nodiscard]] inline void* mm_sac_alloc(mm_pool* pool, size_t size);
inline void mm_sac_free(mm_pool* pool, void* block, size_t size);

// One block carved by a cursor. Sizes are rounded up to 8 bytes.
[[nodiscard]] bool mm_subregion_open(mm_pool* pool, size_t size);
[[nodiscard]] void* mm_subregion_alloc(mm_pool* pool, size_t size);
// Ends the carving: what was carved stays, the rest is freed.
void mm_subregion_trim(mm_pool* pool);
// Frees all of it.
void mm_subregion_close(mm_pool* pool);

// ---------------------------------------------------------------- PostScript VM

// 16-byte aligned. The object form is for what holds PostScript objects, the string form for bytes.
// Neither is zeroed. Nothing is freed but by mm_vm_restore.
[[nodiscard]] inline void* mm_vm_alloc_objects(mm_pool* vm, size_t size);
[[nodiscard]] inline void* mm_vm_alloc_string(mm_pool* vm, size_t size);

// Levels are half the interpreter's: 1 to 32. Global VM follows only the two outermost.
void mm_vm_save(int level);
void mm_vm_restore(int level);
// True when the address lies in PostScript VM that a restore to `level` would free.
bool mm_vm_is_newer(int level, const void* address);
// Where an address lies in its VM, by the order of allocation: the same at every start, which the
// address itself is not. Outside of PostScript VM, its place within a page.
size_t mm_vm_position(const void* address);

// ---------------------------------------------------------------- low memory

enum LowMemoryBits : uint32_t {
  kNoVMerror = 0x1,       // the caller reports the failure itself
  kPurgeActions = 0xFE,   // purge actions that are not to be tried; the handler's own bits
  kNoWholeArena = 0x100,  // emergency memory that the caller may not use ...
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

enum class LowMemoryRequest { succeeded = 0, failed = 1, crowded_out = 2 };
enum class LowMemoryAnswer { exhausted = 1, retry = 2 };
// Purges something, adds to `mode` the bits of the actions it has exhausted, and says whether to
// try again. With every purge action barred it takes its last step: VMerror, unless kNoVMerror.
// When other programs have the machine's memory it is asked whether to wait for that, and does so.
using LowMemoryHandler = LowMemoryAnswer (*)(uint32_t& mode, LowMemoryRequest request);
void mm_set_low_handler(LowMemoryHandler handler);

// True while emergency memory is in use.
extern bool mm_is_low;
inline bool mm_memory_low() {
  return mm_is_low;
}
// Whether the emergency memory in use is of a kind that `mode` forbids.
bool mm_low_forbidden(uint32_t mode);
size_t mm_ram_size();
size_t mm_base_commit();
size_t mm_free_estimate();
size_t mm_committed();

// ---------------------------------------------------------------- start and end

// Where descriptions go, and who reports damaged memory and ends the program. Without them that is
// standard error, and abort.
void mm_set_footing(void (*print)(std::string_view text), void (*fatal)(std::string_view report));

struct MemoryConfiguration {
  size_t arena_size;             // address space; costs nothing until it is used
  size_t base_commit;            // what may be used without any pressure
  size_t extra_commit;           // what may be used on top, after purging
  bool whole_arena;              // after that, the rest of the arena
  void* base_address = nullptr;  // of a block of `arena_size` bytes that the program has already
};
// May be called again after mm_shutdown.
[[nodiscard]] bool mm_init(const MemoryConfiguration& configuration);
void mm_shutdown();

// ---------------------------------------------------------------- the fast paths

struct mm_sac {
  struct Slot {
    void* first;  // free blocks, chained through their first word
    uint32_t count;
    uint32_t maximum;
    size_t block_size;

    void* pop(size_t size) {
      void* block = first;
      unpoison(block, size < sizeof(void*) ? sizeof(void*) : size);
      first = *static_cast<void**>(block);
      --count;
      return block;
    }
    void push(void* block) {
      *static_cast<void**>(block) = first;
      first = block;
      ++count;
      poison(block, block_size);
    }
  };
  size_t largest;          // larger blocks come straight from the pool
  const uint8_t* slot_of;  // by size in 8-byte units, rounded up
  Slot* slots;

  Slot& slot_for(size_t size) const { return slots[slot_of[(size + 7) / 8]]; }
};

void* mm_sac_alloc_slow(mm_pool* pool, size_t size);
void mm_sac_free_slow(mm_pool* pool, void* block, size_t size);
void* mm_vm_alloc_slow(mm_pool* vm, VmPoint& point, size_t size);

inline void* mm_sac_alloc(mm_pool* pool, size_t size) {
  if (size > pool->cache->largest || mm_is_low) return mm_sac_alloc_slow(pool, size);
  mm_sac::Slot& slot = pool->cache->slot_for(size);
  return slot.first ? slot.pop(size) : mm_sac_alloc_slow(pool, size);
}

inline void mm_sac_free(mm_pool* pool, void* block, size_t size) {
  if (size > pool->cache->largest || mm_is_low) return mm_sac_free_slow(pool, block, size);
  mm_sac::Slot& slot = pool->cache->slot_for(size);
  if (slot.count >= slot.maximum) return mm_sac_free_slow(pool, block, size);
  slot.push(block);
}

inline void* mm_vm_alloc(mm_pool* vm, VmPoint& point, size_t size) {
  // An empty request wraps to the largest number here, and so do those that can't be rounded up.
  const size_t rounded = (size + 15) & ~size_t{15};
  if (rounded - 1 >= static_cast<size_t>(point.limit - point.next) || mm_is_low) {
    return mm_vm_alloc_slow(vm, point, size);
  }
  void* block = point.next;
  point.next += rounded;
  unpoison(block, size);
  return block;
}

inline void* mm_vm_alloc_objects(mm_pool* vm, size_t size) {
  return mm_vm_alloc(vm, vm->objects, size);
}

inline void* mm_vm_alloc_string(mm_pool* vm, size_t size) {
  return mm_vm_alloc(vm, vm->strings, size);
}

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
  static_assert(alignof(T) <= 8);
  void* block = mm_alloc(pool, sizeof(T));
  T* object = block ? new (block) T{std::forward<Arguments>(arguments)...} : nullptr;
  return PoolPtr<T>(object, PoolDelete<T>{pool, 1});
}

// Elements are value-initialised. Null when memory has run out or the size can't be expressed.
template <typename T>
[[nodiscard]] PoolArray<T> pool_array(mm_pool* pool, size_t count) {
  static_assert(alignof(T) <= 8);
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
