// What run lines ask of the heap, which is watched here. The sanitizers have a heap of their own.
#include "core/dl/device_operations.h"
#include "core/graphics/gstate.h"
#include "core/images/image_memory.h"
#include "core/pagedev/band_geometry.h"
#include "core/pagedev/buffers/stored_run_lines.h"
#include "core/pagedev/runs/run_sheets.h"
#include "tests/runs/fixture.h"

namespace {

// Counts the calls of malloc and aligned_alloc made by the current thread alone, so what other
// threads ask for does not disturb a test. It is not reset anywhere: take the difference of two
// readings.
thread_local size_t allocations;
// Malloc refuses requests of exactly this many bytes. Zero, the value at rest, refuses nothing.
thread_local size_t refused_size;

}  // namespace

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
// Under a sanitizer the counter stays at zero, so comparing it with zero proves nothing there, and
// a test that needs a refusal has to skip itself.
constexpr bool kWatched = false;
#else
constexpr bool kWatched = true;

extern "C" {
void* __libc_malloc(size_t);
void* __libc_memalign(size_t, size_t);

// Takes the place of the library's malloc in the whole program, so memory got through the usual
// operator new is counted too. The work goes to glibc's inner entry, as calling malloc from here
// would recurse without end.
void* malloc(size_t size) noexcept {
  ++allocations;
  // Without the test of size, malloc(0) would return null whenever nothing is to be refused.
  return size && size == refused_size ? nullptr : __libc_malloc(size);
}
void* aligned_alloc(size_t alignment, size_t size) noexcept {
  ++allocations;
  return __libc_memalign(alignment, size);
}
}
#endif

namespace rip {
namespace {

using RunMemory = RunSession;

struct CountedLines final : RunLineTaker {
  // The comma adds the flag as 0 or 1 and then returns true, so a line that arrives in several
  // chains is counted once, when it is complete.
  bool take(int32_t, const RunChain&, bool complete) override { return count += complete, true; }
  int32_t count = 0;
};

// Of a painter that has never painted, over each band both whole and in pieces.
size_t allocations_in_bands(const PagePlates& plates, const Plate& plate) {
  PlateBands bands(plates, plate);
  RunScreenIndexes indexes;
  EXPECT_TRUE(rle_screens_prepare(plate, nullptr, false, indexes));
  bands.use_run_screens(std::move(indexes), false);
  BandPainter painter(
      page_raster, [] { return true; }, kHeap);
  RunSheet sheet(bands);
  // The pool is in words of four bytes, hence the division. The span below is the same memory seen
  // as bytes, so the pieces of a band overwrite what was painted whole.
  std::vector<uint32_t> pool(page_raster.plane_bytes() / 4);
  const std::span<uint8_t> room(reinterpret_cast<uint8_t*>(pool.data()), pool.size() * 4);
  CountedLines lines;
  EXPECT_TRUE(painter.allocate() && bands.set_up(painter));

  // Counting starts after the set-up, which may allocate, and ends before the expectations, which
  // may allocate too.
  const size_t before = allocations;
  bool painted = true;
  for (int32_t band = 0; band < bands.count(); ++band) {
    // && binds tighter than &=, so a band that fails whole is not tried in pieces, but the loop
    // still goes on to the next band.
    painted &= bands.paint(painter, band, room, nullptr, true) != PlateBands::Painted::failed &&
               (plate.sheet ? sheet.paint(painter, band, pool, lines)
                            : bands.paint_in_pieces(painter, band, pool, lines));
  }
  const size_t made = allocations - before;
  EXPECT_TRUE(painted);
  EXPECT_EQ(lines.count, page_raster.height);
  return made;
}

// What makes a painter's scratch grow, each in its turn inside a pattern too.
constexpr const char* kDemanding =
    "/comb { 0 0 moveto 0 .9 90 { dup 60 lineto .4 add 0 lineto } for } def "
    "/s 9000 string def 0 1 8999 { s exch dup 90 mod put } for "
    "/marks { gsave comb clip newpath .3 setgray 90 0 translate -1 1 scale comb eofill grestore "
    "  gsave 10 rotate 90 50 scale 600 120 1 [600 0 0 120 0 0] s image grestore "
    "  gsave 96 9 scale 400 2 true [400 0 0 2 0 0] s imagemask grestore "
    "  gsave 0 9 translate 96 20 scale 50 45 8 [50 0 0 45 0 0] s false 4 colorimage grestore "
    "  gsave 0 30 translate 96 20 scale /DeviceGray setcolorspace << /ImageType 4 /Width 90 "
    "    /Height 9 /BitsPerComponent 8 /Decode [0 1] /ImageMatrix [90 0 0 9 0 0] /DataSource s "
    "    /MaskColor [9 30] >> image grestore } def "
    "/tiles { << /PaintProc 3 -1 roll /XStep 5 -1 roll /YStep 1 index /BBox [0 0 4 index dup] "
    "  /PatternType 1 /PaintType 1 /TilingType 1 >> matrix makepattern setpattern } def "
    "marks 70 { pop marks } tiles 0 0 moveto 96 9 lineto 50 64 lineto fill "
    "9 { pop .1 .1 scale marks 30 { pop .5 setgray 0 0 9 9 rectfill } tiles comb fill } tiles "
    "comb fill 0 1 199 { 200 div /g exch def 40 [ /pop load g /setgray load 0 0 9 9 "
    "/rectfill load ] cvx tiles 0 g 60 mul 40 .5 rectfill } for ";

TEST_F(RunMemory, NothingIsAllocatedWhileABandIsPainted) {
  boot_settings.band_memory = 200 << 10;
  const std::string sheets = kPlates + std::string("/SeparationDetails << /SeparationStyle 3 >> ");
  for (const std::string& device :
       {std::string(), std::string(kCmyk) + "/InterleavingStyle 2 ", sheets}) {
    ASSERT_EQ(run("/before save def << /RunLength true /RunCacheSize 99 /RunCacheNumber 99 "
                  "/HWResolution [200 200] " +
                  device + ">> setpagedevice " + scene() + kDemanding),
              "");
    // No showpage ends this page, so the last object is committed by hand before the bands are
    // painted directly.
    ASSERT_TRUE(dl_commit_object());
    while (image_memory.purge()) continue;
    const PagePlates plates = plates_of(*current_gstate->colorants);
    EXPECT_EQ(allocations_in_bands(plates, plates.plates.back()), 0u) << device;
    // Restores the state saved at the start of the run, so that the next device does not inherit
    // this one.
    EXPECT_EQ(run("erasepage before restore"), "");
  }
}

TEST_F(RunMemory, ARowThatCannotBeKeptFailsTheRead) {
  if (!kWatched) GTEST_SKIP();
  const std::string name = print("/RunLength true /RunCacheSize 999 /RunCacheNumber 9",
                                 "/s 46 string def 0 1 45 { s exch dup put } for "
                                 "96 64 scale 46 1 8 [46 0 0 1 0 0] s image")[0];
  std::string said;
  host_services.monitor = [&](std::string_view text) { said += text; };
  PageBuffer file;
  StoredRunLines lines;
  ASSERT_TRUE(file.open(device_list, name, kOpenRead) == DeviceError::none &&
              file.present_as_raster() && lines.open("os", name));
  Samples band(96 * 64);
  size_t got = 0;
  RunChain line;
  // 92 bytes, two for each of the 46 samples in the image's only row. Both files are already open,
  // so the refusal meets nothing but the two reads.
  refused_size = 46 * 2;
  const DeviceError error = file.read_band(0, band, got);
  const bool read = lines.read_line(0, line);
  // Reset before the expectations, whose own requests could happen to have this size.
  refused_size = 0;
  EXPECT_EQ(error, DeviceError::ioerror);
  EXPECT_FALSE(read);
  // One message from each of the two readers.
  EXPECT_EQ(said, "COULD NOT ALLOCATE MEMORY\nCOULD NOT ALLOCATE MEMORY\n");
  // The monitor holds a reference to a local string, so it must not outlive this test.
  host_services.monitor = nullptr;
}

}  // namespace
}  // namespace rip
