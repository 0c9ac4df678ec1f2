// The file's comments are read up to the next page, and then the file goes on where it was.
#include "core/interp/syntax/next_page.h"

#include <algorithm>
#include <string_view>

#include "core/devices/files/file_record.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

file_record* file_of_job() {
  for (const ps_object* entry = execution_stack.next; entry-- > execution_stack.base;) {
    if (entry->is(PsType::file) && (entry->file->flags & kFileOfJob)) return entry->file;
  }
  return nullptr;
}

void note_line(DocumentPages& pages, std::string_view line) {
  if (!line.starts_with("%%") && !line.starts_with("%!")) return;
  line.remove_prefix(line[1] == '%' ? 2 : 1);
  const size_t end = std::min(line.find_first_of(": \t"), line.size());
  const size_t rest = end + line.substr(end).starts_with(':');
  pages.note_comment(line.substr(0, rest), line.substr(rest));
}

}  // namespace

DocumentPages pages_at_next() {
  constexpr size_t kLongestComment = 255;
  file_record* file = file_of_job();
  int64_t position;
  if (!file || file->is_filter() || !file->methods->position(file, &position) ||
      !file->methods->set_position(file, position)) {
    return document_pages;
  }
  const int32_t line_number = file->line_number;
  DocumentPages pages = document_pages;
  std::string line;
  for (int byte = 0; byte >= 0 && pages.begun() == document_pages.begun();) {
    byte = file_getc(file);
    if (byte >= 0 && byte != '\r' && byte != '\n') {
      if (line.size() < kLongestComment) line += static_cast<char>(byte);
      continue;
    }
    note_line(pages, line);
    line.clear();
  }
  const bool is_back = file->methods->set_position(file, position);
  file->line_number = line_number;
  return is_back ? pages : document_pages;
}

}  // namespace rip
