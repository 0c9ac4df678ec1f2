// Changes that wait for their turn.
#include "app/shell/output/page_changes.h"

#include <map>
#include <memory>
#include <vector>

#include "app/shell/gui_timers.h"
#include "app/shell/output/page_files.h"

namespace rip {
namespace {

constexpr int32_t kSlice = 10, kChangePeriod = 40;

using Change = std::function<void(PageDescription&)>;
std::map<uint32_t, std::vector<std::shared_ptr<const Change>>> waiting;  // each page's in order
GuiTimer* change_timer = nullptr;
int held = 0;  // a hold of its own: a dialog may stay open for hours

bool change_some() {
  for (const int64_t end = GuiClock() + kSlice; !waiting.empty() && GuiClock() < end;) {
    FinishPageChange(waiting.begin()->first);
  }
  if (waiting.empty()) StopGuiTimer(change_timer);
  return false;
}

}  // namespace

void ChangePagesInTurn(std::span<const uint32_t> pages, const Change& change) {
  const auto shared = std::make_shared<const Change>(change);
  for (uint32_t page : pages) waiting[page].push_back(shared);
  if (!waiting.empty()) StartGuiTimer(change_timer, held, kChangePeriod, change_some);
}

void FinishPageChange(uint32_t page) {
  // Taken out first, since the change opens the page.
  const auto changes = waiting.extract(page);
  if (!changes) return;
  ChangePageDescription(page, [&](PageDescription& description) {
    for (const auto& change : changes.mapped()) (*change)(description);
  });
}

void DropPageChange(uint32_t page) {
  waiting.erase(page);
}

void FinishPageChanges() {
  while (!waiting.empty()) change_some();
}

}  // namespace rip
