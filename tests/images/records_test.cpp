// What shadings, recombination and pages of run lines ask of images.
#include "core/colour/color_chain.h"
#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/geometry/sample_unpack.h"
#include "core/graphics/gstate.h"
#include "core/images/image_args.h"
#include "core/images/image_paint.h"
#include "core/images/image_record.h"
#include "core/render/images/image_painter.h"
#include "core/render/images/image_samples.h"
#include "tests/images/fixture.h"

namespace rip {
namespace {

using Words = std::vector<uint16_t>;

// Each test calls start() for a page in one colour space, then paint() or plate() to send an image
// through native code, and examines either the record that reached the display list or the
// rendered page.
class ImageRecordsTest : public ImagesTest {
 protected:
  void start(const std::string& device, const std::string& program = "") {
    kept_pages.clear();
    EXPECT_EQ(
        run("<< /PageSize [600 8] " + device + " >> setpagedevice matrix setmatrix " + program),
        "");
  }

  // The cast isn't checked: the last object of band 0 must be an image, so this is called straight
  // after one has been painted.
  static image_dl_record& newest() {
    return *static_cast<dl_image*>(dl_page.bands[0].tail->object)->record;
  }

  // One row, made as native code makes it.
  template <typename Function>
  static image_dl_record& paint(SpaceKind kind, int32_t components, const Bytes8& samples,
                                Function&& adjust) {
    image_args args;
    // One byte is one sample here, so 8 bytes with 4 components make a row of 2 pixels.
    args.width = int32_t(samples.size()) / components;
    args.height = 1;
    args.components = components;
    args.space_kind = kind;
    args.samples = samples;
    EXPECT_TRUE(image_args_alloc_decode(args));
    // Runs after the decode array exists and before painting, so a test can replace any of the
    // values above, even the width and height.
    adjust(args);
    EXPECT_TRUE(image_paint(operand_stack, args));
    return newest();
  }

  static image_dl_record& plate(int32_t separation, const Bytes8& samples) {
    return paint(SpaceKind::device_gray, 1, samples,
                 [&](auto& args) { args.separation = separation; });
  }

  // Interleaves the channels of the first row: channel i starts at element i and steps by the
  // channel count, so two channels over two columns come out as c0 c1 c0 c1.
  static Words all_levels(const image_dl_record& record) {
    Words levels(size_t(record.window.columns * record.expander.count));
    for (int32_t i = 0; i < record.expander.count; ++i) {
      ImageSamples().expand(record.store, record.expander.channels[i], 0, 0, record.window.columns,
                            &levels[size_t(i)], size_t(record.expander.count));
    }
    return levels;
  }
};

TEST_F(ImageRecordsTest, aShadingCoversWhatAFillWouldAndOverprintsWhatItNeverPaints) {
  start(kCmyk, ".2 .2 .2 .2 setcmykcolor 0 0 9 9 rectfill true setoverprint 1 1 translate");
  // The fill before left 51 (.2 of 255) in all four inks. Cyan and yellow are each used by one of
  // the two pixels, so both are painted everywhere, zeros included; magenta and black are zero
  // throughout and keep their 51. Halving the coordinates stretches the row over x 1 to 5 and y 1
  // to 3, and pixels that the far edges only touch, such as (5, 3), are painted too.
  paint(SpaceKind::device_cmyk, 4, {255, 0, 0, 0, 0, 0, 102, 0}, [](image_args& args) {
    args.color_type = kShadingColor;
    args.pixel_centres = true;
    args.matrix = make_matrix(0.5, 0, 0, 0.5, 0, 0);
  });
  run("showpage");
  const KeptPage& kept = kept_pages.at(0);
  EXPECT_EQ(kept.pixel(1, 1, 4), (std::vector{255, 51, 0, 51}));
  EXPECT_EQ(kept.pixel(5, 3, 4), (std::vector{0, 51, 102, 51}));
  EXPECT_EQ(kept.pixel(6, 3, 4), (std::vector{51, 51, 51, 51}));
  EXPECT_EQ(kept.pixel(5, 4, 4), (std::vector{51, 51, 51, 51}));
}

TEST_F(ImageRecordsTest, aCellGetsTheObjectsAndAMaskIsPaintedThroughAnyLayer) {
  start(kGray, "1 1 8 matrix () image");  // no hooks will run again, and select another device
  // Static, because the hook below captures nothing and must still reach it; cleared, because it
  // outlives the test.
  static std::vector<dl_object*> cell;
  cell.clear();
  current_gstate->device_kind = DeviceKind::pattern_cell;
  device_ops.add_object = [](dl_object* object, const pixel_box&) {
    return cell.push_back(object), AddResult::kept;
  };
  EXPECT_EQ(run("1 1 8 matrix <00> image 8 1 true matrix <6c> imagemask "
                "8 1 true [.5 0 0 1 0 0] <6c> imagemask"),
            "");
  // This image must fail and add nothing, so the three objects counted below are the image and two
  // masks of the run before.
  current_gstate->device_kind = DeviceKind::pattern_variant;
  EXPECT_EQ(run("1 1 8 matrix <00> image").substr(0, 10), "undefined:");
  ASSERT_EQ(cell.size(), 3u);
  EXPECT_FALSE(dl_page_has_objects());

  static Samples spans;
  spans.clear();
  uint8_t row[4];
  const bitmap_form target = {FormKind::raster, 32, 1, 4, 0, sizeof row, row};
  RenderContext context = {};
  context.target = &target;
  context.clip = {0, 0, 31, 0};
  auto note = [](RenderContext&, int32_t, int32_t x0, int32_t x1) {
    spans.insert(spans.end(), {x0, x1});
  };
  layer_install(context, kPatternLayer, {note, block_as_layer_spans, form_as_layer_spans});
  // cell[0] is the plain image, which is no stencil.
  for (dl_object* mask : {cell[1], cell[2]}) {
    ImagePainter().paint_stencil(context, *static_cast<dl_image*>(mask)->record);
  }
  // 6c is 01101100, so bits 1-2 and 4-5 paint. The spans include both ends. The second mask's .5
  // doubles the width: bits 1-2 become pixels 2-5, and bits 4-5 become 8-11.
  EXPECT_EQ(spans, (Samples{1, 2, 4, 5, 2, 5, 8, 11}));
}

TEST_F(ImageRecordsTest, platesAreMerged) {
  start(kGray);
  image_dl_record &first = plate(2, {10, 20}), &second = plate(0, {255, 255});
  EXPECT_EQ(first.stamp, 1u);
  EXPECT_EQ(first.outline->extents, (pixel_box{0, 0, 2, 1}));

  // The second plate goes into the first, samples before planes, and only the first is read
  // afterwards.
  ASSERT_TRUE(image_store_merge(second.store, first.store));
  ASSERT_TRUE(image_expander_merge_planes(second.expander, first.expander));
  // Separation 0 comes ahead of separation 2 although its plate was made later.
  EXPECT_EQ(all_levels(first), (Words{255, 10, 255, 20}));
  EXPECT_EQ(image_expander_tables_flat(first.expander.channels[0], 255), Flatness::not_flat);
  // The tables alone can't show that channel 0 is flat; its samples, all 255, do. Separation 2
  // holds 10 and 20, so it isn't flat at 10.
  EXPECT_EQ(image_colorant_flat(first, 0, 255), Flatness::flat);
  EXPECT_EQ(image_colorant_flat(first, 2, 10), Flatness::not_flat);
}

TEST_F(ImageRecordsTest, theMaskOfAPlateIsKnownByItsChecksum) {
  start(kGray);
  auto stamp = [](const Bytes8& bits) {
    return paint(SpaceKind::none, 1, bits,
                 [](image_args& args) {
                   args.kind = ImageKind::mask;
                   args.color_type = kFillColor;
                   args.width = 8;
                   args.height = 2;
                   args.bits = 1;
                   args.separation = 1;
                 })
        .stamp;
  };
  // The low half is the sum of the bytes, the high half the sum of the running sums: 1, 2 gives 3
  // and 1+3=4, while 2, 1 gives 3 and 2+3=5. Swapped rows therefore get another stamp.
  EXPECT_EQ(stamp({1, 2}), 4u << 16 | 3);
  EXPECT_EQ(stamp({2, 1}), 5u << 16 | 3);
}

TEST_F(ImageRecordsTest, rowsAreUnpackedInPieces) {
  image_unpacker row;
  ASSERT_TRUE(row.allocate(3, 2, 8));
  const uint8_t bytes[] = {1, 2, 3};
  // A null plane reads as zeros. The caller moves the source pointer on by two for the last
  // column, while the unpacker itself remembers where in the row to go on writing.
  const uint8_t *first_two[] = {nullptr, bytes}, *last[] = {nullptr, bytes + 2};
  row.run(first_two, 2);
  row.run(last, 1);
  EXPECT_EQ(Words(row.samples(), row.samples() + 6), (Words{0, 1, 0, 2, 0, 3}));
}

}  // namespace
}  // namespace rip
