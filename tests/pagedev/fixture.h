// The interpreter with a page device whose pages are kept.
#pragma once

#include "core/dl/dl_color.h"
#include "core/interp/boot_files.h"
#include "core/interp/dict.h"
#include "core/interp/number.h"
#include "core/interp/operators.h"
#include "tests/devices/fixture.h"
#include "tests/pagedev/kept_pages.h"

namespace rip {

class PagesTest : public DevicesTest {
 protected:
  PagesTest() {
    mount_kept_pages();
    for (const char* name : {"internal.ps", "statusdict.ps", "pagedev.ps"}) {
      for (const BootFile& file : boot_files()) {
        if (file.name != name) continue;
        EXPECT_EQ(run(file.text), "") << name;
      }
    }
  }
};

}  // namespace rip
