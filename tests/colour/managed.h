// Pages with everything that colour management has at the start of a job.
#pragma once

#include "tests/colour/ink.h"

namespace rip {

using Ink = std::vector<int>;

class ManagedTest : public InkTest {
 protected:
  ManagedTest() {
    EXPECT_EQ(run("systemdict /$printerdict $printerdict put "
                  "/handlers errordict 64 dict copy def"),
              "");
    for (std::string_view name : {"printing.ps", "errors.ps", "resources.ps", "colour.ps"}) {
      for (const BootFile& file : boot_files()) {
        if (file.name != name) continue;
        EXPECT_EQ(run(file.text), "") << name;
      }
    }
    EXPECT_EQ(run("handlers systemdict /errordict get copy pop "
                  "systemdict /defaulthandleerror { /reported true def } put"),
              "");
    EXPECT_EQ(
        run("<< >> setpagedevice /D50 [0.9642 1 0.8249] def /lab [/Lab << /WhitePoint D50 >>] def"),
        "");
  }

  // The name of the error that the program ends with.
  std::string error_of(const std::string& program) {
    std::string said = run(program);
    return said.substr(0, said.find(':'));
  }

  // A rendering dictionary to CMYK that gives the same bytes for every colour.
  static std::string flat_rendering(const std::string& cmyk) {
    return "<< /ColorRenderingType 1 /WhitePoint D50 /TransformPQR [{} {} {}] /RenderTable [1 1 1 "
           "[<" +
           cmyk + ">] 4 {} {} {} {}] >> ";
  }
};

}  // namespace rip
