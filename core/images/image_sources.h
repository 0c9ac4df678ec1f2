// Where an image's bytes come from: strings, which are read over and over, files, and procedures.
//
// Whatever a procedure gives is copied at once, and nothing is kept of a file's buffer: the next
// procedure or poll may restore the one away and close the other.
#pragma once

#include <span>

#include "core/interp/object.h"
#include "memory/growing_array.h"

namespace rip {

// False after raising an error.
[[nodiscard]] bool image_check_source(const ps_object& source);

enum class DataRead { failed, ended, done };

class ImageSources {
 public:
  // The objects stay on the temporary stack meanwhile. False after VMerror.
  [[nodiscard]] bool open(std::span<const ps_object> sources);
  // Bytes of native code, read once.
  void open(std::span<const uint8_t> bytes) { native_ = bytes; }

  // The next `size` bytes of each source, one stretch behind the other. No file is read further.
  DataRead read(size_t size, uint8_t* to);

 private:
  struct Source {
    ps_object object;
    const uint8_t* next;  // in what it gave last
    GrowingArray<uint8_t, 8> copy;
  };

  DataRead read_data(size_t size, uint8_t* to);
  DataRead read_files(size_t size, uint8_t* to);
  DataRead next_chunks(size_t wanted);
  DataRead image_source_next(Source& source, size_t wanted, size_t& size, bool& from_file);

  PoolArray<Source> sources_;
  size_t count_ = 0;
  size_t left_ = 0;  // of what each gave last
  std::span<const uint8_t> native_;
  bool file_had_ended_ = false;  // the job's, before anything was read
};

}  // namespace rip
