// Output waits while the operator changes what it accounts for.
#pragma once

#include "app/shell/output/throughput.h"

namespace rip {

class OutputPause {
 public:
  OutputPause() = default;
  ~OutputPause() {
    if (was_enabled_) EnableOutput();
  }
  OutputPause(const OutputPause&) = delete;
  OutputPause& operator=(const OutputPause&) = delete;

 private:
  const bool was_enabled_ = DisableOutput();
};

}  // namespace rip
