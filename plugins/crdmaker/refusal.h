// Why no dictionary can be made. It is thrown as far as the entry point, which tells the operator.
#pragma once

#include <stdexcept>
#include <string>

namespace rip::plugin::crdmaker {

struct Refusal : std::runtime_error {
  using std::runtime_error::runtime_error;
};

inline void require(bool condition, const char* otherwise) {
  if (!condition) throw Refusal(otherwise);
}

}  // namespace rip::plugin::crdmaker
