// Where the print stream goes: a parallel or serial port, a file, or a printer of the spooler.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "platform/outlet.h"

namespace rip::plugin::jetprint {

// The names of the spooler's printers; none where there is no spooler.
std::vector<std::string> spooler_printers();

// "LPT1", "LPT2", "COM1" and "COM2" are devices. Empty for any other name.
std::string port_device(std::string_view name);

// One thread uses it at a time. A port that has failed is closed.
class Port {
 public:
  // Opening never waits.
  bool open_device(const std::string& path);
  // Makes the folders that are missing.
  bool open_file(const std::string& folder, const std::string& name, bool continued);
  bool open_printer(const std::string& printer, const std::string& document);

  bool write_to_port(std::string_view bytes) { return went_well(outlet_.write(bytes)); }
  // What a print file gets of a page that is given up goes again.
  void begin_page() { outlet_.begin_part(); }
  void end_page() { outlet_.end_part(); }
  bool drop_page() { return went_well(outlet_.drop_part()); }
  // Until the other side has taken what was written.
  bool drain() { return went_well(outlet_.drain()); }
  bool close() { return went_well(outlet_.close()); }

  // From any thread. While it is set, whatever would have to wait fails.
  void set_impatient(bool impatient) { impatient_ = impatient; }

 private:
  bool went_well(platform::Error error);

  std::atomic<bool> impatient_ = false;
  platform::Outlet outlet_{impatient_};
};

}  // namespace rip::plugin::jetprint
