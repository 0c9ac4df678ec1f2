// Where a job ends in its file. The byte that ends it stands in pictures, too, and around EPS files
// that a layout program has put into a page, so what comes before and behind it counts as well.
#include "core/interp/syntax/joined_jobs.h"

#include <algorithm>
#include <utility>

#include "core/devices/device.h"
#include "core/interp/syntax/scanner.h"
#include "core/interp/syntax/string_tokens.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

constexpr size_t kAhead = 64;
constexpr size_t kShortestText = 8;  // a run of pixels may look like less

// What comes next, and stays to be read: less than `kAhead` only at the end of the file.
std::string_view ahead(file_record* file) {
  int64_t place = 0;
  if (file->count < int32_t{kAhead} && file->methods->position(file, &place) &&
      !(file->methods->set_position(file, place) && file_fill_if_empty(file))) {
    return {};
  }
  return {reinterpret_cast<const char*>(file->pointer),
          std::min(static_cast<size_t>(file->count), kAhead)};
}

bool has_class(int byte, int classes) {
  return character_classes[static_cast<uint8_t>(byte)] & classes;
}
bool is_blank(int byte) {
  return has_class(byte, kWhiteSpace | kSerialEnd);
}
bool is_text(char c) {
  return (c >= ' ' && c <= '~') || c == '\t' || has_class(c, kLineEnd);
}

// The functions below are given the byte itself and what is behind it.

std::string_view behind_blanks(std::string_view next) {
  return {std::ranges::find_if_not(next, is_blank), next.end()};
}

// A letter in the language of most printers.
bool leads_to_reset(std::string_view next) {
  return behind_blanks(next).starts_with("\033E\033");
}

// Another program, commands to a printer, or nothing more.
bool leads_to_job(std::string_view next) {
  const std::string_view job = behind_blanks(next);
  return job.empty()
             ? next.size() < kAhead
             : job.starts_with("%!") || job.starts_with("\033%-12345X") || leads_to_reset(job);
}

bool leads_to_text(std::string_view next) {
  const std::string_view text = next.substr(1, next.find(char{kEndsJob}, 1) - 1);
  return text.size() >= kShortestText && std::ranges::all_of(text, is_text);
}

bool leads_to_figure(std::string_view next) {
  return next.substr(0, next.find_first_of("\r\n", next.find('%'))).find("EPSF") != next.npos;
}

// What a program places has a `save` around it, and often no comments.
bool is_placed(std::string_view next) {
  return vm->save_level > kJobLevel && (!leads_to_job(next) || leads_to_figure(next));
}

// Also within a document that is placed, when that has lost its end.
bool leads_to_letter(std::string_view next) {
  return behind_blanks(next).starts_with("%!PS-Adobe-") && !leads_to_figure(next);
}

bool is_line_end(std::string_view next, size_t at) {
  return at < next.size() && has_class(next[at], kLineEnd);
}

int32_t& open_documents(file_record* file) {
  return file->state;
}

// False at the end of the file.
bool skip_blanks(file_record* file) {
  int byte;
  while ((byte = file_getc(file)) >= 0 && is_blank(byte)) {
    if (has_class(byte, kLineEnd)) count_line(file, byte);
  }
  if (byte >= 0) file_ungetc(file);
  return byte >= 0;
}

struct {
  device_entry* device = nullptr;  // none follows without it
  int32_t handle = -1;
  std::string name;
  int64_t place = 0;
  bool at_end = false;  // of the job before it
  int32_t open_documents = 0;
} next_job;

}  // namespace

void note_job_file(file_record* file) {
  if (!(file->flags & kFileReal) || !file_is_seekable(file)) return;
  file->flags |= kFileOfJobs;
  open_documents(file) = 0;
  static_cast<void>(skip_blanks(file));
}

bool job_ends(file_record* file, bool in_comment) {
  if (!(file->flags & kFileOfJobs)) return false;
  file_ungetc(file);
  if (file->flags & kFileEof) return true;
  const std::string_view next = ahead(file);
  const bool ends = open_documents(file) == 0 && !is_placed(next) &&
                    (!in_comment || leads_to_job(next) || is_line_end(next, 1));
  if (ends) {
    file->flags |= kFileEof;
  } else {
    file_getc(file);
  }
  return ends;
}

bool job_breaks_off(file_record* file) {
  if (!(file->flags & kFileOfJobs)) return false;
  file_ungetc(file);
  const std::string_view next = ahead(file);
  const bool is_program = behind_blanks(next).starts_with("%!PS");
  if (leads_to_letter(next) || (is_program && open_documents(file) == 0 && !is_placed(next))) {
    file->flags |= kFileEof;
    return true;
  }
  file_getc(file);
  return false;
}

int32_t data_before_letter(file_record* file, int32_t count) {
  constexpr std::string_view kLetter = "\4%!PS-Adobe-";
  const std::string_view next(reinterpret_cast<const char*>(file->pointer), size_t(file->count));
  const size_t found = next.substr(0, size_t(count) + kLetter.size() - 1).find(kLetter);
  if (found >= size_t(count) || !leads_to_letter(next.substr(found, kAhead))) return count;
  if (found == 0) file->flags |= kFileEof;
  return int32_t(found);
}

bool ends_before_job(file_record* file) {
  if (!(file->flags & kFileOfJobs) || !file_fill_if_empty(file)) return false;
  const std::string_view next = ahead(file);
  // The next letter may need the fonts and macros that this one has loaded.
  const bool ends = *file->pointer == kEndsJob && leads_to_job(next) && !leads_to_reset(next);
  if (ends) file->flags |= kFileEof;
  return ends;
}

void note_document(file_record* file) {
  if (!(file->flags & kFileOfJobs)) return;
  const std::string_view comment = ahead(file);
  int32_t& open = open_documents(file);
  if (comment.starts_with("%BeginDocument")) ++open;
  if (comment.starts_with("%EndDocument") && open > 0) --open;
}

void skip_to_job_end(file_record* file) {
  bool starts_line = true;
  for (int byte; (byte = file_getc(file)) >= 0; starts_line = has_class(byte, kLineEnd)) {
    if (byte == '%' && starts_line) note_document(file);
    if (byte != kEndsJob) continue;
    file_ungetc(file);
    const std::string_view next = ahead(file);
    const bool ends = leads_to_job(next) || (starts_line && leads_to_text(next));
    if (leads_to_letter(next) || (ends && open_documents(file) == 0)) {
      file->flags |= kFileEof;
      return;
    }
    file_getc(file);
  }
}

bool other_jobs_follow(file_record* file) {
  int64_t end = 0;
  if (!(file->flags & kFileEof)) skip_to_job_end(file);
  if (!file->methods->position(file, &end) || !skip_blanks(file)) return false;
  if (!file->methods->set_position(file, end)) return false;
  file->flags |= kFileEof;
  return true;
}

bool keep_for_next_job(file_record* file) {
  forget_next_job();
  int64_t place = 0, size = 0;
  if (!file->methods->position(file, &place) ||
      !file->device->type->bytes_file(file->device, file->handle, &size, Bytes::total) ||
      place >= size) {
    return false;
  }
  next_job = {file->device,
              file->handle,
              std::string(file->text()),
              place,
              (file->flags & kFileEof) != 0,
              open_documents(file)};
  return true;
}

bool next_job_is_on(const device_entry* device) {
  return device == next_job.device;
}

bool open_next_job(ps_object& file) {
  file = ps_null();
  const auto next = std::exchange(next_job, {});
  if (!next.device) return true;
  if (!file_adopt(next.device, next.handle, next.name, kFileInput, true, file)) return false;
  file_record* record = file.file;
  if (!record->methods->set_position(record, next.place))
    return record->methods->last_error(record);
  if (!next.at_end) {
    record->flags |= kFileOfJobs;
    open_documents(record) = next.open_documents;
    skip_to_job_end(record);
    record->flags &= ~(kFileOfJobs | kFileEof);
  }
  if (skip_blanks(record)) return true;
  const ps_object ended = std::exchange(file, ps_null());
  return file_close_object(ended);
}

void forget_next_job() {
  const auto next = std::exchange(next_job, {});
  if (next.device) next.device->type->close_file(next.device, next.handle);
}

}  // namespace rip
