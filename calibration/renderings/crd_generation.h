// Has a plug-in make a rendering dictionary, while the rest of the program goes on.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>

#include "calibration/renderings/crd_criteria.h"
#include "core/devices/progress_dial.h"

namespace rip {

// A line for the monitor. Always `ioerror`, so that a refusal is one statement.
DeviceError crd_refuse(const std::string& reason);

struct LoadedCrdRequest;

// Whatever goes wrong is said on the monitor, and ends it. A plug-in works on one at a time, so
// starting one ends the one before.
class CrdGeneration {
 public:
  CrdGeneration();
  ~CrdGeneration();

  DeviceError crd_generation_start(const CrdCriteria& criteria);
  // PostScript that leaves the dictionary on the stack. Only the last buffer is not filled.
  DeviceError read(std::span<char> buffer, size_t& count);

 private:
  DeviceError call(Selector selector, void* block);
  void release();

  std::unique_ptr<LoadedCrdRequest> loaded_;  // while the plug-in is at work
  ProgressDial dial_;
  int64_t expected_ = 0, written_ = 0;  // bytes
  bool complete_ = false;
};

// What the plug-in has recorded while it converted the colour to analyse. Nothing, without a word,
// where the criteria name something that can't be loaded.
std::optional<std::string> crd_analysis(const CrdCriteria& criteria);

}  // namespace rip
