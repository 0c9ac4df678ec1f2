// The figures of dials and queues.
#include "app/shell/windows/figures.h"

#include <algorithm>

#include "app/shell/monitor.h"

namespace rip {

std::string FormatSize(uint64_t bytes) {
  const double kilobytes = double(bytes) / 1024;
  if (kilobytes > 1048576) return message_text("%.2fGb", kilobytes / 1048576);
  if (kilobytes > 10240) return message_text("%.1fMb", kilobytes / 1024);
  return message_text("%.0fKb", kilobytes);
}

std::string FormatElapsed(int64_t seconds) {
  const auto all = int32_t(std::clamp<int64_t>(seconds, 0, INT32_MAX));
  if (all < 3600) return FwFormat(FormatMode::plain, "%d:%02d", all / 60, all % 60);
  return FwFormat(FormatMode::plain, "%d:%02d:%02d", all / 3600, all / 60 % 60, all % 60);
}

std::string FormatBytesRead(int64_t bytes, int64_t total) {
  auto kilobytes = [](int64_t size) {
    return int32_t(std::clamp<int64_t>(size / 512 + 1, 0, 2LL * INT32_MAX) / 2);
  };
  if (bytes <= INT32_MAX) {
    return total > 0 ? message_text("%dKb (%dKb)", kilobytes(bytes), kilobytes(total))
                     : message_text("%dKb", kilobytes(bytes));
  }
  const double megabytes = double(bytes) / 1048576;
  return total > 0 ? message_text("%.2fMb (%dKb)", megabytes, kilobytes(total))
                   : message_text("%.2fMb", megabytes);
}

double ShareOf(int64_t part, int64_t total) {
  return total > 0 ? std::clamp(double(part) / double(total), 0.0, 1.0) : 0;
}

}  // namespace rip
