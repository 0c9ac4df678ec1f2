// How the rest of the RIP starts and stops the interface for remote clients, and tells them what it
// does. All is for the main thread, and none of the events waits for a client.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip {

struct PageHeader;

// ---------------------------------------------------------------- from the command line

void remote_instance_set_persistent(bool persistent);
bool remote_set_iiop_host(std::string_view host);
bool remote_set_iiop_host_policy(std::string_view policy);

// ---------------------------------------------------------------- start and end

// The types of the bridge and of host files, which are there whether or not the interface starts.
void register_remote_devices();
// Null, or the message with which the RIP has to end. An empty text and -1 stand for none.
[[nodiscard]] const char* rip_remote_start(std::string_view client_reference, int base_port,
                                           int instance, std::string_view naming_host);
// With the job logger, if there is one. Answers as above.
[[nodiscard]] const char* rip_remote_register_services();
void rip_remote_stop();
bool remote_interface_started();
bool remote_instance_is_persistent();
// Runs the commands of clients; for a timer.
bool remote_drain_tick();

// ---------------------------------------------------------------- events

void remote_job_started(int32_t job);
void remote_job_ripped_page(int32_t job, int32_t page);
void remote_job_finished(int32_t job, bool failed);
void remote_job_name(int32_t job, std::string_view name);
void remote_input_channels_enabled(bool enabled);
void remote_monitor_text(std::string_view text, int32_t job);  // -1: between jobs
// The folder is a path of the system, with its separator.
void remote_page_buffer_ripped(const PageHeader& page, std::string_view folder,
                               std::string_view file);

struct RemoteDial {
  enum Changes : unsigned { kDone = 1, kSecond = 2, kTotal = 4, kTitle = 8 };

  int kind = 0;        // as the progress device numbers its activities
  bool bound = false;  // of the job's file: its size is known
  int32_t job = 0, page = 0;
  int64_t done = 0, second = 0, total = -1;
  std::string_view title = {};
  unsigned changes = 0;
};
void remote_progress_start(const RemoteDial& dial);
void remote_progress_update(const RemoteDial& dial);
void remote_progress_end(const RemoteDial& dial);

}  // namespace rip
