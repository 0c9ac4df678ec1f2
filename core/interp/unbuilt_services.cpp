// What the interpreter calls and nobody has built yet. Whoever builds one deletes it here.
#include "core/devices/file_record.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"

namespace rip {

// Files and devices.
bool poll() {
  poll_countdown = 1000;
  return true;
}
void currentfile_changed() {}
bool file_close_object(const ps_object& /*object*/) {
  return true;
}
bool file_open_named(std::string_view, int32_t, uint32_t, bool, bool, ps_object&) {
  return raise_error(PsError::undefinedfilename);
}
void file_reopen_for_ungetc(file_record* /*file*/) {}
bool file_write(file_record* /*file*/, std::string_view /*bytes*/) {
  return false;
}

}  // namespace rip
