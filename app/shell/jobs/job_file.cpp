// The watch over the job's file.
#include "app/shell/jobs/job_file.h"

#include <optional>
#include <string>

#include "app/shell/jobs/running_job.h"
#include "framework/dv_paths.h"
#include "framework/file_system.h"
#include "platform/files.h"

namespace rip {
namespace {

// Remembers how the job's file looked before it was opened and compares that with what has the
// same path later. Another device or identity means that the file was replaced; the same identity
// with another size or time means that it was overwritten. Without a first look both questions
// answer false.
std::string path;

std::optional<platform::FileInfo> look() {
  platform::FileInfo info;
  const bool there = !path.empty() && stat_path(path, info) == platform::Error::none;
  return there && info.is_regular ? std::optional(info) : std::nullopt;
}
std::optional<platform::FileInfo> at_start;
FpFileInfo info_at_start;

bool is_same_file(const platform::FileInfo& a, const platform::FileInfo& b) {
  return a.device == b.device && a.identity == b.identity;
}
// Reads at_start unchecked: callers come here only with a second look, which they take only when
// there was a first.
bool is_as_it_was(const platform::FileInfo& now) {
  return now.size == at_start->size && now.modified == at_start->modified;
}

}  // namespace

void WatchJobFile(std::string_view name) {
  path = name.empty() ? "" : build_dv_path(name, PathUse::exact);
  at_start = look();
  fwError none;
  // The two records are kept together or not at all, as at_start alone tells whether info_at_start
  // is valid.
  if (at_start && !FwFileGetInfo(none, path, info_at_start)) at_start.reset();
}

bool IsJobFileReplaced() {
  const auto now = at_start ? look() : std::nullopt;
  // Some network volumes number their files anew at each look.
  return now && !is_same_file(*now, *at_start) && !is_as_it_was(*now);
}

const FpFileInfo* JobFileWhenOpened() {
  return at_start ? &info_at_start : nullptr;
}

bool IsJobFileOverwritten() {
  // A file that is gone by now gives no look, and so does not count as overwritten.
  const auto now = at_start ? look() : std::nullopt;
  return now && is_same_file(*now, *at_start) && !is_as_it_was(*now);
}

bool FailIfOverwritten() {
  if (!IsJobFileOverwritten()) return false;
  FlagJobError();
  NoteJobError(kOverwritten);
  return true;
}

}  // namespace rip
