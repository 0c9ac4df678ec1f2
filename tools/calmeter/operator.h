// Whoever works the tool: somebody at its windows, or a command line that has all the answers.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "framework/format.h"

namespace rip {

// The program's exit codes.
enum class Failure {
  none = 0,
  colorant_without_pending = 2,
  pending_file = 3,
  target = 4,
  program_folder = 5,
  configuration_store = 6,
  configuration = 7,
  measurement_systems = 9,
  plugin_folder = 10,
  no_plugin = 11,
  library = 12,
  out_of_memory = 13,
  plugin = 14,
  lists_mismatch = 16,
  colorant = 17,
  data_file = 18,
  saving_configuration = 19,
  pending_list = 20,
  pending_list_full = 21,
  initialisation = 23,
  details_without_name = 24,
  details_file = 25,
};

struct Measurement {
  std::string filter;
  std::string system;
  size_t component = 0;  // of a reading: the filter's place in the instrument's list
};

struct ColorantEntry {
  std::string name;
  size_t strip = 0;
  bool selected = true;
  size_t chosen = 0;
  std::vector<Measurement> offered = {};

  const Measurement& measurement() const { return offered[chosen]; }
};

class Operator {
 public:
  // Always false, so that a failure is one statement.
  template <typename... Arguments>
  bool fail(Failure failure, std::string_view format, const Arguments&... arguments) {
    report(failure, FwFormat(FormatMode::translate, format, arguments...));
    return false;
  }
  // With `none` it is only news, or a failure that the tool goes on after.
  virtual void report(Failure failure, const std::string& text) = 0;
  // Without anybody to ask, the answer is the one that is given.
  virtual bool confirm(const std::string& question, bool unattended) = 0;

  // Each of these may decline; the measurement ends then.
  virtual std::optional<std::string> choose_pending(const std::vector<std::string>& names) = 0;
  virtual bool choose_colorants(std::vector<ColorantEntry>& colorants, bool all_needed) = 0;
  virtual std::optional<std::string> choose_output_file() = 0;

  virtual void show_progress(const std::string& /*text*/) {}
  // Between the calls to an instrument. False when the measurement is to stop.
  virtual bool goes_on() = 0;

 protected:
  ~Operator() = default;
};

}  // namespace rip
