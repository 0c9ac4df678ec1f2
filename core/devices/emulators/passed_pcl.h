// The pictures of a plot. Plotters take them in PCL, between the lines, and here they are passed
// over. Their data may look like anything, also like the end of the plot.
#pragma once

#include <algorithm>

#include "core/devices/emulators/pcl_commands.h"
#include "core/devices/emulators/translation.h"

namespace rip {

class PassedPcl {
 public:
  uint32_t data_left() const { return static_cast<uint32_t>(data_left_); }
  bool in_data() const { return data_left_ > 0; }
  bool in_picture() const { return in_data() && parameter_ == '*' && group_ == 'b'; }
  bool in_command() const { return in_data() || step_ >= Step::group; }

  // With the byte behind an escape.
  void begin_command(uint8_t parameter) {
    parameter_ = parameter;
    group_ = 0;
    count_ = 0;
    step_ = parameter >= '!' && parameter <= '/' ? Step::group : Step::none;
  }

  // Whether the plot goes on behind this byte.
  bool take(uint8_t byte) {
    if (in_data()) {
      --data_left_;
      return false;
    }
    if (byte == kEscapeCode) {
      step_ = Step::parameter;
      return false;
    }
    switch (step_) {
      case Step::none:
        return false;
      case Step::parameter:
        begin_command(byte);
        return false;
      case Step::group:
        step_ = Step::value;
        if (byte < '`') return take_value(byte);
        group_ = byte;
        return false;
      default:
        return take_value(byte);
    }
  }

 private:
  enum class Step : uint8_t { none, parameter, group, value };

  // Signs and fractions are for other values than counts. A small letter goes on with the next
  // command of the same group.
  bool take_value(uint8_t byte) {
    if (is_ascii_digit(byte)) count_ = std::min<int64_t>(count_ * 10 + byte - '0', INT32_MAX);
    if (byte < '@') return false;
    const bool goes_on = byte >= '`';
    const uint8_t terminator = goes_on ? byte - 32 : byte;
    const pcl::Command* command = pcl::find_command(parameter_, group_, terminator);
    if (pcl::counts_data(command, parameter_, group_, terminator)) data_left_ = count_;
    count_ = 0;
    if (!goes_on) step_ = Step::none;
    return parameter_ == '%' && terminator == 'B';
  }

  Step step_ = Step::none;
  uint8_t parameter_ = 0, group_ = 0;
  int64_t count_ = 0, data_left_ = 0;
};

}  // namespace rip
