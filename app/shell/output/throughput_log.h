// CNTL.LOG in the folder of page buffers: how the queues have changed since CNTL was written, and
// what a start must know of pages that are out and only kept. There may be hundreds of thousands:
// neither does a start open them, nor does each new page have all of them written again.
#pragma once

#include <deque>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "app/shell/output/throughput.h"
#include "platform/files.h"

namespace rip {

// CNTL says with this which log continues it, and how many records of that it knows already.
struct ThroughputLogMark {
  int32_t id = 0;
  int32_t records = 0;
};

class ThroughputLog {
 public:
  struct Change {
    // The page is out, and the last of the Held queue; or this is the Active queue now.
    std::optional<uint32_t> kept;
    std::vector<uint32_t> active = {};
  };
  struct Contents {
    std::unordered_map<uint32_t, ThroughputEntry> pages = {};
    std::vector<Change> changes = {};
  };
  // Of a log that CNTL does not name nothing counts.
  Contents read(const ThroughputLogMark& known);

  // A new log begins with these pages. Nothing can be added before `begin`, for which CNTL must
  // have its mark.
  void plan(const std::deque<ThroughputEntry>& kept);
  void begin();
  const ThroughputLogMark& mark() const { return mark_; }

  // False when it can't be written: then CNTL has to be.
  bool add_kept(const ThroughputEntry& page);
  bool add_active(const std::vector<uint32_t>& pages);
  bool sync();
  // The page has to be opened again. False where the log would go on to tell what it was.
  bool forget(uint32_t page);

 private:
  bool add(const std::string& records, int32_t count);

  ThroughputLogMark mark_;
  std::string planned_;
  platform::File file_;
  int64_t end_ = 0;  // of what is whole
  std::unordered_set<uint32_t> known_;
};

}  // namespace rip
