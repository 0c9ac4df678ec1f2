// What becomes of painted page buffers that are complete: they get their lasting names, and may
// leave from there on. A press can't tell an old plate from a new one, so a page leaves whole or
// not at all: its plates wait for each other here. That they leave behind every older page for the
// same place is up to the queue that they join.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "core/devices/device.h"
#include "core/pagedev/buffers/page_description.h"

namespace rip {

// Whether somebody has written into the job's file since it began: a page would be made of both.
// The program around the core fills it in.
inline std::function<bool()> job_has_changed;

// While it lives, finished plates are only kept; they go with it.
class WholePage {
 public:
  WholePage();
  ~WholePage();
  WholePage(const WholePage&) = delete;
  WholePage& operator=(const WholePage&) = delete;

  // After the last plate. False when they can't get their names: then none does.
  [[nodiscard]] bool leave();
};

// The name of a plate that waits has its number, and that of its page's first plate. That one gets
// its lasting name before the others: once it has that, the page is whole, whatever ends the
// program.
struct WaitingPlate {
  uint32_t number, first;
};
std::optional<WaitingPlate> waiting_plate(std::string_view name);

// Both answer false when the file can't get its name; nothing else has happened then.

// Gives it the next free number of the output queue.
[[nodiscard]] bool queue_page(device_entry* device, const std::string& painted,
                              const PageDescription& page, bool reverse_order);

// Leaves it to whoever has asked for files: named after the job, or after its numbers.
[[nodiscard]] bool redirect_page(device_entry* device, const std::string& painted,
                                 const PageDescription& page, bool job_name, int32_t separation);

}  // namespace rip
