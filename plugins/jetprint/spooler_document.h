// A document on its way to the system's spooler, which throws away what does not arrive whole. So
// its pages are kept in a file until then, and go again when `lp` has failed, or this program.
#pragma once

#include <atomic>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files.h"
#include "platform/outlet.h"

namespace rip::plugin::jetprint {

struct KeptDocument {
  std::string path, printer, title;
};
// What printers had not taken when the program ended.
std::vector<KeptDocument> documents_left_in(const std::string& folder);

class SpoolerDocument {
 public:
  // Spoolers forget a document that comes for longer than a quarter of an hour, and tell nobody. So
  // it is sent anew shortly before. Not earlier, for one that was cancelled there comes again, too.
  explicit SpoolerDocument(const std::atomic<bool>& impatient, int longest_sending = 780'000)
      : lp_(impatient), longest_sending_(longest_sending) {}

  // The folder has one for each printer. While one is open, another can't be opened.
  platform::Error open(const std::string& folder, const std::string& printer, std::string title);
  // With the pages that are whole.
  void open_left(const KeptDocument& left);
  bool is_open() const { return !document_.printer.empty(); }
  bool is_sending() const { return is_sending_; }
  // It takes more of the disk than is left, or finds no more room there. Nothing of that is free
  // before it has been sent.
  bool crowds_disk() const;

  platform::Error write(std::string_view bytes);
  platform::Error drain();
  void begin_page() { page_ = size_; }
  // It counts as out, and can't be dropped any more.
  void end_page();
  // It stays open when there are pages before.
  void drop_page() { static_cast<void>(after(platform::Error::busy)); }
  // After a failure it can be closed again.
  platform::Error close();

 private:
  platform::Error begin_sending();
  void stop_keeping();
  platform::Error after(platform::Error error);
  void forget();

  KeptDocument document_;
  platform::Outlet lp_;
  const int longest_sending_;  // milliseconds
  bool is_sending_ = false;
  int64_t sending_since_ = 0;
  platform::File kept_;  // closed when the disk has no room for it
  int64_t size_ = 0;
  int64_t page_ = -1;  // where the one in progress begins
  bool has_pages_ = false;
};

}  // namespace rip::plugin::jetprint
