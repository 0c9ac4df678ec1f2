// Where the print stream goes: a parallel or serial port, a file, or a printer of the spooler.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "platform/outlet.h"
#include "plugins/jetprint/spooler_document.h"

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
  SpoolerDocument& document() { return document_; }

  bool write_to_port(std::string_view bytes);
  void begin_page();
  void end_page();
  // What has been written of it goes again where that can be. Then a document stays open for more
  // pages, and all else is closed.
  void drop_page();
  // Until the other side has taken what was written.
  bool drain();
  bool close();
  // False when there is no time for it.
  bool rest(int milliseconds) const;

  // From any thread. While it is set, whatever would have to wait fails.
  void set_impatient(bool impatient) { impatient_ = impatient; }

 private:
  bool went_well(platform::Error error);

  std::atomic<bool> impatient_ = false;
  platform::Outlet outlet_{impatient_};
  SpoolerDocument document_{impatient_};
};

}  // namespace rip::plugin::jetprint
