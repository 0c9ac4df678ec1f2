// Lines of lists.
#include "tools/pluginstaller/package.h"

#include <algorithm>

#include "framework/paths.h"

namespace rip {
namespace {

// Splits the package list and the list of RIP folders into lines, and forms the name that a source
// gets inside a RIP. It works on text alone and never looks at the disk. Empty lines are kept
// here, because both lists tell by a line's number what it means.
std::vector<std::string> lines_of(std::string_view text) {
  std::vector<std::string> lines;
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    std::erase(lines.emplace_back(text.substr(0, end)), '\r');
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return lines;
}

std::string without_separators_at_end(std::string_view path) {
  // For nothing but slashes, npos + 1 wraps to 0 and the result is empty.
  return std::string(path.substr(0, path.find_last_not_of('/') + 1));
}

}  // namespace

PackageList parse_package_list(std::string_view text) {
  const std::vector<std::string> lines = lines_of(text);
  PackageList list;
  if (!lines.empty()) list.folder = lines[0];
  for (size_t i = 1; i < lines.size(); ++i) {
    if (!lines[i].empty()) (i % 2 ? list.sources : list.targets).push_back(lines[i]);
  }
  return list;
}

std::vector<std::string> parse_rip_list(std::string_view text) {
  const std::vector<std::string> lines = lines_of(text);
  std::vector<std::string> folders;
  for (size_t i = 0; i < lines.size(); i += 2) {
    const std::string folder = without_separators_at_end(lines[i]);
    // "/a/DV/" and "/a/DV" are one folder by now and are listed once.
    if (!folder.empty() && !std::ranges::count(folders, folder)) folders.push_back(folder);
  }
  return folders;
}

std::string installed_name(std::string_view source, std::string_view target) {
  const std::string leaf(FwFileLeafname(without_separators_at_end(source)));
  const std::string name = "/" + std::string(target) + "/" + leaf;
  // The slashes at both ends let ".." be found as a whole part anywhere: a target of "../x" is
  // refused, "a..b" is not.
  const bool stays = !leaf.empty() && leaf != "." && (name + "/").find("/../") == name.npos &&
                     name.find('\0') == name.npos;
  // Source "/p/Foo/" and target "Inputs" give "Inputs/Foo", without a leading slash.
  return stays ? name.substr(name.find_first_not_of('/')) : "";
}

}  // namespace rip
