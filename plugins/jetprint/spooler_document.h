// A document on its way to the system's spooler, which throws away what does not arrive whole. So
// its pages are kept in a file until then, and go again when `lp` has failed.
#pragma once

#include <atomic>
#include <string>
#include <string_view>
#include <vector>

#include "platform/outlet.h"

namespace rip::plugin::jetprint {

class SpoolerDocument {
 public:
  explicit SpoolerDocument(const std::atomic<bool>& impatient) : lp_(impatient), kept_(impatient) {}

  // The folder has one for each printer. While one is open, another can't be opened.
  platform::Error open(const std::string& folder, const std::string& printer, std::string title);
  // One that its printer had not taken when the program ended.
  platform::Error open_left(const std::string& folder, const std::string& printer);
  bool is_open() const { return !printer_.empty(); }

  platform::Error write(std::string_view bytes);
  platform::Error drain() { return after(lp_.drain()); }
  void begin_page() { kept_.begin_part(); }
  void end_page();
  // It stays open when there are pages before.
  void drop_page() { static_cast<void>(after(platform::Error::busy)); }
  // After a failure it can be closed again.
  platform::Error close();

 private:
  platform::Error begin_sending();
  platform::Error after(platform::Error error);
  void forget();

  std::string printer_, title_;
  std::string path_;  // where it is kept while `lp` does not run
  platform::Outlet lp_, kept_;
  bool is_sending_ = false;
  bool is_kept_ = false;  // a full disk has no room for it
  bool has_pages_ = false;
};

// Those that have a document left in the folder.
std::vector<std::string> printers_owed(const std::string& folder);

}  // namespace rip::plugin::jetprint
