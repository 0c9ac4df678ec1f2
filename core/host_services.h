// What the core asks of the program around it. Each program, the test runner included, fills this
// record and hands it to start_interpreter; an empty function means that the program has no use for
// the event, and a question without an answer gets the one beside it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace rip {

class DirectOutput;
struct BandRaster;
struct OutputDevice;
struct PageDescription;
struct trapping_binding;

// Where finished pages go.
enum class PageBuffering {
  parallel = 0,  // to disk, where they queue for output
  multiple = 1,
  if_required = 3,  // to the device at once, and to disk when it can't keep up
  single = 4,       // to disk, and from there to the device before the next page
};

struct HostServices {
  std::string product_name = "RIP";
  std::string data_folder;  // what lies behind an os device with an empty prefix

  // Text for the operator, as it comes; several calls may make one line.
  std::function<void(std::string_view text)> monitor;
  std::function<void(std::string_view text)> screen_log;  // about screens; else to the monitor
  // What the program itself is doing, for the same window.
  std::function<void(std::string_view text)> report;
  std::function<void(std::string_view text)> alert;
  std::function<bool(std::string_view question)> ask_yes_no;  // yes
  // Ends the program after a failure that leaves nothing to go on with; does not return.
  std::function<void(int code, std::string_view text)> fatal_exit;
  std::function<void()> ring_bell;
  // After `quit`: the job has ended, and all that jobs and set-up texts have left behind is gone.
  std::function<void()> server_restarted;
  // What a job sets in devices from here on lasts no longer than its save, ...
  std::function<void()> job_save_made;
  // ... which has just been restored.
  std::function<void()> job_save_restored;
  // The program's share of the heartbeat; answers as a device type's tickle does.
  std::function<int32_t(bool outermost)> tick;
  // Before each write to a file; false when the job was interrupted meanwhile.
  std::function<bool()> wait_for_disk_space;
  // After a write that has found no room; true when it is worth another try.
  std::function<bool()> wait_on_full_disk;

  // Pages on their way out.
  std::function<const OutputDevice*(std::string_view name)> find_output_device;  // or null
  std::function<PageBuffering()> page_buffering;                                 // multiple
  std::function<bool()> holds_new_pages;                                         // no
  // Which side of its sheet a page is for, also one that comes again.
  std::function<int32_t(const PageDescription& page)> sheet_side;  // 0: any
  std::function<void(const BandRaster& raster)> page_skipped;  // outside those that a job selects
  std::function<void()> sheet_begins;            // the next page shares none with those before
  std::function<int()> next_page_buffer_number;  // 1, 2, ...
  // A page has joined the queue as the file of that name on the device for page buffers.
  std::function<void(int number, const std::string& name, const PageDescription& page,
                     bool reverse_order)>
      page_buffer_complete;
  // A redirected page has got its lasting name on the device for page buffers that is named.
  std::function<void(std::string_view device, const std::string& name, const PageDescription& page)>
      page_buffer_redirected;
  // Shows a page buffer in a window, until that is closed. False where there are no windows.
  std::function<bool(const std::string& name)> preview_page;
  std::function<DirectOutput*()> direct_output;  // none: every page goes to disk
  std::function<size_t()> printer_buffer_size;   // in bytes; 0: bands may have any size
  std::function<void(bool success)> page_output_done;
  // The job has shown a page. One whose plates are all left out, as nothing is on them, goes
  // nowhere.
  std::function<void(bool bare, bool left_out)> page_shown;
  // After a page that went straight to its device: whether it is to be printed once more.
  std::function<bool()> prints_page_again;
  // Has the trapping plug-in fill its part of the record, and answers its name; empty without one.
  std::function<std::string(trapping_binding& binding)> bind_trapping_plugin;

  std::function<int()> current_job_number;  // 0: no job
  std::function<void()> page_lost;          // the device won't have it, though the job goes on
};

// The record in force, from the start of the interpreter on.
extern HostServices host_services;

}  // namespace rip
