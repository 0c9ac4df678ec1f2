// Where a job ends in its file. The byte that ends it stands in pictures, too, and around EPS files
// that a layout program has put into a page, so what comes before and behind it counts as well.
#include "core/interp/syntax/joined_jobs.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "core/devices/device.h"
#include "core/interp/syntax/printer_languages.h"
#include "core/interp/syntax/scanner.h"
#include "core/interp/syntax/string_tokens.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

constexpr size_t kAhead = kTellsJob, kLongestControl = 8192;
constexpr size_t kShortestText = 8;  // a run of pixels may look like less

std::string_view held(const file_record* file) {
  return {reinterpret_cast<const char*>(file->pointer), size_t(file->count + file->further)};
}

// What comes next, and stays to be read: less than `size` only at the end of the file.
std::string_view ahead(file_record* file, size_t size = kAhead) {
  int64_t place = 0;
  if (held(file).size() < size && file->methods->position(file, &place) &&
      !(file->methods->set_position(file, place) && file_fill_if_empty(file))) {
    return {};
  }
  return held(file).substr(0, size);
}

// Padding that a spooler has put behind a document, to the end of a block on its disk or tape. Each
// of its bytes may be one that ends a job.
struct {
  int64_t first = 0, end = 0;  // in the job's file
  size_t before = 0;  // how much of the text stands before it; what comes behind it follows
  std::string text;
} padding;

void find_padding_end(file_record* file, int64_t place, size_t before, size_t size) {
  std::string_view rest = behind_blanks(held(file).substr(before));
  padding = {place, place + int64_t(held(file).size() - rest.size()), before,
             std::string(held(file).substr(0, before))};
  const bool is_held = rest.size() >= size;
  while (rest.size() < size && file->methods->set_position(file, padding.end)) {
    static_cast<void>(file_fill_if_empty(file));
    rest = behind_blanks(held(file));
    if (rest.size() == held(file).size()) break;
    padding.end += int64_t(held(file).size() - rest.size());
  }
  padding.text += rest.substr(0, size);
  if (!is_held && file->methods->set_position(file, place)) static_cast<void>(ahead(file));
}

// The same from a byte that may end a job, and of long padding only its first byte. It holds until
// the file is read on. A printer's reset stays with what is right behind it: it begins a job, too.
std::string_view ahead_of_job(file_record* file, size_t size = kAhead) {
  constexpr size_t kTellsLanguage = 32;
  const std::string_view next = ahead(file, size);
  const bool leaves = next.starts_with(kLeaveLanguage);
  const size_t mark = leaves ? kLeaveLanguage.size() : 1;
  int64_t place = 0;
  if (next.size() < size || !(leaves || next[0] == kEndsJob) ||
      behind_blanks(next.substr(mark)).size() >= kTellsLanguage ||
      !file->methods->position(file, &place)) {
    return next;
  }
  if (place < padding.first || place >= padding.end) {
    find_padding_end(file, place, mark + 1, size);
  } else {
    padding.text.replace(0, std::exchange(padding.before, mark + 1), next.substr(0, mark + 1));
  }
  return padding.text;
}

// How far off the next document is. Of long padding `next` has only the first byte.
int64_t bytes_to_job(file_record* file, std::string_view next) {
  int64_t place = 0;
  if (next.data() == padding.text.data() && file->methods->position(file, &place))
    return padding.end - place;
  const size_t mark = next.starts_with(kLeaveLanguage) ? kLeaveLanguage.size() : 0;
  return int64_t(next.size() - behind_blanks(next.substr(mark)).size());
}

bool has_class(int byte, int classes) {
  return character_classes[static_cast<uint8_t>(byte)] & classes;
}
bool is_text(char c) {
  return (c >= ' ' && c <= '~') || c == '\t' || has_class(c, kLineEnd);
}

bool is_line_end(std::string_view next, size_t at) {
  return at < next.size() && has_class(next[at], kLineEnd);
}

// The functions below are given the byte itself and what is behind it.

// Another program, a document for a printer, or nothing more. Commands to printers are short: in
// data and comments, where anything may look like one, a second has to follow.
bool leads_to_job(std::string_view next, bool in_text = true) {
  const std::string_view job = behind_blanks(next);
  if (job.empty()) return next.size() < kAhead;
  const DocumentStart start = find_document(next);
  if (in_text || start.place > 0) return start.place == next.size() || !start.language.empty();
  if (start.language == language::kPostScript)
    return job.starts_with("%!PS") || job.starts_with("\1M%!") || is_line_end(job, 2);
  return job.starts_with("\033E\033") || job.starts_with("\033@\033");
}

// Whatever stands open.
bool leaves_for_job(std::string_view next) {
  return next.starts_with(kLeaveLanguage) && leads_to_job(next);
}

bool leads_to_text(std::string_view next) {
  const std::string_view job = behind_blanks(next), text = job.substr(0, job.find(char{kEndsJob}));
  return text.size() >= kShortestText && std::ranges::all_of(text, is_text);
}

// Or to a font. Both say so on their first line.
bool leads_to_figure(std::string_view next) {
  const std::string_view line = next.substr(0, next.find_first_of("\r\n", next.find('%')));
  return line.find("EPSF") != line.npos || line.find("Font") != line.npos;
}

bool leads_to_program(std::string_view next) {
  return behind_blanks(next).starts_with("%!PS") && !leads_to_figure(next);
}

// What a program places has a `save` around it, and often no comments.
bool is_placed(std::string_view next) {
  return vm->save_level > kJobLevel && (!leads_to_job(next) || leads_to_figure(next));
}

// With the command behind what looks like a reset: the data of a picture or font may end so, and no
// letter begins with what follows them.
bool goes_on_with_data(std::string_view command) {
  const size_t end = command.find_first_not_of("0123456789", 3);
  if (!command.starts_with("\033*") || end >= command.size()) return false;
  const char group = command[2], terminator = command[end];
  return group == 'b' || (group == 'c' && terminator == 'E') ||
         (group == 'r' && (terminator == 'B' || terminator == 'C'));
}

// A bare "%!", or the reset of a list. Both are short, so it takes text behind them, which does not
// begin with the end of something.
bool leads_to_plain_job(std::string_view next) {
  const std::string_view job = behind_blanks(next);
  const bool begins = (job.starts_with("%!") && is_line_end(job, 2)) || job.starts_with("\033@");
  if (!begins || job.size() < 2 + kShortestText) return false;
  const std::string_view text = behind_blanks(job.substr(2));
  return (text.empty() || std::string_view(")>}]").find(text[0]) == text.npos) &&
         std::ranges::all_of(job.substr(2, kShortestText),
                             [](char c) { return is_text(c) || c == kEscape; });
}

// One with its parameters, as behind a reset. Smooth pictures have the same two bytes again and
// again, which may be a reset.
bool is_command(std::string_view text) {
  constexpr std::string_view kGroups = "%&()*";
  if (text.size() < 3 || text[0] != kEscape || kGroups.find(text[1]) == kGroups.npos) return false;
  const auto is_lower = [](char c) { return c >= 'a' && c <= 'z'; };
  const size_t value = is_lower(text[2]) ? 3 : 2,
               end = text.find_first_not_of(" +-.0123456789", value);
  const bool has_value = end > value || value == 3;
  return has_value && end < text.size() &&
         (is_lower(text[end]) || (text[end] >= '@' && text[end] <= 'Z'));
}

std::string_view behind_resets(std::string_view job) {
  constexpr std::string_view kReset = "\033E";
  while (job.starts_with(kReset)) job.remove_prefix(kReset.size());
  return job;
}

bool resets_for_commands(std::string_view job) {
  return job.starts_with("\033E") && is_command(behind_resets(job));
}

// Also within a document that is placed, when that has lost its end.
bool leads_to_letter(std::string_view next) {
  const std::string_view job = behind_blanks(next);
  if (job.starts_with("\033E\033"))
    return resets_for_commands(job) && !goes_on_with_data(behind_resets(job));
  return leads_to_program(next);
}

// Nothing more, or a document that has a mark before it and is not in that language.
bool leads_to_other(std::string_view next, std::string_view language) {
  const DocumentStart start = find_document(next);
  const bool is_marked = start.place > 0 || next[0] == kEndsJob;
  return is_marked &&
         (start.place == next.size() || (!start.language.empty() && start.language != language));
}

// Where nothing has ended the one before it. Fonts, figures and other parts of a program say more
// on that line.
bool begins_program(std::string_view next) {
  const std::string_view line = next.substr(0, next.find_first_of("\r\n"));
  return line.starts_with("%!") && line.size() < next.size() && line.find(' ') == line.npos &&
         line.find("Font") == line.npos && std::ranges::all_of(line, is_text);
}

// Files that a driver has made may be placed on a page with the end of their job control.
bool ends_here(std::string_view next, bool in_comment) {
  if (!in_comment) return !next.starts_with(kLeaveLanguage);
  const bool is_byte = next[0] == kEndsJob;
  return leads_to_job(next, is_byte) || (is_byte && is_line_end(next, 1));
}

// Films and archives have any bytes: a reset and one more command stand in every gigabyte.
bool is_chance(std::string_view next) {
  constexpr size_t kCommands = 8;
  const std::string_view job = behind_blanks(next);
  if (job.starts_with("\033E"))
    return !resets_for_commands(job) && !behind_blanks(job.substr(2)).starts_with("%!PS");
  return job.starts_with("\033@") &&
         std::ranges::any_of(job.substr(0, kCommands), [](char c) { return uint8_t(c) > 127; });
}

// Data have such bytes, too, but seldom text behind them.
bool begins_in_text(std::string_view next) {
  constexpr size_t kCommand = 4;
  return std::ranges::all_of(behind_blanks(next).substr(0, kCommand),
                             [](char c) { return is_text(c) || c == kEscape; });
}

// With more than the few bytes that stand in any photograph.
bool begins_surely(std::string_view next) {
  return leaves_for_job(next) || leads_to_letter(next);
}

// Blocks are filled up with these, and programs of old systems end their texts with the second.
bool fills_up(int byte) {
  return byte == 0 || byte == 26;
}

enum class Passed { text, data, packed_data };

// Tells them by the latest bytes. Texts in any language have hardly a control character, packed
// data one in ten bytes.
class PassedBytes {
 public:
  void add(char c) {
    if (fills_up(c)) {
      padding_ = std::min(padding_ + 1, kPacked);
      return;
    }
    const bool is_control = uint8_t(c) < ' ' && c != '\f' && !is_text(c);
    is_ascii_ = is_ascii_ && padding_ == 0 && is_text(c);
    text_ = !is_text(c) ? 0 : padding_ == 0 ? std::min(text_ + 1, kText) : 1;
    controls_ = text_ == kText ? 0 : std::min(controls_ + is_control, kPicture);
    strange_ += kControl * std::exchange(padding_, 0);
    strange_ = std::clamp(strange_ + (is_control ? kControl : -1), 0, 2 * kPacked);
    if (text_ >= kTrailer) strange_ = std::min(strange_, kPacked - 1);
  }
  Passed before(std::string_view next) const {
    if ((is_ascii_ && padding_ == 0) || (strange_ < kControl && begins_in_text(next)))
      return Passed::text;
    return are_packed() ? Passed::packed_data : Passed::data;
  }
  bool are_packed() const { return strange_ >= kPacked; }
  // Where it is bright it looks like text, and where it is dark it has whatever begins a job.
  bool may_be_photograph() const { return controls_ == kPicture; }

 private:
  static constexpr int32_t kControl = 16, kPacked = 256, kTrailer = 8, kPicture = 16, kText = 128;

  // The rest of a job may have more bytes than can be counted, so nothing counts on for good.
  bool is_ascii_ = true;
  int32_t strange_ = 0;
  int32_t controls_ = 0;  // since the last long text
  int32_t text_ = 0;      // how many bytes of it came last
  int32_t padding_ = 0;   // behind those, which counts once something else follows
};

// The rest of a program may be its data, though text is none.
bool ends_rest(std::string_view next, Rest rest, bool starts_line, Passed passed) {
  const bool in_text = passed == Passed::text;
  if (next[0] == '%') return rest == Rest::broken_off && begins_program(next);
  if (passed == Passed::packed_data && is_chance(next)) return false;
  if (next[0] == kEscape) return (starts_line || in_text) && leads_to_job(next, false);
  return leads_to_job(next, in_text) ||
         (starts_line && passed != Passed::packed_data && leads_to_text(next));
}

int32_t& open_documents(file_record* file) {
  return file->state;
}

// Where the last document that is placed begins, behind its comments.
constexpr int32_t kNoLine = -99;
int32_t figure_line = kNoLine;

bool begins_figure(file_record* file) {
  constexpr int32_t kFirstLine = 1, kBlankLine = 1;
  return open_documents(file) > 0 &&
         std::abs(file->line_number) <= figure_line + kFirstLine + kBlankLine;
}

// Files that a driver has made begin like a letter where they are placed, and only there.
bool cuts_figure(file_record* file, std::string_view next) {
  return open_documents(file) > 0 && !begins_figure(file) && leads_to_letter(next);
}

// Of what stands open, a string or data.
bool has_lost_end(file_record* file, std::string_view next, bool may_be_plain) {
  return leaves_for_job(next) || leads_to_letter(next) ||
         (may_be_plain && leads_to_plain_job(next) && open_documents(file) == 0 &&
          !is_placed(next));
}

// What stands before a place in data, with nothing but padding between.
struct Before {
  bool ends_job = false, ends_line = false;  // or data that are light throughout
} before_buffer, before_next;                // of the job's file, and before what it shows next

// Of a picture's data, if enough of them are known.
bool is_light(std::string_view data) {
  constexpr size_t kEnough = 64, kMost = 512;
  data.remove_prefix(data.size() - std::min(data.size(), kMost));
  return data.size() >= kEnough &&
         std::ranges::none_of(data, [](char c) { return uint8_t(c) < ' ' && !is_text(c); });
}

Before look_before(const file_record* file, const char* place) {
  Before before;
  for (const char* first = reinterpret_cast<const char*>(file->buffer); place > first;) {
    const char last = *--place;
    if (!behind_blanks({&last, 1}).empty()) {
      before.ends_line = before.ends_line || (before.ends_job && is_light({first, place}));
      return before;
    }
    before.ends_job |= last == kEndsJob;
    before.ends_line |= last == '\f' || has_class(last, kLineEnd);
  }
  return {before.ends_job || before_buffer.ends_job, before.ends_line || before_buffer.ends_line};
}

// Where that is to be asked of data: any byte may stand in a picture, but hardly all of these. At
// the end of what is known they may be cut.
bool may_begin_job(const file_record* file, std::string_view next) {
  const auto may_be = [next](std::string_view mark) {
    return next.starts_with(mark.substr(0, next.size()));
  };
  return may_be(kLeaveLanguage) || ((may_be("%!") || may_be("\033E\033") || may_be("\033@")) &&
                                    look_before(file, next.data()).ends_job);
}

// Dark photographs have the few bytes that begin a plain job, and may go on like text.
bool data_end(file_record* file, std::string_view next) {
  return may_begin_job(file, next) &&
         has_lost_end(file, next.substr(0, kAhead), look_before(file, next.data()).ends_line);
}

void skip(file_record* file, size_t count) {
  while (count-- > 0) {
    const int byte = file_getc(file);
    if (has_class(byte, kLineEnd)) count_line(file, byte);
  }
}

// False at the end of the file.
bool skip_blanks(file_record* file) {
  for (;;) {
    const std::string_view next = ahead(file);
    const size_t blanks = next.size() - behind_blanks(next).size();
    skip(file, blanks);
    if (blanks < next.size() || next.empty()) return !next.empty();
  }
}

// What job control says of the next document, where that has been passed.
std::string passed_language;
int32_t copies_of_next = 1;

// What a spooler says behind the last document is none. Accounts and questions to the printer may
// be longer than what is known ahead.
bool leads_to_document(file_record* file) {
  copies_of_next = 1;
  for (bool in_control = false;; in_control = true) {
    if (!skip_blanks(file)) return false;
    const std::string_view next = ahead(file, kLongestControl);
    const auto [place, language] = find_document(next, in_control);
    copies_of_next = std::max(copies_of_next, copies_in_control(next.substr(0, place)));
    const bool is_cut = next.size() == kLongestControl && next.size() - place < kAhead;
    if (is_cut) {
      const size_t lines = next.rfind('\n') + 1;
      skip(file, lines > 0 ? std::min(place, lines) : place);
    } else {
      if (in_control) skip(file, place);
      passed_language = in_control ? language : "";
      return place < next.size();
    }
  }
}

struct {
  device_entry* device = nullptr;  // none follows without it
  int32_t handle = -1;
  std::string name;
  int64_t place = 0;
  bool at_end = false;  // of the job before it
  int32_t open_documents = 0;
} next_job;
int32_t number_in_file = 0, stream_number = 0;
int64_t job_begins_at = 0;  // in its file

}  // namespace

void note_job_file(file_record* file) {
  if (!(file->flags & kFileReal) || !file_is_seekable(file)) return;
  file->flags |= kFileOfJobs;
  padding = {};
  before_buffer = before_next = {};
  if (file->count > 0) static_cast<void>(show_job(file));
  open_documents(file) = 0;
  static_cast<void>(skip_blanks(file));
}

bool job_ends(file_record* file, bool in_comment) {
  if (!(file->flags & kFileOfJobs)) return false;
  file_ungetc(file);
  if (file->flags & kFileEof) return true;
  const std::string_view next = ahead_of_job(file);
  const bool ends = leaves_for_job(next) || cuts_figure(file, next) ||
                    (open_documents(file) == 0 && !is_placed(next) && ends_here(next, in_comment));
  if (ends) {
    file->flags |= kFileEof;
  } else {
    file_getc(file);
  }
  return ends;
}

void end_job(file_record* file) {
  if (!(file->flags & kFileOfJobs)) return;
  file_ungetc(file);
  file->flags |= kFileEof;
}

bool job_breaks_off(file_record* file) {
  if (!(file->flags & kFileOfJobs)) return false;
  file_ungetc(file);
  const std::string_view next = ahead_of_job(file);
  if (has_lost_end(file, next, next.starts_with(char{kEndsJob}))) {
    file->flags |= kFileEof;
    return true;
  }
  file_getc(file);
  return false;
}

bool lines_break_off(file_record* file) {
  return !begins_figure(file) && job_breaks_off(file);
}

bool show_job(file_record* file) {
  const std::string_view next = held(file);
  size_t shown = next.size();
  if (file->flags & kFileOfJobs) {
    if (file->pointer == file->buffer) before_buffer = before_next;
    const bool ends = (file->flags & kFileGivesData) && data_end(file, next);
    shown = ends ? 0 : 1;
    const auto begins_mark = [](char c) { return c == '%' || c == kEscape; };
    while (!ends && shown < next.size() &&
           !(begins_mark(next[shown]) && may_begin_job(file, next.substr(shown)))) {
      ++shown;
    }
    if (ends) file->flags |= kFileEof;
    before_next = look_before(file, next.data() + shown);
  }
  file->count = int32_t(shown);
  file->further = int32_t(next.size() - shown);
  file->last_fill = int32_t(file->pointer - file->buffer) + file->count;
  return shown > 0;
}

void TakingData::hide() {
  if (!may_begin_job(file_, held(file_))) return;
  file_->last_fill -= file_->count;
  file_->further += std::exchange(file_->count, 0);
}

const uint8_t* find_job_end(const uint8_t* first, const uint8_t* last) {
  return std::find_if(first, last, [last](const uint8_t& byte) {
    return byte == kEndsJob ||
           (byte == kEscape && (&byte + 1 == last || *(&byte + 1) == 'E' || *(&byte + 1) == '%'));
  });
}

bool ends_before_job(file_record* file, std::string_view goes_on_in, uint32_t left) {
  if (!(file->flags & kFileOfJobs) || !may_end_job(*file->pointer)) return false;
  const bool leaves = ahead(file).starts_with(kLeaveLanguage);
  const std::string_view next = ahead_of_job(file, leaves ? kLongestControl : kAhead);
  const int64_t before = bytes_to_job(file, next);
  // A row of a picture may end in what looks like padding. Then the byte that ends the job comes
  // behind the row.
  const std::string_view passed = held(file).substr(0, size_t(before));
  const bool is_cut =
      before < left || (int64_t(passed.size()) == before && passed.rfind(char{kEndsJob}) < left);
  const bool ends_data = leaves || (is_cut && behind_blanks(next).starts_with("%!PS")) ||
                         (before < left && leads_to_letter(next));
  // Many blank lines would be pages to who goes on.
  const bool ends =
      left == 0 ? leads_to_other(next, before < kTellsJob ? goes_on_in : "") : ends_data;
  if (ends) file->flags |= kFileEof;
  return ends;
}

int32_t ordered_copies() {
  return copies_of_next;
}

std::string enter_document(file_record* file) {
  copies_of_next = 1;
  if (file->flags & kFileOfJobs) static_cast<void>(leads_to_document(file));
  if (!file_fill_if_empty(file)) return {};
  DocumentStart start = find_document(held(file));
  copies_of_next = std::max(copies_of_next, copies_in_control(held(file).substr(0, start.place)));
  skip(file, start.place);
  if (!passed_language.empty()) start.language = std::exchange(passed_language, {});
  const bool is_printers =
      start.language != language::kPostScript && start.language != language::kNone;
  // By its first bytes a program is known to be in tagged binary form.
  const std::string_view program = behind_blanks(held(file));
  if (!is_printers && find_document(program).language == language::kPostScript)
    skip(file, held(file).size() - program.size());
  return is_printers ? std::move(start.language) : "";
}

void note_document(file_record* file) {
  if (file->flags & kFileOfJobs) note_document(file, ahead(file));
}

void note_document(file_record* file, std::string_view comment) {
  if (!(file->flags & kFileOfJobs)) return;
  int32_t& open = open_documents(file);
  const int32_t line = std::abs(file->line_number);
  if (comment.starts_with("%BeginDocument")) {
    ++open;
    figure_line = line;
  }
  if (line == figure_line + 1 && !comment.starts_with('!')) figure_line = line;
  if (comment.starts_with("%EndDocument") && open > 0) --open;
}

void skip_to_job_end(file_record* file, Rest rest) {
  PassedBytes passed;
  bool starts_line = true;
  for (int byte; (byte = file_getc(file)) >= 0;
       starts_line = has_class(byte, kLineEnd) ||
                     (starts_line && fills_up(byte) && !passed.are_packed())) {
    const bool is_comment = byte == '%' && starts_line;
    if (!is_comment && !may_end_job(byte)) {
      passed.add(char(byte));
      if (has_class(byte, kLineEnd)) count_line(file, byte);
      continue;
    }
    file_ungetc(file);
    const std::string_view next = ahead_of_job(file);
    if (leaves_for_job(next) || (byte == kEndsJob && cuts_figure(file, next)) ||
        (open_documents(file) == 0 && (!passed.may_be_photograph() || begins_surely(next)) &&
         ends_rest(next, rest, starts_line, passed.before(next)))) {
      file->flags |= kFileEof;
      return;
    }
    file_getc(file);
    if (is_comment) note_document(file);
  }
}

bool other_jobs_follow(file_record* file) {
  int64_t end = 0;
  if (!(file->flags & kFileEof)) skip_to_job_end(file, Rest::broken_off);
  if (!file->methods->position(file, &end) || !leads_to_document(file)) return false;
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
  passed_language.clear();
  const auto next = std::exchange(next_job, {});
  const int32_t number = std::exchange(number_in_file, 0) + 1;
  ++stream_number;
  if (!next.device) return true;
  if (!file_adopt(next.device, next.handle, next.name, kFileInput, true, file)) return false;
  file_record* record = file.file;
  if (!record->methods->set_position(record, next.place))
    return record->methods->last_error(record);
  if (!next.at_end) {
    record->flags |= kFileOfJobs;
    padding = {};
    open_documents(record) = next.open_documents;
    figure_line = kNoLine;
    // One that has failed before it was read would come again and again.
    if (next.place == (number == 1 ? 0 : job_begins_at)) file_getc(record);
    skip_to_job_end(record, Rest::broken_off);
    record->flags &= ~(kFileOfJobs | kFileEof);
  }
  if (leads_to_document(record)) {
    number_in_file = number;
    --stream_number;
    return record->methods->position(record, &job_begins_at) || record->methods->last_error(record);
  }
  const ps_object ended = std::exchange(file, ps_null());
  return file_close_object(ended);
}

int32_t job_in_file() {
  return number_in_file;
}

int32_t stream_of_job() {
  return stream_number;
}

void forget_next_job() {
  const auto next = std::exchange(next_job, {});
  if (next.device) next.device->type->close_file(next.device, next.handle);
}

}  // namespace rip
