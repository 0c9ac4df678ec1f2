// What remote consumers are told, as plain values.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <variant>

namespace rip {

// In the numbers that clients know them by.
enum class ProgressType : uint32_t {
  publishing,
  bound,    // the job's file, once its size is known
  unbound,  // and before that
  crd_generation,
  recombination,
  screening_generation,
  trapping_transfer,
  trapping_generation,
  paint_to_disk,
  output,
};
enum class JobEvent : uint32_t {
  started,
  ripped_page,
  finished,
  inputs_enabled,
  name,
  page_buffer
};

constexpr int32_t kNoJob = -1;

namespace event {

struct JobStarted {
  int32_t job;
};
struct JobRippedPage {
  int32_t job, page;
};
struct JobFinished {
  int32_t job;
  bool failed;
};
struct JobName {
  int32_t job;
  std::string name;
};
struct PageBufferRipped {
  int32_t job, page;
  std::string path, title, separation;
  int32_t x_resolution, y_resolution, width, height;
};
struct InputsEnabled {
  bool enabled;
};
struct ShuttingDown {};
struct MonitorText {
  static constexpr size_t kLongest = 64 << 10;  // far below what an ORB takes in one message

  int32_t job;
  std::string text;
};
struct ProgressStart {
  ProgressType type;
};
struct ProgressUpdate {
  ProgressType type;
  int32_t job, page;
  int64_t done, second, total;
  std::string title;
};
struct ProgressEnd {
  ProgressType type;
};

}  // namespace event

using NotificationEvent =
    std::variant<event::JobStarted, event::JobRippedPage, event::JobFinished, event::JobName,
                 event::PageBufferRipped, event::InputsEnabled, event::ShuttingDown,
                 event::MonitorText, event::ProgressStart, event::ProgressUpdate,
                 event::ProgressEnd>;

// What a consumer wants, a bit for each thing that there is to hear of.
using Topics = uint32_t;
constexpr int kFirstProgressTopic = 8;
constexpr Topics kJobTopics = 0x3F, kProgressTopics = 0x3FF << kFirstProgressTopic;
constexpr Topics kMonitorTopic = 1 << 6, kRipStatusTopic = 1 << 7;

constexpr Topics topic_of(JobEvent event) {
  return Topics{1} << uint32_t(event);
}
constexpr Topics topic_of(ProgressType type) {
  return Topics{1} << (kFirstProgressTopic + uint32_t(type));
}

}  // namespace rip
