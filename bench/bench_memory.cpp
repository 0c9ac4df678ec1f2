// The memory manager: its fast paths, and how much it commits for what is live.
#include <cstdlib>
#include <random>
#include <vector>

#include "bench/bench.h"
#include "memory/mm.h"

namespace {

using namespace rip;

constexpr size_t kMegabyte = 0x100000;

// Ends the program on a null block, so that no row reports the speed of failed allocations.
void* must(void* block) {
  if (!block) abort();
  return block;
}

// Allocates and frees blocks of mixed sizes, and keeps some 100,000 of them.
class MixedUse {
 public:
  // Below 100,000 blocks each step allocates; from there on a coin decides. The number can wander
  // upwards but never falls more than one below that mark once it is reached, and a free always
  // finds a block.
  void run(size_t operations) {
    while (operations-- > 0) {
      if (blocks_.size() < 100000 || random_() % 2) {
        // One size in 64 may reach 9,999 bytes, the others lie between 8 and 207.
        const size_t size = random_() % 64 == 0 ? random_() % 10000 : 8 + random_() % 200;
        blocks_.push_back({must(mm_alloc(mm_pool_temp, size)), size});
        live_ += size;
      } else {
        // The victim is picked at random and swapped to the end, so removing it takes constant
        // time and the holes are scattered over the pool.
        std::swap(blocks_[random_() % blocks_.size()], blocks_.back());
        mm_free(mm_pool_temp, blocks_.back().base, blocks_.back().size);
        live_ -= blocks_.back().size;
        blocks_.pop_back();
      }
    }
  }
  size_t live() const { return live_; }

 private:
  // mm_free wants the size back, so it is kept beside the address.
  struct Block {
    void* base;
    size_t size;
  };
  std::vector<Block> blocks_;
  // The fixed seed gives the same sequence of sizes and frees in every run of the program.
  std::minstd_rand random_{1};
  size_t live_ = 0;
};

}  // namespace

int main() {
  if (!mm_init({4096 * kMegabyte, 2048 * kMegabyte, 0, true})) return 1;
  bench_value("4 GB arena, unused", static_cast<double>(mm_committed()) / 1024, "KB");

  constexpr size_t kCount = 1000000;
  // 50,000 rounds of ten allocations and ten frees make the million operations that the time is
  // divided by.
  bench("size-class block, allocate or free", kCount, [] {
    void* blocks[10];
    for (size_t i = 0; i < kCount / 20; ++i) {
      for (void*& block : blocks) block = must(mm_sac_alloc(mm_pool_color, 100));
      for (void* block : blocks) mm_sac_free(mm_pool_color, block, 100);
    }
  });
  // The blocks are given back together by the restore, which also returns to level 0 for the next
  // call.
  bench("32 bytes of PostScript VM", kCount, [] {
    mm_vm_save(1);
    for (size_t i = 0; i < kCount; ++i) must(mm_vm_alloc_objects(mm_vm_local, 32));
    mm_vm_restore(0);
  });
  bench("save, one string, restore", kCount / 10, [] {
    for (size_t i = 0; i < kCount / 10; ++i) {
      mm_vm_save(1);
      must(mm_vm_alloc_string(mm_vm_local, 32));
      mm_vm_restore(0);
    }
  });
  // No block is freed by itself; resetting the pool drops all of them, and its time is part of the
  // row.
  bench("display-list block of 64 bytes", kCount, [] {
    for (size_t i = 0; i < kCount; ++i) must(mm_alloc(mm_pool_dl, 64));
    mm_pool_reset(mm_pool_dl);
  });
  bench("temporary block, allocate and free", kCount, [] {
    for (size_t i = 0; i < kCount; ++i) {
      mm_free(mm_pool_temp, must(mm_alloc(mm_pool_temp, 40)), 40);
    }
  });
  MixedUse use;
  // Taken after the earlier rows, so that what they left committed is not charged to the mixed
  // blocks.
  const size_t before = mm_committed();
  bench("mixed blocks among 100,000, allocate or free", kCount, [&] { use.run(kCount); });
  use.run(10 * kCount);
  bench_value("committed for each live byte after 10 million of them",
              static_cast<double>(mm_committed() - before) / static_cast<double>(use.live()), "");
}
