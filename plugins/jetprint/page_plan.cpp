// From the description of a page and the configuration to its plan.
#include "plugins/jetprint/page_plan.h"

#include <algorithm>

namespace rip::plugin::jetprint {
namespace {

// The printer's own margins, by which "Fit image to page" moves the image back.
constexpr double kLeftMarginMm = 7, kTopMarginMm = 4, kInchesPerMm = 0.03937007874015748;
// plan_page refuses anything finer, as well as 0 and less, before it divides by the resolution.
constexpr int32_t kFinestResolution = 9600;
constexpr int32_t kByLine = 3;

// A spot colour is printed as its plate looks.
Inks inks_named(std::string_view separation) {
  if (separation == "Composite") return Inks::composite;
  if (separation == "Cyan") return Inks::cyan;
  if (separation == "Magenta") return Inks::magenta;
  return separation == "Yellow" ? Inks::yellow : Inks::black;
}

// Fields that are 0 are not known to the sender.
bool has_planes_of_bytes(const PageHeader& page, const PagePlan& plan) {
  const auto is = [](int32_t field, size_t value) { return field == 0 || size_t(field) == value; };
  // Rows must fill whole 32-bit words. A row of 2481 pixels has 19848 bits and comes padded to
  // 19872, which is 2484 bytes and so no less than the width.
  return page.image_width > 0 && page.image_height > 0 && page.data_width % 32 == 0 &&
         plan.line_bytes >= plan.width && !page.run_length && is(page.raster_depth, 8) &&
         is(page.num_channels, plan.planes()) &&
         (plan.planes() == 1 || is(page.interleaving_style, kByLine));
}

// Margins are in pixels of the page, but paper and image in hundredths of an inch. A negative
// position means that the image begins off the sheet: it is then placed at 0 and the part outside
// is clipped.
void place_image(const PageHeader& page, Extent image, bool fit, PagePlan& plan) {
  const Extent paper = plan.sheet.size();
  int64_t x = page.left_margin, y = page.top_margin;
  // Centring replaces the margin. Paper 827 wide and an image of 627 leave 100 on each side, which
  // is 600 pixels at 600 dpi.
  if (page.media_center_page_width == 1)
    x = (paper.width - image.width) / 2 * plan.resolution / 100;
  if (page.media_center_page_length == 1) {
    y = (paper.height - image.height) / 2 * plan.resolution / 100;
  }
  if (fit) {
    // At 600 dpi, 7 mm are about 165 pixels. A margin of 100 becomes -65, which ends as x = 0 with
    // 65 pixels clipped.
    x = int64_t(double(x) - double(plan.resolution) * kLeftMarginMm * kInchesPerMm);
    y = int64_t(double(y) - double(plan.resolution) * kTopMarginMm * kInchesPerMm);
  }
  plan.x = std::max<int64_t>(x, 0);
  plan.y = std::max<int64_t>(y, 0);
  // In each direction either the position or the clip is 0. The clip stops at the image's own
  // size, so what remains cannot be negative.
  plan.left_clip = std::clamp<int64_t>(-x, 0, plan.width);
  plan.top_clip = std::clamp<int64_t>(-y, 0, plan.height);
}

}  // namespace

// The order of the checks matters: the resolution is tested before anything is divided by it, and
// the raster before its size is used to choose a paper. On failure the plan is left partly filled
// and must not be printed from.
Status plan_page(const PageHeader& page, const JetprintConfig& config, PagePlan& plan) {
  plan = {};
  plan.resolution = page.x_resolution;
  plan.width = page.image_width;
  plan.height = page.image_height;
  plan.line_bytes = page.data_width / 8;
  plan.is_colour = field_text(page.colorant_family) == "DeviceCMYK";
  plan.inks = !plan.is_colour          ? Inks::black
              : page.num_channels == 4 ? Inks::composite  // proofs of an ink have its name
                                       : inks_named(field_text(page.color_name));
  // A record with 0 or a negative number still prints one copy.
  plan.copies = std::max(config.copies, 1);
  plan.duplex = config.duplex != 0;
  const bool square = page.y_resolution == 0 || page.y_resolution == page.x_resolution;
  if (plan.resolution < 1 || plan.resolution > kFinestResolution || !square) {
    return Status::resolution;
  }
  if (!has_planes_of_bytes(page, plan)) return Status::raster_format;

  // In hundredths of an inch, rounded down: 4960 pixels at 600 dpi count as 826.
  const Extent image = {plan.width * 100 / plan.resolution, plan.height * 100 / plan.resolution};
  const std::optional<PaperChoice> sheet = choose_paper(image, config);
  if (!sheet) return Status::does_not_fit;
  plan.sheet = *sheet;
  place_image(page, image, config.fit_page != 0, plan);
  // An image that begins right at the paper's edge is already off it: on paper 827 wide, x = 4962
  // at 600 dpi gives 827 and is refused.
  const bool on_paper = plan.x * 100 / plan.resolution < sheet->size().width;
  return on_paper ? Status::none : Status::does_not_fit;
}

}  // namespace rip::plugin::jetprint
