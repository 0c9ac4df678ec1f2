// What the window of a separation style says is what its pages show, in every kind of raster.
#include "app/managers/page_setup_manager.h"
#include "app/managers/separations_manager.h"
#include "app/shell/output/throughput.h"
#include "tests/managers/office.h"
#include "tests/tools/page_buffer_reader.h"

namespace rip {
namespace {

// Makes a style through the windows as an operator would, prints a job with it and turns the
// resulting page buffers into a line of text. A test can then compare the rows chosen in the
// window with the ink that comes out.
class Styles : public Office {
 protected:
  Styles() { server_.add_plugin("inks_device", "Devices/Inks"); }

  // "Row=choice" chooses in the column "Print ?" or "Ink", "+Name" makes a row, "Row>Name" renames
  // it.
  void edit_rows(const Texts& edits) {
    for (const std::string& edit : edits) {
      // The first of the two signs splits the edit. "+Gold" has neither, so its choice stays empty
      // and a new row is made.
      const size_t sign = edit.find_first_of("=>");
      const std::string choice = sign == edit.npos ? "" : edit.substr(sign + 1);
      if (choice.empty()) {
        op->click("new");
        // The tab leaves the field, so that the typed name is taken over before the next edit.
        op->type(edit.substr(1) + "\t");
        continue;
      }
      select(edit.substr(0, sign), "separations");
      if (edit[sign] == '>') {
        op->enter("name", choice);
      } else {
        op->choose("print", choice);
      }
    }
  }

  // Each page is its plate's name with a sample for each channel.
  std::string pages_of(const std::string& space, const std::string& format, const Texts& edits,
                       const std::string& job) {
    // Every call needs a name of its own, because the style is looked up by it below and the
    // earlier ones still exist.
    const std::string name = "Style " + std::to_string(++styles_);
    op->run(DoSeparationsManager);
    op->choose("device", "Inks");
    op->click("new");
    op->type("name", name);
    op->choose("space", space);
    op->choose("format", format);
    op->click("ok");
    edit_rows(edits);
    follow({"ok", "ok"});
    op->run([&] {
      PageSetup setup = LoadDefaultPageSetupRecord();
      setup.device = "Inks";
      // The id exists only after the window has been closed with its changes, so the page setup is
      // filled in last.
      setup.style = FindSeparationStyleByName(*GetSeparationsDevice("Inks"), name)->id;
      // 72 samples to the unit and a page of size 1 make 72 samples each way, which puts row 36
      // and sample 36 in the middle of the page.
      setup.resolution[0] = setup.resolution[1] = 72;
      setup.layout.page_size[0] = setup.layout.page_size[1] = 1;
      SavePageSetup(*FindPageSetupEntry("Proof"), setup);
    });
    // The jobs end by setting a color without painting it; this fill paints it over the whole
    // page.
    print(job + " clippath fill showpage", "Proof");
    std::string pages;
    for (const std::string& file : server_.files("PageBuffers", ".PGB")) {
      // Buffers of earlier calls are still in the folder. Only names not met before belong to this
      // job.
      if (!seen_.insert(file).second) continue;
      PageBufferReader page(server_.dv / ("PageBuffers/" + file));
      std::vector<uint8_t> samples;
      page.read_samples(36, samples);
      pages += (pages.empty() ? "" : "; ") + page.text("ColorName").substr(1);
      for (int i = 0; i < page.channels(); ++i) {
        // The channels of a sample lie side by side: with 4 channels sample 36 starts at 144.
        const int sample = samples[size_t(36 * page.channels() + i)];
        // Light is turned into ink, so all rows read alike: red 0.8 is 204 in light and 51 in ink.
        pages += " " + std::to_string(page.holds_light() ? 255 - sample : sample);
      }
    }
    return pages;
  }

  // Kept for the whole test, since it must outlast each call of pages_of.
  std::set<std::string> seen_;
  int styles_ = 0;
};

TEST_F(Styles, ListsSayWhichInksComeOut) {
  // As ink of 255 these are 51, 102, 0 and 204, the numbers to look for in the rows below.
  const std::string inks = "0.2 0.4 0 0.8 setcmykcolor clippath fill ";
  // Gold at 0.6 turns into magenta 0.6 * 0.2 = 0.12, or 31, and yellow 0.6, or 153, where it has
  // no channel of its own. It overprints, so cyan 51 and black 204 stay, while magenta 102 is
  // replaced by 31.
  const std::string gold =
      inks +
      "true setoverprint [/Separation /Gold /DeviceCMYK { 0 exch dup 0.2 mul exch 0 }] "
      "setcolorspace 0.6 setcolor ";
  // Magenta is left out by choice and Yellow because its plate would be empty. Progressives show
  // the difference: Magenta takes no number, but the blank Yellow uses up number 2, so the pages
  // are 1, 3 and 4.
  const Texts choices = {"Magenta=No", "Yellow=Not Blank", "+Gold"};
  // In the rows with six channels the fifth is orange and the sixth green. Without "Not Blank" an
  // empty plate still makes a page, as Orange does with zeros only.
  const struct {
    std::string space, format;  // '%' stands for each arrangement of channels
    Texts edits;
    std::string job, pages;  // ink in each channel
  } kRows[] = {
      {"CMYK", "Composite (Contone, %)", {}, gold, "Composite 51 31 153 204"},
      {"CMYK", "Composite (Contone, %)", {"Magenta=No"}, inks, "Composite 51 0 0 204"},
      {"CMYK", "Separations (Contone, %)", choices, gold,
       "Cyan 0 0 0 51; Black 0 0 0 204; Gold 0 0 0 153"},
      {"CMYK", "Colored separations (Contone, %)", choices, gold,
       "Cyan 51 0 0 0; Black 0 0 0 204; Gold 0 31 153 0"},
      {"CMYK", "Progressives (Contone, %)", choices, gold,
       "Progressive-1 51 0 0 0; Progressive-3 51 0 0 204; Progressive-4 51 31 153 204"},
      {"CMYK", "Separations (Contone) -> Monochrome", choices, gold,
       "Cyan 51; Black 204; Gold 153"},
      {"CMYK", "Separations (Contone, %) -> RGB", choices, gold,
       "Cyan 51 51 51; Black 204 204 204; Gold 153 153 153"},
      {"CMYK",
       "Separations (Contone, %)",
       {"Cyan=No", "Magenta=No", "Yellow=No", "(Other colors in job)=Yes"},
       gold,
       "Black 0 0 0 204; Gold 0 0 0 153"},
      {"RGB", "Composite (%)", {"Green=No"}, "0.8 0.6 1 setrgbcolor ", "Composite 51 0 0"},
      {"RGB",
       "Separations (Contone, %) -> CMYK",
       {"Green=No"},
       "0.8 0.6 1 setrgbcolor ",
       "Red 0 0 0 51; Blue 0 0 0 0"},
      {"Monochrome", "Monochrome (Contone, via %) -> RGB", {}, "0.2 setgray ", "Gray 204 204 204"},
      {"Monochrome", "Monochrome (Contone, via %) -> CMYK", {}, "0.2 setgray ", "Gray 0 0 0 204"},
      {"Monochrome", "Monochrome (Contone)", {"+Gold"}, gold, "Gray 255; Gold 153"},

      // The device's own inks. In the last kind of raster it has black in orange as well.
      {"Six inks",
       "Composite (Contone, Pixel) -> DeviceN",
       {"Cyan=No"},
       inks + "true setoverprint [/Separation /Orange /DeviceGray { }] setcolorspace 0.6 setcolor ",
       "Composite 0 102 0 204 153 0"},
      {"Six inks",
       "Separations (Contone, %) -> DeviceN",
       {"Cyan=No", "Yellow=No", "Green=Not Blank", "+Gold"},
       gold,
       "Magenta 0 0 0 102 0 0; Black 0 0 0 204 0 0; Orange 0 0 0 0 0 0; Gold 0 0 0 153 0 0"},
      {"CMYK",
       "Composite (Contone, Frame) (Six inks Calibration) -> DeviceN",
       {"Magenta=No"},
       inks,
       "Composite 51 0 0 204 204 0"},
      {"CMYK",
       "Composite (Contone, Frame) (Six inks Calibration) -> DeviceN",
       {"Black=No"},
       inks,
       "Composite 51 102 0 0 0 0"},
      {"CMYK",
       "Colored separations (Contone, Frame) (Six inks Calibration) -> DeviceN",
       {"Magenta=No", "Yellow=Not Blank"},
       inks,
       "Cyan 51 0 0 0 0 0; Black 0 0 0 204 0 0; Orange 0 0 0 0 204 0"},
      {"RGB",
       "Composite (Contone, Band) (Six inks Calibration) -> DeviceN",
       {"Red=No"},
       "0.8 0.6 1 setrgbcolor ",
       "Composite 0 102 0 0 0 0"},

      // One bit, and room for spot inks.
      {"CMYK",
       "Composite (Halftone, Band)",
       {"Spot Color 1> Gold ", "Gold=Yes"},
       "1 0 0 1 setcmykcolor clippath fill true setoverprint "
       "[/Separation /Gold /DeviceGray { }] setcolorspace 1 setcolor ",
       "Composite 255 0 0 255 255"},
      {"CMYK",
       "Composite (Halftone, Band)",
       {"(Other colors in job)=Yes"},
       "1 0 0 1 setcmykcolor clippath fill true setoverprint "
       "[/Separation /Gold /DeviceGray { }] setcolorspace 1 setcolor ",
       "Composite 255 0 0 255 0 255"},
      {"CMYK",
       "Composite (Halftone, Band)",
       {"Spot Color 1=No", "Cyan=No"},
       "1 0 0 1 setcmykcolor ",
       "Composite 0 0 0 255 0"},
  };
  work([&] {
    op->run([] { DisableOutput(); });
    for (const auto& row : kRows) {
      const size_t place = row.format.find('%');
      // The arrangement changes how samples are stored, not the ink, so one expected text holds
      // for all three.
      for (const char* arrangement : {"Pixel", "Band", "Frame"}) {
        // A fresh copy each time, because the sign is overwritten and the next arrangement needs
        // it again.
        std::string format = row.format;
        if (place != format.npos) format.replace(place, 1, arrangement);
        EXPECT_EQ(pages_of(row.space, format, row.edits, row.job), row.pages)
            << row.space << " " << format << " " << testing::PrintToString(row.edits) << said();
        // Without the sign the format is the same each time, so one run is enough.
        if (place == row.format.npos) break;
      }
    }
  });
}

}  // namespace
}  // namespace rip
