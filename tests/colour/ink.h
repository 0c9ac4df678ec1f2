// What a colour comes to on a page, in shares of 255.
#pragma once

#include "tests/pagedev/fixture.h"

namespace rip {

class InkTest : public PagesTest {
 protected:
  // Paints a page with the colour that the program sets. Ink is 255, but for RGB, which is light.
  std::vector<int> ink(const std::string& model, const std::string& program) {
    static const std::map<std::string, int> kChannels = {{"Gray", 1}, {"RGB", 3}, {"CMYK", 4}};
    kept_pages.clear();
    EXPECT_EQ(run("<< /PageSize [8 8] /InterleavingStyle " +
                  std::string(model == "Gray" ? "1" : "2") + " /ProcessColorModel /Device" + model +
                  " >> setpagedevice save " + program + " 0 0 8 8 rectfill showpage restore"),
              "")
        << program;
    if (kept_pages.size() != 1) return {};
    return kept_pages[0].pixel(4, 4, kChannels.at(model));
  }
};

}  // namespace rip
