// Output waits while the operator changes what it accounts for. That is no setting of his: should
// the program end meanwhile, the next start finds it as he has left it.
#pragma once

#include "app/shell/output/output_control.h"
#include "app/shell/output/throughput.h"

namespace rip {

class OutputPause {
 public:
  OutputPause() { ++output_pauses; }
  ~OutputPause() {
    --output_pauses;
    OutputNextPage();
  }
  OutputPause(const OutputPause&) = delete;
  OutputPause& operator=(const OutputPause&) = delete;
};

}  // namespace rip
