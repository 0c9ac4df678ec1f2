// The hooks of the remote interface. An event that nobody wants is not even made.
#include "remote/hooks/hooks.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <utility>

#include "framework/plugin_records.h"
#include "remote/hooks/link.h"

namespace rip {

RemoteServices remote_services;
const RemoteServer* remote_server;
std::atomic<Topics> wanted_topics;

namespace {

constexpr int kJobDial = 0, kDials = 10;
constexpr int32_t kDrainBudget = 10;

bool started = false, persistent = false;
std::string iiop_host;
HostPolicy host_policy = HostPolicy::ip;
// Dials change their type while they are open: these have been announced and not ended.
std::array<Topics, kDials> open_progress;

bool is_wanted(Topics topics) {
  return wanted_topics.load(std::memory_order_relaxed) & topics;
}

template <typename Make>
[[gnu::noinline]] void make_and_post(Topics topics, Make make) {
  if (started) remote_server->post(topics, make());
}

template <typename Make>
void post(Topics topics, Make make) {
  if (is_wanted(topics)) make_and_post(topics, make);
}

template <size_t size>
std::string text_of(const char (&field)[size]) {
  return {field, std::ranges::find(field, '\0')};
}

std::optional<ProgressType> remote_progress_type(const RemoteDial& dial) {
  using enum ProgressType;
  switch (dial.kind) {
    case kJobDial:
      return dial.bound ? bound : unbound;
    case 1:
      return screening_generation;
    case 2:
      if (dial.title == "Trapping transfer") return trapping_transfer;
      if (dial.title == "Trap generation") return trapping_generation;
      return {};
    case 3:
      return recombination;
    case 4:
      return output;
    case 6:
      return paint_to_disk;
    case 8:
      return publishing;
    case 9:
      return crd_generation;
    default:
      return {};
  }
}

// Those that the type's update shows.
unsigned changes_of_interest(ProgressType type) {
  constexpr unsigned kShare = RemoteDial::kDone | RemoteDial::kTotal;
  switch (type) {
    case ProgressType::publishing:
      return 0;
    case ProgressType::bound:
      return kShare | RemoteDial::kTitle;
    case ProgressType::unbound:
      return kShare | RemoteDial::kSecond | RemoteDial::kTitle;
    case ProgressType::output:
      return kShare | RemoteDial::kSecond;
    default:
      return kShare;
  }
}

void post_start(const RemoteDial& dial, ProgressType type) {
  open_progress[dial.kind] |= topic_of(type);
  post(topic_of(type), [=] { return event::ProgressStart{type}; });
}

void post_ends(const RemoteDial& dial) {
  const Topics open = std::exchange(open_progress[dial.kind], 0);
  for (auto type = ProgressType::publishing; type <= ProgressType::output;
       type = ProgressType(uint32_t(type) + 1)) {
    if (open & topic_of(type)) post(topic_of(type), [=] { return event::ProgressEnd{type}; });
  }
}

[[gnu::noinline]] void post_text(std::string_view text, int32_t job) {
  constexpr size_t kPiece = event::MonitorText::kLongest;
  for (size_t at = 0; at < text.size(); at += kPiece) {
    post(kMonitorTopic, [&] {
      return event::MonitorText{job, std::string(text.substr(at, kPiece))};
    });
  }
}

[[gnu::noinline]] void post_update(const RemoteDial& dial) {
  const std::optional<ProgressType> type = remote_progress_type(dial);
  if (!type) return;
  if (!(open_progress[dial.kind] & topic_of(*type))) {
    if (dial.kind != kJobDial) post_ends(dial);  // a job stays unbound when it is bound, too
    post_start(dial, *type);
  }
  if (!(dial.changes & changes_of_interest(*type))) return;
  post(topic_of(*type), [&] {
    return event::ProgressUpdate{
        *type, dial.job, dial.page, dial.done, dial.second, dial.total, std::string(dial.title)};
  });
}

}  // namespace

void remote_instance_set_persistent(bool is_persistent) {
  persistent = is_persistent;
}

bool remote_set_iiop_host(std::string_view host) {
  return !iiop_host.assign(host).empty();
}

bool remote_set_iiop_host_policy(std::string_view policy) {
  constexpr std::string_view kPolicies[] = {"ip", "fqdn", "hostname"};
  const auto* found = std::ranges::find(kPolicies, policy);
  if (found == std::end(kPolicies)) return false;
  host_policy = HostPolicy(found - kPolicies);
  return true;
}

void register_remote_devices() {
  if (remote_server) remote_server->register_devices();
}

const char* rip_remote_start(std::string_view client_reference, int base_port, int instance,
                             std::string_view naming_host) {
  if (!remote_server) return "Failed to start PELORN interface";
  const char* failure = remote_server->start({.client_reference = std::string(client_reference),
                                              .naming_host = std::string(naming_host),
                                              .iiop_host = iiop_host,
                                              .policy = host_policy,
                                              .base_port = base_port,
                                              .instance = persistent ? instance : -1});
  started = !failure;
  return failure;
}

const char* rip_remote_register_services() {
  return started ? remote_server->register_services() : nullptr;
}

void rip_remote_stop() {
  post(kRipStatusTopic, [] { return event::ShuttingDown{}; });
  if (std::exchange(started, false)) remote_server->stop();
}

bool remote_interface_started() {
  return started;
}

bool remote_instance_is_persistent() {
  return persistent;
}

bool remote_drain_tick() {
  if (started) remote_server->drain_commands(kDrainBudget);
  return false;
}

void remote_job_started(int32_t job) {
  post(topic_of(JobEvent::started), [=] { return event::JobStarted{job}; });
}

void remote_job_ripped_page(int32_t job, int32_t page) {
  post(topic_of(JobEvent::ripped_page), [=] { return event::JobRippedPage{job, page}; });
}

void remote_job_finished(int32_t job, bool failed) {
  post(topic_of(JobEvent::finished), [=] { return event::JobFinished{job, failed}; });
}

void remote_job_name(int32_t job, std::string_view name) {
  post(topic_of(JobEvent::name), [=] { return event::JobName{job, std::string(name)}; });
}

void remote_input_channels_enabled(bool enabled) {
  for (Topics topic : {kRipStatusTopic, topic_of(JobEvent::inputs_enabled)}) {
    post(topic, [=] { return event::InputsEnabled{enabled}; });
  }
}

void remote_monitor_text(std::string_view text, int32_t job) {
  if (is_wanted(kMonitorTopic)) post_text(text, job);
}

void remote_page_buffer_ripped(const PageHeader& page, std::string_view folder,
                               std::string_view file) {
  if (!persistent) return;
  post(topic_of(JobEvent::page_buffer), [&] {
    return event::PageBufferRipped{.job = page.job_number,
                                   .page = page.page_number,
                                   .path = std::string(folder).append(file),
                                   .title = text_of(page.job_name),
                                   .separation = text_of(page.color_name),
                                   .x_resolution = page.x_resolution,
                                   .y_resolution = page.y_resolution,
                                   .width = page.image_width,
                                   .height = page.image_height};
  });
}

void remote_progress_start(const RemoteDial& dial) {
  if (!is_wanted(kProgressTopics)) return;
  if (const auto type = remote_progress_type(dial)) post_start(dial, *type);
}

void remote_progress_update(const RemoteDial& dial) {
  if (is_wanted(kProgressTopics)) post_update(dial);
}

void remote_progress_end(const RemoteDial& dial) {
  post_ends(dial);
}

}  // namespace rip
