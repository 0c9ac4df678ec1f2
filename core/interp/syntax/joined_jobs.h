// Several jobs may stand in one file, as a line to a printer has brought them: a byte behind each
// ends it, or what leaves its language.
#pragma once

#include <string>

#include "core/devices/files/file_record.h"

namespace rip {

constexpr int kEndsJob = 4, kEscape = 27;

// Where a job ends, this comes next.
constexpr bool may_end_job(int byte) {
  return byte == kEndsJob || byte == kEscape;
}

// Says so of a file that can be read on for its next job, and goes to where the first begins.
void note_job_file(file_record* file);

// For the scanner, which has taken such a byte in a comment or between tokens. Where it ends the
// job it is given back, and the file counts as read to its end.
[[nodiscard]] bool job_ends(file_record* file, bool in_comment);
// For who has taken it in the text of a string or picture: whether that has lost its end, and
// another program begins there. The same holds then.
[[nodiscard]] bool job_breaks_off(file_record* file);
// Of the next `count` bytes, which are data, those before another letter: none begins within a
// picture that is whole. The file counts as read to its end when that are none.
[[nodiscard]] int32_t data_before_letter(file_record* file, int32_t count);
// For what reads the job in another language: whether it stands where that ends and a job begins
// that doesn't go on with what this one has loaded, as those in the language `goes_on_in` do. Where
// a command is not whole, only that language's end counts. The file counts as read to its end then.
[[nodiscard]] bool ends_before_job(file_record* file, std::string_view goes_on_in, bool is_whole);
// The first of these bytes that is worth that question.
const uint8_t* find_job_end(const uint8_t* first, const uint8_t* last);
// For who opens the job: goes past what a spooler has put before it, and answers the language,
// which is empty for PostScript and where nobody can tell.
std::string enter_document(file_record* file);
// For the scanner, behind a percent sign: comments tell where other documents stand in the job's
// own. No byte in them ends it.
void note_document(file_record* file);
// What is left of a program: it has what it wants, or another may begin anywhere behind it.
enum class Rest { unwanted, broken_off };
// Past anything to where the next job begins, or to the end of the file.
void skip_to_job_end(file_record* file, Rest rest);

// Whether others follow the job that is running. It can't go on then.
[[nodiscard]] bool other_jobs_follow(file_record* file);
// For the device that closes such a file: whether it is to leave it open, as the next job begins
// behind what was read. By its name another one may be found by then.
[[nodiscard]] bool keep_for_next_job(file_record* file);
bool next_job_is_on(const device_entry* device);
// The file at its next job. Null where there is none.
[[nodiscard]] bool open_next_job(ps_object& file);
// Which of those in its file the running job is, from 0.
int32_t job_in_file();
void forget_next_job();

}  // namespace rip
