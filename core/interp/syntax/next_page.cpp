// The file's comments are read, and then the file goes on where it was.
#include "core/interp/syntax/next_page.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "core/devices/files/file_record.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/joined_jobs.h"
#include "core/interp/syntax/printer_languages.h"

namespace rip {
namespace {

// Looks ahead in the job's file and then puts it back where it stood. read_comments_ahead cuts the
// bytes into lines, and take_line notes each comment in a copy of document_pages before asking the
// caller's taker whether to go on. pages_at_next is such a caller and stops at the first comment
// that changes begun().
file_record* file_of_job() {
  // The decrement sits in the condition, so the search starts at the topmost entry and the
  // innermost file of the job wins.
  for (const ps_object* entry = execution_stack.next; entry-- > execution_stack.base;) {
    if (entry->is(PsType::file) && (entry->file->flags & kFileOfJob)) return entry->file;
  }
  return nullptr;
}

bool begins_job(std::string_view line) {
  return line.starts_with(kLeaveLanguage) ||
         (line.starts_with(char{kEndsJob}) && line.substr(1).starts_with("%!"));
}

// False when that is the end of it.
bool take_line(DocumentPages& pages, std::string_view line, const CommentTaker& take) {
  if (begins_job(line)) return false;
  if (!line.starts_with("%%") && !line.starts_with("%!")) return true;
  line.remove_prefix(line[1] == '%' ? 2 : 1);
  const size_t end = std::min(line.find_first_of(": \t"), line.size());
  // The colon stays with the keyword: "%%Page: 3" gives "Page:" and " 3".
  const size_t rest = end + line.substr(end).starts_with(':');
  pages.note_comment(line.substr(0, rest), line.substr(rest));
  return take(pages, line.substr(0, rest), line.substr(rest));
}

}  // namespace

bool read_comments_ahead(const CommentTaker& take) {
  constexpr size_t kLongestComment = 255;
  file_record* file = file_of_job();
  int64_t position;
  // Setting the position just read is a trial: a file that refuses it is turned down before a byte
  // is consumed.
  if (!file || file->is_filter() || !file->methods->position(file, &position) ||
      !file->methods->set_position(file, position)) {
    return false;
  }
  const int32_t line_number = file->line_number;
  DocumentPages pages = document_pages;
  std::string line;
  for (bool goes_on = true; goes_on;) {
    const int byte = file_getc(file);
    if (byte >= 0 && byte != '\r' && byte != '\n') {
      // Bytes beyond the limit are dropped, but the line is still read to its end.
      if (line.size() < kLongestComment) line += static_cast<char>(byte);
      continue;
    }
    // take_line runs before the test of byte, so a last line without a line end counts too. The
    // empty line between CR and LF passes without effect.
    goes_on = take_line(pages, line, take) && byte >= 0;
    line.clear();
  }
  file->line_number = line_number;
  return file->methods->set_position(file, position);
}

DocumentPages pages_at_next() {
  DocumentPages next = document_pages;
  const bool is_back = read_comments_ahead([&](const DocumentPages& pages, auto...) {
    next = pages;
    return next.begun() == document_pages.begun();
  });
  return is_back ? next : document_pages;
}

}  // namespace rip
