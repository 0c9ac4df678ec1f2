// The data of reusable streams.
#include "core/devices/filters/rsd_store.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "core/devices/device.h"
#include "memory/mm.h"

namespace rip {

namespace {

constexpr int64_t kSpillUnit = 1024;
constexpr const char* kScratchDevices[] = {"ram", "tmp", "disk0", "os"};

mm_pool* pool = nullptr;  // exists while there are stores
std::vector<RsdStore*> stores;
int last_spill_number = 0;

device_entry* scratch_device() {
  for (const char* name : kScratchDevices) {
    device_entry* device = device_find(name);
    if (device && device->type && device->has_names()) return device;
  }
  return nullptr;
}

std::string spill_name(int number) {
  char name[32];
  std::snprintf(name, sizeof name, "RSD/%04X.RSD", static_cast<unsigned>(number));
  return name;
}

}  // namespace

RsdStore::RsdStore(int32_t chunk_size)
    : chunk_size_(chunk_size), slot_size_((chunk_size + kSpillUnit - 1) / kSpillUnit * kSpillUnit) {
  if (stores.empty() && !mm_pool_create(pool, PoolType::rsd, 65536, 16384, 512)) pool = nullptr;
  stores.push_back(this);
}

RsdStore::~RsdStore() {
  for (const Chunk& chunk : chunks_) {
    if (chunk.data) mm_free(pool, chunk.data, static_cast<size_t>(chunk_size_));
  }
  if (device_entry* device = spill_number_ ? scratch_device() : nullptr) {
    device->type->close_file(device, spill_handle_);
    device->type->delete_file(device, spill_name(spill_number_).c_str());
  }
  std::erase(stores, this);
  if (stores.empty() && pool) {
    mm_pool_destroy(pool);
    pool = nullptr;
  }
}

// ---------------------------------------------------------------- memory

uint8_t* RsdStore::allocate() {
  if (!pool) return nullptr;
  LowMemoryMode quiet(mm_low_memory_mode | kNoVMerror);
  size_t size = static_cast<size_t>(chunk_size_);
  void* data = mm_alloc(pool, size);
  // The protocol has asked all stores before; what is left may still be barred by the caller.
  if (!data && (rsd_purge_for_memory(0) || rsd_purge_for_memory(1))) data = mm_alloc(pool, size);
  return static_cast<uint8_t*>(data);
}

bool RsdStore::purge(int level) {
  bool freed = false;
  for (size_t i = 0; i < chunks_.size(); ++i) {
    Chunk& chunk = chunks_[i];
    // The last chunk may still be filled.
    bool in_use = i == reading_ || (i + 1 == chunks_.size() && chunk.length < chunk_size_);
    if (!chunk.data || in_use) continue;
    if (!chunk.spilled && (level == 0 || !spill(chunk))) continue;
    mm_free(pool, chunk.data, static_cast<size_t>(chunk_size_));
    chunk.data = nullptr;
    freed = true;
  }
  return freed;
}

bool rsd_purge_for_memory(int level) {
  for (RsdStore* store : stores) {
    if (store->purge(level)) return true;
  }
  return false;
}

// ---------------------------------------------------------------- spill files

bool RsdStore::spill(Chunk& chunk) {
  device_entry* device = scratch_device();
  if (!device) return false;
  device_type* type = device->type;
  if (spill_number_ == 0) {
    // Devices are mounted at any time, so what an earlier run left is looked for here too.
    if (last_spill_number == 0) rsd_delete_all_files();
    int number = last_spill_number + 1;
    constexpr int32_t kFlags = kOpenBoth | kOpenCreate | kOpenTruncate;
    spill_handle_ = type->open_file(device, spill_name(number).c_str(), kFlags);
    if (spill_handle_ < 0) return false;
    spill_number_ = last_spill_number = number;
  }
  int64_t offset = offset_of(chunk);
  chunk.spilled = type->seek_file(device, spill_handle_, &offset, Whence::start) &&
                  type->write_file(device, spill_handle_, chunk.data, chunk.length) == chunk.length;
  return chunk.spilled;
}

bool RsdStore::load(Chunk& chunk) {
  device_entry* device = scratch_device();
  uint8_t* data = device ? allocate() : nullptr;
  if (!data) return false;
  int64_t offset = offset_of(chunk);
  int32_t got = 0;
  bool good = device->type->seek_file(device, spill_handle_, &offset, Whence::start) != 0;
  while (good && got < chunk.length) {
    int32_t part = device->type->read_file(device, spill_handle_, data + got, chunk.length - got);
    good = part > 0;
    got += part;
  }
  if (!good) {
    mm_free(pool, data, static_cast<size_t>(chunk_size_));
    return false;
  }
  chunk.data = data;
  return true;
}

void rsd_delete_all_files() {
  for (const char* name : kScratchDevices) {
    device_entry* device = device_find(name);
    if (!device || !device->type) continue;
    device_type* type = device->type;
    std::vector<std::string> found;
    const char* file;
    int32_t length;
    void* list = type->start_file_list(device, "RSD/*");
    while (list && type->next_file_list(device, list, "RSD/*", &file, &length) == 1) {
      found.emplace_back(file, static_cast<size_t>(length));
    }
    if (list) type->end_file_list(device, list);
    for (const std::string& old : found) type->delete_file(device, old.c_str());
  }
}

// ---------------------------------------------------------------- data

std::span<uint8_t> RsdStore::room() {
  if (chunks_.empty() || chunks_.back().length == chunk_size_) {
    uint8_t* data = allocate();
    if (!data) return {};
    chunks_.push_back({data, 0, false});
  }
  Chunk& last = chunks_.back();
  return {last.data + last.length, static_cast<size_t>(chunk_size_ - last.length)};
}

PsError RsdStore::append(std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    std::span<uint8_t> space = room();
    if (space.empty()) return PsError::VMerror;
    size_t size = std::min(space.size(), bytes.size());
    std::copy_n(bytes.begin(), size, space.begin());
    chunks_.back().length += static_cast<int32_t>(size);
    length_ += static_cast<int64_t>(size);
    bytes = bytes.subspan(size);
  }
  return PsError::none;
}

bool RsdStore::read(int64_t position, std::span<uint8_t>& bytes) {
  if (position < 0 || position >= length_) return false;
  reading_ = static_cast<size_t>(position / chunk_size_);
  Chunk& chunk = chunks_[reading_];
  if (!chunk.data && !load(chunk)) return false;
  int32_t skip = static_cast<int32_t>(position % chunk_size_);
  bytes = {chunk.data + skip, static_cast<size_t>(chunk.length - skip)};
  return true;
}

}  // namespace rip
