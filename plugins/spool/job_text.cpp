// The line that opens and runs a spooled file.
#include "plugins/spool/job_text.h"

#include "plugins/support/host_records.h"

namespace rip::plugin::spool {
namespace {

constexpr size_t kLongestName = 2048;

// Texts go in by their lengths, so nothing in a file's name can be taken for a command.
constexpr const char* kJobText =
    "/TsnConfigProvider /ProcSet findresource begin %d mountifneeded %s %d readtmpstring %s mark "
    "/PS /GIF /JFIF /PDF /EPS /TIFF /FLAT openreadfile userdict /openedfile 2 index put statusdict "
    "begin dup (%%stdout) (w) file setstdio end statusdict /jobname %d readtmpstring %s dup length "
    "string copy end put cvx serverdict /switchexecmode get statusdict /softwareiomode get exec "
    "get exec userdict /openedfile get closefile";

// With both its percent signs; empty when it has none.
std::string device_part(const std::string& name) {
  if (!name.starts_with('%')) return {};
  for (size_t i = 1; i < name.size(); i += name[i] == '\\' ? 2 : 1) {
    if (name[i] == '%') return name.substr(0, i + 1);
  }
  return {};
}

}  // namespace

std::string spool_job_text(const std::string& folder, const std::string& name) {
  const HostText converted;
  uint32_t mapped = 0;
  host::PutPsFileNameEx(converted, (folder + name).c_str(), &mapped);
  const std::string file = converted.text(), device = device_part(file);
  if (device.empty() || file.size() > kLongestName) return {};
  return host_format(kJobText, int32_t(device.size()), device, int32_t(file.size()), file,
                     int32_t(name.size()), name);
}

}  // namespace rip::plugin::spool
