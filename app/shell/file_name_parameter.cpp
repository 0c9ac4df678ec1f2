// Names of files as documents give them.
#include "app/shell/file_name_parameter.h"

#include <optional>
#include <string>

#include "framework/dv_paths.h"
#include "framework/paths.h"

namespace rip {
namespace {

// Nothing for a path that climbs above the top.
std::optional<std::string> without_climbing(std::string_view path) {
  std::string result;
  while (!path.empty()) {
    std::string_view element = path.substr(0, path.find('/'));
    // The last element has no '/' behind it; the minimum keeps the cut within what is left.
    path.remove_prefix(std::min(element.size() + 1, path.size()));
    if (element == "..") {
      if (result.empty()) return {};
      // A result that isn't empty starts with '/', so one is found. "a//b/../c" grows to "/a/b",
      // shrinks to "/a" and ends as "/a/c".
      result.resize(result.rfind('/'));
    } else if (!element.empty()) {
      result += "/" + std::string(element);
    }
  }
  return result;
}

}  // namespace

FileNameResult ConvertFileNameParameter(FileNameParameter& parameter) {
  if (parameter.length <= 0) return FileNameResult::out_of_range;
  std::string name(parameter.text, static_cast<size_t>(parameter.length));
  if (name.starts_with("\xFE\xFF") || (parameter.forms & FileNameParameter::kUnknown)) {
    return FileNameResult::not_convertible;
  }
  if (!(parameter.forms & (FileNameParameter::kPortable | FileNameParameter::kNative))) {
    return FileNameResult::malformed;
  }
  // A relative name is put behind the folder of the document that names it before ".." is
  // resolved, so it may climb out of that folder but not above the top.
  if (!FwFileIsAbsolute(name)) {
    std::string base = parameter.base_name;
    if (std::string_view(parameter.base_device) == "/") base.insert(0, "%/%");
    name.insert(0, FwFileParent(build_dv_path(base, PathUse::exact)));
  }
  std::optional<std::string> path = without_climbing(name);
  if (!path || path->empty() || path->find('\0') != std::string::npos) {
    return FileNameResult::malformed;
  }
  const std::string result = PutPsFileNameEx(*path, false);
  // Both sizes count bytes without a closing null, and none is written. Where there is no room,
  // the buffer and `result_size` stay as they were.
  if (std::ssize(result) > parameter.result_size) return FileNameResult::out_of_range;
  parameter.result_size = static_cast<int64_t>(result.copy(parameter.result, result.size()));
  return FileNameResult::done;
}

}  // namespace rip
