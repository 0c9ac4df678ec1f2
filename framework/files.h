// Open files as the program and its plug-ins use them. Long operations keep the rest of the program
// going, which may ask them to stop; a file in the middle of an operation refuses another with
// fwErrorInUse.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "framework/errors.h"

namespace rip {

enum FwOpenFlags : unsigned {
  kOpenRead = 1,
  kOpenWrite = 2,
  kOpenReadWrite = 4,
  kOpenCreate = 16,
  kOpenTruncate = 32,
  kOpenExclusive = 64,    // fwErrorInUse when another holds it so
  kOpenSequential = 128,  // for reading from front to back
};

enum class FwSeek { start = 0, current = 1, end = 2 };

// A handle is positive, or -1 after a failure.
constexpr int32_t kNoFile = -1;
int32_t FwFileOpen(fwError& error, const std::string& name, unsigned flags);
// Both do nothing while the record holds an error, and answer how many bytes went over: fewer than
// asked at the end of the file or after an error.
size_t FwFileRead(fwError& error, int32_t handle, void* buffer, size_t count);
size_t FwFileWrite(fwError& error, int32_t handle, const void* buffer, size_t count);
// `position` is the offset, then the new position. Beyond the end the file grows, filled with
// zeros. After a failure it says where the file stands, or -1.
bool FwFileSeek(fwError& error, int32_t handle, int64_t& position, FwSeek from);
bool FwFileExtent(fwError& error, int32_t handle, int64_t& size);
bool FwFileClose(fwError& error, int32_t handle);

}  // namespace rip
