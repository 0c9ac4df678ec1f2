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
    define_colors();
    for (const char* name : {"internal.ps", "statusdict.ps", "pagedev.ps"}) {
      for (const BootFile& file : boot_files()) {
        if (file.name != name) continue;
        EXPECT_EQ(run(file.text), "") << name;
      }
    }
  }

 private:
  // Until there are colour operators: gray on every colorant.
  static void define_colors() {
    static operator_entry setgray = {
        [] {
          auto level = static_cast<uint16_t>(number_value(operand(0)) * 255);
          pop_operands(1);
          int32_t all = kColorantAll;
          return dl_color_make(1, &all, &level, current_dl_color, kColorKnockout);
        },
        system_name(sys::setgray)};
    ps_object object = ps_operator(0);
    object.op = &setgray;
    EXPECT_TRUE(dict_insert_name(systemdict, sys::setgray, object));
  }
};

}  // namespace rip
