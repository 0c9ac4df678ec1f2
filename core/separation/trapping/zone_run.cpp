// The order of the calls for a zone, and the plug-in's memory.
#include "core/separation/trapping/zone_run.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <string>

#include "core/devices/monitor_output.h"
#include "core/graphics/page_frame.h"
#include "core/host_services.h"
#include "core/interp/error_text.h"
#include "framework/format.h"

namespace rip {

namespace {

// It is not told how large a block was when that is freed.
using BlockHeader = uint64_t;

BlockHeader* header_of(void* block) {
  return static_cast<BlockHeader*>(block) - 1;
}

bool refuse_plugin(const std::string& why) {
  monitor_printf("%%%%[ Error: %s ]%%%%\n", why.c_str());
  return raise_error(PsError::configurationerror);
}

// The plug-in gets the address of the run as its context, so the run must stay where it is until
// the last call.
bool trap_plugin_bind(zone_run& run) {
  static_assert(sizeof poll_countdown == sizeof(int32_t));
  trapping_binding binding;
  binding.countdown = reinterpret_cast<const int32_t*>(&poll_countdown);
  binding.callbacks = &TrapCallbacks::table();
  binding.context = &run;
  const auto& bind = host_services.bind_trapping_plugin;
  // An empty name covers both a host without the hook and a hook that finds no plug-in.
  const std::string name = bind ? bind(binding) : "";
  if (name.empty()) return refuse_plugin("Trapping plugin not found");
  if (binding.version != trapping_binding::kVersion || !binding.functions) {
    return refuse_plugin("Trapping plugin " + name + ": interface version mismatch");
  }
  run.calls = binding.functions;
  return true;
}

// The plug-in is given this for both directions, and the scale of the run makes up the difference:
// at 1200 by 600 it is 1 across and 2 down.
double finer_resolution() {
  return std::max(page_frame.resolution_x, page_frame.resolution_y);
}

// The settings go in before the objects, and generating comes last. A failure noted in the run
// makes each later check false, even where the call itself succeeds, so a refusal inside a
// callback ends the sequence too.
bool call_plugin(zone_run& run, std::span<const uint32_t> objects,
                 std::span<const zone_area> newer) {
  const trap_function_table& calls = *run.calls;
  run.dial.open("Trapping transfer", std::ssize(objects));
  if (!run.check(calls.trap_reset()) ||
      !run.check(calls.trap_set_resolution(finer_resolution(), finer_resolution())) ||
      !run.check(calls.trap_set_params(&run.settings.record)) ||
      !transfer_zone(run, objects, newer) || !run.check(calls.trap_prepare())) {
    return false;
  }
  run.dial.show(std::ssize(objects));
  run.dial.open("Trap generation", std::ssize(objects));
  run.done = 0;
  if (!run.check(calls.trap_generate())) return false;
  run.dial.show(std::ssize(objects));
  return true;
}

}  // namespace

// The classes go from 16 to 512 bytes in steps of 16. The header counts as well: a request of 24
// bytes takes 32, and 504 is the largest that fits the last class.
bool PluginMemory::create() {
  constexpr uint32_t kKept = 256;
  std::array<mm_sac_class, 32> classes;
  for (size_t i = 0; i < classes.size(); ++i) classes[i] = {16 * (i + 1), kKept};
  return pool_.create() && (mm_sac_create(pool_.get(), classes) || raise_error(PsError::VMerror));
}

// Also runs after a create that failed halfway, hence both tests. The cache has to go before the
// pool that it draws on, which is destroyed as a member after this body.
PluginMemory::~PluginMemory() {
  if (pool_.get() && !mm_sac_absent(pool_.get())) mm_sac_destroy(pool_.get());
}

void* PluginMemory::allocate(size_t size) {
  // The limit also keeps the sum with the header from wrapping around.
  if (size > SIZE_MAX / 4) return raise_error(PsError::VMerror), nullptr;
  auto* header = static_cast<BlockHeader*>(mm_sac_alloc(pool_.get(), size + sizeof(BlockHeader)));
  if (!header) return nullptr;
  *header = size;
  // Counts the sizes asked for, without headers.
  peak_ = std::max(peak_, used_ += size);
  return header + 1;
}

// The old block is freed only once the new one is filled, so it stays valid when memory runs out.
// Both count for a moment: going from 100 to 40 bytes copies 40 and can raise the peak to 140.
void* PluginMemory::reallocate(void* block, size_t size) {
  void* moved = allocate(size);
  if (!moved || !block) return moved;
  std::memcpy(moved, block, std::min<size_t>(size, *header_of(block)));
  free(block);
  return moved;
}

void PluginMemory::free(void* block) {
  if (!block) return;
  // Read before the block is given back, since the header goes with it.
  const size_t size = *header_of(block);
  used_ -= size;
  mm_sac_free(pool_.get(), header_of(block), size + sizeof(BlockHeader));
}

void zone_run::count_object() {
  constexpr int64_t kObjectsAStep = 256;
  if (++done % kObjectsAStep == 0) dial.show(done);
}

bool raise_trapping_error(int32_t number) {
  return raise_error_with_text(PsError::undefinedresult,
                               "Internal trapping error number " + std::to_string(number));
}

bool trap_zone_run(TrapObjects& objects, TrapStore& store, ZoneAreas& areas,
                   const zone_area& area) {
  const trap_scale scale = {finer_resolution() / page_frame.resolution_x,
                            finer_resolution() / page_frame.resolution_y};
  TrapPainter painter(store, areas, area, objects, scale);
  const pixel_box reach =
      reach_of_traps(area.box, area.zone->settings.widest_trap(), objects.all()[0].box);
  zone_run run = {objects, store, area, area.zone->settings, scale, reach, painter};
  // Declared after the run, so it is destroyed first and no callback outlives what it works on.
  TrapCallbacks callbacks(run);
  std::span<const uint32_t> found;
  GrowingArray<uint32_t, 64> near;
  if (!run.memory.create() || !trap_plugin_bind(run) || !objects.tree().find(reach, found) ||
      !near.resize(found.size())) {
    return false;
  }
  std::ranges::copy(found, near.begin());
  // A trap needs two objects that meet, so fewer is a success with nothing to do.
  if (near.size() < 2) {
    monitor_printf("No objects in zone %d, continuing...\n", area.number);
    return true;
  }
  // Cleared so that an error found after a failed call stems from this run. If there is none, the
  // plug-in failed without a reason and number 0 is raised; either way the result is false.
  pending_error = PsError::none;
  if (!call_plugin(run, near, areas.newer_than(area))) {
    return pending_error == PsError::none && raise_trapping_error(0);
  }
  for (uint32_t number : near) objects.object(number)->primitive = 0;
  if (host_services.report) {
    host_services.report(FwFormat(FormatMode::plain, "Peak trapping memory usage: %.0f\n",
                                  static_cast<double>(run.memory.peak())));
  }
  return true;
}

}  // namespace rip
