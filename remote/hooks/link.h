// The two tables through which the shell and the CORBA server reach each other. This folder knows
// no ORB, so only programs that serve clients link one.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "remote/hooks/events.h"

namespace rip {

// What a client wants printed.
struct RemoteJob {
  std::string page_setup, override_ps;
};
struct RemoteCalibration {
  static constexpr int kExposureSweep = 4;

  int kind = 0, colorants = 0;  // numbered as on the wire
  int32_t sweep_start = 0, sweep_step = 1, sweep_end = 0;
};
struct InputChannelState {
  bool active, running;
};

// What the server asks of the shell, on the main thread only. Start-up fills it.
struct RemoteServices {
  void (*quit)();
  // Keeps timers and devices going for one round of a wait; false when the job is to stop.
  bool (*keep_alive)();
  void (*request_service_interrupt)(int32_t number);

  std::vector<std::string> (*page_setup_names)();
  bool (*page_setup_usable)(std::string_view name);
  // Both answer the job's number, or 0.
  int32_t (*queue_file)(const std::string& ps_name, const RemoteJob& job);
  int32_t (*queue_calibration)(const RemoteCalibration& calibration, const RemoteJob& job);
  void (*kill_running_job)();
  bool (*kill_job)(int32_t number);  // false when none has that number
  void (*set_input_channels)(bool running);
  InputChannelState (*input_channels)();
};
extern RemoteServices remote_services;

// How the RIP's own name is found, where none is given.
enum class HostPolicy { ip, fqdn, hostname };

struct RemoteOptions {
  std::string client_reference, naming_host, iiop_host;
  HostPolicy policy = HostPolicy::ip;
  int base_port = -1;
  int instance = -1;  // with one the RIP is persistent
};

struct RemoteServer {
  void (*register_devices)();
  // These two answer null, or the message with which the RIP has to end.
  const char* (*start)(const RemoteOptions& options);
  const char* (*register_services)();
  void (*stop)();
  void (*drain_commands)(int32_t budget_milliseconds);
  // To each consumer that wants one of the topics.
  void (*post)(Topics topics, const NotificationEvent& event);
};
extern const RemoteServer* remote_server;  // null in a program without

// All that any consumer wants.
extern std::atomic<Topics> wanted_topics;

}  // namespace rip
