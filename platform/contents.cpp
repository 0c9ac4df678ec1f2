/*
 * Reads and writes whole files through the calls of files.h, passing on the first error met; a
 * replacement is written and synced under a second name before it is renamed over the old file.
 */
#include "platform/contents.h"

#include "platform/files.h"

namespace rip::platform {

Error read_contents(const std::string& path, std::string& text, int64_t most) {
  text.clear();
  File file;
  int64_t size = 0;
  Error error = open_file(path, kRead, file);
  if (error == Error::none) error = file_size(file, size);
  if (error != Error::none) return error;
  if (size > most) return Error::invalid;
  text.resize(size_t(size));
  size_t got = 0;
  error = read_at(file, 0, text.data(), text.size(), got);
  // The file may have shrunk since its size was taken; after an error nothing half read is left.
  text.resize(error == Error::none ? got : 0);
  return error;
}

Error write_contents(const std::string& path, std::string_view text) {
  File file;
  Error error = open_file(path, kWrite | kCreate | kTruncate, file);
  if (error == Error::none) error = write_at(file, 0, text.data(), text.size());
  if (error == Error::none) error = sync_file(file);
  // Closed even after a failure, but the earlier error is the one reported.
  const Error closed = file.close();
  return error == Error::none ? closed : error;
}

Error replace_contents(const std::string& path, std::string_view text) {
  const std::string fresh = path + ".NEW";
  Error error = write_contents(fresh, text);
  if (error == Error::none) error = replace_file(fresh, path);
  if (error != Error::none) static_cast<void>(delete_file(fresh));
  return error;
}

}  // namespace rip::platform
