// A window on a channel's data.
#include "core/devices/filters/channel_stream.h"

#include <algorithm>
#include <cstring>

#include "core/devices/filters/external_filter.h"
#include "memory/mm.h"

namespace rip {
namespace {

// Lets a reader of callbacks move about in the data below a filter, with one global record as the
// state of the single stream. Reads copy out of a borrowed window and fetch another when it is
// used up; seeks inside the window only move `taken`, others reposition the file. Opening must
// come first, as it sets the channel and the origin from which positions count.
struct Stream {
  filter_channel* channel = nullptr;
  int64_t origin = 0;  // in the file, of position 0
  const uint8_t* window = nullptr;
  int32_t length = 0;
  int32_t taken = 0;
  int64_t window_end = 0;
} stream;

int32_t stream_open(filter_channel* channel) {
  stream = {channel};
  file_record* file = channel->record->underlying;
  if (!file || !file->open() || !file->methods->position(file, &stream.origin)) stream.origin = 0;
  return 1;
}

// 0 at the end of the data, -1 after a failure.
int32_t next_window() {
  if (!stream.channel) return -1;
  stream.window = channel_read_buffer(stream.channel, &stream.length);
  stream.taken = 0;
  stream.window_end += stream.length;
  const file_record* file = stream.channel->record->underlying;
  // No window is a failure only if there is no file or it has its error flag set; otherwise it is
  // the end.
  return !stream.window && (!file || (file->flags & kFileIoError)) ? -1 : stream.length;
}

int32_t stream_read(int32_t /*handle*/, void* buffer, int32_t count) {
  int32_t done = 0;
  while (done < count) {
    if (stream.taken == stream.length) {
      int32_t length = next_window();
      if (length <= 0) return length < 0 ? length : done;
    }
    int32_t size = std::min(count - done, stream.length - stream.taken);
    std::memcpy(static_cast<uint8_t*>(buffer) + done, stream.window + stream.taken, size_t(size));
    stream.taken += size;
    done += size;
  }
  return done;
}

int32_t stream_seek(int32_t /*handle*/, int64_t position) {
  if (!stream.channel || position < 0 || position > INT64_MAX - stream.origin) return 0;
  // A window of 1000 bytes that ends at 5000 starts at 4000, so a seek to 4200 just sets `taken`
  // to 200.
  int64_t window_start = stream.window_end - stream.length;
  if (position >= window_start && position < stream.window_end) {
    stream.taken = static_cast<int32_t>(position - window_start);
    return 1;
  }
  // An empty window makes the next read fetch one, and next_window() adds its length to this new
  // end.
  stream.length = stream.taken = 0;
  stream.window_end = position;
  return channel_seek(stream.channel, stream.origin + position) == 0;
}

int32_t stream_close(int32_t /*handle*/) {
  stream = {};
  return 0;
}

}  // namespace

const stream_callbacks kChannelStream = {
    0,
    stream_open,
    stream_read,
    stream_seek,
    stream_close,
    [](size_t size) { return mm_alloc(mm_pool_temp, size); },
    [](void* block, size_t size) { mm_free(mm_pool_temp, block, size); }};

}  // namespace rip
