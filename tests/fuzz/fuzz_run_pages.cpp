// Run-length page buffers with damaged bands and tables, through the program's two ways of reading
// them and through the tests' own reader. The first byte chooses the page.
#include "core/pagedev/buffers/stored_run_lines.h"
#include "tests/fuzz/changed_bytes.h"
#include "tests/runs/fixture.h"

namespace {

using namespace rip;

// Prints the same scene once for each of four page formats and keeps the files in memory as
// undamaged originals. Each input then damages a copy, so damage never adds up from run to run.
std::vector<std::string> good_pages(RunSession& session) {
  std::vector<std::string> pages;
  for (const char* device :
       {"", "/ValuesPerComponent 1024", "/ProcessColorModel /DeviceRGB /InterleavingStyle 3",
        "/ProcessColorModel /DeviceCMYK /InterleavingStyle 2"}) {
    const std::string request =
        "/RunLength true /RunCacheSize 99 /RunCacheNumber 20 " + std::string(device);
    // If printing yields no page, at() throws, and the setup fails instead of leaving an empty
    // original to work on.
    pages.push_back(session.folder().read(session.print(request, scene()).at(0)));
  }
  return pages;
}

// Reads the file "bad" either as a raster, one band at a time, or line by line as runs. Any
// refusal on the way is a proper end, so nothing is reported.
void read_both_ways(bool as_raster) {
  PageBuffer file;
  if (file.open(device_list, "bad", kOpenRead) != DeviceError::none) return;
  if (as_raster && !file.present_as_raster()) return;
  Samples band(size_t(file.page().header.bytes_in_band));
  size_t got = 0;
  if (as_raster) return void(file.read_band(0, band, got));
  StoredRunLines lines;
  if (!lines.open("os", "bad")) return;
  RunChain line;
  // Stops at the first line that cannot be read, and after 64 lines at the latest.
  for (int y = 0; y < 64 && lines.read_line(0, line);) ++y;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static RunSession& session = *new RunSession;
  static const std::vector<std::string> pages = good_pages(session);
  if (size == 0) return 0;
  const std::string& page = pages[data[0] % pages.size()];
  // The position passed is that just behind the line "pgbimage": eight letters and the newline
  // make 9. The first input byte has already chosen the page and is left out.
  session.folder().write("bad",
                         changed_bytes(page, page.find("pgbimage\n") + 9, {data + 1, size - 1}));
  read_both_ways(true);
  read_both_ways(false);
  try {
    // The tests' own reader throws on a page that it cannot follow, which is as good an answer as
    // reading it.
    session.samples({"bad"});
  } catch (const std::runtime_error&) {
  }
  return 0;
}
