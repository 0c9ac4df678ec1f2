// A copy of everything that is read from one file. The source's methods are replaced while it
// lasts.
#include "core/devices/files/tee_stream.h"

#include <utility>

#include "core/devices/files/file_lists.h"
#include "memory/mm.h"

namespace rip {

namespace {

struct Tee {
  file_record* source = nullptr;
  file_record* target = nullptr;
  const file_methods* source_methods = nullptr;
  const file_methods* target_methods = nullptr;
  bool filling = false;  // the source may close itself with the very bytes that are to be copied
};
Tee tee;
file_methods source_methods;
file_methods target_methods;

// The byte that a fill has just answered and all that it left in the buffer.
bool copy_delivered(const file_record* source) {
  std::string_view bytes(reinterpret_cast<char*>(source->pointer) - 1,
                         static_cast<size_t>(source->count) + 1);
  return !tee.target->open() || file_write(tee.target, bytes);
}

int tee_fill(file_record* source) {
  tee.filling = true;
  int byte = tee.source_methods->fill(source);
  if (tee.source != source) return byte;  // a procedure behind the source has ended the tee
  tee.filling = false;
  if (byte >= 0 && !copy_delivered(source)) {
    source->flags |= kFileIoError;
    byte = kFileEnd;
  }
  if (!source->open()) remove_tee_stream(source);
  return byte;
}

bool tee_flush_buffer(file_record* source) {
  // What is skipped is copied all the same.
  while (tee.source == source && tee_fill(source) >= 0) source->count = 0;
  source->count = 0;
  return !(source->flags & kFileIoError);
}

bool tee_close(file_record* source) {
  bool closed = tee.source_methods->close(source);
  return (tee.filling || remove_tee_stream(source)) && closed;
}

// A file that has failed is closed without its close method.
bool tee_last_error(file_record* source) {
  const bool handled = tee.source_methods->last_error(source);
  const PsError error = pending_error;
  if (!source->open()) static_cast<void>(remove_tee_stream(source));
  pending_error = error;
  return handled;
}

bool tee_target_close(file_record* target) {
  bool closed = tee.target_methods->close(target);
  target->flags &= ~kFileOpen;
  return remove_tee_stream(tee.source) && closed;
}

}  // namespace

bool install_tee_stream(file_record* source, file_record* target) {
  if (tee.source) remove_tee_stream(tee.source);
  std::string_view waiting(reinterpret_cast<char*>(source->pointer),
                           static_cast<size_t>(source->count));
  if (!file_write(target, waiting)) return raise_error(PsError::ioerror);
  tee = {source, target, source->methods, target->methods};
  source_methods = *source->methods;
  source_methods.fill = tee_fill;
  source_methods.close = tee_close;
  source_methods.reset = no_method;
  source_methods.set_position = no_set_position;
  source_methods.flush_buffer = tee_flush_buffer;
  source_methods.last_error = tee_last_error;
  source->methods = &source_methods;
  target_methods = *target->methods;
  target_methods.close = tee_target_close;
  target->methods = &target_methods;
  return true;
}

bool remove_tee_stream(file_record* source) {
  if (!source || source != tee.source) return true;
  Tee ended = std::exchange(tee, Tee{});
  source->methods = ended.source_methods;
  ended.target->methods = ended.target_methods;
  if (!ended.target->open()) return true;
  return file_close_object(file_object(ended.target, false));
}

void drop_tee(int level) {
  if (!tee.source) return;
  const bool goes = mm_vm_is_newer(level / 2, tee.source) || mm_vm_is_newer(level / 2, tee.target);
  if (goes) static_cast<void>(remove_tee_stream(tee.source));
}

file_record* current_tee_stream() {
  return tee.target;
}

}  // namespace rip
