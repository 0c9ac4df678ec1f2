// What has been worked out about fonts and is kept for their next glyph, the last used first.
#pragma once

#include "memory/mm.h"

namespace rip {

// The records lie in the temporary pool, and have a member `next`.
template <typename Record>
class KeptRecords {
 public:
  template <typename Wanted>
  Record* find(Wanted&& wanted) {
    for (Record** link = &first_; *link; link = &(*link)->next) {
      Record* record = *link;
      if (!wanted(*record)) continue;
      *link = record->next;
      return put_first(record);
    }
    return nullptr;
  }

  Record* add(PoolPtr<Record> record) { return put_first(record.release()); }

  // Asks about the records from the last used on. True when any was freed.
  template <typename Unwanted>
  bool drop(Unwanted&& unwanted) {
    bool any = false;
    for (Record** link = &first_; *link;) {
      Record* record = *link;
      if (unwanted(*record)) {
        *link = record->next;
        PoolDelete<Record>{mm_pool_temp}(record);
        any = true;
      } else {
        link = &record->next;
      }
    }
    return any;
  }
  bool keep_only(size_t count) {
    size_t seen = 0;
    return drop([&](const Record&) { return ++seen > count; });
  }

  // At start-up: the memory of an earlier run is gone.
  void forget() { first_ = nullptr; }

 private:
  Record* put_first(Record* record) {
    record->next = first_;
    return first_ = record;
  }

  Record* first_ = nullptr;
};

}  // namespace rip
