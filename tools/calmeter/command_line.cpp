// Switches, as an operator who has made up his mind.
#include "tools/calmeter/command_line.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <new>

#include "framework/config/config_files.h"
#include "platform/ending.h"
#include "tools/calmeter/calmeter.h"
#include "tools/calmeter/strips.h"

namespace rip {
namespace {

// Turns a list of arguments into one run of the tool that nobody attends. read_switches gathers
// the arguments into a map from letter to value, and CommandLine, which is also the tool's
// Operator, draws on that map for configuring, and again when the tool asks it a question. The
// steps in run come in a fixed order, and one that fails skips the rest. Of the failures reported
// on the way the first is kept, and its number is the exit code.
constexpr size_t kMostArguments = 20;

// Applied in this order. The names must be among kConfigurationKeys, since set_configuration_key
// looks them up without a check for the end.
constexpr std::pair<char, const char*> kConfiguringSwitches[] = {{'d', "/MeasuringInstrument"},
                                                                 {'p', "/CommsChannel"},
                                                                 {'m', "/Media"},
                                                                 {'r', "/MeasurementType"},
                                                                 {'s', "/DravinelFolder"}};

using Switches = std::map<char, std::string>;

std::string unquoted(const std::string& value) {
  const bool quoted = value.size() >= 2 && value.front() == value.back() &&
                      (value.front() == '"' || value.front() == '\'');
  return quoted ? value.substr(1, value.size() - 2) : value;
}

// In lower case; 0 for an argument that is no switch.
char letter_of(const std::string& argument) {
  // 0x20 is the bit between upper and lower case in ASCII, so -N and -n are one switch.
  const char letter = argument.size() >= 2 && argument[0] == '-' ? char(argument[1] | 0x20) : 0;
  return letter >= 'a' && letter <= 'z' ? letter : 0;
}

Switches read_switches(std::span<const std::string> arguments) {
  Switches switches;
  const size_t count = std::min(arguments.size(), kMostArguments);
  for (size_t i = 0; i < count; ++i) {
    const char letter = letter_of(arguments[i]);
    if (!letter) continue;
    std::string value = arguments[i].substr(2);
    // The value may be attached or stand next: `-c2' and `-c 2' are the same. The next argument is
    // taken even when it begins with a dash; w alone never takes it.
    if (value.empty() && letter != 'w' && i + 1 < count) value = arguments[++i];
    switches[letter] = unquoted(value);
  }
  return switches;
}

class CommandLine final : public Operator {
 public:
  explicit CommandLine(Switches switches) : switches_(std::move(switches)) {}

  Failure run(const std::string& folder) {
    Calmeter tool(folder, *this);
    if (tool.start() && configure(tool.configuration) && write_details(tool) &&
        (!has('w') || purge_pending_command(tool.configuration.caldata(), *this))) {
      measure(tool);
    }
    // Closed before the result is read: ending an active strip may still report a failure, which
    // would come too late from the destructor.
    tool.instruments.instrument_close();
    return first_failure_;
  }

  void report(Failure failure, const std::string&) override {
    if (first_failure_ == Failure::none) first_failure_ = failure;
  }
  bool confirm(const std::string&, bool unattended) override { return unattended; }
  std::optional<std::string> choose_pending(const std::vector<std::string>&) override {
    return switches_['n'];
  }

  bool choose_colorants(std::vector<ColorantEntry>& colorants, bool all_needed) override {
    const std::string& text = switches_['c'];
    size_t number = 0;
    const char* end = text.data() + text.size();
    // An empty text or a number that overflows leaves 0, so the range check refuses it; `2x' stops
    // short of the end. `2' means colorants[1].
    if (std::from_chars(text.data(), end, number).ptr != end || number < 1 ||
        number > colorants.size()) {
      return refuse(Failure::colorant);
    }
    if (all_needed) return true;
    for (ColorantEntry& colorant : colorants)
      colorant.selected = &colorant == &colorants[number - 1];
    return !has('r') || choose_system(colorants[number - 1], switches_['r']) ||
           refuse(Failure::colorant);
  }

  std::optional<std::string> choose_output_file() override { return switches_['x']; }
  bool goes_on() override { return !platform::stop_requested() || refuse(Failure::plugin); }

 private:
  bool has(char letter) const { return switches_.contains(letter); }
  bool refuse(Failure failure) { return fail(failure, ""); }

  bool configure(Configuration& configuration) {
    return std::ranges::all_of(kConfiguringSwitches, [&](const auto& one) {
      return !has(one.first) ||
             set_configuration_key(configuration, one.second, switches_[one.first], *this);
    });
  }

  bool write_details(const Calmeter& tool) {
    if (!has('f')) return true;
    if (switches_['f'].empty()) return refuse(Failure::details_without_name);
    fwError error;
    return FwCfgWriteText(error, switches_['f'], configuration_details(tool.instruments)) ==
               FwCfgResult::ok ||
           refuse(Failure::details_file);
  }

  bool measure(Calmeter& tool) {
    // With neither n nor c there is nothing to measure, and that is a success; c alone is a
    // failure.
    if (!has('n')) return !has('c') || refuse(Failure::colorant_without_pending);
    if (!has('c')) return refuse(Failure::colorant);
    // Before the instrument is troubled.
    const std::string& output = switches_['x'];
    if (!output.empty() && !is_plain_file_name(output)) return refuse(Failure::data_file);
    return tool.read_target_command();
  }

  Switches switches_;
  Failure first_failure_ = Failure::none;
};

}  // namespace

int run_calmeter_switches(std::span<const std::string> arguments, const std::string& folder) {
  // When memory runs out, unwinding destroys the tool, and so closes an open instrument, before
  // the handler gives its answer.
  try {
    return static_cast<int>(CommandLine(read_switches(arguments)).run(folder));
  } catch (const std::bad_alloc&) {
    return static_cast<int>(Failure::out_of_memory);
  }
}

}  // namespace rip
