// A damaged "MESCNTL": every page in the folder still comes onto exactly one flat.
#include <cstdlib>

#include "app/shell/media_saving/media_saving.h"
#include "tests/flats/page_files.h"
#include "tests/platform/test_folder.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace rip;
  // The folder outlives a single run, so the three pages and the control file are written afresh
  // each time, whatever the previous run did with them.
  static const TestFolder folder;
  const char* const kPages[] = {"a.PGB", "b.PGB", "c.PGB"};
  for (const char* name : kPages) write_page(folder / "", name, plain_page(100, 70));
  folder.write("MESCNTL", {reinterpret_cast<const char*>(data), size});
  std::string jobs;
  // The flat's file is read at the moment it is queued, and jobs gathers the text of all flats for
  // the check at the end.
  MediaSaving saving(folder / "",
                     {.media_of = [](std::string_view) { return FlatMedia(); },
                      .queue_flat = [&](const std::string& name) { jobs += folder.read(name); },
                      .warn = [](std::string_view) {},
                      .clock = [] { return 0; }});
  saving.add_unprocessed_pages();
  // Deleted before any flat is put out, so only the other two pages are looked for afterwards.
  saving.delete_pages(std::vector<std::string>{kPages[0]});
  while (!saving.flats().empty()) saving.OutputFlat(saving.flats().front().number);
  for (const char* name : {kPages[1], kPages[2]}) {
    const std::string slot = std::string("/Filename (") + name;
    // A first and last match at the same position mean exactly one mention. A page that is
    // missing, or that stands on two flats, aborts.
    if (jobs.find(slot) == jobs.npos || jobs.find(slot) != jobs.rfind(slot)) abort();
  }
  return 0;
}
