// The reading of errno values.
#include "platform/error.h"

#include <cerrno>

namespace rip::platform {

// Since 0 gives `none`, `errno` can be cleared before a call and passed here afterwards, without
// asking whether the call failed.
Error error_from_errno(int code) {
  switch (code) {
    case 0:
      return Error::none;
    case ENOENT:
    case ENOTDIR:
      return Error::not_found;
    case EEXIST:
    case ENOTEMPTY:
      return Error::exists;
    case EACCES:
    case EPERM:
    case EROFS:
    case EISDIR:
      return Error::access;
    // A lock tried without waiting answers EAGAIN when another holds it.
    case EAGAIN:
    case EBUSY:
    case ETXTBSY:
    case EDEADLK:
      return Error::busy;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
      return Error::no_space;
    case EMFILE:
    case ENFILE:
    case ENOLCK:
      return Error::too_many;
    case ENOMEM:
      return Error::no_memory;
    case EINVAL:
    case ENAMETOOLONG:
    case ELOOP:
    case EILSEQ:
    case EBADF:
      return Error::invalid;
    case EXDEV:
      return Error::other_volume;
    // Whatever isn't listed lands here, so `io` doesn't prove a fault of the disk.
    default:
      return Error::io;
  }
}

}  // namespace rip::platform
