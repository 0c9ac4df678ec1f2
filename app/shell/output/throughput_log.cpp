// The log of the queues. Each record stands between two copies of its size, so that one which a
// power cut has torn is not taken for whole.
#include "app/shell/output/throughput_log.h"

#include <algorithm>
#include <utility>

#include "app/shell/output/page_files.h"
#include "platform/contents.h"

namespace rip {
namespace {

using platform::Error;

// `kListed` is of older logs, whose pages may have been held before they were out: they are opened.
enum Kind : uint8_t { kBegin, kListed, kKept, kForgotten, kActive, kKnown };
// Both the leading and the trailing copy of a record's size take this many bytes, which is also
// the default width of `put` and `take`.
constexpr size_t kSizeBytes = 4;

std::string log_path() {
  return PageBufferFolder() + "CNTL.LOG";
}

// Writes the low byte first whatever the machine's byte order, so 258 in four bytes becomes 2, 1,
// 0, 0. `take` has to read in the same order.
void put(std::string& out, uint64_t value, size_t bytes = 4) {
  for (; bytes > 0; --bytes, value >>= 8) out += static_cast<char>(value);
}

// Input that is too short gives the bytes there are, and empty input gives 0, so callers need no
// length check of their own. `take_record` relies on that at the end of the log.
uint64_t take(std::string_view& in, size_t bytes = 4) {
  uint64_t value = 0;
  bytes = std::min(bytes, in.size());
  for (size_t i = 0; i < bytes; ++i) value |= uint64_t{static_cast<uint8_t>(in[i])} << 8 * i;
  in.remove_prefix(bytes);
  return value;
}

// The size counts the kind byte as well as the data, so it is at least 1 and a size of 0 can stand
// for the end. A number record has size 5 and takes 13 bytes: 4 + 1 + 4 + 4.
std::string record(Kind kind, const std::string& data) {
  std::string out;
  put(out, data.size() + 1);
  out += static_cast<char>(kind);
  out += data;
  put(out, data.size() + 1);
  return out;
}

std::string number_record(Kind kind, uint32_t number) {
  std::string data;
  put(data, number);
  return record(kind, data);
}

// Fixed fields of 4, 4, 8 and 1 bytes come first; the name is last because it has no length of its
// own and runs to the end of the record. `page_of` must take the fields in this same order.
std::string page_record(Kind kind, const ThroughputEntry& page) {
  std::string data;
  put(data, page.number);
  put(data, uint32_t(page.job_number));
  put(data, page.size, 8);
  put(data, page.locked, 1);
  return record(kind, data + page.job_name);
}

ThroughputEntry page_of(std::string_view data) {
  ThroughputEntry page;
  page.number = uint32_t(take(data));
  page.job_number = int32_t(take(data));
  page.size = take(data, 8);
  page.locked = take(data, 1) != 0;
  // This is not stored: the pages whose records are left standing are those that `tells_all` has
  // passed, and they are out.
  page.is_out = true;
  page.job_name = data;
  return page;
}

// Without its sizes; empty where the log ends.
std::string_view take_record(std::string_view& log) {
  // Works on a copy, so that `log` moves on only once both sizes agree. A torn record leaves it
  // where it was, and reading stops there.
  std::string_view rest = log;
  const auto size = size_t(take(rest));
  if (size == 0 || rest.size() < size + kSizeBytes) return {};
  const std::string_view found = rest.substr(0, size);
  rest.remove_prefix(size);
  if (take(rest) != size) return {};
  log = rest;
  return found;
}

// What else is to be known of a page stands only in its own file: above all of one that is still
// owed, which nothing may delete.
bool tells_all(const ThroughputEntry& page) {
  return page.is_out && !page.foreign && page.screens.name.empty();
}

}  // namespace

ThroughputLog::Contents ThroughputLog::read(const ThroughputLogMark& known) {
  Contents contents;
  // The known mark is kept even if the log turns out not to match, because `plan` derives the next
  // id from it.
  mark_ = known;
  file_ = {};
  known_.clear();
  std::string text;
  static_cast<void>(platform::read_contents(log_path(), text));
  std::string_view log = text;
  // The first record must be the beginning with the id that CNTL names. `substr` cuts the sizes
  // off the expected record, leaving the kind byte and four bytes of number, which is the form
  // `take_record` returns.
  if (take_record(log) != number_record(kBegin, uint32_t(known.id)).substr(kSizeBytes, 5))
    return {};
  // The beginning is record 0 and already counted. With `known.records` at 3, records 0 to 2 are
  // in CNTL, and changes are reported from record 3 on.
  int32_t count = 1;
  for (std::string_view data; !(data = take_record(log)).empty(); ++count) {
    const auto kind = Kind(take(data, 1));
    Change change;
    if (kind == kKnown || kind == kKept) {
      ThroughputEntry page = page_of(data);
      change.kept = page.number;
      contents.pages[page.number] = std::move(page);
    } else if (kind == kForgotten) {
      contents.pages.erase(uint32_t(take(data)));
    } else {
      while (!data.empty()) change.active.push_back(uint32_t(take(data)));
    }
    // Pages are gathered from the whole log, but changes only from what CNTL lacks. A page kept
    // and then forgotten still yields its change, with no entry in `pages`; a `kListed` record
    // yields neither.
    const bool changes = kind == kKept || kind == kActive;
    if (changes && count >= known.records) contents.changes.push_back(std::move(change));
  }
  return contents;
}

void ThroughputLog::plan(const std::deque<ThroughputEntry>& kept) {
  file_ = {};
  // Ids run from 1 to INT32_MAX and then start at 1 again, so 0, the default mark, is not given to
  // a log made here. The 1 counts the beginning record.
  mark_ = {mark_.id % INT32_MAX + 1, 1};
  known_.clear();
  planned_ = number_record(kBegin, uint32_t(mark_.id));
  for (const ThroughputEntry& page : kept) {
    if (!tells_all(page)) continue;
    planned_ += page_record(kKnown, page);
    known_.insert(page.number);
    ++mark_.records;
  }
}

void ThroughputLog::begin() {
  using namespace platform;
  if (planned_.empty()) return;
  // The text goes to a new file that then replaces the old log, so a failure before that leaves
  // the old one whole. `planned_` is emptied as well, which makes a second call do nothing.
  const std::string text = std::exchange(planned_, {}), fresh = log_path() + ".NEW";
  if (open_file(fresh, kWrite | kCreate | kTruncate, file_) != Error::none ||
      write_at(file_, 0, text.data(), text.size()) != Error::none ||
      replace_file(fresh, log_path()) != Error::none) {
    // With the file closed, `add` and `sync` answer false until another `plan` and `begin`
    // succeed.
    file_ = {};
  }
  end_ = std::ssize(text);
}

bool ThroughputLog::add(const std::string& records, int32_t count) {
  if (!file_.is_open() || mark_.records > INT32_MAX - count ||
      write_at(file_, end_, records.data(), records.size()) != Error::none) {
    return false;
  }
  // Moves only after a complete write, so whatever a failed one left behind is overwritten by the
  // next.
  end_ += std::ssize(records);
  mark_.records += count;
  return true;
}

bool ThroughputLog::add_kept(const ThroughputEntry& page) {
  if (!tells_all(page)) {
    // The change must be told, but not the details, since they would be incomplete. Both records
    // go in one write and count as two, to keep `mark_.records` in step with `read`.
    return add(page_record(kKept, page) + number_record(kForgotten, page.number), 2);
  }
  known_.insert(page.number);
  return add(page_record(kKept, page), 1);
}

bool ThroughputLog::add_active(const std::vector<uint32_t>& pages) {
  std::string data;
  for (uint32_t page : pages) put(data, page);
  return add(record(kActive, data), 1);
}

bool ThroughputLog::sync() {
  return file_.is_open() && sync_file(file_) == Error::none;
}

bool ThroughputLog::forget(uint32_t page) {
  // A page the log does not describe needs no record, and that counts as success.
  return known_.erase(page) == 0 || add(number_record(kForgotten, page), 1);
}

}  // namespace rip
