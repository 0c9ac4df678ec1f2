// Several jobs may stand in one file, as a serial line has brought them: a byte behind each ends
// it.
#pragma once

#include "core/devices/files/file_record.h"

namespace rip {

constexpr int kEndsJob = 4;

// Says so of a file that can be read on for its next job, and goes to where the first begins.
void note_job_file(file_record* file);

// For the scanner, which has taken that byte in a comment or between tokens. Where it ends the job
// it is given back, and the file counts as read to its end.
[[nodiscard]] bool job_ends(file_record* file, bool in_comment);
// For who has taken it in the text of a string or picture: whether that has lost its end, and
// another program begins there. The same holds then.
[[nodiscard]] bool job_breaks_off(file_record* file);
// Of the next `count` bytes, which are data, those before another letter: none begins within a
// picture that is whole. The file counts as read to its end when that are none.
[[nodiscard]] int32_t data_before_letter(file_record* file, int32_t count);
// For what reads the job in another language: whether it stands at that byte, and another job
// behind it. The file counts as read to its end then.
[[nodiscard]] bool ends_before_job(file_record* file);
// For the scanner, behind a percent sign: comments tell where other documents stand in the job's
// own. No byte in them ends it.
void note_document(file_record* file);
// Past anything to the byte that ends the job, or to the end of the file.
void skip_to_job_end(file_record* file);

// Whether others follow the job that is running. It can't go on then.
[[nodiscard]] bool other_jobs_follow(file_record* file);
// For the device that closes such a file: whether it is to leave it open, as the next job begins
// behind what was read. By its name another one may be found by then.
[[nodiscard]] bool keep_for_next_job(file_record* file);
bool next_job_is_on(const device_entry* device);
// The file at its next job. Null where there is none.
[[nodiscard]] bool open_next_job(ps_object& file);
void forget_next_job();

}  // namespace rip
