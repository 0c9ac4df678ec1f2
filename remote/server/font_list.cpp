// Where a request for the fonts and their listing meet.
#include "remote/server/font_list.h"

#include <omniORB4/CORBA.h>

#include <algorithm>
#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "remote/hooks/link.h"
#include "remote/system/threads.h"

namespace rip {
namespace {

constexpr int32_t kListFonts = 3;  // in execdict's serviceinterrupt

struct Rendezvous {
  std::mutex mutex;
  std::condition_variable changed;
  std::vector<std::string> names;
  uint64_t listings = 0;
  int waiting = 0;
  bool closed = false;
};
Rendezvous& fonts = *new Rendezvous;

}  // namespace

std::vector<std::string> await_font_list(std::chrono::milliseconds limit) {
  std::unique_lock lock(fonts.mutex);
  const uint64_t before = fonts.listings;
  command_queue_post([] { remote_services.request_service_interrupt(kListFonts); });
  ++fonts.waiting;
  fonts.changed.wait_for(lock, limit, [&] { return fonts.closed || fonts.listings != before; });
  --fonts.waiting;
  if (fonts.listings == before) throw CORBA::TRANSIENT(0, CORBA::COMPLETED_NO);
  return fonts.names;
}

void rip_font_list_receive(std::string_view listing) {
  std::scoped_lock lock(fonts.mutex);
  if (fonts.waiting == 0) return;
  fonts.names.clear();
  while (!listing.empty()) {
    const std::string_view line = listing.substr(0, listing.find('\n'));
    if (!line.empty()) fonts.names.emplace_back(line);
    listing.remove_prefix(std::min(line.size() + 1, listing.size()));
  }
  ++fonts.listings;
  fonts.changed.notify_all();
}

bool font_list_close() {
  std::scoped_lock lock(fonts.mutex);
  fonts.closed = true;
  fonts.changed.notify_all();
  return fonts.waiting > 0;
}

}  // namespace rip
