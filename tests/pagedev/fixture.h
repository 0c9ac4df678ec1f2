// The interpreter with a page device, and one whose pages are kept.
#pragma once

#include "core/devices/boot_files.h"
#include "core/interp/dict.h"
#include "core/interp/operators.h"
#include "core/pagedev/page_cycle.h"
#include "core/pagedev/page_device.h"
#include "tests/devices/fixture.h"
#include "tests/pagedev/kept_pages.h"

namespace rip {

class PageDeviceTest : public DevicesTest {
 protected:
  ~PageDeviceTest() override { page_device_shutdown(); }

  // Once "pagebuffer" is mounted.
  void start_page_device() {
    page_device_init();
    EXPECT_TRUE(page_cycle_init());
    for (const char* name : {"internal.ps", "statusdict.ps", "pagedev.ps"}) {
      for (const BootFile& file : boot_files()) {
        if (file.name != name) continue;
        EXPECT_EQ(run(file.text), "") << name;
      }
    }
  }

  // The name that errors report is the entry's own.
  static void define_operator(std::string_view name, operator_entry& entry) {
    ps_object object = ps_operator(0);
    object.op = &entry;
    EXPECT_TRUE(dict_insert_name(systemdict, ps_name(cache_name(name)), object));
  }
};

class PagesTest : public PageDeviceTest {
 protected:
  PagesTest() {
    mount_kept_pages();
    start_page_device();
  }
};

}  // namespace rip
