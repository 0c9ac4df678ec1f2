// The language's own words, for what the program itself runs in the middle of a job.
#pragma once

#include "core/interp/dictionary_stack.h"

namespace rip {

// While it lives, names mean what systemdict says, whatever the job has called `get` or `pop`.
class SystemWords {
 public:
  SystemWords() : below_(dictionary_stack.count()), ready_(dictstack_push(systemdict)) {}
  ~SystemWords() {
    while (dictionary_stack.count() > below_) dictstack_pop();
  }
  SystemWords(const SystemWords&) = delete;
  SystemWords& operator=(const SystemWords&) = delete;

  bool ready() const { return ready_; }  // or an error is pending

 private:
  int below_;
  bool ready_;
};

}  // namespace rip
