// How an operator sets up a spool folder: the record that the program keeps for each channel.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "host/plugins/plugin.h"

namespace rip::plugin::spool {

struct SpoolConfig {
  static constexpr size_t kTextSize = 252;

  char folder[kTextSize];
  int32_t create;  // missing folders
  int32_t warn;    // of a missing spool folder with an alert
  char error_folder[kTextSize];
  int32_t delete_failed;
  char complete_folder[kTextSize];
  int32_t delete_complete;
  char prefixes[kTextSize];  // with commas between them
  int32_t exclude;           // files that begin with those
  int32_t scan;              // seconds from one look into the folder to the next
  int32_t size_wait;         // seconds that a file must stay as it is
  int32_t group_tiffit;
};
static_assert(sizeof(SpoolConfig) == 1040 && offsetof(SpoolConfig, scan) == 1028);

enum KeyRow : int32_t {
  kFolderRow = 0,
  kCreateRow = 1,
  kErrorRow = 3,
  kCompleteRow = 5,
  kScanRow = 9,
  kSizeWaitRow = 10,
};
constexpr int32_t kMostSeconds = 999999;

std::span<const ConfigKey> spool_keys();
std::span<const DialogItem> spool_dialog_items();
SpoolConfig default_spool_config();

// The files in a spool folder that are no jobs.
class Exclusions {
 public:
  Exclusions() = default;
  explicit Exclusions(const SpoolConfig& config);

  bool excludes(std::string_view name) const;
  int32_t prefix_count() const { return prefix_count_; }

 private:
  std::vector<std::string> items_;
  int32_t prefix_count_ = 0;
  bool anywhere_ = false;  // in the name, not only at its start
};

}  // namespace rip::plugin::spool
