// The programs' switches.
#include "app/shell/command_line.h"

#include <algorithm>
#include <cctype>
#include <charconv>

#include "app/shell/alerts.h"
#include "platform/process.h"
#include "remote/hooks/hooks.h"

namespace rip {
namespace {

// The whole text has to be a number: "9100" passes, while "9100x", " 9100" and "+9100" are
// refused, since from_chars skips neither blanks nor a plus sign. Both limits are allowed values.
// The field is written only on success, so after a refusal it keeps its default or what an earlier
// switch gave it.
bool take_number(std::string_view text, int lowest, int highest, int& field) {
  int number = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  if (error != std::errc() || end != text.end() || number < lowest || number > highest)
    return false;
  field = number;
  return true;
}

// The parser calls `take` only with a value that isn't empty. When `take` returns false, the
// parser shows `warning` and goes on with the next argument.
struct ValueSwitch {
  std::string_view name;
  bool (*take)(std::string_view value, CommandLine& line);
  const char* warning;
};
// A name stands before one that it begins with.
constexpr ValueSwitch kValueSwitches[] = {
    {"HOSTNAME",
     [](std::string_view value, CommandLine& line) {
       return !line.host_name.assign(value).empty();
     },
     "Bad hostname for nameservice"},
    {"IOR",
     [](std::string_view value, CommandLine& line) {
       // The value keeps the case it was typed in, so "ior:" is refused. The length test asks for
       // at least one character behind the prefix, and the reference is stored only after both
       // tests have passed.
       return value.size() > 4 && value.starts_with("IOR:") &&
              !line.client_reference.assign(value).empty();
     },
     "Incorrect Inter-Operable Object Reference (IOR). RIP interface turned off."},
    {"BASEPORT",
     [](std::string_view value, CommandLine& line) {
       return take_number(value, 1000, 65535, line.base_port);
     },
     "Bad base port number - using default."},
    {"INSTANCE",
     [](std::string_view value, CommandLine& line) {
       return take_number(value, 0, 512, line.instance);
     },
     "Bad instance number (using non-persistent IOR for RIPControl object)."},
    {"IIOPLOCALHOSTPOLICY",
     [](std::string_view value, CommandLine&) { return remote_set_iiop_host_policy(value); },
     "Bad IIOPLocalHostPolicy (using IP address)."},
    {"IIOPLOCALHOST",
     [](std::string_view value, CommandLine&) { return remote_set_iiop_host(value); },
     "Bad IIOPLocalHost (using IP address)."},
};

// Gets what stands directly behind the P, in capitals: "-Phigh" arrives as "HIGH" and asks for
// niceness -10. A lower niceness means a higher priority, which the system usually grants only to
// privileged users. After either alert the program runs on with the priority it had.
void set_priority(std::string_view name) {
  constexpr std::pair<std::string_view, int> kNiceness[] = {
      {"IDLE", 19}, {"NORMAL", 0}, {"HIGH", -10}, {"REALTIME", -20}};
  const auto* found =
      std::ranges::find_if(kNiceness, [&](const auto& one) { return one.first == name; });
  if (found == std::end(kNiceness)) {
    alert("Unknown priority class while processing command line - ignored");
  } else if (platform::set_niceness(found->second) != platform::Error::none) {
    alert("Unable to set priority class. Please check your permissions");
  }
}

// Also decides whether the next argument can be a value. One that begins with "-" or "/" can't, so
// such a value must be written directly behind the switch's name.
bool is_switch(std::string_view argument) {
  return argument.starts_with('-') || argument.starts_with('/');
}

// `name` is the text in capitals.
void take_plain_switch(const std::string& name, std::string_view text, CommandLine& line) {
  // These tests look only at the beginning, so "-RESETALL" counts as RESET. Whatever else begins
  // with P or L goes to the one-letter switches, so a new name with such a beginning must be
  // tested before them.
  if (name.starts_with("RESET")) {
    line.reset = true;
  } else if (name.starts_with("NOFILEIOMAP")) {
    line.no_file_mapping = true;
  } else if (name.starts_with("DENYMAX")) {
    line.deny_maximise = true;
  } else if (name.starts_with('P')) {
    set_priority(name.substr(1));
  } else if (name.starts_with('L')) {
    // Taken from `text` and not from `name`, because a file name must keep its case: "-Lout.txt"
    // gives "out.txt". A bare "-L" gives "PRN".
    line.monitor_copy = text.size() > 1 ? text.substr(1) : "PRN";
  } else {
    alert("Unknown command line option ignored");
  }
}

}  // namespace

CommandLine ParseCommandLine(std::span<const std::string> arguments) {
  CommandLine line;
  for (size_t i = 0; i < arguments.size(); ++i) {
    // An argument that is no switch becomes an empty text. That matches no name and ends in the
    // alert for unknown options.
    const std::string text = is_switch(arguments[i]) ? arguments[i].substr(1) : "";
    std::string name = text;
    // The cast to unsigned char is needed because toupper is undefined for negative values, which
    // bytes above 127 can have where char is signed.
    for (char& c : name) c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
    const auto* known = std::ranges::find_if(
        kValueSwitches, [&](const ValueSwitch& one) { return name.starts_with(one.name); });
    if (known == std::end(kValueSwitches)) {
      take_plain_switch(name, text, line);
      continue;
    }
    // Capitals don't change the length, so the name's size also fits the text as typed. No
    // separator is skipped: "-BASEPORT9100" gives "9100", but "-BASEPORT=9100" gives "=9100",
    // which is refused.
    std::string value = text.substr(known->name.size());
    // Moving `i` on uses up the next argument, even if its value is then refused, so that it isn't
    // read again as an option.
    if (value.empty() && i + 1 < arguments.size() && !is_switch(arguments[i + 1]))
      value = arguments[++i];
    if (value.empty() || !known->take(value, line)) alert_text(known->warning);
  }
  // The default is -1, so this holds only when a valid instance was given, 0 included.
  if (line.instance >= 0) remote_instance_set_persistent(true);
  return line;
}

}  // namespace rip
