// The watch over the job's file.
#include "app/shell/jobs/job_file.h"

#include <optional>
#include <string>

#include "app/shell/jobs/running_job.h"
#include "framework/dv_paths.h"
#include "platform/files.h"

namespace rip {
namespace {

std::string path;

std::optional<platform::FileInfo> look() {
  platform::FileInfo info;
  const bool there = !path.empty() && stat_path(path, info) == platform::Error::none;
  return there && info.is_regular ? std::optional(info) : std::nullopt;
}
std::optional<platform::FileInfo> at_start;

}  // namespace

void WatchJobFile(std::string_view name) {
  path = name.empty() ? "" : build_dv_path(name, PathUse::exact);
  at_start = look();
}

bool IsJobFileOverwritten() {
  const auto now = at_start ? look() : std::nullopt;
  return now && now->device == at_start->device && now->identity == at_start->identity &&
         (now->size != at_start->size || now->modified != at_start->modified);
}

bool FailIfOverwritten() {
  if (!IsJobFileOverwritten()) return false;
  FlagJobError();
  NoteJobError(kOverwritten);
  return true;
}

}  // namespace rip
