// The trapping of one zone: the plug-in is bound, is sent the objects, and answers through the
// callbacks.
#pragma once

#include <limits>
#include <unordered_map>

#include "core/devices/progress_dial.h"
#include "core/separation/trapping/trap_painter.h"
#include "memory/spare_pages.h"

namespace rip {

// The plug-in's memory. It is dropped with the zone, whatever the plug-in has freed.
class PluginMemory {
 public:
  [[nodiscard]] bool create();
  ~PluginMemory();

  // Null after VMerror.
  void* allocate(size_t size);
  void* reallocate(void* block, size_t size);
  void free(void* block);
  size_t peak() const { return peak_; }

 private:
  SparePages spare_{16 << 20};  // outlines are laid over each other thousands of times
  TrapPool pool_;
  size_t used_ = 0, peak_ = 0;
};

// What a stencil consists of.
struct Specks {
  int64_t runs = 0;  // of pixels; none in a letter
  bool coarse = false;
  bool thin = false;                                  // whole traps would fill it
  double width = std::numeric_limits<double>::max();  // that of lines or of the gaps between them
  bool are_dots = false;                              // a tone, which traps would darken
  bool are_fine = false;                              // the plug-in doesn't make their traps
};

// What the two directions share.
struct zone_run {
  TrapObjects& objects;
  TrapStore& store;
  const zone_area& area;
  const trap_settings& settings;
  const trap_scale scale;
  const pixel_box reach;  // of the objects that can make a trap in the zone
  TrapPainter& painter;

  const trap_function_table* calls = nullptr;
  PluginMemory memory = {};
  // Either side has refused a call, so the zone is lost whatever the other says later.
  bool failed = false;
  ProgressDial dial = {};
  int64_t done = 0;              // objects, for the dial
  TrapObject furthest = 0;       // of those that the plug-in is at
  int64_t runs_of_specks = 0;    // of pixels, in the fine stencils so far
  int64_t runs_of_pictures = 0;  // the same, in pictures with a fine mask
  int64_t stairs = 0;            // in the outlines of coarse ones that the plug-in traps
  bool black_crowd = false;      // of lines that cross on pictures
  bool colored_crowd = false;    // of others
  // Of the whole picture, for each strip that is still to come. Many drivers send one so.
  std::unordered_map<uint32_t, Specks> strips = {};

  bool check(bool succeeded) { return !(failed |= !succeeded); }
  void count_object();
  // Whether the plug-in takes a picture's part for a drawn shape. Other rules than these say where
  // the traps of pictures go.
  bool is_as_drawn(const trap_object& object) const {
    const TrapImageRule rule = settings.record.object_to_image_rule;
    return object.is_flat_part && (rule == TrapImageRule::normal || rule == TrapImageRule::choke);
  }
  // Through the calls for paths, moved by so many of the plug-in's pixels.
  [[nodiscard]] bool send_outline(std::span<const outline_point> outline, ps_point shift = {});
};

// False after an error; the page then has only a part of its traps.
[[nodiscard]] bool trap_zone_run(TrapObjects& objects, TrapStore& store, ZoneAreas& areas,
                                 const zone_area& area);

// From `trap_begin_area` to the last clip's end.
[[nodiscard]] bool transfer_zone(zone_run& run, std::span<const uint32_t> objects,
                                 std::span<const zone_area> newer);

// While it lives, the callbacks are those of this run.
class TrapCallbacks {
 public:
  explicit TrapCallbacks(zone_run& run);
  ~TrapCallbacks();
  TrapCallbacks(const TrapCallbacks&) = delete;
  TrapCallbacks& operator=(const TrapCallbacks&) = delete;

  static const trap_callback_table& table();
};

// Always false.
bool raise_trapping_error(int32_t number);

}  // namespace rip
