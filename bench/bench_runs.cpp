// Run lines: a span, a page of text and tints beside the same as a raster, and its expansion.
#include <cstring>

#include "bench/bench.h"
#include "core/pagedev/buffers/page_buffer.h"
#include "tests/runs/fixture.h"

namespace {

using namespace rip;

// Times span painting into run lines, then a whole printed page, and prints a row for each. The
// span part drives one RunLines by hand with a taker that accepts everything it is given. The page
// part prints twice through the session, then opens the page left in it for the readers. Those
// rows depend on the prints before them, and a page that can't be made or read ends the program
// with code 2.
void spans() {
  struct Nobody final : RunLineTaker {
    bool take(int32_t, const RunChain&, bool) override { return true; }
  } taker;
  constexpr int32_t kSpans = 100000;
  std::vector<uint32_t> pool(1 << 18);
  RunLines lines;
  lines.allocate(1);
  RenderContext context = {};
  context.runs = &lines;
  Paint paint = {};
  // levels[0] keeps the 0 from the braces, so the paint touches the first level alone.
  std::fill_n(paint.levels + 1, 3, kUnpaintedLevel);
  for (int32_t gap : {0, 2}) {
    bench(gap ? "span behind a gap" : "span that continues its line", kSpans, [&] {
      lines.start_band({}, {}, pool, taker);
      lines.begin(0, 1);
      lines.select(paint);
      const SpanOperation span = lines.layer(false).span;
      // With gap 0 a span covers x to x + 7 and the next starts at x + 8, so they touch. With gap
      // 2 it ends at x + 5 and leaves two pixels bare.
      for (int32_t x = 0; x < 8 * kSpans; x += 8) span(context, 0, x, x + 7 - gap);
    });
  }
}

// Sixty lines of letters of 10 points, on tints. There are no fonts here; a cached path is painted
// as a cached character is.
constexpr const char* kPage =
    "/a { ucache 0 0 6 7 setbbox 2.5 2.5 2.2 0 360 arc closepath 4 2.5 moveto 2.5 2.5 1.5 360 0 "
    "arcn "
    "closepath 4.2 0 moveto 4.9 0 lineto 4.9 7 lineto 4.2 7 lineto closepath } cvlit def "
    "0 1 9 { dup 20 div .5 add setgray 40 exch 78 mul 30 add 500 60 rectfill } for 0 setgray "
    "40 12.6 790 { gsave 50 exch translate 85 { a ufill 5.7 0 translate } repeat grestore } for ";

void pages(RunSession& session) {
  const std::string device = RUNNING_ON_VALGRIND ? "/PageSize [595 84] " : "/PageSize [595 842] ";
  // The order matters: the page printed last has run lines, and it is the one opened below.
  for (bool runs : {false, true}) {
    bench(
        runs ? "A4 of text and tints at 2400 dpi, run lines" : "the same page with 8 bits", 1, [&] {
          if (!session.pages.empty()) std::filesystem::remove(session.path(session.pages[0]));
          session.print(
              device + "/HWResolution [2400 2400] /RunLength " + (runs ? "true" : "false"), kPage);
          if (session.pages.empty()) exit(2);
        });
  }
  // One file opened twice: `stored` hands out the records as they are, `file` expands them on
  // reading.
  PageBuffer stored, file;
  if (stored.open(device_list, session.pages.at(0), kOpenRead) != DeviceError::none ||
      file.open(device_list, session.pages.at(0), kOpenRead) != DeviceError::none ||
      !file.present_as_raster())
    exit(2);
  const PageHeader& page = file.page().header;
  Samples band(size_t(page.bytes_in_band));
  size_t got = 0;
  RunBandReader lines;
  bench("reading its run lines", 1, [&] {
    for (int32_t i = 0; i < page.max_band; ++i) {
      uint32_t link = 0;
      std::span<uint32_t> record;
      if (stored.read_run_band(i, lines) != DeviceError::none) exit(2);
      while (!lines.at_end()) {
        if (lines.next_block(link, record) != DeviceError::none) exit(2);
      }
    }
  });
  bench("reading and expanding them", 1, [&] {
    for (int32_t i = 0; i < page.max_band; ++i) {
      if (file.read_band(i, band, got) != DeviceError::none) exit(2);
    }
  });
  bench("memset of its raster", 1, [&] {
    for (int32_t i = 0; i < page.max_band; ++i) {
      std::memset(band.data(), i, band.size());
      // The empty asm claims to read the band, so the compiler can't drop the memset.
      asm volatile("" : : "r"(band.data()) : "memory");
    }
  });
}

}  // namespace

int main() {
  RunSession session;
  spans();
  pages(session);
}
