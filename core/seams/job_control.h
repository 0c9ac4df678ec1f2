// What the core asks of the program around it. Each program, the test runner included, fills this
// record and hands it to start_interpreter; an empty function means that the program has no use for
// the event, and a question without an answer gets the one beside it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace rip {

struct OutputDevice;

struct HostServices {
  std::string product_name = "RIP";
  std::string data_folder;  // what lies behind an os device with an empty prefix

  // Text for the operator, as it comes; several calls may make one line.
  std::function<void(std::string_view text)> monitor;
  // What the program itself is doing, for the same window.
  std::function<void(std::string_view text)> report;
  std::function<void(std::string_view text)> alert;
  std::function<bool(std::string_view question)> ask_yes_no;  // yes
  // Ends the program after a failure that leaves nothing to go on with; does not return.
  std::function<void(int code, std::string_view text)> fatal_exit;
  // The user interface's share of the heartbeat.
  std::function<void()> tick;

  // Pages on their way out.
  std::function<const OutputDevice*(std::string_view name)> find_output_device;  // or null
  std::function<int()> next_page_buffer_number;  // 1, 2, ...
  std::function<void(int number, const std::string& path)> page_buffer_complete;
  std::function<void(bool success)> page_output_done;
  std::function<int()> current_job_number;  // 0: no job
  std::function<void()> flag_job_error;
};

// The record in force, from the start of the interpreter on.
extern HostServices host_services;

}  // namespace rip
