// The ports, and the system's spooler behind its two commands.
#include "plugins/jetprint/port.h"

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/process.h"

namespace rip::plugin::jetprint {

using Mode = platform::Outlet::Mode;

// Sends the print stream to a spooler document while one is open, and otherwise to an outlet,
// which is a device or a file. Errors of the outlet go through went_well(), which gives the outlet
// up, so the port must be opened again after one. Documents handle their own errors and may stay
// open for another try. The impatient flag is shared with both and also ends rest().
std::vector<std::string> spooler_printers() {
  constexpr int kPatience = 5000;  // milliseconds: the operator waits for the dialog
  std::string text;
  static_cast<void>(platform::read_program({"lpstat", "-e"}, kPatience, text));
  std::vector<std::string> printers;
  // Only lines with their newline count, so a last one that was cut off is left out.
  for (size_t start = 0, end; (end = text.find('\n', start)) != text.npos; start = end + 1) {
    if (end > start) printers.push_back(text.substr(start, end - start));
  }
  return printers;
}

std::string port_device(std::string_view name) {
  if (name == "LPT1") return "/dev/lp0";
  if (name == "LPT2") return "/dev/lp1";
  if (name == "COM1") return "/dev/ttyS0";
  // Job::printer() takes a port with an empty path here for a printer of the spooler.
  return name == "COM2" ? "/dev/ttyS1" : "";
}

bool Port::went_well(platform::Error error) {
  if (error != platform::Error::none) {
    static_cast<void>(outlet_.drop_part());
    outlet_.abandon();
  }
  return error == platform::Error::none;
}

bool Port::open_device(const std::string& path) {
  return went_well(outlet_.open(path, Mode::existing));
}

bool Port::open_file(const std::string& folder, const std::string& name, bool continued) {
  const std::string path = folder + "/" + name;
  // Makes the folders from the outside in: for "/a/b" first "/a", then "/a/b". The search ends
  // past the folder's length, so the file's name is never made a folder.
  for (size_t end = 0; (end = path.find('/', end + 1)) <= folder.size();) {
    static_cast<void>(platform::make_folder(path.substr(0, end)));  // opening will tell
  }
  return went_well(outlet_.open(path, continued ? Mode::append : Mode::replace));
}

bool Port::write_to_port(std::string_view bytes) {
  if (document_.is_open()) return document_.write(bytes) == platform::Error::none;
  return went_well(outlet_.write(bytes));
}

void Port::begin_page() {
  document_.is_open() ? document_.begin_page() : outlet_.begin_part();
}

void Port::end_page() {
  document_.is_open() ? document_.end_page() : outlet_.end_part();
}

void Port::drop_page() {
  if (document_.is_open()) return document_.drop_page();
  // After a failed drop went_well() has already abandoned the outlet, and there is nothing to
  // close.
  if (went_well(outlet_.drop_part())) went_well(outlet_.close());
}

bool Port::drain() {
  return document_.is_open() ? document_.drain() == platform::Error::none
                             : went_well(outlet_.drain());
}

bool Port::close() {
  return document_.is_open() ? document_.close() == platform::Error::none
                             : went_well(outlet_.close());
}

bool Port::rest(int milliseconds) const {
  constexpr int kTurn = 20;
  // Sleeps in short turns so that the flag is noticed soon. A rest of 50 takes three turns, 60
  // milliseconds.
  for (int rested = 0; rested < milliseconds && !impatient_; rested += kTurn) {
    platform::sleep_milliseconds(kTurn);
  }
  return !impatient_;
}

}  // namespace rip::plugin::jetprint
