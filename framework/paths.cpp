// Names of files and folders.
#include "framework/paths.h"

namespace rip {

std::string_view FwFileLeafname(std::string_view path) {
  return path.substr(path.rfind('/') + 1);  // from the start where there is none
}

std::string_view FwFileParent(std::string_view path) {
  return path.substr(0, path.rfind('/') + 1);
}

bool FwFileEnsureTrailingSeparator(std::string& path) {
  if (path.empty() || path.back() == '/') return false;
  path += '/';
  return true;
}

bool FwFileStripTrailingSeparator(std::string& path) {
  if (!FwFileIsFolder(path)) return false;
  path.pop_back();
  return true;
}

std::string FwFileJoin(std::string_view path, std::string_view element) {
  std::string joined(path);
  FwFileEnsureTrailingSeparator(joined);
  if (element.starts_with('/')) element.remove_prefix(1);
  return joined += element;
}

bool FwFileReplaceExtension(std::string& path, std::string_view extension) {
  size_t stop = path.rfind('.');
  if (stop == std::string::npos || path.find('/', stop) != std::string::npos) return false;
  path.resize(extension.empty() ? stop : stop + 1);
  path += extension;
  return true;
}

}  // namespace rip
