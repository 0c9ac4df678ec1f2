// The parts of the Ve layer that the program's calls do not reach.
#include <gtest/gtest.h>

#include "plugins/trapper/front/trap_output.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/render.h"
#include "plugins/trapper/primitives/ve_device.h"
#include "plugins/trapper/recording/prim_device.h"
#include "plugins/trapper/trapping/colour_rules.h"
#include "plugins/trapper/trapping/decision.h"
#include "plugins/trapper/trapping/obstructors.h"
#include "tests/trapper/support/raster_device.h"
#include "tests/trapper/support/test_font.h"
#include "tests/trapper/support/test_host.h"

namespace rip::plugin::trapper {
namespace {

const Colour kCyanFill = cmyk(1, 0, 0, 0), kYellowFill = cmyk(0, 0, 1, 0);

// Gives the number carried by the CallFailure that the action throws, or 0 if it finishes. Any
// other exception passes through and fails the test.
template <typename Action>
int32_t failure_of(Action action) {
  try {
    action();
  } catch (const CallFailure& failure) {
    return failure.number;
  }
  return 0;
}

// Each box, grown by the tolerance, must contain the other, so no edge may differ by more than
// that amount in either direction. One containment alone would accept a box that is far too small.
bool near(const GPS_box& a, const GPS_box& b, double by = 1e-9) {
  return a.grown(by).contains(b) && b.grown(by).contains(a);
}

class Ve : public testing::Test {
 protected:
  // Numbers follow the order of adding and start at 1 for a test's first shape, since the host
  // already has an object 0. After record_square, 1 is the cyan and 2 the yellow. Ask only after
  // the scene has been sent.
  VePrim& prim(size_t object) {
    return *reinterpret_cast<VePrim*>(host_.objects.at(object).primitive);
  }
  // Replaces the current path, from which VeMakePrimFromGPSPath builds the primitive. The path
  // carries no fill rule, so that is copied separately.
  static VePrim& prim_of(const Figure& figure) {
    gstate().path = figure.path();
    VePrim& prim = *VeMakePrimFromGPSPath();
    prim.rule = figure.rule;
    return prim;
  }

  // A yellow square on cyan, whose trap lies from 37 to 40 around it.
  void record_square() {
    host_.params.trap_width = host_.points(3);
    host_.add(rectangle(10, 10, 90, 90), kCyanFill);
    host_.add(rectangle(40, 40, 60, 70), kYellowFill);
    ASSERT_TRUE(host_.send_scene());
  }
  // Makes a new device with an identity layout, so page units and raster pixels agree. Nothing is
  // painted until the caller runs VeRepairDevice, and the raster is emptied first so that its box
  // and count describe that repair alone.
  VeDev& show_on_raster() {
    raster_.clear();
    VeDev& device = VeCreateDevice(&raster_);
    VeSetDeviceLayoutToHardwareMatrix(&device, {});
    VeAssignVpToDevice(ve().current_vp, &device);
    return device;
  }

  // A fresh display list is made active before the device is installed, so whatever gets recorded
  // starts at member 0 of that list, where page_group looks for it.
  PrimDevice& start_recording(const VePageDescription& page = {
                                  .resolution = 72, .in_millimetres = false, .font_names = {}}) {
    VeSetActiveDl(&VeCreateDl());
    PrimDevice& device = *create<PrimDevice>(page, "", false);
    GPSsetdevice(device);
    return device;
  }
  static VePrim& page_group() { return *ve().active_dl->members.at(0); }

  TestHost host_{100, 300};
  RasterDevice raster_;
  TestFont font_;
};

TEST_F(Ve, TurnedScaledAndMirroredViewports) {
  record_square();
  // A placement puts the page's middle, (50, 50), at the given point, and its scale divides: with
  // scale 2 at (30, 30), the edge at 37 lands on 30 + (37 - 50) / 2 = 23.5. The last row needs the
  // mirror to come after the turn: the trap is symmetric about x = 50, so mirroring it first would
  // change nothing.
  const std::pair<VePlacement, GPS_box> cases[] = {
      {{{50, 50}}, {37, 37, 63, 73}},
      {{{50, 50}, 1, 90.7}, {27, 37, 63, 63}},
      {{{30, 30}, 2}, {23.5, 23.5, 36.5, 41.5}},
      {{{50, 50}, 1, 0, false, true}, {37, 27, 63, 63}},
      {{{50, 50}, 1, 45, true}, {32.9, 32.9, 74.2, 74.2}},
  };
  for (const auto& [placement, box] : cases) {
    VeSetVpTransform(ve().current_vp, placement);
    VeRepairDevice(&show_on_raster());
    EXPECT_TRUE(near(raster_.box(), box, 1.2))
        << placement.rotation << " " << raster_.box().x0 << " " << raster_.box().y0;
  }
  // By itself a device takes millimetres with y upwards, and has the origin in its middle.
  const GPS_point inch = GPS_transform(VeCreateDevice(&raster_).layout_to_hardware, {25.4, 25.4});
  // One inch is 72 pixels here and the middle of the raster is at (50, 50), which gives 50 + 72 =
  // 122 across and 50 - 72 = -22 down.
  EXPECT_LT(length(inch - GPS_point{122, -22}), 1e-9);
  // The viewport still has the last placement of the loop, and its mirroring shows up as a
  // negative y scale.
  EXPECT_NEAR(veMatrixParts(ve().current_vp->to_layout()).scale_y, -1, 1e-9);
}

TEST_F(Ve, OnlyTheDamageIsRepaired) {
  record_square();
  VeDev& device = show_on_raster();
  EXPECT_EQ(failure_of([&] { VeAssignVpToDevice(ve().current_vp, &device); }),
            VE_VP_ALREADY_ASSIGNED);
  const auto repaired = [&](const GPS_box& damage) {
    raster_.clear();
    VeDamageArea(ve().current_vp, damage, 1);
    VeRepairDevice(&device);
    return raster_.box();
  };
  // A new device starts with damage of its own, which this call uses up. Otherwise the next repair
  // would paint more than the area it names.
  repaired({});
  EXPECT_EQ(repaired({0, 0, 49, 44}), (GPS_box{37, 37, 50, 45}));
  EXPECT_TRUE(repaired({200, 200, 300, 300}).empty());
  // With the cyan hidden the yellow has no neighbour to trap against, so even damage over the
  // whole page paints nothing.
  prim(1).renderable = false;
  EXPECT_TRUE(repaired({0, 0, 99, 99}).empty());

  // Raises the interrupt in the middle of a repair, as rendering reaches this zone.
  struct Interrupting : VeZone {
    Interrupting() : VeZone(kPostScriptZone) {}
    void render(VePrim&, const VeView&) override { VeSetInterrupt(true); }
  };
  prim(0).zones.push_back(make_owned<Interrupting>());
  EXPECT_EQ(failure_of([&] { repaired({0, 0, 99, 99}); }), VE_USER_INTERRUPT);
  // An interrupted repair keeps its damage, so a later one can still do the work, while the
  // interrupt flag itself is already reset.
  EXPECT_EQ(device.damage.size(), 1u);
  EXPECT_FALSE(veInterrupted());
}

TEST_F(Ve, ALaterDisplayListLiesAboveAnEarlierOne) {
  record_square();
  VeVp* vp = ve().current_vp;
  VeDl* upper = &VeCreateDl();
  VeAddPrimToDl(prim(1), upper);
  VeAppendDlToVp(upper, vp);
  EXPECT_TRUE(veIsAbove(prim(1), prim(2), *vp));
  EXPECT_EQ(VeGetPrimDl(prim(2)), ve().active_dl);
  VeRepairDevice(&show_on_raster());
  EXPECT_EQ(raster_.count(), 0u) << "the cyan now covers the square";

  // Added after the cyan, the yellow is on top again, but both now depend on the visibility of the
  // upper list.
  VeAddPrimToDl(prim(2), upper);
  VeSetDlVisible(upper, false);
  VeRepairDevice(&show_on_raster());
  EXPECT_EQ(raster_.count(), 0u);
  VeSetDlVisible(upper, true);
  VeRepairDevice(&show_on_raster());
  EXPECT_GT(raster_.count(), 0u);
  // Assigning replaces the viewport's lists where appending adds to them, so the yellow no longer
  // has a place in the order and gets -1.
  VeAssignDlToVp(&VeCreateDl(), vp);
  EXPECT_EQ(VeGetPrimZorder(prim(2), *vp), -1);
}

TEST_F(Ve, BoxLists) {
  VeBoxList list;
  for (int i = 0; i < 4; i++) veBoxListCheckAndAdd(list, {i * 10.0, 0, i * 10.0 + 5, 5});
  // Lies inside the first box and is dropped.
  veBoxListCheckAndAdd(list, {1, 1, 2, 2});
  EXPECT_EQ(list.size(), 4u);
  // Its union with the first box would have area 49, against 25 + 16 = 41 for the two apart, and
  // they stay separate. The next box joins the one at 20 to 25, where the union has 55 against 25
  // + 36 = 61.
  veBoxListCheckAndAdd(list, {3, 3, 7, 7});
  veBoxListCheckAndAdd(list, {14, 0, 23, 4});
  EXPECT_EQ(list.size(), 5u);
  EXPECT_EQ(std::ranges::count(list, GPS_box{14, 0, 25, 5}), 1);
  veBoxListCheckAndAdd(list, {-1, -1, 26, 9});
  // The big box has swallowed all but the one at 30 to 35. A box that merely touches the clip at x
  // = 26 is kept with zero width.
  EXPECT_EQ(veClipFBoxes(list, {26, 0, 32, 1}), (VeBoxList{{26, 0, 26, 1}, {30, 0, 32, 1}}));
}

TEST_F(Ve, BoxesOfGroupsAndCroppedPrimitives) {
  VePrim &group = VeCreateGroupPrim(&VeCreateDl()), &disc = prim_of(circle(0, 0, 10));
  EXPECT_TRUE(veClipIPrim(group).empty());
  VeAddPrimToGroup(disc, group);
  // This path has no width. Its box is widened by 0.1, hence the 20.1 below.
  VeAddPrimToGroup(prim_of(polygon({{20, 0}, {20, 5}})), group, false);
  EXPECT_TRUE(near(VeGetPrimSimpleClip(group), {-10, -10, 20.1, 10}));
  EXPECT_TRUE(near(veClipCPrim(disc), {-10, -10, 10, 10}));
  // Under the even-odd rule the strip from y = 0 to 2 is covered twice and drops out, so this crop
  // leaves y from 2 upwards.
  VeCropPrim(group, prim_of((rectangle(-30, 0, 30, 30) + rectangle(-30, 0, 30, 2)).even_odd()));
  VeCropPrim(group, prim_of(rectangle(-5, -30, 30, 30)));
  VeCropPrim(disc, disc);
  // The disc's own crop takes nothing away, so the limits -5 and 2 come from the croppers of its
  // group.
  EXPECT_TRUE(near(veClipCPrim(disc), {-5, 2, 10, 10}));
  EXPECT_TRUE(near(veClipCPrim(group), {-5, 2, 20.1, 10}));
  GPS_shape pixels;
  veGetPrimShape(group, kPlainPath, kAllGlyphs, pixels);
  // The crops play no part here, as y starts at 0 and not at 2, and the disc's negative half is
  // missing from the bounds.
  EXPECT_EQ(pixels.bounds.box(), (GPS_box{0, 0, 20, 10}));
}

TEST_F(Ve, ContoursOfEditPaths) {
  VePrim& prim = prim_of(polygon({{0, 0}, {4, 0}, {0, 4}, {0, 0}}) + circle(0, 0, 5) +
                         Figure().move({0, 0}).curve({1, 1}, {2, 0}, {2, 0}).line({3, 3}));
  veConvertPrimToEditPath(prim);
  ASSERT_EQ(prim.contours.size(), 3u);
  // The closing point repeats the first and is not stored twice.
  EXPECT_EQ(prim.contours[0].points.size(), 3u);
  EXPECT_TRUE(std::ranges::all_of(prim.contours[1].points, &VeTripPoint::is_smooth));
  // The curve's second control point coincides with its end at (2, 0), and a straight line
  // follows, so this is a corner.
  EXPECT_FALSE(prim.contours[2].points[1].is_smooth());
  GPSnewpath();
  veDrawContour(prim.contours[2]);
  EXPECT_EQ(figure_of(*gstate().path).postscript(),
            "0 0 moveto 1 1 2 0 2 0 curveto 3 3 lineto 0 0 lineto closepath ");
  EXPECT_EQ(failure_of([] { veDrawContour({}); }), VE_INVALID_CONTOUR);
  GPSnewpath();
  GPSmoveto({});
  // A lone moveto does not count as a path.
  EXPECT_EQ(failure_of(veMakeEditPathDataFromGPSPath), VE_NULL_PATH);
}

TEST_F(Ve, WhatShowsOfAPrimitive) {
  host_.add(rectangle(0.5, 0.5, 99.5, 49.5), kCyanFill).clips = {rectangle(0, 0, 49.5, 99)};
  host_.add(rectangle(0, 0, 10, 50), kYellowFill);
  host_.add(rectangle(30, 0, 50, 50), kYellowFill);
  host_.add(rectangle(0, 60, 50, 70), kCyanFill);
  host_.add(rectangle(40, 60, 50, 70), kYellowFill);
  ASSERT_TRUE(host_.send_scene());
  const auto box = [&](size_t object, ClipMode mode) {
    return veGetClippedPrimPath({&prim(object)}, *ve().current_vp, mode).path->box();
  };
  // The clipped shape is 49 by 49, but every pixel it touches counts, which makes 50 by 50. The
  // yellow shapes on top are not subtracted.
  EXPECT_EQ(VeGetNeutArea({&prim(1)}, *ve().current_vp), 50 * 50);
  EXPECT_EQ(box(1, ClipMode::minus_obstructors), (GPS_box{10, 0.5, 30, 49.5}));
  // Only the obstructor at 30 to 50 is removed. The narrower one at 0 to 10 stays part of the
  // result.
  EXPECT_EQ(box(1, ClipMode::minus_largest_obstructor), (GPS_box{0.5, 0.5, 30, 49.5}));
  EXPECT_EQ(box(4, ClipMode::minus_largest_obstructor).x1, 50) << "a fifth is too little";
}

TEST_F(Ve, TheFourColourAlgorithms) {
  using Four = std::array<float, 4>;
  // Yellow weighs less than its tint suggests: a full yellow loses to magenta at 0.5, and 0.19
  // yellow loses to 0.1 cyan. kNo marks a separation the trap leaves alone.
  const struct {
    ColourAlgorithm algorithm;
    Four flat, trap;
  } cases[] = {
      {ColourAlgorithm::none, {0.5f, 0.5f, 0, 0}, {kNo, kNo, kNo, kNo}},
      {ColourAlgorithm::darkest_separation, {0.5f, 0.5f, 1, 0}, {kNo, 0.5f, kNo, kNo}},
      {ColourAlgorithm::special1, {0.2f, 0.25f, 0, 0}, {kNo, 0.25f, kNo, kNo}},
      {ColourAlgorithm::special1, {0.45f, 0.9f, 0.85f, 0}, {kNo, 0.9f, 0.85f, kNo}},
      {ColourAlgorithm::special1, {0.7f, 0.9f, 0.7f, 0}, {0.7f, 0.9f, kNo, kNo}},
      {ColourAlgorithm::special2, {0.1f, 0.2f, 0, 0}, {kNo, 0.2f, kNo, kNo}},
      {ColourAlgorithm::special2, {0.1f, 0, 0.19f, 0}, {0.1f, kNo, kNo, kNo}},
  };
  Colour& flat = host_.add({}, {}).colour;
  for (const auto& [algorithm, tints, expected] : cases) {
    ve().colour_algorithm = algorithm;
    flat = cmyk(tints[0], tints[1], tints[2], tints[3]);
    // Cleared for each row, so that no separation chosen for the row before can remain.
    SpreadColor& trap = veClearSpreadColor();
    ASSERT_TRUE(VeSetIndeterminantSpreadColor(RipColour(2), RipColour(), trap));
    EXPECT_EQ((Four{trap.values()[0], trap.values()[1], trap.values()[2], trap.values()[3]}),
              expected);
    EXPECT_TRUE(trap.overprint);
  }
  host_.add({}, kCyanFill);
  flat = cmyk(0.4f, 0, 0, 0);
  // The only ink of the flat colour is cyan, which its neighbour prints in full, so no trap colour
  // results.
  EXPECT_FALSE(VeSetIndeterminantSpreadColor(RipColour(2), RipColour(3), veClearSpreadColor()));
  flat.tints.fill(kNo);
  EXPECT_EQ(failure_of([] {
              VeSetIndeterminantSpreadColor(RipColour(2), RipColour(3), veClearSpreadColor());
            }),
            VE_INVALID_SEP_ID);
}

TEST_F(Ve, ThePrimitivesOwnMarks) {
  record_square();
  const auto spreads = [&] {
    return bool(VePrimsShouldSpreadAgainst(prim(2), prim(1), *ve().current_vp));
  };
  EXPECT_TRUE(spreads());
  for (bool* mark :
       {&prim(2).may_not_spread, &prim(1).takes_no_spread, &prim(2).trapping_candidate}) {
    // Holds the flipped value for one turn of the loop only, so each mark is shown to stop the
    // spread by itself.
    const Setting flipped(*mark, !*mark);
    EXPECT_FALSE(spreads());
  }
  EXPECT_FALSE(VePrimIsAutoChoke(prim(1)));
  host_.objects[1].colour = cmyk(1, 0, 0, 1);
  EXPECT_TRUE(VePrimIsAutoChoke(prim(1)));
}

TEST_F(Ve, AGradientOfStepsAndAPieceOfPostScript) {
  host_.add(rectangle(10, 10, 50, 90), {}, SceneObject::kVignette);
  record_square();
  VePrim &gradient = prim_of(rectangle(0, 0, 5, 5)), &step = prim(1), &flat_step = prim(2);
  // The steps leave the page before they go into the gradient zone, and from then on are reached
  // through the gradient.
  for (VePrim* each : {&step, &flat_step}) {
    veUnlinkPrim(*each);
    each->renderable = false;
  }
  VeAddPrimGradientZone(gradient, std::array{&step, &flat_step});
  VeAddPrimToGroup(gradient, *prim(3).parent);
  VeSetVpInDamageArea(ve().current_vp, true);
  EXPECT_TRUE(vePrimIsGradient(gradient));
  // Joins the gradient's own 0 to 5 with its steps, the larger of which ends at 90.
  EXPECT_EQ(veClipIPrim(gradient), (GPS_box{0, 0, 90, 90}));
  EXPECT_EQ(VeGetPrimZorder(step, *ve().current_vp), VeGetPrimZorder(gradient, *ve().current_vp));
  ASSERT_TRUE(host_.calls->trap_generate());
  EXPECT_FALSE(host_.objects[1].marks.empty())
      << "the square spreads into the step that is a gradient";
  EXPECT_TRUE(host_.objects[2].marks.empty());

  VePrim& described = prim_of(rectangle(0, 0, 50, 50));
  for (int i = 0; i < 2; i++) VeAddPrimPostScriptZone(described, "0 0 9 9 rectfill", {});
  EXPECT_EQ(described.zones.size(), 2u);
  described.renderable = true;
  GPSsetdevice(raster_);
  VeRenderPrim(described, {*ve().current_vp, {}});
  // The PostScript text is not run for this device, so its rectfill leaves no pixels.
  EXPECT_EQ(raster_.count(), 0u);
}

TEST_F(Ve, RecordingInMillimetresAndInGroups) {
  start_recording({.resolution = 144, .origin = {0, 72}, .clip_margin = 36, .font_names = {}});
  GPSrectclip({0, 0}, {72, 72});
  // A path of no extent records nothing, which is why the page ends up with two members and not
  // three.
  GPSmoveto({5, 5});
  GPSlineto({5, 5});
  GPSfill();
  GPSgsave();
  // Both clips become croppers of the fill that follows, and GPSgrestore keeps them away from the
  // last one.
  GPSrectclip({0, 0}, {9, 9});
  GPSrectclip({1, 1}, {9, 9});
  GPSrectfill({0, 0}, {72, 36});
  GPSgrestore();
  GPSrectfill({0, 0}, {1, 1});
  VePrim& page = page_group();
  // 72 units are 25.4 mm, and the margin of 36 adds 12.7 mm on each side.
  EXPECT_TRUE(near(veGetCropPath(page).path->box(), {-12.7, -12.7, 38.1, 38.1}));
  ASSERT_EQ(page.members.size(), 2u);
  EXPECT_EQ(veFindZone<VeCropZone>(*page.members[0])->croppers.size(), 2u);
  // Croppers do not reduce this box. The y axis is turned over from the origin at 72, so a fill
  // from 0 to 36 lies at 12.7 to 25.4 mm.
  EXPECT_TRUE(near(VeGetPrimSimpleClip(*page.members[0]), {0, 12.7, 25.4, 25.4}));
  EXPECT_TRUE(page.members[1]->filled);

  testing::internal::CaptureStderr();
  EXPECT_EQ(GPSinitclip(), -1);
  EXPECT_EQ(GPSerasepage(1), 0);
  // One message only: GPSerasepage succeeds silently.
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "GpsPrim: Initclip is illegal in an EPSF file\n");
}

TEST_F(Ve, RecordingText) {
  GPSsetfontfinder(nullptr);
  const char* name = "!o!17!|______Outline-Tent";
  PrimDevice& device =
      start_recording({.resolution = 72, .in_millimetres = false, .font_names = {name}});
  GPSmoveto({10, 10});
  EXPECT_EQ(GPSshow("d"), -1);
  EXPECT_EQ(device.error, kNoUsableFont);
  GPS_font_record record = font_.record(name);
  for (int16_t code = 0; code < 256; code++) record.encoding.push_back(code);
  // Leaves 'f' without a usable glyph. It is recorded as a blank but still moves the text on.
  record.encoding['f'] = 0;
  use_font(GPSdefinefont(name, record), 10);
  GPSconcat(GPSscalematrix(2, 2));
  ASSERT_EQ(GPSawidthshow({"dfe", {1, 0}}), 0);
  // The doubled scale turns the start at 10 into 5. The glyphs advance 18, and the extra width of
  // 1 is added for each of the three characters.
  EXPECT_NEAR(GPScurrentpoint()->x, 5 + 18 + 3, 1e-9);
  VePrim& text = *page_group().members.at(0);
  EXPECT_EQ(vePrimText(text)->text, "d e");
  EXPECT_EQ(vePrimText(text)->font_name, "Tent");
  EXPECT_TRUE(near(VeGetPrimPath({&text, 2}).path->box(), {38, 8, 50, 24}));
  EXPECT_TRUE(near(veClipIPrim(text), {10, 8, 50, 24}));

  ASSERT_EQ(GPSshow(std::string(1001, 'd')), 0);
  ASSERT_EQ(page_group().members.size(), 3u);
  // Text is recorded in pieces of at most 1000 characters. The second piece starts after 1000
  // advances of 10, counted from 2 * 26 = 52.
  EXPECT_NEAR(vePrimText(*page_group().members[2])->origins.at(0).x, 52 + 10000, 1e-6);
}

TEST_F(Ve, ErrorNamesAndTheReportHook) {
  EXPECT_STREQ(ve_error_name(4017), "COLOR_ALREADY_STARTED");
  EXPECT_STREQ(ve_error_name(21069), "unknown error");
  // Static because the hook is a plain function pointer and its lambda can capture nothing. It
  // outlives the test, hence the clearing.
  static std::vector<std::string> reports;
  reports.clear();
  const Setting<decltype(ve_report_hook)> hook(
      ve_report_hook, [](int32_t, const char* text) { reports.push_back(text); });
  // Without a current point this leaves an error pending, which ve_fail reports first and then
  // resets, before its own report. The scale failure is therefore report 2.
  GPSlineto({});
  EXPECT_EQ(failure_of([] { ve_fail(VE_FAILED, "VeSomething", 12); }), VE_FAILED);
  EXPECT_EQ(reports.at(0),
            "Internal error '1' (GPSnocurrentpoint) in file   at line number 12 [VeSomething]");
  EXPECT_EQ(gps().error, 0);
  EXPECT_EQ(failure_of([] { VeSetVpTransform(&VeCreateVp(), {.scale = 0.0099}); }),
            VE_INVALID_SCALE_FACTOR);
  EXPECT_TRUE(reports.at(2).starts_with("Internal error '21046' (Invalid Scale Factor)"));
  EXPECT_TRUE(reports.at(2).ends_with("[VeSetVpTransform]"));
  // Not made by VeCreateDl, so the layer does not accept it as a display list.
  VeDl stranger;
  EXPECT_EQ(failure_of([&] { VeSetActiveDl(&stranger); }), VE_INVALID_DL);
  EXPECT_EQ(failure_of([] { VeGetCurDefaultSpreadWidth(11); }), VE_ILLEGAL_PARAM_VALUE);
}

}  // namespace
}  // namespace rip::plugin::trapper
