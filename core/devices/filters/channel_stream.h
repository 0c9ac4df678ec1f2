// The file below a filter as the reader of ICC profiles wants it: a table of functions that read
// and seek. The last buffer stays at hand, since that reader goes to and fro between header and
// tags.
//
// There is one stream at a time.
#pragma once

#include <cstddef>
#include <cstdint>

namespace rip {

struct filter_channel;

struct stream_callbacks {
  uintptr_t reserved;
  // Answers the handle. Positions count from where the file is now.
  int32_t (*stream_open)(filter_channel* channel);
  // Less than `count` only at the end of the data; negative after a failure.
  int32_t (*stream_read)(int32_t handle, void* buffer, int32_t count);
  // 0 after a failure.
  int32_t (*stream_seek)(int32_t handle, int64_t position);
  int32_t (*stream_close)(int32_t handle);
  void* (*temp_pool_alloc)(size_t size);
  void (*temp_pool_free)(void* block, size_t size);
};

extern const stream_callbacks kChannelStream;

}  // namespace rip
