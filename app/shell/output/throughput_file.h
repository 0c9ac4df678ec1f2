// CNTL in the folder of page buffers: the order of the queues, and their settings.
#pragma once

#include <vector>

#include "app/shell/output/throughput_log.h"
#include "framework/config/config_tree.h"

namespace rip {

struct ThroughputFile {
  ThroughputSettings settings;
  std::vector<uint32_t> active = {}, held = {};
  // Of the held ones those that still owe copies, those of them that have failed, and those whose
  // files are to be deleted.
  std::vector<uint32_t> owed = {}, failed = {}, removed = {};
  ThroughputLogMark log = {};
};

// What a file lacks, and what is wrong in it, stays as it is. Answers the first key that is wrong.
std::string_view ReadThroughputTree(const FwCfgNode& root, ThroughputFile& state);
// False where there is no file. A damaged one is named to the operator, and set aside.
bool ReadThroughputFile(ThroughputFile& state);
bool WriteThroughputFile(const ThroughputFile& state);

}  // namespace rip
