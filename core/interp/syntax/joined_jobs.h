// Several jobs may stand in one file, as a line to a printer has brought them: a byte behind each
// ends it, or what leaves its language.
#pragma once

#include <string>

#include "core/devices/files/file_record.h"

namespace rip {

constexpr int kEndsJob = 4, kEscape = 27;
constexpr int32_t kTellsJob = 64;  // bytes from which a job's beginning is known

// Where a job ends, this comes next.
constexpr bool may_end_job(int byte) {
  return byte == kEndsJob || byte == kEscape;
}

// Says so of a file that can be read on for its next job, and goes to where the first begins.
void note_job_file(file_record* file);

// For the scanner, which has taken such a byte in a comment or between tokens. Where it ends the
// job it is given back, and the file counts as read to its end.
[[nodiscard]] bool job_ends(file_record* file, bool in_comment);
// For who knows that such a byte, which was just taken, is none of the job's own.
void end_job(file_record* file);
// For who has taken it in the text of a string or picture: whether that has lost its end, and
// another program begins there. The same holds then.
[[nodiscard]] bool job_breaks_off(file_record* file);
// The same for who takes lines. A driver's file may begin there that is placed.
[[nodiscard]] bool lines_break_off(file_record* file);

// For the device that has filled the buffer: shows what it holds, up to where another job may
// begin. False where one does and data are taken: the file counts as read to its end.
[[nodiscard]] bool show_job(file_record* file);
// Who takes data has one of these for as long, so that they end where the job has lost its end and
// another begins. None begins within data that are whole.
class TakingData {
 public:
  explicit TakingData(file_record* file)
      : file_((file->flags & (kFileOfJobs | kFileGivesData)) == kFileOfJobs ? file : nullptr) {
    if (!file_) return;
    file->flags |= kFileGivesData;
    if (file->count > 0) hide();
  }
  ~TakingData() {
    if (file_) file_->flags &= ~kFileGivesData;
  }
  TakingData(const TakingData&) = delete;
  TakingData& operator=(const TakingData&) = delete;

 private:
  void hide();  // what was shown to the scanner, which looks for itself

  file_record* file_;
};

// For what reads the job in another language: whether it stands where that ends and a job begins
// that doesn't go on with what this one has loaded, as those in the language `goes_on_in` do.
// Within a command that takes `left` more bytes only that language's end counts, or a letter that
// begins among them. The file counts as read to its end then.
[[nodiscard]] bool ends_before_job(file_record* file, std::string_view goes_on_in, uint32_t left);
// The first of these bytes that is worth that question.
const uint8_t* find_job_end(const uint8_t* first, const uint8_t* last);
// For who opens the job: goes past what a spooler has put before it, and answers the language,
// which is empty for PostScript and where nobody can tell.
std::string enter_document(file_record* file);
// That the job control before it has ordered.
int32_t ordered_copies();
// For the scanner, behind a percent sign: comments tell where other documents stand in the job's
// own. No byte in them ends it.
void note_document(file_record* file);
// The same for who has taken the comment as a line.
void note_document(file_record* file, std::string_view comment);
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
// A number that the jobs of one file share.
int32_t stream_of_job();
void forget_next_job();

}  // namespace rip
