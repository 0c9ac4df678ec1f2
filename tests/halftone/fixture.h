// The interpreter with its screens, and pages of one bit a pixel that are kept.
#pragma once

#include <algorithm>

#include "core/boot_settings.h"
#include "core/graphics/gstate.h"
#include "core/halftone/form_store.h"
#include "core/halftone/halftone_state.h"
#include "core/halftone/halftone_table.h"
#include "core/halftone/spots/search_cache.h"
#include "core/interp/parameters/system_params.h"
#include "tests/pagedev/fixture.h"

namespace rip {

class ScreensTest : public PagesTest {
 protected:
  ScreensTest() {
    EXPECT_EQ(run("systemdict /$printerdict $printerdict put"), "");
    for (const BootFile& file : boot_files()) {
      if (file.name != "screens.ps") continue;
      EXPECT_EQ(run(file.text), "");
    }
  }
  ~ScreensTest() override {
    boot_settings = {};
    system_params = saved_params_;
  }

  // A device whose default user space counts pixels.
  void use_device(int width, int height, int dpi, const std::string& more = "") {
    std::string scale = " 72 " + std::to_string(dpi) + " div ";
    EXPECT_EQ(
        run("<< /ValuesPerComponent 2 /HWResolution [" + std::to_string(dpi) + " dup] /PageSize [" +
            std::to_string(width) + scale + "mul " + std::to_string(height) + scale +
            "mul] /Install {" + scale + "dup scale} " + more + " >> setpagedevice"),
        "");
  }

  // As the next run would find them.
  void forget_screens_in_memory() {
    run("<< /HalftoneType 3 /Width 1 /Height 1 /Thresholds (a) >> sethalftone erasepage");
    form_store_purge();
    search_cache_init();
  }

  // Of the current screen.
  static const screen_entry& entry(int32_t colorant = kDefaultColorant) {
    return *find_screen_entry(screen_of(*current_gstate), colorant);
  }
  static std::vector<uint16_t> order() {
    return {entry().form->xs(), entry().form->xs() + 2 * entry().form->pixels()};
  }

  // All planes of all pages that a job gives.
  std::vector<std::vector<uint8_t>> rasters(const std::string& job, int planes = 1) {
    kept_pages.clear();
    EXPECT_EQ(run(job), "");
    std::vector<std::vector<uint8_t>> all;
    for (const KeptPage& page : kept_pages) {
      for (int plane = 0; plane < planes; ++plane) all.push_back(page.raster(plane));
    }
    return all;
  }

  // The page's rows from the top, '#' for ink.
  std::vector<std::string> picture(const std::string& job) {
    std::vector<uint8_t> raster = rasters(job + " showpage").at(0);
    const std::map<std::string, int32_t>& page = kept_pages[0].parameters;
    std::vector<std::string> rows(size_t(page.at("ImageHeight")));
    const uint8_t* row = raster.data();
    for (std::string& text : rows) {
      for (int x = 0; x < page.at("ImageWidth"); ++x)
        text += row[x / 8 ^ 3] >> (7 - x % 8) & 1 ? '#' : '.';
      row += page.at("BandWidth") / 8;
    }
    return rows;
  }

 private:
  system_params_record saved_params_ = system_params;
};

}  // namespace rip
