// Flats of page buffers whose headers lie. The bytes change numbers in the headers of two pages,
// and then are the numbers and keywords of slots.
#include "tests/flats/fixture.h"
#include "tests/flats/page_files.h"

namespace {

using namespace rip;

// Builds two page files with false headers, then a flat that places them by slots. One Choices
// reads the input from front to back: page a, page b, the background, then slots until no byte is
// left. Nothing is compared afterwards; an input passes if assembling it returns.
constexpr int32_t PageHeader::*kFields[] = {
    &PageHeader::image_width,   &PageHeader::image_height,  &PageHeader::band_height,
    &PageHeader::bytes_in_line, &PageHeader::bytes_in_band, &PageHeader::data_width,
    &PageHeader::num_channels,  &PageHeader::raster_depth,  &PageHeader::interleaving_style,
    &PageHeader::left_margin,   &PageHeader::right_margin,  &PageHeader::top_margin,
    &PageHeader::bottom_margin, &PageHeader::media_width,   &PageHeader::media_height,
    &PageHeader::x_resolution,  &PageHeader::max_band,      &PageHeader::run_length};
constexpr int32_t kValues[] = {0, 1, 2, 3, 4, 8, 12, 33, 64, 200, -1, -20, INT32_MAX, INT32_MIN};
constexpr const char* kNumbers[] = {"0", "1", "7.5", "-9", "33", "64", "190", "-1e30", "1e30"};

class Choices {
 public:
  explicit Choices(std::span<const uint8_t> data) : data_(data) {}
  bool any_left() const { return next_ < data_.size(); }
  // Without data this is 0, so of() gives the first value of its list and a slot cut short is
  // still complete.
  size_t below(size_t count) { return any_left() ? data_[next_++] % count : 0; }
  template <typename Value, size_t count>
  Value of(const Value (&values)[count]) {
    // Returned by value, since a list in braces is gone at the end of the full expression; the
    // string literals it points to remain.
    return values[below(count)];
  }

 private:
  std::span<const uint8_t> data_;
  size_t next_ = 0;
};

PageDescription lying_page(Choices& choices) {
  PageDescription page = plain_page(40, 30);
  page.header.bytes_in_line = 160;  // room for other depths
  page.header.colorants->channel = choices.of(kValues);
  // Up to four fields are changed, and one chosen twice keeps the last value.
  for (size_t lies = choices.below(5); lies > 0; --lies) {
    const auto field = choices.of(kFields);
    page.header.*field = choices.of(kValues);
  }
  // Only the top is limited: INT32_MAX becomes 1000, while -20 and INT32_MIN stay.
  page.header.max_band = std::min(page.header.max_band, 1000);
  return page;
}

std::string slot(Choices& choices) {
  std::string text = "<< /Device (pages) /Filename ";
  text += choices.of({"/a", "/b"});
  for (const char* key : {" /X ", " /Y ", " /Width ", " /Height "})
    (text += key) += choices.of(kNumbers);
  (text += " /Orientation ") += choices.of({"/Normal", "/Rotate90", "/Rotate180", "/Rotate270"});
  (text += " /Operation ") += choices.of({"/Or", "/Overwrite", "/OverwriteAndKnockout"});
  (text += " /Color ") += choices.of({"/Composite", "/Gray"});
  (text += " /HorizontalPosition ") += choices.of({"/Left", "/Centre", "/Right"});
  (text += " /VerticalPosition ") += choices.of({"/Top", "/Centre", "/Bottom"});
  (text += " /MarginPolicy ") +=
      choices.of({"/UseAllMargins", "/IgnoreMargins", "/UsePositioningMargins"});
  return text + " >> ";
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static FlatSession& session = *new FlatSession;
  Choices choices({data, std::min<size_t>(size, 120)});
  for (const char* name : {"a", "b"}) write_page(session.folder(), name, lying_page(choices));
  const char* background =
      choices.of({"/Filename () /Width 200 /Height 70", "/Filename (a) /Width 0 /Height 0",
                  "/Filename (b) /Width 9 /Height 1e30 /HorizontalPosition /Centre "
                  "/VerticalPosition /Bottom"});
  // A slot takes at least one byte and at most 11, so the loop ends. If the pages use 4 of 120
  // bytes and the background 1, the other 115 make 11 slots, the last from 5 bytes.
  std::string slots;
  while (choices.any_left()) slots += slot(choices);
  session.assemble(background, slots);
  return 0;
}
