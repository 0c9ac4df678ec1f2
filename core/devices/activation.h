// The periodic calls of device types, which keep devices, user interface and output alive while
// PostScript runs.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>

namespace rip {

struct device_type;

// Remembers the types that want to be called, in their order, and starts the clock.
void activation_start(std::span<device_type* const> types);
void activation_stop();
// For loops that keep all cores busy: the clock's own thread may wait long for one.
void count_time_passed();

// Calls what is due. -1 when the job must stop, -2 when it has run out of time, else 0.
int32_t often_activate();  // from native code: no PostScript runs
inline int32_t often_activate_if_due();

// The execution loop's own call, which may run service procedures.
void activate_between_objects();

// Marks a service procedure as pending, to run between two objects.
void request_service_interrupt(int32_t number);
// For a program that waits for its next job, where no objects are executed.
void run_pending_service_procedures();

// Takes the reserve of `AsyncMemorySize` bytes that service procedures run in.
void async_memory_allocate();

}  // namespace rip

// What plug-ins poll with: the word that holds the address of the countdown, and the call that is
// due once it has run out.
extern "C" {
extern std::atomic<int32_t>* DvTimer;
int32_t DvOftenActivateSafe();
}
