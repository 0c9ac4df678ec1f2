// A host server's file from a position to its end. A worker fetches it in chunks, a few ahead of
// the reader.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <span>

#include "HostInterface.hh"
#include "platform/clock.h"

namespace rip {

// A host server that is busy, or not there, gets three tries.
template <typename Call>
auto with_retries(Call call) {
  for (int tries = 1;; ++tries) {
    try {
      return call();
    } catch (const CORBA::TRANSIENT&) {
      if (tries == 3) throw;
      platform::sleep_milliseconds(1000);
    }
  }
}

class ReadAhead {
 public:
  static constexpr CORBA::ULong kChunkSize = 1 << 20;  // half of what an ORB takes in one message

  ReadAhead(HostInterface::File_var file, int64_t position, int64_t size);
  ~ReadAhead();  // does not wait for the worker
  ReadAhead(const ReadAhead&) = delete;
  ReadAhead& operator=(const ReadAhead&) = delete;

  // True when there is something to take, or never will be.
  bool wait(std::chrono::milliseconds limit);
  // What is there; nothing at the end, and after a failure.
  size_t take(std::span<uint8_t> buffer);

 private:
  struct Shared;
  std::shared_ptr<Shared> shared_;
};

}  // namespace rip
