// Names of files on PostScript devices.
#include "framework/ps_path.h"

namespace rip {
namespace {

// Where the character stands without a backslash before it, or the end.
size_t find_unescaped(std::string_view name, char wanted) {
  // A backslash is stepped over together with the character it protects: in a\/b/c the search for
  // '/' passes index 2 and answers 4.
  size_t i = 0;
  while (i < name.size() && name[i] != wanted) i += name[i] == '\\' ? 2 : 1;
  // A backslash at the very end moves i one past the size; callers need exactly size() to tell
  // that nothing was found.
  return i < name.size() ? i : name.size();
}

}  // namespace

std::string_view FwPsPathSkipDevice(std::string_view name) {
  if (!name.starts_with('%')) return name;
  name.remove_prefix(1);
  size_t end = find_unescaped(name, '%');
  return end == name.size() ? std::string_view() : name.substr(end + 1);
}

std::string_view FwPsPathLeafName(std::string_view name) {
  std::string_view path = FwPsPathSkipDevice(name);
  // A name with nothing behind its device is answered whole, so an empty answer always means that
  // the name ends in '/'.
  if (path.empty()) return name;
  for (;;) {
    size_t slash = find_unescaped(path, '/');
    if (slash == path.size()) return path;
    path.remove_prefix(slash + 1);
  }
}

bool FwPsPathEnsureTrailingSlash(std::string& name) {
  if (FwPsPathSkipDevice(name).empty() || FwPsPathLeafName(name).empty()) return false;
  name += '/';
  return true;
}

std::string_view FwPsPathTakeElement(std::string_view& path) {
  std::string_view element = path.substr(0, find_unescaped(path, '/'));
  // The caller has to remove the '/' itself, or the next call takes an empty element and gets no
  // further.
  path.remove_prefix(element.size());
  return element;
}

std::string FwPsPathEscaped(std::string_view name) {
  std::string escaped;
  for (char c : name) {
    if (c == '%' || c == '/' || c == '\\') escaped += '\\';
    escaped += c;
  }
  return escaped;
}

std::string FwPsPathUnescaped(std::string_view name) {
  std::string plain;
  for (size_t i = 0; i < name.size(); ++i) {
    if (name[i] == '\\' && i + 1 < name.size()) ++i;
    plain += name[i];
  }
  return plain;
}

}  // namespace rip
