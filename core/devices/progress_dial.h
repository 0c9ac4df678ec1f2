// One activity that the operator sees on the progress device.
#pragma once

#include <cstdint>

namespace rip {

class ProgressDial {
 public:
  ProgressDial() = default;
  ~ProgressDial() { close(); }
  ProgressDial(const ProgressDial&) = delete;
  ProgressDial& operator=(const ProgressDial&) = delete;

  // Nothing happens without a progress device, or when it doesn't know the activity.
  void open(const char* activity, int64_t total);
  void show(int64_t done);
  void show_waiting(int64_t amount);  // what is on its way
  void close();

 private:
  int32_t handle_ = -1;
};

}  // namespace rip
