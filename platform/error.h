// What the operating system may answer, reduced to what callers tell apart.
#pragma once

namespace rip::platform {

enum class Error {
  none = 0,
  not_found,  // no such file or folder
  exists,     // the target is there already, or the folder is not empty
  access,     // permission, read-only volume, or a folder where a file was asked for
  busy,       // locked by another process
  no_space,   // disk full, or a quota reached
  too_many,   // no more handles
  no_memory,
  other_volume,  // a rename would have to copy
  invalid,       // an argument that cannot be used, a name that is too long
  io,            // everything else that went wrong underneath
};

// The reading of an errno value.
Error error_from_errno(int code);

}  // namespace rip::platform
